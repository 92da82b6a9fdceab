/*
 * Takes a planning request as JSON text and answers with JSON text. Both exported functions go
 * through dispatch, which parses the request, makes a fresh interface object for it and lets
 * runAPI pick the method by name. Most of these methods first fill the shared computation and dive
 * parameters through readParameters, and gather faults in errors_. A method returns null when it
 * has no result, and any entry in errors_ turns the answer into one about invalid parameters.
 */
#include "Planning/LibraryIOInterface.h"

#include "Core/Configuration/BaseLocalizationManager.h"
#include "Core/Utility/DebugManager.h"
#include "Core/Utility/ExceptionGuard.h"
#include "Core/Utility/JSONParser.h"
#include "Core/Utility/TextFormat.h"
#include "Host/Halcyra.h"
#include "Model/CompositeUnit.h"
#include "Model/DivePlanGenerator.h"
#include "Model/DiveTableGenerator.h"
#include "Model/UnreadableValues.h"
#include "Planning/DivePlanChart.h"
#include "Planning/DiveTableToPDF.h"
#include "Planning/PlanParametersSummary.h"

#include <cstring>

// The exported functions

uint32_t callLibrary(const char* request, char* buffer, uint32_t* bufferSize) {
    // Checked before any work is done, as there would be nowhere to put the answer or its size.
    if (!buffer || !bufferSize)
        return static_cast<uint32_t>(LibraryResultCode::NoBuffer);
    BaseAutoreleasePool pool;
    const auto [code, text] = LibraryIOInterface::dispatch(request);
    const auto length = static_cast<uint32_t>(text->length());
    // The text needs one byte more for its terminator, hence >= and not >. The size handed back
    // doesn't count that byte: for a text of 100 bytes it is 100, and the buffer must have at
    // least 101. The request has already run by then, and runs again when the caller tries again.
    if (length >= *bufferSize) {
        *bufferSize = length;
        return static_cast<uint32_t>(LibraryResultCode::BufferTooSmall);
    }
    std::memcpy(buffer, text->bytes(), length + 1);
    return static_cast<uint32_t>(code);
}

// Calls back once, before it returns. The text belongs to a string of this call, so the callback
// must copy what it wants to keep. Any code but OK replaces the whole JSON answer with "Error" and
// the number.
void hcCallLibrary(const char* request, void (*answer)(const char* text)) {
    BaseAutoreleasePool pool;
    const auto [code, text] = LibraryIOInterface::dispatch(request);
    answer(code == LibraryResultCode::OK
               ? text->bytes()
               : BaseString::stringWithFormat("Error %u", static_cast<uint32_t>(code))->bytes());
}

// A request

namespace {
const char* reasonFor(LibraryResultCode code) {
    switch (code) {
    case LibraryResultCode::UnknownAPI:
        return "Requested API is not valid";
    case LibraryResultCode::APINotImplemented:
        return "Requested API is not implemented";
    case LibraryResultCode::InvalidParameters:
        return "Missing parameters";
    case LibraryResultCode::InvalidRequest:
        return "Input is not a valid JSON and/or is missing API";
    default:
        return "Unknown library error";
    }
}

// Builds the answer with either "Results" or a "Reason", never both, and gives the code a second
// time beside the text for callers that need it without parsing.
LibraryIOInterface::Answer writeResult(LibraryResultCode code, const PN<BaseDictionary>& result,
                                       const PN<BaseDictionary>& errors) {
    const auto answer = makeObject<BaseDictionary>();
    answer->setObjectForKey(static_cast<uint32_t>(code), "ResultCode");
    if (result)
        answer->setObjectForKey(result, "Results");
    else
        answer->setObjectForKey(reasonFor(code), "Reason");
    // hcCallLibrary answers the code alone. Parameters are logged where they are read.
    if (!result && !errors)
        DebugManager::log(LogLevel::Warning, "Planning request: %s", reasonFor(code));
    answer->setObjectForKey(errors, "Parameters");
    return {code, BaseObject::toStringWithFormat(answer, TextFormat::JSON)};
}
} // namespace

