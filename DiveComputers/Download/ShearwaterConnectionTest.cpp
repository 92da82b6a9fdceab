/*
 * Runs whole downloads against a simulated computer and checks the outcome, the report, the dives
 * handed over and the requests sent. Download does everything in its constructor, so a test must
 * prepare the computer first and afterwards only reads results. Faults are injected through the
 * misbehave hook, which sees each request and can change the answer or hold it back. Damaged
 * frames go in one level lower, through FixedLink, which puts raw packets straight into the queue.
 * Answer times of 50 ms keep the cases without an answer short.
 */
#include "DiveComputers/Download/ShearwaterConnection.h"

#include "Core/Utility/JSONTest.h"
#include "Core/Utility/TestSupport.h"
#include "DiveComputers/Download/SimulatedDiveComputer.h"

#include <gmock/gmock.h>

using namespace testing;

namespace {
// Start time and fingerprint in one; the tests make older dives by subtracting from it.
constexpr uint32_t newest = 0x6553F300;

// Records what the connection reports, the dives as JSON so that whole downloads can be compared
// with ==.
struct Listener final : DownloadListener {
    void didIdentify(const ComputerIdentity& found) override { identity = found; }
    void didProgress(double fraction) override {
        // Checked in every download that uses this listener: progress may stand still but not go
        // back.
        EXPECT_GE(fraction, progress);
        progress = fraction;
    }
    bool didDownloadDive(const DownloadedDive& dive) override {
        dives.push_back(json(dive.toDictionary()));
        starts.push_back(static_cast<uint32_t>(dive.start));
        // The dive has been added by now, so the size is at least 1 and a stopAfter of 0 never
        // stops the download.
        return dives.size() != stopAfter;
    }

    ComputerIdentity identity;
    double progress = 0;
    std::vector<std::string> dives;
    std::vector<uint32_t> starts;
    size_t stopAfter = 0;
};

struct Download {
    explicit Download(SimulatedDiveComputer& computer, const DownloadedBefore& before = {},
                      size_t stopAfter = 0)
        : link(computer), connection(link, before, std::chrono::milliseconds(50)) {
        // Must be set before run, which calls the listener until the download is over.
        listener.stopAfter = stopAfter;
        outcome = connection.run(listener);
    }
    std::string error() const { return std::string(TextView(connection.report().error)); }
    std::string lastMessage() const {
        return std::string(TextView(asBaseString(BaseArray::lastObject(connection.report().messages))));
    }

    // The order matters: members are built as declared, and the connection is given the link.
    SimulatedLink link;
    ShearwaterConnection connection;
    Listener listener;
    DownloadOutcome outcome;
};

// The four bytes of a start time, in the form that the report and the list of known dives use.
Owned<BaseBuffer> fingerprint(uint32_t start) {
    const ByteList bytes = logBytes(4, {{0, 4, start}});
    return Owned<BaseBuffer>(BaseBuffer::bufferWithBytes(bytes.data(), bytes.size()));
}
} // namespace

// Escapes, answers and packed values are cut at every place.
TEST(ShearwaterConnection, readsTheSameDiveFromPacketsOfAnySize) {
    SimulatedDiveComputer computer;
    computer.logs = {simpleLog(newest, 60)};
    // The reference, with the simulator's own packet and block sizes; the downloads below must
    // give the same dives.
    const Download whole(computer);
    EXPECT_EQ(whole.outcome, DownloadOutcome::Completed) << whole.error();
    EXPECT_EQ(whole.listener.identity.serial, 0xC0DBDCDDu);
    EXPECT_EQ(whole.listener.identity.firmware, 84u);
    EXPECT_EQ(whole.listener.identity.modelNumber, 6u);
    EXPECT_EQ(whole.listener.progress, 1);
    ASSERT_EQ(whole.listener.dives.size(), 1u);
    // The raw log must come out of packing, blocks and frames byte for byte as it went in.
    EXPECT_EQ(BaseDictionary::stringForKey(parsed(whole.listener.dives[0]), "raw")->text(),
              base64Encode(computer.logs[0].data(), computer.logs[0].size())->text());
    // The conversation begins with the serial number and ends with the request to leave.
    EXPECT_EQ(computer.requests.front(), (ByteList{0x22, 0x80, 0x10}));
    EXPECT_EQ(computer.requests.back(), (ByteList{0x2E, 0x90, 0x20, 0x00}));

    // The block sizes are multiples of 9 bytes, which hold 8 values of 9 bits, so each block
    // consists of whole values: 252 bytes hold 224.
    for (const size_t packetSize : {1, 2, 3, 5, 19, 30, 1000})
        for (const size_t blockSize : {9, 27, 252}) {
            SimulatedDiveComputer other;
            other.logs = computer.logs;
            other.packetSize = packetSize;
            other.blockSize = blockSize;
            EXPECT_EQ(Download(other).listener.dives, whole.listener.dives) << packetSize << ' ' << blockSize;
        }
}

