#include "Core/Utility/IOAbstract.h"

#include "Core/Utility/BaseBuffer.h"

#include <algorithm>
#include <bit>
#include <cassert>
#include <cstring>
#include <limits>
#include <string>

// Bytes

bool IOAbstract::readUntil(const char* text, const NN<BaseMutableBuffer>& buffer) {
    buffer->removeAllBytes(BaseMutableBuffer::Capacity::Keep);
    while (!buffer->hasSuffix(text)) {
        uint8_t byte = 0;
        if (!readBytes(&byte, 1))
            return false;
        buffer->appendBytes(&byte, 1);
    }
    return true;
}

bool IOAbstract::skip(uint64_t count) {
    char scratch[16384];
    bool succeeded = true;
    for (uint64_t step = 0; succeeded && count; count -= step) {
        step = std::min<uint64_t>(count, sizeof(scratch));
        uint64_t readCount = step;
        succeeded = read(scratch, readCount);
    }
    return succeeded;
}

bool IOAbstract::readBytes(void* buffer, uint64_t count) {
    for (auto* bytes = static_cast<uint8_t*>(buffer); count;) {
        uint64_t readCount = count;
        if (!read(bytes, readCount))
            return false;
        bytes += readCount;
        count -= readCount;
    }
    return true;
}

uint8_t IOAbstract::readNextByte() {
    uint8_t byte = 0;
    if (!readBytes(&byte, 1))
        throw IOException();
    return byte;
}

void IOAbstract::writeNextByte(uint8_t byte) {
    if (!write(&byte, 1))
        throw IOException();
}

bool IOAbstract::writeBuffer(const PN<BaseBuffer>& buffer) {
    return buffer ? write(buffer->bytes(), static_cast<uint64_t>(buffer->length())) : write("", 0);
}

bool IOAbstract::writeString(TextView text) {
    return write(text.isNull() ? "" : text.data(), text.size());
}

// Bits

int64_t IOAbstract::readBits(unsigned count, Sign sign) {
    assert(count <= 64);
    uint64_t value = 0;
    for (unsigned taken = 0; taken < count;) {
        if (!bitCount_) {
            bitBuffer_ = readNextByte();
            bitCount_ = 8;
        }
        const unsigned step = std::min<unsigned>(count - taken, bitCount_);
        if (isLeastSignificantFirst_) {
            value |= static_cast<uint64_t>(bitBuffer_ & ((1u << step) - 1)) << taken;
            bitBuffer_ = static_cast<uint8_t>(bitBuffer_ >> step);
        } else {
            value = value << step | static_cast<uint64_t>(bitBuffer_ >> (8 - step));
            bitBuffer_ = static_cast<uint8_t>(bitBuffer_ << step);
        }
        bitCount_ = static_cast<uint8_t>(bitCount_ - step);
        taken += step;
    }
    if (sign == Sign::Unsigned || !count)
        return static_cast<int64_t>(value);
    return static_cast<int64_t>(value << (64 - count)) >> (64 - count);
}

void IOAbstract::writeBits(unsigned count, int64_t value) {
    assert(count <= 64);
    const auto bits = static_cast<uint64_t>(value);
    for (unsigned written = 0; written < count;) {
        const unsigned step = std::min<unsigned>(count - written, 8u - bitCount_);
        const unsigned mask = (1u << step) - 1;
        if (isLeastSignificantFirst_)
            bitBuffer_ = static_cast<uint8_t>(bitBuffer_ | (bits >> written & mask) << bitCount_);
        else
            bitBuffer_ = static_cast<uint8_t>(bitBuffer_ << step | (bits >> (count - written - step) & mask));
        bitCount_ = static_cast<uint8_t>(bitCount_ + step);
        written += step;
        if (bitCount_ == 8) {
            bitCount_ = 0;
            writeNextByte(std::exchange(bitBuffer_, uint8_t(0)));
        }
    }
}

// Integers of variable length. The smallest integer has no positive counterpart and takes the code that would
// be -0.

namespace {
constexpr unsigned maxVariableLength = 10; // bytes that 64 bits take in groups of seven
constexpr int64_t smallestInteger = std::numeric_limits<int64_t>::min();
} // namespace

