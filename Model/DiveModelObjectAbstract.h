#pragma once

#include "Model/DiveIssue.h"

#include <vector>

// The base of every object of the dive model: what a plan is made of and what comes out of it. Stored as a
// dictionary in which every key has a default. It collects issues while it is computed or checked.
//
// Physical values are stored as {"value": 30, "type": "distance"} in SI units, enumerations by name.
//
// One thread uses an object at a time.
class DiveModelObjectAbstract : public BaseSerializableModuleAbstract {
public:
    UnitsMode getUnitsMode() const { return unitsMode_; }
    void setUnitsMode(UnitsMode mode) { unitsMode_ = mode; }

    // Writes an error text under the key of each value that fails; true when none does.
    virtual bool validate(const NN<BaseDictionary>& errors) const;
    // Raises the warnings of a computed object: they go to its issues.
    virtual void getWarnings() {}
    // The name under which the object is stored. Throws UnexpectedNullException for a class without one.
    virtual NN<BaseString> getSerializationName() const;

    // As they were added.
    const std::vector<DiveIssue>& getIssues() const { return issues_; }
    void addIssue(DiveIssue issue) { issues_.push_back(std::move(issue)); }

    // A file in the folder, named after the object.
    bool loadFromJSONFile(const NN<BaseString>& directory);
    bool saveToJSONFile(const NN<BaseString>& directory) const;

    // BaseSerializableModuleAbstract; the issues, under "issues"
    bool loadFromDictionary(const NN<BaseDictionary>& dictionary) override;
    NN<BaseDictionary> saveToDictionary() const override;

    // BaseObject
    // The same run-time class and units mode. Subclasses ask it first, and may then cast the other object.
    bool isEqualToSameClass(const BaseObject& other) const override;

    using Dictionary = NN<BaseDictionary>;

    // What is absent or of another kind gives the default; UnreadableValues then notes what was there.
    static double numberFromDictionary(const Dictionary& dictionary, KeyRef key, double defaultValue);
    static PN<BaseDictionary> dictionaryFromDictionary(const Dictionary& dictionary, KeyRef key); // or null
    // A copy of the prototype for each item that loads. Null items count as unreadable where one that got
    // lost would shorten the stops.
    enum class NullItems { Skipped, Unreadable };
    static NN<BaseArray> objectsFromDictionary(const Dictionary& dictionary, KeyRef key,
                                               const DiveModelObjectAbstract& prototype,
                                               NullItems nullItems = NullItems::Skipped);
    // A text that names something, else null. The number of the default may stand in its place.
    static PN<BaseString> nameFromDictionary(const Dictionary& dictionary, KeyRef key,
                                             double defaultNumber = NAN);

    // Physical values. One of another type counts as unreadable, too.
    static double unitValueFromDictionary(const Dictionary& dictionary, KeyRef key, const char* type,
                                          double defaultValue);
    static double distanceFromDictionary(const Dictionary& dictionary, KeyRef key, double defaultMetres);
    static double pressureFromDictionary(const Dictionary& dictionary, KeyRef key, double defaultPascals);
    static double speedFromDictionary(const Dictionary& dictionary, KeyRef key,
                                      double defaultMetresPerSecond);
    static double timeFromDictionary(const Dictionary& dictionary, KeyRef key, double defaultSeconds);
    static void writeDistance(double metres, const Dictionary& dictionary, KeyRef key);
    static void writePressure(double pascals, const Dictionary& dictionary, KeyRef key);
    static void writeSpeed(double metresPerSecond, const Dictionary& dictionary, KeyRef key);
    static void writeTime(double seconds, const Dictionary& dictionary, KeyRef key);
    static void writeWeight(double kilograms, const Dictionary& dictionary, KeyRef key);
    static void writeVolume(double litres, const Dictionary& dictionary, KeyRef key);
    static void writeVolumeFlow(double litresPerSecond, const Dictionary& dictionary, KeyRef key);
    static void writeMetabolicRate(double litresPerSecond, const Dictionary& dictionary, KeyRef key);

    // Enumerations by name; an unknown name gives the default, and the log tells its key.
    template <NamedEnumeration Enumeration>
    static Enumeration readEnumValue(const Dictionary& dictionary, KeyRef key, Enumeration defaultValue) {
        const PN<BaseString> name = nameFromDictionary(dictionary, key, static_cast<double>(defaultValue));
        if (name && !namesOf(defaultValue).findValueForName(name))
            logUnknownName(key);
        return valueNamed(name, defaultValue);
    }
    template <NamedEnumeration Enumeration>
    static void writeEnumValue(Enumeration value, const Dictionary& dictionary, KeyRef key) {
        dictionary->setObjectForKey(nameOf(value), key);
    }

    // Checks that write one error text under the key and answer whether the value passed. Both bounds are
    // allowed.
    static bool validateValue(double value, double minimum, double maximum, KeyRef key,
                              const Dictionary& errors);
    static bool validateDistance(double metres, double minimum, double maximum, KeyRef key,
                                 const Dictionary& errors);
    static bool validateTime(double seconds, double minimum, double maximum, KeyRef key,
                             const Dictionary& errors);
    static bool validateSpeed(double metresPerSecond, double minimum, double maximum, KeyRef key,
                              const Dictionary& errors);
    static bool validateObject(const PN<DiveModelObjectAbstract>& object, KeyRef key,
                               const Dictionary& errors);
    // Every element, under "Instructions.2" and the like.
    static bool validateObjects(const PN<BaseArray>& objects, const char* key, const Dictionary& errors);
    static void setValidationError(const Dictionary& errors, const NN<BaseString>& text, KeyRef key);

private:
    static void logUnknownName(KeyRef key);

    std::vector<DiveIssue> issues_;
    UnitsMode unitsMode_ = UnitsMode::Metric;
};
