/*
 * Keeps one quantity in two forms, in stored units and in the chosen display unit, and writes it
 * as text or reads typed text back. Choosing a unit by its tag loads a factor, a symbol and a name
 * from the class's table and computes the display value anew. The public methods take the
 * recursive mutex and call the virtual conversions and textFor under it, so these may call locking
 * methods again. With a configuration key, changes of the setting arrive through
 * observeValueForKeyPath. Calls into the configuration are made without the mutex, because they
 * can run the observers of other formatters.
 */
#include "Core/Configuration/BaseUnitFormatter.h"

#include "Core/Configuration/ConfigurationManager.h"
#include "Core/Utility/DebugManager.h"
#include "Core/Utility/StandardAtmosphere.h"

#include <algorithm>

using Lock = std::lock_guard<std::recursive_mutex>;

namespace {
constexpr uint32_t mostDigits = 99; // what a format's width and precision can say

// "nm" was the tag of nautical miles once.
NN<BaseString> currentTag(const PN<BaseString>& tag) {
    if (!tag)
        return "default"_S;
    return tag->text() == "nm" ? "NM"_S : tag.nonNull();
}
} // namespace

BaseUnitFormatter::~BaseUnitFormatter() {
    // Undoes the registration that setUserDefaultsKey made, so that no change is reported to a
    // formatter that is gone.
    if (configurationKey_)
        ConfigurationManager::sharedInstance()->removeObserver(*this, configurationKey_);
}

// Choosing a unit

bool BaseUnitFormatter::setUnitTag(const PN<BaseString>& tag, Remember remember) {
    const NN<BaseString> chosen = currentTag(tag);
    PN<BaseString> key;
    bool isKnown;
    {
        const Lock lock(mutex_);
        // The tag is kept even when the class doesn't know it. unitTag() then answers the unknown
        // tag while factor, symbol and name are still those of the unit before.
        unitTag_ = chosen;
        isKnown = selectUnit(chosen);
        key = configurationKey_;
    }
    // The key was copied under the lock, and the lock is free again here. setValue runs observers
    // on this thread, among them other formatters that take their own locks; two formatters
    // changing one setting at once would otherwise wait for each other forever. An unknown tag is
    // stored as well.
    if (remember == Remember::Yes && key)
        ConfigurationManager::sharedInstance()->setValue(key, chosen);
    return isKnown;
}

// The caller holds mutex_. An unknown tag changes nothing here, so the formatter goes on with its
// former unit. The base class offers no units, which leaves its factor at 1.
bool BaseUnitFormatter::selectUnit(const NN<BaseString>& tag) {
    const auto units = unitDictionary();
    const auto unit =
        std::ranges::find_if(units, [&](const Unit& known) { return tag->text() == known.tag; });
    if (unit == units.end())
        return false;
    factor_ = unit->factor;
    unitSymbol_ = BaseString::stringWithBytes(unit->symbol);
    unitName_ = BaseString::stringWithBytes(unit->name);
    // Comes after the factor and the symbol, since toDisplay uses the factor for lengths and the
    // symbol for temperatures.
    displayValue_ = toDisplay(value_);
    return true;
}

void BaseUnitFormatter::setUserDefaultsKey(const PN<BaseString>& key, const PN<BaseString>& defaultTag) {
    Owned<BaseString> previousKey;
    {
        const Lock lock(mutex_);
        // The same key again would register a second observer.
        if (isEqualObjects(configurationKey_, key))
            return;
        // Exchanged under the lock, so that of two threads setting a key only one gets the old key
        // to unregister.
        previousKey = std::exchange(configurationKey_, key);
    }
    const NN<ConfigurationManager> configuration = ConfigurationManager::sharedInstance();
    if (previousKey)
        configuration->removeObserver(*this, previousKey);
    if (!key)
        return;
    const PN<BaseString> storedTag = configuration->getString(key);
    // With the Caller mode the unit changes on the thread that writes the setting.
    configuration->addObserver(NN<BaseObject>(*this), key, nullptr, NotificationThread::Caller);
    // A stored "m" is used and not written back. With nothing stored, a default of "ft" is used
    // and stored. With neither, the null tag chooses "default" and the setting stays empty.
    setUnitTag(storedTag ? storedTag : defaultTag, storedTag || !defaultTag ? Remember::No : Remember::Yes);
}

