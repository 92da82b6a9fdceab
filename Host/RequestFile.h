#pragma once

#include <istream>
#include <string>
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
std::vector<Exchange> readExchanges(std::istream& input);
