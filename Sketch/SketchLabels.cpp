/*
 * Finds the wording of texts and places for them on the canvas. addLabel stores a text at a first
 * guess and notes in labels_ what it belongs to; resolveLabelOverlaps later goes through these
 * notes and moves, empties or lowers the texts. It has to run once labels_, occupiedBoxes_ and
 * routePaths_ are complete, since it reads them a single time. In between primitives_ must keep
 * its order, because the notes refer to it by index. The boxes tested rest on letterCount, so they
 * are estimates.
 */
#include "Core/Configuration/BaseLocalizationManager.h"
#include "Sketch/SketchScene.h"

#include <algorithm>
#include <array>
#include <bitset>

namespace {
// Changes ASCII letters alone, whatever the locale, so the bytes of other UTF-8 characters stay as
// they are.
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
    // A letter counts as 0.6 of the text size and a line as 1.2: "rock" at size 10 is 24 wide and
    // 12 high, which gives 12 and 6 here.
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
    // The lower bound is applied last, so a text wider than the canvas begins at the left border
    // and runs out at the right one. std::clamp would be undefined there, as its bounds would be
    // crossed.
    return {std::max(std::min(middle.x, options.width - size.width), size.width),
            std::max(std::min(middle.y, options.height - size.height), size.height)};
}

// Where the middle of a text can stand beside a point, the best first. The lift keeps it clear of the symbol
// there. A hazard's name rather goes farther away than over something else.
std::vector<PlanPoint> placesBeside(const PlacedLabel& label, const HalfSize& size) {
    const PlanPoint point = label.point;
    const double lift = label.lift;
    // The gap beside the point equals the one above it. With a lift of 14 and a half size of 12 by
    // 6 the middle is 14 away above and 20 away aside, which leaves 8 up to the text's edge in
    // both cases.
    const double line = 2 * size.height, up = lift > 0 ? lift : line, aside = size.width + up - size.height;
    const PlanPoint above{0, -up}, below{0, up}, right{aside, 0}, left{-aside, 0};
    // These are offsets from the point until the last loop. resolveLabelOverlaps relies on their
    // order: with a lift, four places beside the point come first, then the four around the thing.
    std::vector<PlanPoint> places =
        lift > 0 ? std::vector{above, right, left, below} : std::vector{{0, 0}, above, below, right, left};
    // A box whose left is below its right means that the label names something large.
    if (const CanvasBox& thing = label.thing; thing.left < thing.right) {
        const double x = (thing.left + thing.right) / 2 - point.x,
                     y = (thing.top + thing.bottom) / 2 - point.y;
        places.insert(places.end(), {{x, thing.top - size.height - point.y},
                                     {x, thing.bottom + size.height - point.y},
                                     {thing.right + size.width - point.x, y},
                                     {thing.left - size.width - point.x, y}});
    }
    // Diagonal places, where the text begins or ends at the x of the point.
    for (const double y : {-up, up})
        for (const double x : {size.width, -size.width})
            places.push_back({x, y});
    // A step is half a line. From 14, with a half height of 6, a hazard also tries 20, 26, 32 and
    // 38 on both sides, other labels just 20.
    for (int step = 1; step <= (label.rank == LabelRank::Hazard ? 4 : 1); ++step)
        for (const double y : {-up - step * size.height, up + step * size.height})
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
        // A box is stored under each tile that it touches, so two boxes that overlap on the canvas
        // share a tile, and isFree need not look any farther.
        forEachTile(box, [&](size_t tile) { boxes_[tile].push_back(box); });
    }
    bool isFree(const CanvasBox& box) const {
        bool isFree = true;
        // The walk over the tiles can't be left early, so after a hit the flag skips the remaining
        // comparisons. A box beyond the canvas reaches no tile and counts as free.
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
            // What sticks out of the canvas falls into the border tiles. On a canvas 1000 wide, a
            // box from 480 to 520 touches columns 14 to 16.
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

// The cells of the canvas through which routes lead. A letter is higher than a cell.
class RouteCells {
public:
    explicit RouteCells(const SketchOptions& options)
        : cellWidth_(options.width / cellsPerSide), cellHeight_(options.height / cellsPerSide) {}

    void add(const CanvasPath& route) {
        // The path holds x and y in turn, and i is at the y of a segment's end. Fewer than two
        // points add nothing.
        for (size_t i = 3; i < route.size(); i += 2) {
            const double x = route[i - 3] / cellWidth_, y = route[i - 2] / cellHeight_;
            const double dx = route[i - 1] / cellWidth_ - x, dy = route[i] / cellHeight_ - y;
            // Enough steps that none is longer than a cell in either direction: 2.5 cells across
            // and 1 down take 3. The limit of 1024 bounds the work for a route that leads far off
            // the canvas, which is then sampled more coarsely.
            const double steps =
                std::ceil(std::min(std::max(std::abs(dx), std::abs(dy)), 4.0 * cellsPerSide));
            for (double step = 0; step <= steps; ++step) {
                // Without steps both ends coincide, and the division would be 0 / 0.
                const double part = steps > 0 ? step / steps : 0, column = x + part * dx, row = y + part * dy;
                // Has to precede the casts, which are undefined for numbers that size_t can't
                // hold.
                if (column >= 0 && row >= 0 && column < cellsPerSide && row < cellsPerSide)
                    cells_.set(static_cast<size_t>(row) * cellsPerSide + static_cast<size_t>(column));
            }
        }
    }
    bool isCrossedBy(const CanvasBox& box) const {
        const auto cellAt = [](double position) {
            return static_cast<size_t>(std::clamp(position, 0.0, cellsPerSide - 1.0));
        };
        for (size_t row = cellAt(box.top / cellHeight_); row <= cellAt(box.bottom / cellHeight_); ++row)
            for (size_t column = cellAt(box.left / cellWidth_); column <= cellAt(box.right / cellWidth_);
                 ++column)
                if (cells_[row * cellsPerSide + column])
                    return true;
        return false;
    }

private:
    static constexpr size_t cellsPerSide = 256;

    const double cellWidth_;
    const double cellHeight_;
    std::bitset<cellsPerSide * cellsPerSide> cells_;
};
} // namespace

