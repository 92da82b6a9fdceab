#include "Core/Configuration/BaseLocalizationManager.h"
#include "Sketch/SketchScene.h"

#include <algorithm>
#include <array>

namespace {
char upperCased(char character) {
    return character >= 'a' && character <= 'z' ? static_cast<char>(character - 'a' + 'A') : character;
}

// "BRIEFING_KIND_SAND"
NN<BaseString> kindKey(std::string_view prefix, std::string_view kind) {
    std::string key(prefix);
    std::transform(kind.begin(), kind.end(), std::back_inserter(key), upperCased);
    return BaseString::stringWithText(key);
}

// "whale_shark" as "Whale shark"
std::string prettyKind(std::string_view kind) {
    std::string text(kind);
    std::replace(text.begin(), text.end(), '_', ' ');
    if (!text.empty())
        text[0] = upperCased(text[0]);
    return text;
}

// How far a text reaches from its anchor; measured in bytes.
struct HalfSize {
    double width;
    double height;
};
HalfSize halfSizeOf(const SketchPrimitive& label) {
    return {0.3 * label.size * static_cast<double>(label.text.size()), 0.6 * label.size};
}
CanvasBox boxAround(double x, double y, double halfWidth, double halfHeight) {
    return {x - halfWidth, y - halfHeight, x + halfWidth, y + halfHeight};
}
} // namespace

std::string localizedOrFallback(const NN<BaseString>& key, std::string_view fallback) {
    const NN<BaseString> text = BaseLocalizationManager::localize(key);
    return std::string(text->text() == key->text() ? fallback : text->text());
}

std::string symbolLabel(std::string_view kind) {
    return localizedOrFallback(kindKey("BRIEFING_SYMBOL_", kind), prettyKind(kind));
}

std::string SketchScene::itemKindLabel(std::string_view kind) const {
    const NN<BaseString> key = kindKey("BRIEFING_KIND_", kind);
    const PN<BaseDictionary> strings = BaseDictionary::dictionaryForKey(renderOptions(), "strings");
    for (const NN<BaseString>& name : {BaseString::stringWithText(kind), key}) // hosts send either
        if (const PN<BaseString> text = asBaseString(BaseDictionary::objectForKey(strings, name)))
            return std::string(text->text());
    return localizedOrFallback(key, prettyKind(kind));
}

void SketchScene::resolveLabelOverlaps() {
    std::vector<CanvasBox> occupied = occupiedBoxes_;
    const auto isFree = [&occupied](const CanvasBox& box) {
        return std::none_of(occupied.begin(), occupied.end(),
                            [&box](const CanvasBox& other) { return box.overlaps(other); });
    };
    for (const size_t index : movableLabels_) {
        SketchPrimitive& label = primitives_[index];
        const auto [halfWidth, halfHeight] = halfSizeOf(label);
        const std::array<PlanPoint, 5> offsets{{{0, 0},
                                                {0, -2 * halfHeight},
                                                {0, 2 * halfHeight},
                                                {2 * halfWidth + 4, 0},
                                                {-(2 * halfWidth + 4), 0}}};
        for (const PlanPoint& offset : offsets)
            if (isFree(boxAround(label.x + offset.x, label.y + offset.y, halfWidth, halfHeight))) {
                label.x += offset.x;
                label.y += offset.y;
                break;
            }
        occupied.push_back(boxAround(label.x, label.y, halfWidth, halfHeight));
    }
    for (const size_t index : droppableLabels_) {
        SketchPrimitive& label = primitives_[index];
        const auto [halfWidth, halfHeight] = halfSizeOf(label);
        const CanvasBox box = boxAround(label.x, label.y, halfWidth + 2, halfHeight);
        if (isFree(box))
            occupied.push_back(box);
        else
            label.text.clear();
    }
}
