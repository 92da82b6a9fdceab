/*
 * Answers the host's calls on settings by turning the text it sends into a collection or an item
 * and running one operation on it. registerAPIs binds the names of the calls to small handlers;
 * calls that work alike share a helper, which gets the differing step as a function pointer or a
 * pointer to a member. The handlers find their collection with findCollection, except the two for
 * root collections, which just keep the given identifiers in displayed_ and report changes. The
 * root collection has to be in place first, as a path is resolved from it.
 */
#include "Core/IO/HeadlessInterface/SettingsTarget.h"

#include "Core/Notifications/NotificationCenter.h"
#include "Core/Utility/DebugManager.h"
#include "Core/Utility/LockedPointer.h"

namespace {
constinit LazyStaticPointer<SettingsTarget> sharedTarget([] { return makeObject<SettingsTarget>(); });

// Of the three APIs on one collection and the values that the host sends for it.

void refuseValues(const PN<BaseObject>& values, TextView reason) {
    // An empty dictionary counts 0 and passes, so a host that sends one with such a call isn't
    // refused.
    if (BaseDictionary::count(asBaseDictionary(values)) > 0)
        ApiHandlerContext::throwExceptionWithReason(reason);
}

PN<BaseObject> getValues(SettingsCollection& collection, const PN<BaseObject>& values) {
    refuseValues(values, "Inconsistent call to get settings. Expects no parameters");
    return collection.encodeToDictionary();
}

PN<BaseObject> setValues(SettingsCollection& collection, const PN<BaseObject>& values) {
    // Null is refused here with a reason of its own. Values that are there but don't fit are left
    // to decodeFromDictionary, whose false becomes the second reason.
    if (!values)
        ApiHandlerContext::throwExceptionWithReason(
            "Inconsistent call to set settings. Expects settings values as parameters");
    if (!collection.decodeFromDictionary(asBaseDictionary(values)))
        ApiHandlerContext::throwExceptionWithReason(
            "Unable to affect new settings. Structure or values are not compliant");
    return makeObject<BaseDictionary>();
}

// No item has a value that could go back to a default.
PN<BaseObject> resetValues(SettingsCollection&, const PN<BaseObject>& values) {
    refuseValues(values, "Inconsistent call to reset settings. Expects no parameters");
    return makeObject<BaseDictionary>();
}
} // namespace

NN<SettingsTarget> SettingsTarget::sharedInstance() {
    return sharedTarget.get();
}

PN<SettingsCollection> SettingsTarget::findCollection(const PN<BaseString>& path) const {
    // Each component is looked for in the collection found before it: "units.depth" asks the root
    // for "units", then "units" for "depth". A gap below the first component ends in null, while
    // an unknown first component hands the last one to findAnywhere, so "x.depth" can find a
    // "depth" elsewhere in the tree if the root has no "x".
    const PN<BaseStringArray> components = BaseString::componentsSeparatedByString(path, ".");
    PN<SettingsCollection> found;
    for (const auto& component : BaseStringArray::items(components)) {
        const PN<SettingsCollection> child =
            (found ? *found : *rootCollection_).findChildByPathComponent(component);
        if (!child && found)
            return nullptr;
        if (!child)
            return findAnywhere(BaseStringArray::lastObject(components));
        // Comes before the next turn of the loop looks among the child's own children, and before
        // a caller gets the child.
        child->initialize();
        found = child;
    }
    return found;
}

// For hosts that send the identifier alone, or the absolute one that a collection renders.
PN<SettingsCollection> SettingsTarget::findAnywhere(const PN<BaseString>& identifier) const {
    if (!identifier)
        return nullptr;
    // The name alone doesn't say whose menu is meant, and a search of the tree could return that
    // of another collection. So the answer is null.
    if (identifier->text() == "__actions_menu") { // every collection may have one
        DebugManager::log(LogLevel::Error,
                          "Attempt to find a fallback method to find action menu (%S). Something is probably "
                          "wrong in the frontend model",
                          identifier);
        return nullptr;
    }
    DebugManager::log(LogLevel::Warning, "Used fallback method to find collection %S", identifier);
    return rootCollection_->findById(identifier.nonNull());
}

