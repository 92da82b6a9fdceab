/*
 * Simulates divers who obey a DiveComputerCore and checks that they surface within the gradient
 * factor they asked for. The test builds a table of dives, and for each one an ObedientDiver sets
 * up the computer, goes down, stays, and comes up by what screenState() shows. All movement ends
 * in move(), which loads the body, while sample() hands the readings to the computer. So lost or
 * false readings reach the computer alone. Whatever goes wrong is collected as text, and an empty
 * text passes.
 */
#include "DiveComputers/DiveComputerCore.h"
#include "Model/BuhlmannBodyTest.h"

#include <gtest/gtest.h>

#include <sstream>

// Divers who do what the live computer says. Bodies that are loaded apart from the engine tell whether they
// come up unharmed.

namespace {
struct Mix {
    double oxygen, helium = 0;
};

enum class Circuit { Open, Loop, Bailout }; // the last one leaves the loop when he goes up

struct LiveDive {
    double depth, minutes;
    std::vector<Mix> gases; // the first one is for the bottom, on the loop as the diluent
    Circuit circuit = Circuit::Open;
    double gfLow = 0.4, gfHigh = 0.85;
    double surfacePressure = 101325; // Pa; the diver comes from the sea
    double lostMinutes = 0;          // without readings; he is then a little higher
    double falseMinutes = 0;         // at the bottom with a sensor that reads 0 m
    bool switchesGas = true;         // when the computer suggests it
    bool controlsLate = false;       // after minutes without readings, and before the next one
    double repeatedMinutes = 0;      // of readings that the host hands in again, every ten minutes
};

std::ostream& operator<<(std::ostream& out, const LiveDive& dive) {
    out << dive.depth << " m, " << dive.minutes << " min, ";
    for (const auto& [oxygen, helium] : dive.gases)
        out << oxygen * 100 << "/" << helium * 100 << " ";
    return out << (dive.circuit == Circuit::Open   ? "open"
                   : dive.circuit == Circuit::Loop ? "loop"
                                                   : "bailout")
               << ", GF " << dive.gfLow << "/" << dive.gfHigh << ", " << dive.surfacePressure << " Pa"
               << (dive.lostMinutes ? ", without readings for a time" : "")
               << (dive.falseMinutes ? ", at 0 m for the sensor" : "")
               << (dive.switchesGas ? "" : ", on one gas")
               << (dive.controlsLate ? ", with late controls" : "")
               << (dive.repeatedMinutes ? ", with repeated readings" : "");
}

class ObedientDiver {
public:
    explicit ObedientDiver(const LiveDive& dive) : dive_(dive), body_(2) {
        const auto gases = makeObject<BaseArray>();
        for (const auto& [oxygen, helium] : dive.gases)
            gases->addObject(
                BaseDictionary::dictionaryWithKeysAndValues({{"oxygen", oxygen}, {"helium", helium}}));
        // The diluent stands in the gas list as well, since a bailout breathes it on open circuit
        // and suggested_gas is used as an index into dive.gases. The surface pressure goes in as
        // bar, 101325 Pa as 1.01325.
        core_->setup(BaseDictionary::dictionaryWithKeysAndValues(
            {{"mode", dive.circuit == Circuit::Open ? "oc" : "ccr"},
             {"gases", gases},
             {"diluent", BaseArray::objectAtIndex(gases, 0)},
             {"setpoint", setPoint},
             {"gf_low", dive.gfLow},
             {"gf_high", dive.gfHigh},
             {"water", "SALTED_1030"},
             {"surface_pressure", dive.surfacePressure / 100000},
             {"sensor_max_depth", 150}}));
        gas_ = dive.gases[0];
        isOnLoop_ = dive.circuit != Circuit::Open;
    }

