/*
 * Runs a program with a socket as its input and pipes for its output and messages, and refers to
 * it by a pidfd instead of its number. `start` makes the channels, spawns the program and leaves a
 * thread to pass on its messages; `write` and `read` then work on the host's ends directly. `wait`
 * closes these ends, so no other thread may still be in `write` or `read` by then, whereas `end`
 * touches only the constant pidfd. Failures in `start` leave their reason in errno.
 */
#include "Platform/ChildProcess.h"

#include <array>
#include <cerrno>
#include <csignal>
#include <cstdio>
#include <system_error>
#include <utility>

#include <fcntl.h>
#include <spawn.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

extern "C" { // which the header itself forgets in glibc 2.36
#include <sys/pidfd.h>
}

namespace Platform {

namespace {

// An open file, closed with its owner.
class File {
public:
    // A host may have closed its standard streams. Their numbers must stay free for those of the program.
    explicit File(int file) : file_(file) {
        // `spawn` fills the streams 0, 1 and 2 in turn. A source with such a number could be
        // overwritten before its own turn, so it moves to 3 or above.
        if (file >= 0 && file <= STDERR_FILENO) {
            file_ = fcntl(file, F_DUPFD_CLOEXEC, STDERR_FILENO + 1);
            close(file);
        }
    }
    File(const File&) = delete;
    File& operator=(const File&) = delete;
    ~File() {
        // Runs while `start` returns null, and the caller still wants the errno of the failure.
        const int error = errno;
        if (file_ >= 0)
            close(file_);
        errno = error;
    }
    int get() const { return file_; }
    int release() { return std::exchange(file_, -1); }

private:
    int file_;
};

// Starts the program and returns a file that refers to it: -1 when it has ended and nothing is left of it.
// Returns nothing when that fails.
std::optional<int> spawn(const std::string& path, const std::vector<std::string>& arguments,
                         const std::array<int, 3>& streams) {
    // The pointers are borrowed from `path` and `arguments`, which outlive the call. The path is
    // also the program's argument 0, and a null ends the list.
    std::vector<char*> texts{const_cast<char*>(path.c_str())};
    for (const std::string& argument : arguments)
        texts.push_back(const_cast<char*>(argument.c_str()));
    texts.push_back(nullptr);

    posix_spawn_file_actions_t files;
    posix_spawn_file_actions_init(&files);
    for (int stream = 0; stream < 3; ++stream)
        posix_spawn_file_actions_adddup2(&files, streams[static_cast<size_t>(stream)], stream);
    // Has to follow the three copies, because their sources are among the files it closes.
    posix_spawn_file_actions_addclosefrom_np(&files, STDERR_FILENO + 1);

    // What the host does with signals is its own affair.
    posix_spawnattr_t attributes;
    posix_spawnattr_init(&attributes);
    posix_spawnattr_setflags(&attributes, POSIX_SPAWN_SETSIGDEF | POSIX_SPAWN_SETSIGMASK);
    sigset_t signals;
    // Ignored and blocked signals are passed on to a started program; without this it would ignore
    // SIGTERM, say, whenever the host does.
    sigfillset(&signals);
    posix_spawnattr_setsigdefault(&attributes, &signals);
    sigemptyset(&signals);
    posix_spawnattr_setsigmask(&attributes, &signals);

    pid_t number = 0;
    const int error = posix_spawn(&number, path.c_str(), &files, &attributes, texts.data(), environ);
    posix_spawnattr_destroy(&attributes);
    posix_spawn_file_actions_destroy(&files);
    // `posix_spawn` returns its error instead of setting errno.
    errno = error;
    if (error)
        return std::nullopt;
    // The number can't go to another process before the child is collected. Where the host ignores
    // SIGCHLD, the system collects it by itself, so ESRCH means that it has already ended: a
    // success, as its output still waits in the pipe.
    const int process = pidfd_open(number, 0);
    if (process < 0 && errno != ESRCH) {
        // Without a pidfd nobody could end the program later, so it is killed and collected by
        // number here.
        const int reason = errno;
        kill(number, SIGKILL);
        waitpid(number, nullptr, 0);
        errno = reason;
        return std::nullopt;
    }
    return process;
}

// The -1 makes a second call harmless, as when `wait` follows `closeInput`.
void closeOnce(int& file) {
    if (file >= 0)
        close(std::exchange(file, -1));
}

} // namespace

std::unique_ptr<ChildProcess> ChildProcess::start(const std::string& path,
                                                  const std::vector<std::string>& arguments,
                                                  std::function<void(const std::string&)> receiveMessage) {
    // Only a socket can be written to without a signal when nobody reads any more.
    int input[2], output[2], errors[2];
    // Close-on-exec, here and for the pipes, keeps these ends out of other programs the host
    // starts; a copy there would hide the end of the input.
    if (socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, input) != 0)
        return nullptr;
    File itsInput(input[0]), ownInput(input[1]);
    if (pipe2(output, O_CLOEXEC) != 0)
        return nullptr;
    File ownOutput(output[0]), itsOutput(output[1]);
    // Large outputs, such as pictures, then take fewer turns; a smaller pipe does as well.
    fcntl(ownOutput.get(), F_SETPIPE_SZ, 1 << 20);
    if (pipe2(errors, O_CLOEXEC) != 0)
        return nullptr;
    File ownErrors(errors[0]), itsErrors(errors[1]);

