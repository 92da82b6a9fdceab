/*
 * Sends planning requests as JSON text through the library's C entry points and checks what a host
 * would see: the result code, the answer's text, the log and the state of the buffer. planRequest
 * puts the text of a request together, ask sends it with a buffer of its own, and resultsOf also
 * expects code 0 and returns the parsed "Results". The tables of cases compare parts of the
 * answer's text, so they depend on how the library prints JSON, with a blank on both sides of a
 * colon. The later tests read single values from the parsed results.
 */
#include "Core/Utility/BaseArray.h"
#include "Core/Utility/BaseDictionary.h"
#include "Core/Utility/JSONTest.h"
#include "Core/Utility/TestSupport.h"
#include "Host/Halcyra.h"

#include <gmock/gmock.h>

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

namespace {
// The code is a plain number because that is what callLibrary returns; 5, for example, is
// LibraryResultCode::InvalidParameters.
struct Answer {
    uint32_t code;
    std::string text;
};

// Takes a null request too, which goes on to the library as it is. The buffer has 8 << 20 =
// 8,388,608 bytes, so that BufferTooSmall doesn't get in the way of the code under test.
Answer ask(const char* request) {
    std::vector<char> buffer(8 << 20);
    auto size = static_cast<uint32_t>(buffer.size());
    const uint32_t code = callLibrary(request, buffer.data(), &size);
    // The string takes the bytes up to the first zero, before the buffer goes away. The vector
    // starts out zeroed, so an answer that was never written reads as an empty text.
    return {code, buffer.data()};
}

// A code other than 0 marks the test as failed, with the answer as its message, but doesn't stop
// it: the text is still parsed and searched for "Results".
PN<BaseDictionary> resultsOf(const char* request) {
    const auto [code, text] = ask(request);
    EXPECT_EQ(code, 0u) << text;
    return BaseDictionary::dictionaryForKey(parsed(text), "Results");
}

// One valid level: 30 m for 1500 s, which is 25 minutes. It has no comma at either end, so whoever
// puts it in a list adds the separators.
constexpr const char level[] = R"({"Instruction_type": "Level", "Depth": {"type": "distance", "value": 30},
    "Duration": {"type": "time", "value": 1500}})";

// Both dive and computation must be complete JSON values. The text in more follows the dive inside
// "parameters", so it has to bring its own leading comma: R"(, "depth": -3)" puts "depth" beside
// "Diveplan_parameters", not into it.
std::string planRequest(const char* api, const std::string& dive, const char* computation = "{}",
                        const char* more = "") {
    return std::string(R"({"api": ")") + api + R"(", "parameters": {"Computation_parameters": )" +
           computation + R"(, "Diveplan_parameters": )" + dive + more + "}}";
}
} // namespace