void BaseUnitFormatter::observeValueForKeyPath(const NN<BaseString>& keyPath, const PN<BaseObject>& value,
                                               uint16_t) {
    {
        // For the key "formatterTest.unit" both "formatterTest.unit" and "unit" count as its own.
        // The point in front of the suffix keeps a key such as "myunit" from matching "unit".
        const Lock lock(mutex_);
        // A change comes with the key alone, without its group.
        const bool isOwnKey =
            configurationKey_ && (isEqualObjects(keyPath, configurationKey_) ||
                                  configurationKey_->hasSuffix(BaseString::stringWithFormat(".%S", keyPath)));
        if (!isOwnKey)
            return;
        // A change of the setting also resets the value, so the text shows zero in the new unit
        // until the next setValue.
        setValue(0);
    }
    // A value that is no string comes out as null and chooses "default". Nothing is remembered
    // here, otherwise each change would write the setting again.
    setUnitTag(asBaseString(value));
}

void BaseUnitFormatter::setUnitLabel(const NN<BaseString>& label) {
    const Lock lock(mutex_);
    // The factor stays untouched. In a formatter that has not chosen a known unit it is 1, so
    // 12.34 with the label "u" reads "12.3 u".
    unitTag_ = unitSymbol_ = label;
}

// Plain properties

void BaseUnitFormatter::setDecimalsCount(uint32_t count) {
    const Lock lock(mutex_);
    decimalsCount_ = count;
}

void BaseUnitFormatter::setLeadingZeroCount(uint32_t count) {
    const Lock lock(mutex_);
    leadingZeroCount_ = count;
}

void BaseUnitFormatter::setMinimumDisplayableValue(double value) {
    const Lock lock(mutex_);
    minimumDisplayableValue_ = value;
}

void BaseUnitFormatter::setInvalidPlaceholder(const NN<BaseString>& text) {
    const Lock lock(mutex_);
    invalidPlaceholder_ = text;
}

int8_t BaseUnitFormatter::formatterID() const {
    const Lock lock(mutex_);
    return formatterID_;
}

void BaseUnitFormatter::setFormatterID(int8_t identifier) {
    const Lock lock(mutex_);
    formatterID_ = identifier;
}

PN<BaseString> BaseUnitFormatter::unitTag() const {
    const Lock lock(mutex_);
    return unitTag_;
}

NN<BaseString> BaseUnitFormatter::unitSymbol() const {
    const Lock lock(mutex_);
    return unitSymbol_ ? NN<BaseString>(unitSymbol_) : ""_S;
}

PN<BaseString> BaseUnitFormatter::unitName() const {
    const Lock lock(mutex_);
    return unitName_;
}

// Values and texts

void BaseUnitFormatter::setValue(double value) {
    const Lock lock(mutex_);
    value_ = value;
    // Both forms change under one lock, so a reader on another thread doesn't see a value with the
    // display value of another.
    displayValue_ = toDisplay(value);
}

double BaseUnitFormatter::value() const {
    const Lock lock(mutex_);
    return value_;
}

void BaseUnitFormatter::setDisplayValue(double displayValue) {
    const Lock lock(mutex_);
    displayValue_ = displayValue;
    value_ = fromDisplay(displayValue);
}

double BaseUnitFormatter::convertValue(double value) {
    const Lock lock(mutex_);
    // Locks the mutex a second time, which needs it to be recursive. The outer lock makes sure
    // that the answer belongs to this value.
    setValue(value);
    return displayValue_;
}

// The caller holds mutex_. Only negative values with rounding enabled are rounded here; the others
// are left to the format, apart from those that would show as zero.
double BaseUnitFormatter::roundedDisplayValue() const {
    const double decimals = std::min(decimalsCount_, mostDigits);
    const double scale = std::pow(10, decimals);
    double value = displayValue_;
    if (isRoundingEnabled_ && value < 0) {
        // Counted in units of the first hidden digit, one more turns a half into less than a half. The rest
        // is rounded in whole numbers, so that no tie is left to the text.
        const double count = std::round((0.1 / scale + value) * scale * 10);
        // With one decimal, -14.95 has the count -1494, and floor(1499 / 10) / 10 gives 14.9;
        // -14.96 has the count -1495, which gives 15.0. The sign is put back from the count.
        value = std::copysign(std::floor((std::abs(count) + 5) / 10) / scale, count);
    }
    // For -0.04 with one decimal, round(-0.4) is a negative zero, which equals 0, so a plain 0
    // goes to the text.
    return std::round(value * scale) == 0 ? 0 : value; // never "-0.0"
}

