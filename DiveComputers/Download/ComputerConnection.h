#pragma once

#include "DiveComputers/Download/ComputerModel.h"
#include "DiveComputers/Download/DownloadedDive.h"
#include "DiveComputers/Download/PacketLink.h"

#include <memory>

// How a download ended.
enum class DownloadOutcome : uint8_t {
    Completed,
    Stopped,          // cancelled
    Disconnected,     // or never connected
    NoAnswer,         // the computer fell silent
    UnexpectedAnswer, // what it said makes no sense
    UnreadableLog,
    UnknownModel,
};
constexpr SmartEnumBase namesOf(DownloadOutcome) {
    return "Completed, Stopped, Disconnected, NoAnswer, UnexpectedAnswer, UnreadableLog, UnknownModel,U8";
}

// What a computer says that it is.
struct ComputerIdentity {
    uint32_t modelNumber = 0;
    uint32_t serial = 0;
    uint32_t firmware = 0;
};

// Who receives what is downloaded, on the thread of the download.
class DownloadListener {
public:
    virtual void didIdentify(const ComputerIdentity& identity) = 0;
    virtual void didProgress(double fraction) = 0;
    virtual bool didDownloadDive(const DownloadedDive& dive) = 0; // answers whether to go on

protected:
    ~DownloadListener() = default;
};

// The dives that are already known. A fingerprint identifies a dive on its computer.
struct DownloadedBefore {
    Owned<BaseArray> fingerprints; // of any dives, as buffers; null when the host gave no list
    Owned<BaseBuffer> newest;      // without a list: where to stop, since the newest dives come first
};

// What a download has to tell beside the dives.
struct DownloadReport {
    Owned<BaseString> error;                             // that decided the outcome; null for none
    Owned<BaseArray> leftOut = makeObject<BaseArray>();  // for each dive that can't be read, why
    Owned<BaseArray> messages = makeObject<BaseArray>(); // for developers; the first 200
    uint32_t listedDives = 0;
    uint32_t divesToDownload = 0;
    Owned<BaseBuffer> newestFingerprint; // of the newest dive on the computer; null for none
    uint32_t currentDive = 0;            // the one where the download stopped, from 1; 0 for none
    Owned<BaseBuffer> currentFingerprint;
    bool isComplete = false; // every dive that was to be downloaded has had its turn
};

// The protocol of a family of dive computers: what all of them share. It runs once, on one thread.
class ComputerConnection {
public:
    static constexpr std::chrono::milliseconds usualAnswerTime = std::chrono::seconds(3);

    // Null for a family without a protocol. The link has to outlive the connection.
    static std::unique_ptr<ComputerConnection> connectionFor(ComputerFamily family, PacketLink& link,
                                                             const DownloadedBefore& before,
                                                             std::chrono::milliseconds answerTime);
    ComputerConnection(const ComputerConnection&) = delete;
    ComputerConnection& operator=(const ComputerConnection&) = delete;
    virtual ~ComputerConnection() = default;

    // Downloads the dives that aren't known yet, the newest first.
    virtual DownloadOutcome run(DownloadListener& listener) = 0;

    const DownloadReport& report() const { return report_; }

protected:
    ComputerConnection(ComputerFamily family, PacketLink& link, const DownloadedBefore& before,
                       std::chrono::milliseconds answerTime)
        : family_(family), link_(link), before_(before), answerTime_(answerTime) {}

    // Why nothing comes in.
    DownloadOutcome linkStatus() const;
    void addMessage(const NN<BaseString>& message);
    void logWarning(const NN<BaseString>& message) const;

    const ComputerFamily family_;
    PacketLink& link_;
    const DownloadedBefore before_;
    const std::chrono::milliseconds answerTime_; // how long the computer may take for the next packet
    DownloadReport report_;
};
