#include "Documents/BaseDocumentTextArea.h"

#include "Core/Utility/BaseDate.h"
#include "Core/Utility/DebugManager.h"
#include "Documents/BaseDocumentRenderer.h"

#include <algorithm>

// Loading and saving

bool BaseDocumentTextArea::loadFromDictionary(const NN<BaseDictionary>& dictionary) {
    constexpr double smallestSpacing = 1; // pt
    layoutText_ = BaseDictionary::stringForKey(dictionary, "string");
    fit_ = BaseDictionary::boolForKey(dictionary, "clip") ? Fit::Clip : Fit::Wrap;
    fixedSpacing_ = BaseDictionary::doubleForKey(dictionary, "fixed-spacing", 0);
    if (fixedSpacing_ != 0 && !(fixedSpacing_ >= smallestSpacing)) {
        DebugManager::log(LogLevel::Warning,
                          "Ignoring the fixed spacing %.2f of text area %S: it must be at least %.0f pt",
                          fixedSpacing_, name(), smallestSpacing);
        fixedSpacing_ = 0;
    }
    const bool isLoaded = BaseDocumentFrame::loadFromDictionary(dictionary);
    layoutStyleName_ = styleName();
    return isLoaded;
}

NN<BaseDictionary> BaseDocumentTextArea::saveToDictionary() const {
    const NN<BaseDictionary> dictionary = BaseDocumentFrame::saveToDictionary();
    dictionary->setObjectsForKeys(
        {{"string", layoutText_}, {"fixed-spacing", fixedSpacing_}, {"clip", fit_ == Fit::Clip}});
    return dictionary;
}

// The text

void BaseDocumentTextArea::applyContentValue(const PN<BaseDictionary>& values) {
    const PN<BaseObject> value = name() ? BaseDictionary::objectForKey(values, name().nonNull()) : nullptr;
    const PN<BaseDictionary> parts = asBaseDictionary(value);
    setStyleName(BaseDictionary::stringForKeyWithDefault(parts, "style", layoutStyleName_));
    rowText_ = parts ? BaseDictionary::stringForKey(parts, "string") : asBaseString(value);
}

PN<BaseString> BaseDocumentTextArea::text() const {
    if (const PN<BaseString> bound = BaseDictionary::stringForKey(boundContent(), "string"))
        return bound;
    return rowText_ ? rowText_ : layoutText_;
}

NN<BaseString> BaseDocumentTextArea::resolvedText(const NN<BaseString>& text, const BaseDocumentPage& page) {
    if (text->text().find('#') == std::string_view::npos)
        return text;
    NN<BaseString> resolved = text;
    const auto replace = [&](TextView placeholder, auto value) {
        if (resolved->text().find(placeholder) != std::string_view::npos)
            resolved = resolved->stringByReplacingOccurrencesOfString(placeholder, value());
    };
    const PN<BaseDocumentRenderer> renderer = page.renderer();
    replace("#page#", [&] { return BaseString::stringWithFormat("%d", page.pageNumber()); });
    replace("#page-total#",
            [&] { return BaseString::stringWithFormat("%u", renderer ? renderer->pageTotal() : 0); });
    const auto now = [](TextView pattern) {
        return BaseDate().format(pattern, BaseDate::getLocalTimeAdapter());
    };
    replace("#date#", [&] { return now("%F"); });
    replace("#time#", [&] { return now("%R %v"); });
    replace("#document-title#",
            [&] { return asBaseString(renderer ? renderer->contentForKey("document_title") : nullptr); });
    return resolved;
}

// Colours

namespace {
// Letters of the prefix are small ones.
bool beginsWith(std::string_view text, std::string_view prefix) {
    const auto small = [](char c) { return c >= 'A' && c <= 'Z' ? static_cast<char>(c + ('a' - 'A')) : c; };
    return text.size() >= prefix.size() &&
           std::ranges::equal(text.substr(0, prefix.size()), prefix, {}, small);
}

// "#rrggbb" or "#rrggbbaa" when the text begins with "<color=#rrggbb>" or "<color=#rrggbbaa>"; else empty.
std::string_view colorOfTag(std::string_view text) {
    constexpr std::string_view opening = "<color=";
    if (!beginsWith(text, opening))
        return {};
    const std::string_view color = text.substr(opening.size(), std::string_view("#rrggbbaa>").size());
    const size_t end = color.find('>');
    const bool isColor = end != std::string_view::npos && end > 6 && color[0] == '#' &&
                         color.find_first_not_of("0123456789ABCDEFabcdef", 1) == end;
    return isColor ? color.substr(0, end) : std::string_view();
}
} // namespace

