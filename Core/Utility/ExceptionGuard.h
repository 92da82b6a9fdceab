#pragma once

#include "Core/Utility/FunctionRef.h"
#include "Core/Utility/TextView.h"

// Runs the body and keeps every exception in, for places where one fault must not stop others: blocks of the
// event loop, deliveries, operations, threads. Logs what was thrown with the name of the place. Answers
// whether the body ended without one. Only the cancellation of the calling thread passes through.
bool runGuarded(TextView place, FunctionRef<void()> body);

// The same for the functions that hosts call: nothing at all passes through. A thread of the engine that
// calls one while it is being stopped hears of that again at its next wait.
bool runGuardedForHost(TextView place, FunctionRef<void()> body);
