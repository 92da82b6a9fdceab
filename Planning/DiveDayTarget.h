#pragma once

#include "Core/IO/HeadlessInterface/HeadlessInterfaceTarget.h"

class DiveDay;

// "DiveDay": edits the dives of a day. Every request carries the day as the plan of its selected dive, and
// answers it changed; the target keeps nothing.
class DiveDayTarget final : public HeadlessInterfaceTarget {
public:
    DiveDayTarget() : HeadlessInterfaceTarget("DiveDay"_S) {}

    // HeadlessInterfaceTarget
    void registerAPIs() override;

private:
    // The change answers false when it can't be made.
    using Change = bool (*)(DiveDay& day, ApiHandlerContext& context);
    void addChange(const NN<BaseString>& name, Change change);
};
