#pragma once

#include "Core/IO/HeadlessInterface/HeadlessInterfaceTarget.h"
#include "Core/Utility/BaseSet.h"

// "Utility": what every host screen may need. Single settings and news of their changes, a folder's age, the
// colours of what can be tapped, the time as text, and the engine's version.
class HeadlessInterfaceTargetUtility final : public HeadlessInterfaceTarget {
public:
    HeadlessInterfaceTargetUtility() : HeadlessInterfaceTarget("Utility"_S) {}

    // HeadlessInterfaceTarget
    void registerAPIs() override;

private:
    void enableConfigurationNotification(const NN<BaseString>& key);

    const Owned<BaseSet> announcedKeys_ = makeObject<BaseSet>(); // settings whose changes the host hears of
};
