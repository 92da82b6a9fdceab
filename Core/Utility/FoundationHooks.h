#pragma once

#include "Core/Utility/BaseString.h"

class WeakRefObject;

// What the lowest layer asks of services that stand above it. Each service fills its own when it is first made;
// until then there is nothing to ask.
namespace FoundationHooks {
// Ends a dying object's subscription to a notification.
inline void (*unsubscribe)(const NN<WeakRefObject>& subscriber, const BaseString& notification) = nullptr;
} // namespace FoundationHooks
