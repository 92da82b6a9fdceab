/*
 * Keeps the briefing of one dive as a dictionary and gives it typed access, a short header for
 * lists and a check of its contents. A briefing starts from a site or from an existing record,
 * which must pass the tests in withRecord; the finer checks wait until validate is called. The
 * accessors read the record afresh each time, so changes made through record() or the setters show
 * at once. The plan has two forms, told apart by isDivePlan, and both validate and header branch
 * on it.
 */
#include "Briefings/DiveBriefing.h"

#include "Core/Cryptography/BaseUUID.h"
#include "Model/ComputationParameters.h"
#include "Model/DiveInstruction.h"
#include "Model/DiveParameters.h"
#include "Sketch/RecordChecks.h"

#include <algorithm>

namespace {
constexpr std::string_view preDiveChecks[] = {"BWRAF", "BAR", "START", "GUE", "none"};
constexpr std::string_view planKinds[] = {"simple", "diveplan"};
// The shared upper bound for the date of the dive and the times of tides.
constexpr double latestDate = 1e11;

// A missing kind, or one that isn't a string, counts as not being an engine plan, so such a plan
// is treated as a simple one.
bool isDivePlan(const PN<BaseDictionary>& plan) {
    const PN<BaseString> kind = asBaseString(BaseDictionary::objectForKey(plan, "kind"));
    return kind && kind->text() == "diveplan";
}

// Decodes into a throwaway object, just to learn whether it works; the plan itself keeps its
// dictionaries. A missing dictionary counts as failure.
template <class Parameters>
bool decodes(const PN<BaseDictionary>& plan, KeyRef key) {
    const PN<BaseDictionary> dictionary = BaseDictionary::dictionaryForKey(plan, key);
    return dictionary && makeObject<Parameters>()->decodeFromDictionary(dictionary);
}

void validateConditions(const RecordCheck& conditions) {
    conditions.range("visibility", 0, 1000);
    conditions.range("water_temperature", -3, 45);
    conditions.count("slack_times", 20);
    conditions.count("tide_times", 20);
    conditions.text("tide_source");
    conditions.forEach("tide_times", [](const RecordCheck& tide) {
        tide.range("time", 0, latestDate);
        tide.text("kind");
        return true;
    });
    // The weather may be one string or a list of them, so the list is checked only when there is
    // no single string.
    if (!conditions.string("weather"))
        conditions.strings("weather", 10);
    conditions.text("current_strength");
    conditions.text("visibility_band");
    conditions.text("sea_state");
    conditions.child("current").angle("direction");
    conditions.child("current").range("strength", 0, 10);
}

void validatePlan(const RecordCheck& plan) {
    plan.name("kind", planKinds);
    if (isDivePlan(plan.record())) {
        // Both parts must decode. Whichever fails, the error is added once, under
        // "dive_parameters".
        if (!decodes<ComputationParameters>(plan.record(), "computation_parameters") ||
            !decodes<DiveParameters>(plan.record(), "dive_parameters"))
            plan.add("dive_parameters", RecordError::wrongType);
        // An engine plan has its depths and times inside its parameters, so the ranges below are
        // for simple plans only.
        return;
    }
    plan.range("max_depth", 0, 400);
    plan.range("max_time", 0, 86400);
    plan.range("turn_pressure", 0, 400);
    plan.range("surfacing_pressure", 0, 400);
    plan.child("safety_stop").range("depth", 0, 30);
    plan.child("safety_stop").range("duration", 0, 3600);
}
} // namespace

// The site is copied, so later edits to the library's site don't alter this briefing. Plan,
// conditions and roster are left out and can be added afterwards.
DiveBriefing::DiveBriefing(const NN<SiteBriefing>& site, double date, double utcOffset)
    : DiveBriefing(NN<BaseDictionary>(BaseDictionary::dictionaryWithKeysAndValues({
          {"format", "divebriefing"_S},
          {"version", 1},
          {"id", BaseUUID::create()},
          {"name", site->name()},
          {"created", SiteBriefing::currentTime()},
          {"modified", SiteBriefing::currentTime()},
          {"date", date},
          {"utc_offset", utcOffset},
          {"site", copyOf<BaseDictionary>(*site->record())},
      }))) {}

// Tests the caller's dictionary first, so nothing is copied for a record that is refused. The
// briefing returned holds a copy, and its setters leave the caller's dictionary alone.
PN<DiveBriefing> DiveBriefing::fromDictionary(const PN<BaseDictionary>& dictionary) {
    const PN<DiveBriefing> briefing = withRecord(dictionary);
    return briefing ? withRecord(copyOf<BaseDictionary>(*dictionary)) : nullptr;
}

// Wraps the given dictionary itself, so setters write into it. Only the format and the id are
// tested here.
PN<DiveBriefing> DiveBriefing::withRecord(const PN<BaseDictionary>& record) {
    const PN<BaseString> format = asBaseString(BaseDictionary::objectForKey(record, "format"));
    if (!format || format->text() != "divebriefing" ||
        !isSafeRecordId(asBaseString(BaseDictionary::objectForKey(record, "id"))))
        return nullptr;
    return makeObject<DiveBriefing>(record.nonNull());
}

