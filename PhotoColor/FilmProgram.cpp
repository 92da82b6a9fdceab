/*
 * Runs the halcyra-film program as a child process and ties it to a cancellation that other
 * threads may trigger. A FilmProgram enters its process in the cancellation's list and takes it
 * out before the process object goes. Both happen under the mutex that cancel() holds, so cancel()
 * meets only processes that still exist.
 */
#include "PhotoColor/FilmProgram.h"

#include "Core/Utility/BaseAutoreleasePool.h"
#include "Core/Utility/DebugManager.h"
#include "Core/Utility/ExceptionGuard.h"
#include "Host/Halcyra.h"
#include "Platform/Environment.h"
#include "Platform/Files.h"

#include <algorithm>

namespace {

// Since the library was loaded: its name may be relative to a folder that the host leaves later.
const std::string libraryPath =
    Platform::modulePathForAddress(reinterpret_cast<const void*>(&hcCorrectVideo));

void logMessage(const std::string& line) {
    BaseAutoreleasePool pool;
    runGuardedForHost("message of the film program",
                      [&] { DebugManager::log(LogLevel::Warning, "halcyra-film: %s", line.c_str()); });
}

std::unique_ptr<Platform::ChildProcess> startProgram(const std::vector<std::string>& arguments) {
    // "/opt/lib/libx.so" gives "/opt/lib/halcyra-film". Without a slash, rfind() gives npos, which
    // plus 1 is 0, and the bare program name remains.
    const std::string path = libraryPath.substr(0, libraryPath.rfind('/') + 1) + "halcyra-film";
    auto process = Platform::ChildProcess::start(path, arguments, logMessage);
    if (!process)
        DebugManager::log(LogLevel::Error, "Unable to start '%s' : %s", path.c_str(),
                          Platform::lastErrorText().c_str());
    return process;
}

} // namespace

void FilmCancellation::cancel() {
    const std::lock_guard guard(mutex_);
    isCancelled_ = true;
    for (Platform::ChildProcess* process : running_)
        process->end();
}

bool FilmCancellation::isCancelled() const {
    const std::lock_guard guard(mutex_);
    return isCancelled_;
}

FilmProgram::FilmProgram(FilmCancellation& cancellation, const std::vector<std::string>& arguments)
    : cancellation_(cancellation), process_(startProgram(arguments)) {
    if (!process_)
        return;
    const std::lock_guard guard(cancellation_.mutex_);
    cancellation_.running_.push_back(process_.get());
    // A cancel() that came before the process was in the list couldn't end it, so the flag is
    // checked under the same lock.
    if (cancellation_.isCancelled_)
        process_->end();
}

FilmProgram::~FilmProgram() {
    const std::lock_guard guard(cancellation_.mutex_);
    // The process itself is destroyed after this body. If none was started, the pointer is null,
    // which is never in the list.
    std::erase(cancellation_.running_, process_.get());
}
