/*
 * Checks the platform wrappers against the real system: page protection, the binary's own
 * debugging information, locales, the clock, /proc and converted text. Most tests stand alone and
 * compare a result with a known value. The call stack tests share Capture and its helpers, which
 * record both the addresses and the line they should resolve to. The locale test changes state of
 * the whole process and of its thread, so the order of its steps matters, and it puts the plain
 * locale back at the end.
 */
#include "Platform/Characters.h"
#include "Platform/Clock.h"
#include "Platform/DeveloperOutput.h"
#include "Platform/Environment.h"
#include "Platform/GuardedMemory.h"
#include "Platform/NumberText.h"
#include "Platform/RuntimeTypeName.h"
#include "Platform/StackTrace.h"
#include "Platform/TextEncoding.h"
#include "Platform/ThreadName.h"
#include "Platform/UniqueIdentifier.h"

#include <gtest/gtest.h>

#include <array>
#include <clocale>
#include <cmath>
#include <cstdint>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <limits>
#include <thread>
#include <vector>

#include <locale.h>

TEST(GuardedMemory, faultsRightBehindTheObject) {
    struct Object {
        std::uint64_t first, last;
    };
    // Volatile keeps the compiler from dropping the accesses, above all the read below whose
    // result nobody uses.
    auto* object = static_cast<volatile Object*>(Platform::guardedMemory(sizeof(Object), alignof(Object)));
    EXPECT_EQ(reinterpret_cast<std::uintptr_t>(object) % alignof(Object), 0u);
    object->last = 7;
    EXPECT_EQ(object->last, 7u);
    // One object further on lies the first byte of the closed page. The read happens in a child
    // process, so the test itself survives the fault.
    EXPECT_DEATH((void)*reinterpret_cast<volatile char*>(object + 1), "");
}

// Call stacks

struct Capture {
    std::array<void*, Platform::maximumStackDepth> addresses{};
    std::size_t count = 0;
    // The line of the call to captureStack, which the innermost address must resolve to.
    int line = 0;
};

// Always inlined, so it has no frame of its own and only the debugging information can name it.
[[gnu::always_inline]] inline void captureInlined(Capture& capture) {
    // The 1 stands for the distance to the call of captureStack: keep that call on the very next
    // line.
    capture.line = __LINE__ + 1;
    capture.count = Platform::captureStack(capture.addresses);
}

// Adds one real frame for each level: a depth of 0 gives one frame of this function, a depth of 3
// gives four. It must not be inlined, or the stack would be shorter than the tests count on.
[[gnu::noinline]] void captureBelow(Capture& capture, int depth) {
    if (depth > 0)
        captureBelow(capture, depth - 1);
    else
        captureInlined(capture);
    asm volatile(""); // Work after the calls, or the optimiser makes a loop of them.
}

// With a depth of 0, the first address lies in captureBelow, inside the code inlined from
// captureInlined, and the second one in the body of this test.
TEST(StackTrace, namesTheCallsFromTheInnermostOutwards) {
    Capture capture;
    captureBelow(capture, 0);
    ASSERT_GE(capture.count, 2u);
    // The null address that stands behind the outermost function must not be counted.
    EXPECT_TRUE(capture.addresses[capture.count - 1]);
    const Platform::SourcePlace innermost = Platform::resolveReturnAddress(capture.addresses[0]);
    EXPECT_TRUE(innermost.file.ends_with("PlatformTest.cpp")) << innermost.file;
    EXPECT_EQ(innermost.line, capture.line);
    EXPECT_NE(innermost.function.find("captureInlined"), std::string::npos) << innermost.function;
    const Platform::SourcePlace caller = Platform::resolveReturnAddress(capture.addresses[1]);
    EXPECT_NE(caller.function.find("namesTheCallsFromTheInnermostOutwards"), std::string::npos)
        << caller.function;
}

// A depth of 200 makes 201 frames of captureBelow alone, more than the 100 that fit. Null and the
// address of a local variable belong to no code, so their places stay empty.
TEST(StackTrace, cutsADeepStackAndLeavesUnknownAddressesEmpty) {
    Capture capture;
    captureBelow(capture, 200);
    EXPECT_EQ(capture.count, Platform::maximumStackDepth);
    int onTheStack = 0;
    for (const void* address : {static_cast<const void*>(nullptr), static_cast<const void*>(&onTheStack)}) {
        const Platform::SourcePlace place = Platform::resolveReturnAddress(address);
        EXPECT_TRUE(place.file.empty() && place.function.empty() && place.line == 0) << place.file;
    }
}

// Eight threads share the resolver's one state and its lock; each must get the line of its own
// capture.
TEST(StackTrace, resolvesOnManyThreadsAtOnce) {
    std::vector<std::thread> threads;
    for (int i = 0; i < 8; ++i)
        threads.emplace_back([] {
            Capture capture;
            captureBelow(capture, 3);
            EXPECT_EQ(Platform::resolveReturnAddress(capture.addresses[0]).line, capture.line);
        });
    for (std::thread& thread : threads)
        thread.join();
}