// Goes through the result codes for whole requests. Rows with code 0 stand next to the refused
// ones to show where the limit lies: "0.85" is read as a number, while "0,5" is an invalid object.
TEST(LibraryIOInterfaceTest, refusesWhatItCannotPlan) {
    const std::string levels = std::string(R"({"Instructions": [)") + level + "]}";
    // Adds members after the valid level. The comma is already here, so the value starts with its
    // key.
    const auto withValue = [](const char* value) {
        return std::string(R"({"Instructions": [)") + level + "], " + value + "}";
    };
    // Builds computation parameters with one earlier dive of one level. The argument supplies the
    // members that follow the level's type, such as a depth of 0.
    const auto after = [](const char* earlierLevel) {
        return std::string(R"({"Dives": [{"Instructions": [{"Instruction_type": "Level", )") + earlierLevel +
               "}]}]}";
    };
    // The row with "40/85" holds three rules at once: a null GF_low counts as 40, the text "0.85"
    // gives 85, and the 0.3 under the unknown key GF_high has no effect. Code 0 doesn't imply
    // usable results: gas_blend_limits answers 0 with "Unknown library error" when its
    // dictionaries are missing or O2_PP is 0.
    const struct {
        std::string request;
        uint32_t code;
        // A part of the answer that has to occur in it. Where it ends after an opening quote, as
        // for "GF_low", the wording of the message is left open.
        const char* text;
    } cases[] = {
        {"", 6, "Input is not a valid JSON and/or is missing API"},
        {"[1]", 6, "Input is not a valid JSON and/or is missing API"},
        {R"({"api": "dive_plan"})", 6, "Input is not a valid JSON and/or is missing API"},
        {R"({"api": "Dive_plan", "parameters": {}})", 3, "Requested API is not valid"},
        {R"({"api": "dive_plan", "parameters": {"Diveplan_parameters": 5}})", 5,
         R"("Diveplan_parameters" : "Missing parameter")"},
        {planRequest("dive_plan", "{}"), 5, R"("Instructions" : "Missing parameter")"},
        {planRequest("dive_plan", levels, R"({"Diver_parameters": {"GF_low": 7}})"), 5, R"("GF_low" : ")"},
        {planRequest("dive_plan", withValue(R"("Surface_altitude": null)"),
                     after(R"("Depth": {"type": "distance", "value": 0})").c_str()),
         0, R"("previous_dives" : [  ])"}, // without a depth the earlier dive doesn't count
        {planRequest("dive_plan", withValue(R"("Surface_altitude": 0, "Water_type": "Mud")"),
                     R"({"Diver_parameters": {"GF_low": null, "GF_hi": "0.85", "GF_high": 0.3}})"),
         0, R"("conservatism_value" : "40/85")"},
        {planRequest("max_bottom_time", levels, "{}", R"(, "depth": 1e9)"), 5, R"("depth" : ")"},
        {planRequest("max_bottom_time", levels, "{}", R"(, "depth": -3)"), 5, R"("depth" : ")"},
        {planRequest("max_bottom_time", levels, "{}", R"(, "depth": {"type": "distance", "value": 40})"), 5,
         R"("depth" : "Invalid object")"},
        {planRequest("plan_parameters_summary", "[]"), 5, "Missing or unreadable parameters"},
        {R"({"api": "gas_blend_limits", "parameters": {}})", 0, "Unknown library error"},
        {R"({"api": "gas_blend_limits", "parameters": {"Dive_parameters": {}, "Gas_blend": {"O2_PP": 0}}})",
         0, "Unknown library error"},
        {R"({"api": "gas_blend_limits", "parameters": {"Dive_parameters": {}, "Gas_blend": {"O2_PP": "0,5"}}})",
         5, R"("O2_PP" : "Invalid object")"},
    };
    // The checks don't stop at a failure, so one run reports each row that differs, together with
    // its request.
    for (const auto& [request, code, text] : cases) {
        const Answer answer = ask(request.c_str());
        EXPECT_EQ(answer.code, code) << request;
        EXPECT_THAT(answer.text, HasSubstr(text)) << request;
    }
}

