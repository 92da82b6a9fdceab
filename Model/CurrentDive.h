#pragma once

#include "Model/LoggedDive.h"
#include "Model/SaturationComputer.h"

// The dive in progress: loads the tissues reading by reading, and knows the way up from where the diver is
// now. Depths in m, times in s, pressures in Pa, partial pressures in atm. One thread uses a dive at a time.
//
// On the loop, that is in the mode ClosedCircuitRebreather, the current gas is the diluent and the setpoint
// is held all the way up. In every other mode the diver breathes from the cylinders.
class CurrentDive final : public LoggedDive {
public:
    // Which readings stay in getSamples(). A computer with a log of its own needs only the latest one.
    enum class KeptSamples : uint8_t { All, Latest };

    // The tissues and the CNS are those that the dive before it left, rested since; without one, those of a
    // rested diver. The dive shares the parameter objects, and its setters change them. A gas has to be set
    // before the first sample.
    CurrentDive(double start, const PN<LoggedDive>& previousDive,
                const NN<ComputationParameters>& computationParameters,
                const NN<DiveParameters>& diveParameters, KeptSamples keptSamples = KeptSamples::All);

    void setAvailableGases(const NN<GasBlends>& gases) { diveParameters_->setGasBlendsAvailable(gases); }
    void setCurrentGas(const NN<GasBlend>& gas) { currentGas_ = gas; }
    const PN<GasBlend>& getCurrentGas() const { return currentGas_; }
    void setSetpoint(double setPoint);
    void setDiveMode(DiveMode mode) { diveParameters_->setDiveMode(mode); }
    // For the stops and the no-stop time. getGradientFactors, and with it the ceiling, keeps those that the
    // dive began with.
    void setGradientFactors(double low, double high, bool isHeliumPenaltyDisabled);

    // A reading; the way since the last one counts as a straight line. One that is not later is ignored, and
    // a depth of more than 300 m counts as 300 m. The stops and the times that go with them are the expensive
    // part: with Stops::Keep they stay as they were.
    enum class Stops : uint8_t { Keep, Compute };
    void addSample(double depth, double ambientPressure, double time, double temperature, Stops stops);
    // For a computer on the diver's arm, before each addSample. After more than a minute without a reading he
    // counts as having stayed at the deeper end as long as he could, and on the leaner gas if he has changed
    // it since. After more than 15 minutes near his last stops he may also have been on the boat, on air. Who
    // is at the surface again has stayed down for 20 minutes at most, and has taken as long for the way up.
    // Who has gone faster than divers should has stayed at the deeper end, too, since a sensor may jump to 0
    // m and back.
    void bridgeGap(double depth, double ambientPressure, double time);
    // The diver has been at this depth since then, whatever the readings have said.
    void stayAt(double depth, double since);
    // Everything that follows from the tissues, without a reading; for a dive that was just decoded.
    void refresh();

    double getDepth() const { return depth_; }
    double getLastSampleTime() const { return lastSampleTime_; }
    double getCeiling() const { return ceiling_; } // 0 when the surface is allowed
    double getPPO2() const { return ppO2_; }
    double getSurfaceGF() const { return surfaceGF_; } // the largest gradient of a compartment at the surface

    // As of the latest sample with Stops::Compute.
    struct Stop {
        double depth = 0; // 0 without a stop
        double time = 0;
    };
    Stop getCurrentStop() const { return currentStop_; }
    const NN<BaseArray>& getStops() const { return stops_; } // each {"depth", "time"}
    double getNoDecoTime() const;                            // at most 99 min; 0 with stops
    double getTimeToSurface() const { return timeToSurface_; }

    // LoggedDive
    bool loadFromDictionary(const NN<BaseDictionary>& dictionary) override;
    NN<BaseDictionary> saveToDictionary() const override;

private:
    struct Breath {
        Owned<GasBlend> gas; // on the loop the diluent
        double setPoint = 0; // 0 off the loop
    };
    struct FirstStop {          // the deepest one of the dive, which anchors the gradient factors
        double depth = 0;       // 0 until one is due
        bool isReached = false; // the diver has come to it
    };
    Breath breath() const { return {currentGas_, setPointOnLoop()}; }
    static double ppO2Of(const Breath& breath, double ambientPressure);
    void loadTissues(double depth, double ambientPressure, double time);
    void updateOxygenAndGradient();
    void computeStops();
    void updateCeiling();
    double setPointOnLoop() const { return diveParameters_->getSetPoint(); } // 0 when he is off it

    const Owned<ComputationParameters> computationParameters_;
    const Owned<DiveParameters> diveParameters_;
    const Owned<SaturationComputer> saturation_;
    const KeptSamples keptSamples_;
    Owned<GasBlend> currentGas_;
    Breath lastBreath_;    // at the latest reading; without a gas before the first
    bool isInGap_ = false; // he may have breathed either since the latest reading
    double depth_ = 0;
    double ambientPressure_ = 0; // 0 before the first sample
    double lastSampleTime_ = 0;
    FirstStop firstStop_;
    double ceiling_ = 0;
    double ppO2_ = 0;
    double surfaceGF_ = 0;
    Stop currentStop_;
    Owned<BaseArray> stops_ = makeObject<BaseArray>();
    double noDecoTime_ = 0;
    double timeToSurface_ = 0;
};
