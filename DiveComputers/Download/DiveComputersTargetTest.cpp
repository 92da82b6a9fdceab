/*
 * Runs whole downloads against a simulated dive computer, with a small host standing between it
 * and the target. The target's notifications arrive on the event loop, where the host answers them
 * by calling the target's operations, passing written packets to the simulated computer and its
 * answers back. A test bends this course through react, whenEnded or the computer's misbehave,
 * then turns the loop until the end is heard. It checks the end's data, the order of notifications
 * and the trace file.
 */
#include "DiveComputers/Download/DiveComputersTarget.h"

#include "Core/IO/FileTest.h"
#include "Core/IO/StoragePaths.h"
#include "Core/Notifications/NotificationCenter.h"
#include "Core/Utility/BaseEventLoop.h"
#include "Core/Utility/JSONTest.h"
#include "Core/Utility/TestSupport.h"
#include "DiveComputers/Download/SimulatedDiveComputer.h"

#include <gmock/gmock.h>

using namespace testing;

namespace {
// Its four bytes, highest first, are "ZVPzAA==" in base64, which the tests expect as the
// fingerprint of the newest dive. The older dive has newest - 10000 = 0x6553CBF0, or "ZVPL8A==".
constexpr uint32_t newest = 0x6553F300;

// A host with a radio, and the simulated computer within its reach.
class DiveComputersHost {
public:
    explicit DiveComputersHost(const DownloadTimes& times) : target_(makeObject<DiveComputersTarget>(times)) {
        target_->registerAPIs();
        // Progress is not subscribed to, so heard never contains it.
        for (const NN<BaseString>& name :
             {"kDiveComputerRequestBLEConnect"_S, "kDiveComputerRequestBLEWrite"_S,
              "kDiveComputerRequestBLEDisconnect"_S, "kDiveComputerDidIdentify"_S,
              "kDiveComputerDidDownloadDive"_S, "kDiveComputerDownloadDidEnd"_S})
            NotificationCenter::sharedInstance()->subscribe(
                subscriber_, name,
                [this, name](const NN<NotificationMessage>& message) {
                    // The common prefix is cut off: "kDiveComputerRequestBLEWrite" is heard as
                    // "RequestBLEWrite".
                    receive(std::string(name->text().substr(std::string_view("kDiveComputer").size())),
                            message->data().nonNull());
                },
                NotificationThread::EventLoop);
        computer.logs = {simpleLog(newest), simpleLog(newest - 10000)};
    }

    // Each call carries the same device, name and fingerprint, whether the operation needs them or
    // not; more adds to these. The result is the answer as JSON, for comparing with a literal.
    std::string call(const char* api, const PN<BaseDictionary>& more = nullptr) {
        const auto parameters = parsed(R"({"device_id":"D","name":"Perdix 1","fingerprint":"b2xk"})");
        parameters->addEntriesFromDictionary(more);
        HeadlessInterfaceStatus status{};
        return json(target_->callAPI(BaseString::stringWithBytes(api), parameters, status));
    }

    // Answers the end of the download, and what came before it.
    bool runUntilEnd(size_t count) {
        // Notifications reach the host only while this turns the loop, so a download makes no
        // headway with the host between calls. The count is of all ends since the host was made,
        // not of new ones.
        return comesTrue([&] {
            BaseEventLoop::sharedInstance()->runOnce();
            return ends.size() == count;
        });
    }

