#pragma once

#include "Core/Utility/BaseObject.h"

#include <type_traits>
#include <utility>

template <class Signature>
class BaseFunction;

// A callable with what it captured, as an object: work for queues and threads, handlers, completions,
// filters. It may be called from several threads if the callable allows it; what it captured dies with the
// last reference.
template <class Result, class... Arguments>
class BaseFunction<Result(Arguments...)> : public BaseObject {
public:
    virtual Result operator()(Arguments... arguments) const = 0;

    template <class Callable>
    static Owned<BaseFunction> make(Callable callable);
};

template <class Callable, class Signature>
class BaseFunctionHolder;

template <class Callable, class Result, class... Arguments>
class BaseFunctionHolder<Callable, Result(Arguments...)> final : public BaseFunction<Result(Arguments...)> {
public:
    explicit BaseFunctionHolder(Callable callable) : callable_(std::move(callable)) {}

    Result operator()(Arguments... arguments) const override {
        return callable_(std::forward<Arguments>(arguments)...);
    }

private:
    mutable Callable callable_;
};

template <class Result, class... Arguments>
template <class Callable>
Owned<BaseFunction<Result(Arguments...)>> BaseFunction<Result(Arguments...)>::make(Callable callable) {
    return makeObject<BaseFunctionHolder<Callable, Result(Arguments...)>>(std::move(callable));
}

// A function as an argument to be kept: a callable, or a reference to a BaseFunction, possibly null.
template <class Signature>
class FunctionArgument : public Owned<BaseFunction<Signature>> {
public:
    FunctionArgument(std::nullptr_t = nullptr) {}
    template <class Reference>
    requires std::constructible_from<Owned<BaseFunction<Signature>>, Reference>
    FunctionArgument(Reference&& function)
        : Owned<BaseFunction<Signature>>(std::forward<Reference>(function)) {}
    template <class Callable>
    requires(!std::constructible_from<Owned<BaseFunction<Signature>>, Callable>)
        FunctionArgument(Callable callable)
        : Owned<BaseFunction<Signature>>(BaseFunction<Signature>::make(std::move(callable))) {}
};

// Calls the block and swallows what it throws: for clean-ups that must not stop others.
void runDeferredBlock(Owned<BaseFunction<void()>> block);
