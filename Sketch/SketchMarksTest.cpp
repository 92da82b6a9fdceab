/*
 * Checks what a sketch draws at single points: symbols, names, depth figures and photos. A scene
 * is built from JSON text for items, view and options, then rendered, by renderPointItems alone or
 * by render for the whole picture, and its shapes, reserved boxes and draw keys are compared with
 * worked-out values. In the flat view of sceneWithItems a point x, y lies at 12 + 4x, 412 - 4y on
 * the canvas, so [50, 50] is at 212 both ways. A smaller canvas y is higher up.
 */
#include "Sketch/SceneTest.h"

#include <gtest/gtest.h>

namespace {
// Finds the first shape with exactly this text. The result refers into the scene's own list, so
// use it before the scene changes or ends.
const SketchPrimitive& textShape(const SketchScene& scene, std::string_view text) {
    const auto found = std::find_if(scene.primitives().begin(), scene.primitives().end(),
                                    [&](const SketchPrimitive& shape) { return shape.text == text; });
    // A missing text fails the test by exception instead of dereferencing the end. The throw has
    // no type of its own, so the result is the found shape itself and not a copy.
    return found != scene.primitives().end() ? *found : throw std::runtime_error("no such text");
}
std::string textsOf(const SketchScene& scene) {
    std::string texts;
    // Shapes without a text leave no trace, not even a semicolon, so the result shows just the
    // texts and their order.
    for (const SketchPrimitive& shape : scene.primitives())
        texts += shape.text.empty() ? "" : shape.text + ";";
    return texts;
}
} // namespace

// A text size of 9 makes symbols 15.3 pixels large.
TEST(SketchMarks, nameThings) {
    SketchScene scene = sceneWithItems(R"(
        {"id": "s", "type": "symbol", "kind": "wreck", "point": [50, 50]}, {"id": "l", "type": "label", "text": "Here", "point": [25, 50]},
        {"type": "label", "text": "Wreck", "anchor": "s"}, {"type": "label", "text": "lost", "anchor": "l"},
        {"id": "m", "type": "area", "kind": "seagrass", "points": [[0, 0], [30, 0], [0, 30]]}, {"type": "label", "text": "Meadow", "anchor": "m"},
        {"type": "depth", "point": [1, 1], "depth": 12.4}, {"type": "depth", "point": [1, 1, 6]}, {"type": "depth", "point": [1, 1]})",
                                       "{}", R"({"units": "imperial"})");
    scene.renderPointItems();
    // "lost" is missing because its anchor is itself a label. 12.4 m / 0.3048 is 40.7, rounded to
    // 41 ft; the second figure takes its 6 m from the third coordinate, 19.7 or 20 ft. The third
    // item has no depth at all and gives no figure.
    EXPECT_EQ(textsOf(scene), "Here;Wreck;Meadow;41 ft;20 ft;");
    EXPECT_NEAR(textShape(scene, "Here").y, 212, 1e-9);
    // An anchored name stands one symbol size above the middle of its symbol, while "Here", with a
    // point of its own, is right on it.
    EXPECT_NEAR(textShape(scene, "Wreck").y, 212 - 15.3, 1e-9);
}

TEST(SketchMarks, standOnStemsInSpace) {
    constexpr char symbols[] =
        R"({"id": "w", "type": "symbol", "kind": "wreck", "rotation": 90, "point": [50, 50]},
        {"id": "c", "type": "symbol", "kind": "current", "point": [20, 50]})";
    SketchScene plan = sceneWithItems(symbols), space = sceneWithItems(symbols, R"({"kind": "iso"})");
    plan.renderPointItems();
    space.renderPointItems();
    const std::vector<SketchPrimitive> flat = shapesOf(plan, "w"), wreck = shapesOf(space, "w");
    ASSERT_EQ(flat.size(), 2U);
    // In the flat view a symbol belongs one sublayer higher than the one objects are drawn in, so
    // a wreck cannot cover it.
    EXPECT_EQ(flat[0].key.sublayer, plan.sublayerAboveBands() + 1);
    // Paths hold x and y in turn, so index 1 is the y of the first point. It lies half a symbol,
    // 15.3 / 2 = 7.65, above the middle.
    EXPECT_NEAR(flat[0].paths[0][1], 212 - 7.65, 1e-9); // turned to the east, its stern is up
    // The two shapes of the flat symbol, with the stem added before them.
    ASSERT_EQ(wreck.size(), 3U);
    // The stem's first point is its lower end: index 1 minus index 3 is its height, 1.3 * 15.3 =
    // 19.89 pixels.
    EXPECT_NEAR(wreck[0].paths[0][1] - wreck[0].paths[0][3], 1.3 * 15.3, 1e-9);
    EXPECT_EQ(wreck[1].key.layer, SketchLayer::overlay);
    EXPECT_EQ(shapesOf(space, "c").size(), 2U); // an arrow in its border, without a stem
}

