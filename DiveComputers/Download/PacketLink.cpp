/*
 * Keeps a queue of packets and two connection flags under one mutex, with a condition variable
 * that wakes whoever waits. The host's calls alter this state through one helper, and the
 * download's waits look at it again after each wake-up.
 */
#include "DiveComputers/Download/PacketLink.h"

#include "Core/Notifications/NotificationCenter.h"
#include "Core/Utility/BaseBuffer.h"

template <class Change>
void PacketLink::change(Change change) {
    // One lock covers the change and the notification, so a waiter can't miss a change between its
    // test and its sleep.
    const std::lock_guard lock(mutex_);
    change();
    condition_.notify_all();
}

void PacketLink::pushPacket(std::span<const uint8_t> packet) {
    change([&] { packets_.emplace_back(packet.begin(), packet.end()); });
}

void PacketLink::clearPackets() {
    change([&] { packets_.clear(); });
}

void PacketLink::setConnected(bool isConnected) {
    change([&] { isConnected_ = isConnected; });
}

void PacketLink::markDisconnected() {
    change([&] { isDisconnected_ = true; });
}

bool PacketLink::isConnected() const {
    const std::lock_guard lock(mutex_);
    return isConnected_;
}

bool PacketLink::isDisconnected() const {
    const std::lock_guard lock(mutex_);
    return isDisconnected_;
}

std::optional<PacketLink::Packet> PacketLink::receive(std::chrono::milliseconds timeout) {
    std::unique_lock lock(mutex_);
    // The deadline is fixed once, on a clock that doesn't follow the wall time, so wake-ups
    // without a packet don't prolong the wait.
    condition_.wait_until(lock, std::chrono::steady_clock::now() + timeout,
                          [&] { return !packets_.empty() || isDisconnected_ || !isConnected_; });
    // The queue decides, not the reason for waking: packets that came before a disconnection are
    // still handed out.
    if (packets_.empty())
        return std::nullopt;
    Packet packet = std::move(packets_.front());
    packets_.pop_front();
    return packet;
}

bool PacketLink::waitConnected(std::chrono::milliseconds timeout) {
    std::unique_lock lock(mutex_);
    condition_.wait_until(lock, std::chrono::steady_clock::now() + timeout,
                          [&] { return isConnected_ || isDisconnected_; });
    // Both flags count, because markDisconnected leaves isConnected_ as it was.
    return isConnected_ && !isDisconnected_;
}

bool HeadlessBLELink::send(std::span<const uint8_t> packet) {
    if (isDisconnected() || !isConnected())
        return false;
    // The packet travels as Base64 text. True means that the host was notified, not that the
    // computer has received anything.
    NotificationCenter::sharedInstance()->notify(
        "kDiveComputerRequestBLEWrite"_S,
        BaseDictionary::dictionaryWithKeysAndValues(
            {{"device_id", deviceId_}, {"data", base64Encode(packet.data(), packet.size())}}));
    return true;
}
