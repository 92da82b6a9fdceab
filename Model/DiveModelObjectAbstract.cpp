/*
 * Gives the dive model its common way to store, read and check values. The readers fall back to a
 * default and report what they couldn't use to UnreadableValues, so a damaged plan still loads;
 * readers of physical values meet in unitValueFromDictionary. The range checks meet in
 * validateRange, which compares in the caller's unit and converts only for the text. Issues are
 * the only state stored here, by way of DiveIssue messages, whose texts follow the units mode of
 * the object.
 */
#include "Model/DiveModelObjectAbstract.h"

#include "Core/Utility/BaseNull.h"
#include "Core/Utility/DebugManager.h"
#include "Model/UnreadableValues.h"

#include <algorithm>

// Storing

bool DiveModelObjectAbstract::loadFromDictionary(const NN<BaseDictionary>& dictionary) {
    // A dictionary without issues is valid and leaves those the object already has, as loading
    // replaces them only when there is something to replace them with.
    const PN<BaseDictionary> issues = BaseDictionary::dictionaryForKey(dictionary, "issues");
    if (!issues)
        return true;
    const auto stored = makeObject<BaseValidationResults>();
    // Decoding goes into a separate object first, so a failure returns before clear() and the
    // present issues survive.
    if (!stored->decodeFromDictionary(issues))
        return false;
    issues_.clear();
    // A message with an unknown code is dropped and the rest still load, so one odd entry doesn't
    // fail the object.
    for (const auto& message : BaseValidationResults::Messages::items(stored->messages()))
        if (std::optional<DiveIssue> issue = DiveIssue::fromMessage(*message))
            issues_.push_back(std::move(*issue));
    return true;
}

NN<BaseDictionary> DiveModelObjectAbstract::saveToDictionary() const {
    const NN<BaseDictionary> result = makeObject<BaseDictionary>();
    // No "issues" key is written for an object without issues, so its dictionary stays empty here.
    if (issues_.empty())
        return result;
    const auto stored = makeObject<BaseValidationResults>();
    // The units mode shapes only the readable text. The key keeps the value as the issue holds it,
    // so an issue reads back the same in whatever units it was stored.
    for (const DiveIssue& issue : issues_)
        stored->addMessage(issue.toMessage(unitsMode_));
    result->setObjectForKey(stored->encodeToDictionary(), "issues");
    return result;
}

// A subclass has to override this before loadFromJSONFile or saveToJSONFile can work, as both
// build their file name from it: "Dive_parameters" becomes "Dive_parameters.json" in the folder.
NN<BaseString> DiveModelObjectAbstract::getSerializationName() const {
    throwUnexpectedNullException();
}

bool DiveModelObjectAbstract::loadFromJSONFile(const NN<BaseString>& directory) {
    return decodeFromFile(directory->stringByAppendingPathComponent(
        BaseString::stringWithFormat("%S.json", getSerializationName())));
}

bool DiveModelObjectAbstract::saveToJSONFile(const NN<BaseString>& directory) const {
    return writeToFile(directory->stringByAppendingPathComponent(
        BaseString::stringWithFormat("%S.json", getSerializationName())));
}

// Comparing the run-time classes makes the cast here valid, and the casts in subclasses that ask
// this first. Issues don't count, so a checked object can equal an unchecked one.
bool DiveModelObjectAbstract::isEqualToSameClass(const BaseObject& other) const {
    return typeid(*this) == typeid(other) &&
           unitsMode_ == static_cast<const DiveModelObjectAbstract&>(other).unitsMode_;
}

// Reading

double DiveModelObjectAbstract::numberFromDictionary(const Dictionary& dictionary, KeyRef key,
                                                     double defaultValue) {
    // NaN is the sign for "no number", so zero and negative numbers pass through as real values.
    const double value = BaseDictionary::doubleForKey(dictionary, key);
    if (!std::isnan(value))
        return value;
    UnreadableValues::add(dictionary, key);
    return defaultValue;
}

PN<BaseDictionary> DiveModelObjectAbstract::dictionaryFromDictionary(const Dictionary& dictionary,
                                                                     KeyRef key) {
    PN<BaseDictionary> value = BaseDictionary::dictionaryForKey(dictionary, key);
    // There is no default to give here: the caller gets null and has to handle it.
    if (!value)
        UnreadableValues::add(dictionary, key);
    return value;
}

NN<BaseArray> DiveModelObjectAbstract::objectsFromDictionary(const Dictionary& dictionary, KeyRef key,
                                                             const DiveModelObjectAbstract& prototype,
                                                             NullItems nullItems) {
    const UnreadableValues::List list(key);
    const PN<BaseArray> items = BaseDictionary::arrayForKey(dictionary, key);
    // Starts as false when there is no array at all, so a missing list is reported like one with a
    // bad item.
    bool isReadable(items);
    // Bad items are only noted, once for the whole key, and decodeArray still gets the list. With
    // one dictionary and one null, the list counts as readable under Skipped and as unreadable
    // under Unreadable.
    for (const auto& item : BaseArray::items(items))
        isReadable &= asBaseDictionary(item) || (nullItems == NullItems::Skipped && asBaseNull(item));
    if (!isReadable)
        UnreadableValues::add(dictionary, key);
    return decodeArray(dictionary, key, prototype);
}

