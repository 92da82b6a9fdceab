/*
 * Carries one download from the request to connect to the final notification, on a thread of its
 * own. run guards download, which waits for the host to connect and then lets a ComputerConnection
 * talk to the computer over link_. The connection reports back through the listener methods, which
 * pass dives and progress on as notifications. Whatever the outcome, notifyDidEnd asks for the
 * disconnection, writes the trace, works out the fingerprint for next time, marks the session
 * finished and notifies the end, in that order.
 */
#include "DiveComputers/Download/DownloadSession.h"

#include "Core/IO/BaseFile.h"
#include "Core/IO/StoragePaths.h"
#include "Core/Notifications/NotificationCenter.h"
#include "Core/Utility/DebugManager.h"
#include "Core/Utility/ExceptionGuard.h"
#include "Platform/Clock.h"

// The link takes its id from request_, because the parameter has been moved from by then. This
// needs request_ to be declared before link_.
DownloadSession::DownloadSession(DownloadRequest request, const DownloadTimes& times)
    : BaseThread(static_cast<BaseObject&>(*this)), request_(std::move(request)), times_(times),
      link_(request_.deviceId) {}

LiteralString DownloadSession::getClass() const {
    return "DownloadSession";
}

void DownloadSession::run() {
    startTime_ = Platform::wallClockSeconds();
    notify("kDiveComputerRequestBLEConnect"_S,
           BaseDictionary::dictionaryWithKeysAndValues({{"service", request_.model.service}}));
    End end{DownloadOutcome::UnexpectedAnswer, nullptr}; // when an exception ends it
    // An exception in download stops at the guard, so the end is notified all the same.
    runGuardedForHost("A download", [&] { end = download(); });
    notifyDidEnd(end);
}

DownloadSession::End DownloadSession::download() {
    // The wait fails for two reasons: a cancel marks the link disconnected and gives Stopped
    // without an error, while a host that doesn't connect in time, 20 s by default, gives
    // Disconnected with one.
    if (!link_.waitConnected(times_.connection)) {
        if (link_.isDisconnected())
            return {DownloadOutcome::Stopped, nullptr};
        return {DownloadOutcome::Disconnected,
                Owned<BaseString>("The dive computer could not be connected"_S)};
    }
    const ComputerModel& model = request_.model;
    // Kept as a member because its report is still needed after the run, for the trace and the
    // final notification.
    connection_ = ComputerConnection::connectionFor(model.family, link_, request_.before, times_.answer);
    if (!connection_)
        return {DownloadOutcome::UnknownModel, Owned<BaseString>(BaseString::stringWithFormat(
                                                   "No protocol for %s %s", model.vendor, model.product))};
    // Runs the whole protocol on this thread, and calls didIdentify, didProgress and
    // didDownloadDive from within.
    const DownloadOutcome outcome = connection_->run(*this);
    return {outcome, connection_->report().error};
}

void DownloadSession::notifyDidEnd(const End& end) {
    // Sent even if no connection came about, so the host can clean up in the same way after each
    // download.
    notify("kDiveComputerRequestBLEDisconnect"_S, makeObject<BaseDictionary>());
    // Has a guard of its own, so that a failure here doesn't swallow the final notification. It
    // comes before isFinished_ is set, since the next download of this device writes the same
    // file.
    runGuardedForHost("The trace of a download", [&] { writeDownloadTrace(end); });

    // There is no connection if the host never connected or the download was cancelled before
    // that.
    const PN<BaseArray> leftOut = connection_ ? connection_->report().leftOut : makeObject<BaseArray>();
    const PN<BaseBuffer> fingerprint = fingerprintForNextTime();
    const auto data = BaseDictionary::dictionaryWithKeysAndValues({
        {"status", nameOf(end.outcome)},
        {"dives_count", divesCount_},
        {"left_out", BaseArray::count(leftOut)},
        {"left_out_errors", leftOut},
        {"fingerprint", fingerprint ? base64EncodeBuffer(fingerprint) : PN<BaseString>()},
        {"error", end.error},
    });
    isFinished_ = true; // the host may start the next download as soon as it hears of this
    notify("kDiveComputerDownloadDidEnd"_S, data);
}

// Dives come newest first. Only when all of them have had their turn may the next download stop at the
// newest: else the older ones would never be read.
PN<BaseBuffer> DownloadSession::fingerprintForNextTime() const {
    if (connection_ && connection_->report().isComplete) {
        const PN<BaseBuffer> newest = connection_->report().newestFingerprint;
        // The newest listed dive serves as the mark only if the host already knew it or has just
        // received it. If it was left out, the mark is the newest dive that did arrive, so the
        // next download comes past the missing one again.
        if (newest && (BaseArray::containsObject(request_.before.fingerprints, newest) ||
                       BaseObject::isEqualObjects(newest, firstFingerprint_)))
            return newest;
        if (firstFingerprint_)
            return firstFingerprint_;
    }
    // After an incomplete download, or one that brought no usable mark, the host gets back what it
    // sent, which may be null.
    return request_.before.newest;
}

