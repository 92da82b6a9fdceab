/*
 * Turns a site or briefing into a PDF by preparing two trees of dictionaries, the layout parsed
 * from the template and the content from makeContent, and handing both to a renderer. The helpers
 * change these trees in place, so their order counts: numbers are treated before long rows are
 * broken, and the layout is told of a missing map before the renderer decodes it. Empty sections
 * go after that, and the file is written last.
 */
#include "Briefings/DiveBriefingToPDF.h"

#include "Core/IO/BaseFile.h"
#include "Core/IO/FileNames.h"
#include "Core/Utility/BaseAutoreleasePool.h"
#include "Core/Utility/DebugManager.h"
#include "Core/Utility/JSONParser.h"
#include "Documents/BaseDocumentRendererPDF.h"
#include "Sketch/WidgetDiveSketch.h"

#include <algorithm>

namespace {
// The text of a cell in parts that fit on a page: a row of a table can't be broken between two of them.
std::vector<std::string> cellParts(const PN<BaseString>& text) {
    // Lines of up to 60 bytes count as 60, so 15 of them fill a part (15 x 60 = 900) and the
    // sixteenth opens the next, even if its bytes would still fit.
    constexpr size_t longestPart = 900, shortestLine = 60; // bytes; a short line takes the room of these
    const BaseAutoreleasePool pool;
    std::vector<std::string> parts;
    // No room at the start, so that the first piece opens a part before parts.back() is used.
    size_t room = 0;
    for (const auto& line : BaseStringArray::items(text->componentsSeparatedByString("\n"))) {
        bool isContinued = false;
        for (const std::string& part : BriefingTexts::partsOf(line->text(), longestPart)) {
            const size_t taken = std::max(part.size(), shortestLine);
            // The rest of a line that was itself split opens a new part; otherwise the line break
            // put between pieces would stand in the middle of that line.
            if (isContinued || taken > room) {
                parts.emplace_back();
                room = longestPart;
            }
            BriefingTexts::append(parts.back(), part, "\n");
            room -= taken;
            isContinued = true;
        }
    }
    return parts;
}

// Replaces a row by as many rows as its longest cell has parts. Cells of one and three parts give
// three rows, the last two with an empty text in the first column, so that the columns stay
// aligned.
void breakLongRows(const PN<BaseDictionary>& table, KeyRef rowsKey) {
    for (const auto& section : BaseDictionary::dictionariesForKey(table, "sections")) {
        const PN<BaseArray> rows = BaseDictionary::arrayForKey(section, rowsKey);
        const auto broken = makeObject<BaseArray>();
        for (const auto& row : BaseArray::items(rows)) {
            const BaseAutoreleasePool pool;
            std::vector<std::vector<std::string>> columns;
            // Starts at one, so a row without cells is kept as an empty row.
            size_t count = 1;
            for (const auto& cell : BaseArray::strings(asBaseArray(row))) {
                columns.push_back(cellParts(cell));
                count = std::max(count, columns.back().size());
            }
            for (size_t i = 0; i < count; ++i) {
                const auto cells = makeObject<BaseArray>();
                for (const auto& parts : columns)
                    cells->addObject(BaseString::stringWithText(i < parts.size() ? parts[i] : ""));
                broken->addObject(cells);
            }
        }
        // A section without such rows stays as it is and gets no empty array.
        if (rows)
            section->setObjectForKey(broken, rowsKey);
    }
}

// In the cells of a table, which are texts or have them as their values.
void keepNumbersWhole(const PN<BaseArray>& rows) {
    const auto whole = [](const NN<BaseString>& text) {
        return BaseString::stringWithText(BriefingTexts::withWholeNumbers(text->text()));
    };
    for (const auto& row : BaseArray::items(rows)) {
        const BaseAutoreleasePool pool;
        const PN<BaseArray> cells = asBaseArray(row);
        // By index, as a text is replaced in the array itself; of a dictionary only the "value"
        // changes.
        for (uint32_t i = 0; i < BaseArray::count(cells); ++i) {
            const PN<BaseObject> cell = BaseArray::objectAtIndex(cells, i);
            if (const PN<BaseString> text = asBaseString(cell))
                cells->setObjectAtIndex(i, whole(text.nonNull()));
            else if (const PN<BaseString> value =
                         BaseDictionary::stringForKey(asBaseDictionary(cell), "value"))
                asBaseDictionary(cell)->setObjectForKey(whole(value.nonNull()), "value");
        }
    }
}

// A layout may have another first page for a site without a map, so that no room stays empty.
void leaveOutMap(const PN<BaseDictionary>& layout) {
    const NN<BaseString> page = "first-without-map"_S;
    const auto sections = BaseDictionary::dictionaryForKey(layout, "doc-sections"),
               pages = BaseDictionary::dictionaryForKey(layout, "page-templates");
    const PN<BaseDictionary> main = BaseDictionary::dictionaryForKey(sections, "main");
    // Only a layout that has this page template is switched to it, or "main" would name a page
    // that isn't there.
    if (main && BaseDictionary::objectForKey(pages, page))
        main->setObjectForKey(page, "page-template-first");
}
} // namespace