LibraryIOInterface::Answer LibraryIOInterface::dispatch(const char* request) {
    BaseAutoreleasePool pool;
    // Text that isn't a JSON object ends in the same check as one without "api" or "parameters".
    // Even an API that reads no parameters needs an empty object for them.
    const PN<BaseDictionary> call =
        asBaseDictionary(JSONParser::parseString(BaseString::stringWithBytes(request)));
    const PN<BaseString> api = BaseDictionary::stringForKey(call, "api");
    const PN<BaseDictionary> parameters = BaseDictionary::dictionaryForKey(call, "parameters");
    if (!api || !parameters)
        return writeResult(LibraryResultCode::InvalidRequest, nullptr, nullptr);

    // One object for each request, so that no parameters or errors of an earlier one are left in
    // it.
    LibraryIOInterface interface;
    auto code = LibraryResultCode::OK;
    PN<BaseDictionary> result;
    // A fault in a computation must not end the host's process. It answers like an API without a result.
    runGuardedForHost("planning request", [&] {
        // Inside the guard and before the API, so that a fault while loading the language is also
        // caught.
        if (const PN<BaseString> language = BaseDictionary::stringForKey(parameters, "user_language"))
            BaseLocalizationManager::sharedInstanceForApplication("Halcyra_iOS"_S)->loadLanguage(language);
        result = interface.runAPI(api->text(), parameters, code);
    });
    // Errors win over a result. An API may return one and still have noted a value it couldn't
    // read, and then the result is dropped.
    if (BaseDictionary::count(interface.errors_) > 0)
        return writeResult(LibraryResultCode::InvalidParameters, nullptr, interface.errors_);
    return writeResult(code, result, nullptr);
}

// Looks the name up in a table of member functions. It must match exactly, including case. The
// code is changed only for an unknown name; a method reports its own faults through errors_.
PN<BaseDictionary> LibraryIOInterface::runAPI(std::string_view name, const Parameters& parameters,
                                              LibraryResultCode& code) {
    struct API {
        std::string_view name;
        PN<BaseDictionary> (LibraryIOInterface::*run)(const Parameters&);
    };
    static constexpr API apis[] = {
        {"informations", &LibraryIOInterface::informations},
        {"divetable_multi", &LibraryIOInterface::diveTableMulti},
        {"dive_plan", &LibraryIOInterface::divePlan},
        {"dive_plan_chart", &LibraryIOInterface::divePlanChart},
        {"max_bottom_time", &LibraryIOInterface::maxBottomTime},
        {"plan_parameters_summary", &LibraryIOInterface::planParametersSummary},
        {"gas_blend_limits", &LibraryIOInterface::gasBlendLimits},
    };
    for (const API& api : apis)
        if (api.name == name)
            return (this->*api.run)(parameters);
    code = LibraryResultCode::UnknownAPI;
    return nullptr;
}

// Parameters

PN<BaseDictionary> LibraryIOInterface::requiredParameter(const Parameters& parameters, KeyRef key) {
    // Notes the fault under the key and goes on, so that the caller can look at the other
    // parameters too.
    const PN<BaseDictionary> parameter = BaseDictionary::dictionaryForKey(parameters, key);
    if (!parameter)
        errors_->setObjectForKey("Missing parameter"_S, key);
    return parameter;
}

namespace {
// Walks through what was sent beside the known settings and goes down only where a known setting
// is a group itself. The content of lists isn't compared. It only warns; the request goes on.
void logUnknownKeys(const PN<BaseDictionary>& sent, const PN<BaseDictionary>& known) {
    for (const auto& [key, value] : BaseDictionary::entries(sent)) {
        const PN<BaseObject> setting = BaseDictionary::objectForKey(known, key);
        if (!setting)
            DebugManager::log(LogLevel::Warning, "Ignoring %@, which is no parameter", key);
        else if (const PN<BaseDictionary> group = asBaseDictionary(setting))
            logUnknownKeys(asBaseDictionary(value), group);
    }
}

// A misspelt key can't be told from one of the host's own, and counts as absent: a lake in the mountains
// would lie at the sea.
void logUnknownKeys(const PN<BaseDictionary>& sent, const ComputationParameters& parameters) {
    // The known keys are those that the parameters write when they are saved, so a new setting is
    // known here as soon as it is saved.
    const NN<BaseDictionary> known = parameters.saveToDictionary();
    known->setObjectForKey(true, "Following_dives"); // stored only when there are any
    logUnknownKeys(sent, known);
}

// It is fine where one looks for the longest duration, but in a plan such a level lasts no time at all.
void logLevelsWithoutDuration(const PN<BaseDictionary>& dive) {
    // Warns only when the key is absent. A duration given as 0 passes without a word.
    for (const auto& item : BaseArray::items(BaseDictionary::arrayForKey(dive, "Instructions"))) {
        const PN<BaseDictionary> instruction = asBaseDictionary(item);
        const PN<BaseString> type = BaseDictionary::stringForKey(instruction, "Instruction_type");
        if (valueNamed(type, InstructionType::Level) == InstructionType::Level &&
            !BaseDictionary::objectForKey(instruction, "Duration"))
            DebugManager::log(LogLevel::Warning, "A level without \"Duration\" lasts 0 minutes");
    }
}
} // namespace

