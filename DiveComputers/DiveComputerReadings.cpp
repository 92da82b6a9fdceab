#include "DiveComputers/DiveComputerCore.h"

#include <algorithm>

// What the readings say: where the diver is, and when he dives. They may be late, false or missing.

namespace {
constexpr double surfaced = 0.9;  // m: who is higher has ended his dive
constexpr double freediver = 1.5; // m/s; nobody is faster
} // namespace

void DiveComputerCore::registerSample(double hostTime, double depth, double temperature) {
    constexpr double longestGap = 6 * 3600;
    const Reading last = {clock_.latest(), recent_.empty() ? depth_ : recent_.back().depth};
    if (!std::isfinite(hostTime))
        return;
    const std::optional<ReadingClock::Moment> moment = clock_.read(hostTime, depth, diverAt(depth));
    if (!moment)
        return;
    const double time = moment->time;
    if (time < last.time) { // which was false
        recent_.clear();
        lastSurfaceUpdate_ = diveEventSince_ = 0;
    } else if (time - last.time > longestGap) {
        // Restored the next morning, the dive must not have lasted all night.
        if (dive_)
            finishDive(std::max(last.time, dive_->getLastSampleTime()));
        diveEventSince_ = 0;
    }
    readDepth(time, depth);
    if (!std::isnan(temperature))
        lastTemperature_ = temperature;

    if (dive_ || std::isfinite(depth)) { // what has no depth says nothing about the start of a dive
        followJumps(last, {time, depth_});
        addToRecent({time, depth_});
    }
    if (!dive_ && std::isfinite(depth))
        detectStart(time, last.depth);
    if (!dive_)
        return updateSurface(time);

    constexpr double shortestStep = 1, stopsInterval = 10;
    if (notes_.lastModelUpdate == 0 || time - notes_.lastModelUpdate >= shortestStep)
        updateDive(*moment, notes_.lastStops == 0 || time - notes_.lastStops >= stopsInterval
                                ? CurrentDive::Stops::Compute
                                : CurrentDive::Stops::Keep);
    detectEnd(time);
}

ReadingClock::Diver DiveComputerCore::diverAt(double depth) const {
    if (!dive_)
        return diveEventSince_ == 0 ? ReadingClock::Diver::AtSurface : ReadingClock::Diver::Descending;
    return ReadingClock::diverInDive(depth, depth_);
}

double DiveComputerCore::depthFromPressure(double ambientPressure) const {
    return depthFromAbsolutePressure(ambientPressure, setup_.water);
}

void DiveComputerCore::readDepth(double time, double depth) {
    if (std::isfinite(depth) && depth < setup_.sensorMaxDepth) {
        depth_ = lastKnownDepth_ = std::max(0.0, depth);
        sensorLimitSince_ = 0;
        return;
    }
    if (sensorLimitSince_ == 0)
        sensorLimitSince_ = time;
    depth_ = std::max(setup_.sensorMaxDepth, lastKnownDepth_);
}

void DiveComputerCore::addToRecent(Reading reading) {
    constexpr double longest = 6, shortest = 1; // s between the first and the last
    recent_.push_back(reading);
    // However rare the readings are, two of them must stay to tell the ascent rate from.
    while (recent_.size() > 2 && reading.time - recent_[0].time > longest &&
           reading.time - recent_[1].time >= shortest)
        recent_.pop_front();
}

double DiveComputerCore::ascentRate() const {
    if (recent_.size() < 2)
        return 0;
    const auto &oldest = recent_.front(), &newest = recent_.back();
    const double span = newest.time - oldest.time;
    return span < 1 ? 0 : (oldest.depth - newest.depth) / span * 60;
}

const char* DiveComputerCore::phase() const {
    constexpr double moving = 3; // m/min
    if (!dive_)
        return "surface";
    if (dive_->getCurrentStop().depth > 0 && dive_->getCurrentStop().time > 0)
        return "deco";
    const double rate = ascentRate();
    return rate > moving ? "ascending" : rate < -moving ? "descending" : "diving";
}

