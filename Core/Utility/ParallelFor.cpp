#include "Core/Utility/ParallelFor.h"

#include "Core/Utility/BaseDate.h"
#include "Core/Utility/BaseException.h"
#include "Core/Utility/DebugManager.h"
#include "Core/Utility/LockedPointer.h"

#include <algorithm>
#include <cmath>
#include <thread>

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
        // The lock is held from the end of one index to the hand-out of the next: one acquisition an index.
        std::unique_lock lock(pool_.mutex_);
        while (runLoopStep()) {
            if (pool_.requests_.empty())
                pool_.workCame_.wait(lock);
            else
                pool_.runStep(lock, index_);
        }
    }

private:
    ParallelFor& pool_;
    const uint32_t index_;
};

namespace {
constinit LazyStaticPointer<ParallelFor>
    sharedPool([] { return makeObject<ParallelFor>(std::max(1u, std::thread::hardware_concurrency())); });

// Whether it is time for another progress call; notes it when it is.
bool isProgressDue(const ParallelFor::Progress* progress, double& lastProgress) {
    if (!progress)
        return false;
    const double now = BaseDate::getTimestamp();
    if (!(now - lastProgress > progress->intervalSeconds))
        return false;
    lastProgress = now;
    return true;
}
} // namespace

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

ParallelFor::Result ParallelFor::run(uint32_t count, Function function, const Progress* progress,
                                     Partition partition) {
    return sharedPool.get()->runRequest(count, function, progress, partition);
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

ParallelFor::Result ParallelFor::runRequest(uint32_t count, Function function, const Progress* progress,
                                            Partition partition) {
    const double start = BaseDate::getTimestamp();
    uint32_t successes = 0;
    if (workers_.empty() || count < 2) {
        double lastProgress = 0;
        for (uint32_t i = 0; i < count; ++i) {
            successes += runLambdaWithCatch(function, i);
            if (isProgressDue(progress, lastProgress))
                progress->function(i);
        }
    } else {
        Request request{count, function, progress, {}};
        if (partition == Partition::Yes)
            request.blocks = blocksFor(count, static_cast<uint32_t>(workers_.size()));
        std::unique_lock lock(mutex_);
        requests_.push_back(&request);
        workCame_.notify_all();
        try {
            // The stop of an engine's thread does not signal this condition, so its wait looks now and then.
            constexpr std::chrono::milliseconds timeBetweenLooks(100);
            do
                BaseThread::checkCancellation();
            while (!requestEnded_.wait_for(lock, timeBetweenLooks, [&] { return request.done == count; }));
        } catch (...) {
            // Nothing more is handed out, and what runs uses this frame: it must end first.
            requests_.remove(&request);
            workCame_.notify_all();
            requestEnded_.wait(lock, [&] { return request.done == request.next; });
            throw;
        }
        successes = request.successes;
    }
    if (progress)
        progress->function(count);
    return {BaseDate::getTimestamp() - start, count - successes};
}

// One step of a worker: takes an index of the first request and runs it.
void ParallelFor::runStep(std::unique_lock<std::mutex>& lock, uint32_t worker) {
    Request& request = *requests_.front();
    uint32_t index;
    if (!takeIndex(request, worker, index)) {
        // The rest is too little to share; the next request comes when its owner has taken it.
        workCame_.wait(lock);
        return;
    }
    const uint32_t handedOutBefore = request.next++;
    if (request.next == request.count) {
        requests_.pop_front();
        workCame_.notify_all();
    }
    const bool isProgressReported = isProgressDue(request.progress, request.lastProgress);
    lock.unlock();
    if (isProgressReported)
        request.progress->function(handedOutBefore);

    bool isSuccess = false;
    try {
        isSuccess = runLambdaWithCatch(request.function, index);
    } catch (const ThreadCancelException&) {
        // The worker is being stopped: the index counts as failed, and the next step ends the worker.
    }
    lock.lock();
    request.successes += isSuccess;
    if (++request.done == request.next) // done, or given up by its caller
        requestEnded_.notify_all();
}

bool ParallelFor::takeIndex(Request& request, uint32_t worker, uint32_t& index) {
    if (request.blocks.empty()) {
        index = request.next;
        return true;
    }
    Block& own = request.blocks[worker];
    if (!own.length()) {
        // Takes the last part of the largest block, as much as an equal share of it.
        Block& largest = *std::max_element(request.blocks.begin(), request.blocks.end(),
                                           [](const Block& a, const Block& b) { return a.length() < b.length(); });
        const auto share = static_cast<uint32_t>(largest.length() / request.blocks.size());
        if (!share)
            return false;
        own = {largest.end - share, largest.end};
        largest.end -= share;
    }
    index = own.begin++;
    return true;
}

bool ParallelFor::runLambdaWithCatch(Function function, unsigned index) {
    try {
        BaseAutoreleasePool pool;
        BaseThread::checkCancellation();
        function(index);
        return true;
    } catch (const ThreadCancelException&) {
        throw;
    } catch (const std::exception& exception) {
        DebugManager::log(LogLevel::Error, "Standard exception %s in ParallelFor at %d", exception.what(), index);
    } catch (const BaseException& exception) {
        exception.log();
        DebugManager::log(LogLevel::Error, "Base exception in ParallelFor at %d", index);
    } catch (...) {
        DebugManager::log(LogLevel::Error, "Exception caught from ParallelFor at %d", index);
    }
    return false;
}
