#pragma once

#include "Core/Utility/BaseArray.h"
#include "DiveComputers/DiveAlarm.h"

// What the live dive computer notes about one dive, beside the model: for its record, its screen and its
// alarms. Times in s since 1970 (UTC), 0 for never; depths in m, partial pressures in bar, temperatures in K
// with NaN for unknown.
struct DiveNotes {
    explicit DiveNotes(double setPoint = 0); // that the dive begins with

    // The diver was at this depth for so many seconds.
    void addReading(double depth, double duration, double temperature);
    void addSetPoint(double bar);

    double lastModelUpdate = 0;
    double lastStops = 0; // when the stops were computed; 0: at the next reading
    double lastLog = 0;
    double depthTimeSum = 0; // m·s
    double lowestTemperature = NAN;
    double bottomTemperature = NAN;
    double bottomTemperatureDepth = 0;
    double setPointFirst = 0; // the next dive begins on this one or on the last, whichever is lower
    double setPointMin = 0;
    double setPointMax = 0;
    bool isBailoutUsed = false;
    bool hadStop = false;
    Owned<BaseArray> samples = makeObject<BaseArray>(); // LogSample, as dictionaries
    DiveAlarms alarms;
};
