/*
 * Talks to the dive computer in requests and answers: a request is wrapped in a frame, escaped and
 * cut into packets, and the packets that come back are joined, unescaped and checked. Reads of
 * single values and of memory both pass through transact, which sends one request and waits for
 * its answer before the next. A memory read is a sequence: start, numbered blocks, exit, and for
 * packed data the undoing of the packing at the end. Failures come back as an empty result or
 * false, while the reason goes into outcome_, where the first one stays.
 */
#include "DiveComputers/Download/BigEndian.h"
#include "DiveComputers/Download/ShearwaterConnection.h"

#include <algorithm>

// The bytes of requests, answers and packets.

namespace {
constexpr uint8_t frameEnd = 0xC0, escape = 0xDB, escapedEnd = 0xDC, escapedEscape = 0xDD; // RFC 1055
constexpr size_t packetHeaderSize = 2;
// The length byte of a frame counts itself out along with the two bytes before it, so the longest
// frame is 255 + 3 bytes.
constexpr size_t maxAnswerSize = 258; // with its frame
constexpr uint8_t refusal = 0x7F;

enum Service : uint8_t { ReadData = 0x22, RequestUpload = 0x35, TransferData = 0x36, TransferExit = 0x37 };
// For example 0x22 is answered by 0x62.
constexpr uint8_t answerTo(Service service) {
    return service + 0x40;
}

bool startsWith(std::span<const uint8_t> bytes, std::initializer_list<uint8_t> start) {
    return bytes.size() >= start.size() && std::ranges::equal(bytes.first(start.size()), start);
}

// Whether the answer to RequestUpload announces blocks of a size that there is.
bool isUploadStarted(std::span<const uint8_t> answer) {
    // Of the 258 bytes of the longest answer, 254 remain behind the four bytes of the frame.
    constexpr uint32_t maxBlockSize = 254;
    if (answer.size() < 2 || answer[0] != answerTo(RequestUpload))
        return false;
    // The upper four bits tell how many bytes the block size takes. In 75 10 FE it is one byte, so
    // the answer must have three, and 254 is just accepted.
    const size_t width = answer[1] >> 4;
    if (width < 1 || width > 4 || answer.size() != 2 + width)
        return false;
    return bigEndian(answer.subspan(2)) <= maxBlockSize;
}

// A block consists of values of 9 bits: a byte behind a set bit, a number of zero bytes, or 0, which ends the
// memory. False when it unfolds to more than `size` bytes.
bool unpackBlock(std::span<const uint8_t> block, uint32_t size, std::vector<uint8_t>& memory,
                 bool& isComplete) {
    // The block has to be a multiple of 9 bytes, which readBlocks checks; otherwise the last value
    // could reach past its end.
    for (size_t bit = 0; bit < block.size() * 8; bit += 9) {
        const size_t byte = bit / 8; // the value ends in the next one, since no value ends with the first
        const unsigned pair = block[byte] << 8 | block[byte + 1];
        // Moves the 9 bits to the low end of the 16. The second value starts at bit 9, which is
        // bit 1 of byte 1, so the pair is shifted by 6.
        const unsigned value = pair >> (7 - bit % 8) & 0x1FF;
        // What follows in the block is only filling and is not looked at.
        if (value == 0) {
            isComplete = true;
            return true;
        }
        // 0x141 stands for the single byte 0x41, and 0x005 for five zero bytes.
        const bool isByte = value & 0x100;
        const size_t count = isByte ? 1 : value;
        if (memory.size() + count > size)
            return false;
        memory.insert(memory.end(), count, isByte ? static_cast<uint8_t>(value) : 0);
    }
    // The end has not been seen, so another block is needed even if memory already holds `size`
    // bytes.
    return true;
}
} // namespace

// The first outcome wins: later ones are dropped with their messages, so that a follow-up failure
// doesn't hide the cause.
void ShearwaterConnection::decide(DownloadOutcome outcome, const NN<BaseString>& message) {
    if (outcome_)
        return;
    outcome_ = outcome;
    report_.error = message;
    addMessage(message);
    logWarning(message);
}

// A stop is no error: it leaves report_.error alone and adds its message only if nothing was
// decided before. Other states of the link go to decide with the given message.
void ShearwaterConnection::failBecauseOfLink(const NN<BaseString>& message) {
    const DownloadOutcome status = linkStatus();
    if (status != DownloadOutcome::Stopped)
        return decide(status, message);
    if (!outcome_)
        addMessage("Cancelled"_S);
    outcome_ = outcome_.value_or(status);
}

