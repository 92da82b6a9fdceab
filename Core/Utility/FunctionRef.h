#pragma once

#include <memory>
#include <type_traits>
#include <utility>

template <class Signature>
class FunctionRef;

// A callable passed down for the length of one call: it is neither copied nor kept.
template <class Result, class... Arguments>
class FunctionRef<Result(Arguments...)> {
public:
    template <class Callable>
    requires(!std::is_same_v<std::remove_cvref_t<Callable>, FunctionRef> &&
             std::is_invocable_r_v<Result, Callable&, Arguments...>) FunctionRef(Callable&& callable)
        : context_(const_cast<void*>(static_cast<const void*>(std::addressof(callable)))),
          function_([](void* context, Arguments... arguments) -> Result {
              return (*static_cast<std::remove_reference_t<Callable>*>(context))(
                  std::forward<Arguments>(arguments)...);
          }) {}

    Result operator()(Arguments... arguments) const {
        return function_(context_, std::forward<Arguments>(arguments)...);
    }

private:
    void* context_;
    Result (*function_)(void*, Arguments...);
};
