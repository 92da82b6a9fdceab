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

// How far a text reaches from its anchor.
struct HalfSize {
    double width;
    double height;
};
HalfSize halfSizeOf(const SketchPrimitive& label) {
    return {0.3 * label.size * letterCount(label.text), 0.6 * label.size};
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

// Characters of Chinese, Japanese and Korean, from U+3000 on, take two.
double letterCount(std::string_view text) {
    double count = 0;
    for (const char character : text) {
        const auto byte = static_cast<uint8_t>(character);
        count += (byte & 0xC0) == 0x80 ? 0 : byte >= 0xE3 && byte < 0xF0 ? 2 : 1;
    }
    return count;
}

CanvasBox textBox(const SketchPrimitive& text) {
    const auto [halfWidth, halfHeight] = halfSizeOf(text);
    return boxAround(text.x, text.y, halfWidth, halfHeight);
}

std::string SketchScene::itemKindLabel(std::string_view kind) const {
    const NN<BaseString> key = kindKey("BRIEFING_KIND_", kind);
    const PN<BaseDictionary> strings = BaseDictionary::dictionaryForKey(renderOptions(), "strings");
    for (const NN<BaseString>& name : {BaseString::stringWithText(kind), key}) // hosts send either
        if (const PN<BaseString> text = asBaseString(BaseDictionary::objectForKey(strings, name)))
            return std::string(text->text());
    return localizedOrFallback(key, prettyKind(kind));
}

void SketchScene::addLabel(SketchLabel label) {
    if (label.text.empty())
        return;
    SketchPrimitive text = makeTextPrimitive(label.x, label.y - label.lift, std::move(label.text), label.size,
                                             SketchColors::ink);
    text.isBold = label.isBold;
    text.halo = SketchColors::white;
    text.item = std::move(label.item);
    if (label.x >= 0 && label.y >= 0 && label.x <= options_.width && label.y <= options_.height) {
        // What is in the picture has its whole name there.
        const auto [halfWidth, halfHeight] = halfSizeOf(text);
        text.x = std::max(std::min(text.x, options_.width - halfWidth), halfWidth);
        text.y = std::max(std::min(text.y, options_.height - halfHeight), halfHeight);
    }
    (label.isDroppable ? droppableLabels_ : movableLabels_).push_back(primitives_.size());
    addPrimitive(std::move(text), {.layer = SketchLayer::labels});
}

void SketchScene::resolveLabelOverlaps() {
    std::vector<CanvasBox> occupied = occupiedBoxes_;
    const auto isInPicture = [this](const CanvasBox& box) {
        return box.left >= 0 && box.top >= 0 && box.right <= options_.width && box.bottom <= options_.height;
    };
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
            if (const CanvasBox box =
                    boxAround(label.x + offset.x, label.y + offset.y, halfWidth, halfHeight);
                isFree(box) && isInPicture(box)) {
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
