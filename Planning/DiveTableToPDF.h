#pragma once

#include "Planning/DiveplanToPDF.h"

// Prints a computed dive table: a row for each depth, a column for each bottom time, and in the cells the
// decompression times on the colour of how serious each dive is. The earlier dives of the day stand above it.
class DiveTableToPDF final : public DiveplanToPDF {
public:
    DiveTableToPDF(const NN<ComputationParameters>& parameters, const NN<DiveParameters>& dive,
                   const NN<BaseDictionary>& results, const PN<BaseString>& languageCode)
        : DiveplanToPDF(parameters, dive, results, languageCode), results_(results) {}

    // DiveplanToPDF
    NN<BaseDictionary> buildContent() const override;
    NN<BaseString> documentTitle() const override;

private:
    NN<BaseArray> titleRows() const;
    NN<BaseArray> previousDiveRows() const;
    NN<BaseArray> headerRows() const;
    NN<BaseArray> valueRows() const;
    NN<BaseArray> remarkRows() const;

    const Owned<BaseDictionary> results_;
};