std::string localizedOrFallback(const NN<BaseString>& key, std::string_view fallback) {
    // A result equal to its key is taken to mean that there is no translation.
    const NN<BaseString> text = BaseLocalizationManager::localize(key);
    return std::string(text->text() == key->text() ? fallback : text->text());
}

std::string symbolLabel(std::string_view kind) {
    return localizedOrFallback(kindKey("BRIEFING_SYMBOL_", kind), prettyKind(kind));
}

bool beginsWideCharacter(char byte) {
    return static_cast<uint8_t>(byte) >= 0xE3 && static_cast<uint8_t>(byte) < 0xF0; // from U+3000 on
}

// As wide as in the pages' font, to a tenth. The first byte of a character tells its script: Cyrillic is
// wide, too.
double letterCount(std::string_view text) {
    constexpr std::string_view narrow = " ijltfI.,:;'!|()-", wide = "mwMW";
    double count = 0;
    for (const char character : text) {
        const auto byte = static_cast<uint8_t>(character);
        // Bytes that continue a UTF-8 character count 0, so its first byte stands for the whole.
        // "Tim" is 1 + 0.6 + 1.5 = 3.1.
        count += (byte & 0xC0) == 0x80                              ? 0
                 : narrow.find(character) != std::string_view::npos ? 0.6
                 : wide.find(character) != std::string_view::npos   ? 1.5
                 : byte >= 0xD0 && byte <= 0xD3                     ? 1.12
                 : beginsWideCharacter(character)                   ? 2
                                                                    : 1;
    }
    return count;
}

CanvasBox textBox(const SketchPrimitive& text) {
    // Takes x and y as the middle of the text, so it doesn't fit one that is anchored at its
    // start.
    const auto [halfWidth, halfHeight] = halfSizeOf(text);
    return boxAround(text.x, text.y, halfWidth, halfHeight);
}

std::string SketchScene::itemKindLabel(std::string_view kind) const {
    const NN<BaseString> key = kindKey("BRIEFING_KIND_", kind);
    const PN<BaseDictionary> strings = BaseDictionary::dictionaryForKey(renderOptions(), "strings");
    // The host's wording comes first, then the translation, then the kind itself made readable.
    for (const NN<BaseString>& name : {BaseString::stringWithText(kind), key}) // hosts send either
        if (const PN<BaseString> text = asBaseString(BaseDictionary::objectForKey(strings, name)))
            return std::string(text->text());
    return localizedOrFallback(key, prettyKind(kind));
}

void SketchScene::addLabel(SketchLabel label) {
    if (label.text.empty())
        return;
    // The text starts above its point by the lift, while the note below keeps the point itself,
    // from which other places are measured.
    SketchPrimitive text = makeTextPrimitive(label.x, label.y - label.lift, std::move(label.text), label.size,
                                             SketchColors::ink);
    text.isBold = label.isBold;
    text.halo = SketchColors::white;
    text.item = std::move(label.item);
    text.opacity = label.opacity;
    // The name of something out of view is not pulled into it.
    if (isOnCanvas(options_, label.x, label.y)) {
        const PlanPoint place = placeOnCanvas({text.x, text.y}, halfSizeOf(text), options_);
        text.x = place.x;
        text.y = place.y;
    }
    // This is the index that the text gets when it is added below, so the note has to come before
    // that. Droppable wins over hazard, and hazard over bold.
    labels_.push_back({.shape = primitives_.size(),
                       .point = {label.x, label.y},
                       .lift = label.lift,
                       .thing = label.thing,
                       .rank = label.isDroppable ? LabelRank::Fixed
                               : label.isHazard  ? LabelRank::Hazard
                               : label.isBold    ? LabelRank::Name
                                                 : LabelRank::Figure});
    addPrimitive(std::move(text), {.layer = SketchLayer::labels});
}

