/*
 * Checks IOGzipFilter by round trips through buffers in memory: compressed writes a text in two
 * halves, and decompressed reads it back in pieces of a chosen size. Both also check the filter's
 * own results on the way, so a test that only calls them still tests something. The tests cover
 * the wrappers and framings, cut and altered streams, and a stream that takes no bytes.
 */
#include "Core/IO/IOGzipFilter.h"

#include "Core/Utility/BaseBuffer.h"

#include <gtest/gtest.h>

#include <string>

using Wrapper = IOGzipFilter::Wrapper;
using Framing = IOGzipFilter::Framing;

namespace {
// Text that compresses to more than a few small buffers.
std::string depths(int count) {
    // Squares taken modulo 9973 keep the text from being too regular: 100 gives 10000 % 9973 = 27.
    // The largest count here, 5000, squares to less than 25 million, which fits an int.
    std::string text;
    for (int i = 0; i < count; ++i)
        text += std::to_string(i * i % 9973) + ' ';
    return text;
}

std::string compressed(const std::string& text, Wrapper wrapper = Wrapper::Zlib,
                       Framing framing = Framing::None) {
    const auto stream = makeObject<BaseMutableBuffer>();
    const auto filter = makeObject<IOGzipFilter>(*stream, wrapper, framing, 6, 4, 100);
    EXPECT_TRUE(filter->write(text.data(), text.size() / 2));
    EXPECT_TRUE(filter->flush());
    EXPECT_TRUE(filter->flush()); // with nothing to do
    // The second half takes the rest, so a text of odd length loses nothing: 5 bytes are written
    // as 2 and 3.
    EXPECT_TRUE(filter->write(text.data() + text.size() / 2, text.size() - text.size() / 2));
    EXPECT_TRUE(filter->close());
    return std::string(stream->text());
}

// What reads of a size bring until one fails.
std::string decompressed(const std::string& bytes, Framing framing = Framing::None,
                         uint64_t readSize = 1000) {
    const auto stream = makeObject<BaseMutableBuffer>(bytes.data(), bytes.size());
    // Says Zlib for gzip streams too, so reading those depends on the filter going by the bytes
    // and not by this argument.
    const auto filter = makeObject<IOGzipFilter>(*stream, Wrapper::Zlib, framing, 6, 4, 4);
    std::string text, piece(readSize, '?');
    for (bool succeeded = true; succeeded;) {
        uint64_t count = readSize;
        // A failing read may still bring bytes and sets count to their number, so the piece is
        // appended before the loop ends.
        succeeded = filter->read(piece.data(), count);
        text.append(piece, 0, count);
    }
    EXPECT_TRUE(filter->close());
    EXPECT_EQ(stream->text(), bytes) << "a reader wrote";
    return text;
}
} // namespace

TEST(IOGzipFilter, readsWhatItWrote) {
    BaseAutoreleasePool pool;
    for (const std::string& text : {std::string(), std::string("40 m"), depths(5000)})
        for (const Wrapper wrapper : {Wrapper::Zlib, Wrapper::Gzip})
            for (const Framing framing : {Framing::None, Framing::Blocks}) {
                const std::string bytes = compressed(text, wrapper, framing);
                // With Blocks, two bytes of framing come before the wrapper's own header, which is
                // 78 9C for zlib here and 1F 8B for gzip.
                EXPECT_EQ(bytes.substr(framing == Framing::Blocks ? 2 : 0, 2),
                          wrapper == Wrapper::Zlib ? "\x78\x9C" : "\x1F\x8B");
                // The longest text has at most 5000 * 5 = 25000 bytes, so the last size asks for
                // more than there is, while 1 and 7 stop in the middle of numbers.
                for (const uint64_t readSize : {1, 7, 100000})
                    EXPECT_EQ(decompressed(bytes, framing, readSize), text);
            }
    // Read by zlib itself, since a mistake that the filter makes both in writing and in reading
    // would cancel out above.
    const std::string text = depths(100), bytes = compressed(text);
    std::string byZlib(text.size(), '?');
    uLongf length = byZlib.size();
    EXPECT_EQ(uncompress(reinterpret_cast<Bytef*>(byZlib.data()), &length,
                         reinterpret_cast<const Bytef*>(bytes.data()), bytes.size()),
              Z_OK);
    EXPECT_EQ(byZlib, text);
}

TEST(IOGzipFilter, endsWithDamagedStreams) {
    BaseAutoreleasePool pool;
    const std::string text = depths(300);
    for (const Framing framing : {Framing::None, Framing::Blocks}) {
        const std::string bytes = compressed(text, Wrapper::Gzip, framing);
        // A cut stream may bring less text, down to none, but no wrong text. Length 0 is a stream
        // without even a header.
        for (size_t length = 0; length < bytes.size(); ++length)
            EXPECT_TRUE(text.starts_with(decompressed(bytes.substr(0, length), framing))) << length;
        // Each byte is inverted in turn, 1F becoming E0. The text isn't compared, since some
        // header bytes don't affect it; the reads must come to an end, close must succeed and the
        // stream must stay unchanged.
        for (size_t i = 0; i < bytes.size(); ++i) {
            std::string damaged = bytes;
            damaged[i] = static_cast<char>(~damaged[i]);
            decompressed(damaged, framing);
        }
    }
    EXPECT_EQ(decompressed(compressed(text) + std::string(5000, 'x')), text);
    // The header itself is valid, as 0x78BB is 30907 = 31 * 997 and zlib wants a multiple of 31,
    // so it is the dictionary bit that stops the reader.
    EXPECT_EQ(decompressed("\x78\xBB" + std::string(100, 'x')), ""); // needs a dictionary
}

TEST(IOGzipFilter, tellsWhenTheEndCouldNotBeWritten) {
    BaseAutoreleasePool pool;
    // Takes no writes, unlike the BaseMutableBuffer of the other tests. A short write succeeds all
    // the same, so callers learn of the failure only from the result of close.
    const auto readOnly = BaseBuffer::bufferWithBytes("", 0);
    const auto filter = makeObject<IOGzipFilter>(*readOnly);
    EXPECT_TRUE(filter->write("40 m", 4)); // still in the filter
    EXPECT_FALSE(filter->close());
}
