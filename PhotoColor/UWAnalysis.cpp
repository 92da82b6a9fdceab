/*
 * Reads, writes, samples and averages the measurements that a colour correction works from,
 * together with their settings. Two tables tie keys to members, and the readers and writers loop
 * over them, so both directions stay in step. Readers start from defaults and replace what they
 * find. An analysis also holds a small grid of backscatter colours, which is sampled smoothly
 * between its cells and resampled when analyses with different grids are averaged.
 */
#include "PhotoColor/UWAnalysis.h"

#include "Core/Utility/BaseArray.h"
#include "Core/Utility/DebugManager.h"
#include "Core/Utility/JSONParser.h"

#include <algorithm>

namespace {
// Ties a setting to its two names: storedKey inside a written analysis, hostKey in what a host
// sends.
struct Field {
    KeyRef storedKey;
    KeyRef hostKey;
    double UWCorrectionSettings::*value;
};
// An entry here is enough for a setting to be read, written and known to logUnknownSettings(). A
// changed storedKey would no longer find the values of analyses written before.
constexpr Field fields[] = {
    {"strength", "strength", &UWCorrectionSettings::strength},
    {"backscatterRemoval", "haze", &UWCorrectionSettings::backscatterRemoval},
    {"localBackscatter", "local_haze", &UWCorrectionSettings::localBackscatter},
    {"channelCompensation", "red", &UWCorrectionSettings::channelCompensation},
    {"whiteBalance", "white_balance", &UWCorrectionSettings::whiteBalance},
    {"maxChannelGain", "max_gain", &UWCorrectionSettings::maxChannelGain},
    {"autoExposure", "exposure", &UWCorrectionSettings::autoExposure},
    {"contrast", "contrast", &UWCorrectionSettings::contrast},
    {"saturation", "saturation", &UWCorrectionSettings::saturation},
    {"cameraDepth", "camera_depth", &UWCorrectionSettings::cameraDepth},
};

// A misspelt one would leave the default unnoticed.
void logUnknownSettings(const PN<BaseDictionary>& settings) {
    for (const auto& [key, value] : BaseDictionary::entries(settings, KeyOrder::Sorted))
        if (std::ranges::none_of(fields,
                                 [&](const Field& field) { return field.hostKey.object()->isEqual(*key); }))
            DebugManager::log(LogLevel::Warning, "Colour correction: %@ is no setting", key);
}
} // namespace

UWCorrectionSettings UWCorrectionSettings::readHostSettings(const PN<BaseObject>& settings) {
    UWCorrectionSettings result;
    const PN<BaseDictionary> dictionary = asBaseDictionary(settings);
    logUnknownSettings(dictionary);
    // The present value is the fallback, so a setting that the host leaves out keeps its default.
    for (const Field& field : fields)
        result.*field.value = BaseDictionary::doubleForKey(dictionary, field.hostKey, result.*field.value);
    return result;
}

UWCorrectionSettings UWCorrectionSettings::readCorrectionParameters(const PN<BaseString>& json) {
    UWCorrectionSettings result;
    const PN<BaseDictionary> dictionary = json ? asBaseDictionary(JSONParser::parseString(json)) : nullptr;
    // Null or empty text means that there are no settings and is no reason for a warning.
    if (!dictionary && json && json->length() > 0)
        DebugManager::log(LogLevel::Warning, "The film's settings are no JSON object: the defaults count");
    logUnknownSettings(dictionary);
    for (const Field& field : fields) {
        const PN<BaseNumber> number = asBaseNumber(BaseDictionary::objectForKey(dictionary, field.hostKey));
        // Stricter than readHostSettings(): only real numbers count, and the camera's depth is
        // passed over, so it keeps its default here even when the text has one.
        if (number && field.value != &UWCorrectionSettings::cameraDepth)
            result.*field.value = number->doubleValue();
    }
    return result;
}