TEST(ShearwaterConnection, readsOnlyNewDives) {
    std::vector<ByteList> logs;
    std::vector<uint32_t> starts;
    // A page has room for 48 dives, so the last two are on the second.
    for (uint32_t i = 0; i < 50; ++i) { // two pages
        starts.push_back(newest - i * 10000);
        logs.push_back(simpleLog(starts.back(), 1));
    }
    std::vector<uint32_t> others = starts;
    // What remains to be read when the first and the third dive are known.
    std::erase_if(others, [&](uint32_t start) { return start == starts[0] || start == starts[2]; });
    const auto known = [](std::initializer_list<uint32_t> dives) {
        auto list = makeObject<BaseArray>();
        for (const uint32_t dive : dives)
            list->addObject(fingerprint(dive));
        return list;
    };
    // Its one entry is 3 bytes long where a fingerprint has 4. The list therefore counts as empty,
    // and the place to stop applies in the third case.
    const auto odd = makeObject<BaseArray>();
    odd->addObject(BaseBuffer::bufferWithBytes("none", 3));
    // A stop at the third dive ends the list on the first page, with two dives listed. Known dives
    // don't end it: both pages are read and only those two are passed over, so an older dive that
    // was missed earlier is still found.
    const struct {
        DownloadedBefore before;
        std::vector<uint32_t> read;
        const char* message;
    } cases[] = {
        {{}, starts, "Manifest: 2 pages, 50 dives listed, 0 known, 50 to download (last page)"},
        {{nullptr, fingerprint(starts[2])},
         {starts[0], starts[1]},
         "Manifest: 1 pages, 2 dives listed, 0 known, 2 to download (log marker)"},
        {{odd, fingerprint(starts[1])},
         {starts[0]},
         "Manifest: 1 pages, 1 dives listed, 0 known, 1 to download (log marker)"},
        // With a list the place to stop doesn't count.
        {{known({starts[0], starts[2]}), fingerprint(starts[1])},
         others,
         "Manifest: 2 pages, 50 dives listed, 2 known, 48 to download (last page)"},
    };
    for (const auto& [before, read, message] : cases) {
        SimulatedDiveComputer computer;
        computer.logs = logs;
        const Download download(computer, before);
        // The manifest's message is the first one, because identifying the computer adds none when
        // the firmware answer has a version.
        EXPECT_EQ(TextView(BaseArray::stringAtIndex(download.connection.report().messages, 0)), message);
        EXPECT_EQ(download.listener.starts, read);
        // The newest dive is reported in every case, also when it is already known and isn't
        // downloaded.
        EXPECT_TRUE(BaseObject::isEqualObjects(download.connection.report().newestFingerprint,
                                               fingerprint(starts[0])));
    }
}

TEST(ShearwaterConnection, aDeletedDiveHidesNoOlderOnes) {
    SimulatedDiveComputer computer;
    computer.logs = {simpleLog(newest), simpleLog(newest - 1), simpleLog(newest - 2)};
    computer.misbehave = [](const ByteList&, ByteList& answer) {
        // An answer with a block starts with two bytes, 76 and the block's number, and a record
        // takes 32 bytes. The second dive therefore begins at 34.
        constexpr size_t first = 2, second = first + 32; // in the list of dives
        // Recognises the list by the mark of a dive in its first record. The size is tested first,
        // so that short answers aren't read past their end.
        if (answer.size() > second + 1 && answer[first] == 0xA5 && answer[first + 1] == 0xC4) {
            answer[second] = 0x5A;
            answer[second + 1] = 0x23;
        }
        return true;
    };
    // If the deleted record were taken for the end of the list, only the newest dive would arrive.
    EXPECT_THAT(Download(computer).listener.starts, ElementsAre(newest, newest - 2));
}

TEST(ShearwaterConnection, leavesOutWhatItCannotDecode) {
    SimulatedDiveComputer computer;
    computer.logs = {simpleLog(newest), simpleLog(newest - 1), simpleLog(newest - 2)};
    // 32 bytes still include the fingerprint at byte 12, so the log passes as the right one and
    // fails only in the decoder.
    computer.logs[1].resize(32);
    const Download download(computer);
    EXPECT_EQ(download.outcome, DownloadOutcome::Completed);
    EXPECT_THAT(download.listener.starts, ElementsAre(newest, newest - 2));
    EXPECT_EQ(json(download.connection.report().leftOut), R"(["Dive 2 of 3: Closing record 0 missing"])");
    // A dive that was read but can't be decoded isn't a missing one.
    EXPECT_TRUE(download.connection.report().isComplete);
}

