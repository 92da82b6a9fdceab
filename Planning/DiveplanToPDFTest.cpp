/*
 * Tests the printed plan in two ways. The first tests build the content from hand-made dives and
 * compare the rows of single sections as JSON text, without a layout or a file. The later ones
 * send whole requests through hcCallLibrary, let it write a PDF into the test's folder and read
 * the words back with pdftotext. These need the layouts in a Templates folder beside the test
 * program.
 */
#include "Planning/DiveplanToPDF.h"

#include "Core/IO/FileTest.h"
#include "Core/Utility/JSONTest.h"
#include "Core/Utility/TestSupport.h"
#include "Host/Halcyra.h"
#include "Platform/Environment.h"

#include <gmock/gmock.h>

using testing::ElementsAre;
using testing::HasSubstr;

namespace {
NN<DiveParameters> diveAfter(double surfaceInterval) {
    auto dive = makeObject<DiveParameters>();
    dive->setSurfaceIntervalDuration(surfaceInterval);
    return dive;
}

// A computed dive without phases.
NN<BaseDictionary> variant(const char* identifier) {
    const auto dive = makeObject<ComputedDive>();
    dive->setIdentifier(BaseString::stringWithBytes(identifier));
    return dive->encodeToDictionary().nonNull();
}

// Encodes the dive at each call, so changes made to it between two calls show up in the next
// content. The results hold just this plan, which puts its block first in the left column.
NN<BaseDictionary> contentOf(const NN<ComputedDive>& dive, const char* language = "en") {
    const auto plans = BaseArray::arrayWithObjects({dive->encodeToDictionary()});
    return makeObject<DiveplanToPDF>(makeObject<ComputationParameters>(), makeObject<DiveParameters>(),
                                     BaseDictionary::dictionaryWithKeysAndValues({{"dive_plans", plans}}),
                                     BaseString::stringWithBytes(language))
        ->buildContent();
}

// Gives the blocks of one column in the order of printing.
std::vector<PN<BaseDictionary>> blocks(const NN<BaseDictionary>& content, KeyRef column) {
    std::vector<PN<BaseDictionary>> found;
    for (const auto& block : BaseArray::items(
             BaseDictionary::arrayForKey(BaseDictionary::dictionaryForKey(content, column), "sections")))
        found.push_back(asBaseDictionary(block));
    return found;
}

// The rows of a section, each in a line of its own.
std::string rows(const PN<BaseDictionary>& block, KeyRef section) {
    // A section that isn't there gives an empty string, which the tests use to check that it was
    // left out.
    std::string text;
    for (const auto& row : BaseArray::items(BaseDictionary::arrayForKey(block, section)))
        text += json(row) + '\n';
    return text;
}
} // namespace

