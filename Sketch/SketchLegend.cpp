/*
 * Works in two stages that are linked by the scene's options. makeRoomForLegend measures the
 * legend, divides the canvas and stores the map's share as mapRoom. renderDecorations draws later,
 * and placeLegend reads mapRoom to see whether the legend has a strip of its own or must look for
 * a spot on the map. Both stages take their sizes from layOut, so measured and drawn legend follow
 * the same rules. The scale bar, north arrow and ruler reserve their boxes before the legend is
 * placed.
 */
#include "Sketch/SketchScene.h"
#include "Sketch/SketchSights.h"
#include "Sketch/SketchSymbols.h"

#include <algorithm>
#include <array>

// What explains the map, in the part of the canvas in view: the legend, the scale bar, the north arrow and,
// in three dimensions, a ruler for depths.

namespace {
constexpr double margin = 12;
constexpr double smallViewport = 480; // pixels, below which there is room for depths only
constexpr size_t maximumSymbols = 12;
constexpr DrawKey decorations{.layer = SketchLayer::decorations};

// Where an entry stands: depths by themselves, then all others.
constexpr double natureKey = 1000;
// Depth entries have the depth itself as their key, so sorting puts depths first, then the natures
// of a relief, then drawn areas. keepSomeDepths, too, tells depths by a key below natureKey.
constexpr double areaKey = 1500;
// Symbols and routes are appended after the sorting.
constexpr double symbolKey = 2000;
// Also tells renderSwatch to draw a line instead of a box.
constexpr double routeKey = 3000;

struct LegendEntry {
    std::string label;
    SketchColor color;
    double key;
    // A view, so the name that it points to must outlive the legend. Empty for entries that are
    // explained by their colour.
    std::string_view symbol = {};
};

// The entries in columns, one filled after the other.
struct Legend {
    // Seven entries at four rows per column make two columns, and a height of four rows.
    double width() const { return std::ceil(count() / rowsPerColumn) * columnWidth; }
    double height() const { return std::min(count(), rowsPerColumn) * rowHeight; }
    double count() const { return static_cast<double>(entries.size()); }
    // The padding is smaller at the right because a column already ends in a gap.
    CanvasBox box() const { return {left - 6, top - 5, left + width() + 1, top + height() + 3}; }

    std::vector<LegendEntry> entries;
    double left = 0; // of the first entry
    double top = 0;
    double rowHeight;
    double columnWidth = 0;
    double rowsPerColumn = 1; // a whole number
};

CanvasPath boxPath(double left, double top, double right, double bottom) {
    return {left, top, right, top, right, bottom, left, bottom};
}

class Decorations {
public:
    // Keeps references into the scene, so it must not outlive it.
    explicit Decorations(SketchScene& scene)
        : scene_(scene), content_(scene.content()), viewport_(scene.options().viewport),
          textSize_(scene.options().textSize), smallSize_(0.85 * scene.options().textSize) {}

    void render() {
        renderScaleBar();
        renderNorthArrow();
        // Drawn unless the view sets "depth_ruler" to false; a map seen from above has no use for
        // it.
        if (scene_.options().isIso() && dictionaryBool(scene_.view(), "depth_ruler", true))
            renderDepthRuler();
        renderLegend(); // where the others leave room
    }