NN<RichTexts> BaseDocumentTextArea::parseRichText(const NN<BaseString>& text,
                                                  const NN<BaseDocumentFont>& font) {
    constexpr std::string_view closing = "</color>";
    auto runs = makeObject<RichTexts>();
    const auto addRun = [&](std::string_view part, const NN<BaseDocumentFont>& partFont) {
        runs->addObject(makeObject<BaseRichText>(BaseString::stringWithText(part), partFont));
    };
    std::string_view rest = text->text();
    size_t tag = rest.find('<');
    while (tag < rest.size()) {
        const std::string_view color = colorOfTag(rest.substr(tag));
        if (color.empty()) {
            tag = rest.find('<', tag + 1);
            continue;
        }
        // A span ends in its line, so all tags of a line without an end are text.
        const size_t begin = rest.find('>', tag) + 1;
        size_t end = rest.find_first_of("<\n\r", begin);
        while (end < rest.size() && rest[end] == '<' && !beginsWith(rest.substr(end), closing))
            end = rest.find_first_of("<\n\r", end + 1);
        if (end >= rest.size() || rest[end] != '<') {
            tag = rest.find('<', std::min(end, rest.size()));
            continue;
        }
        if (tag > 0)
            addRun(rest.substr(0, tag), font);
        const Owned<BaseDocumentFont> colored = copyOf(*font);
        colored->setFillColor(BaseColor::colorWithHexString(BaseString::stringWithText(color)).nonNull());
        addRun(rest.substr(begin, end - begin), colored);
        rest.remove_prefix(end + closing.size());
        tag = rest.find('<');
    }
    if (!rest.empty())
        addRun(rest, font);
    return runs;
}

// Drawing

namespace {
constexpr std::string_view ellipsis = "\u2026";

NN<BaseString> plainText(const NN<RichTexts>& runs) {
    auto text = makeObject<BaseMutableString>();
    for (const auto& run : RichTexts::items(runs))
        text->appendString(run->text());
    return text;
}

// The text, or as much of it as fits on one line together with an ellipsis. Empty when nothing fits.
NN<BaseString> clippedText(BaseDocumentPage& page, const NN<BaseString>& text,
                           const NN<BaseDocumentFont>& font, double width) {
    int64_t count = BaseString::characterCount(text);
    int64_t fitting = page.charsFittingWidth(text, font, width);
    if (fitting >= count)
        return text;
    if (fitting == 0) {
        page.reportIssue("Text area too small to fit any text", ValidationSeverity::Warning);
        return BaseString::emptyString();
    }
    NN<BaseString> clipped = text;
    while (fitting > 0 && fitting < count) {
        const int64_t kept = std::min(count - 1, fitting) - 1;
        clipped = text->substring(0, text->byteOffsetOfCharacter(kept))->stringByAppendingString(ellipsis);
        count = kept + 1;
        fitting = page.charsFittingWidth(clipped, font, width);
    }
    return clipped;
}

// The runs up to a length in bytes, and an ellipsis.
NN<RichTexts> clippedRuns(const NN<RichTexts>& runs, int64_t length) {
    auto clipped = makeObject<RichTexts>();
    for (const auto& run : RichTexts::items(runs)) {
        if (length < run->text()->length()) {
            clipped->addObject(makeObject<BaseRichText>(
                run->text()->substring(0, length)->stringByAppendingString(ellipsis), run->font()));
            break;
        }
        clipped->addObject(run);
        length -= run->text()->length();
    }
    return clipped;
}
} // namespace

void BaseDocumentTextArea::drawText(BaseDocumentPage& page, const PN<BaseString>& text,
                                    const NN<BaseDocumentFont>& font, const DocumentRect& rect, Fit fit,
                                    double fixedSpacing) {
    if (!text)
        return;
    NN<BaseString> plain = resolvedText(text.nonNull(), page);
    PN<RichTexts> runs; // null for most texts, which have no markup
    if (plain->text().find('<') != std::string_view::npos) {
        runs = parseRichText(plain, font);
        plain = plainText(runs.nonNull());
    }
    if (fit == Fit::Clip) {
        const NN<BaseString> clipped = clippedText(page, plain, font, rect.width);
        if (runs && clipped->length() > 0 && clipped.get() != plain.get())
            runs = clippedRuns(runs.nonNull(), clipped->length() - static_cast<int64_t>(ellipsis.size()));
        plain = clipped;
    }
    if (plain->length() == 0)
        return;
    page.setFont(runs ? RichTexts::objectAtIndex(runs, 0)->font() : font);
    if (fixedSpacing > 0)
        page.drawSpacedText(plain, rect, fixedSpacing);
    else if (BaseArray::count(runs) > 1)
        page.drawRichText(runs.nonNull(), font->alignment(), rect);
    else
        page.drawTextInRect(plain, font->alignment(), rect);
}

void BaseDocumentTextArea::draw(BaseDocumentPage& page) {
    BaseDocumentFrame::draw(page);
    const NN<BaseDocumentStyle> style = resolvedStyle(page);
    const PN<BaseDocumentFont> font = style->valueFont();
    if (!font)
        return;
    if (fixedSpacing_ > 0)
        drawTicks(page, style->borders());
    drawText(page, text(), font.nonNull(), absoluteRect(), fit_, fixedSpacing_);
}

// Between the characters of a form field.
void BaseDocumentTextArea::drawTicks(BaseDocumentPage& page,
                                     const PN<BaseDocumentBorderStyle>& borders) const {
    if (!borders || !borders->applySide(page, BorderSide::bottom))
        return;
    constexpr int maxCount = 2000; // more than a page has room for
    const DocumentRect rect = absoluteRect();
    for (int i = 0; i < maxCount && i * fixedSpacing_ < rect.width; ++i) {
        const double x = rect.x + i * fixedSpacing_;
        page.drawLine({x, rect.y}, {x, rect.y + rect.height / 4});
    }
}
