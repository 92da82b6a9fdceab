#pragma once

#include "Core/IO/HeadlessInterface/HeadlessInterfaceTarget.h"

// A dialog that the host shows, until the user answers it. The functions get the answer's parameters.
class DialogCallback final : public BaseObject {
public:
    using Function = void(const PN<BaseDictionary>& parameters);

    DialogCallback(FunctionArgument<Function> confirm, FunctionArgument<Function> secondary)
        : confirm_(std::move(confirm)), secondary_(std::move(secondary)) {}

    const Owned<BaseFunction<Function>>& confirm() const { return confirm_; }
    const Owned<BaseFunction<Function>>& secondary() const { return secondary_; } // also when it is cancelled

private:
    const Owned<BaseFunction<Function>> confirm_;
    const Owned<BaseFunction<Function>> secondary_;
};

// "DialogTarget": hands the user's answers to the code that asked.
class HeadlessInterfaceTargetDialog final : public HeadlessInterfaceTarget {
public:
    static NN<HeadlessInterfaceTargetDialog> sharedInstance();

    HeadlessInterfaceTargetDialog() : HeadlessInterfaceTarget("DialogTarget"_S) {}

    void addPendingDialog(const NN<BaseString>& identifier, const NN<DialogCallback>& callback) {
        pendingDialogs_->setObjectForKey(callback, identifier);
    }

    // HeadlessInterfaceTarget
    void registerAPIs() override;

private:
    // Each dialog is answered once, even when the host's answers come from several threads.
    PN<DialogCallback> takePendingDialog(const PN<BaseDictionary>& parameters);

    const Owned<BaseDictionary> pendingDialogs_ = makeObject<BaseDictionary>();
};
