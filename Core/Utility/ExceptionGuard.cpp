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
        throw;
    } catch (const BaseException& exception) {
        exception.log();
        DebugManager::log(LogLevel::Error, "%s ended with a BaseException", place);
    } catch (const std::exception& exception) {
        DebugManager::log(LogLevel::Error, "%s ended with a standard exception '%s'", place, exception.what());
    } catch (...) {
        DebugManager::log(LogLevel::Error, "%s ended with an unknown exception", place);
    }
    return false;
}
