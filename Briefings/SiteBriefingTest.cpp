/*
 * Tests sites, briefings, the order of sections, the vocabulary and the defaults of a dive centre.
 * Tables of cases feed short pieces of JSON to a function and compare what comes out as text. In
 * the expected JSON the keys stand in alphabetical order, whatever the order of the checks that
 * produced them. A helper completes each piece to a small site without faults, so that a finding
 * can be traced to the piece alone.
 */
#include "Briefings/BriefingSections.h"
#include "Briefings/BriefingVocabulary.h"
#include "Briefings/DiveBriefing.h"
#include "Briefings/DiveCentre.h"
#include "Core/Utility/JSONTest.h"

#include <gtest/gtest.h>

namespace {
// Left open at the end: what is appended begins with a comma, and whoever uses it adds the closing
// brace. Closed at once, it is a site without any finding.
constexpr char head[] = R"({"format": "divesite", "id": "reef", "name": "Reef")";

// The keys must leave format and identifier usable, since fromDictionary gives null otherwise and
// nonNull expects a site.
NN<SiteBriefing> site(const std::string& keys = "") {
    return SiteBriefing::fromDictionary(parsed(head + keys + "}")).nonNull();
}
// The first item is there before the loop, so the count must be at least 1. listOf(3, "{}") gives
// [{},{},{}].
std::string listOf(int count, const std::string& item) {
    std::string list = item;
    for (int i = 1; i < count; ++i)
        list += "," + item;
    return "[" + list + "]";
}
// Writes each section as group, colon, id and a blank, so that one comparison covers order and
// grouping. Without a group the colon comes first, as in ":header ". The blank after the last
// section belongs to the expected texts too.
std::string idsOf(const NN<BaseArray>& sections) {
    std::string ids;
    for (const auto& section : BaseArray::dictionaries(sections)) {
        const PN<BaseString> group = BaseDictionary::stringForKey(section, "group");
        ids += std::string(group ? group->text() : "") + ":" +
               std::string(BaseDictionary::stringForKey(section, "id")->text()) + " ";
    }
    return ids;
}
} // namespace

// The complete errors: a finding too many fails as well as one that is missing.
TEST(SiteBriefing, findsEveryFault) {
    // Some values lie just at or past a limit: a longitude of -180 passes and a latitude of 91
    // does not, 101 tags are one too many, and 86401 seconds are one more than a day. Among the
    // points of interest the "x" is skipped and not counted, so the faulty point is number 0. In a
    // list of texts each entry counts, so the 3 after "deep" is number 1. The custom section
    // "boat" passes because no built-in section has that id.
    const std::pair<std::string, const char*> cases[] = {
        {"", "{}"},
        {R"(, "location": {"latitude": 91, "longitude": -180}, "access": "Boat", "water": 3, "altitude": "high")",
         R"({"access":"unknown","altitude":"wrong_type","location.latitude":"out_of_range"})"},
        {R"(, "depth": {"min": 30, "max": 10, "typical": 401}, "location": [])",
         R"({"depth.min":"out_of_range","depth.typical":"out_of_range","location":"wrong_type"})"},
        {R"(, "level": {"min_logged_dives": -1, "certification": 5, "specialties": ["deep", 3]})",
         R"({"level.certification":"wrong_type","level.min_logged_dives":"out_of_range","level.specialties.1":"wrong_type"})"},
        {R"(, "typical_conditions": {"best_months": [1, 13, "x"], "tide_dependent": "yes", "temperature": {"min": -4}})",
         R"({"typical_conditions.best_months.1":"out_of_range","typical_conditions.best_months.2":"out_of_range",)"
         R"("typical_conditions.temperature.min":"out_of_range","typical_conditions.tide_dependent":"wrong_type"})"},
        {R"(, "tags": )" + listOf(101, R"("reef")") + R"(, "photos": )" + listOf(51, "{}"),
         R"({"photos":"too_many","tags":"too_many"})"},
        {R"(, "points_of_interest": ["x", {"n": 1000}], "entries_exits": [{"kind": "door", "methods": 5}],
             "contingencies": [{"code": 1}], "routes": [{"duration": 86401}], "hazards": [{"severity": 0}])",
         R"({"contingencies.0.code":"wrong_type","entries_exits.0.kind":"unknown","entries_exits.0.methods":"wrong_type",)"
         R"("hazards.0.severity":"out_of_range","points_of_interest.0.n":"out_of_range","routes.0.duration":"out_of_range"})"},
        {R"(, "photos": [{}, {"file": "../x.png", "width": 0}, {"file": "a.jpg", "point": [1, 2, 3]}])",
         R"({"photos.0.file":"not_a_file_name","photos.1.file":"not_a_file_name","photos.1.width":"out_of_range",)"
         R"("photos.2.point":"wrong_type"})"},
        {R"(, "sections": {"custom": [{"id": "hazards"}, {"id": "boat"}]}, "emergency": {"phones": 5},
             "sketches": [{"frame": {"width": 10}}])",
         R"({"emergency.phones":"wrong_type","sections.custom.0.id":"missing","sketches.0.frame.height":"missing"})"},
        {R"(, "routes": [{"name": ")" + std::string(20001, 'x') + R"("}])",
         R"({"routes.0.name":"too_long"})"},
    };
    // The message shows only the start of the keys, as the longest case has more than 20000
    // letters.
    for (const auto& [keys, errors] : cases)
        EXPECT_EQ(json(site(keys)->validate()), errors) << keys.substr(0, 200);

    // The first two names lie on either side of longestName. The constructor fills in the rest of
    // the record, so only the name can be at fault.
    for (const auto& [name, errors] : {std::pair(std::string(200, 'x'), "{}"),
                                       {std::string(201, 'x'), R"({"name":"too_long"})"},
                                       {std::string("  "), R"({"name":"missing"})"}})
        EXPECT_EQ(json(makeObject<SiteBriefing>(BaseString::stringWithText(name))->validate()), errors);
}

