#pragma once

#include "Core/IO/HeadlessInterface/SettingsTarget.h"

// What Halcyra adds to the headless interface: its settings screens and its targets.
class HalcyraInterface final : public BaseObject {
public:
    // Made once, by hcStart.
    static NN<HalcyraInterface> sharedInstance();

    HalcyraInterface();

private:
    const Owned<SettingsTarget> settingsTarget_ = SettingsTarget::sharedInstance();
    const Owned<SettingsCollection> settings_ = makeObject<SettingsCollection>("halcyra"_S);
};
