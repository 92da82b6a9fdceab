/*
 * Checks that each operation the running interface offers has an example in the reference files. A
 * child process starts the engine, asks the manager for its targets and their operations, and
 * compares them with those read from each target's file. It writes the missing ones to stderr, and
 * the test accepts only an empty list.
 */
#include "Core/IO/HeadlessInterface/HeadlessInterfaceAPIManager.h"
#include "Core/IO/StoragePaths.h"
#include "Core/Utility/BaseArray.h"
#include "Core/Utility/JSONParser.h"
#include "Host/Halcyra.h"
#include "Host/RequestFile.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <iostream>
#include <set>
#include <sstream>

namespace {

// The operations with an answered request in the target's file of Examples/Reference.
std::set<std::string> operationsInReference(const NN<BaseString>& target) {
    // A missing file counts as an empty one, so every operation of that target is reported and the
    // test does not break off.
    const PN<BaseBuffer> file =
        StoragePaths::moduleResourceBuffer(BaseString::stringWithFormat("%S.requests", target));
    std::istringstream text(file ? std::string(file->text()) : "");
    std::set<std::string> operations;
    for (const Exchange& exchange : readExchanges(text)) {
        const PN<BaseDictionary> request =
            asBaseDictionary(JSONParser::parseString(BaseString::stringWithText(exchange.request)));
        const PN<BaseString> called = BaseDictionary::stringForKey(request, "target");
        const PN<BaseString> api = BaseDictionary::stringForKey(request, "api");
        // An example counts if it calls this very target, names an operation and has an expected
        // answer; a request without an answer describes nothing.
        if (called && api && called->isEqual(*target) && !exchange.expected.empty())
            operations.emplace(api->text());
    }
    return operations;
}

// Runs in the child process and ends it, so its findings reach the test through stderr alone.
[[noreturn]] void tellWhatIsMissing() {
    hcStart((testing::TempDir() + "/halcyra-reference").c_str());
    const BaseAutoreleasePool pool;
    const NN<HeadlessInterfaceAPIManager> manager = HeadlessInterfaceAPIManager::getAPIManager();
    std::cerr << "Not in the reference:";
    for (const auto& target : BaseStringArray::items(manager->getTargetList())) {
        const std::set<std::string> described = operationsInReference(target);
        for (const auto& api : BaseStringArray::items(manager->getTarget(target)->getAPIList()))
            if (!described.contains(std::string(api->text())))
                std::cerr << ' ' << target->bytes() << '.' << api->bytes();
    }
    // The closing word lets the pattern show that nothing stands between the heading and the end.
    std::cerr << " (end)" << std::endl;
    // Ends the process without running the destructors of the started engine, which are not the
    // subject here.
    std::_Exit(0);
}

} // namespace

// Whoever adds an operation describes it for hosts. The requests themselves are tests of their own.
TEST(ReferenceDeathTest, describesEveryOperation) {
    GTEST_FLAG_SET(death_test_style, "threadsafe"); // the engine starts once in a process
    EXPECT_EXIT(tellWhatIsMissing(), testing::ExitedWithCode(0), R"(Not in the reference: \(end\))");
}
