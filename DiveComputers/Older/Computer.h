#pragma once

#include "Core/Configuration/BaseUnitFormatter.h"
#include "Core/Utility/BaseThread.h"
#include "DiveComputers/Older/DivesDatabase.h"
#include "DiveComputers/ReadingClock.h"
#include "Model/CurrentDive.h"

enum class ComputerMode : uint8_t { Recreational, Technical, Rebreather, Bailout };
constexpr SmartEnumBase namesOf(ComputerMode) {
    return "Open_Circuit_Rec, Open_Circuit_Tec, Closed_Circuit_Rebreather, Bailout,U8";
}

enum class Conservatism : uint8_t { Low, Medium, High };
constexpr SmartEnumBase namesOf(Conservatism) {
    return "kLow, kMedium, kHigh,U8";
}

// The older dive computer, which hosts still draw: readings of the pressure in, a screen of eight items out.
// It keeps its settings and its logbook in one folder, and knows only sea level. Pressures in Pa,
// temperatures in K, times in s since 1970. Used by one thread at a time; a thread of its own writes the dive
// in progress to the folder once a minute, so that no reading waits for the disk.
class Computer final : public DiveModelObjectAbstract, public BaseThread {
public:
    explicit Computer(const NN<BaseString>& folder);
    ~Computer() override; // first does what its thread has left to do

    // The gases of a list that can be breathed.
    static NN<GasBlends> gasesFromDictionary(const PN<BaseDictionary>& dictionary, KeyRef key);

    // The settings, from the folder and into it. Settings that can't be read stay as they are there. Loading
    // also goes on with the dive that a restart has interrupted, as if only readings had been missing.
    void load();
    bool save() const { return saveToJSONFile(folder_); }

    NN<BaseDictionary> settings() const;
    // Also for the dive in progress. What is missing or can't be read stays as it is.
    void setSettings(const NN<BaseDictionary>& settings);
    // The gases that the diver edits in the current mode. An empty list has no place in the modes with one
    // gas and throws an UnexpectedNullException.
    NN<GasBlends> editableGases() const;
    void setEditableGases(const NN<GasBlends>& gases);

    // Finds the start and the end of dives. What is no pressure, or has no time, is ignored.
    void registerPressure(double ambientPressure, double temperature, double time);
    NN<BaseDictionary> mainScreen();

    // DiveModelObjectAbstract
    NN<BaseString> getSerializationName() const override { return "Computer"_S; }
    bool loadFromDictionary(const NN<BaseDictionary>& dictionary) override;
    NN<BaseDictionary> saveToDictionary() const override;

private:
    using Reading = ReadingClock::Reading;

    void readSettings(const NN<BaseDictionary>& settings);
    void applyUnits();
    void applyConservatism(); // to the dive in progress
    ComputationParameters::GradientFactors currentGradientFactors() const;
    void updateGases();
    DiveMode diveMode() const;
    static NN<GasBlend> selectedGas(const NN<GasBlends>& gases);
    WaterColumn water() const; // in a dive the one that it began in
    PN<LoggedDive> lastDive();
    void detectStart(const Reading& last, const Reading& reading);
    void startDive(double start, WaterType water);
    void resumeDive();
    void followDive(const Reading& reading, double ambientPressure);
    void addToDive(const Reading& reading, double ambientPressure);
    void keepDive(double time); // over a restart
    void finishDive();
    void storeDives(); // those that the logbook has not taken yet
    NN<BaseString> surfaceIntervalText();

    const Owned<BaseString> folder_;
    const Owned<DivesDatabase> database_;
    const Owned<BaseString> keptDivePath_; // of a file that is there until the logbook has the dive

    // Settings
    ComputerMode mode_ = ComputerMode::Recreational;
    Conservatism conservatism_ = Conservatism::Medium;
    WaterColumn water_{WaterType::Salt1030, 101300};
    double setPoint_ = 1.3;                                             // bar
    ComputationParameters::GradientFactors gradientFactors_{0.5, 0.85}; // not in the recreational mode
    bool isHeliumPenaltyDisabled_ = false;
    Owned<GasBlend> recreationalGas_ = GasBlend::newActiveAir();
    Owned<GasBlend> diluent_ = GasBlend::air();
    const Owned<GasBlends> technicalGases_ = makeObject<GasBlends>();
    const Owned<GasBlends> bailoutGases_ = makeObject<GasBlends>();

    Owned<GasBlend> activeGas_; // breathed now
    const Owned<TemperatureFormatter> temperatureFormatter_ = makeObject<TemperatureFormatter>();
    double temperature_ = NAN;
    ReadingClock clock_;
    double lastDepth_ = 0;
    double thresholdSince_ = 0;    // when he crossed the depth where dives begin or end; 0: he has not
    double diveStart_ = 0;         // of what may be a dive; earlier when readings were missing or false
    double sensorFailedSince_ = 0; // when it jumped to the surface; 0 when the diver was there himself
    Owned<CurrentDive> dive_;      // null at the surface
    double keptAt_ = 0;            // when the dive was last written; 0: not yet
    Owned<LoggedDive> lastDive_;
    bool isLastDiveKnown_ = false; // the logbook opens when somebody asks
    const Owned<BaseTypedArray<LoggedDive>> unstoredDives_ = makeObject<BaseTypedArray<LoggedDive>>();
};
