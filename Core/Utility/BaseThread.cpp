#include "Core/Utility/BaseThread.h"

#include "Core/Utility/BaseException.h"
#include "Core/Utility/BaseThreadManager.h"
#include "Core/Utility/DebugManager.h"
#include "Core/Utility/ExceptionGuard.h"
#include "Core/Utility/FoundationHooks.h"
#include "Core/Utility/LockedPointer.h"
#include "Platform/ThreadName.h"

#include <cassert>
#include <chrono>
#include <cmath>
#include <condition_variable>

struct BaseThread::Shared {
    const Owned<BaseArray> pendingFunctions = makeObject<BaseArray>();

    std::mutex mutex; // guards everything below
    std::condition_variable condition;
    ThreadState state = ThreadState::Idle;
    bool keepsRunning = true; // until it is asked to stop
    bool isRestartRequested = false;
    bool isPausedInBackground = false;

    bool hasPendingFunctions() const { return BaseArray::count(pendingFunctions) != 0; }
};

namespace {
constinit thread_local BaseThread* currentThread = nullptr; // null on a thread that the engine did not start
std::atomic<std::thread::id> mainThread;

// Stands for every thread that the engine did not start.
class DummyThread final : public BaseObject, public BaseThread {
public:
    DummyThread() : BaseThread(static_cast<BaseObject&>(*this)) {}
    void requestStop() override {} // it would end the waits of all these threads
    LiteralString getClass() const override { return "DummyThread"; }

protected:
    void run() override {}
};

class RenderingThread final : public BaseObject, public BaseThread {
public:
    RenderingThread() : BaseThread(static_cast<BaseObject&>(*this)) {}

protected:
    void run() override {}
};

constinit LazyStaticPointer<DummyThread> dummyThread([] { return makeObject<DummyThread>(); });
constinit LazyStaticPointer<RenderingThread> renderingThread([] { return makeObject<RenderingThread>(); });
} // namespace

BaseThread::BaseThread(BaseObject& owner, uint8_t flags)
    : owner_(owner), flags_(flags), shared_(std::make_shared<Shared>()) {
    BaseThreadManager::sharedInstance()->registerWorkList(shared_->pendingFunctions);
    if (flags & ThreadFlags::PausesInBackground && FoundationHooks::observeBackground)
        FoundationHooks::observeBackground(shared_->pendingFunctions,
                                           [shared = std::weak_ptr(shared_)](bool isPaused) {
                                               if (const auto thread = shared.lock()) {
                                                   const std::lock_guard lock(thread->mutex);
                                                   thread->isPausedInBackground = isPaused;
                                                   thread->condition.notify_all();
                                               }
                                           });
}

BaseThread::~BaseThread() {
    if (currentThread == this)
        currentThread = nullptr; // what still happens on this thread must not reach the object
    if (systemThread_.joinable()) {
        assert(state() == ThreadState::Finished); // and so touches nothing here any more
        BaseThreadManager::sharedInstance()->unregisterThread(*this);
        systemThread_.detach();
    }
}

NN<BaseString> BaseThread::threadName() const {
    return BaseString::stringWithFormat("%s (%p)", owner_.getClass(), static_cast<const void*>(&owner_));
}

ThreadState BaseThread::state() const {
    const std::lock_guard lock(shared_->mutex);
    return shared_->state;
}

void BaseThread::setState(ThreadState state) {
    const std::lock_guard lock(shared_->mutex);
    shared_->state = state;
    shared_->condition.notify_all();
}

// Starting

bool BaseThread::start() {
    const std::lock_guard startStop(startStopMutex_);
    if (systemThread_.joinable()) {
        DebugManager::log(LogLevel::Error, "thread '%p' is already running",
                          static_cast<const void*>(&owner_));
        return false;
    }
    launch();
    std::unique_lock lock(shared_->mutex);
    shared_->condition.wait(lock, [&] { return shared_->state != ThreadState::Starting; });
    return true;
}

