/*
 * Turns each request into one edit of a day of dives. A registered change is wrapped by addChange,
 * which rebuilds the DiveDay from the request's two dictionaries, runs the change on it and
 * answers the whole day again. A change that answers false leads to a rejection that names the
 * parameters at fault.
 */
#include "Planning/DiveDayTarget.h"

#include "Planning/DiveDay.h"

namespace {
// No dive's index when it is absent, negative or no number.
uint32_t readIndex(const ApiHandlerContext& context) {
    const int32_t index = BaseDictionary::intForKey(context.parameters, "index", -1);
    // UINT32_MAX stands for "no such dive", so a bad index takes the same false answer as one past
    // the last dive.
    return index < 0 ? UINT32_MAX : static_cast<uint32_t>(index);
}
} // namespace

void DiveDayTarget::registerAPIs() {
    addChange("get"_S, [](DiveDay&, ApiHandlerContext&) { return true; });
    addChange("select"_S,
              [](DiveDay& day, ApiHandlerContext& context) { return day.select(readIndex(context)); });
    addChange("add"_S, [](DiveDay& day, ApiHandlerContext&) {
        day.addDive();
        return true;
    });
    addChange("remove"_S,
              [](DiveDay& day, ApiHandlerContext& context) { return day.removeDive(readIndex(context)); });
    addChange("keep_only"_S, [](DiveDay& day, ApiHandlerContext& context) {
        const uint32_t index = readIndex(context);
        // Without a usable index the selected dive is the one kept; an index past the last dive
        // still fails.
        return day.keepOnly(index == UINT32_MAX ? day.selectedIndex() : index);
    });
    addChange("set_surface_interval"_S, [](DiveDay& day, ApiHandlerContext& context) {
        const double seconds = BaseDictionary::doubleForKey(context.parameters, "surface_interval", -1);
        // The negated test also catches NaN, besides negative numbers and the -1 of a missing
        // value; 0 passes.
        if (!(seconds >= 0))
            context.rejectParameters({"surface_interval"});
        return seconds >= 0 && day.setSurfaceInterval(readIndex(context), seconds);
    });
}

void DiveDayTarget::addChange(const NN<BaseString>& name, Change change) {
    addAPI(name, [change](ApiHandlerContext& context) {
        auto day =
            DiveDay::fromPlan(BaseDictionary::dictionaryForKey(context.parameters, "computation_parameters"),
                              BaseDictionary::dictionaryForKey(context.parameters, "dive_parameters"));
        if (!day)
            return context.rejectParameters({"computation_parameters", "dive_parameters"});
        // The index is blamed only when the change has not already named another parameter, as
        // set_surface_interval does.
        if (change(*day, context))
            context.result = day->toDictionary();
        else if (context.rejected.empty())
            context.rejectParameters({"index"});
    });
}
