/*
 * Holds one dive with its compartments and readings, and turns it into a dictionary and back. The
 * constructor has to create the compartments first, because loadTissues refills these existing
 * objects in place and compares their number with the stored text. Saving and loading use the same
 * keys, with the compartments packed into one text. Loading replaces numbers that are not finite
 * with defaults, but gives up at the first compartment or sample that does not decode.
 */
#include "Model/LoggedDive.h"

#include "Core/Utility/Dimension.h"
#include "Model/LogNames.h"
#include "Model/SaturationComputer.h"

LoggedDive::LoggedDive() {
    constexpr double waterVaporSchneider = 4930; // Pa
    PN<BaseString> name;
    tissues_ = ZH16::getTissuesForModel(DecompressionModel::ZH16C, name, waterVaporSchneider);
    SaturationComputer::resetTissuesAtSurface(tissues_, standardAtmosphere);
}

// Each compartment adds one part in array order, and loadTissues later matches parts to
// compartments by that position alone.
NN<BaseString> LoggedDive::tissuesText() const {
    const auto texts = makeObject<BaseStringArray>();
    for (const auto& tissue : Tissues::items(tissues_))
        texts->addObject(tissue->toCompactString());
    return BaseString::stringByJoiningArray(texts, ";");
}

bool LoggedDive::loadTissues(const PN<BaseString>& text) {
    if (!text)
        return false;
    const NN<BaseStringArray> parts = text->componentsSeparatedByString(";");
    // Counted before anything is written, so a text with another number of compartments leaves the
    // current ones as they are.
    if (BaseArray::count(parts) != BaseArray::count(tissues_))
        return false;
    uint32_t index = 0;
    // A damaged part ends the loop at once. If the third one fails, the first two compartments
    // already have their new values and those after the third keep the old.
    for (const auto& tissue : Tissues::items(tissues_))
        if (!tissue->fromCompactString(BaseStringArray::objectAtIndex(parts, index++).nonNull()))
            return false;
    return true;
}

bool LoggedDive::loadFromDictionary(const NN<BaseDictionary>& dictionary) {
    // A stored NaN or infinity counts as missing, so it can't spread into later calculations.
    const auto number = [&](KeyRef key, double defaultValue, uint8_t dimension) {
        const double value = BaseDictionary::doubleForKey(dictionary, key, defaultValue, dimension);
        return std::isfinite(value) ? value : defaultValue;
    };
    start_ = number("start", 0, Dimension::time);
    maxDepth_ = number("max_depth", 0, Dimension::distance);
    duration_ = number("duration", 0, Dimension::time);
    mode_ = storedLogValue(BaseDictionary::objectForKey(dictionary, "mode"), DiveMode::OpenCircuit);
    water_.type = storedLogValue(BaseDictionary::objectForKey(dictionary, "water"), WaterType::Salt1030);
    altitude_ = number("altitude", 0, Dimension::distance);
    water_.surfacePressure = number("pressure", standardAtmosphere, Dimension::pressure);
    // Zero, a negative pressure and anything from two atmospheres up fall back to the standard
    // one.
    if (!(water_.surfacePressure > 0 && water_.surfacePressure < 2 * standardAtmosphere)) // damaged
        water_.surfacePressure = standardAtmosphere;
    gradientFactors_ = {number("gf_low", 0, Dimension::scalar), number("gf_hi", 0, Dimension::scalar)};
    cnsStart_ = number("CNS_start", 0, Dimension::scalar);
    cnsEnd_ = number("CNS_end", 0, Dimension::scalar);
    if (!loadTissues(BaseDictionary::stringForKey(dictionary, "tissues_at_end")))
        return false;
    for (const auto& item : BaseArray::items(BaseDictionary::arrayForKey(dictionary, "samples"))) {
        auto sample = makeObject<DiveSample>();
        if (!sample->decodeFromDictionary(asBaseDictionary(item)))
            return false;
        samples_->addObjectByMove(std::move(sample));
    }
    // A missing start reads as 0, so such a dive is refused only here, after all else was read.
    return start_ > 0;
}

NN<BaseDictionary> LoggedDive::saveToDictionary() const {
    const auto samples = makeObject<BaseArray>(BaseArray::count(samples_));
    for (const auto& sample : Samples::items(samples_)) {
        // Temporary objects of a sample are released with each pass, so a long dive doesn't pile
        // them up; the array keeps the dictionary it was given.
        BaseAutoreleasePool pool;
        samples->addObject(sample->saveToDictionary());
    }
    return BaseDictionary::dictionaryWithKeysAndValues({{"start", start_},
                                                        {"max_depth", maxDepth_},
                                                        {"duration", duration_},
                                                        {"mode", logNameOf(mode_)},
                                                        {"water", logNameOf(water_.type)},
                                                        {"altitude", altitude_},
                                                        {"pressure", water_.surfacePressure},
                                                        {"gf_low", gradientFactors_.low},
                                                        {"gf_hi", gradientFactors_.high},
                                                        {"CNS_start", cnsStart_},
                                                        {"CNS_end", cnsEnd_},
                                                        {"tissues_at_end", tissuesText()},
                                                        {"samples", samples}});
}
