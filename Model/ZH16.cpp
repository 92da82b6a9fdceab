/*
 * Builds the tissues of a decompression model and gives the model's name along with them. The
 * ZH-L16 models share one table, from which tissuesOfSet() picks the column of their set and
 * converts the times. The Thalmann models take their tissues from ThalmannTissue instead, and the
 * water vapour pressure has no part in that.
 */
#include "Model/TissueGroup.h"

#include "Core/Utility/BaseException.h"
#include "Model/ThalmannTissue.h"

namespace {
// A compartment of the published ZH-L16 tables, in minutes and bar. The three sets differ in the a of
// nitrogen alone.
struct Row {
    double nitrogenHalfTime;
    // A 0 means that the set lacks this compartment.
    double nitrogenA[3]; // sets A, B and C
    double nitrogenB;
    double heliumHalfTime;
    double heliumA;
    double heliumB;
};
// From the fastest compartment to the slowest. The identifiers follow this order, so a row put in
// between shifts those behind it.
constexpr Row rows[] = {
    {4, {1.2599, 0, 0}, 0.5050, 1.51, 1.7424, 0.4245}, // only in set A
    {5, {1.1696, 1.1696, 1.1696}, 0.5578, 1.88, 1.6189, 0.4770},
    {8, {1.0000, 1.0000, 1.0000}, 0.6514, 3.02, 1.3830, 0.5747},
    {12.5, {0.8618, 0.8618, 0.8618}, 0.7222, 4.72, 1.1919, 0.6527},
    {18.5, {0.7562, 0.7562, 0.7562}, 0.7825, 6.99, 1.0458, 0.7223},
    {27, {0.6667, 0.6667, 0.6200}, 0.8126, 10.21, 0.9220, 0.7582},
    {38.3, {0.5933, 0.5600, 0.5043}, 0.8434, 14.48, 0.8205, 0.7957},
    {54.3, {0.5282, 0.4947, 0.4410}, 0.8693, 20.53, 0.7305, 0.8279},
    {77, {0.4710, 0.4500, 0.4000}, 0.8910, 29.11, 0.6502, 0.8553},
    {109, {0.4187, 0.4187, 0.3750}, 0.9092, 41.20, 0.5950, 0.8757},
    {146, {0.3798, 0.3798, 0.3500}, 0.9222, 55.19, 0.5545, 0.8903},
    {187, {0.3497, 0.3497, 0.3295}, 0.9319, 70.69, 0.5333, 0.8997},
    {239, {0.3223, 0.3223, 0.3065}, 0.9403, 90.34, 0.5189, 0.9073},
    {305, {0.2971, 0.2850, 0.2835}, 0.9477, 115.29, 0.5181, 0.9122},
    {390, {0.2737, 0.2737, 0.2610}, 0.9544, 147.42, 0.5176, 0.9171},
    {498, {0.2523, 0.2523, 0.2480}, 0.9602, 188.24, 0.5172, 0.9217},
    {635, {0.2327, 0.2327, 0.2327}, 0.9653, 240.03, 0.5119, 0.9267},
};

// The set is the index into nitrogenA: 0 for A, 1 for B, 2 for C. Set A gets all 17 rows, the
// others 16, as the first row has no a for them. Identifiers count only the rows taken: the
// compartment of 5 minutes is 1 in set A but 0 in B and C.
NN<Tissues> tissuesOfSet(size_t set, double waterVaporPressure) {
    const NN<Tissues> tissues = makeObject<Tissues>();
    uint8_t identifier = 0;
    // The table has half-times in minutes and the tissues take seconds, so 12.5 becomes 750.
    for (const Row& row : rows)
        if (row.nitrogenA[set] > 0)
            tissues->addObject(makeObject<TissueGroup>(
                identifier++,
                TissueGroup::Coefficients{row.nitrogenHalfTime * 60, row.nitrogenA[set], row.nitrogenB},
                TissueGroup::Coefficients{row.heliumHalfTime * 60, row.heliumA, row.heliumB},
                waterVaporPressure));
    return tissues;
}
} // namespace

NN<Tissues> ZH16::getTissuesForModel(DecompressionModel model, PN<BaseString>& name,
                                     double waterVaporPressure) {
    switch (model) {
    case DecompressionModel::ZH16C:
        name = "ZHL16-C"_S;
        return tissuesOfSet(2, waterVaporPressure);
    case DecompressionModel::ZH16B:
        name = "ZHL16-B"_S;
        return tissuesOfSet(1, waterVaporPressure);
    case DecompressionModel::ZH16A:
        name = "ZHL16-A"_S;
        return tissuesOfSet(0, waterVaporPressure);
    case DecompressionModel::ThalmannVVal79:
        name = "Thalmann VVal-79"_S;
        return ThalmannTissue::vval79Tissues();
    case DecompressionModel::ThalmannXValHe9_023:
        name = "Thalmann XVal-He-9_023"_S;
        return ThalmannTissue::xvalHe9Tissues(0);
    case DecompressionModel::ThalmannXValHe9_040:
        name = "Thalmann XVal-He-9_040"_S;
        return ThalmannTissue::xvalHe9Tissues(1);
    case DecompressionModel::ThalmannXValHe9_050:
        name = "Thalmann XVal-He-9_050"_S;
        return ThalmannTissue::xvalHe9Tissues(2);
    }
    // Reached only by a value that is none of the cases. The caller's name is cleared first, so
    // that no earlier one stays in it beside the exception.
    name = nullptr;
    throw BaseException("Decompression model doesn't exist"_S);
}
