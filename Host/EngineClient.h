#pragma once

#include "Host/RequestFile.h"

// Loads the engine's library and starts it. Throws std::runtime_error when it can't be loaded.
// A function that the library lacks is reported on the standard error output and not called.
void startEngine(const std::string& libraryPath, const std::string& storageRoot);

// Sends the request and runs the event loop until the engine has said as much as is expected, and until work
// that the request started has reported its end. Returns what it said, as a request file writes it.
std::vector<std::string> play(const Exchange& exchange);
