/*
 * Answers two verbs from the same DiveBriefingToPDF: "render_pdf" writes a file and gives its
 * path, "presentation" gives the content as data for the host to show. Both read the stored
 * records first and reject the request, naming the parameter at fault where there is one, before a
 * document is made. The helpers turn the nested tables meant for paper into plain lists.
 */
#include "Briefings/DiveBriefingToPDF.h"
#include "Briefings/DiveBriefingsTarget.h"
#include "Briefings/DiveCentre.h"
#include "Core/IO/BaseFile.h"
#include "Model/UnitsMode.h"

namespace {
// What unitsModeNamed doesn't take for Imperial is shown in metric units.
BriefingTexts::Units unitsOf(const ApiHandlerContext& context) {
    const PN<BaseString> units = BaseDictionary::stringForKey(context.parameters, "units");
    return BriefingTexts::Units(unitsModeNamed(units) == UnitsMode::Imperial);
}

// The text of a table's section with one cell; null when there is none.
PN<BaseObject> firstCell(const PN<BaseDictionary>& section, KeyRef key) {
    // Headings are kept as tables of one row with one cell: [["Hazards"]] gives "Hazards".
    const PN<BaseArray> rows = BaseDictionary::arrayForKey(section, key);
    return asBaseString(BaseArray::objectAtIndex(asBaseArray(BaseArray::objectAtIndex(rows, 0)), 0));
}

// Flattens the grid of the page: [[a, b], [c, filler]] becomes [a, b, c]. Each figure needs a
// title, if only an empty one, since it is read without a check for null.
NN<BaseArray> figuresOf(const NN<BaseDictionary>& content) {
    const PN<BaseDictionary> table = BaseDictionary::dictionaryForKey(content, "key-figures");
    const auto figures = makeObject<BaseArray>();
    for (const auto& row : BaseArray::items(
             BaseDictionary::arrayForKey(BaseDictionary::dictionaryForKey(table, "sections"), "figures")))
        for (const auto& figure : BaseArray::dictionaries(asBaseArray(row)))
            if (!BaseDictionary::stringForKey(figure, "title")->text().empty()) // else it only fills the row
                figures->addObject(figure);
    return figures;
}

NN<BaseDictionary> digestOf(const NN<BaseDictionary>& section) {
    const auto texts = makeObject<BaseArray>();
    // One text for each row: [["a"], ["b"]] becomes ["a", "b"]. The items below keep their rows
    // and columns.
    for (const auto& row : BaseArray::items(BaseDictionary::arrayForKey(section, "text")))
        texts->addObject(BaseArray::objectAtIndex(asBaseArray(row), 0));
    // The rows come straight from makeContent; only renderPDF breaks long ones, so here a long
    // text stays in one piece. Without items the host still gets an array.
    const PN<BaseArray> items = BaseDictionary::arrayForKey(section, "item");
    return BaseDictionary::dictionaryWithKeysAndValues({
        {"id", BaseDictionary::objectForKey(section, "section_id")},
        {"title", firstCell(section, "title")},
        {"items", items ? items.nonNull() : NN<BaseArray>(makeObject<BaseArray>())},
        {"texts", texts},
        {"group", firstCell(section, "group")},
    });
}

// The briefing as the host shows it, with the same words as on paper.
void present(ApiHandlerContext& context, const BriefingLibrary& library) {
    const PN<BaseString> id = BaseDictionary::stringForKey(context.parameters, "briefing_id");
    // Each step gives null if the one before did, so a single check of the folder covers an
    // unknown briefing, a missing site and a missing folder.
    const PN<DiveBriefing> briefing = library.readBriefing(id);
    const PN<SiteBriefing> site = briefing ? briefing->site() : nullptr;
    const PN<BaseString> folder = site ? library.briefingImagesDirectory(id) : nullptr;
    if (!folder)
        return context.rejectParameters({"briefing_id"});
    const NN<BaseDictionary> content = DiveBriefingToPDF(site.nonNull(), briefing, folder.nonNull(),
                                                         DiveBriefingToPDF::Layout::Page, unitsOf(context))
                                           .makeContent();
    const auto sections = makeObject<BaseArray>();
    for (const auto& section : BaseDictionary::dictionariesForKey(
             BaseDictionary::dictionaryForKey(content, "sections-table"), "sections"))
        sections->addObject(digestOf(section));
    context.answer->setObjectsForKeys({{"title", BaseDictionary::objectForKey(content, "b-title")},
                                       {"subtitle", BaseDictionary::objectForKey(content, "c-subtitle")},
                                       {"key_figures", figuresOf(content)},
                                       {"sections", sections}});
}

// The logo of the dive centre, if it is there.
PN<BaseString> logoPathOf(const BriefingLibrary& library) {
    // A centre without a logo has an empty list, and then there is no name and no path.
    const PN<BaseString> name = BaseStringArray::objectAtIndex(centreImageNames(library.readCentre()), 0);
    const PN<BaseString> folder = name ? library.centreImagesDirectory() : nullptr;
    const PN<BaseString> path =
        folder ? PN<BaseString>(folder->stringByAppendingPathComponent(name.nonNull())) : nullptr;
    // A logo that is named but not on the disk counts as none, and the document keeps the one of
    // its layout.
    return BaseFile::isFileAtPath(path) ? path : nullptr;
}

void renderPDF(ApiHandlerContext& context, const BriefingLibrary& library) {
    context.logOthersThan({"briefing_id", "site_id", "template", "layout", "units", "destination"},
                          context.parameters);
    const auto text = [&](KeyRef key) { return BaseDictionary::stringForKey(context.parameters, key); };
    const PN<BaseString> layout = text("layout"), templatePath = text("template"),
                         briefingId = text("briefing_id");
    const PN<DiveBriefing> briefing = library.readBriefing(briefingId);
    // A briefing_id that can't be read gives no site, even if there is a site_id as well.
    // Otherwise a request for a briefing would quietly print the site alone.
    const PN<SiteBriefing> site = briefing     ? briefing->site()
                                  : briefingId ? PN<SiteBriefing>()
                                               : library.readSite(text("site_id"));
    // Null if there is no site or no folder for it, so the check of the images below stands for
    // both.
    const PN<BaseString> images = !site      ? PN<BaseString>()
                                  : briefing ? library.briefingImagesDirectory(briefingId)
                                             : library.siteImagesDirectory(site->id());
    const PN<BaseString> given = text("destination");
    const PN<BaseString> destination = given ? given : BaseFile::createPrivateTemporaryFolder();
    if (!templatePath)
        return context.rejectParameters({"template"});
    if (!images)
        return context.rejectParameters({briefingId ? KeyRef("briefing_id") : KeyRef("site_id")});
    // Can only happen when no destination was given and no temporary folder could be made, so
    // there is no parameter to name.
    if (!destination)
        return context.rejectParameters();
    // Only "slate" chooses the slate; any other text, or none, means a page. This decides the
    // content and the template decides the drawing, so the caller has to send two that match.
    const DiveBriefingToPDF document(site.nonNull(), briefing, images.nonNull(),
                                     layout && layout->text() == "slate" ? DiveBriefingToPDF::Layout::Slate
                                                                         : DiveBriefingToPDF::Layout::Page,
                                     unitsOf(context));
    const PN<BaseString> path =
        document.renderPDF(templatePath.nonNull(), destination.nonNull(), logoPathOf(library));
    // Null stands for an unreadable template as well as for a file that couldn't be written; the
    // log tells which.
    if (!path)
        return context.rejectParameters({"template"});
    context.answer->setObjectForKey(path, "path");
}
} // namespace

void DiveBriefingsTarget::addDocumentVerbs() {
    // The handlers hold a pointer to this target and use its library, so it must live as long as
    // they can be called.
    addAPI("render_pdf"_S, [this](ApiHandlerContext& context) { renderPDF(context, *library_); });
    addAPI("presentation"_S, [this](ApiHandlerContext& context) { present(context, *library_); });
}
