#pragma once

#include "Core/Utility/BaseArray.h"
#include "Core/Utility/BaseFunction.h"

#include <memory>
#include <mutex>
#include <thread>

// What a stopped thread's waits throw, so that its body unwinds. It has no base class: only a handler for it,
// or one for everything, catches it.
class ThreadCancelException {};

enum class ThreadState : uint8_t { Idle, Starting, Running, Stopping, Finished };

namespace ThreadFlags {
constexpr uint8_t Unretained = 1; // the thread does not keep its owner alive; the owner's destructor stops it
constexpr uint8_t OnDemand = 2;   // a posted function starts the thread, or makes its body run once more
constexpr uint8_t PausesInBackground = 4; // posted functions wait while the application is in the background
} // namespace ThreadFlags

// A thread of the engine: the second base of an object, its owner, whose `run` it executes. A running thread
// keeps its owner alive, and a thread whose owner nobody else holds ends by itself at its next step. Stopping
// is cooperative: every wait here, and checkCancellation between the steps of long work, throws
// ThreadCancelException once the thread has been asked to stop. Functions can be posted to a thread; it runs
// them in order, between steps and while it waits. What they throw is logged.
class BaseThread {
public:
    using ThreadCancelException = ::ThreadCancelException;

    // Starts the thread and returns once its body has begun. False for one that is still to be stopped.
    bool start();
    // Asks the thread to stop and waits for its end; true when it did. On the thread itself it only asks.
    bool stop();
    // Only asks. A subclass that waits on something of its own also wakes that.
    virtual void requestStop();
    virtual NN<BaseString> threadName() const;
    ThreadState state() const;

    // Runs the function on the thread, at once when the caller is that thread. A null thread runs nothing.
    static void performOnThread(BaseThread* thread, FunctionArgument<void()> function);

    // One step of a looping body: `while (runLoopStep()) { wait for work with waitUntil; do it }`.
    bool runLoopStep();
    void runPendingFunctions();

    // Waits until the predicate holds, which is tested whenever the thread is woken. On the thread itself
    // posted functions run meanwhile, and a stop request ends the wait. The predicate runs under the thread's
    // lock: it only looks.
    void waitUntil(FunctionRef<bool()> predicate);
    // The same for a limited time. True when the predicate held, or functions came in at the end and ran.
    bool waitUntilWithTimeout(FunctionRef<bool()> predicate, double seconds);
    // Runs the function under the thread's lock, then wakes everybody who waits on the thread.
    void notifyWithLock(FunctionRef<void()> function);

    // For the calling thread. One that the engine did not start is never cancelled.
    static void checkCancellation();
    static void sleep(double seconds);
    // Threads that the engine did not start share one object.
    static BaseThread& getCurrentThread();
    static BaseThread& getRenderingThread();

    // The host's thread that called hcStart.
    static void recordMainThread();
    static bool isMainThread();

    // The thread that an object is, or null.
    static BaseThread* asThread(const PN<BaseObject>& object) {
        return dynamic_cast<BaseThread*>(object.get());
    }

    BaseObject& owner() const { return owner_; }

protected:
    explicit BaseThread(BaseObject& owner, uint8_t flags = 0);
    BaseThread(const BaseThread&) = delete;
    BaseThread& operator=(const BaseThread&) = delete;
    virtual ~BaseThread();

    // The body. The base runs the posted functions once.
    virtual void run();

private:
    struct Shared;

    void launch(); // under the start-stop mutex
    void threadEntryPoint();
    void runBody(const NN<BaseString>& label);
    bool finishUnlessRestartRequested();
    bool isCalledOnThisThread() const;
    void startOnDemand();
    bool requestRestart();
    void setState(ThreadState state);
    void throwIfCancelled() const; // under the thread's lock

    BaseObject& owner_;
    const uint8_t flags_;
    const std::shared_ptr<Shared> shared_; // with the observer of the background

    std::recursive_mutex startStopMutex_; // serialises start and stop; guards the system's thread
    std::thread systemThread_;            // joinable from the start until somebody has awaited its end
};

// A thread that runs one function and ends. Nobody has to hold it.
class BaseAsyncLambda final : public BaseObject, public BaseThread {
public:
    static NN<BaseAsyncLambda> launch(FunctionArgument<void()> function, uint8_t flags = 0);

    BaseAsyncLambda(Owned<BaseFunction<void()>> function, uint8_t flags);
    ~BaseAsyncLambda() override;

    // BaseObject
    LiteralString getClass() const override;

protected:
    // BaseThread
    void run() override;

private:
    const Owned<BaseFunction<void()>> function_;
};
