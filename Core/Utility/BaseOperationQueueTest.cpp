#include "Core/Utility/BaseOperationQueue.h"

#include "Core/Utility/BaseException.h"
#include "Core/Utility/TestSupport.h"
#include "Core/Utility/WeakRefObject.h"

#include <gmock/gmock.h>

#include <stdexcept>

using Position = BaseOperationQueue::Position;
using Start = BaseOperationQueue::Start;
using testing::HasSubstr;

TEST(BaseOperationQueueThreads, runsOperationsInOrder) {
    BaseAutoreleasePool pool;
    const auto queue = makeObject<BaseOperationQueue>("Corrections"_S, nullptr, Start::Later);
    std::string order;
    std::atomic<bool> isDone = false;
    queue->addLambda([&] {
        order += BaseThread::getCurrentThread().threadName()->text();
        queue->addLambda([&] { order += " first"; }, Position::Front);
    });
    queue->addLambda([&] { order += " second"; });
    queue->addLambda([&] { isDone = true; });
    queue->start();
    EXPECT_TRUE(comesTrue([&] { return isDone.load(); }));
    EXPECT_EQ(order, "BOQ:Corrections first second");
    queue->stop();
}

TEST(BaseOperationQueueThreads, goesOnAfterEveryKindOfFault) {
    BaseAutoreleasePool pool;
    const LogCapture log;
    std::atomic<int> deaths = 0, runs = 0;
    const Owned<BaseOperation> operations[] = {
        makeObject<BaseOperation>([] { throw BaseException("no image"_S); }),
        makeObject<BaseOperation>([] { throw std::runtime_error("no memory"); }),
        makeObject<BaseOperation>(), // without any work
        makeObject<BaseOperation>([&] { ++runs; }),
        makeObject<BaseOperation>([&] { ++runs; }, makeObject<LifetimeProbe>(deaths)),
    };
    BaseOperation::cancel(operations[3]);
    BaseOperation::cancel(nullptr);
    const auto queue = makeObject<BaseOperationQueue>("Corrections"_S, nullptr, Start::AtOnce);
    for (const Owned<BaseOperation>& operation : operations)
        queue->addOperation(operation);
    queue->waitUntil([&] { return operations[4]->isFinished(); });
    queue->stop();
    for (const Owned<BaseOperation>& operation : operations)
        EXPECT_TRUE(operation->isFinished());
    EXPECT_EQ(runs, 1);
    EXPECT_EQ(deaths, 0);
    EXPECT_THAT(log.text(), HasSubstr("no image"));
    EXPECT_THAT(log.text(), HasSubstr("no memory"));
    EXPECT_THAT(log.text(), HasSubstr("Error: BaseOperation failed with an exception\n"));
    EXPECT_THAT(log.text(),
                HasSubstr("Warning: BaseOperation::run() : abstract implementation, will do nothing\n"));
}

// What a stop has interrupted is over; what waited behind it runs once the queue goes on.
TEST(BaseOperationQueueThreads, anInterruptedOperationIsNotRepeated) {
    BaseAutoreleasePool pool;
    const auto queue = makeObject<BaseOperationQueue>("Corrections"_S, nullptr, Start::AtOnce);
    std::atomic<int> beginnings = 0, runs = 0;
    queue->addLambda([&] {
        ++beginnings;
        BaseThread::sleep(1000);
    });
    queue->addLambda([&] { ++runs; });
    ASSERT_TRUE(comesTrue([&] { return beginnings == 1; }));
    EXPECT_TRUE(queue->stop());
    EXPECT_EQ(runs, 0);
    queue->start();
    EXPECT_TRUE(comesTrue([&] { return runs == 1; }));
    EXPECT_EQ(beginnings, 1);
    queue->stop();
}

TEST(BaseOperationQueueThreads, anIdleQueueEndsWithItsOwner) {
    std::atomic<int> ownerDeaths = 0, queueDeaths = 0;
    Owned<BaseOperationQueue> queue;
    {
        BaseAutoreleasePool pool;
        const auto owner = makeObject<LifetimeProbe>(ownerDeaths);
        queue = makeObject<BaseOperationQueue>("Owned"_S, owner, Start::AtOnce);
        // Nobody holds this one, but what it holds tells of its end: an operation that never gets its turn.
        const auto dropped = makeObject<BaseOperationQueue>("Dropped"_S, nullptr, Start::AtOnce);
        dropped->addLambda([probe = makeObject<LifetimeProbe>(queueDeaths)] {});
    }
    EXPECT_TRUE(comesTrue([&] { return ownerDeaths == 1 && queueDeaths == 1; }));
    EXPECT_TRUE(comesTrue([&] { return queue->state() == ThreadState::Finished; }));
}