    struct Division {
        CanvasBox legend{};
        CanvasBox map;
    };
    // The legend beside the map or above it, where the map stays larger. Where either would take half of its
    // scale the legend lies on the map, as on a screen.
    Division divideCanvas() const {
        const double width = scene_.options().width, height = scene_.options().height;
        const auto divide = [&](LegendPlace place) {
            // Laid out for its size alone. The strip begins at the corner of the canvas and
            // includes the margin.
            const Legend legend = layOut(place, LegendDetail::Full);
            const double right = margin + legend.width(), bottom = margin + legend.height();
            const double arrow = margin + 3 * textSize_; // the north arrow stands in the other corner
            // Beside the legend, the map gives up the arrow's width at the right. Below it, the
            // strip is at least as high as the arrow: with a text size of 12 that is 48, so a
            // legend that ends at 32 still lets the map start at 48.
            return Division{{0, 0, right, bottom},
                            place == LegendPlace::Side
                                ? CanvasBox{right, 0, width - arrow, height}
                                : CanvasBox{0, std::max(bottom, arrow), width, height}};
        };
        const auto mapScale = [&](const Division& division) {
            // The scale at which the content fits both ways: 800 by 600 pixels for 100 by 100 m
            // give 6 pixels per metre.
            return std::min(division.map.width() / content_.width, division.map.height() / content_.height);
        };
        const Division side = divide(LegendPlace::Side), top = divide(LegendPlace::Top);
        const Division whole{.map = {0, 0, width, height}};
        // With equal scales the legend goes to the side.
        const Division& larger = mapScale(side) < mapScale(top) ? top : side;
        // If the whole canvas allows a scale of 8 and the better division just 3, the legend lies
        // on the map. Then its box is empty and the map starts at 0, 0, by which placeLegend
        // recognizes the case.
        return mapScale(larger) < 0.5 * mapScale(whole) ? whole : larger;
    }

private:
    // The legend

    enum class LegendPlace : uint8_t { Side, Top };
    enum class LegendDetail : uint8_t { Full, SomeDepths };

    std::vector<LegendEntry> entries(LegendDetail detail) const {
        std::vector<LegendEntry> entries = content_.hasSeabed() ? reliefEntries() : bandEntries();
        // Areas of one kind share a label, so the first of them gives the entry its colour.
        for (const SketchArea& area : content_.natureAreas)
            if (!area.kind.empty() && area.kind != "water")
                addOnce(entries,
                        {scene_.itemKindLabel(area.kind),
                         scene_.fillStyleColor(area.kind, content_.bottomDepth, borrow(area.style.get())),
                         areaKey});
        // The areas have one key in common; a stable sort leaves them in the order in which they
        // were added.
        std::stable_sort(entries.begin(), entries.end(),
                         [](const LegendEntry& a, const LegendEntry& b) { return a.key < b.key; });

        // A small viewport shortens the legend even where the full one is asked for.
        const bool isCompact = detail == LegendDetail::SomeDepths || isSmall();
        // A small picture in space has no room to spare, and its ruler tells the depths.
        if (isCompact && scene_.options().isIso() && scene_.options().isOnPaper)
            return {};
        if (isCompact)
            keepSomeDepths(entries);
        // A single colour has nothing to be told apart from. As this precedes the symbols, it goes
        // even if some of them follow.
        if (entries.size() == 1)
            entries.clear();
        if (!isCompact)
            addSymbolsAndRoute(entries);
        return entries;
    }

    bool mustBeFull() const { return dictionaryBool(scene_.renderOptions(), "full_legend", false); }
    bool isSmall() const {
        // The shorter side decides: 800 by 400 is small. The "full_legend" option overrides that.
        return std::min(viewport_.width(), viewport_.height()) < smallViewport && !mustBeFull();
    }

    std::vector<LegendEntry> reliefEntries() const {
        std::vector<LegendEntry> entries;
        const auto addDepth = [&](double depth) {
            entries.push_back({scene_.depthLabelText(depth), scene_.depthColor(depth), depth});
        };
        const DepthRange range = content_.seabed.depthRange();
        const std::vector<double> levels = seabedContourLevels(range.minimum, range.maximum);
        // The stride is a fifth of the count, rounded up, which leaves at most five levels: 12 of
        // them give a stride of 3 and the indices 0, 3, 6 and 9.
        for (size_t i = 0; i < levels.size(); i += std::max<size_t>(1, (levels.size() + 4) / 5))
            addDepth(levels[i]);
        // The greatest depth is added unless the last contour is less than a metre away: after a
        // contour at 24 m, 24.5 is left out and 25 is added.
        if (levels.empty() || range.maximum - levels.back() >= 1)
            addDepth(range.maximum);

        std::array<bool, seabedNatureCount> isThere{};
        // Marks what occurs first, so that a nature gets one entry however often it is found.
        for (const SeabedNature nature : content_.seabed.nature)
            isThere[static_cast<size_t>(nature)] = true;
        // Code 0 gets no entry.
        for (unsigned code = 1; code < seabedNatureCount; ++code) {
            if (!isThere[code])
                continue;
            const std::string_view kind = seabedNatureName(static_cast<SeabedNature>(code));
            // One colour has to stand for a nature at different depths, so that at half of the
            // greatest depth is shown. The code in the key keeps the natures in a fixed order.
            entries.push_back({scene_.itemKindLabel(kind), scene_.fillStyleColor(kind, 0.5 * range.maximum),
                               natureKey + code});
        }
        return entries;
    }

