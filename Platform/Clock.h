#pragma once

namespace Platform {
// Seconds since 1970-01-01 00:00 UTC, cut to whole milliseconds. Jumps when somebody sets the clock.
double wallClockSeconds();

// Seconds since an unspecified start; never goes back. For measuring and waiting.
double monotonicSeconds();

// Returns at once for zero, a negative number or NaN.
void sleepSeconds(double seconds);

// Lets another thread that is ready run first.
void yieldThread();
} // namespace Platform