PN<BaseString> DiveModelObjectAbstract::nameFromDictionary(const Dictionary& dictionary, KeyRef key,
                                                           double defaultNumber) {
    PN<BaseString> name = asBaseString(BaseDictionary::objectForKey(dictionary, key));
    if (!name)
        UnreadableValues::add(dictionary, key, defaultNumber);
    return name;
}

void DiveModelObjectAbstract::logUnknownName(KeyRef key) {
    DebugManager::log(LogLevel::Warning, "%@ holds an unknown name and counts as its default", key.object());
}

// Physical values

double DiveModelObjectAbstract::unitValueFromDictionary(const Dictionary& dictionary, KeyRef key,
                                                        const char* type, double defaultValue) {
    // A plain number or text under the key gives no entry, so hasType stays false and the default
    // is returned and noted. An entry such as {"value": 12, "type": "time"} read as a distance
    // ends the same way, because 12 s must not become 12 m.
    const PN<BaseDictionary> entry = BaseDictionary::dictionaryForKey(dictionary, key);
    const PN<BaseString> entryType = BaseDictionary::stringForKey(entry, "type");
    const PN<BaseObject> value = BaseDictionary::knownObjectForKey(entry, "value");
    const bool hasType = entryType && entryType->text() == type;
    if (const PN<BaseNumber> number = asBaseNumber(value); number && hasType)
        return number->doubleValue();
    // So {"type": "distance"} gives the default silently, whereas a value that isn't a number is
    // noted even when the type fits.
    if (value || !hasType) // the type alone is how an unknown value is stored
        UnreadableValues::add(dictionary, key, defaultValue);
    return defaultValue;
}

double DiveModelObjectAbstract::distanceFromDictionary(const Dictionary& dictionary, KeyRef key,
                                                       double defaultMetres) {
    return unitValueFromDictionary(dictionary, key, "distance", defaultMetres);
}
double DiveModelObjectAbstract::pressureFromDictionary(const Dictionary& dictionary, KeyRef key,
                                                       double defaultPascals) {
    return unitValueFromDictionary(dictionary, key, "pressure", defaultPascals);
}
double DiveModelObjectAbstract::speedFromDictionary(const Dictionary& dictionary, KeyRef key,
                                                    double defaultMetresPerSecond) {
    return unitValueFromDictionary(dictionary, key, "speed", defaultMetresPerSecond);
}
double DiveModelObjectAbstract::timeFromDictionary(const Dictionary& dictionary, KeyRef key,
                                                   double defaultSeconds) {
    return unitValueFromDictionary(dictionary, key, "time", defaultSeconds);
}

namespace {
// NaN leaves the value out, which then reads as the reader's default.
void writeUnitValue(double value, const char* type, const NN<BaseDictionary>& dictionary, KeyRef key) {
    const auto entry = makeObject<BaseDictionary>(2);
    entry->setDoubleForKey(value, "value");
    entry->setObjectForKey(type, "type");
    dictionary->setObjectForKey(entry, key);
}
} // namespace

void DiveModelObjectAbstract::writeDistance(double metres, const Dictionary& dictionary, KeyRef key) {
    writeUnitValue(metres, "distance", dictionary, key);
}
void DiveModelObjectAbstract::writePressure(double pascals, const Dictionary& dictionary, KeyRef key) {
    writeUnitValue(pascals, "pressure", dictionary, key);
}
void DiveModelObjectAbstract::writeSpeed(double metresPerSecond, const Dictionary& dictionary, KeyRef key) {
    writeUnitValue(metresPerSecond, "speed", dictionary, key);
}
void DiveModelObjectAbstract::writeTime(double seconds, const Dictionary& dictionary, KeyRef key) {
    writeUnitValue(seconds, "time", dictionary, key);
}
void DiveModelObjectAbstract::writeWeight(double kilograms, const Dictionary& dictionary, KeyRef key) {
    writeUnitValue(kilograms, "weight", dictionary, key);
}
void DiveModelObjectAbstract::writeVolume(double litres, const Dictionary& dictionary, KeyRef key) {
    writeUnitValue(litres, "volume", dictionary, key);
}
void DiveModelObjectAbstract::writeVolumeFlow(double litresPerSecond, const Dictionary& dictionary,
                                              KeyRef key) {
    writeUnitValue(litresPerSecond, "volume_flow", dictionary, key);
}
void DiveModelObjectAbstract::writeMetabolicRate(double litresPerSecond, const Dictionary& dictionary,
                                                 KeyRef key) {
    writeUnitValue(litresPerSecond, "metabolic_rate", dictionary, key);
}

