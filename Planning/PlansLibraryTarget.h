#pragma once

#include "Core/IO/HeadlessInterface/HeadlessInterfaceTarget.h"
#include "Planning/PlansLibrary.h"

// "PlansLibrary": the host's door to the saved dive plans. It hears of changes by "PLANS_LIBRARY_DID_CHANGE".
class PlansLibraryTarget final : public HeadlessInterfaceTarget {
public:
    explicit PlansLibraryTarget(const PN<BaseString>& directory = nullptr); // null for the user's plans

    // HeadlessInterfaceTarget
    void registerAPIs() override;

private:
    // An API that needs the parameter "id", and answers null when it fails.
    using PlanOperation = PN<BaseObject> (*)(PlansLibrary& library, const NN<BaseString>& identifier,
                                             const PN<BaseDictionary>& parameters);
    enum class Changes { No, Yes };
    void addPlanAPI(const NN<BaseString>& name, Changes changes, PlanOperation operation);

    PlansLibrary library_;
};