    SimulatedDiveComputer computer;
    // What the host does about a notification in place of the usual; false for that.
    std::function<bool(const std::string& name)> react = [](const std::string&) { return false; };
    // Runs inside the delivery of the end, when ends already holds it.
    std::function<void()> whenEnded = [] {};
    std::vector<std::string> heard; // names
    std::vector<Owned<BaseDictionary>> ends;

private:
    void receive(const std::string& name, const NN<BaseDictionary>& data) {
        // Recorded before react is asked, so that a notification which a test handles itself still
        // counts as heard, and react can look back at what came before.
        heard.push_back(name);
        if (react(name))
            return;
        if (name == "RequestBLEConnect") {
            call("ble_did_connect");
        } else if (name == "RequestBLEWrite") {
            const NN<BaseBuffer> packet = base64Decode(BaseDictionary::stringForKey(data, "data"));
            // One written packet may bring several answers, and each goes back to the target as a
            // packet of its own.
            for (const ByteList& answer :
                 computer.receive({packet->bytes(), static_cast<size_t>(packet->length())}))
                call("ble_did_receive", BaseDictionary::dictionaryWithKeysAndValues(
                                            {{"data", base64Encode(answer.data(), answer.size())}}));
        } else if (name == "DownloadDidEnd") {
            ends.emplace_back(data);
            whenEnded();
        }
    }

    const Owned<DiveComputersTarget> target_;
    // Members are destroyed in reverse order, so the subscriber goes while target_, heard and
    // ends, which a delivery uses, still exist.
    const Owned<BaseArray> subscriber_ =
        makeObject<BaseArray>(); // the last member: its end is the end of all
};
} // namespace

class DiveComputersThreads : public FileTest {
protected:
    // The trace of a download goes to the private directory, so this gives the tests one of their
    // own to read it from.
    DiveComputersThreads() { StoragePaths::setPathForKey(path("private"), "sp_path_key_private"_S); }
};

