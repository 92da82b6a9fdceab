#pragma once

#include "DiveComputers/Download/PacketLink.h"

#include <algorithm>
#include <functional>
#include <string_view>

// A dive computer for tests: it takes the packets of requests and answers with packets, as a real one does
// over Bluetooth. What it keeps and how it misbehaves is up to the test.

using ByteList = std::vector<uint8_t>;

// A part of a log: zeros, but for some big-endian numbers.
struct LogField {
    size_t offset;
    size_t size;
    uint32_t value;
};
inline ByteList logBytes(size_t size, std::initializer_list<LogField> fields) {
    ByteList bytes(size);
    for (const auto& [offset, width, value] : fields)
        for (size_t i = 0; i < width; ++i)
            bytes.at(offset + i) = static_cast<uint8_t>(value >> 8 * (width - 1 - i));
    return bytes;
}
inline ByteList logRecord(uint8_t type, std::initializer_list<LogField> fields = {}) {
    ByteList record = logBytes(32, fields);
    record[0] = type;
    return record;
}
inline ByteList joined(const std::vector<ByteList>& parts) {
    ByteList all;
    for (const ByteList& part : parts)
        all.insert(all.end(), part.begin(), part.end());
    return all;
}

// The log of a dive on air that lasts as many samples as given, each at 10 m.
inline ByteList simpleLog(uint32_t start, size_t samples = 3) {
    std::vector<ByteList> records{logRecord(0x10, {{4, 2, 0x1E55}, {12, 4, start}, {20, 1, 21}}),
                                  logRecord(0x11, {{16, 2, 1013}}), logRecord(0x12),
                                  logRecord(0x13, {{3, 2, 1020}}),
                                  logRecord(0x14, {{1, 1, 6}, {16, 1, 8}, {17, 2, 1}})};
    for (size_t i = 0; i < samples; ++i)
        records.push_back(
            logRecord(0x01, {{1, 2, 100}, {8, 1, 21}, {10, 1, 99}, {12, 1, 0x10}, {14, 1, 18}}));
    for (const uint8_t type : {0x20, 0x21, 0x22, 0x23, 0x24})
        records.push_back(logRecord(type, {{4, 2, 100}, {6, 3, static_cast<uint32_t>(10 * samples)}}));
    records.push_back(logRecord(0xFF, {{2, 4, 0xC0DBDCDD}, {10, 1, 0x84}}));
    return joined(records);
}

class SimulatedDiveComputer {
public:
    std::string_view serial = "C0DBDCDD";
    std::string_view firmware = "V84 Classic";
    ByteList hardware{0x07, 0x07};
    std::optional<uint8_t> model = 6; // none: it refuses to tell
    uint32_t logbookAddress = 0x80000000;
    std::vector<ByteList> logs; // the newest first, each with its fingerprint at byte 12
    size_t blockSize = 252;
    size_t packetSize = 18; // without the header
    size_t nextPage = 0;    // of the list of dives
    // Changes an answer; false: the computer says nothing.
    std::function<bool(const ByteList& request, ByteList& answer)> misbehave;
    std::vector<ByteList> requests; // all that it has received

    // The packets that answer one, whose request always fits it.
    std::vector<ByteList> receive(std::span<const uint8_t> packet) {
        const ByteList frame = decoded(packet.subspan(2));
        const ByteList request(frame.begin() + 4, frame.end());
        requests.push_back(request);
        ByteList answer = answerTo(request);
        if (answer.empty() || (misbehave && !misbehave(request, answer)))
            return {};
        return packets(answer);
    }

    std::vector<ByteList> packets(const ByteList& answer) const {
        ByteList encoded;
        const auto size = static_cast<uint8_t>(answer.size() + 1);
        for (const uint8_t byte : joined({{0x01, 0xFF, size, 0x00}, answer})) {
            if (byte == 0xC0 || byte == 0xDB)
                encoded.push_back(0xDB);
            encoded.push_back(byte == 0xC0 ? 0xDC : byte == 0xDB ? 0xDD : byte);
        }
        encoded.insert(encoded.end(), {0xC0, 0x55}); // and what lies behind the end
        std::vector<ByteList> all;
        for (size_t i = 0; i < encoded.size(); i += packetSize) {
            all.push_back({0, static_cast<uint8_t>(all.size())});
            all.back().insert(all.back().end(), encoded.begin() + i,
                              encoded.begin() + std::min(i + packetSize, encoded.size()));
        }
        return all;
    }

