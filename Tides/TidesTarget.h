#pragma once

#include "Core/IO/HeadlessInterface/HeadlessInterfaceTarget.h"

// Tides for hosts: which data there are, the stations near a place, and a prediction with its nights and the
// time zone. Examples/tides.requests shows them.
class TidesTarget final : public HeadlessInterfaceTarget {
public:
    TidesTarget() : HeadlessInterfaceTarget("Tides"_S) {}

    // HeadlessInterfaceTarget
    void registerAPIs() override;
};
