#pragma once

#include "Core/IO/HeadlessInterface/HeadlessInterfaceTarget.h"

// "GasBlender": fills by partial pressure, the limits of a mix, the best mix for a depth, and cylinders.
// Pressures in Pa, depths in m of salt water, volumes in litres, densities in g/l, partial pressures in atm.
class GasBlenderTarget final : public HeadlessInterfaceTarget {
public:
    GasBlenderTarget() : HeadlessInterfaceTarget("GasBlender"_S) {}

    // HeadlessInterfaceTarget
    void registerAPIs() override;
};
