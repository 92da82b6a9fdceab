/*
 * Lays a computed dive table out as rows of cells for the PDF template. buildContent gathers the
 * sections, each built by its own method from the results dictionary: the heading and the earlier
 * dives, the column titles, one row per depth, and the remarks. The base class supplies the
 * labels, the dive headers and the rendering, which reaches this code through the overridden
 * buildContent and documentTitle. The dives arrive as one flat list, which valueRows cuts into
 * rows by the number of column titles.
 */
#include "Planning/DiveTableToPDF.h"

#include "Model/DiveVerdict.h"

namespace {
NN<BaseArray> row(std::initializer_list<ValueRef> cells) {
    return BaseArray::arrayWithObjects(cells);
}

NN<BaseString> localized(const NN<BaseString>& key) {
    return BaseLocalizationManager::localize(key);
}

// The layout's style for a verdict.
const char* styleFor(DiveVerdict verdict) {
    // Indexed by the verdict's numeric value, so the order and number of entries must match the
    // DiveVerdict enum.
    constexpr const char* styles[] = {"TableNoDeco", "TableDeco", "TableCaution", "TableWarning"};
    return styles[static_cast<size_t>(verdict)];
}

bool advisesSafetyStop(const PN<BaseObject>& summary) {
    return BaseDictionary::boolForKey(asBaseDictionary(summary), "advise_safety_stop");
}

// A missing summary still makes a cell, with "-" for its value and, for want of a colour, the
// style of the most serious verdict.
NN<BaseDictionary> diveCell(const PN<BaseDictionary>& summary) {
    const PN<BaseString> value = BaseDictionary::stringForKeyWithDefault(summary, "deco_value", "-"_S);
    return BaseDictionary::dictionaryWithKeysAndValues({
        {"value", BaseString::stringWithFormat("%S%s", value, advisesSafetyStop(summary) ? " *" : "")},
        {"style", styleFor(verdictWithColor(BaseDictionary::stringForKey(summary, "color")))},
    });
}
} // namespace

NN<BaseDictionary> DiveTableToPDF::buildContent() const {
    const auto table = BaseDictionary::dictionaryWithKeysAndValues({
        {"title", titleRows()},
        {"previous", previousDiveRows()},
        {"header", headerRows()},
        {"values", valueRows()},
        {"remarks", remarkRows()},
    });
    return BaseDictionary::dictionaryWithKeysAndValues({
        {"divetable", BaseDictionary::dictionaryWithKeysAndValues({{"sections", row({table})}})},
        {"legends", BaseDictionary::stringForKeyWithDefault(results_, "legends", ""_S)},
        {"CenterTitle", documentTitle()},
    });
}

NN<BaseString> DiveTableToPDF::documentTitle() const {
    return localized("DIVETABLE"_S);
}

NN<BaseArray> DiveTableToPDF::titleRows() const {
    if (BaseArray::count(BaseDictionary::arrayForKey(results_, "previous_dives")) == 0)
        return makeObject<BaseArray>();
    // The count of earlier dives is also the index of the planned dive: with one before it, the
    // header reads as dive 2 with its surface interval.
    return row({row({diveHeader(previousDiveCount())})});
}

NN<BaseArray> DiveTableToPDF::previousDiveRows() const {
    auto rows = makeObject<BaseArray>();
    uint32_t index = 0;
    for (const auto& summary : BaseArray::items(BaseDictionary::arrayForKey(results_, "previous_dives"))) {
        // Surface intervals are known only for dives that diveHeader can look up. Those past
        // previousDiveCount get a plain number, since diveHeader would give them the interval of
        // the planned dive.
        const NN<BaseString> header = index < previousDiveCount()
                                          ? diveHeader(index)
                                          : BaseString::stringWithFormat("%S %u", label("DIVE"_S), index + 1);
        rows->addObject(row({BaseString::stringWithFormat(
            "%S%S%S", header, label(": "_S),
            BaseDictionary::stringForKeyWithDefault(asBaseDictionary(summary), "title", ""_S))}));
        ++index;
    }
    return rows;
}

NN<BaseArray> DiveTableToPDF::headerRows() const {
    const NN<BaseArray> header = row({label("Depth"_S)});
    header->addObjectsFromArray(BaseDictionary::arrayForKey(results_, "columns_titles"));
    return row({header});
}

NN<BaseArray> DiveTableToPDF::valueRows() const {
    auto rows = makeObject<BaseArray>();
    const PN<BaseArray> dives = BaseDictionary::arrayForKey(results_, "dives");
    const uint32_t columnCount = BaseArray::count(BaseDictionary::arrayForKey(results_, "columns_titles"));
    // With no dives or no columns the section stays empty, instead of showing depths with nothing
    // beside them.
    if (!dives || columnCount == 0)
        return rows;
    // Runs on through the flat list across all rows: with 2 columns, the first depth takes dives 0
    // and 1, the second 2 and 3.
    uint32_t index = 0;
    for (const auto& depth : BaseArray::items(BaseDictionary::arrayForKey(results_, "rows_titles"))) {
        const BaseAutoreleasePool pool;
        const NN<BaseArray> cells =
            row({BaseDictionary::dictionaryWithKeysAndValues({{"value", depth}, {"style", "TableDepth"}})});
        // The end is fixed before the loop, so each row takes exactly columnCount places. When the
        // list runs short, the remaining cells are filled as missing dives and the columns stay
        // aligned.
        for (const uint32_t end = index + columnCount; index < end; ++index)
            cells->addObject(diveCell(asBaseDictionary(BaseArray::objectAtIndex(dives, index))));
        rows->addObject(cells);
    }
    return rows;
}

NN<BaseArray> DiveTableToPDF::remarkRows() const {
    const NN<BaseArray> rows =
        row({row({localized("TABLE_PDF_VALUES"_S)}), row({localized("TABLE_PDF_COLORS"_S)})});
    // The asterisk is explained only if some cell carries it, and the break keeps the explanation
    // to a single row.
    for (const auto& summary : BaseArray::items(BaseDictionary::arrayForKey(results_, "dives")))
        if (advisesSafetyStop(summary)) {
            rows->addObject(
                row({BaseString::stringWithFormat("* %S", localized("TABLE_PDF_SAFETY_STOP"_S))}));
            break;
        }
    return rows;
}