// Sensors that fail for a while read 0 m. When the depth is back as fast as it went, the readings in between
// were lost, and what he has breathed meanwhile must count. How fast a jump is depends on how often readings
// come: the slower it looks, the sooner the depth must be back, for a diver may really have been up. When
// readings were missing before, only the way back tells.
void DiveComputerCore::followJumps(Reading last, Reading now) {
    constexpr double shallowest = 2;        // m
    constexpr double certain = 0.5;         // m/s
    constexpr double longestCertain = 3600; // s
    constexpr double longestStep = 60;      // s; when readings are further apart, some are missing
    const double speed = std::abs(now.depth - last.depth) / std::max(0.001, now.time - last.time);
    const double longest = longestCertain * std::min(1.0, speed / certain);
    if (dive_ && last.depth >= surfaced && now.depth < surfaced) {
        const bool isAfterGap = now.time - last.time > longestStep;
        const double slowest = isAfterGap ? freediver : slowestJump(last.time);
        beforeJump_ = nullptr;
        if ((isAfterGap || speed > slowest) && last.depth > shallowest) {
            beforeJump_ = breathing();
            beforeJump_->setObjectsForKeys({{"dive", storedDive()},
                                            {"dive_setup", copyOf(*diveSetup_)},
                                            {"slowest", slowest},
                                            {"until", last.time + (isAfterGap ? longestCertain : longest)}});
        }
    } else if (beforeJump_ && last.depth < surfaced && now.depth >= surfaced) {
        const PN<BaseDictionary> dive = BaseDictionary::dictionaryForKey(beforeJump_, "dive");
        const double until = std::min(BaseDictionary::numberForKey(beforeJump_, "until", 0),
                                      BaseDictionary::numberForKey(dive, "last_sample", 0) + longest);
        if (speed <= BaseDictionary::numberForKey(beforeJump_, "slowest", certain) || now.time > until) {
            beforeJump_ = nullptr;
        } else if (dive_) {
            dive_->decodeFromDictionary(dive);
            notes_.lastModelUpdate = dive_->getLastSampleTime();
            notes_.lastStops = 0;
            beforeJump_ = nullptr;
            lastSurfaced_ = 0;
        }
    }
    if (now.depth < surfaced)
        lastSurfaced_ = now.time;
}

// In m/s, from which on it may be the sensor that rises. Freedivers are fast, but they don't stay long, and
// they need no more than one gas.
double DiveComputerCore::slowestJump(double time) const {
    constexpr double diver = 11 / 60.0;
    constexpr double longestFreedive = 300; // s
    const bool isContinued = previousDive_ && dive_->getStart() - previousDive_->getEnd() < 1;
    const bool mayHoldBreath = !setup_.isClosedCircuit && BaseArray::count(setup_.gases) < 2 &&
                               !isContinued &&
                               time - std::max(dive_->getStart(), lastSurfaced_) <= longestFreedive;
    return mayHoldBreath ? freediver : diver;
}

// The sensor had ended the dive, which went on until now.
void DiveComputerCore::goOnFromJump(double time) {
    readBreathing(beforeJump_);
    notes_.addSetPoint(setPoint_);
    notes_.isBailoutUsed = setup_.isClosedCircuit && !isOnLoop_;
    restoreDive(BaseDictionary::dictionaryForKey(beforeJump_, "dive").nonNull(),
                BaseDictionary::dictionaryForKey(beforeJump_, "dive_setup"));
    beforeJump_ = nullptr;
    if (!dive_)
        return;
    updateModel({time}, CurrentDive::Stops::Keep);
    previousDive_ = finishedDive();
}

void DiveComputerCore::detectStart(double time, double lastDepth) {
    constexpr double shallowest = LiveSetup::diveDepth, shortest = 10;
    if (depth_ < shallowest)
        diveEventSince_ = 0;
    else if (diveEventSince_ == 0)
        diveEventSince_ = time;
    else if (time - diveEventSince_ >= shortest) {
        startDive(diveEventSince_);
        dive_->bridgeStart(lastDepth, time, lastSurfaced_);
    }
}

void DiveComputerCore::detectEnd(double time) {
    constexpr double shortest = 60;
    if (depth_ >= surfaced)
        diveEventSince_ = 0;
    else if (diveEventSince_ == 0)
        diveEventSince_ = time;
    else if (time - diveEventSince_ >= shortest)
        finishDive(diveEventSince_);
}
