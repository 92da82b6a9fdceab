#pragma once

#include "DiveComputers/DiveNotes.h"
#include "DiveComputers/LiveSetup.h"
#include "DiveComputers/ReadingClock.h"
#include "Model/CurrentDive.h"

#include <deque>
#include <optional>

// The live dive computer: a host feeds it readings of the depth, and it tells the diver what to do. It finds
// the start and the end of dives by itself, raises alarms, keeps a log, and hands every finished dive over
// once. It has no file of its own: the host keeps its state over a restart.
//
// Times in s since 1970 (UTC), depths in m, pressures in Pa, partial pressures in bar, temperatures in K with
// NaN for unknown; dictionaries hold °C. Used by one thread at a time.
class DiveComputerCore final : public BaseObject {
public:
    DiveComputerCore();

    // Setup and controls: DiveComputerCore.cpp. The keys are those of LiveSetup; what is missing has its
    // default. During a dive the gases, the mode and the limits of the alarms change at once, while the
    // model keeps the gradient factors, the water and the pressure that the dive began with.
    void setup(const NN<BaseDictionary>& dictionary);
    NN<BaseDictionary> copyBackingDictionary() const; // the setup as it was given
    // What the diver does. False when it can't be done, and then nothing changes.
    bool switchGas(uint32_t index); // from the loop: a bailout
    bool setMode(bool isOnLoop);
    bool setSetpoint(double setPoint);

    // What a host may give for the time of a reading: in ms instead of s any time would be later.
    static bool isTime(double seconds) { return seconds >= 0 && seconds < 1e11; }
    // Readings: DiveComputerReadings.cpp. Without a depth (NaN), or beyond the sensor, the diver counts as
    // being at the sensor's limit, or where he was if that is deeper.
    void registerSample(double time, double depth, double temperature);
    double depthFromPressure(double ambientPressure) const;
    bool isDiving() const { return static_cast<bool>(dive_); }

    // Alarms and the screen: DiveComputerScreen.cpp
    void acknowledgeAlarm(const PN<BaseString>& identifier) { notes_.alarms.acknowledge(identifier); }
    NN<BaseDictionary> screenState();

    // The end of a dive: DiveComputerRecord.cpp. Ends the one in progress, and answers the finished dive as
    // {"dive": a computer's record, "entry": a dive of the log}; null when there is none that was not
    // answered before.
    PN<BaseDictionary> endDive();

    // The whole state, to go on from after a restart: DiveComputerState.cpp
    NN<BaseDictionary> saveState() const;
    // False for what is no state, and then nothing changes. A dive in progress that can't be read is dropped:
    // the diver is at the surface then, with the tissues of the dive before it.
    bool restoreState(const NN<BaseDictionary>& state);

    // A dive of the log as if it were dived now, with a computer of its own: DiveComputerReplay.cpp. The
    // setup for it, and a result as that of replayComputerDive with "finished", what endDive answers; null
    // for an entry with fewer than two samples, or one that spans more than two days.
    static NN<BaseDictionary> replaySetup(const NN<BaseDictionary>& entry, double gfLow, double gfHigh);
    static PN<BaseDictionary> replay(const NN<BaseDictionary>& entry, double gfLow, double gfHigh);

private:
    using Reading = ReadingClock::Reading;

    bool isOnLoop() const { return setup_.isClosedCircuit && isOnLoop_; }
    PN<GasBlend> gasAt(uint32_t index) const { return GasBlends::objectAtIndex(setup_.gases, index); }
    PN<GasBlend> currentGas() const { return gasAt(gasIndex_); }
    bool isActiveGas(uint32_t index) const;
    void readSetup(const NN<BaseDictionary>& dictionary);
    void applySetup();
    NN<GasBlends> diveGases() const;
    std::optional<uint32_t> breathableGas() const; // null when none is in use
    void finishControl();

    void readDepth(double time, double depth);
    void addToRecent(Reading reading);
    void detectStart(const Reading& last, double time);
    void beginDive(double lastDepth, double time);
    void followDive(double time);
    double ascentRate() const; // m/min, above 0 when ascending
    const char* phase() const;

    Owned<CurrentDive> makeDive(double start, const LiveSetup& setup) const;
    void startDive(double start);
    void updateDive(double time, CurrentDive::Stops stops);
    void logSample(double time);
    void updateSurface(double time);

    void updateAlarms(double time);
    double ceiling() const;
    std::optional<uint32_t> suggestedGas(double depth) const;
    NN<BaseDictionary> gasDictionary(const GasBlend& gas, double depth) const;
    void addDiveToScreen(const NN<BaseDictionary>& screen) const;
    NN<BaseDictionary> surfaceDictionary();

    void restoreDive(const NN<BaseDictionary>& stored, const PN<BaseDictionary>& diveSetup);

    void followSample(const NN<BaseDictionary>& sample, size_t cylinderCount, std::optional<uint32_t> diluent,
                      double& breathed);

    void finishDive(double end);
    NN<BaseDictionary> writeComputerDive(double end) const;
    double noFlyUntil(double end) const;

    Owned<BaseDictionary> setupDictionary_;
    LiveSetup setup_;
    uint32_t gasIndex_ = 0; // of the current gas on open circuit
    bool isOnLoop_ = false; // says nothing on open circuit
    double setPoint_ = 0;

    Owned<LoggedDive> previousDive_;    // null before the first
    Owned<BaseDictionary> pendingDive_; // finished
    bool isPendingGiven_ = false;
    double noFlyUntil_ = 0; // by the rule of hours

    ReadingClock clock_;
    double depth_ = 0;            // for the model
    double lastKnownDepth_ = 0;   // within the sensor's range
    double sensorLimitSince_ = 0; // 0 while the depth is known
    double lastTemperature_ = NAN;
    double submergedSince_ = 0;    // before a dive, which may be beginning; 0 at the surface
    double diveStart_ = 0;         // of that dive; earlier when readings were missing or false
    double surfacedSince_ = 0;     // in a dive, which may be over; 0 under water
    double sensorFailedSince_ = 0; // when it jumped to the surface; 0 when the diver was there himself
    std::deque<Reading> recent_;   // of the last 6 s, and at least two; at the surface those with a depth

    // The dive in progress; null at the surface
    Owned<CurrentDive> dive_;
    Owned<BaseDictionary> diveSetup_; // with which it began
    uint32_t diveGasIndex_ = 0;       // likewise; the next dive begins with it, too
    DiveNotes notes_;                 // at the surface those of the last dive, without samples and alarms

    // What the tissues say at the surface, as of then; 0: to be computed
    double lastSurfaceUpdate_ = 0;
    double noFlyRemaining_ = 0;
    double desaturationRemaining_ = 0;
};