void SettingsTarget::registerAPIs() {
    addValuesAPI("get"_S, getValues);
    addValuesAPI("set"_S, setValues);
    addValuesAPI("reset"_S, resetValues);
    addDisplayAPI("collection_will_display"_S, &SettingsCollection::willDisplay);
    addDisplayAPI("collection_did_dismiss"_S, &SettingsCollection::didDismiss);
    addRootDisplayAPI("root_collection_will_display"_S, &BaseSet::addObject);
    addRootDisplayAPI("root_collection_did_dismiss"_S, &BaseSet::removeObject);
    addAPI("validateCandidateValue"_S, [this](ApiHandlerContext& context) {
        const PN<SettingItem> item = findValueItem(context.parameters);
        if (!item) {
            // An unknown item is an answer, not an error: the host reads "Rejected" with the
            // reason. An unknown collection ends here as well, as findValueItem gives null for
            // both.
            context.answer->setObjectsForKeys({{"result", "Rejected"_S}, {"reason", "item_not_found"_S}});
            return;
        }
        const SettingValueValidation validation =
            item->validateCandidateValue(BaseDictionary::objectForKey(context.parameters, "value"),
                                         BaseDictionary::stringForKey(context.parameters, "optional_value"));
        context.answer->setObjectForKey(nameOf(validation), "result");
    });
    // Without an item the answer gets no "change_state", and this handler reports no error.
    addAPI("getChangedState"_S, [this](ApiHandlerContext& context) {
        if (const PN<SettingItem> item = findValueItem(context.parameters))
            context.answer->setObjectForKey(nameOf(item->changeState()), "change_state");
    });
}

void SettingsTarget::addValuesAPI(const NN<BaseString>& name, ValuesOperation operation) {
    addAPI(name, [this, operation](ApiHandlerContext& context) {
        const auto path = BaseDictionary::stringForKey(context.parameters, "collection_identifier");
        // A call without a path is rejected with the name of the parameter; a path that leads
        // nowhere throws below and quotes the path. The throw also keeps a null collection from
        // being dereferenced.
        if (!path)
            return context.rejectParameters({"collection_identifier"});
        const PN<SettingsCollection> collection = findCollection(path);
        if (!collection)
            ApiHandlerContext::throwExceptionWithReason(
                BaseString::stringWithFormat("Settings collection was not found for %S", path));
        context.result =
            operation(*collection, BaseDictionary::objectForKey(context.parameters, "collection_values"));
    });
}

void SettingsTarget::addDisplayAPI(const NN<BaseString>& name, CollectionOperation operation) {
    addAPI(name, [this, operation](ApiHandlerContext& context) {
        const auto path = BaseDictionary::stringForKey(context.parameters, "collection_identifier");
        if (const PN<SettingsCollection> collection = findCollection(path))
            ((*collection).*operation)();
    });
}

void SettingsTarget::addRootDisplayAPI(const NN<BaseString>& name, bool (BaseSet::*change)(KeyRef)) {
    addAPI(name, [this, change](ApiHandlerContext& context) {
        const auto identifier = BaseDictionary::stringForKey(context.parameters, "collection_identifier");
        // The receivers get a copy of the set, which later calls don't change.
        if (((*displayed_).*change)(identifier))
            NotificationCenter::sharedInstance()->notify(
                "kDisplayedCollectionListChanged"_S,
                BaseDictionary::dictionaryWithKeysAndValues({{"displayed", displayed_->copy()}}));
    });
}

PN<SettingItem> SettingsTarget::findValueItem(const PN<BaseDictionary>& parameters) const {
    const PN<SettingsCollection> collection =
        findCollection(BaseDictionary::stringForKey(parameters, "collection_identifier"));
    return collection ? collection->findDirectValueItem(BaseDictionary::stringForKey(parameters, "id"))
                      : nullptr;
}
