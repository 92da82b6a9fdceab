#pragma once

#include "Core/Utility/BaseThread.h"

#include <condition_variable>
#include <vector>

// Runs a function for the indices 0 to n-1 on a pool of threads and returns when every index has run. The
// function runs for several indices at once, in no fixed order. Loops of several callers are served one after
// another. A loop that it starts itself runs on its own thread alone, since every other may be busy.
class ParallelFor final : public BaseObject {
public:
    using Function = FunctionRef<void(unsigned index)>;
    enum class Partition {
        No,  // indices are handed out one by one
        Yes, // each thread gets a block of neighbours; idle threads steal from the largest block
    };
    // Called now and then, on any thread, with the number of indices handed out; at the end with the count.
    struct Progress {
        FunctionArgument<void(unsigned count)> function;
        double intervalSeconds = 0; // the least time between two calls
    };
    struct [[nodiscard]] Result {
        double elapsedSeconds;
        uint32_t failures; // indices whose function threw; what it threw is logged
    };

    // On the shared pool, with a thread for each that the hardware has. When the calling thread is stopped,
    // the indices that are running end, the others are left out, and ThreadCancelException is thrown.
    static Result run(uint32_t count, Function function, const Progress* progress = nullptr,
                      Partition partition = Partition::No);

    // The same while the calling thread runs `meanwhile` instead of waiting; inside another loop one after
    // the other. When it throws, the indices that haven't begun are left out, and the exception goes on.
    static Result runBeside(FunctionRef<void()> meanwhile, uint32_t count, Function function);

    static NN<ParallelFor> sharedInstance();
    explicit ParallelFor(uint32_t workerCount);
    ~ParallelFor() override;

    Result runRequest(uint32_t count, Function function, const Progress* progress = nullptr,
                      Partition partition = Partition::No, const FunctionRef<void()>* meanwhile = nullptr);

    // One index: true when the function ended without an exception. Throws only ThreadCancelException.
    static bool runLambdaWithCatch(Function function, unsigned index);

    // A contiguous block of indices, [begin, end).
    struct Block {
        uint32_t begin;
        uint32_t end;
        uint32_t length() const { return end - begin; }
        bool operator==(const Block&) const = default;
    };
    // What each worker begins with in a partitioned loop.
    static std::vector<Block> blocksFor(uint32_t count, uint32_t workerCount);

private:
    class Worker;
    class Request;

    uint32_t runOnWorkers(Request& request, const FunctionRef<void()>* meanwhile);
    uint64_t serveRequestAfter(uint64_t lastNumber, uint32_t worker);
    void retire(const Request& request);

    std::vector<Owned<Worker>> workers_; // set by the constructor

    std::mutex mutex_;                 // guards everything below
    std::condition_variable workCame_; // or the first request has left, or a worker shall stop
    std::condition_variable requestEnded_;
    std::vector<Request*> requests_; // the first one is being handed out; each lives in its caller's frame
    uint64_t lastNumber_ = 0;        // of a request
};
