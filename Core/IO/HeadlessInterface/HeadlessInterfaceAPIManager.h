#pragma once

#include "Core/IO/HeadlessInterface/HeadlessInterfaceTarget.h"

// Holds the targets by name and answers the host's requests: JSON text in, JSON text or an error text out.
// Targets are registered at start-up; after that any thread may call.
class HeadlessInterfaceAPIManager final : public BaseObject {
public:
    // The shared manager, with the standard targets.
    static NN<HeadlessInterfaceAPIManager> getAPIManager();

    HeadlessInterfaceAPIManager();

    // Keeps the first of two targets of one name.
    void registerTarget(const NN<HeadlessInterfaceTarget>& target);
    static void registerSharedTarget(const NN<HeadlessInterfaceTarget>& target);

    // The answer as compact JSON, or "Error 1 (TargetInvalid)" and its like.
    NN<BaseString> callInterface(const PN<BaseString>& request) const;

    PN<HeadlessInterfaceTarget> getTarget(const PN<BaseString>& name) const;
    NN<BaseStringArray> getTargetList() const {
        return BaseDictionary::allKeyStrings(targets_, KeyOrder::Sorted);
    }

private:
    const Owned<BaseDictionary> targets_ = makeObject<BaseDictionary>();
};
