#pragma once

#include "DiveComputers/Download/ComputerConnection.h"

#include <unordered_set>

// Downloads from a Shearwater computer.
//
// A request is a message of Unified Diagnostic Services (ISO 14229). It travels in a frame, FF 01, its length
// plus 1 and 00 before it (answers begin with 01 FF), which is encoded as in RFC 1055 and cut into packets.
// Each packet begins with two bytes: how many there are, and which one it is.
//
// The computer lists its dives in pages, the newest first, and hands out the log of each one packed.
class ShearwaterConnection final : public ComputerConnection {
public:
    using Bytes = std::span<const uint8_t>;
    using ByteList = std::vector<uint8_t>;

    ShearwaterConnection(PacketLink& link, const DownloadedBefore& before,
                         std::chrono::milliseconds answerTime = usualAnswerTime)
        : ComputerConnection(ComputerFamily::Shearwater, link, before, answerTime) {}

    // ComputerConnection
    DownloadOutcome run(DownloadListener& listener) override;

private:
    struct ListedDive {
        uint32_t fingerprint;
        uint32_t address; // of its log, from the start of the logbook
        bool operator==(const ListedDive&) const = default;
    };
    enum class Packing : uint8_t { None = 0x00, Packed = 0x10 }; // as requests name it

    bool identify(DownloadListener& listener);
    std::optional<uint32_t> readSerial();
    std::optional<uint32_t> readFirmware();
    std::optional<uint32_t> readModelNumber();
    bool readLogbookBase();
    bool readManifest();
    // Lists the dives of a page. Answers why the list ends with it; null when it goes on.
    const char* readManifestPage(Bytes page, const std::unordered_set<uint32_t>& known, uint32_t& knownCount);
    bool downloadDives(DownloadListener& listener);
    bool downloadDive(const ListedDive& dive, DownloadListener& listener);

    // Requests (ShearwaterRequests.cpp). Without an answer that can be used, the outcome is decided.

    // The data of an identifier. With `isRefused` a refusal is no failure: it is told there.
    std::optional<ByteList> readDataByIdentifier(uint16_t identifier, bool* isRefused = nullptr);
    std::optional<ByteList> readMemory(uint32_t address, uint32_t size, Packing packing);
    bool readBlocks(uint32_t address, uint32_t size, Packing packing, ByteList& memory);
    // The answer without its frame.
    std::optional<ByteList> transact(Bytes request);
    bool sendRequest(Bytes request);
    std::optional<ByteList> receiveAnswer();

    // The first failure decides the outcome; later ones are its consequences.
    void decide(DownloadOutcome outcome, const NN<BaseString>& message);
    void failBecauseOfLink(const NN<BaseString>& message);

    std::optional<DownloadOutcome> outcome_;
    uint32_t modelNumber_ = 0;
    uint32_t logbookBase_ = 0; // address
    std::vector<ListedDive> dives_;
    // False once it has answered what another request had asked: a part of the list that it had told before,
    // or the log of another dive. Then a dive may be missing.
    bool isWhole_ = true;
};
