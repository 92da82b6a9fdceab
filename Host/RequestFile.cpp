#include "Host/RequestFile.h"

#include <stdexcept>

std::vector<Exchange> readExchanges(std::istream& input) {
    std::vector<Exchange> exchanges;
    std::string* continued = nullptr; // what an indented line belongs to
    std::string line;
    for (unsigned number = 1; std::getline(input, line); ++number) {
        const size_t start = line.find_first_not_of(" \t");
        if (start == std::string::npos || line[0] == '#') {
            continued = nullptr;
        } else if (start > 0 && continued) {
            *continued += line.substr(start);
        } else if (line.starts_with("> ") || line == ">") {
            exchanges.push_back(
                {.line = number, .request = line.substr(std::min<size_t>(2, line.size())), .expected = {}});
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