// Checks

bool DiveModelObjectAbstract::validate(const NN<BaseDictionary>&) const {
    // Accepts everything, so a subclass without rules of its own passes validateObject.
    return true;
}

// A later text under the same key replaces the earlier one, so each key holds one error at a time.
void DiveModelObjectAbstract::setValidationError(const Dictionary& errors, const NN<BaseString>& text,
                                                 KeyRef key) {
    errors->setObjectForKey(text, key);
}

namespace {
// How a failed range check is worded. outOfRange takes three numbers in this order: value,
// minimum, maximum. shownPerUnit scales just these, never the comparison.
struct RangeTexts {
    LiteralString missing;
    LiteralString outOfRange;
    double shownPerUnit = 1; // the unit of the text
    double slack = 0;
};

bool validateRange(double value, double minimum, double maximum, const RangeTexts& texts, KeyRef key,
                   const NN<BaseDictionary>& errors) {
    // NaN has to be caught first: it fails every comparison and would otherwise be reported as out
    // of range instead of missing.
    if (std::isnan(value)) {
        errors->setObjectForKey(BaseString::stringWithLiteral(texts.missing), key);
        return false;
    }
    // Round values of other units end a little beside their bounds: 60 l/min are 1.0000000002 l/s to some.
    const double slack = std::max(texts.slack, 1e-9 * std::max(std::abs(minimum), std::abs(maximum)));
    // The larger slack widens both bounds. A speed of -0.014995 m/s passes a maximum of -0.015,
    // because the slack of 1/60000 moves that bound to about -0.014983. With both bounds and the
    // given slack at 0, only 0 itself passes.
    if (value >= minimum - slack && value <= maximum + slack)
        return true;
    errors->setObjectForKey(BaseString::stringWithFormat(texts.outOfRange, value * texts.shownPerUnit,
                                                         minimum * texts.shownPerUnit,
                                                         maximum * texts.shownPerUnit),
                            key);
    return false;
}
} // namespace

// Has no unit of its own: value and bounds must come in the same one, and the text shows them as
// they are.
bool DiveModelObjectAbstract::validateValue(double value, double minimum, double maximum, KeyRef key,
                                            const Dictionary& errors) {
    return validateRange(value, minimum, maximum, {"Missing value", "Value %f is out of range %f ... %f"},
                         key, errors);
}

bool DiveModelObjectAbstract::validateDistance(double metres, double minimum, double maximum, KeyRef key,
                                               const Dictionary& errors) {
    return validateRange(metres, minimum, maximum,
                         {"Invalid distance", "Distance %f is out of range %f ... %f"}, key, errors);
}

// Takes seconds but words the error in minutes: 50000 s against a maximum of 43200 s reads as
// 833.33 out of 0 ... 720.
bool DiveModelObjectAbstract::validateTime(double seconds, double minimum, double maximum, KeyRef key,
                                           const Dictionary& errors) {
    constexpr double minutesPerSecond = 1 / 60.0;
    return validateRange(seconds, minimum, maximum,
                         {"Missing time", "Time %f is out of range %f ... %f", minutesPerSecond}, key,
                         errors);
}

// Speeds may be negative, and then the minimum is the fastest one: -1/3 ... -0.015 m/s is shown as
// -20 ... -0.9 m/min. The factor 60 makes that text.
bool DiveModelObjectAbstract::validateSpeed(double metresPerSecond, double minimum, double maximum,
                                            KeyRef key, const Dictionary& errors) {
    constexpr double slack = 1 / 60000.0; // 0.001 m/min
    return validateRange(metresPerSecond, minimum, maximum,
                         {"Missing speed", "Speed %f is out of range %f ... %f", 60, slack}, key, errors);
}

// The object writes its own errors into the same dictionary first, under its own keys. The text
// under the given key then tells only which object they belong to, or that it is null.
bool DiveModelObjectAbstract::validateObject(const PN<DiveModelObjectAbstract>& object, KeyRef key,
                                             const Dictionary& errors) {
    if (object && object->validate(errors))
        return true;
    setValidationError(errors, object ? "Invalid object"_S : "Missing object"_S, key);
    return false;
}

// An empty array passes; whether one may be empty is for the caller to decide.
bool DiveModelObjectAbstract::validateObjects(const PN<BaseArray>& objects, const char* key,
                                              const Dictionary& errors) {
    bool areValid = true;
    int index = 0;
    for (const auto& object : BaseArray::items(objects)) {
        // An element that is no model object becomes null here and is reported as "Missing
        // object".
        const auto* model = dynamic_cast<const DiveModelObjectAbstract*>(object.get());
        // With &= the call runs even after a failure, so each element gets its error, and index
        // keeps in step with the position: the third instruction is "Instructions.2".
        areValid &=
            validateObject(borrow(model), BaseString::stringWithFormat("%s.%d", key, index++), errors);
    }
    return areValid;
}
