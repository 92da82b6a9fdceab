/*
 * Decodes photos, saves them as PNG or JPEG and draws overlays into pixels. photoWithBuffer reads
 * orientation and metadata from the file's bytes, since the decoded pixels don't carry them; save
 * puts the metadata into the new JPEG with insertJPEGMetadata. A correction is done while saving
 * and changes the photo's own pixels. drawOverlay is independent of the class: it lays out the
 * overlay in the upright picture and turns each position into the stored one.
 */
#include "PhotoColor/UWPhoto.h"

#include "Core/IO/BaseFile.h"
#include "Graphics/ImageOrientation.h"

#include <algorithm>
#include <cmath>

const char UWPhoto::className[] = "UWPhoto";

namespace {
// The second byte of a JPEG segment's marker, after 0xFF.
enum SegmentKind : uint8_t {
    jfifHeader = 0xE0,
    cameraData = 0xE1,   // EXIF and XMP
    colorProfile = 0xE2, // also an index of further pictures in the file, whose places are wrong in a new one
    captions = 0xED,     // IPTC
};

// Expects a segment with its marker and length, four bytes in all, before the contents; substr
// would throw on a shorter one. The sv literal makes the zero byte part of the comparison.
bool isKept(std::span<const uint8_t> segment) {
    using namespace std::string_view_literals;
    const std::string_view text(reinterpret_cast<const char*>(segment.data()), segment.size());
    const uint8_t kind = segment[1];
    return kind == cameraData || kind == captions ||
           (kind == colorProfile && !text.substr(4).starts_with("MPF\0"sv));
}

// The answer is an empty buffer and not null when no segment is kept; save looks at the length for
// that reason.
PN<BaseBuffer> extractJPEGMetadata(const PN<BaseBuffer>& file) {
    const auto metadata = makeObject<BaseMutableBuffer>();
    forEachJPEGSegment(file, [&](std::span<const uint8_t> segment) {
        if (isKept(segment))
            metadata->appendBytes(segment.data(), segment.size());
        return true;
    });
    return metadata;
}

// The kept segments stand where the encoder's own header was, since viewers look for the camera's first.
NN<BaseBuffer> insertJPEGMetadata(const NN<BaseBuffer>& file, const NN<BaseBuffer>& metadata) {
    // The two bytes of the start marker, which have to stay in front of everything.
    constexpr size_t startSize = 2;
    size_t rest = startSize;
    forEachJPEGSegment(file, [&](std::span<const uint8_t> segment) {
        // Skipping the header by its size is right only because it directly follows the start
        // marker. With a header of 18 bytes, rest becomes 20; with another segment first, it stays
        // 2 and nothing is dropped.
        if (segment[1] == jfifHeader)
            rest += segment.size();
        return false;
    });
    const auto result = makeObject<BaseMutableBuffer>(file->text().size() + metadata->text().size());
    result->appendBytes(file->bytes(), startSize);
    result->appendBuffer(metadata);
    result->appendBytes(file->bytes() + rest, file->text().size() - rest);
    return result;
}
} // namespace

UWPhoto::UWPhoto(const NN<BaseImage>& image, int orientation, const PN<BaseBuffer>& metadata)
    : image_(image), orientation_(orientation), metadata_(metadata) {}

PN<UWPhoto> UWPhoto::photoWithContentsOfFile(const PN<BaseString>& path, uint32_t maxSize) {
    const BaseAutoreleasePool pool; // the file's bytes go before the pixels are worked on
    return photoWithBuffer(BaseFile::readContentsAtPath(path), maxSize);
}

