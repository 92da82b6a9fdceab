#pragma once

#include "Core/Utility/FunctionRef.h"
#include "Core/Utility/LiteralString.h"

// Runs the body and keeps every exception in, for places where one fault must not stop others or reach the
// host: blocks of the event loop, deliveries, operations, exported functions. Logs what was thrown with the
// name of the place. Answers whether the body ended without one. Only the cancellation of the calling thread
// passes through.
bool runGuarded(LiteralString place, FunctionRef<void()> body);