    // Answers what went wrong; empty when nothing did.
    std::string harm() {
        constexpr double descent = 20, ascent = 10, step = 10, longest = 48 * 3600;
        sample();
        goTo(dive_.depth, dive_.depth / descent * 60, 30);
        // The minutes count from the surface: 90 m take 270 s to reach, so that 8 minutes leave
        // 210 s at the bottom.
        goTo(dive_.depth, dive_.minutes * 60 - time_, 60);
        // The time without readings includes a rise by a fifth of the depth. From 54 m and with 20
        // minutes lost, he stays for 1135.2 s, rises 10.8 m in 64.8 s, and the next reading comes
        // at 43.2 m.
        if (dive_.lostMinutes > 0) {
            const double wayUp = dive_.depth / 5 / ascent * 60;
            move(dive_.depth, dive_.lostMinutes * 60 - wayUp);
            goTo(dive_.depth * 4 / 5, wayUp, wayUp);
        }
        if (dive_.falseMinutes > 0) {
            hasFailedSensor_ = true;
            goTo(depth_, dive_.falseMinutes * 60, step);
            hasFailedSensor_ = false;
            // Two true readings before the way up, so that the screen he then follows rests on the
            // real depth.
            goTo(depth_, 2 * step, step);
        }
        if (dive_.circuit == Circuit::Bailout) {
            loseReadings();
            EXPECT_TRUE(core_->setMode(false));
            isOnLoop_ = false;
            sample();
        }
        while (depth_ > 0 && time_ < longest) {
            BaseAutoreleasePool pool;
            const NN<BaseDictionary> screen = core_->screenState();
            readAlarms(screen);
            // NaN fails the first comparison. canBreathe() stands before switchesGas because it
            // also records the harm, so a suggestion that can't be breathed counts even for a
            // diver who stays on one gas.
            const double suggested = BaseDictionary::numberForKey(screen, "suggested_gas");
            if (suggested >= 0 && canBreathe(dive_.gases[static_cast<size_t>(suggested)]) &&
                dive_.switchesGas) {
                loseReadings();
                EXPECT_TRUE(core_->switchGas(static_cast<uint32_t>(suggested)));
                gas_ = dive_.gases[static_cast<size_t>(suggested)];
            }
            // Without a stop the target is the surface. A stop at or below his depth makes him
            // wait for 30 s; he doesn't go back down for it.
            const double stop = BaseDictionary::numberForKey(screen, "stop_depth", 0);
            if (depth_ > stop)
                goTo(std::max(stop, depth_ - ascent * step / 60), step, step);
            else
                goTo(depth_, 3 * step, 3 * step);
        }
        if (depth_ > 0)
            harm_ << "\n    never comes up";
        if (const double gradient = body_.gradient(dive_.surfacePressure); gradient > dive_.gfHigh + 0.005)
            harm_ << "\n    surfaces with a gradient of " << gradient;
        return harm_.str();
    }

private:
    static constexpr double setPoint = 1.2;

    void readAlarms(const NN<BaseDictionary>& screen) {
        for (const auto& alarm : BaseDictionary::dictionariesForKey(screen, "alarms"))
            if (!sawCeiling_ && BaseDictionary::stringForKey(alarm, "id")->text() == "ceiling") {
                sawCeiling_ = true;
                harm_ << "\n    above the ceiling at " << depth_ << " m after " << time_ / 60 << " min";
            }
    }

    bool canBreathe(const Mix& gas) {
        constexpr double leanest = 0.18, richest = 1.61; // atm, a decimetre below 1.6
        // Oxygen at 6 m and 101325 Pa: (101325 + 6 * 10104.3) / 101325 = 1.598, just within the
        // limit.
        const double ppO2 = gas.oxygen * (dive_.surfacePressure + depth_ * 1030 * 9.81) / atmosphere;
        if (ppO2 >= leanest && ppO2 <= richest)
            return true;
        harm_ << "\n    is to breathe " << gas.oxygen * 100 << " % at " << depth_ << " m";
        return false;
    }

    // Repetitions go straight to the core and not into readings_, which the loop is walking
    // through. With 4 repeated minutes, the sample at 600 s hands in again what came after 360 s,
    // the newest included.
    void sample() {
        readings_.emplace_back(time_, hasFailedSensor_ ? 0 : depth_);
        core_->registerSample(1e9 + time_, readings_.back().second, NAN);
        if (dive_.repeatedMinutes == 0 || time_ < nextRepetition_)
            return;
        nextRepetition_ = time_ + 600;
        for (const auto& [time, depth] : readings_)
            if (time > time_ - dive_.repeatedMinutes * 60)
                core_->registerSample(1e9 + time, depth, NAN);
    }

    void loseReadings() {
        constexpr double seconds = 5 * 60;
        if (dive_.controlsLate)
            move(depth_, seconds);
    }

    // Each depth is interpolated from the start of the way, so that rounding doesn't add up. The
    // last step is cut to fit: 162 s in intervals of 30 are five full steps and one of 12.
    void goTo(double depth, double seconds, double interval) {
        const double start = depth_;
        for (double elapsed = 0; elapsed < seconds;) {
            const double step = std::min(interval, seconds - elapsed);
            elapsed += step;
            move(start + (depth - start) * elapsed / seconds, step);
            sample();
        }
    }