// Overwrites only what the dictionary has. The caller must fill the settings with defaults
// beforehand.
void UWCorrectionSettings::readFromDictionary(const PN<BaseDictionary>& dictionary,
                                              UWCorrectionSettings& settings) {
    for (const Field& field : fields)
        settings.*field.value =
            BaseDictionary::doubleForKey(dictionary, field.storedKey, settings.*field.value);
}

NN<BaseDictionary> UWCorrectionSettings::toDictionary() const {
    const auto dictionary = makeObject<BaseDictionary>();
    // An unknown depth is NAN, for which JSON has no number. It is left out, and a reader then
    // keeps its own default.
    for (const Field& field : fields)
        if (!(field.value == &UWCorrectionSettings::cameraDepth && std::isnan(cameraDepth)))
            dictionary->setObjectForKey(this->*field.value, field.storedKey);
    return dictionary;
}

namespace {
template <size_t size>
NN<BaseArray> arrayOf(const std::array<float, size>& values) {
    const auto array = makeObject<BaseArray>();
    for (const float value : values)
        array->addObject(value);
    return array;
}

// Takes only an array of the same length; what is no number in it keeps its value.
template <size_t size>
void readValues(const PN<BaseDictionary>& dictionary, KeyRef key, std::array<float, size>& values) {
    const PN<BaseArray> array = BaseDictionary::arrayForKey(dictionary, key);
    if (BaseArray::count(array) == size)
        for (uint32_t i = 0; i < size; ++i)
            values[i] = static_cast<float>(BaseObject::numberValue(
                BaseArray::objectAtIndex(array, i), values[i], BaseObject::NumberTexts::Accept));
}

// Ties a single number of the analysis to its key. The arrays and the grid are handled separately.
struct Number {
    KeyRef key;
    float UWAnalysis::*value;
};
constexpr Number numbers[] = {
    {"waterRedGain", &UWAnalysis::waterRedGain},
    {"redCompensation", &UWAnalysis::redCompensation},
    {"blueCompensation", &UWAnalysis::blueCompensation},
    {"exposure", &UWAnalysis::exposure},
    {"black", &UWAnalysis::black},
    {"gamma", &UWAnalysis::gamma},
};
} // namespace

// False for no dictionary, a grid size out of range or a backscatter that doesn't fit the grid.
// The analysis may be partly overwritten by then, so callers must not use it.
bool UWAnalysis::readFromDictionary(const PN<BaseDictionary>& dictionary, UWAnalysis& analysis) {
    if (!dictionary)
        return false;
    analysis = makeDefault();
    UWCorrectionSettings::readFromDictionary(BaseDictionary::dictionaryForKey(dictionary, "settings"),
                                             analysis.settings);

    const double width = BaseDictionary::doubleForKey(dictionary, "gridWidth", 1);
    const double height = BaseDictionary::doubleForKey(dictionary, "gridHeight", 1);
    // Checked as a double, before the cast, and false for NAN. The upper bound allows for the
    // fraction that the cast drops: anything below maxGridSize + 1 becomes at most maxGridSize.
    // The loops over the backscatter rely on this to stay inside its array.
    const auto isGridSize = [](double size) { return size >= 1 && size < maxGridSize + 1; };
    if (!isGridSize(width) || !isGridSize(height))
        return false;
    analysis.gridWidth = static_cast<uint32_t>(width);
    analysis.gridHeight = static_cast<uint32_t>(height);

    // Without this key the default cells stay. If it is there, it must be an array with three
    // numbers for each cell: a grid of 4 by 3 needs exactly 36.
    if (BaseDictionary::objectForKey(dictionary, "backscatter")) {
        const PN<BaseArray> cells = BaseDictionary::arrayForKey(dictionary, "backscatter");
        if (BaseArray::count(cells) != analysis.gridWidth * analysis.gridHeight * 3)
            return false;
        // Row after row, cell after cell, with the three channels of a cell together.
        // toDictionary() writes the same order, and the two must change together.
        uint32_t index = 0;
        for (uint32_t y = 0; y < analysis.gridHeight; ++y)
            for (uint32_t x = 0; x < analysis.gridWidth; ++x)
                for (float& value : analysis.backscatter[y][x])
                    value = static_cast<float>(BaseObject::numberValue(
                        BaseArray::objectAtIndex(cells, index++), 0, BaseObject::NumberTexts::Accept));
    }

    readValues(dictionary, "meanPerceptual", analysis.meanPerceptual);
    readValues(dictionary, "gains", analysis.gains);
    readValues(dictionary, "waterChromaticity", analysis.waterChromaticity);
    for (const auto& [key, value] : numbers)
        analysis.*value = static_cast<float>(
            BaseDictionary::numberForKey(dictionary, key, analysis.*value, BaseObject::NumberTexts::Accept));
    return true;
}

