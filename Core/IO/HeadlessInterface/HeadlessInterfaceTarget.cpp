/*
 * Files a target's handlers by name and runs the one that a call asks for. addAPI stores each
 * handler, wrapped in the target's lock where calls go one by one. callAPI looks it up, gives it a
 * fresh context and turns what it leaves there into a result, a status and log lines. A standard
 * exception from a handler becomes a status, too, so a host's call gets its answer either way.
 */
#include "Core/IO/HeadlessInterface/HeadlessInterfaceTarget.h"

#include "Core/Utility/BaseArray.h"
#include "Core/Utility/BaseException.h"
#include "Core/Utility/DebugManager.h"
#include "Core/Utility/NotificationThread.h"
#include "Core/Utility/TextFormat.h"

HeadlessInterfaceTarget::HeadlessInterfaceTarget(const NN<BaseString>& name, Calls calls)
    : name_(name), calls_(calls) {
    // Notifications that a target subscribes to reach it on the host's main thread.
    setNotificationThread(NotificationThread::EventLoop);
}

void HeadlessInterfaceTarget::addAPI(const NN<BaseString>& name, FunctionArgument<Handler> handler) {
    addAPI(name, std::move(handler), calls_);
}

void HeadlessInterfaceTarget::addAPI(const NN<BaseString>& name, FunctionArgument<Handler> handler,
                                     Calls calls) {
    // The closure captures the original handler by value, because the variable is then overwritten
    // with the closure itself. A handler added with AtOnce is stored as it is, without the lock,
    // even in a target that takes its other calls one by one.
    if (calls == Calls::OneByOne)
        handler = [this, handler](ApiHandlerContext& context) {
            performInTurn([&] { (*handler)(context); });
        };
    handlers_->setObjectForKey(std::move(handler), name);
}

void HeadlessInterfaceTarget::performInTurn(FunctionRef<void()> function) {
    const std::lock_guard guard(turn_);
    function();
}

namespace {
// What the log says of a result: how many values it holds.
uint32_t valueCount(const PN<BaseObject>& result) {
    // An empty collection counts 0, as null does; an object that is no collection, such as a
    // string, counts 1.
    if (const PN<BaseDictionary> dictionary = asBaseDictionary(result))
        return BaseDictionary::count(dictionary);
    if (const PN<BaseArray> array = asBaseArray(result))
        return BaseArray::count(array);
    return result ? 1 : 0;
}
} // namespace

PN<BaseObject> HeadlessInterfaceTarget::callAPI(const PN<BaseString>& api,
                                                const PN<BaseDictionary>& parameters,
                                                HeadlessInterfaceStatus& status) {
    // A call in the log: headless.Tides.near{"lat","lon"}. Values may be private.
    const auto parametersText = [&] {
        return BaseObject::toStringWithFormat(BaseDictionary::allKeyStrings(parameters, KeyOrder::Sorted),
                                              TextFormat::Lua | TextFormat::compact);
    };
    // The unchecked cast relies on addAPI, which stores functions of this very type.
    const auto handler = uncheckedCast<BaseFunction<Handler>>(BaseDictionary::objectForKey(handlers_, api));
    if (!handler) {
        status = HeadlessInterfaceStatus::API_InvalidForTarget;
    } else {
        try {
            ApiHandlerContext context{.parameters = parameters, .answer = makeObject<BaseDictionary>()};
            (*handler)(context);
            status = context.status;
            for (const std::string& key : context.unread)
                DebugManager::log(LogLevel::Warning, "%S %S: \"%s\" is no parameter", name_, api,
                                  key.c_str());
            // A rejection is a status and no exception: the handler's result is still returned
            // below, and the failure line at the end isn't written.
            if (status == HeadlessInterfaceStatus::API_InvalidOrMissingParameters)
                DebugManager::log(LogLevel::Warning, "%S %S: %s", name_, api,
                                  context.rejectionReason().c_str());
            // The level is asked first to save sorting and formatting the names for a line that
            // nobody takes. The values have to be counted before the result is moved out.
            if (DebugManager::takes(LogLevel::Verbose))
                DebugManager::log(LogLevel::Verbose, "headless.%s.%s%s returned %d values", name_, api,
                                  parametersText(), valueCount(context.result));
            return std::move(context.result);
        } catch (const std::exception& exception) {
            // For an exception of another kind the pointer cast gives null instead of throwing,
            // and what() has to do.
            const auto* own = dynamic_cast<const BaseException*>(&exception);
            if (DebugManager::takes(LogLevel::Warning)) // else nobody needs the names of the calls
                DebugManager::log(LogLevel::Warning, "An error occured %s. %s", exception.what(),
                                  own ? own->getStackTrace() : BaseString::emptyString());
        }
        // Reached by way of the catch alone, since the try block returns. It holds whatever status
        // the handler had set in its context.
        status = HeadlessInterfaceStatus::ExceptionWhenComputingValue;
    }
    if (DebugManager::takes(LogLevel::Error))
        DebugManager::log(LogLevel::Error, "headless.%s.%s%s failed with code %s(%d)", name_, api,
                          parametersText(), nameOf(status), static_cast<int>(status));
    return nullptr;
}