void SketchScene::resolveLabelOverlaps() {
    if (labels_.empty())
        return;
    // Kept apart because a hazard's name may in the end cover a thing, but not another name.
    TakenPlaces things(options_), names(options_);
    for (const CanvasBox& box : occupiedBoxes_)
        things.take(box);
    RouteCells routes(options_);
    for (const CanvasPath& route : routePaths_)
        routes.add(route);
    // Ranks that come first in LabelRank choose first, and within a rank the order of adding
    // stays. Sorting the notes leaves their indices into primitives_ valid.
    std::ranges::stable_sort(labels_, {}, &PlacedLabel::rank);
    for (const PlacedLabel& label : labels_) {
        SketchPrimitive& text = primitives_[label.shape];
        // Such a text stays where it is and takes no room from others.
        if (!isOnCanvas(options_, label.point.x, label.point.y))
            continue;
        const HalfSize size = halfSizeOf(text);
        const bool isLarge = label.thing.left < label.thing.right;
        const auto boxAt = [&size](PlanPoint place) {
            return boxAround(place.x, place.y, size.width, size.height);
        };
        // A fixed label has no choice but the place that addLabel gave it.
        std::vector<PlanPoint> places{{text.x, text.y}};
        if (label.rank != LabelRank::Fixed)
            places = placesBeside(label, size);
        // Done before the tests, so that they judge the place where the text will really stand.
        for (PlanPoint& place : places)
            place = placeOnCanvas(place, size, options_);
        const auto isFree = [&](PlanPoint middle) {
            return names.isFree(boxAt(middle)) && things.isFree(boxAt(middle));
        };
        // Near another symbol it would seem to be the name of that.
        const auto isNearOthers = [&](PlanPoint middle) {
            const PlanPoint own = label.point;
            CanvasBox box = boxAt(middle);
            if (isLarge) { // it has no symbol of its own
                const double reach = 2 * size.height;
                return !things.isFree(
                    {box.left - reach, box.top - reach, box.right + reach, box.bottom + reach});
            }
            // A text in the row of its symbol is widened on the far side alone, since on the near
            // side its own symbol would be found. Above or below it, both sides are widened.
            const bool isInRow = std::abs(middle.y - own.y) < size.height; // with its own symbol
            if (!isInRow || middle.x < own.x)
                box.left -= 2 * size.height;
            if (!isInRow || middle.x > own.x)
                box.right += 2 * size.height;
            // A text above or below could also seem to belong to a symbol in the row of its point.
            // That row is searched outside the lift: with the point at x 100, a lift of 14 and a
            // box from 70 to 130, from 70 to 86 and from 114 to 130.
            const auto isTaken = [&](double left, double right) {
                return left < right &&
                       !things.isFree({left, own.y - size.height, right, own.y + size.height});
            };
            return !things.isFree(box) || (!isInRow && (isTaken(box.left, own.x - label.lift) ||
                                                        isTaken(own.x + label.lift, box.right)));
        };
        auto place = places.end();
        if (label.lift > 0) { // others belong where they are
            // The strict search covers what placesBeside lists ahead of its diagonals.
            const auto last = places.begin() + (isLarge ? 8 : 4);
            place = std::find_if(places.begin(), last, [&](PlanPoint middle) {
                return isFree(middle) && !isNearOthers(middle) && !routes.isCrossedBy(boxAt(middle));
            });
            if (place == last)
                place = places.end();
        }
        // The second search puts up with routes and with neighbouring symbols, as long as nothing
        // is covered.
        if (place == places.end())
            place = std::ranges::find_if(places, isFree);
        if (place == places.end() && label.rank == LabelRank::Hazard)
            place =
                std::ranges::find_if(places, [&](PlanPoint middle) { return names.isFree(boxAt(middle)); });
        if (place == places.end()) {
            if (label.rank == LabelRank::Fixed) {
                text.text.clear(); // better than unreadable
                // An emptied text takes no room from the labels after it.
                continue;
            }
            place = places.begin(); // what the user wrote stays, but covers no other name
            text.key.order = -1;
        }
        text.x = place->x;
        text.y = place->y;
        // Labels after this one have to avoid it, even if it found no free place itself.
        names.take(boxAt(*place));
    }
}
