/*
 * Answers the calls that measure and correct underwater photos. Each call first turns its
 * parameters into a Request, which rejects bad ones and may look up the camera's depth in the dive
 * log. Then the photo is read, measured unless the host sent an analysis, and for a correction
 * written to the output path. "correct_async" checks its parameters at once but corrects on a
 * queue of its own, and reports the end by a notification.
 */
#include "PhotoColor/PhotoColorTarget.h"

#include "Core/Notifications/NotificationCenter.h"
#include "Core/Utility/ExceptionGuard.h"
#include "DiveLog/DiveLogDatabase.h"
#include "DiveLog/LogEntry.h"
#include "PhotoColor/UWColorCorrector.h"
#include "PhotoColor/UWPhoto.h"
#include "Platform/Clock.h"

#include <optional>

namespace {
// All that a correction needs, free of the call's context, so that it can outlive the call on the
// queue.
struct Request {
    Owned<BaseString> inputPath;
    Owned<BaseString> outputPath;
    Owned<BaseString> overlayPath; // or null
    UWCorrectionSettings settings;
    std::optional<UWAnalysis> analysis; // the host's; else the photo is measured
    uint32_t maxSize = 0;               // of the longer side; 0 for any
    uint32_t quality = 92;
    Owned<BaseDictionary> dive; // during which the photo was taken; or null
};

bool isEmpty(const PN<BaseString>& text) {
    return !text || text->text().empty();
}

// The depth of the camera, and the dive, by the time of the photo.
void findDive(const NN<BaseString>& diveLogPath, double time, Request& request) {
    const PN<DiveLogDatabase> log = DiveLogDatabase::open(diveLogPath);
    const PN<LogEntry> dive = log ? log->entryAtTime(time) : nullptr;
    const double depth = dive ? dive->depthAtTime(time) : NAN;
    // NAN stands for no log, no dive at that time or no depth in it. The request then stays as it
    // was, so a dive is only ever set together with its depth.
    if (std::isnan(depth))
        return;
    request.settings.cameraDepth = depth;
    request.dive = BaseDictionary::dictionaryWithKeysAndValues(
        {{"uuid", dive->uuid()}, {"number", dive->number()}, {"site", dive->site()}});
}

// False when a parameter can't be used, which is then rejected.
bool readRequest(ApiHandlerContext& context, KeyRef pathKey, const NN<BaseString>& diveLogPath,
                 Request& request) {
    const PN<BaseDictionary>& parameters = context.parameters;
    // The names of all three calls, since they share this reader. Others are logged but don't stop
    // the call.
    context.logOthersThan({"path", "input_path", "output_path", "request_id", "settings", "params",
                           "max_size", "quality", "watermark_path", "time"},
                          parameters);
    // Returns false so that a check can reject and leave in one statement.
    const auto reject = [&](KeyRef name) {
        context.rejectParameters({name});
        return false;
    };
    request.inputPath = BaseDictionary::stringForKey(parameters, pathKey);
    if (isEmpty(request.inputPath))
        return reject(pathKey);
    request.settings =
        UWCorrectionSettings::readHostSettings(BaseDictionary::objectForKey(parameters, "settings"));
    // The analysis is created in the request before it is read. When reading fails it may be half
    // filled, but the request is rejected and nobody uses it.
    if (const PN<BaseObject> analysis = BaseDictionary::objectForKey(parameters, "params"))
        if (!UWAnalysis::readFromDictionary(asBaseDictionary(analysis), request.analysis.emplace()))
            return reject("params");

    constexpr double largestSize = 100000; // pixels
    const double maxSize = BaseDictionary::doubleForKey(parameters, "max_size", request.maxSize);
    const double quality = BaseDictionary::doubleForKey(parameters, "quality", request.quality);
    // Written as a negated range so that NAN fails too. The checks come before the casts below,
    // because casting a negative or too large double to uint32_t is undefined.
    if (!(maxSize >= 0 && maxSize <= largestSize))
        return reject("max_size");
    if (!(quality >= 1 && quality <= 100))
        return reject("quality");
    request.maxSize = static_cast<uint32_t>(maxSize);
    // The cast drops fractions: 92.7 becomes 92.
    request.quality = static_cast<uint32_t>(quality);
    request.overlayPath = BaseDictionary::stringForKey(parameters, "watermark_path");

    const double time = BaseDictionary::doubleForKey(parameters, "time");
    // A depth in the host's settings wins over the log, which is then not opened. A time of 0,
    // below 0 or NAN looks nothing up either.
    if (std::isnan(request.settings.cameraDepth) && time > 0)
        findDive(diveLogPath, time, request);
    // The host's analysis brings settings of its own, which the correction uses instead of the
    // request's. It keeps its own depth and only takes this one where it has none.
    if (request.analysis && std::isnan(request.analysis->settings.cameraDepth))
        request.analysis->settings.cameraDepth = request.settings.cameraDepth;
    return true;
}

// What goes out as "params" is what readRequest() takes as "params", so a host can analyze a photo
// once and correct it later without measuring again.
void answerAnalysis(const NN<BaseDictionary>& answer, const UWAnalysis& analysis, const Request& request) {
    answer->setObjectForKey(analysis.toDictionary(), "params");
    answer->setDoubleForKey(request.settings.cameraDepth, "depth"); // unless it isn't known
    answer->setObjectForKey(request.dive, "dive");
}

// Gives a photo or throws, so callers need no check. A maxSize of 0 sets no limit.
NN<UWPhoto> readPhoto(const NN<BaseString>& path, uint32_t maxSize) {
    const PN<UWPhoto> photo = UWPhoto::photoWithContentsOfFile(path, maxSize);
    if (!photo)
        ApiHandlerContext::throwExceptionWithReason("This is no photo, or it can't be read");
    return photo.nonNull();
}

void analyzePhoto(ApiHandlerContext& context, const NN<BaseString>& diveLogPath) {
    Request request;
    if (!readRequest(context, "path", diveLogPath, request))
        return;
    constexpr uint32_t sufficientSize = 1024; // pixels, for any measurement
    const NN<UWPhoto> photo = readPhoto(request.inputPath, sufficientSize);
    // Measures whatever "params" the host may have sent, since a new measurement is the purpose of
    // this call.
    answerAnalysis(context.answer, UWAnalysis::analyseImage(photo->imageView(), request.settings), request);
}

bool readCorrection(ApiHandlerContext& context, const NN<BaseString>& diveLogPath, Request& request) {
    request.outputPath = BaseDictionary::stringForKey(context.parameters, "output_path");
    // A missing output path ends the reading here, so other bad parameters aren't rejected in the
    // same answer.
    if (isEmpty(request.outputPath))
        context.rejectParameters({"output_path"});
    return !isEmpty(request.outputPath) && readRequest(context, "input_path", diveLogPath, request);
}

// Writes the corrected photo. Whatever fails ends it with an exception.
void correctPhoto(const Request& request, const NN<BaseDictionary>& answer) {
    const double start = Platform::monotonicSeconds();
    const NN<UWPhoto> photo = readPhoto(request.inputPath, request.maxSize);
    const UWImageView view = photo->imageView();

    const double readEnd = Platform::monotonicSeconds();
    const UWAnalysis analysis =
        request.analysis ? *request.analysis : UWAnalysis::analyseImage(view, request.settings);
    // Made before analysisEnd is taken, so its making counts as "analyse" in the timings.
    PN<UWColorCorrector> corrector = makeObject<UWColorCorrector>(analysis);

    const double analysisEnd = Platform::monotonicSeconds();
    // Without a watermark the corrector goes to save() and the pixels stay uncorrected until then,
    // so "correct" is close to 0 in the timings and the work falls under "write". With one, the
    // colours must be corrected in place first, or the correction would change the watermark as
    // well.
    if (!isEmpty(request.overlayPath)) { // it lies on the corrected colours
        if (!corrector->apply(view, view))
            ApiHandlerContext::throwExceptionWithReason("The photo can't be corrected");
        if (!drawOverlay(view, photo->orientation(), readPhoto(request.overlayPath, 0)->imageView()))
            ApiHandlerContext::throwExceptionWithReason("The watermark can't be drawn");
        // The pixels are corrected already; save() would otherwise get the corrector and do it a
        // second time.
        corrector = nullptr;
    }

    const double correctionEnd = Platform::monotonicSeconds();
    if (!photo->save(request.outputPath, request.quality, corrector))
        ApiHandlerContext::throwExceptionWithReason("The corrected photo can't be written");

    // Rounds to the nearest: 0.0126 seconds are 12.6, plus 0.5 is 13.1, which gives 13.
    const auto milliseconds = [](double from, double to) {
        return static_cast<int64_t>(std::floor((to - from) * 1000 + 0.5));
    };
    answer->setObjectsForKeys({
        {"output_path", request.outputPath},
        {"width", view.width},
        {"height", view.height},
        {"orientation", photo->orientation()},
        {"timings", BaseDictionary::dictionaryWithKeysAndValues({
                        {"read", milliseconds(start, readEnd)},
                        {"analyse", milliseconds(readEnd, analysisEnd)},
                        {"correct", milliseconds(analysisEnd, correctionEnd)},
                        {"write", milliseconds(correctionEnd, Platform::monotonicSeconds())},
                    })},
    });
    // The analysis that was used, be it measured here or sent by the host.
    answerAnalysis(answer, analysis, request);
}
} // namespace

