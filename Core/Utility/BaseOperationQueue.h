#pragma once

#include "Core/Utility/BaseThread.h"

class WeakRefObject;

// A unit of work in a queue: a function, or a subclass that overrides `main`.
class BaseOperation : public BaseObject {
public:
    // The context is kept alive with the operation.
    explicit BaseOperation(FunctionArgument<void()> function = nullptr,
                           const PN<BaseObject>& context = nullptr)
        : context_(context), function_(std::move(function)) {}

    // Does the work unless it was cancelled. Logs what that throws, except a thread's cancellation.
    void run();
    static void cancel(const PN<BaseOperation>& operation);

    bool isFinished() const { return isFinished_; } // ran, failed or was cancelled before its turn

protected:
    virtual void main();

private:
    const Owned<BaseObject> context_;
    const Owned<BaseFunction<void()>> function_;
    std::atomic<bool> isCancelled_{false};
    std::atomic<bool> isFinished_{false};
};

// Runs operations one after another on a thread of its own. The thread ends, within half a second, when the
// queue's owner is gone or nobody else holds the queue.
class BaseOperationQueue final : public BaseObject, public BaseThread {
public:
    enum class Start : uint32_t {
        Later = 0, // the owner calls `start`
        AtOnce = 1,
        AtOncePausedInBackground = 2,
    };
    BaseOperationQueue(const NN<BaseString>& name, const PN<BaseObject>& owner, Start start);
    ~BaseOperationQueue() override;

    enum class Position { Back, Front };
    void addLambda(FunctionArgument<void()> function, Position position = Position::Back,
                   const PN<BaseObject>& context = nullptr);
    void addOperation(const NN<BaseOperation>& operation, Position position = Position::Back);

    // BaseThread
    NN<BaseString> threadName() const override;

    // BaseObject
    LiteralString getClass() const override;

protected:
    // BaseThread
    void run() override;

private:
    const Owned<WeakRefObject> queueOwner_;
    const Owned<BaseArray> operations_ = makeObject<BaseArray>(); // those that wait for their turn
    const Owned<BaseString> name_;
};
