#pragma once

#include "Core/IO/HeadlessInterface/HeadlessInterfaceTarget.h"
#include "Core/Utility/BaseOperationQueue.h"

// "PhotoColor": gives underwater photos their colours back. "analyze" measures a photo, "correct" writes a
// corrected one, and "correct_async" does the same later, one photo after another, each with
// "PHOTO_COLOR_DID_FINISH" at its end. Examples/photo.requests shows them.
class PhotoColorTarget final : public HeadlessInterfaceTarget {
public:
    // The log tells how deep the camera was at the time of a photo; null for the user's.
    explicit PhotoColorTarget(const PN<BaseString>& diveLogPath = nullptr);

    // HeadlessInterfaceTarget
    void registerAPIs() override;

private:
    void correctLater(ApiHandlerContext& context);

    const Owned<BaseString> diveLogPath_;
    std::once_flag queueStart_; // by the first "correct_async"
    Owned<BaseOperationQueue> queue_;
};
