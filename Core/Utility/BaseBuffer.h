#pragma once

#include "Core/Utility/BaseImmutableObject.h"
#include "Core/Utility/IOAbstract.h"

#include <memory>

// The byte string of the object model: a value, equal by content and usable as a key, and a stream that is
// read from its current position. Its bytes never change; its read position belongs to one thread at a time.
class BaseBuffer : public BaseImmutableObject, public IOAbstract {
public:
    static const char className[];

    static NN<BaseBuffer> bufferWithBytes(const void* bytes, uint64_t length);
    // A buffer whose bytes the callback writes; null when it answers false.
    static PN<BaseBuffer> bufferWithLength(uint64_t length, FunctionRef<bool(uint8_t* bytes)> fill);

    const uint8_t* bytes() const { return bytes_; }
    std::string_view text() const { return {reinterpret_cast<const char*>(bytes_), length_}; }
    bool hasPrefix(const char* text) const { return this->text().starts_with(text); }
    bool hasSuffix(const char* text) const { return this->text().ends_with(text); }
    NN<BaseString> hexDump() const;
    // Creates or truncates the file; null writes an empty one. False when a byte could not be written.
    static bool writeToFile(const PN<BaseBuffer>& buffer, const NN<BaseString>& path);

    // IOAbstract
    bool read(void* buffer, uint64_t& count) override;
    bool write(const void* bytes, uint64_t count) override; // refused by all but mutable buffers
    bool flush() override { return true; }
    bool close() override { return true; }
    int64_t tell() const override { return static_cast<int64_t>(position_); }
    bool setOffset(int64_t offset) override;
    int64_t length() const override { return static_cast<int64_t>(length_); }

    // BaseImmutableObject
    uint32_t hash() const override { return hashBytes(bytes_, length_); }
    NN<BaseImmutableObject> mutableCopy() const override;

    // BaseObject
    bool isEqualToSameClass(const BaseObject&) const override { return false; }
    bool isEqual(const BaseObject& other) const override;
    int compare(const BaseObject& other) const override; // the longer one is greater
    LiteralString getClass() const override;
    NN<BaseObject> textForFormat(uint16_t formatCode) const override;
    Owned<BaseObject> copy(CopyMode mode = CopyMode::Deep) const override;

protected:
    // Bytes that live as long as the buffer.
    BaseBuffer(const uint8_t* bytes, uint64_t length) : bytes_(bytes), length_(length) {}

    const uint8_t* bytes_;
    uint64_t length_;
    uint64_t position_ = 0;

private:
    template <class T, class... Arguments>
    friend Owned<T> makeObjectWithInlineBytes(size_t, Arguments&&...);
    struct BytesBehindObject {};
    BaseBuffer(BytesBehindObject, uint64_t length)
        : BaseBuffer(reinterpret_cast<const uint8_t*>(this + 1), length) {}
};

// A buffer that grows. One thread at a time changes it.
class BaseMutableBuffer : public BaseBuffer {
public:
    explicit BaseMutableBuffer(uint64_t capacity = 256);
    BaseMutableBuffer(const void* bytes, uint64_t length);
    ~BaseMutableBuffer() override;
    static NN<BaseMutableBuffer> buffer();

    uint8_t* mutableBytes() { return const_cast<uint8_t*>(bytes_); }
    uint64_t capacity() const { return capacity_; }
    void appendBytes(const void* bytes, uint64_t count); // may be this buffer's own
    void appendBuffer(const PN<BaseBuffer>& buffer);
    // A string's bytes; null and BaseNull add nothing, any other object throws CastException.
    void appendString(const PN<BaseObject>& string);
    void appendRepeatedByte(uint64_t count, uint8_t byte);
    uint8_t* appendSpace(uint64_t count); // for the caller to write
    void setLength(uint64_t length);      // new bytes are zero
    enum class Capacity { Reset, Keep };
    void removeAllBytes(Capacity capacity = Capacity::Reset);

    // IOAbstract
    bool write(const void* bytes, uint64_t count) override;

    // BaseImmutableObject
    NN<BaseImmutableObject> immutableCopy() const override;
    NN<BaseImmutableObject> mutableCopy() const override { return NN<BaseImmutableObject>(*this); }

    // BaseObject
    Owned<BaseObject> copy(CopyMode mode = CopyMode::Deep) const override;

private:
    // Moves the bytes to a new block and answers the old one.
    std::unique_ptr<const uint8_t[]> setCapacity(uint64_t capacity);
    std::unique_ptr<const uint8_t[]> makeRoom(uint64_t count);

    uint64_t capacity_;
};

// A buffer of floats or other numbers, which are written until the buffer is shared. Only bufferWithCount
// makes one, since it gives them their room.
template <class T>
class BaseTypedBuffer final : public BaseBuffer {
public:
    static Owned<BaseTypedBuffer> bufferWithCount(uint64_t count) {
        return makeObjectWithInlineBytes<BaseTypedBuffer>(count * sizeof(T), count);
    }

    uint64_t count() const { return length_ / sizeof(T); }
    T* data() { return reinterpret_cast<T*>(const_cast<uint8_t*>(bytes_)); }
    const T* data() const { return reinterpret_cast<const T*>(bytes_); }

private:
    template <class U, class... Arguments>
    friend Owned<U> makeObjectWithInlineBytes(size_t, Arguments&&...);
    explicit BaseTypedBuffer(uint64_t count)
        : BaseBuffer(reinterpret_cast<const uint8_t*>(this + 1), count * sizeof(T)) {}
};

// Text for bytes in the standard base64 alphabet, without line breaks, and back. Reading skips every
// character outside the alphabet; padding is neither needed nor checked.
NN<BaseString> base64Encode(const void* bytes, uint64_t count);
NN<BaseString> base64EncodeBuffer(const PN<BaseBuffer>& buffer);
NN<BaseBuffer> base64Decode(const PN<BaseString>& text);

inline bool isBuffer(const PN<BaseObject>& object) {
    return BaseObject::hasClass(object, BaseBuffer::className);
}