    std::vector<LegendEntry> bandEntries() const {
        std::vector<LegendEntry> entries;
        for (const DepthBand& band : content_.bands) {
            if (band.isOpenWater && scene_.isOnPicture())
                continue;
            const bool hasKind = !band.kind.empty() && band.kind != "water";
            // A band with a kind is named by that instead of its depth, so several of one kind
            // become a single entry. Its key is still the depth: it is sorted among the depths and
            // survives keepSomeDepths.
            addOnce(entries, {hasKind ? scene_.itemKindLabel(band.kind) : scene_.depthLabelText(band.depth()),
                              band.color, band.depth()});
        }
        return entries;
    }

    static void addOnce(std::vector<LegendEntry>& entries, LegendEntry entry) {
        // Compares labels alone, so the first entry with a label keeps its colour and key.
        if (std::none_of(entries.begin(), entries.end(),
                         [&](const LegendEntry& other) { return other.label == entry.label; }))
            entries.push_back(std::move(entry));
    }

    // At most four, the last one among them. Land doesn't take the place of one.
    static void keepSomeDepths(std::vector<LegendEntry>& entries) {
        std::erase_if(entries, [](const LegendEntry& entry) {
            return entry.key >= natureKey || entry.key == usualDepthOfLand;
        });
        // Keeps every second entry and the last one until few enough are left: nine become five
        // and then three, six become four.
        while (entries.size() > 4) {
            std::vector<LegendEntry> kept;
            for (size_t i = 0; i < entries.size(); ++i)
                if (i % 2 == 0 || i + 1 == entries.size())
                    kept.push_back(std::move(entries[i]));
            entries = std::move(kept);
        }
    }

    void addSymbolsAndRoute(std::vector<LegendEntry>& entries) const {
        size_t count = 0;
        // Goes by the list of kinds, so the entries follow its order and not that of the marks.
        for (const std::string_view kind : sketchSymbolKinds())
            if (kind != "poi" && count < maximumSymbols && // numbered points need no legend
                std::any_of(content_.marks.begin(), content_.marks.end(), [&](const SketchMark& mark) {
                    return mark.type == SketchMarkType::Symbol && mark.kind == kind;
                })) {
                entries.push_back({symbolLabel(kind), SketchColors::ink, symbolKey, kind});
                ++count;
            }
        if (std::any_of(content_.lines.begin(), content_.lines.end(),
                        [](const SketchLine& line) { return line.type == SketchLineType::Route; }))
            entries.push_back(
                {localizedOrFallback("BRIEFING_ROUTE"_S, "Route"), SketchColors::route, routeKey});
    }