// Reads and checks both groups before it answers, instead of stopping at the first fault, so that
// the host learns of all of them at once. True only when errors_ is still empty at the end.
bool LibraryIOInterface::readParameters(const Parameters& parameters, KeyRef diveKey) {
    // Must exist before the groups are decoded, as it gathers the values that can't be read
    // meanwhile. Its errors are fetched once both are done.
    const UnreadableValues unreadable;
    const auto read = [&](DiveModelObjectAbstract& object, KeyRef key) {
        const PN<BaseDictionary> values = requiredParameter(parameters, key);
        if (values && !object.decodeFromDictionary(values))
            errors_->setObjectForKey("Invalid value in parameters list"_S, key);
    };
    read(*computation_, "Computation_parameters");
    read(*dive_, diveKey);
    errors_->addEntriesFromDictionary(unreadable.errors());
    logUnknownKeys(BaseDictionary::dictionaryForKey(parameters, "Computation_parameters"), *computation_);
    logUnknownKeys(BaseDictionary::dictionaryForKey(parameters, diveKey), dive_->saveToDictionary());
    // Adds what is out of range to the same errors. It runs even when decoding failed, so one
    // group's fault doesn't hide the other's.
    if (!computation_->validate(errors_))
        DebugManager::log(LogLevel::Info, "Invalid parameters in diverAndAdvancedParameters %@", errors_);
    if (!dive_->validate(errors_))
        DebugManager::log(LogLevel::Info, "Invalid parameters in diveParameters %@", errors_);
    if (BaseDictionary::count(errors_) == 0)
        return true;
    DebugManager::log(LogLevel::Error, "Invalid parameters %@", errors_);
    return false;
}

// A plan needs a depth to go to.
bool LibraryIOInterface::readPlanParameters(const Parameters& parameters) {
    if (!readParameters(parameters, "Diveplan_parameters"))
        return false;
    // Checked here and not in readParameters, because a dive table is made without instructions.
    // The callers may rely on a deepest instruction after this returns true.
    if (dive_->getDeepestInstruction())
        return true;
    errors_->setObjectForKey("Missing parameter"_S, "Instructions");
    DebugManager::log(LogLevel::Error, "Invalid parameters %@", errors_);
    return false;
}

// The APIs

PN<BaseDictionary> LibraryIOInterface::informations(const Parameters&) {
    // Reads nothing from the request, so the two templates show the parameters as a new object has
    // them.
    return BaseDictionary::dictionaryWithKeysAndValues({
        {"name", "Halcyra engine"},
        {"manufacturer", "Halcyra"},
        {"version", "1.5.0.0"},
        {"standard_gas_blends", GasBlend::standardGasBlends()},
        {"computation_parameters_template", computation_->encodeToDictionary()},
        {"dive_parameters_template", dive_->encodeToDictionary()},
        {"units_description", CompositeUnit::defaultUnitTemplates()},
    });
}

// Works for any document with the same constructor and the methods setDestination, loadTemplate
// and renderPDF. False means only that the layout couldn't be loaded: without a wish for a PDF, or
// after a fault while printing, it is true. The path of the file is added to the results in place.
template <class Document>
bool LibraryIOInterface::printResults(const Parameters& parameters, const NN<BaseDictionary>& results) const {
    if (!BaseDictionary::objectForKey(parameters, "IncludesPDF"))
        return true;
    const BaseAutoreleasePool pool;
    const auto document = makeObject<Document>(computation_, dive_, results,
                                               BaseDictionary::stringForKey(parameters, "User_language"));
    document->setDestination(BaseDictionary::stringForKey(parameters, "IncludesPDFDestination"));
    if (!document->loadTemplate(BaseDictionary::stringForKey(parameters, "IncludesPDF")))
        return false;
    // A fault in the layout must not cost the host its results.
    runGuarded("printing", [&] { results->addEntriesFromDictionary(document->renderPDF()); });
    return true;
}

PN<BaseDictionary> LibraryIOInterface::divePlan(const Parameters& parameters) {
    if (!readPlanParameters(parameters))
        return nullptr;
    logLevelsWithoutDuration(BaseDictionary::dictionaryForKey(parameters, "Diveplan_parameters"));
    // Computed before any printing, so the plan reaches the host even when its PDF can't be made.
    // That failure is only logged.
    const NN<BaseDictionary> results =
        makeObject<DivePlanGenerator>(computation_, dive_)->getResultDictionary();
    if (!printResults<DiveplanToPDF>(parameters, results))
        DebugManager::log(LogLevel::Error, "Unable to generate requested PDF document as the template was "
                                           "not found. Did you provide the path in the parameters ?");
    return results;
}

