/*
 * Keeps one units mode for the process and an override for each thread, which scopes set and put
 * back in turn, so scopes must end innermost first and on the thread that made them.
 */
#include "Model/UnitsMode.h"

#include <atomic>

namespace {
constinit std::atomic<UnitsMode> processMode{UnitsMode::Metric};
constinit thread_local int scopeMode = -1; // that of the thread's innermost scope, -1 for none
} // namespace

UnitsMode unitsModeNamed(const PN<BaseString>& name, UnitsMode defaultMode) {
    for (const UnitsMode mode : {UnitsMode::Metric, UnitsMode::Imperial, UnitsMode::SI})
        if (name && name->compareCaseInsensitive(nameOf(mode)) == 0)
            return mode;
    return defaultMode;
}

UnitsMode currentUnitsMode() {
    return scopeMode < 0 ? processMode.load() : static_cast<UnitsMode>(scopeMode);
}

void setProcessUnitsMode(UnitsMode mode) {
    processMode = mode;
}

UnitsModeScope::UnitsModeScope(UnitsMode mode) : outer_(scopeMode) {
    scopeMode = static_cast<int>(mode);
}

UnitsModeScope::~UnitsModeScope() {
    scopeMode = outer_;
}

NN<BaseString> unitsModeKey(const char* name, UnitsMode mode) {
    // In the order of UnitsMode, whose value is the index: Imperial is 1 and gives "I".
    constexpr const char* suffixes[] = {"M", "I", "SI"};
    return BaseString::stringWithFormat("%s_%s", name, suffixes[static_cast<size_t>(mode)]);
}
