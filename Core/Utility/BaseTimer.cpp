#include "Core/Utility/BaseTimer.h"

#include "Core/Utility/BaseDictionary.h"
#include "Core/Utility/BaseEventLoop.h"
#include "Core/Utility/BaseThread.h"
#include "Core/Utility/ExceptionGuard.h"
#include "Core/Utility/FoundationHooks.h"
#include "Core/Utility/WeakRefObject.h"

#include <algorithm>

namespace {
// Negative delays and those that are no number fire at once; the longest is about 49 days.
uint32_t milliseconds(double seconds) {
    constexpr double longest = 0xFFFFFFFF;
    return seconds > 0 ? static_cast<uint32_t>(std::min(seconds * 1000, longest)) : 0;
}

NN<BaseNumber> keyFor(uint8_t number) {
    return BaseNumber::numberWithValue(BaseNumber::valueWithInteger(number));
}

// The function, as long as the owner lives.
Owned<BaseFunction<void()>> whileOwnerLives(const NN<WeakRefObject>& owner,
                                            const NN<BaseFunction<void()>>& function) {
    return BaseFunction<void()>::make(
        [owner = Owned<WeakRefObject>(owner), function = Owned<BaseFunction<void()>>(function)] {
            if (const PN<BaseObject> living = WeakRefObject::get(owner))
                (*function)();
        });
}
} // namespace

BaseTimer::BaseTimer(double delaySeconds, const NN<BaseObject>& owner, Owned<BaseFunction<void()>> function,
                     uint8_t number, uint8_t options)
    : owner_(owner->getWeakReference()), function_(std::move(function)), number_(number), options_(options),
      timer_(milliseconds(delaySeconds),
             options & TimerOptions::OneShot ? Platform::Timer::Repeat::No : Platform::Timer::Repeat::Yes,
             [self = Owned<WeakRefObject>(getWeakReference())] {
                 // The pool ends within the firing, since that may destroy the timer.
                 BaseAutoreleasePool pool;
                 if (const PN<BaseTimer> timer = WeakRefObject::getAs<BaseTimer>(self))
                     timer->fire();
             }) {}

Owned<BaseFunction<void()>> BaseTimer::prepareFunction(const NN<BaseObject>& owner,
                                                       Owned<BaseFunction<void()>> function,
                                                       uint8_t options) {
    if (options & TimerOptions::OwnersThread)
        function = BaseFunction<void()>::make([owner = Owned<WeakRefObject>(owner->getWeakReference()),
                                               function] {
            if (const PN<BaseObject> living = WeakRefObject::get(owner))
                BaseThread::performOnThread(BaseThread::asThread(living), whileOwnerLives(owner, function));
        });
    if (options & TimerOptions::CallAtOnce)
        (*function)();
    return function;
}

void BaseTimer::schedule(double delaySeconds, const NN<BaseObject>& owner, FunctionArgument<void()> function,
                         uint8_t number, uint8_t options) {
    BaseAutoreleasePool pool;
    const NN<BaseTimer> timer = makeObject<BaseTimer>(
        delaySeconds, owner, prepareFunction(owner, std::move(function), options), number, options);
    // Entered before it can fire, so that a one-shot timer finds and removes its entry.
    cancel(owner, number);
    owner->getTimers()->setObjectForKey(timer, keyFor(number));
    timer->timer_.start();
}

std::optional<uint8_t> BaseTimer::scheduleWithFreeNumber(double delaySeconds, const NN<BaseObject>& owner,
                                                         FunctionArgument<void()> function, uint8_t options) {
    BaseAutoreleasePool pool;
    const Owned<BaseFunction<void()>> prepared = prepareFunction(owner, std::move(function), options);
    for (unsigned number = 0; number < 256; ++number) {
        const auto candidate = static_cast<uint8_t>(number);
        PN<BaseTimer> made;
        const PN<BaseObject> present = owner->getTimers()->objectForKeyOrInsert(keyFor(candidate), [&] {
            made = makeObject<BaseTimer>(delaySeconds, owner, prepared, candidate, options);
            return PN<BaseObject>(made);
        });
        // Another thread may have taken the number meanwhile.
        if (made && present.get() == made.get()) {
            made->timer_.start();
            return candidate;
        }
    }
    return std::nullopt;
}

void BaseTimer::cancel(const NN<BaseObject>& owner, uint8_t number) {
    BaseAutoreleasePool pool;
    const NN<BaseDictionary> timers = owner->getTimers();
    const PN<BaseTimer> timer =
        uncheckedCast<BaseTimer>(BaseDictionary::objectForKey(timers, keyFor(number)));
    if (!timer)
        return;
    timers->removeObjectForKey(keyFor(number), timer.get());
    // A call that is running holds the timer itself, so its end is awaited here and not by the destructor.
    timer->timer_.stop();
}

void BaseTimer::fire() {
    const PN<BaseObject> owner = WeakRefObject::get(owner_);
    if (!owner || (options_ & TimerOptions::NotInBackground && FoundationHooks::isInBackground()))
        return;
    if (options_ & TimerOptions::EventLoop && !BaseThread::isMainThread())
        BaseEventLoop::post(whileOwnerLives(owner_, function_));
    else
        runGuarded("Timer", [&] { (*function_)(); });
    if (options_ & TimerOptions::OneShot)
        owner->getTimers()->removeObjectForKey(keyFor(number_), this);
}