// From the side a name stands over its symbol, in any language, and nowhere is it cut.
TEST(SketchMarks, haveTheirNamesInThePicture) {
    // Cyrillic and Greek letters take two bytes each in UTF-8, so these names would show a width
    // or a cut that is counted in bytes.
    for (const char* name : {"Entry", "Место погружения", "Σημείο εισόδου"})
        for (const char* kind : {"entry", "boat", "turtle", "current"}) {
            SketchScene scene = sceneWithItems(
                std::string(R"({"id": "s", "type": "symbol", "point": [50, 50], "kind": ")") + kind +
                    R"("}, {"type": "label", "anchor": "s", "text": ")" + name + R"("})",
                R"({"kind": "iso"})");
            scene.renderPointItems();
            // Names get their final places here, so this has to follow renderPointItems, which
            // adds them.
            scene.resolveLabelOverlaps();
            // The smallest y among the symbol's shapes, its stem included, is its upper edge.
            double top = INFINITY;
            for (const SketchPrimitive& shape : shapesOf(scene, "s"))
                top = std::min(top, canvasBox(shape).top);
            // The name stays centred over the projected point, so overlaps with its own symbol
            // must not push it sideways.
            EXPECT_NEAR(textShape(scene, name).x, scene.projectPoint({50, 50, 0}).x, 1e-9);
            EXPECT_LT(textShape(scene, name).y, top);
            // Above the symbol, yet by less than two text sizes, or it would no longer seem to
            // belong to it.
            EXPECT_GT(textShape(scene, name).y, top - 2 * 9);
        }
    SketchScene scene = sceneWithItems(R"({"type": "label", "text": "At the border", "point": [100, 100]},
                                          {"type": "label", "text": "Far away", "point": [900, 50]})");
    scene.renderPointItems();
    // Unmoved, its middle would be at 12 + 100 * 4 = 412 and its right half would pass the border
    // at 424. It is moved left by just enough to end there, at 0.3 * 9 pixels a letter for half
    // the width.
    EXPECT_NEAR(textShape(scene, "At the border").x, 424 - letterCount("At the border") * 0.3 * 9, 1e-9);
    // A point outside the picture keeps its place at 3612; pulling its name to the border would
    // mark a spot where nothing is.
    EXPECT_NEAR(textShape(scene, "Far away").x, 12 + 900 * 4, 1e-9);
}

// A house reef with 36 named things: each name stands at its symbol, free of all others, or lies under them.
// Those of hazards come first, though they are drawn last.
TEST(SketchMarks, haveReadableNames) {
    for (const char* name : {"Octopus", "Осьминог", "Χταπόδι"})
        for (const char* view : {"{}", R"({"kind": "iso"})"}) {
            std::string items = R"({"type": "area", "depth": 8, "points": [[0, 0], [100, 0], [100, 100]]})";
            // Six columns 16 m apart; the remainder is taken of 3 * i, so the rows wrap within 50
            // m. Number 20 is at x = 10 + 16 * 2 = 42 and y = 20 + 60 % 50 = 30. The last six are
            // the hazards.
            for (int i = 0; i < 36; ++i) {
                const std::string id = std::to_string(i);
                items += R"(, {"type": "symbol", "id": ")" + id + R"(", "kind": ")" +
                         (i < 30 ? "octopus" : "hazard") + R"(", "point": [)" +
                         std::to_string(10 + 16 * (i % 6)) + ", " + std::to_string(20 + 3 * i % 50) +
                         R"(]}, {"type": "label", "id": "name )" + id + R"(", "anchor": ")" + id +
                         R"(", "text": ")" + name + " " + id + R"("})";
            }
            SketchScene scene = sceneOf(R"({"items": [)" + items + "]}", view, "{}", 700, 700);
            scene.render();
            // Starts with the boxes of the symbols and gains each placed name, so a name is
            // compared with the symbols and with the names accepted before it. That covers every
            // pair once.
            std::vector<CanvasBox> taken = scene.reservedBoxes();
            int names = 0, hazards = 0;
            for (int i = 35; i >= 0; --i) {
                const SketchPrimitive text = shapesOf(scene, "name " + std::to_string(i)).at(0);
                ASSERT_FALSE(text.text.empty());
                // A negative order puts a name under the symbols. Such a name may overlap others,
                // so it is neither checked nor counted.
                if (text.key.order < 0) // there was no free place
                    continue;
                ++names;
                hazards += i >= 30;
                const CanvasBox box = textBox(text);
                for (const CanvasBox& other : taken)
                    EXPECT_FALSE(box.overlaps(other)) << text.text << view;
                taken.push_back(box);
                // The index fits as long as every symbol reserves one box, in the order of the
                // items, and nothing reserves one before them.
                const CanvasBox symbol = scene.reservedBoxes()[i];
                const CanvasBox nearby{symbol.left - 18, symbol.top - 18, symbol.right + 18,
                                       symbol.bottom + 18};
                // The symbol's box, grown by 18 pixels on each side, must still touch the name.
                EXPECT_TRUE(box.overlaps(nearby)) << text.text << view;
            }
            // All six hazards need a free place, though they come last in the list. The other
            // thirty then have to supply at least ten more names.
            EXPECT_EQ(hazards, 6);
            EXPECT_GT(names, 15) << name << view;
        }
}

