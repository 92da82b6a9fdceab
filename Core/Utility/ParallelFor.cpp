#include "Core/Utility/ParallelFor.h"

#include "Core/Utility/BaseDate.h"
#include "Core/Utility/BaseException.h"
#include "Core/Utility/DebugManager.h"
#include "Core/Utility/ExceptionGuard.h"
#include "Core/Utility/LockedPointer.h"

#include <algorithm>
#include <cmath>

// Requests

namespace {
// Calls the progress function when it is time for that. Of several threads one calls it.
void reportProgress(const ParallelFor::Progress* progress, std::atomic<double>& lastTime, uint32_t count) {
    if (!progress)
        return;
    BaseAutoreleasePool pool;
    double last = lastTime;
    const double now = BaseDate::getTimestamp();
    if (now - last > progress->intervalSeconds && lastTime.compare_exchange_strong(last, now))
        runGuarded("The progress of a parallel loop", [&] { (*progress->function)(count); });
}
} // namespace

// A loop that is running. Workers take its indices without a lock.
class ParallelFor::Request {
public:
    // A block count of 0 hands out the indices one by one.
    Request(uint32_t count, Function function, const Progress* progress, uint32_t blockCount)
        : count_(count), function_(function), progress_(progress), blocks_(blockCount) {
        if (blockCount)
            for (uint32_t worker = 0; const Block& block : blocksFor(count, blockCount))
                blocks_[worker++].rest = block;
    }

    // Runs indices until none is left for this worker, and answers how many succeeded. Calls `onLastTaken` as
    // soon as the last index of the loop is taken.
    uint32_t runIndices(uint32_t worker, FunctionRef<void()> onLastTaken);
    // No further index is taken.
    void abandon() { isAbandoned_ = true; }

    // Guarded by the pool's mutex.
    uint64_t number = 0;
    uint32_t workersInside = 0;
    uint32_t successes = 0;

private:
    // What is left of a worker's block: the worker takes from its beginning, idle ones take from its end.
    struct alignas(64) WorkerBlock { // a cache line of its own
        std::atomic<Block> rest{Block{0, 0}};
    };

    bool takeFromBlocks(std::atomic<Block>& own, uint32_t& index);
    bool steal(std::atomic<Block>& own);

    const uint32_t count_;
    const Function function_;
    const Progress* const progress_;
    std::vector<WorkerBlock> blocks_;
    std::atomic<uint64_t> takenCount_{0}; // may pass the count
    std::atomic<double> lastProgress_{0};
    std::atomic<bool> isAbandoned_{false};
};

uint32_t ParallelFor::Request::runIndices(uint32_t worker, FunctionRef<void()> onLastTaken) {
    uint32_t successCount = 0;
    while (!isAbandoned_) {
        uint32_t index = 0;
        if (!blocks_.empty() && !takeFromBlocks(blocks_[worker].rest, index))
            break;
        const uint64_t takenBefore = takenCount_++;
        if (takenBefore >= count_)
            break;
        if (blocks_.empty())
            index = static_cast<uint32_t>(takenBefore);
        if (takenBefore + 1 == count_)
            onLastTaken();
        try {
            reportProgress(progress_, lastProgress_, static_cast<uint32_t>(takenBefore));
            successCount += runLambdaWithCatch(function_, index);
        } catch (const ThreadCancelException&) {
            // The index counts as failed, and the loop goes on without it.
        }
    }
    return successCount;
}

bool ParallelFor::Request::takeFromBlocks(std::atomic<Block>& own, uint32_t& index) {
    do {
        Block rest = own;
        while (rest.length())
            if (own.compare_exchange_weak(rest, {rest.begin + 1, rest.end})) {
                index = rest.begin;
                return true;
            }
    } while (steal(own));
    return false;
}

// Takes the last part of the largest block, as much as an equal share of it for every worker. False when
// there is too little to share: its owner does the rest.
bool ParallelFor::Request::steal(std::atomic<Block>& own) {
    for (;;) {
        WorkerBlock* largest = nullptr;
        Block rest{0, 0};
        for (WorkerBlock& block : blocks_)
            if (const Block other = block.rest; other.length() > rest.length()) {
                largest = &block;
                rest = other;
            }
        const uint32_t share = rest.length() / static_cast<uint32_t>(blocks_.size());
        if (!share)
            return false;
        if (largest->rest.compare_exchange_strong(rest, {rest.begin, rest.end - share})) {
            own = Block{rest.end - share, rest.end};
            return true;
        }
    }
}

std::vector<ParallelFor::Block> ParallelFor::blocksFor(uint32_t count, uint32_t workerCount) {
    std::vector<Block> blocks;
    const double share = static_cast<double>(count) / workerCount;
    uint32_t begin = 0;
    for (uint32_t worker = 1; worker <= workerCount; ++worker) {
        const auto end = static_cast<uint32_t>(std::floor(worker * share + 0.5));
        blocks.push_back({begin, end});
        begin = end;
    }
    return blocks;
}

bool ParallelFor::runLambdaWithCatch(Function function, unsigned index) {
    try {
        BaseAutoreleasePool pool;
        BaseThread::checkCancellation();
        function(index);
        return true;
    } catch (const ThreadCancelException&) {
        throw;
    } catch (const BaseException& exception) {
        BaseAutoreleasePool pool;
        exception.log();
        DebugManager::log(LogLevel::Error, "Base exception in ParallelFor at %d", index);
    } catch (const std::exception& exception) {
        DebugManager::log(LogLevel::Error, "Standard exception %s in ParallelFor at %d", exception.what(),
                          index);
    } catch (...) {
        DebugManager::log(LogLevel::Error, "Exception caught from ParallelFor at %d", index);
    }
    return false;
}

