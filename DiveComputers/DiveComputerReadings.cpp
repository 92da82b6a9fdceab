#include "DiveComputers/DiveComputerCore.h"

#include <algorithm>

// What the readings say: where the diver is, and when he dives. ReadingClock tells what to make of those that
// are late, missing or false.
//
// A dive begins when he has been down for ten seconds, and ends when he has been up for a minute. A sensor
// that fails reads 0 m, too, but the depth jumps there faster than anybody comes up. Then the tissues wait:
// if it jumps back, he has been down all the time. If the dive has ended by then, the next one goes on from
// there.

void DiveComputerCore::registerSample(double time, double depth, double temperature) {
    // At the surface depth_ may stand for an unknown one, which recent_ leaves out.
    const Reading last = {clock_.latest(), recent_.empty() ? depth_ : recent_.back().depth};
    if (!std::isfinite(time) || !clock_.follow({time, depth}, isDiving(), previousDive_))
        return;
    if (time < last.time) { // the clock was set back
        recent_.clear();
        submergedSince_ = lastSurfaceUpdate_ = 0;
    } else if (ReadingClock::isDiveOver(last, time, surfacedSince_ > 0)) {
        if (dive_)
            finishDive(surfacedSince_ > 0 ? surfacedSince_ : last.time);
        submergedSince_ = 0;
    }
    readDepth(time, depth);
    if (!std::isnan(temperature))
        lastTemperature_ = temperature;

    if (!dive_ && !std::isfinite(depth)) // which says nothing about the start of a dive
        return updateSurface(time);
    addToRecent({time, depth_});
    if (!dive_)
        detectStart(last, time);
    if (dive_)
        followDive(time);
    else
        updateSurface(time);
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

void DiveComputerCore::detectStart(const Reading& last, double time) {
    constexpr double shortest = 10; // s
    const Reading now = {time, depth_};
    if (depth_ < LiveSetup::diveDepth) {
        submergedSince_ = 0;
    } else if (submergedSince_ == 0) {
        submergedSince_ = time;
        if (!ReadingClock::isJump(last, now)) // he has really been up
            sensorFailedSince_ = 0;
        diveStart_ = clock_.diveStart(last, now, sensorFailedSince_);
        diveGasIndex_ = gasIndex_;
        if (sensorFailedSince_ == 0) // every new dive begins on the loop
            isOnLoop_ = setup_.isClosedCircuit;
    } else if (time - submergedSince_ >= shortest) {
        beginDive(last.depth, time);
    }
}

void DiveComputerCore::beginDive(double lastDepth, double time) {
    constexpr double longestStep = 60; // s
    if (sensorFailedSince_ > 0) {      // the last dive goes on, off the loop if he had left it
        gasIndex_ = breathableGas().value_or(gasIndex_);
        isOnLoop_ = isOnLoop_ && !notes_.isBailoutUsed;
    }
    startDive(diveStart_);
    if (time - diveStart_ <= longestStep) { // no reading was missing or false
        diveGasIndex_ = gasIndex_;          // also one that he has chosen since
        return;
    }
    // Until now he may have been at the last depth all the time, on the gas of the first reading there.
    if (const PN<GasBlend> firstGas = gasAt(diveGasIndex_); firstGas && !setup_.isClosedCircuit)
        dive_->setCurrentGas(firstGas.nonNull());
    dive_->stayAt(lastDepth, diveStart_);
    applySetup();
}

void DiveComputerCore::followDive(double time) {
    constexpr double shortestEnd = 60, modelInterval = 1, stopsInterval = 10; // s
    if (depth_ >= LiveSetup::surfaceDepth) {
        surfacedSince_ = sensorFailedSince_ = 0;
    } else if (surfacedSince_ == 0) {
        surfacedSince_ = time;
        if (ReadingClock::isRiseInDoubt({dive_->getLastSampleTime(), dive_->getDepth()}, {time, depth_}))
            sensorFailedSince_ = time;
    }

    const auto isDue = [time](double last, double interval) { return last == 0 || time - last >= interval; };
    if (sensorFailedSince_ > 0)
        updateAlarms(time); // the tissues wait until he is back at depth, or the dive is over
    else if (isDue(notes_.lastModelUpdate, modelInterval))
        updateDive(time, isDue(notes_.lastStops, stopsInterval) ? CurrentDive::Stops::Compute
                                                                : CurrentDive::Stops::Keep);

    if (surfacedSince_ > 0 && time - surfacedSince_ >= shortestEnd)
        finishDive(surfacedSince_);
}

// What they tell about him

double DiveComputerCore::depthFromPressure(double ambientPressure) const {
    return depthFromAbsolutePressure(ambientPressure, setup_.water);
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