// The path is settled once, here, and then only read, so calls on several threads can share it.
PhotoColorTarget::PhotoColorTarget(const PN<BaseString>& diveLogPath)
    : HeadlessInterfaceTarget("PhotoColor"_S),
      diveLogPath_(diveLogPath ? diveLogPath.nonNull() : DiveLogDatabase::defaultPath()) {}

void PhotoColorTarget::registerAPIs() {
    addAPI("analyze"_S, [this](ApiHandlerContext& context) { analyzePhoto(context, diveLogPath_); });
    addAPI("correct"_S, [this](ApiHandlerContext& context) {
        Request request;
        if (readCorrection(context, diveLogPath_, request))
            correctPhoto(request, context.answer);
    });
    addAPI("correct_async"_S, [this](ApiHandlerContext& context) { correctLater(context); });
}

// Rejects bad parameters in the answer to the call itself. Only what fails later, in the
// correction, arrives with the notification.
void PhotoColorTarget::correctLater(ApiHandlerContext& context) {
    const PN<BaseString> identifier = BaseDictionary::stringForKey(context.parameters, "request_id");
    // Shared with the queued operation, which runs on after this method has returned.
    const auto request = std::make_shared<Request>();
    if (!identifier)
        return context.rejectParameters({"request_id"});
    if (!readCorrection(context, diveLogPath_, *request))
        return;

    // Hosts may call from several threads at once. Exactly one of them makes the queue, and the
    // others wait here until queue_ can be used.
    std::call_once(queueStart_, [this] {
        queue_ = makeObject<BaseOperationQueue>(name(), borrow(this), BaseOperationQueue::Start::AtOnce);
    });
    // Holds the request and the identifier itself. The context must not be captured, for it
    // belongs to a call that may be over by then.
    queue_->addLambda([request, id = Owned<BaseString>(identifier)] {
        const auto notice = makeObject<BaseDictionary>(), answer = makeObject<BaseDictionary>();
        notice->setObjectForKey(id, "request_id");
        const NN<BaseString> place = BaseString::stringWithFormat("PhotoColor correct_async '%s'", id);
        // A failed correction must still reach notify() below, or the host would wait for its end
        // in vain. The notice has either "result" or "error", never both.
        if (runGuarded(place->text(), [&] { correctPhoto(*request, answer); }))
            notice->setObjectForKey(answer, "result");
        else
            notice->setObjectForKey(nameOf(HeadlessInterfaceStatus::ExceptionWhenComputingValue), "error");
        NotificationCenter::sharedInstance()->notify("PHOTO_COLOR_DID_FINISH"_S, notice);
    });
    // Says only that the request was taken. The queue may be faster, so the notification can come
    // before this answer.
    context.answer->setObjectForKey(identifier, "request_id");
}