NN<BaseDictionary> UWAnalysis::toDictionary() const {
    const auto cells = makeObject<BaseArray>();
    // Only the cells within the grid's size are written, which is the count that
    // readFromDictionary() expects.
    for (uint32_t y = 0; y < gridHeight; ++y)
        for (uint32_t x = 0; x < gridWidth; ++x)
            for (const float value : backscatter[y][x])
                cells->addObject(value);
    const NN<BaseDictionary> dictionary = BaseDictionary::dictionaryWithKeysAndValues({
        {"settings", settings.toDictionary()},
        {"gridWidth", gridWidth},
        {"gridHeight", gridHeight},
        {"backscatter", cells},
        {"meanPerceptual", arrayOf(meanPerceptual)},
        {"gains", arrayOf(gains)},
        {"waterChromaticity", arrayOf(waterChromaticity)},
    });
    for (const auto& [key, value] : numbers)
        dictionary->setObjectForKey(this->*value, key);
    return dictionary;
}

// Mixes the four cells around a place, which is given as fractions of the width and height from 0
// to 1.
UWColor UWAnalysis::sampleBackscatter(float u, float v) const {
    // The cells on both sides of a place, and how far it lies towards the second.
    struct Position {
        Position(float fraction, uint32_t size) {
            const auto last = static_cast<float>(size - 1);
            // A cell's value belongs to its centre, hence the half. With 4 cells, the fraction 0.5
            // gives 4 * 0.5 - 0.5 = 1.5: cells 1 and 2, with weight 0.5. Beyond the outermost
            // centres the edge cell holds alone, as 0 gives -0.5, which becomes 0.
            const float position = static_cast<float>(size) * fraction - 0.5F;
            const float clamped = position > 0 ? std::min(position, last) : 0; // also for NaN
            first = static_cast<uint32_t>(clamped);
            // At the last cell there is no next one, so both are the same and the weight is 0.
            second = std::min(first + 1, size - 1);
            weight = clamped - static_cast<float>(first);
        }
        uint32_t first;
        uint32_t second;
        float weight;
    };
    const Position x(u, gridWidth), y(v, gridHeight);
    const auto mix = [](float a, float b, float f) { return a + (b - a) * f; };
    UWColor color;
    // First along x in the upper and the lower row of cells, then between the two results along y.
    for (size_t i = 0; i < 3; ++i)
        color[i] = mix(mix(backscatter[y.first][x.first][i], backscatter[y.first][x.second][i], x.weight),
                       mix(backscatter[y.second][x.first][i], backscatter[y.second][x.second][i], x.weight),
                       y.weight);
    return color;
}

// The averages of analyses