NN<BaseString> BaseUnitFormatter::textFor(WithUnit withUnit) const {
    // Comes first, so the placeholder stands alone, without a unit.
    if (std::isnan(value_))
        return invalidPlaceholder_;
    // The minimum is NaN until it is set, and a comparison with NaN is false, so there is no limit
    // by default.
    const bool isTooSmall = minimumDisplayableValue_ > value_;
    // The minimum is in stored units and has to be converted as well: 0 °C is shown as "< 32.0
    // °F".
    const double number = isTooSmall ? toDisplay(minimumDisplayableValue_) : roundedDisplayValue();
    const char* prefix = isTooSmall ? "< " : "";
    // The width counts the whole number with its point and decimals: 5 with one decimal turns 3.2
    // into "003.2". Without the limit a count such as 4000000000 would become a negative int,
    // which a format takes as something else.
    const auto width = static_cast<int>(std::min(leadingZeroCount_, mostDigits));
    const auto decimals = static_cast<int>(std::min(decimalsCount_, mostDigits));
    return withUnit == WithUnit::Yes
               ? BaseString::stringWithFormat("%s%0*.*f %S", prefix, width, decimals, number, unitSymbol())
               : BaseString::stringWithFormat("%s%0*.*f", prefix, width, decimals, number);
}

NN<BaseString> BaseUnitFormatter::displayText() const {
    const Lock lock(mutex_);
    return textFor(WithUnit::No);
}

NN<BaseString> BaseUnitFormatter::displayTextWithUnit() const {
    const Lock lock(mutex_);
    return textFor(WithUnit::Yes);
}

NN<BaseString> BaseUnitFormatter::stringForValue(double value, WithUnit withUnit) {
    const Lock lock(mutex_);
    // The value stays set afterwards, as after setValue.
    setValue(value);
    return textFor(withUnit);
}

namespace {
// Whether the name is the unit's symbol or one of its aliases, in any case.
bool isNamed(const PhysicalUnit& unit, const NN<BaseString>& name) {
    if (name->compareCaseInsensitive(BaseString::stringWithBytes(unit.symbol)) == 0)
        return true;
    const NN<BaseStringArray> aliases =
        BaseString::stringWithBytes(unit.aliases)->componentsSeparatedByString(",");
    for (const auto& alias : BaseStringArray::items(aliases))
        if (name->compareCaseInsensitive(alias) == 0)
            return true;
    return false;
}
} // namespace

double BaseUnitFormatter::parseValue(const NN<BaseString>& text, double fallback) const {
    // "3 ft" gives "3" and "ft", and " 3FT " gives "3" and "FT". The second group may be empty.
    const PN<BaseStringArray> parts =
        BaseString::matchRegexGroups(text, "^\\s*([-+0-9\\.eE]+)\\s*(\\S*)\\s*"_S);
    if (!parts)
        return fallback;
    const NN<BaseString> unitName = BaseStringArray::objectAtIndex(parts, 2).nonNull();
    const double number = BaseString::doubleValue(BaseStringArray::objectAtIndex(parts, 1), NAN);
    const Lock lock(mutex_);
    // The pattern also lets through texts such as "e", which have the characters of a number but
    // are none.
    if (std::isnan(number))
        return fallback;
    // The chosen unit is tried first and needs no way through SI. With yards chosen, "3" and "3
    // yd" both give 3 / 1.0936133 = 2.7432 m.
    if (!unitName->length() || unitName->compareCaseInsensitive(unitSymbol()) == 0)
        return fromDisplay(number);
    for (const PhysicalUnit& unit : parsedUnits())
        if (isNamed(unit, unitName))
            return fromSI(unit.toSI(number));
    DebugManager::log(LogLevel::Warning, "Unknown unit name '%S'", unitName);
    // Not the fallback, so that a caller can tell an unknown unit from a missing number.
    return NAN;
}

// Storing

