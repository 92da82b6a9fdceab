#include "Core/Utility/ExceptionGuard.h"

#include "Core/Utility/BaseException.h"
#include "Core/Utility/BaseThread.h"
#include "Core/Utility/DebugManager.h"

#include <exception>

bool runGuarded(LiteralString place, FunctionRef<void()> body) {
    try {
        body();
        return true;
    } catch (const ThreadCancelException&) {
        BaseThread::checkCancellation(); // throws it again, unless it was another thread's that got here
        DebugManager::log(LogLevel::Error, "%s ended with a thread cancellation exception", place);
    } catch (const BaseException& exception) {
        exception.log();
        DebugManager::log(LogLevel::Error, "%s ended with a BaseException", place);
    } catch (const std::exception& exception) {
        DebugManager::log(LogLevel::Error, "%s ended with a standard exception '%s'", place,
                          exception.what());
    } catch (...) {
        DebugManager::log(LogLevel::Error, "%s ended with an unknown exception", place);
    }
    return false;
}

bool runGuardedForHost(LiteralString place, FunctionRef<void()> body) {
    try {
        return runGuarded(place, body);
    } catch (const ThreadCancelException&) {
        return false;
    }
}
