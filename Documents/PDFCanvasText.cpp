/*
 * Sets fonts, measures text and draws it on a PDF page through libharu. Text first becomes one
 * unit per character in the font's charactersOf, is then measured or cut into lines, and goes out
 * through showText, which changes to other fonts for characters that the chosen one lacks. The
 * drawing methods take font and size from state_, so setFont has to come first; without a font
 * they draw nothing. The measuring methods are given a font and leave state_ alone. textHeight and
 * textInRect share lineAt and so break lines alike.
 */
#include "Documents/PDFCanvas.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace {
constexpr double roundingError = 0.001;          // pt; what fits exactly must neither be broken nor left out
constexpr double widestGap = HPDF_MAX_CHARSPACE; // pt, between characters

bool isLineEnd(char16_t character) {
    return character == '\n' || character == '\r';
}

// How far from the left of the room a line of the length begins.
double indent(TextAlignment alignment, double room, double length) {
    // With a room of 100 and a length of 60 this gives 40 for right, 20 for center and 0
    // otherwise. rotatedText passes a room of 0 and gets -60 or -30, which puts the end or the
    // middle of the text at its point.
    return alignment == TextAlignment::right    ? room - length
           : alignment == TextAlignment::center ? (room - length) / 2
                                                : 0;
}
} // namespace

// Text is drawn while one exists.
class PDFCanvas::TextObject {
public:
    // operation_ is declared first, so the operation begins before BeginText and ends after
    // EndText.
    explicit TextObject(PDFCanvas& canvas) : operation_(canvas.document_), canvas_(canvas) {
        HPDF_Page_BeginText(canvas.page_);
    }
    ~TextObject() {
        // With an error pending, libharu would skip EndText and leave the text object open on the
        // page.
        canvas_.document_.forgetError();
        HPDF_Page_EndText(canvas_.page_);
    }
    TextObject(const TextObject&) = delete;
    TextObject& operator=(const TextObject&) = delete;

    void show(std::u16string_view text, DocumentPoint start) const {
        HPDF_Page_TextOut(canvas_.page_, pdfNumber(start.x), pdfNumber(start.y), ""); // only moves there
        canvas_.showText(text);
    }

private:
    const PDFDocument::Operation operation_;
    PDFCanvas& canvas_;
};

// Fonts

void PDFCanvas::setFont(const NN<BaseDocumentFont>& font) {
    const PDFDocument::Operation operation(document_);
    applyFont(*font);
}

// A size that libharu refuses leaves the font as it was.
void PDFCanvas::applyFont(const BaseDocumentFont& font) {
    // Ahead of the early return, since the color can differ while font and size stay the same. No
    // operation is begun here: richText calls this inside a TextObject, which has one already.
    applyFillColor(*font.fillColor());
    const PDFFont& pdfFont = document_.fontNamed(font.fontName());
    if (&pdfFont == state_.font && font.size() == state_.fontSize)
        return;
    if (HPDF_Page_SetFontAndSize(page_, pdfFont.handle(), pdfNumber(font.size())) == HPDF_OK) {
        // Only after success, so that state_ keeps saying what the page has.
        state_.font = &pdfFont;
        state_.fontSize = font.size();
    }
    document_.forgetError();
}

// From where the text stands, each run of characters in the font that has them.
void PDFCanvas::showText(std::u16string_view text) {
    // Follows what the page has, while state_.font stays the chosen font, so that a font is set
    // only on a change.
    const PDFFont* current = state_.font;
    const auto use = [&](const PDFFont* font) {
        if (font != current)
            HPDF_Page_SetFontAndSize(page_, font->handle(), pdfNumber(state_.fontSize));
        current = font;
    };
    for (size_t begin = 0, end = 0; begin < text.size(); begin = end) {
        const PDFFont& font = state_.font->fontFor(text[begin]);
        // The character at begin leads to this same font, so a run has at least one character and
        // the outer loop moves on.
        while (end < text.size() && &state_.font->fontFor(text[end]) == &font)
            ++end;
        use(&font);
        HPDF_Page_ShowText(page_, font.encode(text.substr(begin, end - begin)).c_str());
    }
    // Later calls take the page to be in state_.font.
    use(state_.font);
}

// Measuring