void BaseUnitFormatter::copyTo(BaseUnitFormatter& target) const {
    const Lock lock(mutex_);
    // Precedes the value, whose display form is then computed with this unit. The configuration
    // key is left out, so the copy follows no setting.
    target.setUnitTag(unitTag_);
    target.invalidPlaceholder_ = invalidPlaceholder_;
    target.isRoundingEnabled_ = isRoundingEnabled_;
    target.leadingZeroCount_ = leadingZeroCount_;
    target.decimalsCount_ = decimalsCount_;
    target.minimumDisplayableValue_ = minimumDisplayableValue_;
    target.setValue(value_);
    target.formatterID_ = formatterID_;
}

NN<BaseDictionary> BaseUnitFormatter::saveToDictionary() const {
    const Lock lock(mutex_);
    const NN<BaseDictionary> result = makeObject<BaseDictionary>();
    result->setObjectForKey(unitTag_, "kUnitTag");
    if (invalidPlaceholder_->length())
        result->setObjectForKey(invalidPlaceholder_, "kInvalidPlaceholder");
    result->setObjectForKey(configurationKey_, "kUserDefaultsKey");
    result->setDoubleForKey(minimumDisplayableValue_, "kMinDisplayableValue");
    result->setObjectForKey(decimalsCount_, "kDecimalsCount");
    result->setObjectForKey(leadingZeroCount_, "kLeadingZeroCount");
    result->setObjectForKey(formatterID_, "kFormatterID");
    // Written only when on, since loading takes a missing entry as off.
    if (isRoundingEnabled_)
        result->setObjectForKey(1, "kRouningEnabled"); // stored files spell it so
    return result;
}

bool BaseUnitFormatter::loadFromDictionary(const NN<BaseDictionary>& dictionary) {
    // Done before the lock is taken, because it calls the configuration. The stored tag comes
    // second and replaces the unit taken from the setting, for this formatter only.
    if (const PN<BaseString> key = BaseDictionary::stringForKey(dictionary, "kUserDefaultsKey"))
        setUserDefaultsKey(key);
    const PN<BaseString> tag = BaseDictionary::stringForKey(dictionary, "kUnitTag");
    // A missing or unknown tag ends the loading. The key may be in use by then, while the fields
    // below keep their old values.
    if (!tag || !setUnitTag(tag))
        return false;
    const Lock lock(mutex_);
    invalidPlaceholder_ = BaseDictionary::stringForKeyWithDefault(dictionary, "kInvalidPlaceholder", "***"_S);
    minimumDisplayableValue_ = BaseDictionary::doubleForKey(dictionary, "kMinDisplayableValue", NAN);
    // A negative number would turn into a huge count when made unsigned.
    decimalsCount_ =
        static_cast<uint32_t>(std::max(0, BaseDictionary::intForKey(dictionary, "kDecimalsCount", 1)));
    leadingZeroCount_ =
        static_cast<uint32_t>(std::max(0, BaseDictionary::intForKey(dictionary, "kLeadingZeroCount", 0)));
    formatterID_ = static_cast<int8_t>(BaseDictionary::intForKey(dictionary, "kFormatterID", -1));
    isRoundingEnabled_ = BaseDictionary::intForKey(dictionary, "kRouningEnabled", 0) == 1;
    return true;
}

// Lengths

std::span<const BaseUnitFormatter::Unit> DistanceFormatter::unitDictionary() const {
    // Display units for one metre: 10 m * 3.2808399 is 32.8, shown without decimals as "33 ft".
    // The "default" row is what a null tag finds.
    static constexpr Unit units[] = {
        {"m", 1.0, "m", "meters"},
        {"ft", 3.2808399, "ft", "feet"},
        {"NM", 0.000539956803, "NM", "nautical miles"},
        {"SM", 0.000621371192, "SM", "statute miles"},
        {"km", 0.001, "km", "kilometers"},
        {"in", 39.3700787, "in", "inches"},
        {"cm", 100.0, "cm", "centimeters"},
        {"mm", 1000.0, "mm", "millimeters"},
        {"yd", 1.0936133, "yd", "yards"},
        {"default", 0.001, "km", "kilometers"},
    };
    return units;
}

std::span<const PhysicalUnit> DistanceFormatter::parsedUnits() const {
    return unitsOfDimension(Dimension::distance);
}