void BaseThread::launch() {
    {
        const std::lock_guard lock(shared_->mutex);
        shared_->keepsRunning = true;
        shared_->state = ThreadState::Starting;
    }
    // Held from here on: nobody else may hold the owner any more when the thread gets to run.
    Owned<BaseObject> owner(flags_ & ThreadFlags::Unretained ? nullptr : &owner_);
    try {
        systemThread_ = std::thread([this, owner = std::move(owner)]() mutable {
            currentThread = this;
            threadEntryPoint();
            {
                BaseAutoreleasePool pool;
                owner = nullptr; // this may destroy the owner, and with it this BaseThread
            }
            currentThread = nullptr;
            BaseObject::flushObjectCounters();
        });
    } catch (...) {
        setState(ThreadState::Idle);
        throw;
    }
    BaseThreadManager::sharedInstance()->registerThread(*this);
}

void BaseThread::startOnDemand() {
    if (requestRestart())
        return;
    const std::lock_guard startStop(startStopMutex_);
    if (requestRestart())
        return; // somebody else has started it meanwhile
    if (systemThread_.joinable())
        systemThread_.join();
    launch();
}

// False when there is no body that could run once more.
bool BaseThread::requestRestart() {
    const std::lock_guard lock(shared_->mutex);
    if (shared_->state == ThreadState::Idle || shared_->state == ThreadState::Finished)
        return false;
    return shared_->isRestartRequested = true;
}

// On the thread

void BaseThread::threadEntryPoint() {
    BaseAutoreleasePool pool;
    const NN<BaseString> name = threadName();
    Platform::setThreadName(name->text());
    const NN<BaseString> label = BaseString::stringWithFormat("Thread %s", name);
    do {
        setState(ThreadState::Running);
        runBody(label);
    } while (!finishUnlessRestartRequested());
}

void BaseThread::runBody(const NN<BaseString>& label) {
    BaseAutoreleasePool pool;
    const bool isLogged = !(flags_ & ThreadFlags::OnDemand);
    if (isLogged)
        DebugManager::log(LogLevel::Verbose, "%S started", label);
    try {
        runGuarded(label, [this] { run(); });
    } catch (const ThreadCancelException&) {
        DebugManager::log(LogLevel::Debug, "%S ended with a thread cancellation exception", label);
    }
    if (isLogged)
        DebugManager::log(LogLevel::Verbose, "%S finished", label);
}

bool BaseThread::finishUnlessRestartRequested() {
    const std::lock_guard lock(shared_->mutex);
    if (std::exchange(shared_->isRestartRequested, false))
        return false;
    shared_->state = ThreadState::Finished;
    shared_->condition.notify_all();
    return true;
}

// Stopping

void BaseThread::requestStop() {
    const std::lock_guard lock(shared_->mutex);
    shared_->keepsRunning = false;
    shared_->condition.notify_all();
}

bool BaseThread::stop() {
    // Before the start-stop mutex is taken: another thread may hold it while it waits for this one to end.
    if (isCalledOnThisThread()) {
        if (state() != ThreadState::Finished)
            requestStop();
        return false;
    }
    const std::lock_guard startStop(startStopMutex_);
    if (!systemThread_.joinable()) {
        DebugManager::log(LogLevel::Debug, "thread '%p' is not running", static_cast<const void*>(&owner_));
        return false;
    }
    BaseThreadManager::sharedInstance()->unregisterThread(*this);
    {
        const std::lock_guard lock(shared_->mutex);
        shared_->isRestartRequested = false;
        if (shared_->state != ThreadState::Finished)
            shared_->state = ThreadState::Stopping;
    }
    requestStop();
    systemThread_.join();
    setState(ThreadState::Idle);
    return true;
}

void BaseThread::throwIfCancelled() const {
    if (!shared_->keepsRunning && shared_->state != ThreadState::Finished)
        throw ThreadCancelException();
}

void BaseThread::checkCancellation() {
    if (!currentThread)
        return;
    const std::lock_guard lock(currentThread->shared_->mutex);
    currentThread->throwIfCancelled();
}

// Posted functions

void BaseThread::performOnThread(BaseThread* thread, FunctionArgument<void()> function) {
    if (!thread || !function)
        return;
    if (thread->isCalledOnThisThread())
        return (*function)();
    thread->notifyWithLock([&] { thread->shared_->pendingFunctions->addObjectByMove(std::move(function)); });
    if (thread->flags_ & ThreadFlags::OnDemand)
        thread->startOnDemand();
}

