#include "Briefings/DiveBriefingToPDF.h"

#include "Core/IO/BaseFile.h"
#include "Core/IO/FileNames.h"
#include "Core/Utility/DebugManager.h"
#include "Core/Utility/JSONParser.h"
#include "Documents/BaseDocumentRendererPDF.h"
#include "Sketch/WidgetDiveSketch.h"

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
