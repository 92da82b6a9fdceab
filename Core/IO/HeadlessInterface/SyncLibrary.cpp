/*
 * Puts a SyncLibrary behind six calls of a target. Each handler calls one method of the library
 * and turns null or false into a rejected call; a required parameter that is missing is rejected
 * by name before the library is asked. The handlers keep a reference to the library, so it has to
 * live as long as they can be called.
 */
#include "Core/IO/HeadlessInterface/SyncLibrary.h"

#include "Core/IO/HeadlessInterface/HeadlessInterfaceTarget.h"

#include <algorithm>

std::vector<Owned<BaseString>> SyncLibrary::namesIn(const NN<BaseDictionary>& changes, KeyRef list,
                                                    KeyRef key) {
    std::vector<Owned<BaseString>> names = BaseDictionary::stringsForKey(changes, list);
    // A list may mix both forms: with `key` "id", ["a", {"id": "b"}] gives a and b. Texts come
    // first whatever their place in the list, and a dictionary without the name is skipped.
    for (const auto& entry : BaseDictionary::dictionariesForKey(changes, list))
        if (const PN<BaseString> name = BaseDictionary::stringForKey(entry, key))
            names.emplace_back(name);
    return names;
}

void HeadlessInterfaceTarget::addSyncAPIs(SyncLibrary& library, void (*notifyDidChange)()) {
    addAPI("sync_pending_changes"_S, [&library](ApiHandlerContext& context) {
        const int32_t limit = BaseDictionary::intForKey(context.parameters, "limit", 100);
        // A limit of 0 or less becomes 1, and a missing one is 100.
        if (const PN<BaseDictionary> changes = library.pendingChanges(std::max(1, limit)))
            context.result = changes;
        else
            context.rejectParameters();
    });
    addAPI("sync_did_push"_S, [&library](ApiHandlerContext& context) {
        if (!context.parameters)
            context.rejectParameters({"parameters"});
        else if (!library.didPush(context.parameters.nonNull()))
            context.rejectParameters();
    });
    addAPI("sync_apply_remote"_S, [&library, notifyDidChange](ApiHandlerContext& context) {
        if (!context.parameters)
            return context.rejectParameters({"parameters"});
        const SyncLibrary::Merge merge = library.applyRemoteChanges(context.parameters.nonNull());
        if (merge.answer)
            context.result = merge.answer;
        else
            context.rejectParameters();
        // Stands apart from the answer: if one record was stored and the next failed, the call is
        // rejected, yet the first has already changed here.
        if (merge.hasChanged)
            notifyDidChange();
    });
    addAPI("sync_reset"_S, [&library](ApiHandlerContext& context) {
        if (!library.resetSync())
            context.rejectParameters();
    });
    addAPI("sync_state"_S, [&library](ApiHandlerContext& context) {
        const PN<BaseString> key = BaseDictionary::stringForKey(context.parameters, "key");
        if (!key)
            return context.rejectParameters({"key"});
        // The optional is empty when the state can't be read. A key without a value gives null
        // inside it, and that is a normal answer.
        const std::optional<PN<BaseString>> value = library.syncValue(key.nonNull());
        if (!value)
            return context.rejectParameters();
        context.answer->setObjectForKey(*value, "value");
    });
    addAPI("set_sync_state"_S, [&library](ApiHandlerContext& context) {
        const PN<BaseString> key = BaseDictionary::stringForKey(context.parameters, "key");
        if (!key)
            context.rejectParameters({"key"});
        else if (!library.setSyncValue(key.nonNull(),
                                       BaseDictionary::stringForKey(context.parameters, "value")))
            context.rejectParameters();
    });
}
