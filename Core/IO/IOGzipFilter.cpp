#include "Core/IO/IOGzipFilter.h"

#include <algorithm>
#include <cassert>
#include <limits>

namespace {
constexpr uint32_t minBufferSize = 10; // room for what a flush adds, which zlib would else repeat
constexpr int windowBits = 15;         // 32 KiB
constexpr int gzipWrapper = 16;        // added to the window bits
constexpr int anyWrapper = 32;
constexpr int memoryLevel = 8;

// zlib counts the bytes of one call in 32 bits.
uInt callSize(uint64_t count) {
    return static_cast<uInt>(std::min<uint64_t>(count, std::numeric_limits<uInt>::max()));
}
} // namespace

IOGzipFilter::IOGzipFilter(IOAbstract& stream, Wrapper wrapper, Framing framing, int level,
                           uint32_t inputSize, uint32_t outputSize)
    : IOFilter(stream), framing_(framing), input_(std::max(inputSize, minBufferSize)),
      output_(std::max(outputSize, minBufferSize)) {
    assert(framing == Framing::None || outputSize <= std::numeric_limits<uint16_t>::max());
    // Without memory for one of these, every call on it fails.
    inflateInit2(&inflate_, windowBits + anyWrapper);
    deflateInit2(&deflate_, level, Z_DEFLATED, windowBits + (wrapper == Wrapper::Gzip ? gzipWrapper : 0),
                 memoryLevel, Z_DEFAULT_STRATEGY);
    deflate_.next_out = output_.data();
    deflate_.avail_out = static_cast<uInt>(output_.size());
}

IOGzipFilter::~IOGzipFilter() {
    inflateEnd(&inflate_);
    deflateEnd(&deflate_);
}

// Reading

bool IOGzipFilter::takeInput() {
    uint64_t count = input_.size();
    if (framing_ == Framing::Blocks) {
        while (!blockBytesLeft_)
            if (!stream_.readStructure("<U16", &blockBytesLeft_))
                return false;
        count = std::min<uint64_t>(count, blockBytesLeft_);
    }
    if (!stream_.read(input_.data(), count))
        return false;
    if (framing_ == Framing::Blocks)
        blockBytesLeft_ = static_cast<uint16_t>(blockBytesLeft_ - count);
    inflate_.next_in = input_.data();
    inflate_.avail_in = static_cast<uInt>(count);
    return true;
}

bool IOGzipFilter::read(void* buffer, uint64_t& count) {
    isReading_ = true;
    const uint64_t wanted = std::exchange(count, 0);
    while (count < wanted) {
        if (!inflate_.avail_in && !takeInput())
            return framing_ == Framing::Blocks && !blockBytesLeft_ && count; // at the end of a block
        const uInt room = callSize(wanted - count);
        inflate_.next_out = static_cast<uint8_t*>(buffer) + count;
        inflate_.avail_out = room;
        const int result = inflate(&inflate_, Z_NO_FLUSH);
        count += room - inflate_.avail_out;
        if (result == Z_STREAM_END)
            return count;
        if (result != Z_OK) // damage, or a dictionary that nobody has
            return false;
    }
    return true;
}

// Writing

bool IOGzipFilter::sendOutput() {
    const uint64_t count = output_.size() - deflate_.avail_out;
    deflate_.next_out = output_.data();
    deflate_.avail_out = static_cast<uInt>(output_.size());
    return (framing_ == Framing::None || stream_.writeStructure("<U16", count)) &&
           stream_.write(output_.data(), count);
}

bool IOGzipFilter::write(const void* bytes, uint64_t count) {
    auto* next = const_cast<uint8_t*>(static_cast<const uint8_t*>(bytes));
    for (uInt step = 0; count; next += step, count -= step) {
        step = callSize(count);
        deflate_.next_in = next;
        deflate_.avail_in = step;
        while (deflate_.avail_in)
            if (deflate(&deflate_, Z_NO_FLUSH) != Z_OK || (!deflate_.avail_out && !sendOutput()))
                return false;
    }
    return true;
}

bool IOGzipFilter::flushDeflate(int mode) {
    for (bool isOutputFull = !isReading_; isOutputFull;) {
        const int result = deflate(&deflate_, mode);
        if (result < 0 && result != Z_BUF_ERROR) // which means that there was nothing left to do
            return false;
        isOutputFull = !deflate_.avail_out;
        if (!sendOutput())
            return false;
    }
    return stream_.flush();
}

bool IOGzipFilter::flush() {
    return flushDeflate(Z_FULL_FLUSH);
}

bool IOGzipFilter::close() {
    const bool isComplete = flushDeflate(Z_FINISH);
    return stream_.close() && isComplete;
}
