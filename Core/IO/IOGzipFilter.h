#pragma once

#include "Core/IO/IOFilter.h"

#include <vector>

#include <zlib.h>

// Compresses what is written through it and decompresses what is read through it; one filter does only one of
// the two. Its offset and its length are those of the compressed stream below.
class IOGzipFilter final : public IOFilter {
public:
    enum class Wrapper : uint8_t { Zlib, Gzip }; // for writing; reading takes both
    // Each piece of the compressed stream can follow its length in 16 bits, most significant byte first. The
    // output size is then at most 65535.
    enum class Framing : uint8_t { None, Blocks };

    // With a level from 0 to 9. The sizes are those of the buffers for compressed bytes, at least 10.
    explicit IOGzipFilter(IOAbstract& stream, Wrapper wrapper = Wrapper::Zlib,
                          Framing framing = Framing::None, int level = 6, uint32_t inputSize = 4096,
                          uint32_t outputSize = 4096);
    ~IOGzipFilter() override;

    // Fewer bytes come from a read at the end of the compressed stream, and none after it: that read fails.
    // So does one that needs more than the stream below has; `count` still tells how many bytes it got.
    bool read(void* buffer, uint64_t& count) override;
    bool write(const void* bytes, uint64_t count) override;
    bool flush() override;
    // Without it the end of what was written is lost.
    bool close() override;

private:
    bool takeInput();
    bool sendOutput();
    bool flushDeflate(int mode); // a flush mode of zlib

    const Framing framing_;
    bool isReading_ = false;
    uint16_t blockBytesLeft_ = 0; // of the block that is being read
    std::vector<uint8_t> input_;
    std::vector<uint8_t> output_;
    z_stream inflate_{};
    z_stream deflate_{};
};