TEST(DiveplanToPDF, listsWhatTheDiverDoes) {
    BaseAutoreleasePool pool;
    // The dive is built phase by phase and covers the row rules: a change during a descent, a
    // change at a stop, ascents before, between and after stops, and a safety stop.
    const auto dive = makeObject<ComputedDive>();
    const auto air = makeObject<GasBlend>(0.21, 0.0);
    const auto nitrox = makeObject<GasBlend>(0.5, 0.0);
    double time = 0;
    // The first phase begins at 18 m and not at the surface, so that its start row has a depth and
    // a pressure of its own.
    double lastDepth = 18;
    // Each phase starts where and when the one before ended, so the calls must stand in the order
    // of the dive.
    const auto add = [&](PhaseType type, double depth, double duration, const NN<GasBlend>& gas) {
        const auto phase = makeObject<Phase>(Phase::Segment{.type = type,
                                                            .startDepth = lastDepth,
                                                            .startTime = time,
                                                            .endDepth = depth,
                                                            .duration = duration,
                                                            .surfacePressure = 101325});
        phase->setGasBlend(gas, WaterType::Salt1030);
        // Marks each descent and each decompression stop as a gas change, whether or not the gas
        // differs from the one before.
        phase->setHasGasSwitch(type == PhaseType::Descent || type == PhaseType::DecoStop);
        dive->addPhase(phase);
        time += duration;
        lastDepth = depth;
    };
    add(PhaseType::Descent, 40, 60, air); // the change is due at 18 m
    add(PhaseType::Level, 40, 1470, air);
    add(PhaseType::Ascent, 21, 60, air);
    add(PhaseType::DecoStop, 21, 180, nitrox);
    add(PhaseType::Ascent, 4.5, 60, nitrox); // to the next stop: left out
    add(PhaseType::SafetyStop, 4.5, 185, nitrox);
    add(PhaseType::Ascent, 3, 60, nitrox);
    add(PhaseType::Ascent, 0, 60, nitrox);
    // Nine rows would come from eight phases and one extra start row. The ascents to 4.5 m and 3 m
    // are left out, which leaves seven. The runtimes are rounded: the level ends after 1530
    // seconds, or 25.5 minutes, and shows 26.
    const std::string expected = R"rows([{"style":"GasSwitch_air"},"18 m","","( 0 )","Luft","0.59"]
["","40 m","","( 1 )","Luft","1.05"]
["","40 m","","( 26 )","Luft","1.05"]
["","21 m","","( 26 )","Luft","1.05"]
[{"style":"GasSwitch_nitrox"},"21 m","03:00","( 30 )","Nitrox 50","1.54"]
["","4.5 m","03:05","( 34 )","Nitrox 50","0.72"]
["","0 m","","( 36 )","Nitrox 50","0.65"]
)rows";
    EXPECT_EQ(rows(blocks(contentOf(dive, "de"), "schedules-left").at(0), "values"), expected);
    // Must be set before the content is built, since the texts are made in the units of the thread
    // at that time. 40 m is 131.2 ft and prints without a decimal.
    const UnitsModeScope imperial(UnitsMode::Imperial);
    EXPECT_THAT(rows(blocks(contentOf(dive), "schedules-left").at(0), "values"),
                HasSubstr(R"(["","131 ft","",)"));
}

TEST(DiveplanToPDF, saysWhenAScheduleIsNotWhole) {
    BaseAutoreleasePool pool;
    // A dive without phases counts as computed until it has an issue. Its default title is that of
    // the normal plan.
    const auto dive = makeObject<ComputedDive>();
    PN<BaseDictionary> block = blocks(contentOf(dive), "schedules-left").at(0);
    EXPECT_EQ(rows(block, "title") + rows(block, "oxygen_exposure"), "[\"Normal\"]\n[\"CNS 0 % · OTU 0\"]\n");
    // One issue is enough to replace the oxygen exposure with a second title row.
    dive->addIssue({.reason = "STOP_WITHOUT_END"_S});
    block = blocks(contentOf(dive), "schedules-left").at(0);
    EXPECT_EQ(rows(block, "title") + rows(block, "oxygen_exposure"),
              "[\"Normal\"]\n[\"Dive not computed\"]\n");
}

TEST(DiveplanToPDF, showsCylindersElseTheGasNeeded) {
    BaseAutoreleasePool pool;
    const auto dive = makeObject<ComputedDive>();
    // With neither cylinders nor required gas there is no gas section at all.
    EXPECT_EQ(rows(blocks(contentOf(dive), "schedules-left").at(0), "gas_header"), "");
    // Pressures are in pascals, so 15.5e6 prints as 155 bar. The second cylinder has an empty name
    // and no pressures: it shows its gas alone, 0 bar twice and no row for a reserve.
    dive->setGasPlanning(parsed(
        R"({"cylinders": [{"gas": "AIR", "name": "Twin 12", "end_pressure": 5e6, "turn_pressure": 15.5e6,
            "rock_bottom_pressure": 9e6}, {"gas": "Nitrox 50", "name": ""}]})"));
    const PN<BaseDictionary> block = blocks(contentOf(dive), "schedules-left").at(0);
    EXPECT_EQ(rows(block, "gas_header"), "[\"Cylinder\",\"End\",\"Turn\"]\n");
    EXPECT_EQ(rows(block, "gas_values"), R"(["Twin 12 · Air","50 bar","155 bar"]
["Nitrox 50","0 bar","0 bar"]
["Rock bottom · Air","90 bar",""]
)");
    EXPECT_THAT(rows(blocks(contentOf(dive, "fr"), "schedules-left").at(0), "gas_values"),
                HasSubstr("Réserve de sécurité (rock bottom) · Air"));
}

