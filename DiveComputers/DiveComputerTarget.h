#pragma once

#include "Core/IO/HeadlessInterface/HeadlessInterfaceTarget.h"
#include "DiveComputers/DiveComputerCore.h"
#include "DiveComputers/Older/Computer.h"

// "Computer": the live dive computer of the host. docs/DiveComputer.md tells hosts how to feed it. Times in s
// since 1970, depths in m, pressures in bar, temperatures in °C. Most answers are {"screen": what the diver
// sees}. Seven verbs belong to the older computer, with its own readings and settings.
class DiveComputerTarget final : public HeadlessInterfaceTarget {
public:
    DiveComputerTarget();

    // HeadlessInterfaceTarget
    void registerAPIs() override;

private:
    void addControls();
    void addReplays();
    void addOlderComputer();
    void registerSample(ApiHandlerContext& context);
    void answerScreen(ApiHandlerContext& context);

    Owned<DiveComputerCore> core_ = makeObject<DiveComputerCore>();
    const Owned<Computer> olderComputer_;
    double temperature_ = NAN; // K, of the water; for the older computer
};
