#pragma once

#include "Core/IO/HeadlessInterface/HeadlessInterfaceTarget.h"

// "DiveBriefings": sketches of dive sites, drawn and changed for the host, which keeps them meanwhile.
class DiveBriefingsTarget final : public HeadlessInterfaceTarget {
public:
    DiveBriefingsTarget() : HeadlessInterfaceTarget("DiveBriefings"_S) {}

    // HeadlessInterfaceTarget
    void registerAPIs() override;

private:
    void addSketchVerbs(); // SketchVerbs.cpp
};