// The encoded name of a type lacks the prefix _Z, that of int being just "i", so types are decoded
// without asking for it, while a symbol is decoded only when it has one.
TEST(RuntimeTypeName, readsLikeTheSource) {
    EXPECT_EQ(Platform::runtimeTypeName(typeid(Platform::SourcePlace)), "Platform::SourcePlace");
    EXPECT_EQ(Platform::runtimeTypeName(typeid(int)), "int");
    EXPECT_EQ(Platform::readableSymbolName("_ZN8Platform11yieldThreadEv"), "Platform::yieldThread()");
    EXPECT_EQ(Platform::readableSymbolName("f"), "f"); // a C function, not the type float
}

// Numbers under a host that writes 1,5

std::string hostNumber() {
    // Goes straight to the C library, so it shows the locale that is in force on this thread.
    char text[8];
    std::snprintf(text, sizeof text, "%.1f", 1.5);
    return text;
}

// Needs a German locale in force, which the first line asserts; otherwise a decimal point would
// prove nothing.
void expectDecimalPoint() {
    ASSERT_EQ(hostNumber(), "1,5");
    char text[16];
    // "-1234.50" has 8 characters, so reading it back must also end at text + 8.
    EXPECT_EQ(Platform::formatNumber(text, sizeof text, "%.2f", -1234.5), 8);
    EXPECT_STREQ(text, "-1234.50");
    char* end = nullptr;
    EXPECT_EQ(Platform::parseDouble(text, &end), -1234.5);
    EXPECT_EQ(end, text + 8);
    // The comma is no part of a number here, so reading stops behind the 1.
    EXPECT_EQ(Platform::parseDouble("1,5", &end), 1);
    EXPECT_STREQ(end, ",5");
    EXPECT_EQ(hostNumber(), "1,5"); // The host keeps its locale.
}

// Builds a German locale in a folder of its own, since the machine may have none installed, and
// tries it first as the locale of the process, then as that of this thread alone.
TEST(NumberText, hasADecimalPointWhateverTheHostHasSet) {
    const std::filesystem::path folder =
        std::filesystem::path(testing::TempDir()) / Platform::uniqueIdentifier();
    std::filesystem::create_directories(folder);
    const std::string command =
        "localedef -i de_DE -f UTF-8 '" + (folder / "de_DE.UTF-8").string() + "' >/dev/null 2>&1";
    const bool made = std::system(command.c_str()) == 0;
    // glibc looks for locales in this folder while setlocale runs. The locale is loaded
    // afterwards, so the variable and the folder can go before the checks, and also go when the
    // test is skipped.
    setenv("LOCPATH", folder.c_str(), 1);
    const bool german = std::setlocale(LC_ALL, "de_DE.UTF-8") != nullptr;
    unsetenv("LOCPATH");
    std::filesystem::remove_all(folder);
    if (!made)
        GTEST_SKIP() << "localedef can't make a German locale here (Debian package: locales)";
    ASSERT_TRUE(german);

    expectDecimalPoint();
    // Copies the German locale of the process before that is set back to "C". From then on, only
    // this thread's own locale writes a comma.
    const locale_t threadLocale = duplocale(LC_GLOBAL_LOCALE);
    std::setlocale(LC_ALL, "C");
    uselocale(threadLocale);
    expectDecimalPoint();
    // The thread must let go of the locale before it is freed.
    uselocale(LC_GLOBAL_LOCALE);
    freelocale(threadLocale);
}

TEST(Clock, cutsToMillisecondsAndSleepsAtLeastAsLongAsAsked) {
    const double now = Platform::wallClockSeconds();
    // A time that is already cut to milliseconds doesn't change when it is rounded to them.
    EXPECT_EQ(now, std::round(now * 1000) / 1000);
    EXPECT_NEAR(now, static_cast<double>(std::time(nullptr)), 2);
    const double start = Platform::monotonicSeconds();
    Platform::sleepSeconds(0.01);
    EXPECT_GE(Platform::monotonicSeconds() - start, 0.01);
    // Zero, a negative number far beyond the range of integers and NaN must all return without a
    // noticeable wait.
    for (double none : {0.0, -1e300, std::numeric_limits<double>::quiet_NaN()})
        Platform::sleepSeconds(none);
    EXPECT_LT(Platform::monotonicSeconds() - start, 5);
}

TEST(Environment, tellsAnEmptyVariableFromAMissingOne) {
    setenv("PLATFORM_TEST", "", 1);
    EXPECT_EQ(Platform::environmentVariable("PLATFORM_TEST"), "");
    unsetenv("PLATFORM_TEST");
    EXPECT_EQ(Platform::environmentVariable("PLATFORM_TEST"), std::nullopt);
}

TEST(Environment, findsTheModuleOfAnAddress) {
    // Static, so it lies in the data of the test program and not on the stack.
    static const int ownData = 0;
    EXPECT_EQ(Platform::modulePathForAddress(&ownData),
              std::filesystem::canonical("/proc/self/exe").string());
    // A function of the C library stands for a module that the test doesn't know the path of; it
    // need only be absolute and exist.
    const std::filesystem::path library =
        Platform::modulePathForAddress(reinterpret_cast<void*>(&std::strtol));
    EXPECT_TRUE(library.is_absolute() && std::filesystem::exists(library)) << library;
    const int onTheStack = 0;
    EXPECT_EQ(Platform::modulePathForAddress(&onTheStack), "");
}

