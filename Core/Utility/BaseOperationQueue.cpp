#include "Core/Utility/BaseOperationQueue.h"

#include "Core/Utility/BaseThreadManager.h"
#include "Core/Utility/DebugManager.h"
#include "Core/Utility/ExceptionGuard.h"
#include "Core/Utility/WeakRefObject.h"

// Operations

void BaseOperation::run() {
    struct FinishAtEnd { // however that comes, also by the cancellation of the thread
        std::atomic<bool>& isFinished;
        ~FinishAtEnd() { isFinished = true; }
    } finishAtEnd{isFinished_};
    BaseAutoreleasePool pool;
    if (!isCancelled_ && !runGuarded("BaseOperation::run", [&] {
            if (function_)
                (*function_)();
            else
                main();
        }))
        DebugManager::log(LogLevel::Error, "BaseOperation failed with an exception");
}

void BaseOperation::cancel(const PN<BaseOperation>& operation) {
    if (operation)
        operation->isCancelled_ = true;
}

void BaseOperation::main() {
    DebugManager::log(LogLevel::Warning, "BaseOperation::run() : abstract implementation, will do nothing");
}

// The queue

BaseOperationQueue::BaseOperationQueue(const NN<BaseString>& name, const PN<BaseObject>& owner, Start start)
    : BaseThread(static_cast<BaseObject&>(*this),
                 start == Start::AtOncePausedInBackground ? ThreadFlags::PausesInBackground : 0),
      queueOwner_((owner ? *owner : static_cast<BaseObject&>(*this)).getWeakReference()), name_(name) {
    BaseThreadManager::sharedInstance()->registerWorkList(operations_);
    if (start != Start::Later)
        BaseThread::start();
}

BaseOperationQueue::~BaseOperationQueue() {
    for (const auto& operation : BaseArray::items<BaseOperation>(operations_))
        BaseOperation::cancel(operation);
    stop();
}

void BaseOperationQueue::addLambda(FunctionArgument<void()> function, Position position,
                                   const PN<BaseObject>& context) {
    addOperation(makeObject<BaseOperation>(std::move(function), context), position);
}

void BaseOperationQueue::addOperation(const NN<BaseOperation>& operation, Position position) {
    notifyWithLock([&] {
        if (position == Position::Front)
            operations_->insertObjectAtIndex(operation, 0);
        else
            operations_->addObject(operation);
    });
}

NN<BaseString> BaseOperationQueue::threadName() const {
    return BaseString::stringWithFormat("BOQ:%s", name_);
}

LiteralString BaseOperationQueue::getClass() const {
    return "BaseOperationQueue";
}

void BaseOperationQueue::run() {
    // Nothing wakes an idle queue when its owner goes, so it looks now and then.
    constexpr double secondsBetweenLooks = 0.5;
    const auto isOwnerAlive = [&] {
        BaseAutoreleasePool pool; // of its own, so that a waiting queue does not keep its owner alive
        return static_cast<bool>(WeakRefObject::get(queueOwner_));
    };
    while (runLoopStep() && isOwnerAlive()) {
        if (!waitUntilWithTimeout([&] { return BaseArray::count(operations_) != 0; }, secondsBetweenLooks))
            continue;
        BaseAutoreleasePool pool;
        if (const auto operation = uncheckedCast<BaseOperation>(operations_->removeObjectAtIndex(0)))
            operation->run();
        notifyWithLock([] {}); // for those who wait for the operation's end
    }
}
