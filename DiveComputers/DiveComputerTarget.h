#pragma once

#include "Core/IO/HeadlessInterface/HeadlessInterfaceTarget.h"
#include "DiveComputers/DiveComputerCore.h"

// "Computer": the live dive computer of the host. docs/DiveComputer.md tells hosts how to feed it. Times in s
// since 1970, depths in m, pressures in bar, temperatures in °C. Most answers are {"screen": what the diver
// sees}.
class DiveComputerTarget final : public HeadlessInterfaceTarget {
public:
    DiveComputerTarget() : HeadlessInterfaceTarget("Computer"_S, Calls::OneByOne) {}

    // HeadlessInterfaceTarget
    void registerAPIs() override;

private:
    void addControls();
    void addReplays();
    void registerSample(ApiHandlerContext& context);
    void answerScreen(ApiHandlerContext& context);

    Owned<DiveComputerCore> core_ = makeObject<DiveComputerCore>();
};