// Relies on the id test in withRecord; a record that loses its id afterwards breaks this.
NN<BaseString> DiveBriefing::id() const {
    return BaseDictionary::stringForKey(record_, "id").nonNull();
}

double DiveBriefing::modified() const {
    return BaseDictionary::numberForKey(record_, "modified", 0, BaseObject::NumberTexts::Accept);
}

PN<SiteBriefing> DiveBriefing::site() const {
    return SiteBriefing::withRecord(BaseDictionary::dictionaryForKey(record_, "site"));
}

// Replaces the whole plan, so the fields of an earlier simple plan are gone.
void DiveBriefing::setPlan(const PN<BaseDictionary>& computationParameters,
                           const PN<BaseDictionary>& diveParameters) {
    record_->setObjectForKey(BaseDictionary::dictionaryWithKeysAndValues({
                                 {"kind", "diveplan"_S},
                                 {"computation_parameters", computationParameters},
                                 {"dive_parameters", diveParameters},
                             }),
                             "plan");
}

NN<BaseDictionary> DiveBriefing::header() const {
    const auto header = makeObject<BaseDictionary>();
    for (const KeyRef key :
         {KeyRef("id"), KeyRef("name"), KeyRef("folder"), KeyRef("date"), KeyRef("utc_offset"),
          KeyRef("group"), KeyRef("dive_of_day"), KeyRef("created"), KeyRef("modified")})
        header->setObjectForKey(BaseDictionary::objectForKey(record_, key), key);
    const PN<BaseDictionary> site = BaseDictionary::dictionaryForKey(record_, "site");
    header->setObjectForKey(asBaseString(BaseDictionary::objectForKey(site, "id")), "site_id");
    header->setObjectForKey(asBaseString(BaseDictionary::objectForKey(site, "name")), "site_name");
    header->setObjectForKey(BaseDictionary::dictionaryForKey(site, "location"), "location");
    const PN<BaseDictionary> plan = BaseDictionary::dictionaryForKey(record_, "plan");
    // An engine plan gets its depth worked out from its instructions, while a simple plan has it
    // as a stored number.
    header->setDoubleForKey(
        isDivePlan(plan) ? planMaxDepth(plan) : BaseDictionary::numberForKey(plan, "max_depth"), "max_depth");
    header->setObjectForKey(BaseDictionary::dictionariesForKey(record_, "roster").size(), "roster_count");
    return header;
}

// Collects all errors in one dictionary, keyed by the path of the field, and leaves the record as
// it is.
NN<BaseDictionary> DiveBriefing::validate() const {
    const NN<BaseDictionary> errors = makeObject<BaseDictionary>();
    const RecordCheck briefing(record_, "", errors);
    if (!isSafeRecordId(briefing.string("id")))
        briefing.add("id", RecordError::missing);
    if (!briefing.string("name"))
        briefing.add("name", RecordError::missing);
    if (const PN<SiteBriefing> embedded = site()) {
        // The site's paths are relative to the site, so they get a prefix here: "name" becomes
        // "site.name" and can't be mistaken for the briefing's own name.
        for (const auto& [path, error] : BaseDictionary::entries(embedded->validate()))
            errors->setObjectForKey(error, BaseString::stringWithFormat("site.%S", path));
    } else {
        briefing.add("site", RecordError::missing);
    }
    briefing.range("date", 0, latestDate);
    briefing.range("utc_offset", -50400, 50400);
    briefing.range("dive_of_day", 0, 20);
    briefing.name("pre_dive_check", preDiveChecks);
    briefing.strings("dive_types", 10);
    briefing.strings("checks_covered", 50);
    validateConditions(briefing.child("conditions"));
    // A plan is optional: without one there is no error, whereas a missing site is reported above.
    if (const RecordCheck plan = briefing.child("plan"); plan.record())
        validatePlan(plan);
    briefing.count("roster", 200);
    briefing.forEach("roster", [](const RecordCheck& diver) {
        diver.range("start_pressure", 0, 400);
        diver.range("end_pressure", 0, 400);
        diver.range("buddy_group", 0, 1000);
        return true;
    });
    // Goes over whatever keys the record has, so fields unknown to the checks above are limited in
    // size too. The site and the plan are left to their own checks.
    for (const auto& [key, value] : BaseDictionary::entries(record_)) {
        const PN<BaseString> name = asBaseString(key);
        if (name && name->text() != "site" && name->text() != "plan")
            limitJsonSize(value, name->text(), {.startDepth = 1}, errors);
    }
    return errors;
}

LiteralString DiveBriefing::getClass() const {
    return "DiveBriefing";
}

// Only level instructions count. With levels at 30, 18 and 5 the result is 30; a plan without
// levels gives 0, just like one that can't be decoded.
double planMaxDepth(const PN<BaseDictionary>& plan) {
    const auto parameters = makeObject<DiveParameters>();
    const PN<BaseDictionary> dictionary = BaseDictionary::dictionaryForKey(plan, "dive_parameters");
    double greatest = 0;
    if (dictionary && parameters->decodeFromDictionary(dictionary))
        for (const auto& instruction : DiveParameters::Instructions::items(parameters->getInstructions()))
            if (instruction->getInstructionType() == InstructionType::Level)
                greatest = std::max(greatest, instruction->getDepth());
    return greatest;
}
