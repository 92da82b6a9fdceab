#pragma once

#include "Core/Utility/BaseThread.h"

#include <condition_variable>
#include <list>
#include <vector>

// Runs a function for the indices 0 to n-1 on a pool of threads and returns when every index has run. The function runs
// for several indices at once, in no fixed order, and must not start another loop on the same pool: it could wait for
// the very thread it runs on. Loops of several callers are served one after another.
class ParallelFor final : public BaseObject {
public:
    using Function = FunctionRef<void(unsigned index)>;
    enum class Partition {
        No,  // indices are handed out one by one
        Yes, // each thread gets a block of neighbours; idle threads steal from the largest block
    };
    struct Result {
        double elapsedSeconds;
        uint32_t failures; // indices whose function threw; what it threw is logged
    };
    // What to call now and then with the number of indices handed out, and at the end with the count.
    struct Progress {
        Function function;
        double intervalSeconds = 0; // the least time between two calls
    };

    // On the shared pool, with a thread for each that the hardware has.
    static Result run(uint32_t count, Function function, const Progress* progress = nullptr,
                      Partition partition = Partition::No);

    explicit ParallelFor(uint32_t workerCount);
    ~ParallelFor() override;

    Result runRequest(uint32_t count, Function function, const Progress* progress, Partition partition);

    // One index: true when the function ended without an exception. Throws only ThreadCancelException.
    static bool runLambdaWithCatch(Function function, unsigned index);

    // A contiguous block of indices, [begin, end).
    struct Block {
        uint32_t begin;
        uint32_t end;
        uint32_t length() const { return end - begin; }
        bool operator==(const Block&) const = default;
    };
    static std::vector<Block> blocksFor(uint32_t count, uint32_t workerCount);

private:
    class Worker;
    struct Request {
        const uint32_t count;
        const Function function;
        const Progress* const progress;
        std::vector<Block> blocks; // what remains for each worker; empty unless partitioned

        uint32_t next = 0; // indices handed out so far
        uint32_t done = 0; // indices that have run
        uint32_t successes = 0;
        double lastProgress = 0; // seconds since 1970
    };

    bool takeIndex(Request& request, uint32_t worker, uint32_t& index);
    void runStep(std::unique_lock<std::mutex>& lock, uint32_t worker);

    std::mutex mutex_;                 // guards everything below, and the requests' counters
    std::condition_variable workCame_; // or the request in front has left, or a worker shall stop
    std::condition_variable requestEnded_;
    std::list<Request*> requests_; // only the first one is being handed out; each lives in its caller's frame
    std::vector<Owned<Worker>> workers_;
};