bool ShearwaterConnection::sendRequest(Bytes request) {
    constexpr size_t maxPacketData = 30;
    // The length counts the zero byte behind it as well as the request, so a request of 3 bytes
    // gets 4. It has to fit one byte, which limits a request to 254 bytes.
    ByteList frame{0xFF, 0x01, static_cast<uint8_t>(request.size() + 1), 0x00};
    frame.insert(frame.end(), request.begin(), request.end());
    ByteList encoded;
    // C0 becomes DB DC and DB becomes DB DD, so a bare C0 occurs only as the end of the frame.
    for (const uint8_t byte : frame) {
        if (byte == frameEnd || byte == escape)
            encoded.insert(encoded.end(), {escape, byte == frameEnd ? escapedEnd : escapedEscape});
        else
            encoded.push_back(byte);
    }
    encoded.push_back(frameEnd);

    // This has to come before the first send, since a link may queue the answer while send is
    // still running.
    link_.clearPackets(); // late answers to what was asked before
    // Rounded up: 31 encoded bytes take two packets. Each one starts with the number of packets
    // and its own index, counted from 0.
    const size_t packetCount = (encoded.size() + maxPacketData - 1) / maxPacketData;
    for (size_t i = 0; i < packetCount; ++i) {
        ByteList packet{static_cast<uint8_t>(packetCount), static_cast<uint8_t>(i)};
        const auto data = Bytes(encoded).subspan(i * maxPacketData);
        packet.insert(packet.end(), data.begin(), data.begin() + std::min(data.size(), maxPacketData));
        if (!link_.send(packet))
            return false;
    }
    return true;
}

std::optional<ShearwaterConnection::ByteList> ShearwaterConnection::receiveAnswer() {
    using Clock = std::chrono::steady_clock;
    ByteList answer;
    bool isEscaped = false; // by the byte before, which may have ended a packet
    Clock::time_point deadline = Clock::now() + answerTime_;
    for (;;) {
        // Rounding up keeps a last fraction of a millisecond from becoming no wait at all, and max
        // keeps a passed deadline from giving a negative one.
        const auto left = std::chrono::ceil<std::chrono::milliseconds>(deadline - Clock::now());
        const auto packet = link_.receive(std::max(left, std::chrono::milliseconds(0)));
        const size_t sizeBefore = answer.size();
        // The two header bytes are skipped without a look at them, so the data is joined in the
        // order in which the packets arrive.
        for (size_t i = packetHeaderSize; packet && i < packet->size(); ++i) {
            uint8_t byte = (*packet)[i];
            if (isEscaped) {
                if (byte == frameEnd || byte == escape) {
                    decide(
                        DownloadOutcome::UnexpectedAnswer,
                        BaseString::stringWithFormat("Invalid escape sequence DB %02X in an answer", byte));
                    return std::nullopt;
                }
                // Any other byte behind an escape is kept as it is: DB 41 gives 41.
                byte = byte == escapedEnd ? frameEnd : byte == escapedEscape ? escape : byte;
                isEscaped = false;
            } else if (byte == escape) {
                isEscaped = true;
                continue;
            } else if (byte == frameEnd) {
                // An end before any data is passed over, as a frame may also open with one. Behind
                // the real end, the rest of the packet is dropped.
                if (answer.empty())
                    continue;
                return answer;
            }
            // Checked before adding, so 258 bytes followed by the end are accepted and a 259th is
            // not.
            if (answer.size() == maxAnswerSize) {
                decide(DownloadOutcome::UnexpectedAnswer, "Answer longer than the protocol allows"_S);
                return std::nullopt;
            }
            answer.push_back(byte);
        }
        // Packets that add nothing don't keep the wait alive.
        if (answer.size() > sizeBefore) {
            deadline = Clock::now() + answerTime_;
        } else if (!packet || Clock::now() >= deadline) {
            failBecauseOfLink("No answer from the dive computer"_S);
            return std::nullopt;
        }
    }
}

// Returns the answer without its frame, possibly empty, so callers check its length. The request
// must not be empty, as its first byte names it in messages.
std::optional<ShearwaterConnection::ByteList> ShearwaterConnection::transact(Bytes request) {
    constexpr size_t frameSize = 4;
    if (!sendRequest(request)) {
        failBecauseOfLink(BaseString::stringWithFormat("Request %02X could not be sent", request[0]));
        return std::nullopt;
    }
    const auto answer = receiveAnswer();
    if (!answer)
        return std::nullopt;
    // The first two bytes are those of a request in reverse order. An answer with 11 bytes of
    // content has the length 12 and 15 bytes in all.
    const bool isValid = answer->size() >= frameSize && startsWith(*answer, {0x01, 0xFF}) &&
                         (*answer)[2] != 0 && (*answer)[3] == 0 && answer->size() == (*answer)[2] + 3u;
    if (!isValid) {
        decide(DownloadOutcome::UnexpectedAnswer,
               BaseString::stringWithFormat("Invalid answer to request %02X (%u bytes)", request[0],
                                            answer->size()));
        return std::nullopt;
    }
    return ByteList(answer->begin() + frameSize, answer->end());
}

