/*
 * Checks a scene from its input to the answer for the host: how options are read, how shapes are
 * ordered and written, where labels go, and how the camera maps the ground to the canvas and back.
 * Most tests build a scene from JSON texts and run single passes by hand, so they must keep the
 * order that these need: the camera is set up before anything is projected, and labels, reserved
 * boxes and routes are added before overlaps are resolved. Many expectations rely on the positions
 * of shapes in the list.
 */
#include "Sketch/SketchScene.h"

#include "Core/Utility/TestSupport.h"
#include "Sketch/SceneTest.h"

#include <gmock/gmock.h>

using testing::ElementsAre;

TEST(SketchScene, readsItsOptions) {
    // The texts are those of the sketch, the view and the options, in this order. An unknown kind
    // falls back to the plan.
    EXPECT_EQ(sceneOf("{}", R"({"kind": "section"})").options().kind, SketchViewKind::Plan);
    EXPECT_EQ(sceneOf("{}", R"({"kind": "iso"})").options().kind, SketchViewKind::Iso);
    EXPECT_EQ(sceneOf("{}", R"({"theme": "slate"})").options().theme, SketchTheme::Slate);
    // The first text decides, whatever it says.
    EXPECT_EQ(sceneOf("{}", R"({"theme": "slate"})", R"({"theme": "illustrated"})").options().theme,
              SketchTheme::Illustrated);
    EXPECT_EQ(sceneOf(R"({"id": "a"})").options().seed, 0xE40C292CU);

    // A viewport is x, y, width and height, so the right edge of the first is 10 + 17 = 27. A
    // width of 16, a text among the numbers, a fifth entry or no list at all makes it unusable,
    // and the canvas edge at 400 is taken instead.
    for (const auto& [options, right] :
         std::vector<std::pair<const char*, double>>{{"[10, 10, 17, 200]", 27},
                                                     {"[10, 10, 16, 200]", 400},
                                                     {R"([10, 10, "17", 200])", 400},
                                                     {"[10, 10, 17, 200, 5]", 400},
                                                     {"7", 400}})
        EXPECT_EQ(
            sceneOf("{}", "{}", std::string(R"({"viewport": )") + options + "}").options().viewport.right,
            right)
            << options;

    // The size is 1/55 of the shorter side, but at least 9, where 300 / 55 would give 5.5. With
    // the scale of 10, 550 / 55 would grow to 100, and an upper limit holds it at 40.
    EXPECT_DOUBLE_EQ(sceneOf("{}", "{}", "{}", 1100, 800).options().textSize, 800 / 55.0);
    EXPECT_EQ(sceneOf("{}", "{}", "{}", 300, 300).options().textSize, 9);
    EXPECT_EQ(sceneOf("{}", "{}", R"({"font_scale": 10})", 550, 800).options().textSize, 40);
}

// Smallest layer, sublayer and order first; then the greatest depth, then the order of adding.
TEST(SketchScene, drawsShapesInOrder) {
    constexpr double infinity = INFINITY;
    // Already in the expected order. Equal keys differ only in their sequence, and equal
    // infinities must count as equal, though their difference is not a number.
    const DrawKey expected[] = {
        {0, 5, 5, 0},         {1, 0, 1, infinity}, {1, 0, 1, infinity}, {1, 0, 1, 7}, {1, 0, 1, -infinity},
        {1, 0, 1, -infinity}, {1, 0, 2, 9},        {1, 1, 0, 0},        {5, 0, 0, 0},
    };
    std::vector<SketchPrimitive> shapes;
    for (const DrawKey& key : expected) {
        SketchPrimitive& shape = shapes.emplace_back();
        shape.key = key;
        shape.sequence = shapes.size();
    }
    // Each pair is tried both ways, and each shape against itself, where a sort needs the answer
    // false.
    for (size_t i = 0; i < shapes.size(); ++i)
        for (size_t j = 0; j < shapes.size(); ++j)
            EXPECT_EQ(isDrawnBefore(shapes[i], shapes[j]), i < j) << i << ", " << j;
}