TEST(SiteBriefing, tellsWhatListsAndTheLibraryNeed) {
    // The photos include an entry that is no dictionary, an unsafe name and a repeated one. The
    // file a.jpg is the background of the second sketch as well, yet it is listed once and before
    // map.png. "notes" is in the record but not among the keys of a summary.
    const NN<SiteBriefing> reef = site(R"(, "country": "MT", "notes": "x", "sketches": [
        {"background": {"file": "map.png"}}, {"background": {"file": "a.jpg"}}],
        "photos": ["x", {"file": "a.jpg"}, {"file": "../b.jpg"}, {"file": "a.jpg"}])");
    EXPECT_EQ(json(reef->summary()),
              R"({"country":"MT","cover":"a.jpg","id":"reef","name":"Reef","sketch_count":2})");
    EXPECT_EQ(json(reef->imageNames()), R"(["a.jpg","map.png"])");
    // An identifier with a slash, a different format, and a record that has neither.
    for (const char* record :
         {R"({"format": "divesite", "id": "a/b"})", R"({"format": "x", "id": "a"})", "{}"})
        EXPECT_FALSE(SiteBriefing::fromDictionary(parsed(record))) << record;
}

TEST(DiveBriefing, findsEveryFault) {
    // Weather that is a text instead of a list gives no finding, but a 3 within the list does. The
    // 5 among the tide times is skipped without being counted, so the faulty entry after it is
    // number 0.
    const std::pair<const char*, const char*> cases[] = {
        {R"("weather": "rain")", "{}"},
        {R"("weather": ["rain", 3], "tide_times": [5, {"time": -1, "kind": 1}], "current": {"strength": 11})",
         R"({"conditions.current.strength":"out_of_range","conditions.tide_times.0.kind":"wrong_type",)"
         R"("conditions.tide_times.0.time":"out_of_range","conditions.weather.1":"wrong_type"})"},
    };
    for (const auto& [conditions, errors] : cases) {
        // Each case gets a new briefing whose "conditions" are replaced as a whole. The rest of it
        // has no faults, so the findings all lie under "conditions".
        const auto briefing = makeObject<DiveBriefing>(site(), 1.7e9, 50400.0);
        briefing->record()->setObjectForKey(parsed(std::string("{") + conditions + "}"), "conditions");
        EXPECT_EQ(json(briefing->validate()), errors) << conditions;
    }
    // The site is nested in the briefing: of the two braces at the end the first closes the site
    // and the second the briefing. Its findings come back with "site." before their path. The
    // offset of 50401 is one second more than 14 hours and out of range.
    const NN<DiveBriefing> briefing =
        DiveBriefing::fromDictionary(
            parsed(
                std::string(
                    R"({"format": "divebriefing", "id": "b", "name": "Dive", "utc_offset": 50401, "date": -1,
            "pre_dive_check": "bwraf", "plan": {"kind": "other", "max_depth": 500}, "roster": [{"start_pressure": 401}],
            "site": )") +
                head + R"(, "tags": 5}})"))
            .nonNull();
    EXPECT_EQ(
        json(briefing->validate()),
        R"({"date":"out_of_range","plan.kind":"unknown","plan.max_depth":"out_of_range",)"
        R"("pre_dive_check":"unknown","roster.0.start_pressure":"out_of_range","site.tags":"wrong_type",)"
        R"("utc_offset":"out_of_range"})");
    // The header is made without regard to the findings: the depth of 500 that validation has just
    // rejected still shows.
    EXPECT_EQ(json(briefing->header()),
              R"({"date":-1,"id":"b","max_depth":500,"name":"Dive","roster_count":1,)"
              R"("site_id":"reef","site_name":"Reef","utc_offset":50401})");
    // With the plan emptied, validation reports its dive parameters, and the depth in the header
    // reads as 0 instead of the earlier 500.
    briefing->setPlan(nullptr, nullptr);
    EXPECT_NE(json(briefing->validate()).find(R"("plan.dive_parameters":"wrong_type")"), std::string::npos);
    EXPECT_EQ(BaseDictionary::doubleForKey(briefing->header(), "max_depth"), 0);
}