    Legend layOut(LegendPlace place, LegendDetail detail) const {
        Legend legend{.entries = entries(detail),
                      .left = viewport_.left + margin,
                      .top = viewport_.top + margin,
                      .rowHeight = 1.7 * smallSize_};
        // The longest label sets the width of the columns, which are all equally wide.
        for (const LegendEntry& entry : legend.entries)
            legend.columnWidth = std::max(legend.columnWidth, 0.55 * smallSize_ * letterCount(entry.label));
        // Half a text size separates swatch and label, and a whole one follows the label.
        legend.columnWidth += 1.5 * smallSize_ + swatchWidth();
        if (place == LegendPlace::Side) {
            // A column takes up to 0.6 of the height: 600 pixels and rows of 17 give 21 rows. In a
            // low viewport it still gets four.
            legend.rowsPerColumn = std::max(4.0, std::floor(0.6 * viewport_.height() / legend.rowHeight));
        } else {
            const double room = viewport_.width() - 2 * margin - 4 * textSize_; // beside the north arrow
            const double columns = std::max(1.0, std::floor(room / legend.columnWidth));
            // As many rows as the columns that fit require: 7 entries in 3 columns take 3. The
            // minimum of 1 keeps width() from dividing 0 by 0 for an empty legend.
            legend.rowsPerColumn = std::max(1.0, std::ceil(legend.count() / columns));
        }
        return legend;
    }
    double swatchWidth() const { return 1.6 * smallSize_; }

    // On the map it stands in a corner, or else at a border, where it hides the least. If symbols or routes
    // are everywhere, a smaller one has to do.
    Legend placeLegend() const {
        // Set by makeRoomForLegend if the map gave way. Then the place is settled and needs no
        // search.
        const CanvasBox& room = scene_.options().mapRoom;
        if (room.top > 0 || room.left > 0) // beside the map
            return layOut(room.top > 0 ? LegendPlace::Top : LegendPlace::Side, LegendDetail::Full);

        const SketchSights sights(scene_, viewport_);
        Legend best;
        // A candidate must be strictly better than the best so far, so among equals the one tried
        // first wins: the full legend before the short one, the tall one before the wide one,
        // corners before other places.
        double least = INFINITY;
        for (const LegendDetail detail : {LegendDetail::Full, LegendDetail::SomeDepths}) {
            // The short legend is tried if even the best full one covers something important,
            // unless the full one is required.
            if (detail == LegendDetail::SomeDepths && (least < SketchSights::important || mustBeFull()))
                break;
            for (const LegendPlace place : {LegendPlace::Side, LegendPlace::Top}) {
                Legend legend = layOut(place, detail);
                const double roomToRight = viewport_.right - margin - legend.left - legend.width();
                const double roomBelow = viewport_.bottom - margin - legend.top - legend.height();
                // Kept aside because the loops below move the legend itself.
                const PlanPoint corner{legend.left, legend.top};
                // One step gives the four corners, four steps give the quarter points of the
                // borders as well.
                for (const int steps : {1, 4})
                    for (int column = 0; column <= steps; ++column)
                        for (int row = 0; row <= steps; ++row) {
                            // Skips the inside of the viewport: of the four steps, column 1 with
                            // row 2 is left out and column 0 with row 2 is tried.
                            if (column % steps != 0 && row % steps != 0)
                                continue;
                            // A legend larger than the viewport has negative room, so it stays at
                            // the left margin instead of moving out.
                            legend.left = corner.x + std::max(roomToRight, 0.0) * column / steps;
                            legend.top = corner.y + std::max(roomBelow, 0.0) * row / steps;
                            if (const double weight = sights.weightUnder(legend.box(), least);
                                weight < least) {
                                least = weight;
                                best = legend;
                            }
                        }
            }
        }
        return best;
    }

    void renderLegend() {
        const Legend legend = placeLegend();
        // Without entries not even the empty box is drawn or reserved.
        if (legend.entries.empty())
            return;
        const CanvasBox outline = legend.box();
        SketchPrimitive& box = scene_.addPrimitive(
            makePolygonPrimitive({boxPath(outline.left, outline.top, outline.right, outline.bottom)},
                                 SketchColors::white),
            decorations);
        scene_.reserveBox(outline);
        box.opacity = 0.9;
        box.stroke = SketchColors::frame;
        box.strokeWidth = 0.6;

        for (size_t i = 0; i < legend.entries.size(); ++i) {
            // Columns are filled from the top: with four rows, entry 5 stands in column 1 and row
            // 1, both counted from 0.
            const double column = std::floor(static_cast<double>(i) / legend.rowsPerColumn);
            const double row = static_cast<double>(i) - column * legend.rowsPerColumn;
            const double x = legend.left + column * legend.columnWidth,
                         y = legend.top + row * legend.rowHeight;
            // About the middle of a colour box, which is 0.75 of a row high, so that symbols,
            // lines and labels align with it.
            const double middle = y + 0.38 * legend.rowHeight;
            renderSwatch(legend.entries[i], x, y, middle, swatchWidth(), legend.rowHeight);
            addText(x + swatchWidth() + 0.5 * smallSize_, middle, legend.entries[i].label, smallSize_)
                .anchor = TextAnchor::Start;
        }
    }

