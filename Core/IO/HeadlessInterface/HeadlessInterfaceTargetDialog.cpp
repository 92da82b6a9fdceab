/*
 * Brings the user's answer from the host back to the callback that waits under its "dialog_id".
 * The asking code first files a callback with addPendingDialog; each of the four APIs then takes
 * it out with takePendingDialog, and all but the dismissal go on to run one of its functions. An
 * answer for an unknown or already answered dialog does nothing.
 */
#include "Core/IO/HeadlessInterface/HeadlessInterfaceTargetDialog.h"

#include "Core/Utility/LockedPointer.h"

namespace {
constinit LazyStaticPointer<HeadlessInterfaceTargetDialog> sharedTarget([] {
    return makeObject<HeadlessInterfaceTargetDialog>();
});
} // namespace

NN<HeadlessInterfaceTargetDialog> HeadlessInterfaceTargetDialog::sharedInstance() {
    return sharedTarget.get();
}

void HeadlessInterfaceTargetDialog::registerAPIs() {
    using Answer = const Owned<BaseFunction<DialogCallback::Function>>& (DialogCallback::*)() const;
    const std::pair<const char*, Answer> answers[] = {
        {"confirmed_dialog", &DialogCallback::confirm},
        {"secondary_dialog", &DialogCallback::secondary},
        {"cancelled_dialog", &DialogCallback::secondary},
    };
    for (const auto& [name, answer] : answers)
        addAPI(BaseString::stringWithBytes(name), [this, answer = answer](ApiHandlerContext& context) {
            // The dialog leaves the dictionary before its function runs, so the function may file
            // a new dialog under the same identifier. The local pointer holds the callback
            // meanwhile. A dialog without the wanted function is used up all the same.
            const PN<DialogCallback> dialog = takePendingDialog(context.parameters);
            if (dialog && ((*dialog).*answer)())
                (*((*dialog).*answer)())(context.parameters);
        });
    addAPI("dismissed_dialog"_S,
           [this](ApiHandlerContext& context) { takePendingDialog(context.parameters); });
}

PN<DialogCallback> HeadlessInterfaceTargetDialog::takePendingDialog(const PN<BaseDictionary>& parameters) {
    const PN<BaseString> identifier = BaseDictionary::stringForKey(parameters, "dialog_id");
    // Two threads may both find the dialog here. The removal names the object that was found, and
    // its result decides which of them gets it; the other answers null.
    PN<BaseObject> dialog = BaseDictionary::objectForKey(pendingDialogs_, identifier);
    return dialog && pendingDialogs_->removeObjectForKey(identifier, dialog.get())
               ? uncheckedCast<DialogCallback>(std::move(dialog))
               : nullptr;
}