// However a download ends, the host hears it in the same way, and can start the next one at that moment.
TEST_F(DiveComputersThreads, everyDownloadEndsAlike) {
    using namespace std::chrono_literals;
    using Host = DiveComputersHost;
    struct Case {
        const char* end; // without the device and the errors
        std::function<bool(Host& host, const std::string& name)> react;
        DownloadTimes times{};
    };
    // Makes a reaction that runs act at the awaited notification and returns true for it, which
    // suppresses the host's usual response. With an empty act the request simply stays unanswered.
    const auto on = [](const char* awaited, auto act) {
        return [awaited, act](Host& host, const std::string& name) {
            if (name == awaited)
                act(host);
            return name == awaited;
        };
    };
    // The fingerprint moves on to "ZVPzAA==" only in the cases where both dives are read. In the
    // others the host gets back the "b2xk" that it sent. The limits of 50 ms keep the cases that
    // wait for a timeout short.
    const Case cases[] = {
        {R"({"dives_count":2,"fingerprint":"ZVPzAA==","left_out":0,"status":"Completed"})",
         [](Host&, const std::string&) { return false; }},
        // A dialog stays open for the whole download.
        {R"({"dives_count":2,"fingerprint":"ZVPzAA==","left_out":0,"status":"Completed"})",
         on("DidIdentify", [](Host& host) { EXPECT_TRUE(host.runUntilEnd(1)); })},
        {R"({"dives_count":0,"error":"No answer from the dive computer","fingerprint":"b2xk","left_out":0,)"
         R"("status":"NoAnswer"})",
         on("RequestBLEWrite", [](Host&) {}),
         {.answer = 50ms}},
        {R"({"dives_count":0,"error":"The dive computer could not be connected","fingerprint":"b2xk",)"
         R"("left_out":0,"status":"Disconnected"})",
         on("RequestBLEConnect", [](Host&) {}),
         {.connection = 50ms}},
        // The older dive is still to be read: the mark stays where it was.
        {R"({"dives_count":1,"error":"No answer from the dive computer","fingerprint":"b2xk","left_out":0,)"
         R"("status":"Disconnected"})",
         [](Host& host, const std::string& name) {
             // The computer disappears at the first write after a dive has arrived. Since heard
             // keeps that entry, later writes stay unanswered too.
             const bool isGone =
                 std::ranges::count(host.heard, "DidDownloadDive") && name == "RequestBLEWrite";
             if (isGone)
                 host.call("ble_did_disconnect");
             return isGone;
         }},
        {R"({"dives_count":0,"fingerprint":"b2xk","left_out":0,"status":"Stopped"})",
         on("RequestBLEConnect", [](Host& host) { host.call("cancel_download"); })},
        {R"({"dives_count":0,"fingerprint":"b2xk","left_out":0,"status":"Stopped"})",
         on("RequestBLEWrite", [](Host& host) { host.call("cancel_download"); })},
        {R"-({"dives_count":0,"error":"The dive computer refused the identifier 8010 (error 31)",)-"
         R"("fingerprint":"b2xk","left_out":0,"status":"UnexpectedAnswer"})",
         [](Host& host, const std::string&) {
             // Set at the first notification, the request to connect, so it is in place before the
             // first packet is written. Returning true sends the changed answer, whose last byte
             // 0x31 shows up as "error 31" in the expected text.
             host.computer.misbehave = [](const ByteList&, ByteList& answer) {
                 answer = {0x7F, 0x22, 0x31};
                 return true;
             };
             return false;
         }},
    };
    for (const auto& [end, react, times] : cases) {
        const BaseAutoreleasePool pool;
        Host host(times);
        host.react = [&](const std::string& name) { return react(host, name); };
        // Starts the second download from within the end notification of the first, which succeeds
        // only if the session counts as finished before it sends that notification. The second end
        // comes here too and must not start a third.
        host.whenEnded = [&] {
            if (host.ends.size() > 1)
                return;
            // The disturbances of the case are removed before the start, so that the second
            // download can run its normal course.
            host.react = [](const std::string&) { return false; };
            host.computer.misbehave = nullptr;
            host.computer.nextPage = 0;
            EXPECT_EQ(host.call("start_download"), R"({"started":true})");
        };
        EXPECT_EQ(host.call("start_download"), R"({"started":true})");
        // The loop has not turned since the first call, so the host has not even answered the
        // request to connect, and the same device must be refused.
        EXPECT_EQ(host.call("start_download"),
                  R"({"error":"A download is already in progress with this dive computer","started":false})");
        ASSERT_TRUE(host.runUntilEnd(1)) << end;
        // Looked at before the loop turns again, because the second download, already started by
        // whenEnded, adds its own names to heard.
        EXPECT_THAT(std::vector(host.heard.end() - 2, host.heard.end()),
                    ElementsAre("RequestBLEDisconnect", "DownloadDidEnd"));
        EXPECT_EQ(std::ranges::count(host.heard, "RequestBLEDisconnect"), 1);
        const Owned<BaseDictionary> told = copyOf(*host.ends[0]);
        told->removeObjectForKey("device_id");
        told->removeObjectForKey("left_out_errors");
        EXPECT_EQ(json(told), end);
        // The trace is written before the end is notified, so the file exists by now. It has to be
        // read before the second download ends and replaces it.
        EXPECT_EQ(
            BaseDictionary::stringForKey(parsed(read("private/dive_computer/last_download.json")), "status")
                ->text(),
            BaseDictionary::stringForKey(told, "status")->text());
        ASSERT_TRUE(host.runUntilEnd(2)) << end;
        // Short times may be too short for a whole download on a busy machine.
        const bool isUsualTime = times.answer > 1s && times.connection > 1s;
        EXPECT_TRUE(!isUsualTime ||
                    TextView(BaseDictionary::stringForKey(host.ends[1], "status")) == TextView("Completed"));
    }
}

