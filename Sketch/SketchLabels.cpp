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
bool isOnCanvas(const SketchOptions& options, double x, double y) {
    return x >= 0 && y >= 0 && x <= options.width && y <= options.height;
}

// The nearest place where the whole text can be seen.
PlanPoint placeOnCanvas(PlanPoint middle, const HalfSize& size, const SketchOptions& options) {
    return {std::max(std::min(middle.x, options.width - size.width), size.width),
            std::max(std::min(middle.y, options.height - size.height), size.height)};
}

// Where the middle of a text can stand beside a point, the best first. The lift keeps it clear of the symbol
// there.
std::vector<PlanPoint> placesBeside(PlanPoint point, double lift, const HalfSize& size) {
    const double line = 2 * size.height, up = lift > 0 ? lift : line, aside = size.width + up - size.height;
    const PlanPoint above{0, -up}, below{0, up}, right{aside, 0}, left{-aside, 0};
    std::vector<PlanPoint> places =
        lift > 0 ? std::vector{above, right, left, below} : std::vector{{0, 0}, above, below, right, left};
    for (const double y : {-up, up})
        for (const double x : {size.width, -size.width})
            places.push_back({x, y});
    for (const double y : {-up - size.height, up + size.height})
        places.push_back({0, y});
    for (PlanPoint& place : places)
        place = {point.x + place.x, point.y + place.y};
    return places;
}

// Boxes on the canvas, found by the tiles that they touch: a site may have thousands of names.
class TakenPlaces {
public:
    explicit TakenPlaces(const SketchOptions& options) : canvas_{0, 0, options.width, options.height} {}

    void take(const CanvasBox& box) {
        forEachTile(box, [&](size_t tile) { boxes_[tile].push_back(box); });
    }
    bool isFree(const CanvasBox& box) const {
        bool isFree = true;
        forEachTile(box, [&](size_t tile) {
            isFree = isFree && std::ranges::none_of(
                                   boxes_[tile], [&](const CanvasBox& other) { return box.overlaps(other); });
        });
        return isFree;
    }

private:
    static constexpr size_t tilesPerSide = 32;

    template <class Use>
    void forEachTile(const CanvasBox& box, Use use) const {
        if (!box.overlaps(canvas_))
            return;
        const auto tileAt = [](double position, double size) {
            return static_cast<size_t>(std::clamp(position / size, 0.0, 1.0) * (tilesPerSide - 1));
        };
        for (size_t row = tileAt(box.top, canvas_.bottom); row <= tileAt(box.bottom, canvas_.bottom); ++row)
            for (size_t column = tileAt(box.left, canvas_.right); column <= tileAt(box.right, canvas_.right);
                 ++column)
                use(row * tilesPerSide + column);
    }

    const CanvasBox canvas_;
    std::vector<std::vector<CanvasBox>> boxes_{tilesPerSide * tilesPerSide};
};
} // namespace

std::string localizedOrFallback(const NN<BaseString>& key, std::string_view fallback) {
    const NN<BaseString> text = BaseLocalizationManager::localize(key);
    return std::string(text->text() == key->text() ? fallback : text->text());
}

std::string symbolLabel(std::string_view kind) {
    return localizedOrFallback(kindKey("BRIEFING_SYMBOL_", kind), prettyKind(kind));
}

// As wide as in the pages' font, to a tenth. The first byte of a character tells its script: Cyrillic is
// wide, and Chinese, Japanese and Korean, from U+3000 on, take two.
double letterCount(std::string_view text) {
    constexpr std::string_view narrow = " ijltfI.,:;'!|()-", wide = "mwMW";
    double count = 0;
    for (const char character : text) {
        const auto byte = static_cast<uint8_t>(character);
        count += (byte & 0xC0) == 0x80                              ? 0
                 : narrow.find(character) != std::string_view::npos ? 0.6
                 : wide.find(character) != std::string_view::npos   ? 1.5
                 : byte >= 0xD0 && byte <= 0xD3                     ? 1.12
                 : byte >= 0xE3 && byte < 0xF0                      ? 2
                                                                    : 1;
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
    if (isOnCanvas(options_, label.x, label.y)) {
        const PlanPoint place = placeOnCanvas({text.x, text.y}, halfSizeOf(text), options_);
        text.x = place.x;
        text.y = place.y;
    }
    labels_.push_back({.shape = primitives_.size(),
                       .point = {label.x, label.y},
                       .lift = label.lift,
                       .rank = label.isDroppable ? LabelRank::Fixed
                               : label.isHazard  ? LabelRank::Hazard
                               : label.isBold    ? LabelRank::Name
                                                 : LabelRank::Figure});
    addPrimitive(std::move(text), {.layer = SketchLayer::labels});
}

void SketchScene::resolveLabelOverlaps() {
    TakenPlaces things(options_), names(options_);
    for (const CanvasBox& box : occupiedBoxes_)
        things.take(box);
    std::ranges::stable_sort(labels_, {}, &PlacedLabel::rank);
    for (const PlacedLabel& label : labels_) {
        SketchPrimitive& text = primitives_[label.shape];
        if (!isOnCanvas(options_, label.point.x, label.point.y))
            continue;
        const HalfSize size = halfSizeOf(text);
        const auto boxAt = [&size](PlanPoint place) {
            return boxAround(place.x, place.y, size.width, size.height);
        };
        std::vector<PlanPoint> places{{text.x, text.y}};
        if (label.rank != LabelRank::Fixed)
            places = placesBeside(label.point, label.lift, size);
        for (PlanPoint& place : places)
            place = placeOnCanvas(place, size, options_);
        auto place = std::ranges::find_if(places, [&](PlanPoint middle) {
            return names.isFree(boxAt(middle)) && things.isFree(boxAt(middle));
        });
        if (place == places.end() && label.rank == LabelRank::Hazard)
            place =
                std::ranges::find_if(places, [&](PlanPoint middle) { return names.isFree(boxAt(middle)); });
        if (place == places.end()) {
            text.text.clear(); // better than unreadable
            continue;
        }
        text.x = place->x;
        text.y = place->y;
        names.take(boxAt(*place));
    }
}