PN<BaseString> DiveBriefingToPDF::renderPDF(const NN<BaseString>& templatePath,
                                            const NN<BaseString>& destinationFolder,
                                            const PN<BaseString>& logoPath) const {
    constexpr uint64_t refillSize = 1 << 16;
    const PN<BaseDictionary> layout = asBaseDictionary(JSONParser::parseFile(templatePath, refillSize));
    if (!layout) {
        DebugManager::log(LogLevel::Error, "The dive briefing template %S cannot be read", templatePath);
        return nullptr;
    }
    WidgetDiveSketch::registerItemType();
    BaseDocumentItem::setResourceDirectory(templatePath->stringByDeletingLastPathComponent());
    const PN<BaseDictionary> logoStyle =
        BaseDictionary::dictionaryForKey(BaseDictionary::dictionaryForKey(layout, "styles"), "logo");
    // Changes the parsed layout and not the template file. A layout without a "logo" style is
    // printed without the given logo.
    if (logoPath && logoStyle)
        logoStyle->setObjectForKey(
            BaseDictionary::dictionaryWithKeysAndValues(
                {{"type", "image"_S}, {"url", BaseString::stringWithFormat("file://%S", logoPath)}}),
            "background-image");

    const NN<BaseDictionary> content = makeContent();
    const PN<BaseDictionary> figures = BaseDictionary::dictionaryForKey(
                                 BaseDictionary::dictionaryForKey(content, "key-figures"), "sections"),
                             texts = BaseDictionary::dictionaryForKey(content, "sections-table");
    // Before breakLongRows, which measures and splits the text as it will be printed; afterwards a
    // number could already be divided between two rows.
    keepNumbersWhole(BaseDictionary::arrayForKey(figures, "figures"));
    for (const auto& section : BaseDictionary::dictionariesForKey(texts, "sections"))
        for (const KeyRef rows : {KeyRef("item"), KeyRef("text")})
            keepNumbersWhole(BaseDictionary::arrayForKey(section, rows));
    breakLongRows(texts, "item");
    breakLongRows(BaseDictionary::dictionaryForKey(content, "photos-table"), "caption");
    // Must come before decodeFromDictionary, since it changes the dictionary that is decoded;
    // removeSection works on the decoded layout and so comes after it.
    if (!BaseDictionary::objectForKey(content, "e-sketch-main"))
        leaveOutMap(BaseDictionary::dictionaryForKey(layout, "layout"));
    const auto renderer = makeObject<BaseDocumentRendererPDF>();
    renderer->decodeFromDictionary(layout);
    // Pages of their own, which vanish when there is nothing to show.
    if (!BaseDictionary::objectForKey(content, "roster-table"))
        renderer->layout()->removeSection("roster"_S);
    if (!BaseDictionary::objectForKey(content, "photos-table"))
        renderer->layout()->removeSection("photos"_S);
    renderer->setContent(content);

    const NN<BaseString> name =
        site_->name()->text().empty() ? "Dive briefing"_S : safeFileName(site_->name());
    BaseFile::createDirectoryAtPath(destinationFolder, true);
    // A second document of the same site gets another name, so the earlier file stays. The
    // renderer writes to the path it is offered here.
    const PN<BaseString> path =
        writeFileWithFreeName(destinationFolder, name, "pdf"_S, " ",
                              [&](const NN<BaseString>& free) { return renderer->renderToFile(free); });
    if (!path)
        DebugManager::log(LogLevel::Error, "The dive briefing PDF %S cannot be written", name);
    return path;
}