int64_t IOAbstract::readVariableInteger(Sign sign) {
    uint64_t code = 0;
    for (unsigned length = 0;; ++length) {
        if (length == maxVariableLength)
            throw IOException();
        const uint8_t byte = readNextByte();
        code |= static_cast<uint64_t>(byte & 0x7F) << (7 * length);
        if (!(byte & 0x80))
            break;
    }
    if (sign == Sign::Unsigned)
        return static_cast<int64_t>(code);
    if (code == 1)
        return smallestInteger;
    const auto magnitude = static_cast<int64_t>(code >> 1);
    return code & 1 ? -magnitude : magnitude;
}

void IOAbstract::writeVariableInteger(int64_t value, Sign sign) {
    auto code = static_cast<uint64_t>(value);
    if (sign == Sign::Signed)
        code = value >= 0 ? code << 1 : (0 - code) << 1 | 1;
    uint8_t bytes[maxVariableLength];
    unsigned length = 0;
    for (; code > 0x7F; code >>= 7)
        bytes[length++] = static_cast<uint8_t>(code | 0x80);
    bytes[length++] = static_cast<uint8_t>(code);
    if (!write(bytes, length))
        throw IOException();
}

// Structures. A format is a sequence of these codes; all other characters, such as spaces, are skipped.
//
//   <          from here on the most significant byte and bit come first
//   >          the least significant come first, as at the beginning
//   U n, S n   integer of n bits, unsigned or signed
//   V, v       integer of variable length, unsigned or signed
//   F 32, F 64 floating-point number
//   P          pointer in 64 bits
//   C n        text in n / 8 bytes, padded with spaces; zero bytes and spaces at its end are not read
//   Z          text that a zero byte ends
//   G n        gap of n bits, written as zeros
//   z, N       nothing in the stream: reads as 0 or as NaN, and a value to be written is passed over
//   ^          moves to the start of the stream
//   $          fails unless the stream is at its end
//
// A destination of another kind than its code stays as it is.

namespace {
class StructureFormat {
public:
    explicit StructureFormat(const char* text) : next_(text) {}

    // The next character, 0 at the end. Sets the bit count when one belongs to it.
    char nextCode() {
        const char code = *next_;
        if (!code)
            return 0;
        ++next_;
        if (std::strchr("CFGSU", code))
            for (bitCount_ = 0; *next_ >= '0' && *next_ <= '9'; ++next_)
                bitCount_ = bitCount_ * 10 + static_cast<unsigned>(*next_ - '0');
        return code;
    }
    unsigned bitCount() const { return bitCount_; }

private:
    const char* next_;
    unsigned bitCount_ = 0;
};

// The values to be written, in order. One of another kind than is asked for stays for the next field, and the
// value before it counts again.
class StructureValues {
public:
    explicit StructureValues(const FormatArguments& arguments)
        : type_(arguments.types), value_(arguments.values) {}

    int64_t nextInteger() {
        if (*type_ >= FormatArgumentType::boolean && *type_ <= FormatArgumentType::unsignedLong)
            integer_ = next().integer;
        return integer_;
    }
    double nextNumber() {
        if (*type_ == FormatArgumentType::floatNumber || *type_ == FormatArgumentType::doubleNumber)
            number_ = next().real;
        return number_;
    }
    TextView nextText() {
        if (*type_ == FormatArgumentType::string)
            return static_cast<const BaseString*>(next().object);
        return *type_ == FormatArgumentType::text ? TextView(next().text) : TextView();
    }
    const void* nextPointer() { return *type_ == FormatArgumentType::pointer ? next().pointer : nullptr; }

private:
    const FormatArgument& next() {
        ++type_;
        return *value_++;
    }

    const char* type_;
    const FormatArgument* value_;
    int64_t integer_ = 0;
    double number_ = 0;
};
} // namespace

void IOAbstract::Field::storeInteger(int64_t value) const {
    if (kind_ == Kind::Boolean)
        *static_cast<bool*>(destination_) = value != 0;
    else if (kind_ == Kind::Integer)
        std::memcpy(destination_, &value, size_); // the low bytes come first
}

void IOAbstract::Field::storeNumber(double value) const {
    if (kind_ == Kind::Float)
        *static_cast<float*>(destination_) = static_cast<float>(value);
    else if (kind_ == Kind::Double)
        *static_cast<double*>(destination_) = value;
}

void IOAbstract::Field::storeText(TextView text) const {
    if (kind_ == Kind::String)
        *static_cast<PN<BaseString>*>(destination_) = BaseString::stringWithText(text);
}