// Null when the buffer can't be decoded or the image has fewer than three bytes per pixel, as a
// grey one does. A maxSize of 0 means no limit.
PN<UWPhoto> UWPhoto::photoWithBuffer(const PN<BaseBuffer>& buffer, uint32_t maxSize) {
    const BaseAutoreleasePool pool;
    PN<BaseImage> image = BaseImage::decodeFromBuffer(buffer);
    if (image && maxSize > 0 && std::max(image->width(), image->height()) > maxSize) {
        // One factor for both sides keeps the proportions: 4000 by 3000 with a maxSize of 1600
        // becomes 1600 by 1200. A very thin image keeps at least one pixel per side.
        const double factor = 1.0 * maxSize / std::max(image->width(), image->height());
        const auto reduced = [&](uint32_t side) {
            return std::max(static_cast<uint32_t>(std::lround(side * factor)), 1U);
        };
        image = BaseImage::resizedBilinear(image, reduced(image->width()), reduced(image->height()));
    }
    if (!image || image->bytesPerPixel() < 3)
        return nullptr;
    return makeObject<UWPhoto>(image.nonNull(), readJPEGOrientation(buffer), extractJPEGMetadata(buffer));
}

// The view borrows the image's pixels and is of use only as long as they exist. Writing through it
// changes the photo.
UWImageView UWPhoto::imageView() const {
    return {.pixels = image_->getPixelBuffer(),
            .width = image_->width(),
            .height = image_->height(),
            .stride = image_->stride(),
            .channels = image_->bytesPerPixel()};
}

// With a corrector the photo's pixels are the corrected ones afterwards, so a second save with it
// would correct them again.
bool UWPhoto::save(const NN<BaseString>& path, uint32_t quality, const PN<UWColorCorrector>& corrector) {
    const UWImageView view = imageView();
    // Any other extension means JPEG. A PNG gets neither the metadata nor the quality, and isn't
    // written when the correction fails.
    if (path->pathExtension()->lowercaseString()->text() == "png")
        return (!corrector || corrector->apply(view, view)) &&
               BaseImage::writeToFile(image_, path, BaseImage::Format::PNG);
    const BaseAutoreleasePool pool;
    const int usedQuality = static_cast<int>(std::clamp(quality, 1U, 100U));
    // Hands the correction to the encoder for ranges of rows. It uses the corrector without a
    // check, so it may be passed on only when there is one. applyToRows needs views that fit,
    // which a view and itself do.
    const auto correct = [&](uint32_t begin, uint32_t end) {
        corrector->applyToRows(view, view, begin, end);
    };
    const PN<BaseBuffer> file = corrector ? BaseImage::encodeJPEGWhileDrawn(image_, usedQuality, correct)
                                          : BaseImage::encodeJPEG(image_, usedQuality);
    if (!file)
        return false;
    return BaseFile::writeBufferAtomically(
        path, metadata_ && metadata_->length() > 0 ? insertJPEGMetadata(file.nonNull(), metadata_) : file);
}

namespace {
// A color with the alpha that it is multiplied with, both from 0 to 1, the channels from 0 to 255.
struct OverlayColor {
    double red = 0, green = 0, blue = 0, alpha = 0;
};

// The overlay between its pixels; its edge goes on beyond it.
OverlayColor sampleOverlay(const UWImageView& overlay, double x, double y) {
    // Centres of drawn pixels can map to places slightly outside, such as -0.2; they take the
    // colour of the edge.
    x = std::clamp(x, 0.0, overlay.width - 1.0);
    y = std::clamp(y, 0.0, overlay.height - 1.0);
    const auto left = static_cast<uint32_t>(x), top = static_cast<uint32_t>(y);
    const double fx = x - left, fy = y - top;
    OverlayColor sum;
    const auto add = [&](uint32_t column, uint32_t row, double weight) {
        // At the last column or row the neighbour would lie outside. Its weight is 0 there, but
        // its bytes would still be read.
        const uint8_t* pixel = overlay.row(std::min(row, overlay.height - 1)) +
                               uint64_t{std::min(column, overlay.width - 1)} * overlay.channels;
        // Weighting by alpha before adding keeps the colour of transparent pixels out of the
        // edges. Halfway between opaque white and a transparent pixel the sum is 127.5 with alpha
        // 0.5, whatever colour the transparent one holds.
        if (overlay.channels == 4)
            weight *= pixel[3] / 255.0;
        sum.red += weight * pixel[overlay.redIndex()];
        sum.green += weight * pixel[1];
        sum.blue += weight * pixel[overlay.blueIndex()];
        sum.alpha += weight;
    };
    add(left, top, (1 - fx) * (1 - fy));
    add(left + 1, top, fx * (1 - fy));
    add(left, top + 1, (1 - fx) * fy);
    add(left + 1, top + 1, fx * fy);
    return sum;
}
} // namespace