    // The program's ends close in the host when `start` returns. If the host kept them, `read`
    // would never see the end of the output.
    const std::optional<int> program =
        spawn(path, arguments, {itsInput.get(), itsOutput.get(), itsErrors.get()});
    if (!program)
        return nullptr;
    // From here on, each early return ends the program through the destructor.
    std::unique_ptr<ChildProcess> process(
        new ChildProcess(*program, ownInput.release(), ownOutput.release()));

    // A failed `fdopen` doesn't take the file over, so `ownErrors` lets go of it only after
    // success.
    std::FILE* const messages = fdopen(ownErrors.get(), "r");
    if (!messages)
        return nullptr;
    ownErrors.release();
    try {
        // The loop ends when nobody holds the writing end any more, which includes programs
        // started by this one. `wait` lasts as long.
        process->messages_ = std::thread([messages, receive = std::move(receiveMessage)] {
            char line[4096]; // a longer line arrives in pieces
            while (std::fgets(line, sizeof line, messages)) {
                std::string text = line;
                if (text.ends_with('\n'))
                    text.pop_back();
                receive(text);
            }
            std::fclose(messages);
        });
    } catch (const std::system_error& error) {
        // No thread has started, so the stream is still ours to close. The destructor may change
        // errno, which is therefore set last.
        std::fclose(messages);
        process.reset();
        errno = error.code().value();
    }
    return process;
}

ChildProcess::~ChildProcess() {
    // Killing comes first, or `wait` would last until the program ended by itself.
    end();
    wait();
    if (process_ >= 0)
        close(process_);
}

bool ChildProcess::write(const void* bytes, size_t count) {
    const char* next = static_cast<const char*>(bytes);
    while (count > 0) {
        // `send` may take only a part, and the loop goes on with the rest. The flag turns SIGPIPE
        // into a plain error.
        const ssize_t sent = send(input_, next, count, MSG_NOSIGNAL);
        if (sent < 0 && errno != EINTR)
            return false;
        if (sent > 0) {
            next += sent;
            count -= static_cast<size_t>(sent);
        }
    }
    return true;
}

void ChildProcess::closeInput() {
    closeOnce(input_);
}

size_t ChildProcess::read(void* bytes, size_t count) {
    size_t length = 0;
    while (length < count) {
        const ssize_t received = ::read(output_, static_cast<char*>(bytes) + length, count - length);
        // An interrupted call is repeated; any other error counts as the end of the output.
        if (received == 0 || (received < 0 && errno != EINTR))
            break;
        if (received > 0)
            length += static_cast<size_t>(received);
    }
    return length;
}

void ChildProcess::end() {
    pidfd_send_signal(process_, SIGKILL, nullptr, 0);
}

std::optional<int> ChildProcess::wait() {
    // Closed before the waiting, so that a program that still reads its input finds the end and
    // one that still writes output fails instead of blocking.
    closeOnce(input_);
    closeOnce(output_);
    // Joined before the exit code is fetched: when `wait` returns, the last message has been
    // received.
    if (messages_.joinable())
        messages_.join();
    siginfo_t ending{};
    int result = 0;
    // This collects the child, so a second `wait` finds none and returns nothing.
    while ((result = waitid(P_PIDFD, static_cast<id_t>(process_), &ending, WEXITED)) != 0 && errno == EINTR) {
    }
    return result == 0 && ending.si_code == CLD_EXITED ? std::optional(ending.si_status) : std::nullopt;
}

} // namespace Platform