    // Every 32 bytes as their difference from the 32 before, in values of 9 bits, each block filled by
    // itself.
    std::vector<ByteList> pack(const ByteList& log) const {
        std::vector<unsigned> values;
        for (size_t i = 0; i < log.size(); ++i) {
            const uint8_t byte = i < 32 ? log[i] : log[i] ^ log[i - 32];
            if (byte)
                values.push_back(0x100 | byte);
            else if (!values.empty() && values.back() < 0xFF)
                ++values.back(); // one more zero
            else
                values.push_back(1);
        }
        values.push_back(0);
        const size_t valuesInBlock = blockSize / 9 * 8;
        values.resize((values.size() + valuesInBlock - 1) / valuesInBlock * valuesInBlock);
        std::vector<ByteList> blocks;
        for (size_t i = 0; i < values.size(); ++i) {
            if (i % valuesInBlock == 0)
                blocks.emplace_back(blockSize / 9 * 9);
            for (size_t bit = 0; bit < 9; ++bit)
                if (const size_t place = i % valuesInBlock * 9 + bit; values[i] >> (8 - bit) & 1)
                    blocks.back()[place / 8] |= 0x80 >> place % 8;
        }
        return blocks;
    }

private:
    static ByteList decoded(std::span<const uint8_t> encoded) {
        ByteList bytes;
        for (size_t i = 0; encoded[i] != 0xC0; ++i) {
            const bool isEscaped = encoded[i] == 0xDB;
            i += isEscaped;
            bytes.push_back(!isEscaped ? encoded[i] : encoded[i] == 0xDC ? 0xC0 : 0xDB);
        }
        return bytes;
    }

    ByteList answerTo(const ByteList& request) {
        switch (request[0]) {
        case 0x22:
            return readData(request);
        case 0x35: {
            const uint32_t address =
                static_cast<uint32_t>(request[3] << 24 | request[4] << 16 | request[5] << 8 | request[6]);
            if (address != manifestAddress && logAt(address) >= logs.size())
                return {0x7F, 0x35, 0x31}; // a fault has changed the address in its list
            blocks_ = memoryAt(address);
            return {0x75, 0x10, 0xFE};
        }
        case 0x36:
            return joined({{0x76, request[1]},
                           request[1] - 1u < blocks_.size() ? blocks_[request[1] - 1u] : ByteList()});
        case 0x37:
            return {0x77, 0x00};
        default:
            return {}; // the end of the download
        }
    }

    ByteList readData(const ByteList& request) const {
        const auto answer = [&](const ByteList& data) {
            return joined({{0x62, request[1], request[2]}, data});
        };
        switch (request[2]) {
        case 0x10:
            return answer({serial.begin(), serial.end()});
        case 0x11:
            return answer({firmware.begin(), firmware.end()});
        case 0x50:
            return answer(hardware);
        case 0x60:
            return model ? answer({*model}) : ByteList{0x7F, 0x22, 0x31};
        default:
            return answer(logBytes(9, {{1, 4, logbookAddress}}));
        }
    }

    static constexpr uint32_t manifestAddress = 0xE0000000;
    static size_t logAt(uint32_t address) { return address >> 20 & 0xFF; } // they lie 1 MB apart

    // The next page of the dives, or a packed log.
    std::vector<ByteList> memoryAt(uint32_t address) {
        constexpr size_t dives = 48;
        if (address != manifestAddress)
            return pack(logs[logAt(address)]);
        ByteList page;
        for (size_t i = nextPage++ * dives; page.size() < dives * 32; ++i) {
            ByteList record(32);
            if (i < logs.size()) {
                record = logBytes(32, {{0, 2, 0xA5C4}, {20, 4, static_cast<uint32_t>(i << 20)}});
                std::copy_n(logs[i].begin() + 12, 4, record.begin() + 4);
            }
            page.insert(page.end(), record.begin(), record.end());
        }
        std::vector<ByteList> parts;
        for (size_t i = 0; i < page.size(); i += blockSize)
            parts.emplace_back(page.begin() + i, page.begin() + std::min(i + blockSize, page.size()));
        return parts;
    }

    std::vector<ByteList> blocks_;
};

// A link with the simulated computer at its other end.
class SimulatedLink final : public PacketLink {
public:
    explicit SimulatedLink(SimulatedDiveComputer& computer) : computer_(computer) { setConnected(true); }

    bool send(std::span<const uint8_t> packet) override {
        if (isDisconnected() || !isConnected())
            return false;
        for (const ByteList& answer : computer_.receive(packet))
            pushPacket(answer);
        return true;
    }

private:
    SimulatedDiveComputer& computer_;
};
