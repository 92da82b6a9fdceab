#include "Core/Utility/ExceptionGuard.h"

#include "Core/Utility/BaseException.h"
#include "Core/Utility/BaseThread.h"
#include "Core/Utility/DebugManager.h"

#include <exception>

bool runGuarded(TextView place, FunctionRef<void()> body) {
    const auto name = [place] { return BaseString::stringWithText(place); };
    try {
        body();
        return true;
    } catch (const ThreadCancelException&) {
        BaseThread::checkCancellation(); // throws it again, unless it was another thread's that got here
        DebugManager::log(LogLevel::Error, "%S ended with a thread cancellation exception", name());
    } catch (const BaseException& exception) {
        exception.log();
        DebugManager::log(LogLevel::Error, "%S ended with a BaseException", name());
    } catch (const std::exception& exception) {
        DebugManager::log(LogLevel::Error, "%S ended with a standard exception '%s'", name(),
                          exception.what());
    } catch (const char* text) {
        DebugManager::log(LogLevel::Error, "%S ended with the exception string '%s'", name(), text);
    } catch (...) {
        DebugManager::log(LogLevel::Error, "%S ended with an unknown exception", name());
    }
    return false;
}

bool runGuardedForHost(TextView place, FunctionRef<void()> body) {
    try {
        return runGuarded(place, body);
    } catch (const ThreadCancelException&) {
        return false;
    }
}