// What happened, for support: a file that each download replaces.
void DownloadSession::writeDownloadTrace(const End& end) const {
    const auto base64 = [](const PN<BaseBuffer>& fingerprint) {
        return fingerprint ? base64EncodeBuffer(fingerprint) : PN<BaseString>();
    };
    // The zero and the empty list for what was left out hold for a download without a connection;
    // otherwise the report's values replace them below.
    const auto trace = BaseDictionary::dictionaryWithKeysAndValues({
        {"start_time", startTime_},
        {"end_time", Platform::wallClockSeconds()},
        {"device_id", request_.deviceId},
        {"product", BaseString::stringWithFormat("%s %s", request_.model.vendor, request_.model.product)},
        {"status", nameOf(end.outcome)},
        {"known_fingerprints", BaseArray::count(request_.before.fingerprints)},
        {"dives_downloaded", divesCount_},
        {"left_out", 0},
        {"left_out_errors", makeObject<BaseArray>()},
        {"name", request_.name},
        {"identity", identityDictionary()},
        {"error", end.error},
        {"fingerprint", base64(request_.before.newest)},
    });
    if (connection_) {
        const DownloadReport& report = connection_->report();
        trace->setObjectsForKeys({
            {"left_out", BaseArray::count(report.leftOut)},
            {"left_out_errors", report.leftOut},
            {"manifest_entries", report.listedDives},
            {"dives_to_download", report.divesToDownload},
            {"messages", report.messages},
        });
        // Zero means that no dive was being read; the dives count from 1, as in "Dive 2 of 2".
        if (report.currentDive)
            trace->setObjectsForKeys({{"stopped_at_dive", report.currentDive},
                                      {"stopped_at_fingerprint", base64(report.currentFingerprint)}});
    }

    const NN<BaseString> folder =
        StoragePaths::privateDirectory()->stringByAppendingPathComponent("dive_computer");
    const NN<BaseString> path = folder->stringByAppendingPathComponent("last_download.json");
    if (!BaseFile::createDirectoryAtPath(folder, true))
        DebugManager::log(LogLevel::Warning,
                          "Dive computers: the directory of the download trace %S could not be created",
                          path);
    else if (!trace->writeToFile(path))
        DebugManager::log(LogLevel::Warning, "Dive computers: the download trace %S could not be written",
                          path);
}

void DownloadSession::notify(const NN<BaseString>& name, const NN<BaseDictionary>& data) const {
    // Writes into the caller's dictionary, so each notification needs a fresh one.
    data->setObjectForKey(request_.deviceId, "device_id");
    NotificationCenter::sharedInstance()->notify(name, data);
}

PN<BaseDictionary> DownloadSession::identityDictionary() const {
    if (!identity_)
        return nullptr;
    // The number is more exact than the advertised name: a computer taken for a Perdix by its
    // prefix becomes a Perdix AI if it reports 6. For an unknown number the product is null, but
    // the number itself is still passed on.
    const ComputerModel* const model =
        ComputerModel::modelForNumber(request_.model.family, identity_->modelNumber);
    return BaseDictionary::dictionaryWithKeysAndValues({
        {"model", identity_->modelNumber},
        {"serial", identity_->serial},
        {"firmware", identity_->firmware},
        {"product", model ? BaseString::stringWithBytes(model->product) : PN<BaseString>()},
    });
}

void DownloadSession::didIdentify(const ComputerIdentity& identity) {
    identity_ = identity;
    notify("kDiveComputerDidIdentify"_S,
           BaseDictionary::dictionaryWithKeysAndValues({{"info", identityDictionary()}}));
}

void DownloadSession::didProgress(double fraction) {
    notify("kDiveComputerDownloadProgress"_S,
           BaseDictionary::dictionaryWithKeysAndValues({{"progress", fraction}}));
}

bool DownloadSession::didDownloadDive(const DownloadedDive& dive) {
    // Dives come newest first, so the first one is the newest received. This has to be checked
    // before the count goes up.
    if (divesCount_ == 0)
        firstFingerprint_ = dive.fingerprint;
    ++divesCount_;
    notify("kDiveComputerDidDownloadDive"_S,
           BaseDictionary::dictionaryWithKeysAndValues({{"dive", dive.toDictionary()}}));
    // The dive has been counted and passed on even if the link is already disconnected; only the
    // result shows that.
    return !link_.isDisconnected();
}