TEST(BriefingSections, putsTheSectionsOfASiteInOrder) {
    // The last case combines several rules. "plan" comes first and only once though the order
    // names it twice, the unknown "nothing" is dropped, and hidden sections disappear whether
    // built in or custom. A custom section with the id of a built-in one adds nothing, and "tea",
    // which the order does not name, goes to the end. The name of its preset is not known, so the
    // remaining sections keep the sequence of the first case.
    const std::pair<const char*, const char*> cases[] = {
        {"{}", ":header :overview :conditions :hazards :team :entry_exit :plan :gas_deco :signals :emergency "
               ":environment :logistics :pre_dive_check :post_dive "},
        {R"({"preset": "bsac"})", ":header safety:hazards safety:conditions safety:entry_exit "
                                  "safety:emergency exercise:overview exercise:plan "
                                  "equipment:logistics equipment:gas_deco discipline:team signals:signals "
                                  ":pre_dive_check :post_dive "},
        {R"({"preset": "PADI", "order": ["plan", "boat", "nothing", "plan"], "hidden": ["header", "boat", "team",
             "hazards", "conditions", "signals", "emergency"], "custom": [{"id": "boat"}, {"id": "plan"}, {"id": "tea"}]})",
         ":plan :overview :entry_exit :gas_deco :environment :logistics :pre_dive_check :post_dive :tea "},
    };
    for (const auto& [sections, ids] : cases)
        EXPECT_EQ(idsOf(briefingSectionsForSite(parsed(sections))), ids) << sections;
    EXPECT_EQ(BaseArray::count(briefingPresets()), 6u);
    EXPECT_FALSE(briefingPresetNamed("PADI"_S));
}

TEST(BriefingVocabulary, translatesCodes) {
    // The code goes into upper case, and its dashes and dots become underscores, so "CC-BY-4.0"
    // ends as CC_BY_4_0 or a near form of it.
    EXPECT_EQ(vocabularyLocalizationKey("licences", "CC-BY-4.0")->text(), "BRIEFING_VOC_LICENCES_CC_BY_4.0");
    // A code without an entry comes back as it is, and so does a code of a vocabulary that does
    // not exist.
    EXPECT_EQ(vocabularyTitle("hazards", "dragons"), "dragons");
    EXPECT_EQ(vocabularyTitle("nothing", "reef"), "reef");
    // The blank text and the number are left out together with their separators, while words that
    // are no code stay as they were written.
    EXPECT_EQ(vocabularyTitlesJoined(
                  "equipment",
                  BaseDictionary::arrayForKey(parsed(R"({"a": ["dsmb", " ", 3, "own item"]})"), "a"), ", "),
              vocabularyTitle("equipment", "dsmb") + ", own item");
    // A title leads back to its code, but the code itself in capitals is no title and gives an
    // empty text.
    EXPECT_EQ(vocabularyCodeForText("current_strengths", "Moderate current"), "moderate");
    EXPECT_EQ(vocabularyCodeForText("current_strengths", "MODERATE"), "");
    EXPECT_EQ(BaseDictionary::count(vocabulariesDictionary()), 22u);
}

TEST(DiveCentre, fillsOnlyWhatIsEmpty) {
    const NN<BaseDictionary> centre =
        parsed(R"({"author": {"name": "Blue"}, "licence": "CC-BY-4.0", "defaults": {
        "signals": ["ok", "up"], "tags": ["x"], "emergency": {"phones": [1], "vhf_channel": "16", "notes": ""}}})");
    // An empty list or dictionary counts as empty, a licence of 0 does not and stays. Within
    // "emergency" the keys are filled one by one: the site keeps its phones and gets the channel
    // of the centre. The centre's empty "notes" and its "tags" are not carried over.
    const NN<BaseDictionary> reef =
        parsed(R"({"signals": [], "emergency": {"phones": [2]}, "author": {}, "licence": 0})");
    // True means that something was filled in. The second run below finds nothing left to fill and
    // gives false.
    EXPECT_TRUE(applyCentreDefaults(centre, reef));
    EXPECT_EQ(json(reef), R"({"author":{"name":"Blue"},"emergency":{"phones":[2],"vhf_channel":"16"},)"
                          R"("licence":0,"signals":["ok","up"]})");
    EXPECT_FALSE(applyCentreDefaults(centre, reef));

    // Own entries are checked for "hazards" but not for "my_list", and the 3 among the
    // contingencies gives no finding, unlike the one among the signals.
    const std::pair<const char*, const char*> cases[] = {
        {"{}", "{}"},
        {R"({"logo": "../logo.png"})", R"({"logo":"not_a_file_name"})"},
        {R"({"logo": 5, "own": {"hazards": [1], "my_list": [1]}})",
         R"({"logo":"wrong_type","own.hazards.0":"wrong_type"})"},
        {R"({"defaults": {"contingencies": ["lost_buddy", 3], "signals": ["ok", 3], "emergency": 5}})",
         R"({"defaults.emergency":"wrong_type","defaults.signals.1":"wrong_type"})"},
    };
    for (const auto& [record, errors] : cases)
        EXPECT_EQ(json(validateCentre(parsed(record))), errors) << record;
}
