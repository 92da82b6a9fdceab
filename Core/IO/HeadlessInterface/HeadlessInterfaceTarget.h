#pragma once

#include "Core/IO/HeadlessInterface/ApiHandlerContext.h"
#include "Core/Utility/BaseFunction.h"
#include "Core/Utility/FunctionRef.h"

#include <mutex>

class SyncLibrary;

// A named group of operations that the host calls: {"target": "Tides", "api": "near", "parameters": {...}}. A
// subclass adds their handlers in registerAPIs; it is built once, registered with HeadlessInterfaceAPIManager
// and lives as long as the process. Handlers run on the calling host thread, several at once when several
// threads call, unless the target takes them one by one.
class HeadlessInterfaceTarget : public BaseObject {
public:
    // The API manager calls it once, when the target is registered.
    virtual void registerAPIs() {}

    const NN<BaseString>& name() const { return name_; }
    NN<BaseStringArray> getAPIList() const {
        return BaseDictionary::allKeyStrings(handlers_, KeyOrder::Sorted);
    }

    // Runs one API and answers its result. A failure sets the status, is logged and answers null.
    PN<BaseObject> callAPI(const PN<BaseString>& api, const PN<BaseDictionary>& parameters,
                           HeadlessInterfaceStatus& status);

    // Runs the function between the calls of a target that takes them one by one: for changes that no host
    // has asked for.
    void performInTurn(FunctionRef<void()> function);

protected:
    enum class Calls { AtOnce, OneByOne }; // of several threads, for a target whose objects know no locks
    explicit HeadlessInterfaceTarget(const NN<BaseString>& name, Calls calls = Calls::AtOnce);

    // A second handler of a name replaces the first. One that uses nothing of its target can always run at
    // once, so that a long computation holds up no other call.
    using Handler = void(ApiHandlerContext&);
    void addAPI(const NN<BaseString>& name, FunctionArgument<Handler> handler);
    void addAPI(const NN<BaseString>& name, FunctionArgument<Handler> handler, Calls calls);
    // The six operations by which a host synchronises a library that lives as long as the target.
    void addSyncAPIs(SyncLibrary& library, void (*notifyDidChange)());

private:
    const Owned<BaseString> name_;
    const Owned<BaseDictionary> handlers_ = makeObject<BaseDictionary>(); // functions by API
    const Calls calls_;
    std::recursive_mutex turn_; // held by whoever runs alone; a handler may call its target again
};
