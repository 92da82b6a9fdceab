/*
 * Offers the plans library to a host as named calls. A handler takes texts and dictionaries from
 * the request, calls the library and passes what it gets to finish, which either answers or
 * rejects the parameters. Calls that need an existing plan are registered through addPlanAPI,
 * which checks for the "id" and sends the notification after a change. Calls without a required
 * "id" do these steps themselves.
 */
#include "Planning/PlansLibraryTarget.h"

#include "Core/Notifications/NotificationCenter.h"

namespace {
PN<BaseString> text(const PN<BaseDictionary>& parameters, KeyRef key) {
    return BaseDictionary::stringForKey(parameters, key);
}

PlansLibrary::Parameters planParameters(const PN<BaseDictionary>& parameters) {
    // These are the keys of the plan files too, so a host can send back the parameters of a loaded
    // plan under the same names.
    return {BaseDictionary::dictionaryForKey(parameters, "computation_parameters"),
            BaseDictionary::dictionaryForKey(parameters, "dive_parameters")};
}

PN<BaseObject> answerWith(KeyRef key, const PN<BaseString>& value) {
    // Null goes straight through to finish, so handlers can pass on a result of the library
    // without checking it.
    if (!value)
        return nullptr;
    auto answer = makeObject<BaseDictionary>();
    answer->setObjectForKey(value, key);
    return answer;
}

void notifyDidChange() {
    // Doesn't tell which plan has changed, so listeners have to ask for the list again.
    NotificationCenter::sharedInstance()->notify("PLANS_LIBRARY_DID_CHANGE"_S);
}

// Null means that the parameters were of no use.
void finish(ApiHandlerContext& context, const PN<BaseObject>& answer,
            std::initializer_list<KeyRef> parameters) {
    // The library answers null or false for a failed write as well, so the host sees rejected
    // parameters in that case too.
    if (answer)
        context.result = answer;
    else
        context.rejectParameters(parameters);
}

PN<BaseObject> describeStatus(PlansLibrary& library, const NN<BaseString>& identifier,
                              const PN<BaseDictionary>& parameters) {
    // Comes first because it also covers a missing plan: without a comparison there is no status.
    const std::optional<bool> isModified = library.isModified(identifier, planParameters(parameters));
    if (!isModified)
        return nullptr;
    // A second read of the file. The plan may have been deleted since the comparison, hence the
    // empty text in place of a missing name.
    const PN<BaseDictionary> plan = library.loadPlan(identifier);
    const PN<BaseString> name = text(plan, "name");
    // "modified" is true or false here, unlike the time under the same key in a plan.
    return BaseDictionary::dictionaryWithKeysAndValues({{"id", identifier},
                                                        {"name", name ? name.nonNull() : ""_S},
                                                        {"modified", *isModified},
                                                        {"folder", text(plan, "folder")}});
}
} // namespace

PlansLibraryTarget::PlansLibraryTarget(const PN<BaseString>& directory)
    : HeadlessInterfaceTarget("PlansLibrary"_S),
      library_(directory ? directory.nonNull() : PlansLibrary::plansDirectory()) {}

void PlansLibraryTarget::addPlanAPI(const NN<BaseString>& name, Changes changes, PlanOperation operation) {
    // The handler keeps a pointer to this target and uses its library_, so the target has to
    // outlive the registration.
    addAPI(name, [this, changes, operation](ApiHandlerContext& context) {
        const PN<BaseString> identifier = text(context.parameters, "id");
        // Without an "id" the operation isn't called at all, so operations can count on having
        // one.
        const PN<BaseObject> answer =
            identifier ? operation(library_, identifier.nonNull(), context.parameters) : nullptr;
        finish(context, answer, {"id"});
        if (answer && changes == Changes::Yes)
            notifyDidChange();
    });
}

void PlansLibraryTarget::registerAPIs() {
    addAPI("list"_S, [this](ApiHandlerContext& context) {
        // One scan feeds all three entries, so the folders and counts match the plans in the same
        // answer.
        const NN<BaseArray> plans = library_.scanPlanFiles();
        context.answer->setObjectsForKeys({{"plans", plans},
                                           {"folders", PlansLibrary::folders(plans)},
                                           {"folder_counts", PlansLibrary::folderCounts(plans)}});
    });
    addAPI("save"_S, [this](ApiHandlerContext& context) {
        // The "id" is optional here, which rules out addPlanAPI: without one a new plan is made,
        // and the answer tells its identifier.
        const PN<BaseString> identifier =
            library_.savePlan(text(context.parameters, "id"), text(context.parameters, "name"),
                              text(context.parameters, "folder"), planParameters(context.parameters));
        finish(context, answerWith("id", identifier), {"computation_parameters", "dive_parameters", "name"});
        if (identifier)
            notifyDidChange();
    });
    addPlanAPI("load"_S, Changes::No,
               [](PlansLibrary& library, const NN<BaseString>& identifier, const PN<BaseDictionary>&) {
                   return PN<BaseObject>(library.loadPlan(identifier));
               });
    addPlanAPI("status"_S, Changes::No, describeStatus);
    addPlanAPI(
        "rename"_S, Changes::Yes,
        [](PlansLibrary& library, const NN<BaseString>& identifier, const PN<BaseDictionary>& parameters) {
            // A key that the host leaves out arrives as null and changes nothing; an empty
            // "folder" takes the plan out of its folder.
            const bool isRenamed =
                library.renamePlan(identifier, text(parameters, "name"), text(parameters, "folder"));
            return answerWith("id", isRenamed ? PN<BaseString>(identifier) : nullptr);
        });
    addPlanAPI(
        "duplicate"_S, Changes::Yes,
        [](PlansLibrary& library, const NN<BaseString>& identifier, const PN<BaseDictionary>& parameters) {
            // The answer holds the identifier of the copy, not the one that was sent.
            return answerWith("id", library.duplicatePlan(identifier, text(parameters, "name")));
        });
    addPlanAPI("delete"_S, Changes::Yes,
               [](PlansLibrary& library, const NN<BaseString>& identifier, const PN<BaseDictionary>&) {
                   return answerWith("id",
                                     library.deletePlan(identifier) ? PN<BaseString>(identifier) : nullptr);
               });
    // Counts as no change, since the file is written outside the library's folder.
    addPlanAPI("export"_S, Changes::No,
               [](PlansLibrary& library, const NN<BaseString>& identifier, const PN<BaseDictionary>&) {
                   return answerWith("path", library.exportPlan(identifier));
               });
    addAPI("import"_S, [this](ApiHandlerContext& context) {
        const PN<BaseString> path = text(context.parameters, "path");
        // The plan gets a new identifier, which the host learns only from this answer.
        const PN<BaseString> identifier = path ? library_.importPlan(path.nonNull()) : nullptr;
        finish(context, answerWith("id", identifier), {"path"});
        if (identifier)
            notifyDidChange();
    });
    // Needs no library_, as the parameters come from the host and nothing is stored, so no
    // notification is sent either.
    addAPI("export_current"_S, [](ApiHandlerContext& context) {
        finish(context,
               answerWith("path", PlansLibrary::exportCurrentPlan(text(context.parameters, "name"),
                                                                  planParameters(context.parameters))),
               {"computation_parameters", "dive_parameters"});
    });
    // Gets the same notification, so that listeners needn't tell changes by the sync from those
    // made by the host.
    addSyncAPIs(library_, notifyDidChange);
}
