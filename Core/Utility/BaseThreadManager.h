#pragma once

#include "Core/Utility/BaseArray.h"
#include "Core/Utility/BaseDictionary.h"

class BaseThread;

// The threads that have been started, and the lists of work that wait for threads, for whoever examines the
// engine in a debugger. Keeps nothing alive.
class BaseThreadManager final : public BaseObject {
public:
    static NN<BaseThreadManager> sharedInstance();

    void registerThread(const BaseThread& thread);
    void unregisterThread(const BaseThread& thread);
    // A list leaves by itself once it is gone.
    void registerWorkList(const NN<BaseArray>& list);

private:
    const Owned<BaseDictionary> threads_ = makeObject<BaseDictionary>(); // weak references to the owners
    const Owned<BaseArray> workLists_ = makeObject<BaseArray>();         // weak references
};
