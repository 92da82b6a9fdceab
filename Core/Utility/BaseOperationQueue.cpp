#include "Core/Utility/BaseOperationQueue.h"

#include "Core/Utility/DebugManager.h"
#include "Core/Utility/ExceptionGuard.h"
#include "Core/Utility/WeakRefObject.h"

void BaseOperation::run() {
    BaseAutoreleasePool pool;
    if (!isCancelled_ && !runGuarded("BaseOperation::run", [&] {
            if (function_)
                (*function_)();
            else
                main();
        }))
        DebugManager::log(LogLevel::Error, "BaseOperation failed with an exception");
    isFinished_ = true;
}

void BaseOperation::cancel(const PN<BaseOperation>& operation) {
    if (operation)
        operation->isCancelled_ = true;
}

void BaseOperation::main() {
    DebugManager::log(LogLevel::Warning, "BaseOperation::run() : abstract implementation, will do nothing");
}

BaseOperationQueue::BaseOperationQueue(const NN<BaseString>& name, const PN<BaseObject>& owner, Start start)
    : BaseThread(static_cast<BaseObject&>(*this),
                 start == Start::AtOncePausedInBackground ? ThreadFlags::PausesInBackground : 0),
      queueOwner_((owner ? *owner : static_cast<BaseObject&>(*this)).getWeakReference()), name_(name) {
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

NN<BaseString> BaseOperationQueue::threadName() const { return BaseString::stringWithFormat("BOQ:%s", name_); }

LiteralString BaseOperationQueue::getClass() const { return "BaseOperationQueue"; }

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
        const PN<BaseOperation> operation = uncheckedCast<BaseOperation>(BaseArray::objectAtIndex(operations_, 0));
        if (!operation)
            continue;
        operation->run();
        notifyWithLock([&] {
            operations_->removeObjectsPassingTest(
                [&](const NN<BaseObject>& item) { return item.get() == operation.get(); });
        });
    }
}
