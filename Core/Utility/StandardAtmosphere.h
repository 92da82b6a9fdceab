#pragma once

// Temperatures in the standard atmosphere: 15 °C at sea level, falling by 6.5 K each 1000 m. In K and m.
constexpr double standardSeaLevelTemperature = 288.15;
constexpr double standardLapseRate = 0.0065;

constexpr double isaTemperatureFromDeviation(double deviation, double altitude) {
    return deviation + standardSeaLevelTemperature - standardLapseRate * altitude;
}
constexpr double isaDeviationFromTemperature(double temperature, double altitude) {
    return temperature - standardSeaLevelTemperature + standardLapseRate * altitude;
}
