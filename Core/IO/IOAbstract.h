#pragma once

#include "Core/Utility/BaseException.h"

#include <concepts>
#include <cstdint>

class BaseBuffer;
class BaseMutableBuffer;

// A failed read or write of single bytes.
class IOException final : public BaseException {
public:
    explicit IOException(const std::source_location& location = std::source_location::current())
        : BaseException(nullptr, "IOException", location) {}
};

// A stream of bytes: the second base of files, buffers and stream filters. One thread uses it at a time.
class IOAbstract {
public:
    // Reads up to `count` bytes and sets `count` to the number read; true when at least one was read.
    virtual bool read(void* buffer, uint64_t& count) = 0;
    virtual bool write(const void* bytes, uint64_t count) = 0; // all bytes, or fails
    // Reads into the buffer until it ends with the text.
    virtual bool readUntil(const char* text, const NN<BaseMutableBuffer>& buffer);
    virtual bool flush() = 0;
    virtual bool skip(uint64_t count);
    virtual bool close() = 0;
    virtual int64_t tell() const = 0;
    virtual bool setOffset(int64_t offset) = 0;
    virtual int64_t length() const = 0;

    bool readBytes(void* buffer, uint64_t count); // exactly that many
    uint8_t readNextByte();                       // throws IOException
    void writeNextByte(uint8_t byte);             // throws IOException
    bool writeBuffer(const PN<BaseBuffer>& buffer);
    bool writeString(TextView text); // without a zero byte

    // Up to 64 bits, in the order that the last structure call has set. Whole bytes are sent as they fill.
    enum class Sign { Unsigned, Signed };
    int64_t readBits(unsigned count, Sign sign);
    void writeBits(unsigned count, int64_t value);
    // Seven bits a byte, least significant first. Signed numbers carry their sign in the lowest bit: -1 is 03.
    int64_t readVariableInteger(Sign sign);
    void writeVariableInteger(int64_t value, Sign sign);

    // A destination for one value of a structure.
    class Field {
    public:
        template <std::integral T>
        Field(T* integer) : destination_(integer), type_(formatArgumentType<T>()) {}
        Field(float* number) : destination_(number), type_(FormatArgumentType::floatNumber) {}
        Field(double* number) : destination_(number), type_(FormatArgumentType::doubleNumber) {}
        Field(PN<BaseString>* string) : destination_(string), type_(FormatArgumentType::string) {}

    private:
        friend class IOAbstract;
        void* destination_;
        uint8_t type_;
    };
    // Reads or writes a sequence of binary fields: "<U16" is two bytes, most significant first, ">U32 U32" two
    // words, least significant first. IOAbstract.cpp lists the codes. False when a byte could not be read or written;
    // earlier fields keep what was stored.
    template <class... T>
    bool readStructure(LiteralString format, T*... destinations) {
        const Field fields[sizeof...(T) + 1] = {Field(destinations)..., Field(static_cast<int*>(nullptr))};
        return readFields(format.text(), fields, sizeof...(T));
    }
    template <class... T>
    bool writeStructure(LiteralString format, const T&... values) {
        return withFormatArguments(
            [&](const FormatArguments& packed) { return writeFields(format.text(), packed); }, values...);
    }

protected:
    ~IOAbstract() = default;

private:
    bool readFields(const char* format, const Field* fields, size_t fieldCount);
    bool writeFields(const char* format, const FormatArguments& values);

    uint8_t bitCount_ = 0;  // bits waiting in the bit buffer
    uint8_t bitBuffer_ = 0; // read but not yet consumed, or written but not yet sent
    bool isLeastSignificantFirst_ = true;
};
