#pragma once

#include "Core/IO/HeadlessInterface/HeadlessInterfaceTarget.h"

// "Utility": what every host screen may need. The engine's version.
class HeadlessInterfaceTargetUtility final : public HeadlessInterfaceTarget {
public:
    HeadlessInterfaceTargetUtility() : HeadlessInterfaceTarget("Utility"_S) {}

    // HeadlessInterfaceTarget
    void registerAPIs() override;
};