// Where symbols crowd around its middle, a wreck has its name beside it.
TEST(SketchMarks, leaveRoomForTheNameOfAWreck) {
    std::string items =
        R"({"id": "w", "type": "object", "kind": "hull", "point": [50, 50], "length": 70, "width": 20, "heading": 90})";
    // Heading 90 lays the hull along x from 15 to 85. The 15 by 5 symbols cover that length and
    // nearly all of its width, so no free place is left around its middle.
    for (int x = 15; x <= 85; x += 5)
        for (int y = 42; y <= 58; y += 4)
            items += R"(, {"type": "symbol", "kind": "fish", "point": [)" + std::to_string(x) + ", " +
                     std::to_string(y) + "]}";
    SketchScene scene =
        sceneOf(R"({"items": [)" + items +
                    R"(, {"id": "name", "type": "label", "anchor": "w", "text": "SS Northern Light"}]})",
                "{}", "{}", 700, 700);
    scene.render();
    const SketchPrimitive name = shapesOf(scene, "name").at(0);
    EXPECT_EQ(name.text, "SS Northern Light");
    for (const CanvasBox& symbol : scene.reservedBoxes())
        EXPECT_FALSE(textBox(name).overlaps(symbol));
}

// Beside a symbol on the wreck, its name would seem to be that of the symbol.
TEST(SketchMarks, keepTheNameOfAWreckFromSymbolsOnIt) {
    for (const char* view : {"{}", R"({"kind": "iso"})", R"({"kind": "profile"})"}) {
        SketchScene scene = sceneOf(R"({"items": [
            {"id": "w", "type": "object", "kind": "hull", "point": [50, 50], "length": 40, "width": 10, "height": 4, "heading": 80},
            {"id": "h", "type": "symbol", "kind": "hazard", "point": [50, 50]},
            {"id": "danger", "type": "label", "anchor": "h", "text": "Loose cables"},
            {"id": "name", "type": "label", "anchor": "w", "text": "SS Northern Light"}]})",
                                    view, "{}", 700, 700);
        scene.render();
        const SketchPrimitive name = shapesOf(scene, "name").at(0);
        EXPECT_EQ(name.text, "SS Northern Light");
        // Grows to hold all shapes of the hazard, with its stem where it has one.
        CanvasBox symbol;
        for (const SketchPrimitive& shape : shapesOf(scene, "h"))
            symbol.include(canvasBox(shape));
        // A gap of one text size is asked for, since a name just next to the symbol would be read
        // as the symbol's.
        const double reach = scene.options().textSize;
        EXPECT_FALSE(textBox(name).overlaps(
            {symbol.left - reach, symbol.top - reach, symbol.right + reach, symbol.bottom + reach}))
            << view;
    }
}

// With their names and figures, which would else seem to belong to that ground.
TEST(SketchMarks, arePaleBehindHigherGround) {
    // Tells whether the last shape of an item is drawn with less than full opacity. The azimuth is
    // a text because it is pasted into the JSON of the view.
    const auto isPaleFrom = [](const char* azimuth, std::string_view item) {
        // The reef rises to 5 m and ends at y = 50, so from the south it stands before the things
        // 30 m deep at y = 60, and from the north behind them. The step at y = 92 to 97 rises just
        // 3 m above the foot of "crack".
        SketchScene scene = sceneWithItems(R"(
            {"type": "depth", "depth": 30, "point": [1, 1]},
            {"type": "area", "depth": 5, "points": [[0, 0], [100, 0], [100, 50], [0, 50]]},
            {"id": "buoy", "type": "symbol", "kind": "buoy", "depth": 30, "point": [50, 60]},
            {"id": "name", "type": "label", "anchor": "buoy", "text": "Buoy", "point": [0, 0]},
            {"id": "figure", "type": "depth", "depth": 30, "point": [60, 60]},
            {"id": "net", "type": "symbol", "kind": "hazard", "depth": 30, "point": [70, 60]},
            {"id": "warning", "type": "label", "anchor": "net", "text": "Net", "point": [0, 0]},
            {"type": "area", "depth": 27, "points": [[0, 92], [100, 92], [100, 97], [0, 97]]},
            {"id": "crack", "type": "symbol", "kind": "cave", "depth": 30, "point": [50, 98]},
            {"id": "cave", "type": "symbol", "kind": "cave", "depth": 25, "point": [50, 48]})",
                                           std::string(R"({"kind": "iso", "azimuth": )") + azimuth + "}");
        scene.renderPointItems();
        return shapesOf(scene, item).back().opacity < 1;
    };
    for (const char* item : {"buoy", "name", "figure", "cave"}) { // whose mouth is in the reef's far wall
        EXPECT_TRUE(isPaleFrom("0", item)) << item;               // from the south, over the reef
        EXPECT_FALSE(isPaleFrom("180", item)) << item;
    }
    for (const char* item : {"net", "warning"})
        EXPECT_FALSE(isPaleFrom("0", item)) << "hazards stay strong";
    EXPECT_FALSE(isPaleFrom("0", "crack")) << "the step before it hides its foot alone";
}