TEST(DiveplanToPDF, putsTheDaysDivesIntoTwoColumns) {
    BaseAutoreleasePool pool;
    const auto parameters = makeObject<ComputationParameters>();
    // The intervals are in seconds: 5400 gives the 1:30 before the second dive, and the 3629 of
    // the plan itself gives the 1:00 before the third.
    parameters->addDive(diveAfter(0));
    parameters->addDive(diveAfter(5400));
    // The same encoded dive serves as both earlier dives and as the first variant, so the titles
    // differ by its place in the results alone.
    const NN<BaseDictionary> dive = variant("NORMAL");
    const auto content = [&](const NN<BaseArray>& previousDives) {
        return makeObject<DiveplanToPDF>(
                   parameters, diveAfter(3629),
                   BaseDictionary::dictionaryWithKeysAndValues(
                       {{"previous_dives_computed", previousDives},
                        {"dive_plans", BaseArray::arrayWithObjects(
                                           {dive, variant("ALL_DECO_GAS_LOST"), variant("+ 3 m")})}}),
                   "de"_S)
            ->buildContent();
    };
    // Joins each title with the mark for a page break, to show that every block but the last of
    // its column carries one.
    const auto titles = [&](const NN<BaseDictionary>& of, KeyRef column) {
        std::vector<std::string> found;
        for (const PN<BaseDictionary>& block : blocks(of, column))
            found.push_back(rows(block, "title") +
                            (BaseDictionary::objectForKey(block, "page_break") ? "break" : ""));
        return found;
    };
    // Five blocks go left and right in turn: the two earlier dives, then the three variants.
    // Earlier dives show no variant, and "+ 3 m" has no label and stays as it is.
    const NN<BaseDictionary> day = content(BaseArray::arrayWithObjects({dive, dive}));
    EXPECT_THAT(titles(day, "schedules-left"),
                ElementsAre("[\"Tauchgang 1\"]\nbreak",
                            "[\"Tauchgang 3 · nach 1:00 an der Oberfläche · Normal\"]\nbreak",
                            "[\"Tauchgang 3 · nach 1:00 an der Oberfläche · + 3 m\"]\n"));
    EXPECT_THAT(titles(day, "schedules-right"),
                ElementsAre("[\"Tauchgang 2 · nach 1:30 an der Oberfläche\"]\nbreak",
                            "[\"Tauchgang 3 · nach 1:00 an der Oberfläche · Alle Dekogase verloren\"]\n"));
    // Without earlier results the titles name only the variant, although the parameters still list
    // two dives.
    EXPECT_THAT(titles(content(makeObject<BaseArray>()), "schedules-left"),
                ElementsAre("[\"Normal\"]\nbreak", "[\"+ 3 m\"]\n"));
}

namespace {
// Prints with the layouts that lie beside the library.
class PrintedPlansTest : public FileTest {
protected:
    // Sends one request and gives the answer's text. The last argument is spliced in as JSON
    // members and must not end with a comma.
    std::string ask(const char* api, const std::string& parameters) const {
        // Static so that the lambda can reach it without a capture. Only a lambda without captures
        // converts to the plain function pointer that the library takes.
        static std::string answer;
        const std::string request = std::string(R"({"api": ")") + api +
                                    R"(", "parameters": {"Computation_parameters": {},
            "IncludesPDFDestination": ")" +
                                    path("")->bytes() + "\", " + parameters + "}}";
        hcCallLibrary(request.c_str(), [](const char* text) { answer = text; });
        return answer;
    }
    static std::string layout(const std::string& name) {
        const std::filesystem::path program = Platform::programPath();
        return R"("IncludesPDF": ")" + (program.parent_path() / "Templates" / name).string() + "\"";
    }
    // Turns a PDF in the test's folder into text. The -layout option keeps the cells of a table
    // row on one line, which the patterns rely on. The name is quoted because it contains spaces.
    std::string text(const std::string& name) const {
        std::system(
            ("cd " + folder_.string() + " && pdftotext -layout '" + name + "' text 2>errors").c_str());
        return read("text");
    }