bool drawOverlay(const UWImageView& picture, int orientation, const UWImageView& overlay) {
    if (!picture.isValidWithBytes() || !overlay.isValidWithBytes())
        return false;
    const BaseImage::Size stored{picture.width, picture.height};
    // Margins and size are worked out as the viewer sees the picture, so the sides swap when it is
    // stored on its side.
    const int64_t uprightWidth = isOnItsSide(orientation) ? stored.height : stored.width;
    const int64_t uprightHeight = isOnItsSide(orientation) ? stored.width : stored.height;

    // Its height is a part of the picture's shorter side, unless it then becomes too wide.
    constexpr double marginPart = 0.025, heightPart = 0.06, minHeight = 16;
    const uint32_t shorterSide = std::min(stored.width, stored.height);
    const int64_t margin = std::lround(marginPart * shorterSide);
    const double availableWidth = static_cast<double>(uprightWidth - 2 * margin);
    const double aspectRatio = 1.0 * overlay.width / overlay.height;
    // An upright picture of 4000 by 3000 has a margin of 75 and a height of 180. An overlay four
    // times as wide as high is then 720 wide. One thirty times as wide would need 5400 of the 3850
    // available, so it becomes 3850 by about 128.
    double drawnHeight = std::max(heightPart * shorterSide, minHeight);
    double drawnWidth = drawnHeight * aspectRatio;
    if (drawnWidth > availableWidth) {
        drawnWidth = std::max(availableWidth, 1.0);
        drawnHeight = drawnWidth / aspectRatio;
    }
    const int64_t width = std::max(std::lround(drawnWidth), 1L);
    // In a picture with fewer rows than the minimum height the overlay is squeezed to fit, and top
    // stays at 0 or more.
    const int64_t height = std::min<int64_t>(std::max(std::lround(drawnHeight), 1L), uprightHeight);
    const int64_t top = std::max<int64_t>(uprightHeight - height - margin, 0);

    for (int64_t y = 0; y < height; ++y)
        for (int64_t x = 0; x < width && x + margin < uprightWidth; ++x) {
            // Maps centre to centre, hence the halves: at equal sizes x stays x, while an overlay
            // of 400 pixels drawn 720 wide starts at 0.5 * 400 / 720 - 0.5 = -0.22.
            const OverlayColor color = sampleOverlay(
                overlay, (static_cast<double>(x) + 0.5) * overlay.width / static_cast<double>(width) - 0.5,
                (static_cast<double>(y) + 0.5) * overlay.height / static_cast<double>(height) - 0.5);
            if (color.alpha <= 0)
                continue;
            const PixelPosition position = storedPosition({x + margin, top + y}, stored, orientation);
            uint8_t* pixel = picture.row(static_cast<uint32_t>(position.y)) + position.x * picture.channels;
            const auto blend = [&](uint8_t& value, double added) {
                // The added colour already contains its alpha, so only the old value is weighted:
                // 100 under half-transparent white gives 50 + 127.5 + 0.5 = 178. The 0.5 rounds,
                // since the cast cuts off.
                value = static_cast<uint8_t>(std::min(value * (1 - color.alpha) + added + 0.5, 255.0));
            };
            // A fourth byte of the picture keeps its value.
            blend(pixel[picture.redIndex()], color.red);
            blend(pixel[1], color.green);
            blend(pixel[picture.blueIndex()], color.blue);
        }
    return true;
}