// An exception thrown in a subscriber on the download's own thread passes through notify and
// didIdentify up to the guard in run. The end then keeps its initial value, UnexpectedAnswer, and
// is still notified.
TEST_F(DiveComputersThreads, aFailureOfTheEngineEndsADownloadToo) {
    DiveComputersHost host({});
    const auto saboteur = makeObject<BaseArray>();
    NotificationCenter::sharedInstance()->subscribe(
        saboteur, "kDiveComputerDidIdentify"_S,
        [](const NN<NotificationMessage>&) {
            BaseThread::getCurrentThread().requestStop(); // the one exception that a delivery lets through
            // Throws because of the stop requested just before. Delivery with
            // NotificationThread::Caller makes the current thread the one of the download.
            BaseThread::checkCancellation();
        },
        NotificationThread::Caller);
    host.call("start_download");
    ASSERT_TRUE(host.runUntilEnd(1));
    EXPECT_EQ(BaseDictionary::stringForKey(host.ends[0], "status")->text(), "UnexpectedAnswer");
}

// Eight threads ask for the same device at once. The loop stands still until all have been joined,
// so the request to connect waits unanswered and the winner can't finish early and make room for
// another start.
TEST_F(DiveComputersThreads, ofSeveralCallsAtOnceOneStarts) {
    DiveComputersHost host({});
    std::atomic<int> started{0};
    std::vector<std::thread> threads;
    for (int i = 0; i < 8; ++i)
        threads.emplace_back([&] {
            const BaseAutoreleasePool pool;
            started += host.call("start_download") == R"({"started":true})";
        });
    for (std::thread& thread : threads)
        thread.join();
    EXPECT_EQ(started, 1);
    EXPECT_TRUE(host.runUntilEnd(1));
}

// What support gets to see.
TEST_F(DiveComputersThreads, keepATraceOfTheLastDownload) {
    DiveComputersHost host({});
    // Cuts the newest dive short, so that it is read but left out, with "Closing record 0 missing"
    // as the reason.
    host.computer.logs[0].resize(64);
    host.computer.misbehave = [&](const ByteList& request, ByteList&) {
        // The first byte is compared first, so byte 4 is read only of requests of that kind. The
        // second dive is the one listed at offset 00100000 in the expected messages.
        const bool isSecondDive = request[0] == 0x35 && request[4] == 0x10;
        if (isSecondDive)
            host.call("ble_did_disconnect");
        // Returning false means no answer: the request for the second dive gets none, and all
        // others get the usual one.
        return !isSecondDive;
    };
    // The 5 is not a string and is ignored, hence "known_fingerprints":2 in the trace.
    host.call("start_download", parsed(R"({"known_fingerprints":["AAAA",5,"b2xk"]})"));
    ASSERT_TRUE(host.runUntilEnd(1));
    const auto trace = parsed(read("private/dive_computer/last_download.json"));
    // The times differ from run to run, so they are only checked for being there.
    for (const KeyRef key : {KeyRef("start_time"), KeyRef("end_time")})
        EXPECT_TRUE(trace->removeObjectForKey(key));
    // No dive reached the host: the first was left out and the second was never read, so the mark
    // remains "b2xk". The name "Perdix 1" selects the Perdix as product, while the reported number
    // 6 makes the identity a Perdix AI.
    EXPECT_EQ(
        json(trace),
        R"-({"device_id":"D","dives_downloaded":0,"dives_to_download":2,"error":"No answer from the dive computer",)-"
        R"-("fingerprint":"b2xk","identity":{"firmware":84,"model":6,"product":"Perdix AI","serial":3235634397},)-"
        R"-("known_fingerprints":2,"left_out":1,"left_out_errors":["Dive 1 of 2: Closing record 0 missing"],)-"
        R"-("manifest_entries":2,"messages":["Manifest: 1 pages, 2 dives listed, 0 known, 2 to download (last page)",)-"
        R"-("Left out: Dive 1 of 2: Closing record 0 missing","No answer from the dive computer",)-"
        R"-("Dive 2 of 2 (offset 00100000) not read"],"name":"Perdix 1","product":"Shearwater Perdix",)-"
        R"-("status":"Disconnected","stopped_at_dive":2,"stopped_at_fingerprint":"ZVPL8A=="})-");
}
