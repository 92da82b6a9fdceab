/*
 * Matches what an engine really said against expected lines with gaps. readExchanges turns the
 * text into exchanges. compareLines cuts an expected line at each "…" and carries along every
 * position in the other line where the next piece may begin, so an early choice can't spoil a
 * later match. Nesting tracks the quotes and brackets of the pieces, and addEnds uses that state
 * to find how far one "…" may reach. isExpected accepts two lines only when the comparison gets to
 * the end of both.
 */
#include "Host/RequestFile.h"

#include <algorithm>
#include <set>
#include <stdexcept>

namespace {

constexpr std::string_view anyText = "…";

// Follows a line through its quotes and brackets.
struct Nesting {
    int depth = 0;
    bool isQuoted = false;
    bool isEscaped = false; // the next character belongs to a backslash
    char last = 0;          // that is no blank

    void pass(char character) {
        if (isEscaped)
            isEscaped = false;
        else if (isQuoted && character == '\\')
            isEscaped = true;
        else if (character == '"')
            isQuoted = !isQuoted;
        else if (!isQuoted)
            depth += isOneOf(character, "([{") - isOneOf(character, ")]}");
        // Blanks don't count, so in "time": … the colon is still what stands before the value.
        if (character != ' ')
            last = character;
    }
    static int isOneOf(char character, std::string_view characters) {
        return characters.find(character) != characters.npos;
    }
};

// Adds the places where an "…" that stands at `start` can end.
void addEnds(std::set<size_t>& ends, std::string_view said, size_t start, const Nesting& around) {
    // Behind the start of an entry or a value it is that value alone.
    const bool isOneValue = around.depth > 0 && !Nesting::isOneOf(around.last, "([{,");
    Nesting inside = around;
    for (size_t end = start;; ++end) {
        // Tested before the end of the line is, so "…" may hide nothing at all or reach the very
        // end. A place inside a nested bracket, a nested text or an escape is no end.
        if (inside.depth == around.depth && inside.isQuoted == around.isQuoted && !inside.isEscaped)
            ends.insert(end);
        if (end == said.size())
            return;
        // In "time":5,"lost":1 the value can end behind the 5, but not behind the comma. Commas in
        // a text or a nested array don't count.
        const bool isBetweenMembers = said[end] == ',' && inside.depth == around.depth && !inside.isQuoted;
        inside.pass(said[end]);
        if (inside.depth < around.depth || (around.isQuoted && !inside.isQuoted) ||
            (isOneValue && isBetweenMembers))
            return;
    }
}

} // namespace

std::vector<Exchange> readExchanges(std::istream& input) {
    std::vector<Exchange> exchanges;
    std::string* continued = nullptr; // what an indented line belongs to
    std::string line;
    for (unsigned number = 1; std::getline(input, line); ++number) {
        const size_t start = line.find_first_not_of(" \t");
        if (start == std::string::npos || line[0] == '#') {
            // An indented line behind a comment or an empty line has nothing to continue and
            // throws.
            continued = nullptr;
        } else if (start > 0 && continued) {
            *continued += line.substr(start);
        } else if (line.starts_with("> ") || line == ">") {
            // For a lone ">" substr(2) would throw; the minimum makes it an empty request.
            exchanges.push_back(
                {.line = number, .request = line.substr(std::min<size_t>(2, line.size())), .expected = {}});
            // Taken anew after each push, which may have moved the exchanges.
            continued = &exchanges.back().request;
        } else if ((line.starts_with("< ") || line.starts_with("! ")) && !exchanges.empty()) {
            continued = &exchanges.back().expected.emplace_back(line);
        } else {
            throw std::runtime_error("line " + std::to_string(number) +
                                     " is no comment (#), request (>), answer (<) or notification (!)");
        }
    }
    return exchanges;
}

Agreement compareLines(std::string_view expected, std::string_view said) {
    Agreement furthest;
    Nesting nesting;
    std::set<size_t> starts = {0}; // where the rest of the expected line can begin in the other
    for (size_t position = 0;;) {
        const size_t next = std::min(expected.find(anyText, position), expected.size());
        const std::string_view piece = expected.substr(position, next - position);
        std::set<size_t> ends;
        for (const size_t start : starts) {
            const auto same =
                static_cast<size_t>(std::ranges::mismatch(piece, said.substr(start)).in1 - piece.begin());
            // The expected position is compared first, then the other. Among starts that match the
            // whole last piece, the one that gets furthest in the other line wins.
            furthest = std::max(furthest, {position + same, start + same});
            if (same == piece.size())
                ends.insert(start + same);
        }
        if (next == expected.size() || ends.empty())
            return furthest;
        // The piece is the same in both lines, so one state serves all ends. What "…" hides
        // needn't be passed: it ends at the depth and quoting where it began.
        for (const char character : piece)
            nesting.pass(character);
        starts.clear();
        for (const size_t end : ends)
            addEnds(starts, said, end, nesting);
        position = next + anyText.size();
        nesting.last = anyText.back();
    }
}

bool isExpected(const std::vector<std::string>& expected, const std::vector<std::string>& said) {
    return std::ranges::equal(expected, said, [](const std::string& wanted, const std::string& got) {
        return compareLines(wanted, got) == Agreement{wanted.size(), got.size()};
    });
}