// Read as absent, these would give a plan for another dive.
TEST(LibraryIOInterfaceTest, refusesWhatItCannotRead) {
    // The empty defaults let a row fill just the place it tests, while the rest of the request
    // stays valid. A value that is wrong must therefore be the cause of the refusal.
    const struct {
        const char* key;
        // Members that follow "Instructions", with a leading comma.
        const char* dive = "";
        // The inside of the computation parameters, without the braces, which the loop adds.
        const char* computation = "";
        // Stands before the valid level in the same list, so it ends with a comma. The good level
        // after it shows that one unreadable row is enough to refuse the dive.
        const char* firstLevel = "";
        const char* inside = nullptr; // the error of the value in that list
    } rows[] = {
        {"Surface_altitude", R"(, "Surface_altitude": 3000)"},
        {"Surface_altitude", R"(, "Surface_altitude": {"type": "distance"})"},
        {"Surface_interval_duration", R"(, "Surface_interval_duration": "60")"},
        {"Contingency_depth", R"(, "Contingency_depth": {"value": null})"},
        {"Pressure_at_sea_level", R"(, "Pressure_at_sea_level": {"type": "time", "value": 9e4})"},
        {"Water_type", R"(, "Water_type": 2)"},
        {"Gas_blends_available", R"(, "Gas_blends_available": ["EAN 32"])"},
        {"Cylinders", R"(, "Cylinders": {"water_volume": 5})"},
        {"Cylinders", R"(, "Cylinders": [{"fill_pressure": {"type": "pressure", "value": 1e7}}])", "", "",
         R"("fill_pressure" : "Invalid object")"},
        {"Cylinders", R"(, "Cylinders": [{"gas_blend": "EAN 32"}])", "", "",
         R"("gas_blend" : "Invalid object")"},
        {"GF_hi", "", R"("Diver_parameters": {"GF_hi": {"type": "fraction", "value": 0.3}})"},
        {"GF_low", "", R"("Diver_parameters": {"GF_low": "0,2"})"},
        {"O2_metabolic_rate", "", R"("Diver_parameters": {"Parameters_M": {"O2_metabolic_rate": 0.02}})"},
        {"Dives", "", R"("Dives": {"Instructions": []})"},
        {"Dives", "", R"("Dives": [null])"},
        {"Dives", "", R"("Dives": [{"instructions": []}])", "", R"("Instructions" : "Missing parameter")"},
        {"Dives", "", R"("Dives": [{"Instructions": null}])", "", R"("Instructions" : "Missing parameter")"},
        {"Dives", "", R"("Dives": [{"Instructions": [{"Depth": 40}]}])", "", R"("Depth" : "Invalid object")"},
        {"Dives", "", R"("Dives": [{"Instructions": [{"Depth": null, "Duration": 1500}]}])", "",
         R"("Duration" : "Invalid object")"},
        {"Instructions", "", "", R"({"Depth": 40},)", R"("Depth" : "Invalid object")"},
        {"Instructions", "", "", "null,"},
        {"Instructions", "", "", R"({"Depth": {"type": "distance"}},)", R"("Depth" : "Invalid object")"},
        {"Instructions", "", "", R"({"Depth": null, "Duration": {"type": "time", "value": null}},)",
         R"("Duration" : "Invalid object")"},
        {"Instructions", "", "", R"({"depth": {"type": "distance", "value": 40}},)",
         R"("Depth" : "Missing parameter")"},
    };
    for (const auto& row : rows) {
        // With "null," as the first level this becomes {"Instructions": [null,{...}]}, where the
        // second entry is the valid level.
        const std::string dive =
            std::string(R"({"Instructions": [)") + row.firstLevel + level + "]" + row.dive + "}";
        const std::string computation = std::string("{") + row.computation + "}";
        const Answer answer = ask(planRequest("dive_plan", dive, computation.c_str()).c_str());
        EXPECT_EQ(answer.code, 5u) << dive << computation;
        const std::string list = std::string("\"") + row.key + R"(" : "Invalid object")";
        // An error inside a list is reported twice: the list by its key, and the value by its own.
        // Without an inner error, the braces in the expected text make sure that this key is the
        // single entry of "Parameters". This also shows that a value nested in a dictionary, such
        // as GF_low in "Diver_parameters", is reported directly under its own name.
        if (row.inside)
            EXPECT_THAT(answer.text, AllOf(HasSubstr(list), HasSubstr(row.inside)));
        else
            EXPECT_THAT(answer.text, HasSubstr(R"("Parameters" : { )" + list + " }"));
    }
}

