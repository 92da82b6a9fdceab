#include "Core/IO/HeadlessInterface/TokenFieldTarget.h"

#include "Core/Utility/DebugManager.h"
#include "Core/Utility/LockedPointer.h"

#include <utility>

namespace {
constinit LazyStaticPointer<TokenFieldTarget> sharedTarget([] { return makeObject<TokenFieldTarget>(); });

// Out of range when it is missing or too large.
int32_t indexParameter(const ApiHandlerContext& context, KeyRef key) {
    const int64_t index = BaseDictionary::int64ForKey(context.parameters, key, -1);
    return std::in_range<int32_t>(index) ? static_cast<int32_t>(index) : -1;
}
} // namespace

NN<TokenFieldTarget> TokenFieldTarget::sharedInstance() {
    return sharedTarget.get();
}

void TokenFieldTarget::registerAPIs() {
    addModelAPI("get_state"_S, [](TokenFieldModel&, ApiHandlerContext&) {});
    addModelAPI("set_query"_S, [](TokenFieldModel& model, ApiHandlerContext& context) {
        const PN<BaseString> query = BaseDictionary::stringForKey(context.parameters, "query");
        model.setQuery(query ? query.nonNull() : ""_S);
    });
    addModelAPI("accept_suggestion"_S, [](TokenFieldModel& model, ApiHandlerContext& context) {
        model.acceptSuggestion(indexParameter(context, "index"));
    });
    addModelAPI("remove_token"_S, [](TokenFieldModel& model, ApiHandlerContext& context) {
        model.removeToken(indexParameter(context, "index"));
    });
    addModelAPI("move_token"_S, [](TokenFieldModel& model, ApiHandlerContext& context) {
        model.moveToken(indexParameter(context, "from"), indexParameter(context, "to"));
    });
    addModelAPI("clear"_S, [](TokenFieldModel& model, ApiHandlerContext&) { model.clear(); });
    addModelAPI("submit"_S, [](TokenFieldModel& model, ApiHandlerContext& context) {
        context.answer->setObjectForKey(model.submit(), "result");
    });
}

void TokenFieldTarget::addModelAPI(const NN<BaseString>& name, Operation operation) {
    addAPI(name, [this, operation](ApiHandlerContext& context) {
        const PN<BaseString> field = BaseDictionary::stringForKey(context.parameters, "field");
        const PN<TokenFieldModel> model =
            uncheckedCast<TokenFieldModel>(BaseDictionary::objectForKey(models_, field));
        if (!model) {
            DebugManager::log(LogLevel::Warning, "Unknown token field %S", field);
            return context.rejectParameters({"field"});
        }
        operation(*model, context);
        context.answer->addEntriesFromDictionary(model->state());
    });
}
