/*
 * Feeds made-up strokes to the shape fitting and compares the whole ranked answer as text, so a
 * change in order, fit or number of points shows up at once. Helpers build regular outlines as
 * flat coordinate lists, and the last test checks the rounded answer for the host and the corners
 * of a turned rectangle.
 */
#include "Sketch/StrokeShapes.h"
#include "Core/Utility/JSONTest.h"

#include <gtest/gtest.h>

#include <numbers>

namespace {
std::string suggestions(const std::vector<double>& numbers, bool isClosed) {
    std::string text;
    for (const auto& [kind, fit, points] : strokeSuggestions(numbers, isClosed))
        text += std::string(kind) + " " + std::to_string(roundedTo(fit, 100)).substr(0, 4) + " " +
                std::to_string(points.size()) + "; ";
    return text;
}

std::vector<double> circle(int count, double radius) {
    std::vector<double> numbers;
    for (int i = 0; i < count; ++i) {
        const double angle = 2 * std::numbers::pi * i / count;
        numbers.insert(numbers.end(), {5 + radius * std::cos(angle), 7 + radius * std::sin(angle)});
    }
    return numbers;
}

std::vector<double> square(double turn) {
    std::vector<double> numbers;
    // Each side starts at its corner and stops 2 short of the next one, so the 20 points hold
    // every corner once. The turn is around the origin.
    for (const auto& [x, y, dx, dy] :
         {std::array{0, 0, 2, 0}, {10, 0, 0, 2}, {10, 10, -2, 0}, {0, 10, 0, -2}})
        for (int i = 0; i < 5; ++i) {
            const double px = x + i * dx, py = y + i * dy;
            numbers.insert(numbers.end(), {px * std::cos(turn) - py * std::sin(turn),
                                           px * std::sin(turn) + py * std::cos(turn)});
        }
    return numbers;
}
} // namespace

TEST(StrokeShapes, suggestsWhatAStrokeWasMeantToBe) {
    std::vector<double> wave;
    for (int i = 0; i < 20; ++i)
        wave.insert(wave.end(), {i * 1.0, 8 * std::sin(i * 0.8)});
    std::vector<double> repeated = square(0);
    // The added 0, 0 repeats the start, two pairs aren't finite, and the 4 has no partner. All go,
    // so the result equals that of the plain square.
    repeated.insert(repeated.end(), {0, 0, NAN, 3, 3, INFINITY, 4}); // closes itself; the rest is no point
    // For "shaky" the distances 0, 0.3, 0.3 and 0 have a root mean square of 0.212. Divided by the
    // length 10 and scaled by 0.18 / 0.08, that is 0.05.
    const struct {
        const char* name;
        std::vector<double> numbers;
        bool isClosed;
        const char* expected;
    } cases[] = {
        {"two points", {0, 0, 10, 0}, false, ""},
        {"a dot", {0, 0, 0.9, 0.9, 0, 0.9, 0.9, 0}, true, ""},
        {"straight", {0, 0, 4, 0, 10, 0}, false, "line 0.00 2; "},
        {"shaky", {0, 0, 3, 0.3, 7, -0.3, 10, 0}, false, "line 0.05 2; smooth 0.50 16; "},
        {"wavy", wave, false, "smooth 0.50 80; "},
        {"there and back", {0, 0, 10, 0, 0, 0.5}, false, ""},
        {"circle", circle(32, 10), true, "circle 0.00 32; rectangle 0.13 4; smooth 0.50 128; "},
        {"square", square(0), true, "rectangle 0.00 4; circle 0.12 32; smooth 0.50 80; "},
        {"turned square", square(0.5), true, "rectangle 0.00 4; circle 0.12 32; smooth 0.50 80; "},
        {"repeated start", repeated, true, "rectangle 0.00 4; circle 0.12 32; smooth 0.50 80; "},
        {"a line that is closed", {0, 0, 5, 0, 10, 0}, true, ""},
    };
    for (const auto& [name, numbers, isClosed, expected] : cases)
        EXPECT_EQ(suggestions(numbers, isClosed), expected) << name;
}

TEST(StrokeShapes, answersRoundedPoints) {
    // Only the ends make the line: 10.04 and 0.06 are rounded to 10 and 0.1. Three points are too
    // few for a smoothed copy.
    EXPECT_EQ(json(snapShapeSuggestions({0, 0, 4, 0.04, 10.04, 0.06}, false)),
              R"([{"fit":0,"kind":"line","points":[[0,0],[10,0.1]]}])");
    const PlanPoints corners = fitRectangle(strokePointsFromNumbers(square(0.5)))->points;
    EXPECT_NEAR(std::hypot(corners[1].x - corners[0].x, corners[1].y - corners[0].y), 10, 1e-9);
    // The sign matters as well: 100 and not -100 means that the corners run counter-clockwise.
    EXPECT_NEAR(polygonAreaCentroid(corners).area, 100, 1e-9);
}