// The limit is 15 bytes, not characters. "Tauchgangsplän" has 14 characters in 15 bytes and stays
// whole; "Tauchgangs-Plaä" has 16 bytes, and a cut at 15 would split the last letter, so 14
// remain.
TEST(ThreadName, isCutBetweenCharacters) {
    const struct {
        const char *name, *shown;
    } cases[] = {
        {"DummyThread", "DummyThread"},          {"fifteen bytes..", "fifteen bytes.."},
        {"sixteen bytes ..", "sixteen bytes ."}, {"Tauchgangsplän", "Tauchgangsplän"},
        {"Tauchgangs-Plaä", "Tauchgangs-Pla"},   {"0123456789abcd\U0001F600", "0123456789abcd"},
    };
    // Runs on a thread of its own, so the test runner keeps its name. The kernel shows the name of
    // the reading thread in this file.
    std::thread([&] {
        for (const auto& [name, shown] : cases) {
            Platform::setThreadName(name);
            std::string line;
            std::getline(std::ifstream("/proc/thread-self/comm"), line);
            EXPECT_EQ(line, shown);
        }
    }).join();
}

// The %s must come out unchanged, which fails if the text is ever used as a format.
TEST(DeveloperOutput, writesTheLineAsItIs) {
    testing::internal::CaptureStderr();
    Platform::writeDeveloperOutput("Error: 100 %s\n");
    EXPECT_EQ(testing::internal::GetCapturedStderr(), "Error: 100 %s\n");
}

TEST(Characters, mapsCaseByCharacter) {
    const struct {
        char32_t lower, upper;
    } pairs[] = {{U'a', U'A'}, {U'é', U'É'}, {U'я', U'Я'}, {U'ÿ', U'Ÿ'}};
    for (const auto& [lower, upper] : pairs) {
        EXPECT_EQ(Platform::uppercaseCharacter(lower), upper);
        EXPECT_EQ(Platform::lowercaseCharacter(upper), lower);
    }
    // The capital form of ß in full case mapping is two letters, which one character can't hold.
    // The others have no case, are half of a surrogate pair or lie beyond Unicode.
    for (char32_t unchanged : {U'ß', U'1', U'\U0001F600', char32_t(0xD800), char32_t(0xFFFFFFFF)})
        EXPECT_EQ(Platform::uppercaseCharacter(unchanged), unchanged);
}

// C and D leave the ligature U+FB01 alone, KC and KD turn it into "fi". A null character and a
// lone surrogate must pass through, hence the explicit length of 4.
TEST(Characters, normalisesToTheFourForms) {
    using enum Platform::NormalizationForm;
    const std::u16string longLigatures(1000, u'\uFDFA'); // each becomes 18 units in the forms KD and KC
    const struct {
        std::u16string text;
        Platform::NormalizationForm form;
        std::u16string result;
    } cases[] = {
        {u"é\uFB01", D, u"e\u0301\uFB01"},
        {u"e\u0301\uFB01", C, u"é\uFB01"},
        {u"é\uFB01", KD, u"e\u0301fi"},
        {u"e\u0301\uFB01", KC, u"éfi"},
        {u"", D, u""},
        {std::u16string(u"a\0\xD800z", 4), C, std::u16string(u"a\0\xD800z", 4)},
    };
    for (const auto& [text, form, result] : cases)
        EXPECT_EQ(Platform::normalizedText(text, form), result);
    EXPECT_EQ(Platform::normalizedText({}, D), u"");
    // 1000 units grow to 18000, so room sized after the input would not be enough.
    EXPECT_EQ(Platform::normalizedText(longLigatures, KD).size(), 18 * longLigatures.size());
}

TEST(TextEncoding, readsTextsThatAreNotInUTF8) {
    using Platform::textFromEncoding;
    EXPECT_TRUE(Platform::isUTF8("M\u00fcller \ufffd"));
    EXPECT_FALSE(Platform::isUTF8("M\xFCller"));
    // The byte FC never occurs in UTF-8, and C3 lacks its second byte; each becomes one U+FFFD.
    EXPECT_EQ(Platform::withoutFaults("M\xFCller \xC3"), "M\uFFFDller \uFFFD");
    EXPECT_EQ(textFromEncoding("M\xFCller \x80", "windows-1252"), "M\u00fcller \u20ac");
    EXPECT_EQ(textFromEncoding("\xFF", "US-ASCII"), std::nullopt);
    EXPECT_EQ(textFromEncoding("a", "no such encoding"), std::nullopt);

    // Longer than every buffer on the way.
    const std::string latin(20000, '\xFC');
    // The 20000 bytes become 40000 in UTF-8, which takes at least ten of the converter's pieces of
    // 4096.
    std::string text;
    for (size_t i = 0; i < latin.size(); ++i)
        text += "\u00fc";
    EXPECT_EQ(textFromEncoding(latin, "ISO-8859-1"), text);
}