    void renderSwatch(const LegendEntry& entry, double x, double y, double middle, double width,
                      double rowHeight) {
        if (!entry.symbol.empty()) {
            scene_.addPrimitives(drawSketchSymbol({.kind = entry.symbol,
                                                   .x = x + width / 2,
                                                   .y = middle,
                                                   .size = 0.85 * rowHeight,
                                                   .rotation = entry.symbol == "current" ? 90.0 : 0.0,
                                                   .strength = 0.5}),
                                 decorations);
        } else if (entry.key == routeKey) {
            // The line keeps a width of 2 even with small texts, so that its colour can be made
            // out.
            addLine({x, middle, x + width, middle}, std::max(0.25 * textSize_, 2.0)).stroke = entry.color;
        } else {
            SketchPrimitive& box = scene_.addPrimitive(
                makePolygonPrimitive({boxPath(x, y, x + width, y + 0.75 * rowHeight)}, entry.color),
                decorations);
            box.stroke = scaleColor(entry.color, 0.7);
            box.strokeWidth = 0.5;
        }
    }

    // The other decorations

    void renderScaleBar() {
        // niceStep gets 22 % of the viewport's width in metres: 1000 pixels at a scale of 2 are
        // 110 m. Its result is converted back to pixels, so that bar and figure agree.
        const double length = niceStep(0.22 * viewport_.width() / scene_.camera().scale);
        const double width = length * scene_.camera().scale, height = std::max(0.4 * smallSize_, 3.0);
        const double left = viewport_.left + margin, bottom = viewport_.bottom - margin;
        // Two halves, from 0 to 0.5 in ink and from 0.5 to 1 in white.
        for (const auto& [from, color] : {std::pair(0.0, SketchColors::ink), {0.5, SketchColors::white}}) {
            SketchPrimitive& half =
                scene_.addPrimitive(makePolygonPrimitive({boxPath(left + from * width, bottom - height,
                                                                  left + (from + 0.5) * width, bottom)},
                                                         color),
                                    decorations);
            half.stroke = SketchColors::ink;
            half.strokeWidth = 0.8;
        }
        // Includes the figures above the bar and some room at the right, as the second figure
        // reaches beyond its end.
        scene_.reserveBox({left, bottom - height - 1.3 * smallSize_, left + width + 2 * smallSize_, bottom});
        const double y = bottom - height - 0.7 * smallSize_;
        addText(left, y, "0", smallSize_).halo = SketchColors::white;
        addText(left + width, y, scene_.distanceLabelText(length), smallSize_).halo = SketchColors::white;
    }

