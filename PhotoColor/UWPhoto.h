#pragma once

#include "Graphics/BaseImage.h"
#include "PhotoColor/UWColorCorrector.h"
#include "PhotoColor/UWImageView.h"

// A photo to be corrected. Its pixels stay as the camera stored them: viewers turn the picture by the
// orientation, which a saved JPEG still tells, like all else that the camera wrote about it. One thread at a
// time uses it.
class UWPhoto final : public BaseObject {
public:
    static const char className[];

    // From a PNG or JPEG; null when it is none. Its longer side is reduced to `maxSize` pixels; 0 keeps it.
    static PN<UWPhoto> photoWithContentsOfFile(const PN<BaseString>& path, uint32_t maxSize);
    static PN<UWPhoto> photoWithBuffer(const PN<BaseBuffer>& buffer, uint32_t maxSize);

    UWPhoto(const NN<BaseImage>& image, int orientation, const PN<BaseBuffer>& metadata);

    UWImageView imageView() const;                   // the photo's own pixels, as long as it lives
    int orientation() const { return orientation_; } // 1 to 8 (ImageOrientation.h)

    // Replaces the file in one step: a PNG when the path says so, else a JPEG with a quality from 1 to 100.
    // False when that fails; the old file is then still there.
    // A corrector is applied to the photo meanwhile, which takes less time than to do it before.
    [[nodiscard]] bool save(const NN<BaseString>& path, uint32_t quality,
                            const PN<UWColorCorrector>& corrector = nullptr);

    // BaseObject
    LiteralString getClass() const override { return className; }

private:
    const Owned<BaseImage> image_;
    const int orientation_;
    const Owned<BaseBuffer> metadata_; // segments of the camera's JPEG file that a saved one gets; or null
};

// Draws the overlay, such as a watermark, into the lower left corner of the picture as viewers see it. False,
// with nothing drawn, unless both have bytes as samples.
[[nodiscard]] bool drawOverlay(const UWImageView& picture, int orientation, const UWImageView& overlay);
