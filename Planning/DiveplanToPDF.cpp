/*
 * Builds the content of a dive schedule document and renders it to a PDF file. The constructor
 * takes the plans and earlier dives out of the results, loadTemplate stores the layout, and
 * renderPDF joins that layout with what buildContent returns, so a template must be loaded before
 * rendering. Blocks for the earlier dives come first, then those for the plans, spread over two
 * columns. Subclasses can replace the content and the title while the rendering stays the same.
 */
#include "Planning/DiveplanToPDF.h"

#include "Core/IO/BaseFile.h"
#include "Core/IO/FileNames.h"
#include "Core/Utility/JSONParser.h"
#include "Documents/BaseDocumentRendererPDF.h"
#include "Model/CompositeUnit.h"
#include "Planning/PDFLabels.h"

DiveplanToPDF::DiveplanToPDF(const NN<ComputationParameters>& parameters, const NN<DiveParameters>& dive,
                             const NN<BaseDictionary>& results, const PN<BaseString>& languageCode)
    : labels_(makeObject<BaseLocalizationManager>(""_S)), parameters_(parameters), dive_(dive),
      legends_(BaseDictionary::stringForKey(results, "legends")),
      plans_(BaseDictionary::arrayForKey(results, "dive_plans")),
      previousDives_(BaseDictionary::arrayForKey(results, "previous_dives_computed")) {
    // The labels follow the language code given for this document and are held in a manager of its
    // own.
    labels_->setStrings(pdfLabels(languageCode));
}

// The content

uint32_t DiveplanToPDF::previousDiveCount() const {
    // The smaller count keeps an index below it valid in both the parameters' dives and the
    // computed ones.
    return std::min(BaseArray::count(parameters_->getDives()), BaseArray::count(previousDives_));
}

NN<BaseString> DiveplanToPDF::diveHeader(uint32_t index) const {
    const NN<BaseString> name = BaseString::stringWithFormat("%S %u", label("DIVE"_S), index + 1);
    // The first dive of the day has no surface interval to show.
    if (index == 0)
        return name;
    const PN<DiveParameters> previousDive =
        index < previousDiveCount()
            ? ComputationParameters::Dives::objectAtIndex(parameters_->getDives(), index)
            : nullptr;
    // An index past the earlier dives means the planned dive.
    const double interval = (previousDive ? *previousDive : *dive_).getSurfaceIntervalDuration();
    // Rounding to whole minutes comes before the split, so that a full hour carries over: 3599 s
    // become 60 minutes and print as 1:00, not 0:60.
    const int64_t minutes = std::llround(interval / 60);
    return BaseString::stringWithFormat("%S · %S%d:%02d%S", name, label("SI_BEFORE"_S), minutes / 60,
                                        minutes % 60, label("SI_AFTER"_S));
}

namespace {
// The columns start each of their blocks on a new page, so that facing blocks stay side by side.
void addPageBreaks(const NN<BaseArray>& blocks) {
    const auto cell = BaseDictionary::dictionaryWithKeysAndValues({{"style", "page_break"}});
    // The last block gets no break, which would leave an empty page. Adding 1 to i, rather than
    // taking 1 from the unsigned count, also keeps an empty column from wrapping around.
    for (uint32_t i = 0; i + 1 < BaseArray::count(blocks); ++i)
        asBaseDictionary(BaseArray::objectAtIndex(blocks, i))
            ->setObjectForKey(BaseArray::arrayWithObjects({BaseArray::arrayWithObjects({cell})}),
                              "page_break");
}
} // namespace

NN<BaseDictionary> DiveplanToPDF::buildContent() const {
    const auto left = makeObject<BaseArray>();
    const auto right = makeObject<BaseArray>();
    // Fills the columns in turn, left first: blocks 1 and 3 go left, 2 and 4 right.
    const auto add = [&](const NN<BaseDictionary>& block) {
        (BaseArray::count(left) > BaseArray::count(right) ? right : left)->addObject(block);
    };
    const uint32_t previousCount = previousDiveCount();
    for (uint32_t i = 0; i < previousCount; ++i)
        add(buildDiveBlock(BaseArray::objectAtIndex(previousDives_, i),
                           [&](const NN<BaseString>&) { return diveHeader(i); }));
    for (const auto& plan : BaseArray::items(plans_))
        add(buildDiveBlock(plan, [&](const NN<BaseString>& variant) {
            // The dive's number is shown only when there are earlier dives to tell it from.
            return previousCount > 0
                       ? BaseString::stringWithFormat("%S · %S", diveHeader(previousCount), variant)
                       : variant;
        }));
    addPageBreaks(left);
    addPageBreaks(right);
    return BaseDictionary::dictionaryWithKeysAndValues({
        {"schedules-left", BaseDictionary::dictionaryWithKeysAndValues({{"sections", left}})},
        {"schedules-right", BaseDictionary::dictionaryWithKeysAndValues({{"sections", right}})},
        {"legends", legends_},
        {"CenterTitle", label("DIVE_SCHEDULES"_S)},
    });
}

NN<BaseString> DiveplanToPDF::documentTitle() const {
    const NN<BaseString> title = label("DIVE_SCHEDULES"_S);
    const PN<DiveInstruction> deepest = dive_->getDeepestInstruction();
    // A dive without instructions has no deepest one, so the title does without time and depth.
    if (!deepest)
        return title;
    return BaseString::stringWithFormat(
        "%S - %.0f min - %S", title, std::round(deepest->getDuration() / 60),
        CompositeUnit::depth(deepest->getDepth())->formatWithUnit(currentUnitsMode()));
}

// The file

bool DiveplanToPDF::loadTemplate(const PN<BaseString>& path) {
    constexpr uint64_t readBufferSize = 65536;
    const PN<BaseDictionary> layout = asBaseDictionary(JSONParser::parseFile(path, readBufferSize));
    // On failure neither the template nor the resource directory has changed, so an earlier layout
    // stays in use.
    if (!layout)
        return false;
    template_ = layout;
    // The layout's own folder becomes the place where its resources are looked up.
    BaseDocumentItem::setResourceDirectory(path->stringByDeletingLastPathComponent());
    return true;
}

NN<BaseDictionary> DiveplanToPDF::renderPDF() const {
    // Must live until the end of the method, because documentTitle formats the depth in the
    // current units mode.
    const UnitsModeScope unitsMode(parameters_->getUnitsMode());
    const auto renderer = makeObject<BaseDocumentRendererPDF>();
    renderer->decodeFromDictionary(template_);
    renderer->setContent(buildContent());

    // Without a chosen destination the file goes into a new private temporary folder. If that
    // can't be created, nothing is rendered and the path stays null.
    const Owned<BaseString> folder =
        destination_ ? destination_ : Owned<BaseString>(BaseFile::createPrivateTemporaryFolder());
    const PN<BaseString> path =
        folder
            ? writeFileWithFreeName(folder, documentTitle(), "pdf"_S, " ",
                                    [&](const NN<BaseString>& free) { return renderer->renderToFile(free); })
            : nullptr;
    return BaseDictionary::dictionaryWithKeysAndValues({{"dive_schedules_pdf", path}});
}