TEST(SketchScene, givesLinesTheirArrowheads) {
    SketchScene scene = sceneOf("{}");
    SketchPrimitive line = makePolylinePrimitive({0, 0, 100, 0}, SketchColors::route, 2);
    line.item = "r";
    line.hasArrowAtStart = line.hasArrowAtEnd = true;
    scene.addPrimitive(line, {.layer = 1, .depth = 3});
    // A single point, or two equal ones, have no direction, so these two lines get no arrowheads:
    // three lines and two heads make five shapes.
    SketchPrimitive point = line;
    point.paths = {{5, 5}};
    scene.addPrimitive(point, {.layer = 1});
    SketchPrimitive still = line;
    still.paths = {{5, 5, 5, 5}};
    scene.addPrimitive(still, {.layer = 1});
    scene.addArrowheads();

    ASSERT_EQ(scene.primitives().size(), 5U);
    const SketchPrimitive &end = scene.primitives()[3], &start = scene.primitives()[4];
    // The tip is the line's end; the other corners lie 12 back along the line and 6.6 to either
    // side.
    EXPECT_THAT(end.paths[0], ElementsAre(100, 0, 88, testing::DoubleEq(6.6), 88, testing::DoubleEq(-6.6)));
    EXPECT_EQ(start.paths[0][0], 0);
    EXPECT_EQ(end.fill, SketchColors::route);
    EXPECT_EQ(end.item, "r");
    EXPECT_EQ(end.key.depth, 3);
    EXPECT_EQ(end.sequence, 0U); // right after its line
    scene.addArrowheads();
    EXPECT_EQ(scene.primitives().size(), 5U);
}