    // Ends with a comma, so another member has to follow. 40 m for 1500 seconds gives the "25 min
    // - 40 m" in the names of the files.
    const std::string plan_ = R"("Diveplan_parameters": {"Instructions": [{"Instruction_type": "Level",
        "Depth": {"type": "distance", "value": 40}, "Duration": {"type": "time", "value": 1500}}]}, )";
};
} // namespace

TEST_F(PrintedPlansTest, arePagesToRead) {
    EXPECT_THAT(ask("dive_plan", plan_ + layout("DIVESCHEDULES.JSON")),
                HasSubstr("Dive schedules - 25 min - 40 m.pdf\""));
    EXPECT_THAT(text("Dive schedules - 25 min - 40 m.pdf"),
                testing::AllOf(HasSubstr("Dive schedules\n"), HasSubstr("Runtime"),
                               testing::ContainsRegex("40 m +\\( 25 \\) +Air +1.04"),
                               testing::ContainsRegex("3 ?m +[0-9]+:00 "), HasSubstr("CNS "),
                               HasSubstr("Bühlmann")));

    // The title is translated in the file's name as well, while the duration and depth in it keep
    // their form.
    EXPECT_THAT(ask("dive_plan", plan_ + R"("User_language": "ja", )" + layout("DIVESCHEDULES_CJK.JSON")),
                HasSubstr("潜水計画"));
    EXPECT_THAT(text("潜水計画 - 25 min - 40 m.pdf"),
                testing::AllOf(HasSubstr("経過時間"), HasSubstr("空気")));

    // The table has its own layout and a fixed name. Its columns run from 5 to 60 minutes, as
    // diveTableMulti sets them.
    EXPECT_THAT(ask("divetable_multi", R"("Divetable_parameters": {}, )" + layout("DIVETABLE.JSON")),
                HasSubstr("DIVETABLE.pdf\""));
    EXPECT_THAT(text("DIVETABLE.pdf"), testing::AllOf(testing::ContainsRegex("Depth +5 min .* 60 min"),
                                                      testing::ContainsRegex("30 m +NO_DECO")));
}

TEST_F(PrintedPlansTest, areNamedOnlyWhenTheyExist) {
    // Catches the log, because a missing layout is reported there and not in the answer, which
    // still carries the plans.
    const LogCapture log;
    EXPECT_THAT(ask("dive_plan", plan_ + R"("IncludesPDF": "/missing.json")"),
                testing::AllOf(HasSubstr("dive_plans"), testing::Not(HasSubstr("dive_schedules_pdf"))));
    EXPECT_THAT(log.text(), HasSubstr("Did you provide the path in the parameters ?"));

    // Both files are readable JSON but no usable layout: one is empty, the other has an
    // orientation that doesn't exist.
    for (const char* faulty :
         {"{}", R"({"layout": {"doc-sections": {"main": {"page-orientation": "?"}}}})"}) {
        write("faulty.json", faulty);
        EXPECT_THAT(ask("dive_plan", plan_ + R"("IncludesPDF": ")" + path("faulty.json")->bytes() + '"'),
                    testing::AllOf(HasSubstr("dive_plans"), testing::Not(HasSubstr("dive_schedules_pdf"))));
        // Nothing but the layout may lie in the folder afterwards, so a failed print leaves no
        // partial file.
        EXPECT_EQ(tree(), "faulty.json ");
    }

    // With its destination gone the file can't be written, and the answer must not name one.
    std::filesystem::remove_all(folder_);
    EXPECT_THAT(ask("dive_plan", plan_ + layout("DIVESCHEDULES.JSON")),
                testing::Not(HasSubstr("dive_schedules_pdf")));
}

// Sends the same request twice. The second file gets a number instead of replacing the first, and
// "40 m.pdf" isn't part of "40 m 1.pdf", so each check fits one name only.
TEST_F(PrintedPlansTest, getANameOfTheirOwn) {
    for (const char* name : {"40 m.pdf", "40 m 1.pdf"})
        EXPECT_THAT(ask("dive_plan", plan_ + layout("DIVESCHEDULES.JSON")), HasSubstr(name));
}
