#include "DiveComputers/DiveComputerCore.h"

#include <algorithm>

// What the readings say: where the diver is, and when he dives. ReadingClock tells what to make of those that
// are late, missing or false.

void DiveComputerCore::registerSample(double time, double depth, double temperature) {
    const Reading last = {clock_.latest(), recent_.empty() ? depth_ : recent_.back().depth};
    if (!std::isfinite(time) || !clock_.follow({time, depth}, isDiving(), previousDive_))
        return;
    if (time < last.time) { // the clock was set back
        recent_.clear();
        diveEventSince_ = lastSurfaceUpdate_ = 0;
    } else if (ReadingClock::isOver(last.time, time, dive_ && diveEventSince_ > 0)) {
        if (dive_)
            finishDive(diveEventSince_ > 0 ? diveEventSince_ : last.time);
        diveEventSince_ = 0;
    }
    readDepth(time, depth);
    if (!std::isnan(temperature))
        lastTemperature_ = temperature;

    if (dive_ || std::isfinite(depth)) // what has no depth says nothing about the start of a dive
        addToRecent({time, depth_});
    if (!dive_ && std::isfinite(depth))
        detectStart(last, time);
    if (dive_)
        followDive(time);
    else
        updateSurface(time);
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

void DiveComputerCore::detectStart(const Reading& last, double time) {
    constexpr double shallowest = LiveSetup::diveDepth, shortest = 10; // m, s
    if (depth_ < shallowest) {
        diveEventSince_ = 0;
    } else if (diveEventSince_ == 0) {
        diveEventSince_ = time;
        if (!ReadingClock::isJump(last, {time, depth_})) // he has really been up
            sensorFailedSince_ = 0;
        downSince_ = clock_.downSince(last, {time, depth_}, sensorFailedSince_);
        diveGasIndex_ = gasIndex_;
        if (sensorFailedSince_ == 0)
            isOnLoop_ = setup_.isClosedCircuit;
    } else if (time - diveEventSince_ >= shortest) {
        beginDive(last.depth, time);
    }
}

void DiveComputerCore::beginDive(double lastDepth, double time) {
    constexpr double longestStep = 60;
    if (sensorFailedSince_ > 0) { // the last dive goes on, on the bailout if he was on it
        gasIndex_ = breathableGas().value_or(gasIndex_);
        isOnLoop_ = isOnLoop_ && !notes_.isBailoutUsed;
    }
    startDive(downSince_);
    if (time - downSince_ <= longestStep) {
        diveGasIndex_ = gasIndex_;
        return;
    }
    // Until now he may have been at the depth of the first readings all the time, on the gas of then.
    if (const PN<GasBlend> firstGas = gasAt(diveGasIndex_); firstGas && !setup_.isClosedCircuit)
        dive_->setCurrentGas(firstGas.nonNull());
    dive_->stayAt(lastDepth, downSince_);
    applySetup();
}

void DiveComputerCore::followDive(double time) {
    constexpr double surfaced = 0.9, shortestEnd = 60;     // m, s
    constexpr double shortestStep = 1, stopsInterval = 10; // s
    if (depth_ >= surfaced) {
        diveEventSince_ = sensorFailedSince_ = 0;
    } else if (diveEventSince_ == 0) {
        diveEventSince_ = time;
        if (ReadingClock::isRiseInDoubt({dive_->getLastSampleTime(), dive_->getDepth()}, {time, depth_}))
            sensorFailedSince_ = time;
    }

    if (sensorFailedSince_ > 0)
        updateAlarms(time); // the tissues wait until he is back at depth, or the dive is over
    else if (notes_.lastModelUpdate == 0 || time - notes_.lastModelUpdate >= shortestStep)
        updateDive(time, notes_.lastStops == 0 || time - notes_.lastStops >= stopsInterval
                             ? CurrentDive::Stops::Compute
                             : CurrentDive::Stops::Keep);

    if (diveEventSince_ > 0 && time - diveEventSince_ >= shortestEnd)
        finishDive(diveEventSince_);
}