TEST(SketchScene, writesShapesForTheHost) {
    // Coordinates get one decimal, with halves away from zero: -12.25 becomes -12.3. Infinity,
    // which JSON cannot hold, becomes 0, and so does -0.01, without its sign. Colour parts are
    // clamped, so 1.2, 0.5 and -0.1 give FF, 80 and 00.
    SketchPrimitive polygon = makePolygonPrimitive({{12.25, -12.25, INFINITY, -0.01}, {}}, {1.2, 0.5, -0.1});
    polygon.opacity = 0.555;
    SketchPrimitive line = makePolylinePrimitive({}, SketchColors::ink, 1.25);
    line.dashOn = 6;
    line.dashOff = 4;
    line.item = "x";
    SketchPrimitive text = makeTextPrimitive(1, 2, "7 m", 9, SketchColors::ink);
    text.stroke = SketchColors::white;
    text.halo = SketchColors::white;
    text.isBold = true;
    text.anchor = TextAnchor::End;
    const std::pair<SketchPrimitive, const char*> shapes[] = {
        {polygon, R"({"fill":"#FF8000","op":"polygon","opacity":0.56,"rings":[[12.3,-12.3,0,0],[]]})"},
        {line,
         R"({"dash":[6,4],"item":"x","op":"polyline","points":[],"stroke":"#212529","stroke_width":1.3})"},
        {makeCirclePrimitive(1, 2, 3), R"({"op":"circle","r":3,"x":1,"y":2})"},
        {text,
         R"({"anchor":"end","bold":true,"fill":"#212529","halo":"#FFFFFF","op":"text","size":9,"text":"7 m","x":1,"y":2})"},
        {makeTextPrimitive(1, 2, "", 9, SketchColors::ink), "null"},
    };
    for (const auto& [shape, expected] : shapes)
        EXPECT_EQ(json(primitiveDictionary(shape)), expected);
}

TEST(SketchScene, drawsASlateInGrey) {
    // With decorations off, the three shapes in that layer come last, so their fills end the
    // collected text. They share one key and so keep the order in which they were added.
    SketchScene scene = sceneOf(R"({"theme": "slate"})", "{}", R"({"decorations": false})");
    for (const SketchColor color : {SketchColor{1, 0, 0}, SketchColor{0.5, 0.5, 0.5}, SketchColor{1, 1, 0.8}})
        scene.addPrimitive(makePolygonPrimitive({{0, 0, 1, 0, 1, 1}}, color),
                           {.layer = SketchLayer::decorations});
    const auto drawing = scene.render();
    std::string fills;
    for (const auto& shape : BaseDictionary::dictionariesForKey(drawing, "primitives"))
        if (const PN<BaseString> fill = BaseDictionary::stringForKey(shape, "fill"))
            fills += fill->text();
    EXPECT_THAT(fills, testing::EndsWith("#181818#808080#FFFFFF"));
}

TEST(SketchScene, refusesADrawingThatFillsTheMemory) {
    SketchScene scene = sceneOf("{}");
    // The loop tries 250,001 shapes. A throw at any point would satisfy this check; the count
    // after it shows that only the last one was refused, and that it was not added.
    EXPECT_ANY_THROW({
        for (int i = 0; i <= 250'000; ++i)
            scene.addPrimitive({}, {});
    });
    EXPECT_EQ(scene.primitives().size(), 250'000U);
}

TEST(SketchScene, movesOrDropsLabelsThatCollide) {
    SketchScene scene = sceneOf("{}");
    scene.reserveBox({95, 95, 105, 105});
    scene.addLabel({.x = 100, .y = 100, .text = "abcd", .size = 10});
    scene.addLabel({.x = 100, .y = 100, .text = "8 m", .size = 10, .isDroppable = true});
    scene.addLabel({.x = 100, .y = 200, .text = "9 m", .size = 10, .isDroppable = true});
    scene.addLabel({.x = 0, .y = 0, .text = "", .size = 10});
    scene.resolveLabelOverlaps();
    // The empty label was never added. The dropped one has lost its text but keeps its place in
    // the list, so the indices of the others still hold.
    ASSERT_EQ(scene.primitives().size(), 3U);
    EXPECT_EQ(scene.primitives()[0].y, 88); // up rather than down
    EXPECT_EQ(scene.primitives()[1].text, "");
    EXPECT_EQ(scene.primitives()[2].text, "9 m");
}

TEST(SketchScene, keepsNamesOffRoutesAndOtherSymbols) {
    const SketchLabel name{.x = 200, .y = 200, .lift = 15, .text = "abcd", .size = 10};
    const auto placeOf = [&](const CanvasPath& route, const CanvasBox& symbol, bool isHazard = false) {
        SketchScene scene = sceneOf("{}");
        scene.keepNamesOff(route);
        scene.reserveBox(symbol);
        SketchLabel label = name;
        label.isHazard = isHazard;
        scene.addLabel(label);
        scene.resolveLabelOverlaps();
        const SketchPrimitive& text = scene.primitives()[0];
        return text.text.empty() ? std::vector<double>() : std::vector{text.x, text.y};
    };
    constexpr CanvasBox nowhere{0, 0, 1, 1};
    EXPECT_THAT(placeOf({}, nowhere), ElementsAre(200, 185));
    const CanvasPath above{100, 185, 300, 185};
    // The route runs through the first place, 15 above the point, so the name goes 21 to the
    // right. With a symbol close to that side it goes 21 to the left.
    EXPECT_THAT(placeOf(above, nowhere), ElementsAre(221, 200));
    EXPECT_THAT(placeOf(above, {236, 195, 246, 205}), ElementsAre(179, 200)); // it isn't the other's name
    // This route passes above, beside and below the point, so no place is better and the first one
    // stays.
    EXPECT_THAT(placeOf({100, 185, 300, 185, 300, 200, 100, 200, 100, 215, 300, 215}, nowhere),
                ElementsAre(200, 185));

    constexpr CanvasBox allAround{100, 100, 300, 216};
    EXPECT_THAT(placeOf({}, allAround), ElementsAre(200, 185)); // rather there than nowhere
    // A hazard's name leaves the box altogether and ends up below its lower edge: 216 + 11 = 227.
    EXPECT_THAT(placeOf({}, allAround, true), ElementsAre(200, 227));
}

TEST(SketchScene, fitsThePlanIntoTheCanvas) {
    SketchScene scene = sceneOf(R"({"frame": {"width": 100, "height": 50}})");
    scene.setupCamera();
    // On a canvas 400 wide, 12 stay free on each side: 376 / 100 = 3.76. The frame's height, 50 x
    // 3.76 = 188, is centred from 106 to 294, and the plan's y counts upwards where the canvas
    // counts down.
    EXPECT_DOUBLE_EQ(scene.camera().scale, 3.76);
    const CanvasPath corners = scene.projectPoints(PlanPoints{{0, 0}, {100, 50}});
    EXPECT_THAT(corners, ElementsAre(testing::DoubleNear(12, 1e-9), testing::DoubleNear(294, 1e-9),
                                     testing::DoubleNear(388, 1e-9), testing::DoubleNear(106, 1e-9)));
    EXPECT_EQ(scene.viewDepth({30, 40, -12}), 12);
    EXPECT_NEAR(scene.screenBearing({10, 10, 0}, 70), 70, 1e-9);
}

TEST(SketchScene, limitsTheCamera) {
    // Numbers out of range are clamped. The last view gives none that can be used: then the 11 m
    // between the default elevations 0 and -11 are drawn as high as 0.3 of the frame's 100 m,
    // about 2.7 times their height.
    for (const auto& [view, elevation, exaggeration] : std::vector<std::tuple<const char*, double, double>>{
             {R"({"kind": "iso", "elevation": 5, "exaggeration": 80})", 10, 50},
             {R"({"kind": "iso", "elevation": 120, "exaggeration": 0.5})", 90, 0.5},
             {R"({"kind": "iso", "elevation": "low"})", 30, 0.3 * 100 / 11}}) {
        SketchScene scene = sceneOf("{}", view);
        scene.setupCamera();
        EXPECT_EQ(scene.camera().elevation, elevation) << view;
        EXPECT_DOUBLE_EQ(scene.camera().exaggeration, exaggeration) << view;
    }
}

// What is seen at a point of the canvas is what was drawn there.
TEST(SketchScene, findsThePointThatItDrew) {
    constexpr char hills[] =
        R"({"frame": {"width": 120, "height": 80}, "bottom": 20, "items": [
            {"type": "area", "depth": 12, "points": [[10, 10], [60, 10], [60, 60], [10, 60]]},
            {"type": "relief", "kind": "hump", "point": [80, 40], "radius": 25, "depth": 4}]})";
    for (const double elevation : {10.0, 30.0, 90.0})
        for (const double azimuth : {0.0, 45.0, 200.0, 315.0}) {
            const auto view = BaseDictionary::dictionaryWithKeysAndValues(
                {{"kind", "iso"}, {"azimuth", azimuth}, {"elevation", elevation}});
            SketchScene scene(parsed(hills), view, 800, 600, nullptr);
            ASSERT_TRUE(scene.content().hasSeabed());
            scene.setupCamera();
            unsigned visible = 0;
            for (double x = 5; x < 120; x += 10)
                for (double y = 5; y < 80; y += 10) {
                    const ScreenPoint drawn = scene.projectPoint({x, y, scene.groundElevation({x, y})});
                    const auto found = scene.unprojectPoint(drawn.x, drawn.y);
                    ASSERT_TRUE(found);
                    const ScreenPoint again = scene.projectPoint(*found);
                    EXPECT_NEAR(again.x, drawn.x, 0.1);
                    EXPECT_NEAR(again.y, drawn.y, 0.1);
                    EXPECT_LE(again.viewDepth, drawn.viewDepth + 0.1); // or something nearer hides it
                    visible += std::hypot(found->x - x, found->y - y) < 0.1;
                }
            // The checks above would also pass if something nearer were found each time, so at
            // least 31 of the 96 points must come back as themselves.
            EXPECT_GT(visible, 30U) << azimuth << ", " << elevation;
        }
}

TEST(SketchScene, locatesPointsForTheHost) {
    const auto sketch = parsed(R"({"bottom": 7.126, "theme": "chart"})");
    const auto locate = [&](std::string_view view, const std::vector<double>& points) {
        return json(locateScenePoints(sketch, parsed(view), 400, 400, points, nullptr));
    };
    // The middle of the canvas is the middle of the 100 m frame, and the depth is rounded to two
    // decimals. The point at x = 5 lies in the margin. The ninth number has no partner and gets no
    // answer, while each whole pair gets one, even if it is empty.
    EXPECT_EQ(locate("{}", {200, 200, 5, 200, NAN, NAN, 1e300, 0, 7}), "[[50,50,7.13],[],[],[]]");
    EXPECT_EQ(locate(R"({"kind": "profile"})", {200, 200}), "[[]]");
    EXPECT_EQ(locate(R"({"kind": "iso"})", {NAN, 200, 1e300, 1e300, -1e9, 200}), "[[],[],[]]");
}