void BaseThread::run() {
    runPendingFunctions();
}

void BaseThread::runPendingFunctions() {
    BaseAutoreleasePool pool;
    if (flags_ & ThreadFlags::PausesInBackground) {
        std::unique_lock lock(shared_->mutex);
        shared_->condition.wait(lock,
                                [&] { return !shared_->keepsRunning || !shared_->isPausedInBackground; });
        throwIfCancelled();
    }
    shared_->pendingFunctions->removeAllObjectsCallingBlock([](const NN<BaseObject>& function) {
        runGuarded("A function posted to a thread",
                   [&] { static_cast<BaseFunction<void()>&> (*function)(); });
    });
    BaseObject::flushObjectCounters();
}

bool BaseThread::runLoopStep() {
    runPendingFunctions();
    const std::lock_guard lock(shared_->mutex);
    return shared_->keepsRunning && (flags_ & ThreadFlags::Unretained || owner_.hasOtherOwners());
}

// Waiting

namespace {
constexpr double longestWait = 1e9; // s, about 31 years; keeps the deadline within the clock's range
}

void BaseThread::waitUntil(FunctionRef<bool()> predicate) {
    waitUntilWithTimeout(predicate, longestWait);
}

bool BaseThread::waitUntilWithTimeout(FunctionRef<bool()> predicate, double seconds) {
    const double limited = seconds < longestWait ? std::max(seconds, 0.0) : longestWait; // NaN waits longest
    const auto deadline = std::chrono::steady_clock::now() +
                          std::chrono::microseconds(static_cast<int64_t>(std::floor(limited * 1e6 + 0.5)));
    if (!isCalledOnThisThread()) {
        std::unique_lock lock(shared_->mutex);
        return shared_->condition.wait_until(lock, deadline, [&] { return predicate(); });
    }
    for (;;) {
        runPendingFunctions();
        std::unique_lock lock(shared_->mutex);
        bool isOver = false; // the time, or the thread
        while (!isOver && !shared_->hasPendingFunctions() && !predicate()) {
            throwIfCancelled();
            isOver = !shared_->keepsRunning ||
                     shared_->condition.wait_until(lock, deadline) == std::cv_status::timeout;
        }
        throwIfCancelled();
        if (!shared_->hasPendingFunctions())
            return predicate();
        if (isOver) {
            lock.unlock();
            runPendingFunctions();
            return true;
        }
    }
}

void BaseThread::notifyWithLock(FunctionRef<void()> function) {
    const std::lock_guard lock(shared_->mutex);
    function();
    shared_->condition.notify_all();
}

void BaseThread::sleep(double seconds) {
    getCurrentThread().waitUntilWithTimeout([] { return false; }, seconds);
}

// Which thread

bool BaseThread::isCalledOnThisThread() const {
    return &getCurrentThread() == this;
}

BaseThread& BaseThread::getCurrentThread() {
    return currentThread ? *currentThread : *dummyThread.get();
}

BaseThread& BaseThread::getRenderingThread() {
    return *renderingThread.get();
}

void BaseThread::recordMainThread() {
    mainThread = std::this_thread::get_id();
}

bool BaseThread::isMainThread() {
    return mainThread.load() == std::this_thread::get_id();
}

// BaseAsyncLambda

BaseAsyncLambda::BaseAsyncLambda(Owned<BaseFunction<void()>> function, uint8_t flags)
    : BaseThread(static_cast<BaseObject&>(*this), flags), function_(std::move(function)) {}

BaseAsyncLambda::~BaseAsyncLambda() {
    stop();
}

NN<BaseAsyncLambda> BaseAsyncLambda::launch(FunctionArgument<void()> function, uint8_t flags) {
    NN<BaseAsyncLambda> thread = makeObject<BaseAsyncLambda>(std::move(function), flags);
    thread->start();
    return thread;
}

LiteralString BaseAsyncLambda::getClass() const {
    return "BaseAsyncLambda";
}

void BaseAsyncLambda::run() {
    (*function_)();
}