    // Second by second.
    void move(double depth, double seconds) {
        const double start = depth_;
        // At a constant depth 10 s at a time will do. On the way each second counts with the
        // pressure at its middle.
        for (double elapsed = 0, step; elapsed < seconds; elapsed += step) {
            step = std::min(depth == start ? 10.0 : 1.0, seconds - elapsed);
            const double middle = start + (depth - start) * (elapsed + step / 2) / seconds;
            const double ambient = dive_.surfacePressure + middle * 1030 * 9.81;
            const double inert = 1 - gas_.oxygen;
            // The loop holds oxygen at the setpoint, and the diluent's inert gases share the rest
            // in their proportions. With air at 54 m in the sea, ambient is 646957 Pa, the inert
            // part 1 - 121590 / 646957 = 0.812 and the factor 0.812 / 0.79 = 1.028. Above about 2
            // m the setpoint exceeds the ambient pressure, and max() leaves pure oxygen.
            const double share = isOnLoop_ ? std::max(0.0, 1 - setPoint * atmosphere / ambient) / inert : 1;
            body_.breathe({.ambient = ambient,
                           .nitrogen = (inert - gas_.helium) * share,
                           .helium = gas_.helium * share,
                           .isOnLoop = isOnLoop_},
                          step);
        }
        depth_ = depth;
        time_ += seconds;
    }

    // A reference: the dive has to outlive the diver.
    const LiveDive& dive_;
    const Owned<DiveComputerCore> core_ = makeObject<DiveComputerCore>();
    BuhlmannBody body_;
    Mix gas_{};
    bool isOnLoop_ = false;
    double depth_ = 0, time_ = 0;
    std::vector<std::pair<double, double>> readings_; // each a time and a depth
    double nextRepetition_ = 600;
    bool hasFailedSensor_ = false;
    bool sawCeiling_ = false;
    std::ostringstream harm_;
};
} // namespace

TEST(LiveDiveSweep, whoDoesWhatTheScreenSaysComesUpUnharmed) {
    struct Equipment {
        std::vector<Mix> gases;
        double deepest;
    };
    // Each greatest depth keeps the bottom gas below 1.4 atm of oxygen at sea level: 0.32 at 33 m
    // gives 1.37.
    const Equipment equipments[] = {
        {{{0.21}}, 54},
        {{{0.32}}, 33},
        {{{0.21}, {0.5}}, 54},
        {{{0.18, 0.45}, {0.5}, {1}}, 66},
        {{{0.12, 0.6}, {0.21, 0.35}, {0.5}, {1}}, 90},
    };
    constexpr std::pair<double, double> gradientFactors[] = {{0.3, 0.7}, {0.4, 0.85}, {0.85, 0.85}, {0.2, 1}};
    std::vector<LiveDive> dives;
    for (const auto& [gases, deepest] : equipments)
        for (const Circuit circuit : {Circuit::Open, Circuit::Loop, Circuit::Bailout})
            for (const double depth : {deepest, deepest * 0.7, deepest * 0.4})
                for (const double minutes : {8.0, 25.0, 45.0}) {
                    // The index picks the variations by different divisors, so that they mix
                    // without a loop for each. Dive 9 is air on the loop at 54 m for 8 minutes,
                    // with 0.4/0.85 (9 % 4 = 1), 70000 Pa (9 % 5 = 4) and late controls. Lost and
                    // false minutes never meet, being different remainders of 7.
                    const size_t count = dives.size();
                    const auto [low, high] = gradientFactors[count % std::size(gradientFactors)];
                    dives.push_back({.depth = depth,
                                     .minutes = minutes,
                                     .gases = gases,
                                     .circuit = circuit,
                                     .gfLow = low,
                                     .gfHigh = high,
                                     .surfacePressure = count % 5 == 4 ? 70000.0 : 101325.0,
                                     .lostMinutes = count % 7 == 3 ? 20.0 : 0,
                                     .falseMinutes = count % 7 == 5 ? 20.0 : 0,
                                     .switchesGas = count % 3 != 2,
                                     .controlsLate = count % 4 == 1,
                                     .repeatedMinutes = count % 5 == 2 ? 4.0 : 0});
                }
    for (const LiveDive& dive : dives) {
        BaseAutoreleasePool pool;
        EXPECT_EQ(ObedientDiver(dive).harm(), "") << dive;
    }
}