TEST(ShearwaterConnection, endsWhenTheListenerHasEnough) {
    SimulatedDiveComputer computer;
    computer.logs = {simpleLog(newest), simpleLog(newest - 1), simpleLog(newest - 2)};
    const Download download(computer, {}, 2);
    // Stopping is the listener's choice and no failure, so no outcome is decided. Only the report
    // shows that the download is unfinished.
    EXPECT_EQ(download.outcome, DownloadOutcome::Completed);
    EXPECT_EQ(download.lastMessage(), "Stopped by the listener after dive 2 of 3");
    EXPECT_FALSE(download.connection.report().isComplete);
    // The current dive is reset only after the last one, so it still names the dive at which the
    // listener stopped.
    EXPECT_EQ(download.connection.report().currentDive, 2u);
}

TEST(ShearwaterConnection, takesTheModelFromTheHardware) {
    SimulatedDiveComputer computer;
    // Without a model number the hardware revision decides. Model 5 has a single revision in the
    // table, 0x0707.
    computer.model.reset();
    EXPECT_EQ(Download(computer).listener.identity.modelNumber, 5u);
    // Revision 0 must give the unknown model, not the one whose list is filled up with zeros. The
    // listener is still told who the computer is.
    computer.hardware = {0, 0};
    EXPECT_EQ(Download(computer).listener.identity.modelNumber, 0u);
    // Five bytes are more than a revision may have, so this fails before the model is asked for.
    computer.hardware = {1, 2, 3, 4, 5};
    EXPECT_EQ(Download(computer).error(), "Malformed hardware revision (5 bytes)");
}

TEST(ShearwaterConnection, addsTheLogbookToTheAddresses) {
    // Whichever of the three addresses the computer names, the log must be read from C0000000.
    for (const uint32_t address : {0x90000000, 0xC0000000, 0xDD000000}) {
        SimulatedDiveComputer computer;
        computer.logbookAddress = address;
        computer.logs = {simpleLog(newest)};
        EXPECT_EQ(Download(computer).listener.dives.size(), 1u);
        // In this request 35 starts the read, 10 asks for packed data, C0 00 00 00 is the base
        // plus the first dive's offset of 0, and FF FF FF is the size.
        EXPECT_THAT(computer.requests,
                    Contains(ByteList{0x35, 0x10, 0x34, 0xC0, 0x00, 0x00, 0x00, 0xFF, 0xFF, 0xFF}));
    }
}