uint32_t PDFCanvas::charsFitting(const NN<BaseString>& text, const NN<BaseDocumentFont>& font, double width) {
    const PDFDocument::Operation operation(document_);
    const PDFFont& pdfFont = document_.fontNamed(font->fontName());
    uint32_t count = 0;
    double lineWidth = 0;
    // The count ends before the first line end or the first character that goes beyond the width.
    // At 10 pt and character widths of 0.5, a width of 27 holds 5 characters.
    for (const char16_t character : pdfFont.charactersOf(text)) {
        lineWidth += font->size() * pdfFont.width(character);
        if (isLineEnd(character) || lineWidth > width)
            break;
        ++count;
    }
    return count;
}

// An estimate that breaks between any two characters, not between words, and keeps 1 pt of the
// width free. Twelve characters of 5 pt in a width of 26 break before the 6th and the 11th, so
// lineCount ends at 3.25.
double PDFCanvas::wrappedHeight(const NN<BaseString>& text, const NN<BaseDocumentFont>& font, double width) {
    const PDFDocument::Operation operation(document_);
    const PDFFont& pdfFont = document_.fontNamed(font->fontName());
    double lineCount = 1.25; // with some room below the last one
    double lineWidth = 0;
    for (const char16_t character : pdfFont.charactersOf(text)) {
        const double characterWidth = isLineEnd(character) ? 0 : font->size() * pdfFont.width(character);
        lineWidth += characterWidth;
        if (isLineEnd(character) || lineWidth > width - 1) {
            lineWidth = characterWidth;
            ++lineCount;
        }
    }
    return 1.1 * (pdfFont.top() - pdfFont.bottom()) * font->size() * lineCount;
}

// Wrapped text

PDFCanvas::Line PDFCanvas::lineAt(std::u16string_view text, size_t begin, const PDFFont& font, double size,
                                  double width) {
    // Blanks at the end are cut from the text, so that they don't shift aligned lines, but next
    // still lies behind them.
    const auto lineTo = [&](size_t end, size_t next, bool endsParagraph) {
        while (end > begin && text[end - 1] == ' ')
            --end;
        return Line{text.substr(begin, end - begin), next, endsParagraph};
    };
    size_t i = begin;
    double lineWidth = 0;
    for (; i < text.size() && !isLineEnd(text[i]); ++i) {
        lineWidth += size * font.width(text[i]);
        // A blank may pass the edge, as lineTo drops it. The first character stays on the line
        // however wide it is, or a narrow width would make no progress.
        if (lineWidth <= width + roundingError || text[i] == ' ' || i == begin)
            continue;
        // Between words if there are several, else inside of one.
        const size_t lastBreak = document_.lineBreaks().lastBreak(i);
        const size_t next = lastBreak > begin ? lastBreak : i;
        return lineTo(next, next, false);
    }
    // Steps over the line end, \r\n counting as one. At the end of the text, next is one more than
    // its size, so callers have to compare with <.
    return lineTo(i, i + (text.substr(i, 2) == u"\r\n" ? 2 : 1), true);
}

double PDFCanvas::textHeight(const NN<BaseString>& text, const NN<BaseDocumentFont>& font, double width) {
    const PDFDocument::Operation operation(document_);
    const PDFFont& pdfFont = document_.fontNamed(font->fontName());
    const std::u16string characters = pdfFont.charactersOf(text);
    document_.lineBreaks().setText(characters);
    int lineCount = 0;
    // An empty text has no lines, and a line end at the very end adds none.
    for (size_t begin = 0; begin < characters.size(); ++lineCount)
        begin = lineAt(characters, begin, pdfFont, font->size(), width).next;
    return lineCount * (pdfFont.top() - pdfFont.bottom()) * font->size();
}

void PDFCanvas::textInRect(const NN<BaseString>& text, TextAlignment alignment, const DocumentRect& rect) {
    if (!state_.font)
        return;
    const TextObject textObject(*this);
    const PDFFont& font = *state_.font;
    const double size = state_.fontSize;
    const double leading = (font.top() - font.bottom()) * size;
    // The part below the baseline has to fit too. With top 0.9, bottom -0.3, 10 pt and a rect from
    // 100 to 124, baselines lie at 115 and 103; the next, 91, is below the limit of about 103.
    const double lowestBaseline = rect.y - font.bottom() * size - roundingError;
    const std::u16string characters = font.charactersOf(text);
    document_.lineBreaks().setText(characters);

    const bool isJustified = alignment == TextAlignment::justified;
    double baseline = rect.top() - font.top() * size;
    size_t begin = 0;
    // The first line is drawn even when rect is too low for it.
    do {
        const Line line = lineAt(characters, begin, font, size, rect.width);
        const double length = size * font.width(line.text);
        if (isJustified) {
            // The last line of a paragraph isn't stretched. Else 11 characters that leave 10 pt
            // free get 10 gaps of 1 pt.
            const size_t gapCount = line.endsParagraph ? 0 : std::max<size_t>(line.text.size(), 1) - 1;
            const double gap = gapCount > 0 ? (rect.width - length) / static_cast<double>(gapCount) : 0;
            HPDF_Page_SetCharSpace(page_, pdfNumber(std::clamp(gap, 0.0, widestGap)));
        }
        textObject.show(line.text, {rect.x + indent(alignment, rect.width, length), baseline});
        begin = line.next;
        baseline -= leading;
    } while (begin < characters.size() && baseline >= lowestBaseline);
    // The spacing would otherwise stay in force for later texts of the page.
    if (isJustified)
        HPDF_Page_SetCharSpace(page_, 0);
}

