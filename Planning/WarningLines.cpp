/*
 * Turns the issues of a computed dive into lines of text for display. The issues of the dive and
 * its phases are first reduced to the worst of each kind and sorted by severity; then the text of
 * each is wrapped and given a bullet. Lengths are counted in bytes of UTF-8, not in characters.
 */
#include "Planning/WarningLines.h"

#include <algorithm>
#include <charconv>

namespace {
constexpr int64_t longestLine = 72; // bytes

// How bad an issue is among those of its kind: first its severity, then its value, such as 6.4 of "(6.4
// g/l)".
std::pair<ValidationSeverity, double> badness(const DiveIssue& issue) {
    const std::string_view text = issue.value ? issue.value->text() : "";
    double value = 0;
    // Skips the opening parenthesis and stops at the first character that isn't part of the
    // number. Without a number the value stays 0.
    if (!text.empty())
        std::from_chars(text.begin() + 1, text.end(), value);
    using enum IssueCode;
    // Of pressures that are too low the lower is worse: 0.14 becomes -0.14, which exceeds the
    // -0.16 of 0.16.
    const bool isTooLow =
        issue.code == PPO2TooLow || issue.code == PPO2CriticallyLow || issue.code == PPO2BelowSetPoint;
    return {issue.severity, isTooLow ? -value : value};
}

bool isSameKind(const DiveIssue& one, const DiveIssue& other) {
    return one.code == other.code && BaseObject::isEqualObjects(one.gas, other.gas) &&
           BaseObject::isEqualObjects(one.reason, other.reason);
}

// One issue of each kind, with the worst value that the dive has.
std::vector<DiveIssue> collectIssues(const ComputedDive& dive) {
    std::vector<DiveIssue> issues;
    const auto collect = [&](const DiveModelObjectAbstract& object) {
        for (const DiveIssue& issue : object.getIssues()) {
            const auto known = std::ranges::find_if(
                issues, [&](const DiveIssue& other) { return isSameKind(issue, other); });
            if (known == issues.end())
                issues.push_back(issue);
            else if (badness(issue) > badness(*known))
                *known = issue;
        }
    };
    collect(dive);
    for (const auto& phase : Phases::items(dive.getPhases()))
        collect(*phase);
    // Being stable, it leaves issues of equal severity in the order in which the dive and its
    // phases first showed them.
    std::ranges::stable_sort(issues, std::greater(), &DiveIssue::severity);
    return issues;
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
            // Thirty ideographs of three bytes may break at 3, 6 and so on. The break at 75 is
            // beyond 72, so the answer is 72. If even the first break is beyond the limit, it is
            // taken all the same.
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
        // The 1 is for the blank: after 70 bytes a word of one byte still fits, one of two
        // doesn't.
        if (std::ssize(line) + 1 + std::ssize(word) > longestLine)
            finishLine();
        if (!line.empty())
            line += ' ';
        // Such a word has already made finishLine empty the line, so its pieces can't overtake
        // earlier words. A word without a break goes out whole, longer than the limit.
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
    for (const DiveIssue& issue : collectIssues(dive)) {
        // Only the first line of an issue gets the bullet; the exchange leaves two blanks for the
        // rest, so they align below it. This prefix comes on top of the 72 bytes.
        const char* beginning = "• ";
        for (const std::string& line : wrapped(issue.text(currentUnitsMode())->text()))
            lines.push_back(std::exchange(beginning, "  ") + line);
    }
    return lines;
}