// Returns the data behind the repeated identifier. With isRefused, a refusal sets the flag and
// decides no outcome, so the download can go on; the flag is never cleared here, so it has to
// start as false.
std::optional<ShearwaterConnection::ByteList> ShearwaterConnection::readDataByIdentifier(uint16_t identifier,
                                                                                         bool* isRefused) {
    const auto high = static_cast<uint8_t>(identifier >> 8), low = static_cast<uint8_t>(identifier);
    const auto answer = transact(ByteList{ReadData, high, low});
    if (!answer)
        return std::nullopt;
    if (startsWith(*answer, {answerTo(ReadData), high, low}))
        return ByteList(answer->begin() + 3, answer->end());
    if (!startsWith(*answer, {refusal, ReadData}) || answer->size() != 3)
        decide(DownloadOutcome::UnexpectedAnswer,
               BaseString::stringWithFormat("Unexpected answer to the identifier %04X", identifier));
    else if (isRefused)
        *isRefused = true;
    else
        decide(DownloadOutcome::UnexpectedAnswer,
               BaseString::stringWithFormat("The dive computer refused the identifier %04X (error %02X)",
                                            identifier, (*answer)[2]));
    return std::nullopt;
}

std::optional<ShearwaterConnection::ByteList>
ShearwaterConnection::readMemory(uint32_t address, uint32_t size, Packing packing) {
    constexpr uint8_t widths = 0x34; // of the size and the address that follow
    ByteList request{RequestUpload, static_cast<uint8_t>(packing), widths};
    for (const int shift : {24, 16, 8, 0})
        request.push_back(static_cast<uint8_t>(address >> shift));
    // The size has three bytes, so it must not exceed 0xFFFFFF.
    for (const int shift : {16, 8, 0})
        request.push_back(static_cast<uint8_t>(size >> shift));
    const auto start = transact(request);
    if (!start)
        return std::nullopt;
    if (!isUploadStarted(*start)) {
        decide(DownloadOutcome::UnexpectedAnswer,
               BaseString::stringWithFormat("The memory read at %08X was not started", address));
        return std::nullopt;
    }
    ByteList memory;
    if (!readBlocks(address, size, packing, memory)) {
        // Ends the transfer without waiting for an answer, since the outcome is already decided;
        // the next request clears a late one.
        sendRequest(ByteList{TransferExit});
        return std::nullopt;
    }
    const auto end = transact(ByteList{TransferExit});
    if (!end)
        return std::nullopt;
    if (!std::ranges::equal(*end, ByteList{answerTo(TransferExit), 0x00})) {
        decide(DownloadOutcome::UnexpectedAnswer,
               BaseString::stringWithFormat("The memory read at %08X was not ended", address));
        return std::nullopt;
    }
    // Packed memory holds how each 32 bytes differ from the 32 before them.
    constexpr size_t rowSize = 32;
    // Front to back, so that the row before is already restored: 5, then differences 3 and 0, give
    // 5, 6 and 6. It waits for the whole memory because a row may span two blocks.
    if (packing == Packing::Packed)
        for (size_t i = rowSize; i < memory.size(); ++i)
            memory[i] ^= memory[i - rowSize];
    return memory;
}

// `size` is the exact number of bytes for unpacked memory, but for packed memory an upper limit,
// both received and unfolded. There the value 0 marks the end.
bool ShearwaterConnection::readBlocks(uint32_t address, uint32_t size, Packing packing, ByteList& memory) {
    constexpr unsigned maxEmptyBlocks = 256; // in a row
    uint8_t number = 0;
    unsigned emptyBlocks = 0;
    size_t received = 0;
    const auto refuse = [&](const NN<BaseString>& message) {
        decide(DownloadOutcome::UnexpectedAnswer, message);
        return false;
    };
    for (bool isComplete = size == 0; !isComplete;) {
        // Numbers start at 1 and go from 255 on to 0. The answer has to repeat the number.
        const auto answer = transact(ByteList{TransferData, ++number});
        if (!answer)
            return false;
        if (!startsWith(*answer, {answerTo(TransferData), number}))
            return refuse(BaseString::stringWithFormat(
                "Unexpected answer to block %u of the memory read at %08X", number, address));
        const Bytes block = Bytes(*answer).subspan(2);
        const auto refuseSize = [&](size_t count) {
            return refuse(BaseString::stringWithFormat(
                "Block %u of the memory read at %08X: %u bytes, %u received of %u requested", number, address,
                block.size(), count, size));
        };
        // Empty blocks don't bring the read closer to its end, so without a limit they could keep
        // the loop running forever.
        emptyBlocks = block.empty() ? emptyBlocks + 1 : 0;
        if (received + block.size() > size || emptyBlocks > maxEmptyBlocks)
            return refuseSize(received);
        received += block.size();
        if (packing == Packing::None) {
            memory.insert(memory.end(), block.begin(), block.end());
            isComplete = received == size;
            continue;
        }
        // 8 and 9 share no factor, so this asks for a multiple of 9 bytes: 252 bytes hold 224
        // values.
        if (block.size() * 8 % 9)
            return refuse(BaseString::stringWithFormat(
                "Block %u of the memory read at %08X is not made of whole 9 bit values", number, address));
        if (!unpackBlock(block, size, memory, isComplete))
            return refuseSize(memory.size());
    }
    return true;
}
