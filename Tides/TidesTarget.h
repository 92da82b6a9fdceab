#pragma once

#include "Core/IO/HeadlessInterface/HeadlessInterfaceTarget.h"
#include "Tides/TidesData.h"

// Tides for hosts: which data there are, the stations near a place, and a prediction with its nights and the
// time zone. Examples/tides.requests shows them.
class TidesTarget final : public HeadlessInterfaceTarget {
public:
    // The data are asked for at the first request.
    using DataSource = NN<TidesData> (*)();
    explicit TidesTarget(DataSource data = TidesData::loadedInstance)
        : HeadlessInterfaceTarget("Tides"_S), data_(data) {}

    // HeadlessInterfaceTarget
    void registerAPIs() override;

private:
    const DataSource data_;
};