void IOAbstract::Field::storePointer(int64_t address) const {
    if (kind_ == Kind::Pointer)
        std::memcpy(destination_, &address, sizeof(void*));
}

void IOAbstract::beginStructure() {
    isLeastSignificantFirst_ = true;
    bitCount_ = 0;
    bitBuffer_ = 0;
}

// The codes that mean the same in both directions.
void IOAbstract::moveInStructure(char code) {
    if (code == '<' || code == '>')
        isLeastSignificantFirst_ = code == '>';
    else if (code == '^' ? !setOffset(0) : code == '$' && tell() != length())
        throw IOException();
}

bool IOAbstract::readFields(const char* text, std::initializer_list<Field> fields) try {
    beginStructure();
    double number = 0;
    std::string bytes;
    StructureFormat format(text);
    const Field* field = fields.begin();
    while (const char code = format.nextCode()) {
        const Field destination = field == fields.end() ? Field() : *field;
        switch (code) {
        case 'U':
        case 'S':
            destination.storeInteger(
                readBits(format.bitCount(), code == 'S' ? Sign::Signed : Sign::Unsigned));
            break;
        case 'V':
        case 'v':
            destination.storeInteger(readVariableInteger(code == 'v' ? Sign::Signed : Sign::Unsigned));
            break;
        case 'z':
            destination.storeInteger(0);
            break;
        case 'F':
            if (format.bitCount() == 32)
                number = std::bit_cast<float>(static_cast<uint32_t>(readBits(32, Sign::Unsigned)));
            else if (format.bitCount() == 64)
                number = std::bit_cast<double>(readBits(64, Sign::Unsigned));
            destination.storeNumber(number);
            break;
        case 'N':
            number = std::numeric_limits<double>::quiet_NaN();
            destination.storeNumber(number);
            break;
        case 'P':
            destination.storePointer(readBits(64, Sign::Unsigned));
            break;
        case 'C':
            bytes.assign(format.bitCount() / 8, '\0');
            readBytes(bytes.data(), bytes.size()); // what is missing stays zero and is cut off
            bytes.erase(bytes.find_last_not_of(std::string_view("\0 ", 2)) + 1);
            destination.storeText(bytes);
            break;
        case 'Z':
            bytes.clear();
            while (const uint8_t byte = readNextByte())
                bytes.push_back(static_cast<char>(byte));
            destination.storeText(bytes);
            break;
        case 'G':
            for (unsigned left = format.bitCount(), step; left; left -= step)
                readBits(step = std::min(left, 64u), Sign::Unsigned);
            continue;
        default:
            moveInStructure(code);
            continue;
        }
        if (field != fields.end())
            ++field;
    }
    return true;
} catch (const IOException&) {
    return false;
}

bool IOAbstract::writeFields(const char* text, const FormatArguments& arguments) try {
    beginStructure();
    StructureFormat format(text);
    StructureValues values(arguments);
    while (const char code = format.nextCode()) {
        switch (code) {
        case 'U':
        case 'S':
            writeBits(format.bitCount(), values.nextInteger());
            break;
        case 'V':
        case 'v':
            writeVariableInteger(values.nextInteger(), code == 'v' ? Sign::Signed : Sign::Unsigned);
            break;
        case 'z':
            values.nextInteger();
            break;
        case 'F': {
            const double number = values.nextNumber();
            if (format.bitCount() == 32)
                writeBits(32, std::bit_cast<int32_t>(static_cast<float>(number)));
            else if (format.bitCount() == 64)
                writeBits(64, std::bit_cast<int64_t>(number));
            break;
        }
        case 'N':
            values.nextNumber();
            break;
        case 'P':
            writeBits(64, reinterpret_cast<intptr_t>(values.nextPointer()));
            break;
        case 'C': {
            std::string bytes(values.nextText());
            bytes.resize(format.bitCount() / 8, ' ');
            if (!writeString(bytes))
                throw IOException();
            break;
        }
        case 'Z':
            if (!writeString(values.nextText()))
                throw IOException();
            writeNextByte(0);
            break;
        case 'G':
            for (unsigned left = format.bitCount(), step; left; left -= step)
                writeBits(step = std::min(left, 64u), 0);
            break;
        default:
            moveInStructure(code);
        }
    }
    return true;
} catch (const IOException&) {
    return false;
}
