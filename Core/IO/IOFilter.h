#pragma once

#include "Core/Utility/BaseObject.h"
#include "Core/Utility/IOAbstract.h"

// A stream on top of another one, which it keeps alive when that is an object. It hands every operation down;
// filters derive from it and override what they transform.
class IOFilter : public BaseObject, public IOAbstract {
public:
    explicit IOFilter(IOAbstract& stream) : stream_(stream), owner_(dynamic_cast<BaseObject*>(&stream)) {}

    // IOAbstract
    bool read(void* buffer, uint64_t& count) override { return stream_.read(buffer, count); }
    bool write(const void* bytes, uint64_t count) override { return stream_.write(bytes, count); }
    bool flush() override { return stream_.flush(); }
    bool close() override { return stream_.close(); }
    int64_t tell() const override { return stream_.tell(); }
    bool setOffset(int64_t offset) override { return stream_.setOffset(offset); }
    int64_t length() const override { return stream_.length(); }

protected:
    IOAbstract& stream_;

private:
    const Owned<BaseObject> owner_;
};
