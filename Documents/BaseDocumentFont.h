#pragma once

#include "Core/Utility/BaseColor.h"
#include "Core/Utility/SmartEnumBase.h"
#include "Documents/BaseDocumentItem.h"

enum class TextAlignment : uint8_t { left, right, center, justified };
constexpr SmartEnumBase namesOf(TextAlignment) {
    return "left, right, center, justified,U8";
}

// A font by its name, with its size (pt), colour and alignment. The name is one of the fourteen standard PDF
// fonts, such as "Helvetica-Bold", or a font file's.
class BaseDocumentFont final : public BaseDocumentItem {
public:
    explicit BaseDocumentFont(const NN<BaseString>& name = "Helvetica"_S, float size = 12)
        : name_(name), size_(size) {}

    const NN<BaseString>& fontName() const { return name_; }
    const NN<BaseColor>& fillColor() const { return fillColor_; }
    float size() const { return size_; }
    TextAlignment alignment() const { return alignment_; }
    void setFillColor(const NN<BaseColor>& color) { fillColor_ = color; }
    void setSize(float size) { size_ = size; }
    void setAlignment(TextAlignment alignment) { alignment_ = alignment; }

    // BaseSerializableModuleAbstract
    bool loadFromDictionary(const NN<BaseDictionary>& dictionary) override;
    NN<BaseDictionary> saveToDictionary() const override;

    // BaseObject
    Owned<BaseObject> copy(CopyMode mode = CopyMode::Deep) const override;

private:
    Owned<BaseString> name_;
    Owned<BaseColor> fillColor_ = BaseColor::blackColor();
    float size_;
    TextAlignment alignment_ = TextAlignment::left;
};