// Each fault ends the download with its reason, and the computer still hears of the end.
TEST(ShearwaterConnection, saysWhatWentWrong) {
    using enum DownloadOutcome;
    struct Fault {
        ByteList request; // its first bytes
        // Without a value the computer stays silent; otherwise this replaces its answer.
        std::optional<ByteList> answer;
        DownloadOutcome outcome;
        const char* error;
    };
    // The cases follow the order of a download. Some come in pairs that differ in where they fail:
    // eight characters have the right length for a serial number but end in a g, and 253 bytes
    // still pass the limit on length and fail only as an answer to the identifier, where 300
    // exceed it.
    const Fault faults[] = {
        {{0x22, 0x80, 0x10}, {}, NoAnswer, "No answer from the dive computer"},
        {{0x22, 0x80, 0x10},
         ByteList{0x62, 0x80, 0x10, '1'},
         UnreadableLog,
         "Malformed serial number (1 bytes)"},
        {{0x22, 0x80, 0x10},
         ByteList{0x62, 0x80, 0x10, '1', '2', '3', '4', '5', '6', '7', 'g'},
         UnreadableLog,
         "Malformed serial number (8 bytes)"},
        {{0x22, 0x80, 0x11},
         ByteList{0x7F, 0x22, 0x31},
         UnexpectedAnswer,
         "The dive computer refused the identifier 8011 (error 31)"},
        {{0x22, 0x80, 0x11}, ByteList{0x7F}, UnexpectedAnswer, "Unexpected answer to the identifier 8011"},
        {{0x22, 0x80, 0x11}, ByteList(300, 1), UnexpectedAnswer, "Answer longer than the protocol allows"},
        {{0x22, 0x80, 0x11}, ByteList(253, 1), UnexpectedAnswer, "Unexpected answer to the identifier 8011"},
        {{0x22, 0x80, 0x60},
         ByteList{0x62, 0x80, 0x60, 1, 2},
         UnexpectedAnswer,
         "Malformed model number (2 bytes)"},
        {{0x22, 0x80, 0x21},
         ByteList{0x62, 0x80, 0x21},
         UnexpectedAnswer,
         "Malformed logbook type (0 bytes)"},
        {{0x22, 0x80, 0x21},
         ByteList{0x62, 0x80, 0x21, 0, 1, 2, 3, 4, 0, 0, 0, 0},
         UnknownModel,
         "Logbook base address 01020304 not supported"},
        {{0x35, 0x00},
         ByteList{0x75, 0x10, 0xFF},
         UnexpectedAnswer,
         "The memory read at E0000000 was not started"},
        {{0x35, 0x00},
         ByteList{0x75, 0x50, 0, 0, 0, 0, 9},
         UnexpectedAnswer,
         "The memory read at E0000000 was not started"},
        {{0x36, 0x02},
         ByteList{0x76, 0x01},
         UnexpectedAnswer,
         "Unexpected answer to block 2 of the memory read at E0000000"},
        {{0x37}, ByteList{0x77, 0x01}, UnexpectedAnswer, "The memory read at E0000000 was not ended"},
    };
    for (const auto& [request, answer, outcome, error] : faults) {
        SimulatedDiveComputer computer;
        computer.logs = {simpleLog(newest)};
        computer.misbehave = [&](const ByteList& asked, ByteList& answered) {
            // Only the first bytes are compared. The minimum keeps the span within a request that
            // is shorter than the pattern, and such a request doesn't match.
            if (!std::ranges::equal(request, std::span(asked).first(std::min(request.size(), asked.size()))))
                return true;
            answered = answer.value_or(ByteList());
            // False holds the answer back, which the connection sees as silence.
            return answer.has_value();
        };
        const Download download(computer);
        EXPECT_EQ(download.outcome, outcome) << error;
        EXPECT_EQ(download.error(), error);
        EXPECT_EQ(computer.requests.back(), (ByteList{0x2E, 0x90, 0x20, 0x00})) << error;
    }
}

TEST(ShearwaterConnection, isNotHeldOrFilledByAFaultyComputer) {
    // The blocks of a packed log, in place of its own ones.
    const auto withBlocks = [](const ByteList& block) {
        SimulatedDiveComputer computer;
        computer.logs = {simpleLog(newest)};
        // The flag lives in the lambda from one request to the next, since a block request doesn't
        // tell whether its data is packed.
        computer.misbehave = [isPacked = false, block](const ByteList& asked, ByteList& answer) mutable {
            // The second byte of the request is the packing: 00 for the list, 10 for a log. The
            // list therefore stays intact and the download gets as far as the log.
            if (asked[0] == 0x35)
                isPacked = asked[1];
            else if (asked[0] == 0x36 && isPacked)
                answer = joined({{0x76, asked[1]}, block});
            return true;
        };
        return Download(computer).error();
    };
    // Each value stands for 255 zero bytes, so one block of 252 bytes unpacks to 224 * 255 =
    // 57120.
    const ByteList zeros = SimulatedDiveComputer().pack(ByteList(224 * 255))[0]; // in 224 values
    // 293 such blocks make 16736160 bytes, and the next one passes the limit of 16777215. It is
    // block 294, but its number has one byte in the request and has wrapped, so the message says
    // 294 - 256 = 38.
    EXPECT_EQ(withBlocks(zeros),
              "Block 38 of the memory read at 80000000: 252 bytes, 16777215 received of 16777215 requested");
    // An empty block brings the read no further, so the first one must end it; otherwise the
    // requests could go on for ever.
    EXPECT_EQ(withBlocks({}),
              "Block 1 of the memory read at 80000000: 0 bytes, 0 received of 16777215 requested");
    // 10 bytes are 80 bits, which 9 doesn't divide.
    EXPECT_EQ(withBlocks(ByteList(10)),
              "Block 1 of the memory read at 80000000 is not made of whole 9 bit values");
}