// Other texts

void PDFCanvas::richText(const NN<RichTexts>& runs, TextAlignment alignment, const DocumentRect& rect) {
    if (!state_.font)
        return;
    const TextObject textObject(*this);
    struct Piece {
        const BaseDocumentFont* font;
        std::u16string text;
        double width;
    };
    std::vector<Piece> line;
    double lineWidth = 0;
    // Taken from the font set before the call, as applyFont changes state_ further down.
    const double leading = 1.2 * state_.fontSize;
    double baseline = rect.top() - state_.fontSize;

    // Answers whether there is room for another line.
    const auto finishLine = [&] {
        // A line is held back until it is complete, since its indent depends on its whole width.
        double x = rect.x + indent(alignment, rect.width, lineWidth);
        for (const Piece& piece : line) {
            applyFont(*piece.font);
            textObject.show(piece.text, {x, baseline});
            x += piece.width;
        }
        line.clear();
        lineWidth = 0;
        baseline -= leading;
        return baseline >= rect.y;
    };

    for (const auto& run : RichTexts::items(runs)) {
        const BaseDocumentFont* const font = run->font().get();
        applyFont(*font);
        for (const char16_t character : state_.font->charactersOf(run->text())) {
            if (character == '\r')
                continue;
            if (character == '\n') {
                if (!finishLine())
                    return;
                continue;
            }
            const double width = state_.fontSize * state_.font->width(character);
            if (width > rect.width) // on no line
                return void(line.empty() || finishLine());
            if (lineWidth + width > rect.width && !finishLine())
                return;
            if (line.empty() || line.back().font != font)
                line.push_back({font, {}, 0});
            line.back().text += character;
            line.back().width += width;
            lineWidth += width;
        }
    }
    if (!line.empty())
        finishLine();
}

void PDFCanvas::spacedText(const NN<BaseString>& text, const DocumentRect& rect, double spacing) {
    if (!state_.font)
        return;
    const TextObject textObject(*this);
    const DocumentPoint offset{0.1 * rect.height, 0.2 * rect.height};
    double x = rect.x;
    // One character to a cell: from x = 10 with a width of 60 and a spacing of 20 they go to 10,
    // 30 and 50, and the text ends at 70.
    for (const char16_t character : state_.font->charactersOf(text)) {
        textObject.show({&character, 1}, DocumentPoint{x, rect.y} + offset);
        x += spacing;
        if (x >= rect.right())
            break;
    }
}

void PDFCanvas::rotatedText(const NN<BaseString>& text, TextAlignment alignment, DocumentPoint point,
                            double angle) {
    if (!state_.font)
        return;
    const TextObject textObject(*this);
    const std::u16string characters = state_.font->charactersOf(text);
    const double along = indent(alignment, 0, state_.fontSize * state_.font->width(characters));
    const double below = 0.25 * state_.fontSize; // puts the middle of small letters at the point
    const double radians = angle * std::numbers::pi / 180;
    const double cosine = std::cos(radians);
    const double sine = std::sin(radians);
    // Turns the offset (along, -below) by the angle and adds it to the point. At 90 degrees, 12 pt
    // and a centered text 40 long, the text starts 3 to the right of the point and 20 below it,
    // and runs upwards.
    HPDF_Page_SetTextMatrix(page_, pdfNumber(cosine), pdfNumber(sine), pdfNumber(-sine), pdfNumber(cosine),
                            pdfNumber(point.x + along * cosine + below * sine),
                            pdfNumber(point.y + along * sine - below * cosine));
    showText(characters);
}
