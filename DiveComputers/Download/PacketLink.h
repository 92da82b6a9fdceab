#pragma once

#include "Core/Utility/BaseString.h"

#include <chrono>
#include <condition_variable>
#include <deque>
#include <mutex>
#include <optional>
#include <span>
#include <vector>

// Carries the packets between a download and its dive computer. The thread of the download sends, receives
// and waits; the host's threads add what has come in and tell whether the radio is connected. Safe from any
// thread, but only one receives.
class PacketLink {
public:
    using Packet = std::vector<uint8_t>;

    PacketLink() = default;
    PacketLink(const PacketLink&) = delete;
    PacketLink& operator=(const PacketLink&) = delete;
    virtual ~PacketLink() = default;

    // Hands the packet over; false, and nothing is sent, while the link isn't connected.
    virtual bool send(std::span<const uint8_t> packet) = 0;

    void pushPacket(std::span<const uint8_t> packet);
    void clearPackets();
    // The oldest packet, also when the link is down by now. Without any it waits for one, but not on a link
    // that is down; then, and when the time is over, there is none.
    std::optional<Packet> receive(std::chrono::milliseconds timeout);

    void setConnected(bool isConnected);
    // Gives the link up for good: every wait ends.
    void markDisconnected();
    bool isConnected() const;    // by the host's last word
    bool isDisconnected() const; // for good
    // Answers whether the link can be used.
    bool waitConnected(std::chrono::milliseconds timeout);

private:
    template <class Change>
    void change(Change change);

    mutable std::mutex mutex_; // guards everything below
    std::condition_variable condition_;
    std::deque<Packet> packets_;
    bool isConnected_ = false;
    bool isDisconnected_ = false;
};

// The link by way of the host's radio: what is sent goes out as "kDiveComputerRequestBLEWrite".
class HeadlessBLELink final : public PacketLink {
public:
    explicit HeadlessBLELink(const NN<BaseString>& deviceId) : deviceId_(deviceId) {}

    // PacketLink
    bool send(std::span<const uint8_t> packet) override;

private:
    const Owned<BaseString> deviceId_;
};
