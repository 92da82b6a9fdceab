#pragma once

#include "Core/IO/HeadlessInterface/HeadlessInterfaceTarget.h"
#include "DiveLog/DiveLogSync.h"

// "DiveLog": the host's door to the diver's log. It hears of every change by "DIVE_LOG_DID_CHANGE" {"uuids",
// "reason"}.
class DiveLogTarget final : public HeadlessInterfaceTarget {
public:
    explicit DiveLogTarget(const PN<BaseString>& path = nullptr); // null for the user's log

    // Adds an operation that works on the log, also from other folders. While the log can't be opened or
    // read, it isn't called, and the host gets ExceptionWhenComputingValue.
    using Operation = void (*)(const NN<DiveLogDatabase>& log, ApiHandlerContext& context);
    void addLogAPI(const NN<BaseString>& name, Operation operation);

    // For dives that have changed, once that is committed. Without any nobody is told.
    enum class Reason : uint8_t {
        Local, // the diver changed them on this device
        Sync,  // another device did
    };
    static void notifyDidChange(const PN<BaseArray>& uuids, Reason reason = Reason::Local);

    // HeadlessInterfaceTarget
    void registerAPIs() override;

private:
    void addPhotoAPIs();
    PN<DiveLogDatabase> openLog();

    const Owned<BaseString> path_;
    std::mutex mutex_; // guards the log while it is opened
    Owned<DiveLogDatabase> log_;
    DiveLogSync sync_{[this] { return openLog(); },
                      [](const NN<BaseArray>& uuids) { notifyDidChange(uuids, Reason::Sync); }};
};

// "import_computer_dives": {"dives", "computer", "device_utc_offset", "update_existing"} to the identifiers
// of those "created", "merged" into a dive that the diver had typed, and "updated", and the number "skipped".
// When the log can't be written, ExceptionWhenComputingValue: the same dives can be handed in again.
void importComputerDives(const NN<DiveLogDatabase>& log, ApiHandlerContext& context);
