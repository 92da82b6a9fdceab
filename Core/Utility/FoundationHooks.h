#pragma once

#include "Core/Utility/BaseFunction.h"
#include "Core/Utility/BaseString.h"

class WeakRefObject;

// What the lowest layer asks of services that stand above it. Each service fills its own when it is first
// made; until then there is nothing to ask.
namespace FoundationHooks {
// Ends a dying object's subscription to a notification.
inline void (*unsubscribe)(const NN<WeakRefObject>& subscriber, const BaseString& notification) = nullptr;

// A text in the user's language; the key itself until languages are there.
inline NN<BaseString> (*localize)(const NN<BaseString>& key) = [](const NN<BaseString>& key) { return key; };

// Whether the application runs in the background, and the function to be told of each change as long as the
// observer lives.
inline bool (*isInBackground)() = [] { return false; };
inline void (*observeBackground)(const NN<BaseObject>& observer,
                                 FunctionArgument<void(bool)> function) = nullptr;

// The notification center's, there from the beginning: posts a notification without data, and calls the
// function whenever memory runs short, as long as the observer lives.
void notify(const NN<BaseString>& notification, const PN<BaseObject>& sender);
void observeMemoryWarnings(const NN<BaseObject>& observer, FunctionArgument<void()> function);
} // namespace FoundationHooks
