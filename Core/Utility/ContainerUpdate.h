#pragma once

#include "Core/Utility/LightMutex.h"

#include <cstdint>
#include <type_traits>

// How every container that threads share is written.
//
// `prepare` runs under the read lock and returns a plan: a value that owns all that the change needs, memory
// above all, and tells by `isNeeded()` whether there is anything to change. `decide` completes the plan
// without any lock: comparators, predicates and other foreign code run there. `commit` runs under the write
// lock, if no other writer came in between; otherwise all begins again. It only swaps the plan's contents
// with the container's: it neither allocates nor releases nor calls out. The plan comes back holding what was
// displaced, which the caller releases by letting it go, when no lock is held any more.
template <class Prepare, class Decide, class Commit>
auto updateContainer(LightMutex& lock, uint64_t& changes, Prepare&& prepare, Decide&& decide,
                     Commit&& commit) {
    using Plan = std::invoke_result_t<Prepare&>;
    static_assert(std::is_nothrow_invocable_v<Commit&, Plan&>);
    for (;;) {
        uint64_t changesSeen = 0;
        Plan plan = [&] {
            ReadGuard guard(lock);
            changesSeen = changes;
            return prepare();
        }();
        decide(plan);
        if (!plan.isNeeded())
            return plan;
        WriteGuard guard(lock);
        if (changes == changesSeen) {
            commit(plan);
            ++changes;
            return plan;
        }
    }
}

template <class Prepare, class Commit>
auto updateContainer(LightMutex& lock, uint64_t& changes, Prepare&& prepare, Commit&& commit) {
    return updateContainer(
        lock, changes, prepare, [](auto&) {}, commit);
}