UWAnalysis UWAnalysis::weightedAverage(std::span<const Weighted> analyses) {
    if (analyses.empty())
        return makeDefault();
    double total = 0;
    for (const Weighted& item : analyses)
        total += item.weight;
    // Of equal weights the first one wins.
    const UWAnalysis& heaviest = *std::ranges::max_element(analyses, {}, &Weighted::weight)->analysis;
    // Weights that are all 0 would make the divisions below NAN.
    if (total == 0)
        return heaviest;

    // What can't be averaged, such as the settings and the size of the grid, comes from the
    // heaviest analysis, and so does the water's chromaticity. The rest is overwritten below.
    UWAnalysis average = heaviest;
    // Divides each weight by the total, so weights needn't add up to 1: 3 and 1 count as 0.75 and
    // 0.25. The sum is kept in double and rounded to float once at the end.
    const auto mean = [&](auto valueOf) {
        double sum = 0;
        for (const Weighted& item : analyses)
            sum += item.weight / total * double{valueOf(*item.analysis)};
        return static_cast<float>(sum);
    };
    for (uint32_t y = 0; y < average.gridHeight; ++y)
        for (uint32_t x = 0; x < average.gridWidth; ++x) {
            std::array<double, 3> sum{};
            for (const auto& [analysis, weight] : analyses) {
                // Cells of another grid don't cover the same places, so that analysis is sampled
                // at the centre of the average's cell. Cell 1 of 4 has its centre at 0.375; in a
                // grid of 2 that is position 0.25, a quarter of the way from cell 0 to cell 1.
                const bool hasSameGrid =
                    analysis->gridWidth == average.gridWidth && analysis->gridHeight == average.gridHeight;
                const auto center = [](uint32_t cell, uint32_t count) {
                    return (static_cast<float>(cell) + 0.5F) / static_cast<float>(count);
                };
                const UWColor color = hasSameGrid
                                          ? analysis->backscatter[y][x]
                                          : analysis->sampleBackscatter(center(x, average.gridWidth),
                                                                        center(y, average.gridHeight));
                for (size_t channel = 0; channel < 3; ++channel)
                    sum[channel] += weight / total * double{color[channel]};
            }
            for (size_t channel = 0; channel < 3; ++channel)
                average.backscatter[y][x][channel] = static_cast<float>(sum[channel]);
        }
    for (size_t channel = 0; channel < 3; ++channel) {
        average.meanPerceptual[channel] =
            mean([&](const UWAnalysis& a) { return a.meanPerceptual[channel]; });
        average.gains[channel] = mean([&](const UWAnalysis& a) { return a.gains[channel]; });
    }
    // waterRedGain is missing here on purpose: its 0 means "none" and would pull a plain mean
    // down.
    for (float UWAnalysis::*const field : {&UWAnalysis::redCompensation, &UWAnalysis::blueCompensation,
                                           &UWAnalysis::exposure, &UWAnalysis::black, &UWAnalysis::gamma})
        average.*field = mean([&](const UWAnalysis& a) { return a.*field; });

    // Where the water has no red gain of its own, that of all pixels holds for it.
    const float redGain = average.gains[0];
    const float waterRedGain =
        mean([](const UWAnalysis& a) { return a.waterRedGain > 0 ? a.waterRedGain : a.gains[0]; });
    // The margin absorbs rounding, so that analyses without a water gain average to one without
    // it.
    const bool isWaterLikeAll =
        !(heaviest.waterRedGain > 0) && double{waterRedGain} >= double{redGain} - 0.0001;
    // Never above the gain of all pixels. If the heaviest has gain 2 and no water gain at weight
    // 0.75, and the other has 2 and a water gain of 1.5 at 0.25, the mean is 1.875. That is
    // clearly below 2, so it is kept.
    average.waterRedGain = isWaterLikeAll ? 0 : std::min(waterRedGain, redGain);
    return average;
}

// Goes from a at f = 0 to b at f = 1. The numbers change gradually, but the settings and the
// grid's size jump: they are those of a up to f = 0.5, where the first of two equals wins, and
// those of b above it.
UWAnalysis UWAnalysis::blend(const UWAnalysis& a, const UWAnalysis& b, double f) {
    const Weighted both[] = {{&a, 1 - f}, {&b, f}};
    return weightedAverage(both);
}
