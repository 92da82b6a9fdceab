#pragma once

#include "Core/Utility/BaseException.h"

#include <concepts>
#include <cstdint>
#include <initializer_list>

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
    // Seven bits a byte, least significant first. Signed numbers carry their sign in the lowest bit.
    int64_t readVariableInteger(Sign sign);
    void writeVariableInteger(int64_t value, Sign sign);

    // Reads or writes a sequence of binary fields: "<U16" is two bytes, most significant first, ">U32 U32"
    // two words, least significant first. IOAbstract.cpp lists the codes. False when a byte could not be read
    // or written; earlier fields keep what was stored.
    template <class... T>
    bool readStructure(LiteralString format, T*... destinations) {
        return readFields(format.text(), {Field(destinations)...});
    }
    template <class... T>
    bool writeStructure(LiteralString format, const T&... values) {
        return withFormatArguments(
            [&](const FormatArguments& packed) { return writeFields(format.text(), packed); }, values...);
    }

protected:
    ~IOAbstract() = default;

private:
    // The destination of one value of a structure.
    class Field {
    public:
        Field() = default; // stores nothing
        Field(bool* boolean) : destination_(boolean), kind_(Kind::Boolean) {}
        template <std::integral T>
        Field(T* integer) : destination_(integer), kind_(Kind::Integer), size_(sizeof(T)) {}
        Field(float* number) : destination_(number), kind_(Kind::Float) {}
        Field(double* number) : destination_(number), kind_(Kind::Double) {}
        Field(void** pointer) : destination_(pointer), kind_(Kind::Pointer) {}
        Field(PN<BaseString>* string) : destination_(string), kind_(Kind::String) {}

        void storeInteger(int64_t value) const;
        void storeNumber(double value) const;
        void storeText(TextView text) const;
        void storePointer(int64_t address) const;

    private:
        enum class Kind : uint8_t { None, Boolean, Integer, Float, Double, Pointer, String };
        void* destination_ = nullptr;
        Kind kind_ = Kind::None;
        uint8_t size_ = 0; // of an integer
    };

    void beginStructure();
    void moveInStructure(char code);
    bool readFields(const char* format, std::initializer_list<Field> fields);
    bool writeFields(const char* format, const FormatArguments& arguments);

    uint8_t bitCount_ = 0;  // bits waiting in the bit buffer
    uint8_t bitBuffer_ = 0; // read but not yet consumed, or written but not yet sent
    bool isLeastSignificantFirst_ = true;
};
