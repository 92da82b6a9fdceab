#pragma once

#include <compare>
#include <istream>
#include <string>
#include <string_view>
#include <vector>

// One request to the engine and what the engine should say to it.
struct Exchange {
    unsigned line = 0; // where the request starts, from 1
    std::string request;
    std::vector<std::string> expected; // lines as the file writes them: "< answer", "! subscriber name json"
};

// Reads a file of requests. Its lines start with
//     #  a comment
//     >  a request: JSON, or an exported function's name and its arguments
//     <  the answer to it, exactly as the engine writes it
//     !  a notification that follows: the subscriber's number, the name, the JSON text
// and a blank continues the line above, without the blanks. Throws std::runtime_error on any other line.
//
// In an answer or a notification "…" stands for what differs each time, and hides no more than it has to:
//     "id":"…"     the characters of one text
//     "time":…     one value of any kind; "time":12… one that starts so
//     [1,…]  {…}   any number of members of this array or object
std::vector<Exchange> readExchanges(std::istream& input);

// How far two lines agree: the positions of their first difference, or the ends of both.
struct Agreement {
    size_t expected = 0;
    size_t said = 0;

    auto operator<=>(const Agreement&) const = default;
};
Agreement compareLines(std::string_view expected, std::string_view said);

// Whether the engine said every line that is expected, in this order, and nothing else.
bool isExpected(const std::vector<std::string>& expected, const std::vector<std::string>& said);