// A dive that it hasn't told, or not yet, must not pass for downloaded.
TEST(ShearwaterConnection, noticesAnswersThatBelongToOtherRequests) {
    // The 100 dives need three pages, but the computer starts over after one or two, so the last
    // ones are never listed.
    for (const size_t pages : {1, 2}) { // after which the list begins again
        SimulatedDiveComputer computer;
        for (uint32_t i = 0; i < 100; ++i)
            computer.logs.push_back(simpleLog(newest - i, 1));
        computer.misbehave = [&](const ByteList&, ByteList&) {
            // Sets the next page back to the first as soon as the given number has been handed
            // out.
            computer.nextPage %= pages;
            return true;
        };
        const Download download(computer);
        // The repeated page ends the list without an error. That dives may be missing shows only
        // in isComplete.
        EXPECT_EQ(download.outcome, DownloadOutcome::Completed) << download.error();
        // 48 dives for one page and 96 for two: those of the repeated page aren't added again.
        EXPECT_EQ(download.listener.dives.size(), 48 * pages);
        EXPECT_FALSE(download.connection.report().isComplete);
    }

    SimulatedDiveComputer computer; // that hands out its first dive again in place of the second
    computer.logs = {simpleLog(newest), simpleLog(newest - 1), simpleLog(newest - 2)};
    computer.misbehave = [&, first = ByteList()](const ByteList& asked, ByteList& answer) mutable {
        const ByteList firstBlock{0x36, 0x01};
        // The current request is already counted: 1 is the list, 2 the first dive's log and 3 the
        // second's. The second answer is kept and given again for the third request.
        const auto reads = std::ranges::count(computer.requests, firstBlock); // the first one is of the list
        if (asked == firstBlock && reads == 2)
            first = answer;
        else if (asked == firstBlock && reads == 3)
            answer = first;
        return true;
    };
    const Download download(computer);
    // The wrong log is handed over as the dive it holds, so the newest one arrives twice and the
    // second is missing. The fingerprint in the log gives this away.
    EXPECT_THAT(download.listener.starts, ElementsAre(newest, newest, newest - 2));
    EXPECT_FALSE(download.connection.report().isComplete);
}

namespace {
// Answers each request with the same packets.
struct FixedLink final : PacketLink {
    // A link starts out unconnected, and in that state its waits end at once.
    explicit FixedLink(std::vector<ByteList> fixed) : packets(std::move(fixed)) { setConnected(true); }
    bool send(std::span<const uint8_t>) override {
        // The packets are queued before send returns, so the connection finds them when it begins
        // to receive.
        for (const ByteList& packet : packets)
            pushPacket(packet);
        return true;
    }
    const std::vector<ByteList> packets;
};

std::string errorAfter(PacketLink& link) {
    ShearwaterConnection connection(link, {}, std::chrono::milliseconds(50));
    Listener listener;
    connection.run(listener);
    return std::string(TextView(connection.report().error));
}
} // namespace

TEST(ShearwaterConnection, refusesDamagedFrames) {
    // In the first case the length is 0, though it counts one more than the data. In the second it
    // is 3, for two bytes of data, but one follows. The third frame ends inside its header. In the
    // fourth the escape byte DB ends one packet, and the next begins with C0, which may not follow
    // it. The packets of the last case carry no data at all and count as silence.
    const std::pair<std::vector<ByteList>, const char*> cases[] = {
        {{{1, 0, 0x01, 0xFF, 0x00, 0x00, 0xC0}}, "Invalid answer to request 22 (4 bytes)"},
        {{{1, 0, 0x01, 0xFF, 0x03, 0x00, 0x62, 0xC0}}, "Invalid answer to request 22 (5 bytes)"},
        {{{1, 0, 0x01, 0xC0}}, "Invalid answer to request 22 (1 bytes)"},
        {{{2, 0, 0x01, 0xDB}, {2, 1, 0xC0}}, "Invalid escape sequence DB C0 in an answer"},
        {{{}, {1}, {1, 0}, {1, 0, 0xC0}}, "No answer from the dive computer"},
    };
    for (const auto& [packets, error] : cases) {
        FixedLink link(packets);
        EXPECT_EQ(errorAfter(link), error);
    }
}

TEST(ShearwaterConnectionThreads, emptyPacketsDoNotKeepTheWaitAlive) {
    // It answers nothing by itself; all packets come from the other thread.
    FixedLink link({});
    std::atomic<bool> isOver{false};
    // Keeps adding packets that have their two leading bytes and no content. If each of them
    // started the wait for an answer anew, the download would not end while they keep coming.
    std::thread host([&] {
        comesTrue([&] {
            link.pushPacket(ByteList{1, 0});
            return isOver.load();
        });
        EXPECT_TRUE(isOver);
        // Ends the download's waits in case it is still running, so that a failure shows as one
        // and doesn't leave the test hanging.
        link.markDisconnected();
    });
    EXPECT_EQ(errorAfter(link), "No answer from the dive computer");
    // Must come before the join, as the other thread goes on until it sees this.
    isOver = true;
    host.join();
}