NN<DistanceFormatter> DistanceFormatter::create(const PN<BaseString>& configurationKey,
                                                const PN<BaseString>& unitTag, uint32_t decimalsCount) {
    const NN<DistanceFormatter> formatter = makeObject<DistanceFormatter>();
    // With a key the tag is only the default, and a unit already stored under the key wins.
    if (configurationKey)
        formatter->setUserDefaultsKey(configurationKey, unitTag);
    else if (unitTag)
        formatter->setUnitTag(unitTag);
    formatter->setDecimalsCount(decimalsCount);
    return formatter;
}

Owned<BaseObject> DistanceFormatter::copy(CopyMode) const {
    auto result = makeObject<DistanceFormatter>();
    copyTo(*result);
    return result;
}

// Temperatures

std::span<const BaseUnitFormatter::Unit> TemperatureFormatter::unitDictionary() const {
    // The factors play no part in the conversions, which go by the end of the symbol. A new unit
    // therefore needs its own branch in toDisplay and fromDisplay.
    static constexpr Unit units[] = {
        {"dC", 1.0, "°C", "degrees Celsius"},      {"K", 1.0, "K", "degrees Kelvin"},
        {"dF", 1.0, "°F", "degrees Farhenheit"},   {"ISA", 1.0, "ISA", "ISA"},
        {"default", 1.0, "°C", "degrees Celsius"},
    };
    return units;
}

std::span<const PhysicalUnit> TemperatureFormatter::parsedUnits() const {
    return unitsOfDimension(Dimension::temperature);
}

void TemperatureFormatter::setAltitude(double metres) {
    const Lock lock(mutex_);
    altitude_ = metres;
    // A deviation depends on the altitude, so the same value has another display form now.
    displayValue_ = toDisplay(value_);
}

double TemperatureFormatter::toDisplay(double value) const {
    const double kelvin = temperatureToKelvin(value, TemperatureUnit::Celsius);
    // At altitude 0 the standard temperature is 15 °C, so 20 °C gives a deviation of 5.
    if (BaseString::hasSuffix(unitSymbol_, "ISA"))
        return isaDeviationFromTemperature(kelvin, altitude_);
    if (BaseString::hasSuffix(unitSymbol_, "K"))
        return kelvin;
    return BaseString::hasSuffix(unitSymbol_, "F") ? value * 1.8 + 32 : value;
}

// Has to undo toDisplay branch by branch; a value set by setDisplayValue would otherwise come back
// different.
double TemperatureFormatter::fromDisplay(double displayValue) const {
    if (BaseString::hasSuffix(unitSymbol_, "ISA"))
        return fromSI(isaTemperatureFromDeviation(displayValue, altitude_));
    if (BaseString::hasSuffix(unitSymbol_, "K"))
        return fromSI(displayValue);
    return BaseString::hasSuffix(unitSymbol_, "F") ? (displayValue - 32) / 1.8 : displayValue;
}

double TemperatureFormatter::fromSI(double kelvin) const {
    return temperatureFromKelvin(kelvin, TemperatureUnit::Celsius);
}

NN<BaseString> TemperatureFormatter::textFor(WithUnit withUnit) const {
    // Deviations have a form of their own: a sign in any case, no space, no decimals whatever the
    // count, as in "ISA+5". NaN still goes to the base for its placeholder.
    if (std::isnan(value_) || !BaseString::hasSuffix(unitSymbol_, "ISA"))
        return BaseUnitFormatter::textFor(withUnit);
    return withUnit == WithUnit::Yes ? BaseString::stringWithFormat("ISA%+.0f", roundedDisplayValue())
                                     : BaseString::stringWithFormat("%+.0f", roundedDisplayValue());
}

void TemperatureFormatter::copyTo(BaseUnitFormatter& target) const {
    // The cast relies on copy(), which passes an object of this class. With the altitude in place
    // first, the base's copyTo computes the deviation correctly.
    static_cast<TemperatureFormatter&>(target).setAltitude(altitude_);
    BaseUnitFormatter::copyTo(target);
}

Owned<BaseObject> TemperatureFormatter::copy(CopyMode) const {
    auto result = makeObject<TemperatureFormatter>();
    copyTo(*result);
    return result;
}
