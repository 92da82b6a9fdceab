/*
 * Wraps the dictionary of a dive site: makes or adopts it, reads from it and checks it against its
 * limits. A record comes in through the constructor, which gives it an identifier, or through
 * withRecord, which turns away one without a usable identifier; reading the identifier later
 * relies on that. Validation gathers its findings in one dictionary that the checks of the site,
 * its children and its list items share, each adding under its own path. The lengths of lists are
 * checked before their items.
 */
#include "Briefings/SiteBriefing.h"

#include "Briefings/BriefingSections.h"
#include "Core/Cryptography/BaseUUID.h"
#include "Core/IO/FileNames.h"
#include "Core/Utility/BaseDate.h"
#include "Sketch/SketchChecks.h"

#include <cmath>

namespace {
// Codes are compared with their capitals: "Boat" is reported as unknown.
constexpr std::string_view accesses[] = {"shore", "boat", "liveaboard"};
constexpr std::string_view waters[] = {"Salt_1030", "Salt", "Fresh"};
constexpr std::string_view entryKinds[] = {"entry", "exit", "both"};

// Gives one finding at most, and blanks come first: a name of blanks alone is missing, however
// long. The limit counts bytes, so letters that take several bytes use it up sooner.
void validateName(const RecordCheck& site) {
    const PN<BaseString> name = site.string("name");
    if (!name || name->stringByTrimmingWhitespace()->text().empty())
        site.add("name", RecordError::missing);
    else if (name->text().size() > SiteBriefing::longestName)
        site.add("name", RecordError::tooLong);
}

void validateDepth(const RecordCheck& depth) {
    for (const KeyRef key : {KeyRef("min"), KeyRef("max"), KeyRef("typical")})
        depth.range(key, 0, 400);
    // The two are compared only when both are there, and equal depths pass. A "min" of 30 with a
    // "max" of 10 is reported at "min", though each is within its own range.
    const PN<BaseNumber> least = depth.number("min"), greatest = depth.number("max");
    if (least && greatest && BaseObject::doubleValue(least) > BaseObject::doubleValue(greatest))
        depth.add("min", RecordError::outOfRange);
}

void validateConditions(const RecordCheck& conditions) {
    conditions.text("current_strength");
    conditions.text("visibility_band");
    // The true of JSON passes as a number, as the example of the bay shows; a text such as "yes"
    // does not.
    if (conditions.has("tide_dependent") && !conditions.number("tide_dependent"))
        conditions.add("tide_dependent", RecordError::wrongType);
    conditions.strings("exposed_to", 8);
    conditions.count("best_months", 12);
    // Counts every entry, good or bad, so that the path names the right one: [1, 13, "x"] has its
    // findings at 1 and 2.
    size_t index = 0;
    for (const auto& month :
         BaseArray::items(BaseDictionary::arrayForKey(conditions.record(), "best_months"))) {
        const double number = BaseObject::numberValue(month);
        // Negated as a whole so that NaN fails too: each comparison with it is false, and `number
        // < 1 || number > 12` would let it pass.
        if (!(number >= 1 && number <= 12))
            conditions.addAt("best_months", index, RecordError::outOfRange);
        ++index;
    }
    const RecordCheck temperature = conditions.child("temperature");
    temperature.range("min", -3, 45);
    temperature.range("max", -3, 45);
}

void validatePhoto(const RecordCheck& photo) {
    const PN<BaseString> file = BaseDictionary::stringForKey(photo.record(), "file");
    if (!file || !isSafeFileName(file->text()))
        photo.add("file", RecordError::notAFileName);
    photo.text("caption");
    photo.text("anchor");
    photo.range("width", 1, 100'000);
    photo.range("height", 1, 100'000);
    const PN<BaseArray> point = BaseDictionary::arrayForKey(photo.record(), "point");
    const auto isCoordinate = [&](uint32_t index) {
        return std::abs(BaseObject::numberValue(BaseArray::objectAtIndex(point, index))) <= 100'000;
    };
    // The count is tested first, so the coordinates are read only from a list of exactly two. [1,
    // 2, 3] fails without a look at its numbers.
    if (photo.has("point") && !(BaseArray::count(point) == 2 && isCoordinate(0) && isCoordinate(1)))
        photo.add("point", RecordError::wrongType);
}

// Must run before validateItems and before the sketches are checked, as forEachIn looks for the
// findings made here.
void validateLists(const RecordCheck& site) {
    for (const KeyRef key :
         {KeyRef("tags"), KeyRef("signals"), KeyRef("light_signals"), KeyRef("recall_signals"),
          KeyRef("local_rules_list"), KeyRef("equipment_required"), KeyRef("facilities_list")})
        site.strings(key, 500);
    const struct {
        KeyRef key;
        uint32_t limit;
    } limits[] = {
        {"aliases", 50},
        {"tags", 100},
        {"signals", 500},
        {"equipment_required", 500},
        {"points_of_interest", 500},
        {"hazards", 500},
        {"entries_exits", 50},
        {"routes", 50},
        {"contingencies", 500},
        {"photos", 50},
        {"sketches", 20},
    };
    for (const auto& [key, limit] : limits)
        site.count(key, limit);
}

// Runs the check for each dictionary of a list that is not too long.
template <class Check>
void forEachIn(const RecordCheck& site, KeyRef key, Check check) {
    // A list with a finding of its own is passed over: 51 photos give one "too_many" and not a
    // finding for each photo without a file.
    if (!site.hasError(key))
        site.forEach(key, [&](const RecordCheck& item) {
            // The checks return nothing, so the value that forEach expects is supplied here.
            check(item);
            return true;
        });
}

void validateItems(const RecordCheck& site) {
    forEachIn(site, "points_of_interest", [](const RecordCheck& point) {
        point.range("n", 0, 999);
        point.depth("depth");
    });
    forEachIn(site, "hazards", [](const RecordCheck& hazard) { hazard.range("severity", 1, 3); });
    forEachIn(site, "entries_exits", [](const RecordCheck& entry) {
        entry.name("kind", entryKinds);
        entry.strings("methods", 20);
    });
    forEachIn(site, "contingencies", [](const RecordCheck& contingency) { contingency.text("code"); });
    forEachIn(site, "routes", [](const RecordCheck& route) {
        route.range("max_depth", 0, 400);
        route.range("duration", 0, 86400);
    });
    forEachIn(site, "photos", validatePhoto);
}

void validateSections(const RecordCheck& sections) {
    sections.count("custom", 50);
    sections.forEach("custom", [](const RecordCheck& section) {
        const PN<BaseString> identifier = BaseDictionary::stringForKey(section.record(), "id");
        // The id of a built-in section counts as missing too: a custom section called "hazards"
        // could not be told from the built-in one.
        if (!identifier || identifier->text().empty() || isBuiltinSectionId(identifier))
            section.add("id", RecordError::missing);
        return true;
    });
}
} // namespace

// The explicit NN<BaseDictionary> picks the private constructor that takes a record. The
// identifier follows in the body, when record_ is in place.
SiteBriefing::SiteBriefing(const NN<BaseString>& name)
    : SiteBriefing(NN<BaseDictionary>(BaseDictionary::dictionaryWithKeysAndValues({
          {"format", "divesite"_S},
          {"version", 1},
          {"name", name},
          {"created", currentTime()},
          {"modified", currentTime()},
          {"sections", BaseDictionary::dictionaryWithKeysAndValues({{"preset", "canonical"_S}})},
      }))) {
    assignNewId();
}

// The first withRecord is only a test on the caller's dictionary, which it leaves unchanged. The
// copy is made when that test has passed, so nothing is copied for a dictionary that is no site.
PN<SiteBriefing> SiteBriefing::fromDictionary(const PN<BaseDictionary>& dictionary) {
    const PN<SiteBriefing> site = withRecord(dictionary);
    return site ? withRecord(copyOf<BaseDictionary>(*dictionary)) : nullptr;
}

// Format and identifier alone decide. Other faults do not matter here, so a site that has them can
// still be wrapped and then asked for its findings with `validate`.
PN<SiteBriefing> SiteBriefing::withRecord(const PN<BaseDictionary>& record) {
    const PN<BaseString> format = asBaseString(BaseDictionary::objectForKey(record, "format"));
    if (!format || format->text() != "divesite" ||
        !isSafeRecordId(asBaseString(BaseDictionary::objectForKey(record, "id"))))
        return nullptr;
    return makeObject<SiteBriefing>(record.nonNull());
}

// Counts on the identifier that withRecord has checked or the constructor has set. As record()
// gives out the dictionary itself, code that removes "id" from it breaks this.
NN<BaseString> SiteBriefing::id() const {
    return BaseDictionary::stringForKey(record_, "id").nonNull();
}

NN<BaseString> SiteBriefing::name() const {
    const PN<BaseString> name = asBaseString(BaseDictionary::objectForKey(record_, "name"));
    return name ? name.nonNull() : ""_S;
}

// A time stamp that was stored as text is read as a number as well.
double SiteBriefing::modified() const {
    return BaseDictionary::numberForKey(record_, "modified", 0, BaseObject::NumberTexts::Accept);
}

// Replaces the identifier only; the stamps and the name stay those of the original.
void SiteBriefing::assignNewId() {
    record_->setObjectForKey(BaseUUID::create(), "id");
}

double SiteBriefing::currentTime() {
    return std::floor(BaseDate::getTimestamp());
}

NN<BaseDictionary> SiteBriefing::summary() const {
    const auto summary = makeObject<BaseDictionary>();
    // Keys that the record lacks are missing from the summary too, so readers must expect gaps.
    for (const KeyRef key :
         {KeyRef("id"), KeyRef("name"), KeyRef("folder"), KeyRef("created"), KeyRef("modified"),
          KeyRef("location"), KeyRef("country"), KeyRef("region"), KeyRef("access"), KeyRef("tags"),
          KeyRef("depth"), KeyRef("level"), KeyRef("author"), KeyRef("licence")})
        summary->setObjectForKey(BaseDictionary::objectForKey(record_, key), key);
    // Entries that are no dictionaries are left out, so the cover comes from the first real photo:
    // with ["x", {"file": "a.jpg"}] it is a.jpg.
    const auto photos = BaseDictionary::dictionariesForKey(record_, "photos");
    if (!photos.empty())
        summary->setObjectForKey(BaseDictionary::stringForKey(photos.front(), "file"), "cover");
    summary->setObjectForKey(BaseDictionary::dictionariesForKey(record_, "sketches").size(), "sketch_count");
    return summary;
}

NN<BaseStringArray> SiteBriefing::imageNames() const {
    const auto names = makeObject<BaseStringArray>();
    // A file that both a photo and a sketch use keeps the place of the photo, as the sketches are
    // added afterwards and find it there.
    const auto add = [&](const PN<BaseString>& name) {
        if (name && isSafeFileName(name->text()) && !BaseArray::containsObject(names, name))
            names->addObject(name);
    };
    for (const auto& photo : BaseDictionary::dictionariesForKey(record_, "photos"))
        add(BaseDictionary::stringForKey(photo, "file"));
    for (const auto& sketch : BaseDictionary::dictionariesForKey(record_, "sketches"))
        add(sketchBackgroundFile(sketch));
    return names;
}

NN<BaseDictionary> SiteBriefing::validate() const {
    const NN<BaseDictionary> errors = makeObject<BaseDictionary>();
    const RecordCheck site(record_, "", errors);
    if (!isSafeRecordId(site.string("id")))
        site.add("id", RecordError::missing);
    validateName(site);
    // A location that is no dictionary, such as [], gets a single "wrong_type", and its angles are
    // not looked at.
    if (checkJsonDictionaryType(record_, "location", "", errors)) {
        site.child("location").angle("latitude", 90);
        site.child("location").angle("longitude", 180);
    }
    site.name("access", accesses);
    site.name("water", waters);
    site.range("altitude", -500, 6000);
    if (checkJsonDictionaryType(record_, "depth", "", errors))
        validateDepth(site.child("depth"));
    site.child("level").range("min_logged_dives", 0, 100'000);
    site.child("level").text("certification");
    site.child("level").strings("specialties", 30);
    validateConditions(site.child("typical_conditions"));
    validateLists(site);
    validateItems(site);
    site.child("emergency").count("phones", 20);
    site.child("emergency").strings("oxygen_places", 10);
    validateSections(site.child("sections"));
    // Findings of the sketch land in the same dictionary; the path of the item puts them under
    // "sketches.0" and so on.
    forEachIn(site, "sketches",
              [&](const RecordCheck& sketch) { validateSketch(sketch.record(), sketch.path(), errors); });
    // Looks at the whole record and so reaches values without a check of their own above: a route
    // name of 20001 letters is reported as too long.
    limitJsonSize(record_, "", {}, errors);
    return errors;
}

LiteralString SiteBriefing::getClass() const {
    return "SiteBriefing";
}
