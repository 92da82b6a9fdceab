#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <thread>
#include <vector>

namespace Platform {

// Another program that this process starts, feeds and reads. It inherits no file of this process but its own
// three streams. A program that ends never ends this process. One thread may write while another reads, and
// any may call `end`.
class ChildProcess {
public:
    // Starts the program at a path. Null when that fails, and lastErrorText says why.
    // `receiveMessage` gets each line of the program's standard error output, on a thread of its own; it must
    // not throw.
    static std::unique_ptr<ChildProcess> start(const std::string& path,
                                               const std::vector<std::string>& arguments,
                                               std::function<void(const std::string& line)> receiveMessage);
    ~ChildProcess(); // ends the program
    ChildProcess(const ChildProcess&) = delete;
    ChildProcess& operator=(const ChildProcess&) = delete;

    // To its standard input, whole. False when the program takes no more, for example because it has ended.
    bool write(const void* bytes, size_t count);
    void closeInput(); // what was written is all

    // From its standard output. Returns fewer bytes than `count` only at the end of the output.
    size_t read(void* bytes, size_t count);

    // Ends the program at once: calls that wait in `write`, `read` or `wait` return.
    void end();

    // Closes both streams and waits for the program's end and its last message. Returns the exit code;
    // nothing when a signal ended it, or when the host collects the codes of all children itself or ignores
    // them. So a program's success has to show in its output.
    std::optional<int> wait();

private:
    ChildProcess(int process, int input, int output) : process_(process), input_(input), output_(output) {}

    const int process_; // stays with this program when its number is given to another; -1 when it has gone
    int input_, output_;
    std::thread messages_;
};

} // namespace Platform
