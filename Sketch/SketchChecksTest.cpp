/*
 * Feeds sketches and records as JSON text to the checks and compares all the errors, again as JSON
 * text, so an error too many fails a test just like a missing one. The helpers wrap single items
 * into a sketch with a valid frame, which leaves only the faults of the items. The later tests
 * cover the limits on the size of records and the form of identifiers.
 */
#include "Sketch/SketchChecks.h"
#include "Core/Utility/JSONTest.h"

#include <gtest/gtest.h>

namespace {
// The expected errors are sorted by path, not by the order of the checks: frame.height stands
// before frame.width, though the width is checked first. The empty path makes the keys begin
// without a dot.
std::string errorsOf(const std::string& sketch) {
    const auto errors = makeObject<BaseDictionary>();
    validateSketch(parsed(sketch), "", errors);
    return json(errors);
}
// The text may hold several items separated by commas, since it is put between the brackets as it
// is.
std::string errorsOfItem(const std::string& item) {
    return errorsOf(R"({"frame": {"width": 10, "height": 10}, "items": [)" + item + "]}");
}
// The first point is always there, so the count has to be at least 1.
std::string points(int count) {
    std::string list = "[0, 0]";
    for (int i = 1; i < count; ++i)
        list += ", [0, 0]";
    return R"({"type": "route", "points": [)" + list + "]}";
}
} // namespace

TEST(SketchChecks, findEveryFaultOfASketch) {
    // In the third case the unknown kind of the view is not expected, because the wrong type of
    // the items ends the check before the views.
    const std::pair<const char*, const char*> cases[] = {
        {"{}", R"({"frame":"missing"})"},
        {R"({"frame": {"width": 0, "height": "10"}})",
         R"({"frame.height":"missing","frame.width":"out_of_range"})"},
        {R"({"frame": {"width": 1, "height": 20000}, "geo": 5, "background": {"opacity": 2}, "items": {},
             "views": [{"kind": "x"}]})",
         R"({"background.file":"not_a_file_name","background.opacity":"out_of_range","geo":"wrong_type","items":"wrong_type"})"},
        {R"({"frame": {"width": 1, "height": 1}, "background": {"file": "../map.png"},
             "views": [7, {"kind": "top", "elevation": 5, "items": [{"type": "label"}, {}]}]})",
         R"({"background.file":"not_a_file_name","views.0.elevation":"out_of_range","views.0.items.1.type":"missing","views.0.kind":"unknown"})"},
        {R"({"frame": {"width": 1, "height": 1}, "seabed": {"cell": 1, "columns": 301, "rows": 4, "look": "x"}})",
         R"({"seabed.columns":"out_of_range","seabed.depths":"missing","seabed.look":"unknown"})"},
        {R"({"frame": {"width": 1, "height": 1}, "seabed": {"cell": 1, "columns": 3, "rows": 4, "depths": "abc"}})",
         R"({"seabed.depths":"out_of_range"})"},
    };
    for (const auto& [sketch, errors] : cases)
        EXPECT_EQ(errorsOf(sketch), errors) << sketch;
    // A new sketch has to pass its own checks.
    EXPECT_EQ(errorsOf(json(makeNewSketch(100, 60))), "{}");
}

