#pragma once

#include "Core/Utility/BaseThread.h"
#include "DiveComputers/Download/ComputerConnection.h"

#include <atomic>

// What a host asks for.
struct DownloadRequest {
    Owned<BaseString> deviceId; // the host's own name for the computer
    Owned<BaseString> name;     // the one that the computer advertises
    const ComputerModel& model;
    DownloadedBefore before;
};

struct DownloadTimes {
    std::chrono::milliseconds connection = std::chrono::seconds(20);
    std::chrono::milliseconds answer = ComputerConnection::usualAnswerTime;
};

// One download from one dive computer, a thread of its own. It asks the host for the connection and tells
// what it reads by notifications (DiveComputersTarget.h). However it ends, "kDiveComputerDownloadDidEnd" is
// its last word, and by then another one may start.
class DownloadSession final : public BaseObject, public BaseThread, private DownloadListener {
public:
    DownloadSession(DownloadRequest request, const DownloadTimes& times);

    PacketLink& link() { return link_; }
    bool isFinished() const { return isFinished_; }

    // BaseObject
    LiteralString getClass() const override;

protected:
    // BaseThread
    void run() override;

private:
    struct End {
        DownloadOutcome outcome;
        Owned<BaseString> error; // null for none
    };
    End download();
    void notifyDidEnd(const End& end);
    // Where the next download may stop; null when it has to read everything.
    PN<BaseBuffer> fingerprintForNextTime() const;
    void writeDownloadTrace(const End& end) const;
    void notify(const NN<BaseString>& name, const NN<BaseDictionary>& data) const; // adds the device
    PN<BaseDictionary> identityDictionary() const; // null before the computer has identified itself

    // DownloadListener
    void didIdentify(const ComputerIdentity& identity) override;
    void didProgress(double fraction) override;
    bool didDownloadDive(const DownloadedDive& dive) override;

    const DownloadRequest request_;
    const DownloadTimes times_;
    HeadlessBLELink link_;
    std::atomic<bool> isFinished_{false};

    // Used by the thread only.
    double startTime_ = 0;                           // s since 1970
    std::unique_ptr<ComputerConnection> connection_; // null until the host has connected
    std::optional<ComputerIdentity> identity_;
    Owned<BaseBuffer> firstFingerprint_; // of the newest dive that the host has received
    uint32_t divesCount_ = 0;
};
