#pragma once

#include "Model/ComputationParameters.h"
#include "Model/DiveParameters.h"

// How a planning request ended. The answer carries the number as "ResultCode".
enum class LibraryResultCode : uint32_t {
    OK = 0,
    UnknownAPI = 3,
    APINotImplemented = 4,
    InvalidParameters = 5,
    InvalidRequest = 6,
    NoBuffer = 7,
    BufferTooSmall = 8,
};

// One planning request: {"api": "dive_plan", "parameters": {...}} in, {"ResultCode": 0, "Results": {...}}
// out. Requests share nothing, so several threads may plan at once.
class LibraryIOInterface {
public:
    struct Answer {
        LibraryResultCode code;
        NN<BaseString> text;
    };
    static Answer dispatch(const char* request);

private:
    using Parameters = PN<BaseDictionary>;

    PN<BaseDictionary> runAPI(std::string_view name, const Parameters& parameters, LibraryResultCode& code);

    // Each answers null when it has recorded an error.
    PN<BaseDictionary> informations(const Parameters& parameters);
    PN<BaseDictionary> diveTableMulti(const Parameters& parameters);
    PN<BaseDictionary> divePlan(const Parameters& parameters);
    PN<BaseDictionary> divePlanChart(const Parameters& parameters);
    PN<BaseDictionary> maxBottomTime(const Parameters& parameters);
    PN<BaseDictionary> planParametersSummary(const Parameters& parameters);
    PN<BaseDictionary> gasBlendLimits(const Parameters& parameters);

    // Fills computation_ and dive_ from valid parameters; records what is missing or out of range.
    bool readParameters(const Parameters& parameters, KeyRef diveKey);
    bool readPlanParameters(const Parameters& parameters);
    PN<BaseDictionary> requiredParameter(const Parameters& parameters, KeyRef key);

    // Prints the results when the host passed a layout for them, and adds the path of the file. False when
    // the layout can't be read.
    template <class Document>
    bool printResults(const Parameters& parameters, const NN<BaseDictionary>& results) const;

    const Owned<ComputationParameters> computation_ = makeObject<ComputationParameters>();
    const Owned<DiveParameters> dive_ = makeObject<DiveParameters>();
    const Owned<BaseDictionary> errors_ =
        makeObject<BaseDictionary>(); // messages by the key of the parameter
};