TEST(SketchChecks, findEveryFaultOfAnItem) {
    // The label in the first case lies exactly on the limits of the coordinates and passes. The
    // type "moon" isn't reported either, only its radius, which is too large for a double.
    const std::pair<const char*, const char*> cases[] = {
        {R"("x", {"type": "label", "point": [100000, -100000, 400]})", R"({"items.0":"wrong_type"})"},
        {R"({"type": "label", "point": [1]}, {"type": "label", "point": [1, 2, 3, 4, 5]})",
         R"({"items.0.point":"out_of_range","items.1.point":"out_of_range"})"},
        {R"({"type": "symbol", "kind": "mermaid", "n": 1000, "id": 5, "style": []})",
         R"({"items.0.id":"wrong_type","items.0.kind":"unknown","items.0.n":"out_of_range","items.0.style":"wrong_type"})"},
        {R"({"type": "wall", "depth": 20, "bottom": 10}, {"type": "wall", "points": [[0, 0], [0, 0, 12, 8]]})",
         R"({"items.0.bottom":"out_of_range","items.1.points":"out_of_range"})"},
        {R"({"type": "object", "kind": "hull", "list": 91, "sections": [{"from": 0}, {"to": 1.1}]})",
         R"({"items.0.list":"out_of_range","items.0.sections.1.to":"out_of_range"})"},
        {R"({"type": "relief", "kind": "dune"}, {"type": "shape", "shape": "star"}, {"type": "moon", "radius": 1e999})",
         R"({"items.0.kind":"unknown","items.1.shape":"unknown","items.2.radius":"out_of_range"})"},
    };
    for (const auto& [items, errors] : cases)
        EXPECT_EQ(errorsOfItem(items), errors) << items;
}

TEST(SketchChecks, endWhenThereAreTooManyPoints) {
    // One point above the limit of a list, but far below the budget of the sketch.
    EXPECT_EQ(errorsOfItem(points(10001)), R"({"items.0.points":"too_many"})");
    std::string items = points(10000);
    // The list from above and nine more make exactly 100,000 points, and the last with its single
    // point exceeds the budget. The item with the type 5 comes after that and must leave no error.
    for (int i = 0; i < 10; ++i)
        items += "," + points(i == 9 ? 1 : 10000);
    EXPECT_EQ(errorsOfItem(items + R"(,{"type": 5})"), R"({"items":"too_many"})");
}

TEST(RecordChecks, limitTheSizeOfRecords) {
    const auto errorsOfRecord = [](const std::string& record) {
        const auto errors = makeObject<BaseDictionary>();
        // With these limits "12345" just fits and "123456" doesn't. The text under "seabed" is
        // just as long but exempt. A key that is too long is reported at the dictionary around it,
        // and the fourth level of nesting at its own path.
        limitJsonSize(parsed(record), "", {.maxBytes = 5, .maxDepth = 3}, errors);
        return json(errors);
    };
    const std::pair<const char*, const char*> cases[] = {
        {R"({"a": "12345", "b": ["123456", 5, {"c": "123456"}], "seabed": {"d": "123456"}})",
         R"({"b.0":"too_long","b.2.c":"too_long"})"},
        {R"({"a": {"b": {"c": "x"}}, "d": {"e": {"f": {"g": 1}}}})", R"({"d.e.f.g":"too_many"})"},
        {R"({"a": [[1, 2], [], [[[["x"]]]]]})", R"({"a.2.0.0":"too_many"})"},
        {R"({"a": {"a long key": "123456"}})", R"({"a":"too_long"})"},
    };
    for (const auto& [record, errors] : cases)
        EXPECT_EQ(errorsOfRecord(record), errors) << record;

    std::string many = R"({"list": [)";
    // All 2000 strings are too long, but the collecting of errors has to end at 1000.
    for (int i = 0; i < 2000; ++i)
        many += R"("123456",)";
    const auto errors = makeObject<BaseDictionary>();
    limitJsonSize(parsed(many + "1]}"), "", {.maxBytes = 5, .maxDepth = 3}, errors);
    EXPECT_EQ(BaseDictionary::count(errors), 1000u);
}

TEST(RecordChecks, acceptSafeIdentifiers) {
    // Dots within an identifier are fine; one at the start is not, nor is a slash.
    for (const auto& [identifier, isSafe] : {std::pair("5E3A0C1B-0000-4000-8000-000000000000", true),
                                             {"a..b", true},
                                             {"", false},
                                             {".hidden", false},
                                             {"a/b", false}})
        EXPECT_EQ(isSafeRecordId(BaseString::stringWithBytes(identifier)), isSafe) << identifier;
    // One letter is safe but 65 of them are too long.
    EXPECT_FALSE(isSafeRecordId(BaseString::stringWithText(std::string(65, 'a'))));
    EXPECT_FALSE(isSafeRecordId(nullptr));
}