TEST(SketchMarks, showHazardsAboveAll) {
    for (const char* view : {R"({"theme": "slate"})", R"({"kind": "iso", "theme": "slate"})"}) {
        SketchScene scene = sceneOf(R"({"items": [
            {"id": "h", "type": "symbol", "kind": "hazard", "point": [50, 50], "depth": 8},
            {"id": "e", "type": "symbol", "kind": "entry", "point": [50, 50], "depth": 8}]})",
                                    view, R"({"photos": [{"file": "a.jpg", "point": [45, 45]}]})", 424, 424);
        scene.render();
        const SketchPrimitive entry = shapesOf(scene, "e").back(), hazard = shapesOf(scene, "h").back();
        // Both are at the same point and depth, so position cannot decide; the hazard must win
        // although it comes first in the list.
        EXPECT_TRUE(isDrawnBefore(entry, hazard)) << view;
        EXPECT_EQ(hazard.text, "!");
        EXPECT_EQ(hazard.fill, SketchColors::white) << "the triangle is dark on a slate";
        for (const SketchPrimitive& shape : scene.primitives())
            if (shape.shape == SketchShape::Image) {
                // An image's x and y are its upper left corner. The photo's point is 5 m from the
                // hazard on both axes, near enough for a careless placement to cover the mark.
                EXPECT_FALSE(textBox(hazard).overlaps(
                    {shape.x, shape.y, shape.x + shape.width, shape.y + shape.height}))
                    << view;
            }
    }
}

// Numbered like the host's list, whether or not they can be shown.
TEST(SketchMarks, showPhotos) {
    // The closing brace is left out, so that draw can add another option before it.
    constexpr char options[] =
        R"({"photos": [7, {"file": ""}, {"file": "a.jpg", "point": [50, 50], "width": 400, "height": 200},
        {"file": "b.jpg", "anchor": "x"}, {"file": "c.jpg", "point": [1]}, {"file": "d.jpg", "point": [99, 99], "width": 200, "height": 400}])";
    const auto draw = [&](const char* detail) {
        SketchScene scene = sceneWithItems("", "{}", std::string(options) + detail);
        scene.renderPointItems();
        return scene;
    };
    const SketchScene scene = draw("}");
    // b.jpg has an unknown anchor and c.jpg half a point, so neither is drawn, yet both use up a
    // number: d.jpg is 5 and not 3.
    EXPECT_EQ(textsOf(scene), "2;5;");
    std::vector<SketchPrimitive> images;
    for (const SketchPrimitive& shape : scene.primitives())
        if (shape.shape == SketchShape::Image)
            images.push_back(shape);
    ASSERT_EQ(images.size(), 2U);
    // The longer side of a picture becomes 32.4 pixels and the shorter one keeps the proportion:
    // 400 by 200 is drawn as 32.4 by 16.2. The gap between point and picture is 8.415.
    constexpr double side = 3.6 * 9, gap = 0.55 * 15.3;
    EXPECT_EQ(images[0].file, "a.jpg");
    EXPECT_NEAR(images[0].x, 212 + gap, 1e-9);
    // To the right of its point and above it; the picture's own height of side / 2 comes off as y
    // is its upper edge.
    EXPECT_NEAR(images[0].y, 212 - gap - side / 2, 1e-9);
    // In the corner: to the left and below.
    EXPECT_NEAR(images[1].x, 408 - gap - side / 2, 1e-9);
    // The point is at 408, 16. To the right the picture would end at 432.6, beyond 424, and above
    // it would start below zero, so both directions flip.
    EXPECT_NEAR(images[1].y, 16 + gap, 1e-9);
    // With coarse detail the numbers go as well as the pictures.
    EXPECT_TRUE(draw(R"(, "detail": "coarse"})").primitives().empty());
}
