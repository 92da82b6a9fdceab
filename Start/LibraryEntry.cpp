// The functions that start the engine, run what waits for the host's main thread, and reach the user's
// language.

#include "Core/Configuration/BaseLocalizationManager.h"
#include "Core/Configuration/ConfigurationManager.h"
#include "Core/IO/BaseFile.h"
#include "Core/IO/StoragePaths.h"
#include "Core/Utility/BaseEventLoop.h"
#include "Core/Utility/BaseThread.h"
#include "Core/Utility/DebugManager.h"
#include "Core/Utility/ExceptionGuard.h"
#include "Host/Halcyra.h"
#include "Platform/Environment.h"
#include "Start/HalcyraInterface.h"

namespace {
NN<BaseString> thisModulePath() {
    return BaseString::stringWithText(
        Platform::modulePathForAddress(reinterpret_cast<const void*>(&hcStart)));
}

void setUpStorage(const NN<BaseString>& root) {
    const std::pair<const char*, NN<BaseString>> paths[] = {
        {"sp_path_key_home", root},
        {"sp_path_key_private", root->stringByAppendingPathComponent("Private Documents")},
        {"sp_path_key_documents", root->stringByAppendingPathComponent("Documents")},
        {"sp_path_key_cache", root->stringByAppendingPathComponent("Caches")},
        {"sp_path_key_temp", BaseFile::temporaryDirectory()},
        {"sp_path_key_resources", thisModulePath()},
    };
    for (const auto& [key, path] : paths)
        StoragePaths::setPathForKey(path, BaseString::stringWithBytes(key));
}
} // namespace

void hcStart(const char* storageRoot) {
    static bool isStarted = false; // the host calls once, on its main thread
    if (std::exchange(isStarted, true))
        return;
    // Objects that the main thread drops outside of any call live until the event loop's next step.
    static auto* const hostPool = new BaseAutoreleasePool;
    runGuardedForHost("hcStart", [&] {
        BaseThread::recordMainThread();
        BaseEventLoop::setHostAutoreleasePool(hostPool);
        if (const PN<DebugManager> output = DebugManager::createFromEnvironment())
            output->makeImmortal(); // threads log until the process has ended
        // The host may change its current folder later.
        setUpStorage(BaseString::stringWithText(Platform::absolutePath(storageRoot ? storageRoot : "")));
        ConfigurationManager::connectServices();
        HalcyraInterface::sharedInstance();
    });
}

void hcRunEventLoopOnce() {
    runGuardedForHost("hcRunEventLoopOnce", [] { BaseEventLoop::sharedInstance()->runOnce(); });
}

void hcLoadLanguage(const char* languageCode) {
    BaseAutoreleasePool pool;
    runGuardedForHost("hcLoadLanguage", [&] {
        BaseLocalizationManager::sharedInstanceForApplication("Halcyra_iOS"_S)
            ->loadLanguage(BaseString::stringWithBytes(languageCode));
    });
}

const char* hcLocalize(const char* key) {
    thread_local Owned<BaseString> answer;
    BaseAutoreleasePool pool;
    const bool isFound = runGuardedForHost(
        "hcLocalize", [&] { answer = BaseLocalizationManager::localize(BaseString::stringWithBytes(key)); });
    return isFound ? answer->bytes() : key;
}
