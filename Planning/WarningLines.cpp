#include "Planning/WarningLines.h"

#include <algorithm>

namespace {
constexpr int64_t longestLine = 72; // bytes

struct Warning {
    ValidationSeverity severity;
    Owned<BaseString> text;
};

std::vector<Warning> collectWarnings(const ComputedDive& dive) {
    std::vector<Warning> warnings;
    const auto collect = [&](const DiveModelObjectAbstract& object) {
        for (const DiveIssue& issue : object.getIssues())
            warnings.push_back({issue.severity, issue.text(currentUnitsMode())});
    };
    collect(dive);
    for (const auto& phase : Phases::items(dive.getPhases()))
        collect(*phase);
    std::ranges::stable_sort(warnings, std::greater(), &Warning::severity);
    return warnings;
}

// Chinese and Japanese, which have no blanks between words.
bool isIdeographic(uint32_t character) {
    return (character >= 0x2E80 && character <= 0x9FFF) || (character >= 0xF900 && character <= 0xFAFF) ||
           (character >= 0xFF00 && character <= 0xFFEF) || character >= 0x20000;
}

// Where a word that is too long for a line may go on in the next one; its length when it may nowhere.
size_t breakInside(const NN<BaseString>& word) {
    constexpr std::u32string_view neverFirst = U"、。，．：；！？）」』】・ー";
    int64_t lastBreak = 0;
    uint32_t previous = 0;
    for (int64_t begin = 0, end = 0; const uint32_t character = word->nextUnicodeCharacter(end);
         begin = end) {
        if (isIdeographic(previous) && isIdeographic(character) &&
            neverFirst.find(character) == std::u32string_view::npos) {
            if (lastBreak > 0 && begin > longestLine)
                break;
            lastBreak = begin;
        }
        previous = character;
    }
    return static_cast<size_t>(lastBreak > 0 ? lastBreak : word->length());
}

std::vector<std::string> wrapped(std::string_view text) {
    std::vector<std::string> lines;
    std::string line;
    const auto finishLine = [&] {
        if (!line.empty())
            lines.push_back(std::exchange(line, {}));
    };
    const auto addWord = [&](std::string_view word) {
        if (std::ssize(line) + 1 + std::ssize(word) > longestLine)
            finishLine();
        if (!line.empty())
            line += ' ';
        while (std::ssize(word) > longestLine) {
            const size_t length = breakInside(BaseString::stringWithText(word));
            lines.emplace_back(word.substr(0, length));
            word.remove_prefix(length);
        }
        line += word;
    };
    for (size_t begin = 0, end = 0; end != std::string_view::npos; begin = end + 1) {
        end = text.find(' ', begin);
        addWord(text.substr(begin, end - begin));
    }
    finishLine();
    return lines;
}
} // namespace

std::vector<std::string> warningLines(const ComputedDive& dive) {
    std::vector<std::string> lines;
    const std::vector<Warning> warnings = collectWarnings(dive);
    for (auto warning = warnings.begin(); warning != warnings.end(); ++warning) {
        const auto isSame = [&](const Warning& other) { return other.text->text() == warning->text->text(); };
        if (std::any_of(warnings.begin(), warning, isSame))
            continue;
        const char* beginning = "• ";
        for (const std::string& line : wrapped(warning->text->text()))
            lines.push_back(std::exchange(beginning, "  ") + line);
    }
    return lines;
}