PN<BaseDictionary> LibraryIOInterface::diveTableMulti(const Parameters& parameters) {
    if (!readParameters(parameters, "Divetable_parameters"))
        return nullptr;
    // In seconds: steps of 5 minutes up to an hour, which makes twelve durations.
    constexpr double timeStep = 300, timeRange = 3600;
    const NN<BaseDictionary> results =
        makeObject<DiveTableGenerator>(computation_, dive_, timeStep, timeRange)->getResultDictionary();
    if (!printResults<DiveTableToPDF>(parameters, results))
        DebugManager::log(LogLevel::Error,
                          "Unable to generate the dive table's PDF: its template was not found");
    return results;
}

PN<BaseDictionary> LibraryIOInterface::divePlanChart(const Parameters& parameters) {
    if (!readPlanParameters(parameters))
        return nullptr;
    auto result = makeObject<BaseDictionary>();
    const auto generator = makeObject<DivePlanGenerator>(computation_, dive_);
    // Negative numbers are raised to 0 before the cast, since -1 would become 4294967295. An index
    // behind the last plan leaves the result without a "chart", which is no error.
    const int32_t index = std::max(0, BaseDictionary::intForKey(parameters, "plan_index"));
    if (const PN<ComputedDive> plan =
            ComputedDives::objectAtIndex(generator->getPlans(), static_cast<uint32_t>(index)))
        result->setObjectForKey(planChartData(*plan, *computation_, dive_->getWaterType()), "chart");
    return result;
}

// Finds the longest time at "depth" or, when the request has none, at the depth of the deepest
// instruction. readPlanParameters has made sure that there is one.
PN<BaseDictionary> LibraryIOInterface::maxBottomTime(const Parameters& parameters) {
    if (!readPlanParameters(parameters))
        return nullptr;
    // The one in readParameters ended with that call, so reading this number needs its own.
    const UnreadableValues unreadable;
    const double depth = DiveModelObjectAbstract::numberFromDictionary(
        parameters.nonNull(), "depth", dive_->getDeepestInstruction()->getDepth());
    errors_->addEntriesFromDictionary(unreadable.errors());
    constexpr double greatestDepth = 300;
    // Allows 0 to 300 m. The errors are looked at as well, because a value that couldn't be read
    // is noted there and not in the answer of validateDistance.
    if (!DiveModelObjectAbstract::validateDistance(depth, 0, greatestDepth, "depth", errors_) ||
        BaseDictionary::count(errors_) > 0)
        return nullptr;
    return DivePlanGenerator::computeMaxBottomTime(computation_, dive_, depth);
}

// Decodes without readParameters, so values aren't checked for their range and unknown keys aren't
// logged. When both groups of dive parameters are sent, those of the plan are used.
PN<BaseDictionary> LibraryIOInterface::planParametersSummary(const Parameters& parameters) {
    PN<BaseObject> dive = BaseDictionary::objectForKey(parameters, "Diveplan_parameters");
    if (!dive)
        dive = BaseDictionary::objectForKey(parameters, "Divetable_parameters");
    // The computation parameters are read only if the dive could be. One message covers both,
    // under the name of the API instead of a key.
    if (!dive_->decodeFromDictionary(asBaseDictionary(dive)) ||
        !computation_->decodeFromDictionary(
            BaseDictionary::dictionaryForKey(parameters, "Computation_parameters"))) {
        errors_->setObjectForKey("Missing or unreadable parameters"_S, "plan_parameters_summary");
        return nullptr;
    }
    return summarizePlanParameters(*computation_, *dive_);
}

PN<BaseDictionary> LibraryIOInterface::gasBlendLimits(const Parameters& parameters) {
    const UnreadableValues unreadable;
    const auto gas = makeObject<GasBlend>(0.21, 0.0);
    // Refuses a gas with less than 1 % or more than 100 % oxygen before its limits are worked out.
    // The dive parameters come under a key of their own here.
    if (!dive_->decodeFromDictionary(BaseDictionary::dictionaryForKey(parameters, "Dive_parameters")) ||
        !gas->decodeFromDictionary(BaseDictionary::dictionaryForKey(parameters, "Gas_blend")) ||
        rangeStatus(gas->getOxygenFraction(), 0.01, 1) != 0)
        return nullptr;
    // Values that couldn't be read though decoding went through end up here. They make dispatch
    // drop the limits returned below and answer with the errors.
    errors_->addEntriesFromDictionary(unreadable.errors());
    return BaseDictionary::dictionaryWithKeysAndValues({{"gas_blend_limits", dive_->getMODText(*gas)}});
}
