#pragma once

#include "Core/Utility/BaseBuffer.h"
#include "PhotoColor/UWAnalysis.h"

// Gives the pixels of an image the colours that its analysis promises. Making one takes some milliseconds,
// since it computes a table of colours; it can then correct any number of images, on several threads at once.
class UWColorCorrector final : public BaseObject {
public:
    static const char className[];

    explicit UWColorCorrector(const UWAnalysis& analysis);

    // Both views may be the same pixels. They have the same size and kind of samples; channels and the order
    // of colours may differ, and a missing fourth channel becomes opaque. False when they don't fit, with
    // nothing written, or when not every row could be corrected.
    [[nodiscard]] bool apply(const UWImageView& source, const UWImageView& destination) const;

    // The same for some rows, on the calling thread. The views have to fit.
    void applyToRows(const UWImageView& source, const UWImageView& destination, uint32_t begin,
                     uint32_t end) const;

    // BaseObject
    LiteralString getClass() const override { return className; }

private:
    const UWAnalysis analysis_;
    const Owned<BaseTypedBuffer<float>> table_;
};
