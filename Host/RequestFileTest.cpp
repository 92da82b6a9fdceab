/*
 * Checks what an "…" may hide and where a difference is reported. The first test gives each row to
 * isExpected as two lists of one line, so a match must reach both ends. The second asks
 * compareLines for the exact positions.
 */
#include "Host/RequestFile.h"

#include <gmock/gmock.h>

TEST(RequestFile, anEllipsisHidesNoMoreThanItHasTo) {
    // Many rows change one detail of a match: a comma inside a text is hidden, for example, while
    // the same comma behind a single value brings in another member and fails.
    const struct {
        const char* expected;
        const char* said;
        bool isSame;
    } rows[] = {
        {"< {}", "< {}", true},
        {"< {}", "< {} ", false},
        {"< …", R"(< {"a":1,"b":[2]})", true},
        {"< Error 3 …", "< Error 3 (API_InvalidOrMissingParameters)", true},
        {"< Error 3 …", "< Error 4 (ExceptionWhenComputingValue)", false},
        // The characters of a text.
        {R"(< {"id":"…","name":"Reef"})", R"(< {"id":"a1","name":"Reef"})", true},
        {R"(< {"id":"…","name":"Reef"})", R"(< {"id":"","name":"Reef"})", true},
        {R"(< {"id":"…","name":"Reef"})", R"(< {"id":"a\",}b","name":"Reef"})", true},
        {R"(< {"id":"…","name":"Reef"})", R"(< {"id":"a1","name":"Wall"})", false},
        {R"(< {"id":"…","name":"Reef"})", R"(< {"id":"a1","lost":true,"name":"Reef"})", false},
        {R"(< {"id":"…","name":"Reef"})", R"(< {"id":7,"name":"Reef"})", false},
        {R"(< {"file":"…/dive.pdf"})", R"(< {"file":"/tmp/dive.pdf/dive.pdf"})", true},
        {R"(< {"file":"…/dive.pdf"})", R"(< {"file":"/tmp/table.pdf"})", false},
        // One value.
        {R"(< {"time":…,"depth":12})", R"(< {"time":5.25,"depth":12})", true},
        {R"(< {"time":…,"depth":12})", R"(< {"time":{"from":[1,2]},"depth":12})", true},
        {R"(< {"time":…,"depth":12})", R"(< {"time":5,"lost":1,"depth":12})", false},
        {R"(< {"time":…})", R"(< {"time":5,"lost":1})", false},
        {R"(< {"time":12…})", "< {\"time\":12.75}", true},
        {R"(< {"time":12…})", "< {\"time\":12,\"lost\":1}", false},
        // Any members of one array or object.
        {"< [1,…]", "< [1,2,[3,4]]", true},
        {"< [1,…]", "< [2,3]", false},
        {R"(< {"dives":[…],"count":2})", R"(< {"dives":[{"a":1},{"a":2}],"count":2})", true},
        {R"(< {"dives":[…],"count":2})", R"(< {"dives":[1],"more":[2],"count":2})", false},
        {R"(< {…"count":2…})", R"(< {"count":1,"all":{"count":2},"count":2})", true},
        {R"(< {…"count":2})", R"(< {"all":{"count":2}})", false},
        {R"(! 7 saved {"id":"…"})", R"(! 7 saved {"id":"x"})", true},
        {R"(! 7 saved {"id":"…"})", R"(! 8 saved {"id":"x"})", false},
    };
    for (const auto& row : rows)
        EXPECT_EQ(isExpected({row.expected}, {row.said}), row.isSame) << row.expected << '\n' << row.said;
    // An "…" stands for characters within one line, so it makes up neither for a missing line nor
    // for a second one.
    EXPECT_FALSE(isExpected({"< …"}, {}));
    EXPECT_FALSE(isExpected({"< …"}, {"< 1", "< 2"}));
}

TEST(RequestFile, aDifferenceBehindAnEllipsisHasTwoPlaces) {
    // The first 7 characters agree. The "…" takes 3 bytes in UTF-8, so the rest begins at 10 in
    // the expected line, and at 13 in the other, behind 6 hidden letters. Another 11 characters
    // agree before 2 meets 7: 21 and 24.
    EXPECT_EQ(compareLines(R"({"id":"…","depth":12})", R"({"id":"abcdef","depth":17})"), (Agreement{21, 24}));
}
