#pragma once

#include "Core/Utility/BaseSerializableModuleAbstract.h"
#include "Core/Utility/PhysicalUnits.h"

#include <mutex>
#include <span>

// Turns a stored quantity into the text that the user sees, in the unit that the user chose, and typed text
// back. It can remember the chosen unit under a configuration key and then follows every change of that
// setting. Safe from any thread. A unit is chosen by its tag, such as "ft".
class BaseUnitFormatter : public BaseSerializableModuleAbstract {
public:
    BaseUnitFormatter() = default;
    ~BaseUnitFormatter() override;

    // Null means "default". Answers whether the class knows the unit; with Remember::Yes the tag also goes to
    // the setting.
    enum class Remember { No, Yes };
    bool setUnitTag(const PN<BaseString>& tag, Remember remember = Remember::No);
    // Takes the unit from the setting under that key, or from the default tag, which is then stored there.
    // Null ends it.
    void setUserDefaultsKey(const PN<BaseString>& key, const PN<BaseString>& defaultTag = nullptr);
    void setUnitLabel(const NN<BaseString>& label); // a text behind the number, without a conversion
    void setDecimalsCount(uint32_t count);
    void setLeadingZeroCount(uint32_t count);
    void setMinimumDisplayableValue(double value);          // below it "< 0.5" is shown
    void setInvalidPlaceholder(const NN<BaseString>& text); // for NaN
    int8_t formatterID() const;
    void setFormatterID(int8_t identifier);
    PN<BaseString> unitTag() const;
    NN<BaseString> unitSymbol() const;
    PN<BaseString> unitName() const;

    // The value in stored units (SI, °C for temperatures), and in the chosen unit.
    void setValue(double value);
    double value() const;
    void setDisplayValue(double displayValue);
    double convertValue(double value); // sets the value and answers the display value
    NN<BaseString> displayText() const;
    NN<BaseString> displayTextWithUnit() const;
    enum class WithUnit { No, Yes };
    NN<BaseString> stringForValue(double value, WithUnit withUnit = WithUnit::Yes);

    // A typed text such as "3 ft" in stored units; without a unit the chosen one counts. The fallback when
    // there is no number, NaN for an unknown unit. Changes nothing.
    double parseValue(const NN<BaseString>& text, double fallback) const;

    // BaseSerializableModuleAbstract
    bool loadFromDictionary(const NN<BaseDictionary>& dictionary) override;
    NN<BaseDictionary> saveToDictionary() const override;

    // BaseObject
    void observeValueForKeyPath(const NN<BaseString>& keyPath, const PN<BaseObject>& value,
                                uint16_t change) override;

protected:
    // A unit that a class offers.
    struct Unit {
        const char* tag;
        double factor; // display units for one stored unit
        const char* symbol;
        const char* name;
    };
    virtual std::span<const Unit> unitDictionary() const { return {}; }
    virtual std::span<const PhysicalUnit> parsedUnits() const { return {}; }
    // Conversions and texts, under the lock.
    virtual double toDisplay(double value) const { return value * factor_; }
    virtual double fromDisplay(double displayValue) const { return displayValue / factor_; }
    virtual double fromSI(double value) const { return value; } // to stored units
    virtual NN<BaseString> textFor(WithUnit withUnit) const;
    virtual void copyTo(BaseUnitFormatter& target) const; // a new one; all but the configuration key
    double roundedDisplayValue() const;

    // Guards everything below. Never held while the configuration is called.
    mutable std::recursive_mutex mutex_;
    double value_ = 0;
    double displayValue_ = 0;
    double factor_ = 1;
    double minimumDisplayableValue_ = NAN;
    uint32_t decimalsCount_ = 1;
    uint32_t leadingZeroCount_ = 0;
    int8_t formatterID_ = -1;
    bool isRoundingEnabled_ = false; // a negative value whose first hidden digit is 5 then rounds up
    Owned<BaseString> unitTag_ = "default"_S;
    Owned<BaseString> configurationKey_;
    Owned<BaseString> unitSymbol_;
    Owned<BaseString> unitName_;
    Owned<BaseString> invalidPlaceholder_ = "***"_S;

private:
    bool selectUnit(const NN<BaseString>& tag);
};

// Lengths, in metres.
class DistanceFormatter final : public BaseUnitFormatter {
public:
    static NN<DistanceFormatter> create(const PN<BaseString>& configurationKey, const PN<BaseString>& unitTag,
                                        uint32_t decimalsCount);

    // BaseObject
    Owned<BaseObject> copy(CopyMode mode = CopyMode::Deep) const override;

protected:
    std::span<const Unit> unitDictionary() const override;
    std::span<const PhysicalUnit> parsedUnits() const override;
};

// Temperatures, in degrees Celsius; also as deviations from the standard atmosphere at an altitude.
class TemperatureFormatter final : public BaseUnitFormatter {
public:
    TemperatureFormatter() { isRoundingEnabled_ = true; }

    void setAltitude(double metres);

    // BaseObject
    Owned<BaseObject> copy(CopyMode mode = CopyMode::Deep) const override;

protected:
    std::span<const Unit> unitDictionary() const override;
    std::span<const PhysicalUnit> parsedUnits() const override;
    double toDisplay(double value) const override;
    double fromDisplay(double displayValue) const override;
    double fromSI(double kelvin) const override;
    NN<BaseString> textFor(WithUnit withUnit) const override;
    void copyTo(BaseUnitFormatter& target) const override;

private:
    double altitude_ = 0;
};
