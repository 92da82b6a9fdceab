#pragma once

#include "Core/Utility/BaseColor.h"
#include "Core/Utility/SmartEnumBase.h"
#include "Documents/BaseDocumentItem.h"

#include <array>

enum class BorderSide : uint8_t { top, right, bottom, left };
constexpr SmartEnumBase namesOf(BorderSide) {
    return "top, right, bottom, left,U8";
}

enum class BorderLine : uint8_t { center_horizontal, center_vertical, diagonal_up, diagonal_down };
constexpr SmartEnumBase namesOf(BorderLine) {
    return "center_horizontal, center_vertical, diagonal_up, diagonal_down,U8";
}

// The lines around a frame and across it, each with a thickness in points; a line of thickness 0, or without
// a colour, is not drawn.
class BaseDocumentBorderStyle final : public BaseDocumentItem {
public:
    // Answer whether the line is drawn, after setting the page's stroke for it.
    bool applySide(BaseDocumentPage& page, BorderSide side) const;
    bool applyLine(BaseDocumentPage& page, BorderLine line) const;
    float maxSideThickness() const;
    void setAllSides(float thickness, const NN<BaseColor>& color);

    // BaseSerializableModuleAbstract
    bool loadFromDictionary(const NN<BaseDictionary>& dictionary) override;
    NN<BaseDictionary> saveToDictionary() const override;

private:
    struct Side {
        Owned<BaseColor> color = BaseColor::blackColor();
        float thickness = 1;
    };
    std::array<Side, 4> sides_;
    Owned<BaseColor> innerColor_;
    std::array<float, 4> lineThicknesses_{};
};
