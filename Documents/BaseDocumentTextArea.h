#pragma once

#include "Documents/BaseDocumentFrame.h"
#include "Documents/DocumentCanvas.h"

class BaseDocumentBorderStyle;

// A frame with a text in it. The text may hold placeholders, such as "#page#", and coloured spans, such as
// "<color=#ff0000>red</color>". It is wrapped, or cut down to one line, or set with a character for each step
// of a form field.
class BaseDocumentTextArea final : public BaseDocumentFrame {
public:
    enum class Fit { Wrap, Clip }; // what becomes of a text that is too long for a line

    BaseDocumentTextArea() : BaseDocumentFrame({0, 0, 50, 50}) {}

    // The text of one row of a table: the value under the item's name, a text or {"string", "style"}. What it
    // leaves out is as in the layout.
    void applyContentValue(const PN<BaseDictionary>& values);

    // What texts share, wherever they stand
    static NN<BaseString> resolvedText(const NN<BaseString>& text, const BaseDocumentPage& page);
    static NN<RichTexts> parseRichText(const NN<BaseString>& text, const NN<BaseDocumentFont>& font);
    static void drawText(BaseDocumentPage& page, const PN<BaseString>& text, const NN<BaseDocumentFont>& font,
                         const DocumentRect& rect, Fit fit, double fixedSpacing = 0);

    // BaseDocumentItem
    NN<BaseString> typeName() const override { return "text-area"_S; }
    void draw(BaseDocumentPage& page) override;

    // BaseSerializableModuleAbstract
    bool loadFromDictionary(const NN<BaseDictionary>& dictionary) override;
    NN<BaseDictionary> saveToDictionary() const override;

private:
    void drawTicks(BaseDocumentPage& page, const PN<BaseDocumentBorderStyle>& borders) const;
    PN<BaseString> text() const;

    Owned<BaseString> layoutText_;
    Owned<BaseString> layoutStyleName_;
    Owned<BaseString> rowText_;
    double fixedSpacing_ = 0; // pt from one character to the next; 0 for a text that is set as usual
    Fit fit_ = Fit::Wrap;
};
