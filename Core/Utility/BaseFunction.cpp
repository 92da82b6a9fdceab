#include "Core/Utility/BaseFunction.h"

#include "Core/Utility/BaseThread.h"
#include "Core/Utility/ExceptionGuard.h"

void runDeferredBlock(Owned<BaseFunction<void()>> block) {
    try {
        runGuarded("A deferred block", [&] { (*block)(); });
    } catch (const ThreadCancelException&) {
        // Clean-ups run in destructors, where nothing may be thrown. The thread ends at its next wait.
    }
}