// The pool

class ParallelFor::Worker final : public BaseObject, public BaseThread {
public:
    Worker(ParallelFor& pool, uint32_t index)
        : BaseThread(static_cast<BaseObject&>(*this)), pool_(pool), index_(index) {}

    // BaseThread
    void requestStop() override {
        BaseThread::requestStop();
        const std::lock_guard lock(pool_.mutex_);
        pool_.workCame_.notify_all();
    }

    // BaseObject
    LiteralString getClass() const override { return "ParallelFor.Worker"; }

protected:
    // BaseThread
    void run() override {
        for (uint64_t lastNumber = 0; runLoopStep();)
            lastNumber = pool_.serveRequestAfter(lastNumber, index_);
    }

private:
    ParallelFor& pool_;
    const uint32_t index_;
};

namespace {
constinit LazyStaticPointer<ParallelFor> sharedPool([] {
    return makeObject<ParallelFor>(std::max(1u, std::thread::hardware_concurrency()));
});
} // namespace

NN<ParallelFor> ParallelFor::sharedInstance() {
    return sharedPool.get();
}

ParallelFor::ParallelFor(uint32_t workerCount) {
    for (uint32_t i = 0; i < workerCount; ++i)
        workers_.push_back(makeObject<Worker>(*this, i));
    for (const Owned<Worker>& worker : workers_)
        worker->start();
}

ParallelFor::~ParallelFor() {
    for (const Owned<Worker>& worker : workers_)
        worker->stop();
}

// Waits until a request other than the last one is first, helps with it, and answers its number.
uint64_t ParallelFor::serveRequestAfter(uint64_t lastNumber, uint32_t worker) {
    std::unique_lock lock(mutex_);
    while (requests_.empty() || requests_.front()->number == lastNumber) {
        BaseThread::checkCancellation();
        workCame_.wait(lock);
    }
    Request& request = *requests_.front();
    const uint64_t number = request.number;
    ++request.workersInside;
    lock.unlock();
    const uint32_t successes = request.runIndices(worker, [&] { retire(request); });
    lock.lock();
    request.successes += successes;
    if (--request.workersInside == 0)
        requestEnded_.notify_all(); // the caller may end the request from here on
    return number;
}

// The next request comes to the front.
void ParallelFor::retire(const Request& request) {
    const std::lock_guard lock(mutex_);
    std::erase(requests_, &request);
    workCame_.notify_all();
}

ParallelFor::Result ParallelFor::run(uint32_t count, Function function, const Progress* progress,
                                     Partition partition) {
    return sharedInstance()->runRequest(count, function, progress, partition);
}

ParallelFor::Result ParallelFor::runBeside(FunctionRef<void()> meanwhile, uint32_t count, Function function) {
    return sharedInstance()->runRequest(count, function, nullptr, Partition::No, &meanwhile);
}

ParallelFor::Result ParallelFor::runRequest(uint32_t count, Function function, const Progress* progress,
                                            Partition partition, const FunctionRef<void()>* meanwhile) {
    const double start = BaseDate::getTimestamp();
    uint32_t successes = 0;
    const bool isInsideLoop = dynamic_cast<const Worker*>(&BaseThread::getCurrentThread());
    if (workers_.empty() || count < 2 || isInsideLoop) {
        std::atomic<double> lastProgress = 0;
        for (uint32_t i = 0; i < count; ++i) {
            successes += runLambdaWithCatch(function, i);
            reportProgress(progress, lastProgress, i);
        }
        if (meanwhile)
            (*meanwhile)();
    } else {
        const auto workerCount = static_cast<uint32_t>(workers_.size());
        Request request(count, function, progress, partition == Partition::Yes ? workerCount : 0);
        successes = runOnWorkers(request, meanwhile);
    }
    if (progress)
        (*progress->function)(count);
    return {BaseDate::getTimestamp() - start, count - successes};
}

// Answers how many indices succeeded.
uint32_t ParallelFor::runOnWorkers(Request& request, const FunctionRef<void()>* meanwhile) {
    std::unique_lock lock(mutex_);
    request.number = ++lastNumber_;
    requests_.push_back(&request);
    workCame_.notify_all();
    const auto isInList = [&] { return std::ranges::find(requests_, &request) != requests_.end(); };
    const auto hasEnded = [&] { return !isInList() && request.workersInside == 0; };
    try {
        if (meanwhile) {
            lock.unlock();
            (*meanwhile)();
            lock.lock();
        }
        // The stop of the calling thread doesn't signal this condition, so the wait looks now and then.
        constexpr std::chrono::milliseconds timeBetweenLooks(100);
        do
            BaseThread::checkCancellation();
        while (!requestEnded_.wait_for(lock, timeBetweenLooks, hasEnded));
    } catch (...) {
        // The indices that are running use the caller's frame: they must end first.
        if (!lock)
            lock.lock();
        request.abandon();
        std::erase(requests_, &request);
        workCame_.notify_all();
        requestEnded_.wait(lock, hasEnded);
        throw;
    }
    return request.successes;
}
