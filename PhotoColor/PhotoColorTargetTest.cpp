/*
 * Checks that calls of "correct_async" from several threads at once end up on a single queue. Four
 * threads wait for each other and then call together, and a listener records on which thread each
 * notification is sent. The test passes when all corrections succeed and only one thread was seen.
 */
#include "PhotoColor/PhotoColorTarget.h"

#include "Core/IO/FileTest.h"
#include "Core/Notifications/NotificationCenter.h"
#include "Core/Utility/TestSupport.h"
#include "PhotoColor/UWPhotoTest.h"

using PhotoColorTargetThreads = FileTest;

TEST_F(PhotoColorTargetThreads, allShareOneQueue) {
    BaseImage::writeToFile(pictureForTests(8, 8, 4), path("photo.png"), BaseImage::Format::PNG);
    // A log path in the test's own folder keeps the user's dive log out of it.
    const auto target = makeObject<PhotoColorTarget>(path("log.sqlite"));
    target->registerAPIs();

    const auto listener = makeObject<BaseDictionary>();
    std::mutex mutex;
    std::set<std::thread::id> queueThreads;
    std::atomic<int> corrected = 0;
    // The listener must run on the thread that notifies, as its id is taken for that of the queue.
    NotificationCenter::sharedInstance()->subscribe(
        listener, "PHOTO_COLOR_DID_FINISH"_S,
        [&](const NN<NotificationMessage>& message) {
            const std::lock_guard guard(mutex);
            queueThreads.insert(std::this_thread::get_id());
            corrected += BaseDictionary::dictionaryForKey(message->data(), "result") ? 1 : 0;
        },
        NotificationThread::Caller);

    constexpr int count = 4;
    std::atomic<int> ready = 0;
    std::vector<std::thread> hostThreads;
    for (int i = 0; i < count; ++i)
        hostThreads.emplace_back([&, i] {
            const BaseAutoreleasePool pool;
            const NN<BaseDictionary> parameters = BaseDictionary::dictionaryWithKeysAndValues(
                {{"request_id", i},
                 {"input_path", path("photo.png")},
                 {"output_path", path(std::to_string(i) + ".png")}});
            // Holds each thread until all are ready, so that they compete for making the queue.
            ++ready;
            while (ready < count)
                std::this_thread::yield();
            auto status = HeadlessInterfaceStatus::None;
            target->callAPI("correct_async"_S, parameters, status);
            EXPECT_EQ(status, HeadlessInterfaceStatus::None);
        });
    for (std::thread& thread : hostThreads)
        thread.join();
    // The calls return before their photos are corrected, so joining the threads isn't enough.
    EXPECT_TRUE(comesTrue([&] { return corrected == count; }));
    // The count rises while the listener still holds the mutex; this waits until it has let go.
    const std::lock_guard guard(mutex);
    EXPECT_EQ(queueThreads.size(), 1);
}