    void renderNorthArrow() {
        // Taken at the middle of the content. A bearing of 30 is passed as -30; a sketch that
        // isn't georeferenced counts as pointing north.
        const double angle = scene_.screenBearing({content_.width / 2, content_.height / 2, 0},
                                                  content_.isGeoreferenced ? -content_.bearing : 0);
        const double x = viewport_.right - margin - 1.2 * textSize_;
        const double y = viewport_.top + margin + 2.2 * textSize_;
        const double reach = 1.2 * textSize_;
        scene_.reserveBox({x - reach, y - reach, x + reach, y + reach});
        for (SketchPrimitive& shape : drawSketchSymbol({.kind = "current",
                                      .x = x,
                                      .y = y,
                                      .size = 2.2 * textSize_,
                                      .rotation = angle,
                                      .strength = 1})) {
            // The arrow is borrowed from the symbol for a current, so its fill is replaced.
            shape.fill = SketchColors::ink;
            scene_.addPrimitive(std::move(shape), decorations);
        }
        // At an angle of 0 the letter stands straight above the arrow, at 90 to the right of it.
        // That is outside the box reserved above, so it reserves one of its own.
        SketchPrimitive& north = addText(x + 1.9 * textSize_ * std::sin(radians(angle)),
                                         y - 1.9 * textSize_ * std::cos(radians(angle)), "N", textSize_);
        north.isBold = true;
        north.halo = SketchColors::white;
        scene_.reserveBox(textBox(north));
    }

    // Along the corner of the frame that lies farthest to the right.
    void renderDepthRuler() {
        PlanPoint corner{0, 0};
        // Compares the projected corners, because the one at the right depends on how the view is
        // turned.
        for (const PlanPoint other :
             {PlanPoint{content_.width, 0}, {content_.width, content_.height}, {0, content_.height}})
            if (placeOf(other, 0).x > placeOf(corner, 0).x)
                corner = other;

        const double shift = 0.5 * textSize_, depth = content_.bottomDepth;
        const ScreenPoint top = placeOf(corner, 0), bottom = placeOf(corner, depth);
        addLine({top.x + shift, top.y, bottom.x + shift, bottom.y}, 0.6);
        // Four text sizes leave room for the figures beside the ruler.
        scene_.reserveBox({top.x, top.y - smallSize_, top.x + shift + 4 * smallSize_, bottom.y + smallSize_});
        const double step = niceStep(0.25 * depth);
        double roomForText = top.y; // begins there: some figures are left out of a low ruler
        // Multiplying avoids adding up rounding errors, and the tolerance saves the last mark: in
        // doubles 3 * 0.1 is slightly more than 0.3.
        for (int i = 0; i * step <= depth + 1e-6 * step; ++i) {
            const ScreenPoint place = placeOf(corner, i * step);
            addLine({place.x + shift, place.y, place.x + shift + 5, place.y}, 0.6);
            // The tick stays, but its figure would run into the one above. With a smallSize_ of 10
            // and ticks 6 pixels apart, every second tick gets a figure.
            if (place.y < roomForText)
                continue;
            roomForText = place.y + smallSize_;
            SketchPrimitive& text =
                addText(place.x + shift + 8, place.y, scene_.depthLabelText(i * step), 0.9 * smallSize_);
            text.anchor = TextAnchor::Start;
            text.halo = SketchColors::white;
        }
    }

    ScreenPoint placeOf(PlanPoint point, double depth) const {
        // Depths count downwards and the scene's elevations upwards, hence the sign.
        return scene_.projectPoint({point.x, point.y, -depth});
    }
    SketchPrimitive& addText(double x, double y, std::string text, double size) {
        // The reference lets callers set halo, anchor or weight on the text after it is added.
        return scene_.addPrimitive(makeTextPrimitive(x, y, std::move(text), size, SketchColors::ink),
                                   decorations);
    }
    SketchPrimitive& addLine(CanvasPath path, double width) {
        return scene_.addPrimitive(makePolylinePrimitive(std::move(path), SketchColors::ink, width),
                                   decorations);
    }

    SketchScene& scene_;
    const SketchContent& content_;
    const CanvasBox& viewport_;
    const double textSize_;
    const double smallSize_; // of the legend's texts
};
} // namespace

void SketchScene::renderDecorations() {
    Decorations(*this).render();
}

void SketchScene::makeRoomForLegend() {
    // The size of the legend depends on its entries, so the scene's content and viewport must be
    // set by now.
    const auto [legend, map] = Decorations(*this).divideCanvas();
    reserveBox(legend);
    // Has to be stored before renderDecorations runs, or the legend is placed as if the map filled
    // the canvas.
    options_.mapRoom = map;
}
