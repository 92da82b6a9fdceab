#include "Briefings/DiveBriefingToPDF.h"

#include "Core/IO/BaseFile.h"
#include "Core/IO/FileNames.h"
#include "Core/Utility/DebugManager.h"
#include "Core/Utility/JSONParser.h"
#include "Documents/BaseDocumentRendererPDF.h"
#include "Sketch/WidgetDiveSketch.h"

#include <algorithm>

namespace {
// The text of a cell in parts that fit on a page: a row of a table can't be broken between two of them.
std::vector<std::string> cellParts(const PN<BaseString>& text) {
    constexpr size_t longestPart = 900, shortestLine = 60; // bytes; a short line takes the room of these
    std::vector<std::string> parts;
    size_t room = 0;
    for (const auto& line : BaseStringArray::items(text->componentsSeparatedByString("\n"))) {
        bool isContinued = false;
        for (const std::string& part : BriefingTexts::partsOf(line->text(), longestPart)) {
            const size_t taken = std::max(part.size(), shortestLine);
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

void breakLongRows(const PN<BaseDictionary>& table, KeyRef rowsKey) {
    for (const auto& section : BaseDictionary::dictionariesForKey(table, "sections")) {
        const PN<BaseArray> rows = BaseDictionary::arrayForKey(section, rowsKey);
        const auto broken = makeObject<BaseArray>();
        for (const auto& row : BaseArray::items(rows)) {
            std::vector<std::vector<std::string>> columns;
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
        if (rows)
            section->setObjectForKey(broken, rowsKey);
    }
}

void keepNumbersWhole(const PN<BaseDictionary>& figuresTable) {
    const PN<BaseDictionary> sections = BaseDictionary::dictionaryForKey(figuresTable, "sections");
    for (const auto& row : BaseArray::items(BaseDictionary::arrayForKey(sections, "figures")))
        for (const Owned<BaseDictionary>& figure : BaseArray::dictionaries(asBaseArray(row)))
            figure->setObjectForKey(BaseString::stringWithText(BriefingTexts::withWholeNumbers(
                                        BaseDictionary::stringForKey(figure, "value")->text())),
                                    "value");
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
    if (logoPath && logoStyle)
        logoStyle->setObjectForKey(
            BaseDictionary::dictionaryWithKeysAndValues(
                {{"type", "image"_S}, {"url", BaseString::stringWithFormat("file://%S", logoPath)}}),
            "background-image");

    const NN<BaseDictionary> content = makeContent();
    keepNumbersWhole(BaseDictionary::dictionaryForKey(content, "key-figures"));
    breakLongRows(BaseDictionary::dictionaryForKey(content, "sections-table"), "item");
    breakLongRows(BaseDictionary::dictionaryForKey(content, "photos-table"), "caption");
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
    const PN<BaseString> path =
        writeFileWithFreeName(destinationFolder, name, "pdf"_S, " ",
                              [&](const NN<BaseString>& free) { return renderer->renderToFile(free); });
    if (!path)
        DebugManager::log(LogLevel::Error, "The dive briefing PDF %S cannot be written", name);
    return path;
}
