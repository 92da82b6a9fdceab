// A host application as small as it can be: it starts the engine, sends the requests of a file and prints
// what the engine says. With --check it prints only where that differs from what the file expects.

#include "Host/EngineClient.h"

#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iostream>
#include <stdexcept>

namespace {

constexpr char usage[] =
    "halcyra-host [--check] [--library FILE] [--storage FOLDER] [FILE]\n"
    "  FILE       the requests to send, otherwise those of the standard input\n"
    "  --check    compare what the engine says with what FILE expects\n"
    "  --library  the engine, otherwise libhalcyra.so beside this program\n"
    "  --storage  where the engine keeps its files, otherwise a folder that is removed at the end";

struct Options {
    bool check = false;
    std::string library = std::filesystem::read_symlink("/proc/self/exe").replace_filename("libhalcyra.so");
    std::string storage;
    std::string file = "/dev/stdin";
};

Options readOptions(const std::vector<std::string>& texts) {
    Options options;
    for (auto text = texts.begin(); text != texts.end(); ++text) {
        const bool hasValue = text + 1 != texts.end();
        if (*text == "--check")
            options.check = true;
        else if (*text == "--library" && hasValue)
            options.library = *++text;
        else if (*text == "--storage" && hasValue)
            options.storage = *++text;
        else if (!text->starts_with("-"))
            options.file = *text;
        else
            throw std::runtime_error(usage);
    }
    return options;
}

// Shows each pair of lines that differ, from a little before their first difference.
void printDifferences(const std::vector<std::string>& expected, const std::vector<std::string>& said) {
    constexpr size_t shownBefore = 40, shown = 160;
    for (size_t i = 0; i < std::max(expected.size(), said.size()); ++i) {
        const std::string wanted = i < expected.size() ? expected[i] : "nothing";
        const std::string got = i < said.size() ? said[i] : "nothing";
        const Agreement agreement = compareLines(wanted, got);
        if (agreement == Agreement{wanted.size(), got.size()})
            continue;
        const size_t before = std::min({agreement.expected, agreement.said, shownBefore});
        std::cout << "    expected  " << wanted.substr(agreement.expected - before, shown) << '\n'
                  << "    got       " << got.substr(agreement.said - before, shown) << '\n'
                  << std::string(14 + before, ' ') << "^ character " << agreement.said + 1 << '\n';
    }
}

// An answer of several lines as a file of requests writes it: each further line is indented.
std::string indented(std::string text) {
    for (size_t end = 0; (end = text.find('\n', end)) != std::string::npos; ++end)
        text.insert(end + 1, "  ");
    return text;
}

// The same as such a file is read: without the line ends and the blanks that follow them.
std::string joined(std::string text) {
    for (size_t end = 0; (end = text.find('\n', end)) != std::string::npos;)
        text.erase(end, std::min(text.find_first_not_of(" \n", end), text.size()) - end);
    return text;
}

// Returns whether the engine said what the file expects.
bool check(const std::string& file, const std::vector<Exchange>& exchanges) {
    size_t asExpected = 0;
    for (const Exchange& exchange : exchanges) {
        std::vector<std::string> said = play(exchange);
        std::ranges::transform(said, said.begin(), joined);
        if (isExpected(exchange.expected, said)) {
            ++asExpected;
            continue;
        }
        std::cout << file << ':' << exchange.line << ": " << exchange.request << '\n';
        printDifferences(exchange.expected, said);
    }
    std::cout << asExpected << " of " << exchanges.size() << " requests went as expected\n";
    return asExpected == exchanges.size() && !exchanges.empty();
}

void print(const std::vector<Exchange>& exchanges) {
    for (const Exchange& exchange : exchanges) {
        std::cout << "> " << exchange.request << std::endl;
        for (const std::string& line : play(exchange))
            std::cout << indented(line) << std::endl;
    }
}

bool run(const Options& options) {
    std::ifstream file(options.file);
    if (!file)
        throw std::runtime_error("cannot read " + options.file);
    const std::vector<Exchange> exchanges = readExchanges(file);

    std::string storage = options.storage;
    if (storage.empty()) {
        storage = std::filesystem::temp_directory_path() / "halcyra-XXXXXX";
        if (!mkdtemp(storage.data()))
            throw std::runtime_error("cannot create " + storage);
    }
    startEngine(options.library, storage);
    const bool good = options.check ? check(options.file, exchanges) : (print(exchanges), true);
    if (options.storage.empty()) {
        std::error_code ignored; // the engine's threads may still write there
        std::filesystem::remove_all(storage, ignored);
    }
    return good;
}

} // namespace

int main(int count, char** texts) {
    try {
        return run(readOptions({texts + 1, texts + count})) ? EXIT_SUCCESS : EXIT_FAILURE;
    } catch (const std::exception& problem) {
        std::cerr << problem.what() << '\n';
        return EXIT_FAILURE;
    }
}
