// The functions that correct films for hosts, each on a thread of its own.

#include "Core/Utility/BaseAutoreleasePool.h"
#include "Core/Utility/BaseThread.h"
#include "Core/Utility/ExceptionGuard.h"
#include "Core/Utility/LockedPointer.h"
#include "Host/Halcyra.h"
#include "PhotoColor/VideoCorrectionJob.h"

#include <map>

namespace {

// The jobs that haven't told their end yet.
class RunningJobs final : public BaseObject {
public:
    // The cancellation is shared between this table and the job, so a host can reach it by number
    // while the job's thread asks it.
    std::shared_ptr<FilmCancellation> add(int32_t number) {
        const auto cancellation = std::make_shared<FilmCancellation>();
        const std::lock_guard guard(mutex_);
        jobs_.emplace(number, cancellation);
        return cancellation;
    }
    // A number that isn't there is ignored, which hcCorrectVideo needs when it fails before adding
    // its job.
    void remove(int32_t number) {
        const std::lock_guard guard(mutex_);
        jobs_.erase(number);
    }
    // Null when there is no such job.
    std::shared_ptr<FilmCancellation> find(int32_t number) const {
        // The caller gets a share of its own, so the object stays valid even if the job is removed
        // right afterwards.
        const std::lock_guard guard(mutex_);
        const auto job = jobs_.find(number);
        return job == jobs_.end() ? nullptr : job->second;
    }

private:
    mutable std::mutex mutex_; // guards everything below
    std::map<int32_t, std::shared_ptr<FilmCancellation>> jobs_;
};

constinit LazyStaticPointer<RunningJobs> runningJobs([] { return makeObject<RunningJobs>(); });
std::atomic<int32_t> lastNumber{0};

void videoCorrectionThread(const VideoCorrectionJob& job, void (*complete)(int32_t, const char*)) {
    std::string error = correctVideoFile(job);
    // A film that was finished despite a late cancellation still counts as a success.
    if (!error.empty() && job.cancellation->isCancelled())
        error = "Cancelled";
    // Removed before the host is told, so a cancellation from then on finds no job. The error text
    // is valid just during the callback.
    runningJobs.get()->remove(job.number);
    complete(job.number, error.c_str());
}

} // namespace

// Returns the job's number, counted from 1, or 0 if it couldn't be started. The thread runs on its
// own, so progress and even completion may come before the host has this number.
int32_t hcCorrectVideo(const char* inputPath, const char* outputPath, const char* parameters,
                       const char* overlayPath, void (*progress)(int32_t, double),
                       void (*completion)(int32_t, const char*)) {
    BaseAutoreleasePool pool;
    const int32_t number = ++lastNumber;
    const bool isStarted = runGuardedForHost("hcCorrectVideo", [&] {
        const bool hasOverlay = overlayPath && *overlayPath;
        const VideoCorrectionJob job{
            .number = number,
            .inputPath = BaseString::stringWithBytes(inputPath),
            .outputPath = BaseString::stringWithBytes(outputPath),
            .overlayPath = hasOverlay ? PN<BaseString>(BaseString::stringWithBytes(overlayPath)) : nullptr,
            .settings = UWCorrectionSettings::readCorrectionParameters(
                parameters ? PN<BaseString>(BaseString::stringWithBytes(parameters)) : nullptr),
            .cancellation = runningJobs.get()->add(number),
            .progress = progress};
        // The thread gets a copy of the job, since the local one ends with this function.
        BaseAsyncLambda::launch([job, completion] { videoCorrectionThread(job, completion); });
    });
    if (isStarted)
        return number;
    // The job may have been added before the failure, and no thread will remove it.
    runningJobs.get()->remove(number);
    return 0;
}

void hcCancelVideoCorrection(int32_t job) {
    BaseAutoreleasePool pool;
    runGuardedForHost("hcCancelVideoCorrection", [&] {
        if (const auto cancellation = runningJobs.get()->find(job))
            cancellation->cancel();
    });
}