// A host's rows that aren't filled in yet, and values that the diver left empty.
TEST(LibraryIOInterfaceTest, plansWithoutWhatIsNull) {
    BaseAutoreleasePool pool;
    // Gives the results as JSON text, so that two plans can be compared as a whole. Levels go
    // before the valid one and end with a comma; more starts with one.
    const auto plansOf = [](const std::string& levels, const char* more, const char* computation) {
        const std::string dive = R"({"Instructions": [)" + levels + level + "]" + more + "}";
        return json(resultsOf(planRequest("dive_plan", dive, computation).c_str()));
    };
    // The plan for the valid level alone. Each row below has to give exactly this text, so an
    // empty row that added even a minute would show.
    const std::string plans = plansOf("", "", "{}");
    // Here computation includes its braces. A row without a depth drops out along with its
    // duration: the 600 s in the first row must not add 10 minutes. A quantity without a value
    // passes as "Contingency_depth", though the test above has it refused as "Surface_altitude".
    const struct {
        const char* levels = "";
        const char* dive = "";
        const char* computation = "{}";
    } rows[] = {
        {R"({"Depth": null, "Duration": {"type": "time", "value": 600}},)"},
        {R"({"Instruction_type": "Surface", "Depth": {"type": "distance"}},)"},
        {"", R"(, "Contingency_depth": {"type": "distance"},
            "Contingency_time": {"type": "time", "value": null})"},
        {"", R"(, "Gas_blends_available": [null, {"O2_PP": 0.21, "Switch_depth": {"type": "distance"}}],
            "Gas_blends_available_diluent": [null], "Cylinders": [null])"},
        {"", "", R"({"Dives": [{"Instructions": [{"Depth": null}]}], "Following_dives": [null]})"},
    };
    for (const auto& [levels, dive, computation] : rows)
        EXPECT_EQ(plansOf(levels, dive, computation), plans) << levels << dive << computation;
}

// Both are allowed, and both give a harmless plan for a dive that isn't.
TEST(LibraryIOInterfaceTest, logsWhatMakesAnotherDive) {
    const LogCapture log;
    // "CCR" is no name that "Dive_mode" knows, the altitude's key is "Surface_altitude", and the
    // level has no duration. None of the three is an error, so the log is the one place that tells
    // the host.
    const char* deep =
        R"({"Dive_mode": "CCR", "Altitude": 2000, "Instructions": [{"Depth": {"type": "distance", "value": 40}}]})";
    EXPECT_EQ(ask(planRequest("max_bottom_time", deep).c_str()).code, 0u);
    EXPECT_THAT(log.text(), HasSubstr(R"("Dive_mode" holds an unknown name and counts as its default)"));
    EXPECT_THAT(log.text(), HasSubstr(R"(Ignoring "Altitude", which is no parameter)"));
    // This has to come before the dive_plan request, which does log a message with "Duration" for
    // the same dive.
    EXPECT_THAT(log.text(), Not(HasSubstr("Duration")));
    EXPECT_EQ(ask(planRequest("dive_plan", deep).c_str()).code, 0u);
    EXPECT_THAT(log.text(), HasSubstr(R"(A level without "Duration" lasts 0 minutes)"));
}

// The size goes in as the room in the buffer and counts the zero at the end of the text. A call
// that fails for want of a buffer or of room leaves the size as it was.
TEST(LibraryIOInterfaceTest, fillsTheHostsBuffer) {
    constexpr char request[] = R"({"api": "nothing", "parameters": {}})";
    uint32_t size = 5;
    EXPECT_EQ(callLibrary(request, nullptr, &size), 7u);
    EXPECT_EQ(size, 5u);
    const LogCapture log;
    // A null request is answered like one that isn't JSON, with InvalidRequest, and the reason is
    // logged as well.
    EXPECT_EQ(ask(nullptr).code, 6u);
    EXPECT_THAT(log.text(), HasSubstr("Planning request: Input is not a valid JSON"));

    const std::string whole = ask(request).text;
    // Has exactly the room that the text and its final zero need. The 'x' in each byte shows
    // whether a refused call wrote to the buffer.
    std::vector<char> buffer(whole.size() + 1, 'x');
    size = static_cast<uint32_t>(whole.size());
    EXPECT_EQ(callLibrary(request, buffer.data(), &size), 8u); // no room for the end of the text
    EXPECT_EQ(size, whole.size());
    EXPECT_EQ(buffer[0], 'x');
    // One byte more than before is enough, and the code is now that of the request itself, 3 for
    // an unknown API.
    size = static_cast<uint32_t>(buffer.size());
    EXPECT_EQ(callLibrary(request, buffer.data(), &size), 3u);
    EXPECT_EQ(buffer.data(), whole);

    // Static because a lambda that is passed as a plain function pointer can't capture a local
    // variable.
    static std::string answer;
    // The callback gets "Error 3" instead of the JSON text with the code, and has run by the time
    // the call returns.
    hcCallLibrary(request, [](const char* text) { answer = text; });
    EXPECT_EQ(answer, "Error 3");
}

