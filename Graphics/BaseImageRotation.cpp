/*
 * Draws an image onto another one, turned about their centres. Each target pixel is mapped back
 * into the source and mixed from the four source pixels around that point. The source is first
 * copied into floats with a border, so that its edges need no special case. Where the target has
 * premultiplied alpha the result is blended in; otherwise a source pixel is either drawn opaque or
 * left out.
 */
#include "Graphics/BaseImage.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace {
using Color = std::array<float, 4>; // channels from 0 to 255

// The source as floats, with a transparent border one pixel wide. A point between two pixels of the image
// always has four neighbours here, and its edges fade out.
class BorderedImage {
public:
    BorderedImage(const BaseImage& source, bool isPremultiplied)
        : width_(source.width() + 2), height_(source.height() + 2), colors_(uint64_t{width_} * height_) {
        for (uint32_t y = 0; y < height_; ++y)
            for (uint32_t x = 0; x < width_; ++x) {
                // For a source 2 wide, x from 0 to 3 gives columns 0, 0, 1, 1. At x = 0 and 3 the
                // column isn't x - 1, which marks the border: the nearest pixel's colour with
                // alpha 0.
                const uint32_t column = std::clamp(x, 1U, source.width()) - 1;
                const uint32_t row = std::clamp(y, 1U, source.height()) - 1;
                Color& color = colors_[uint64_t{y} * width_ + x];
                std::copy_n(source.row(row) + uint64_t{column} * 4, 4, color.begin());
                if (x != column + 1 || y != row + 1)
                    color[3] = 0;
                if (isPremultiplied)
                    for (int channel = 0; channel < 3; ++channel)
                        color[channel] *= color[3] / 255;
            }
    }

    // To be checked before colorAt, which also reads the next column and row: with `width_` 4, x
    // ends at 2.999, so columns 2 and 3 are read.
    bool contains(float x, float y) const {
        constexpr double margin = 1.001;
        return x >= 0 && x <= width_ - margin && y >= 0 && y <= height_ - margin;
    }
    Color colorAt(float x, float y) const {
        const float left = std::floor(x), top = std::floor(y);
        const Color* const above =
            &colors_[static_cast<uint64_t>(top) * width_ + static_cast<uint64_t>(left)];
        const Color* const below = above + width_;
        Color color;
        for (int channel = 0; channel < 4; ++channel)
            color[channel] = std::lerp(std::lerp(above[0][channel], above[1][channel], x - left),
                                       std::lerp(below[0][channel], below[1][channel], x - left), y - top);
        return color;
    }

private:
    const uint32_t width_;
    const uint32_t height_;
    std::vector<Color> colors_;
};
} // namespace

void BaseImage::drawRotated(double degrees, const NN<BaseImage>& source) {
    if (!source->pixels_ || source->bytesPerPixel() != 4)
        return;
    if (!pixels_) {
        // The diagonal has room for any angle: for 2x1 it is 2.23, cut to 2, and the side is 4.
        const auto side = static_cast<uint32_t>(std::hypot(source->width(), source->height())) + 2;
        allocate(side, side, 4);
    }
    if (!pixels_ || bytesPerPixel_ != 4)
        return;
    const bool isPremultiplied = options_ & PremultipliedAlpha;
    const BorderedImage image(*source, isPremultiplied && !(source->options_ & PremultipliedAlpha));

    // From the centre of this image to that of the source, and past its border.
    const double angle = degrees * std::numbers::pi / 180;
    // Near 10, doubles lie about 1.8e-15 apart, so the 6e-17 that std::cos gives for 90° is lost.
    const auto rounded = [](double value) { return static_cast<float>(value + 10 - 10); }; // cos 90° is 0
    const float cosine = rounded(std::cos(angle)), sine = rounded(std::sin(angle));
    const double centerX = (width() - 1) / 2.0, centerY = (height() - 1) / 2.0;
    // Makes the centres meet. For 2x1 turned by 90° into 1x2 both starts are 0, and the lower
    // pixel (0, 1) gets sourceX 1 + 1 = 2: the second source pixel, counting the border.
    const float startX = rounded((source->width() - 1) / 2.0 - std::cos(angle) * centerX -
                                 std::sin(angle) * centerY),
                startY = rounded((source->height() - 1) / 2.0 + std::sin(angle) * centerX -
                                 std::cos(angle) * centerY);
    for (uint32_t row = 0; row < height(); ++row)
        for (uint32_t column = 0; column < width(); ++column) {
            const auto x = static_cast<float>(column), y = static_cast<float>(row);
            const float sourceX = cosine * x + sine * y + startX + 1;
            const float sourceY = cosine * y - sine * x + startY + 1;
            uint8_t* const pixel = this->row(row) + uint64_t{column} * 4;
            if (!image.contains(sourceX, sourceY)) {
                std::fill_n(pixel, 4, uint8_t{0});
                continue;
            }
            const Color color = image.colorAt(sourceX, sourceY);
            for (int channel = 0; channel < 4; ++channel) {
                // 200 under a colour of 100 with alpha 127.5 becomes 200 * 0.5 + 100 + 0.5, cut to
                // 200.
                if (isPremultiplied)
                    pixel[channel] = static_cast<uint8_t>(
                        std::min(pixel[channel] * (1 - color[3] / 255) + color[channel] + 0.5F, 255.0F));
                else if (color[3] > 128)
                    pixel[channel] = channel == 3 ? 255 : static_cast<uint8_t>(color[channel] + 0.5F);
            }
        }
}