TEST(LibraryIOInterfaceTest, describesAPlanForLists) {
    BaseAutoreleasePool pool;
    // The second level lasts 90 s, or 1.5 minutes, which the summary shows as 2 min. Its gas is
    // named "Oxygen" and comes out as OXYGEN; the first level names none and gets AIR. Oxygen is
    // first among the available gases, yet the summary lists AIR first.
    const std::string dive = std::string(R"({"Instructions": [)") + level + R"(, {"Instruction_type": "Level",
        "Depth": {"type": "distance", "value": 6}, "Duration": {"type": "time", "value": 90}, "GasBlend":
        "Oxygen"}], "Gas_blends_available": [{"O2_PP": 1, "N2_PP": 0, "He_PP": 0},
        {"O2_PP": 0.21, "N2_PP": 0.79, "He_PP": 0}]})";
    const PN<BaseDictionary> summary = resultsOf(planRequest("plan_parameters_summary", dive).c_str());
    // The key has to be in the summary, as the string is used without a check for null.
    const auto text = [&](KeyRef key) {
        return std::string(BaseDictionary::stringForKey(summary, key)->text());
    };
    EXPECT_EQ(text("levels"), "30 m · 25 min · AIR, 6 m · 2 min · OXYGEN");
    EXPECT_EQ(text("gases"), "AIR, OXYGEN");
    // This and the next line hold the defaults, as the request gives no gradient factors, water or
    // altitude.
    EXPECT_EQ(text("conservatism"), "GF 50/75");
    EXPECT_EQ(text("conditions"), "SALT_WATER · 0 m");
}

TEST(LibraryIOInterfaceTest, chartsAPlan) {
    BaseAutoreleasePool pool;
    const std::string dive = std::string(R"({"Instructions": [)") + level + "]}";
    const PN<BaseDictionary> chart = BaseDictionary::dictionaryForKey(
        resultsOf(planRequest("dive_plan_chart", dive, "{}", R"(, "plan_index": -3)").c_str()), "chart");
    // The time axis of the chart. The other series are read by the same index, so each needs as
    // many entries as this one.
    const PN<BaseArray> times = BaseDictionary::arrayForKey(chart, "t");
    for (const char* name : {"depth", "ceiling_gf100", "ceiling_gf", "tissue"})
        EXPECT_EQ(BaseArray::count(BaseDictionary::arrayForKey(chart, BaseString::stringWithBytes(name))),
                  BaseArray::count(times));
    EXPECT_EQ(BaseArray::doubleAtIndex(times, 0), 0);
    EXPECT_EQ(BaseDictionary::doubleForKey(chart, "max_depth"), 30);
    EXPECT_EQ(BaseArray::doubleAtIndex(times, BaseArray::count(times) - 1),
              BaseDictionary::doubleForKey(chart, "duration"));
    // The diver keeps below the ceiling of his gradient factors, as far as stops are rounded.
    const PN<BaseArray> depths = BaseDictionary::arrayForKey(chart, "depth");
    const PN<BaseArray> ceilings = BaseDictionary::arrayForKey(chart, "ceiling_gf");
    // The 0.15 m allow for the rounding: at a ceiling of 6 m a depth of 5.9 m passes, since 6.05
    // is not below 6, and 5.8 m fails.
    for (uint32_t i = 0; i < BaseArray::count(times); ++i)
        EXPECT_GE(BaseArray::doubleAtIndex(depths, i) + 0.15, BaseArray::doubleAtIndex(ceilings, i))
            << BaseArray::doubleAtIndex(times, i);
    // An index past the last plan isn't an error: the code stays 0 and the results are empty. The
    // negative index above still gives a chart.
    EXPECT_EQ(BaseDictionary::count(
                  resultsOf(planRequest("dive_plan_chart", dive, "{}", R"(, "plan_index": 1)").c_str())),
              0u);
}
