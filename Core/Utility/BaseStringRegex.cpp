/*
 * Matches and replaces text with std::regex. The public functions get their expression from
 * regexForPattern, which compiles a pattern on first use and attaches the result to the pattern
 * string, so passing the same string object again saves the compilation. The compile step strips
 * the leading options and adds the matcher flag. Searches run over the text's own bytes, and
 * groupsOf turns a match into strings.
 */
#include "Core/Utility/BaseString.h"

#include "Core/Utility/ASCII.h"
#include "Core/Utility/BaseArray.h"
#include "Core/Utility/DebugManager.h"
#include "Core/Utility/RegExWrapper.h"

#include <iterator>

namespace {
namespace Option = std::regex_constants;

// The grammar and options that a pattern may begin with, as "(?i)"; they are taken off it.
std::regex::flag_type takeOptions(std::string_view& pattern) {
    std::regex::flag_type grammar = Option::ECMAScript;
    std::regex::flag_type options{};
    const size_t end = pattern.find(')');
    // The letter tells options from groups such as "(?:" and "(?=", which belong to the pattern.
    // Index 2 exists, since a ')' was found after the two opening bytes.
    if (!pattern.starts_with("(?") || end == std::string_view::npos || !ASCII::isLetter(pattern[2]))
        return grammar;
    // Options add up, but the grammar is replaced, so the last grammar letter wins and two are
    // never combined.
    for (const char letter : pattern.substr(2, end - 2))
        switch (letter) {
        case 'E':
            grammar = Option::ECMAScript;
            break;
        case 'b':
            grammar = Option::basic;
            break;
        case 'x':
            grammar = Option::extended;
            break;
        case 'a':
            grammar = Option::awk;
            break;
        case 'g':
            grammar = Option::grep;
            break;
        case 'e':
            grammar = Option::egrep;
            break;
        case 'i':
            options |= Option::icase;
            break;
        case 'n':
            options |= Option::nosubs;
            break;
        case 'o':
            options |= Option::optimize;
            break;
        case 'c':
            options |= Option::collate;
            break;
        default:
            break;
        }
    // "(?xi)A{2}" has its ')' at 4, so five bytes go and "A{2}" remains.
    pattern.remove_prefix(end + 1);
    return grammar | options;
}

std::regex compile(std::string_view pattern) {
    std::regex expression;
    // Must come before assign, because the locale takes effect when the pattern is compiled and
    // imbue discards a pattern set earlier.
    expression.imbue(std::locale::classic()); // whatever the host has set
    // The library's default matcher calls itself for every character and overflows the stack on long texts;
    // the polynomial one does not. It refuses back-references, and of the alternatives in "m|min" it takes
    // the longer.
    const std::regex::flag_type options = takeOptions(pattern) | Option::__polynomial;
    // takeOptions has moved the start of the pattern by now, so begin() must be read after that
    // call.
    expression.assign(pattern.begin(), pattern.end(), options);
    return expression;
}

// The pattern's expression; for a pattern that does not compile, one that matches only the text "O".
NN<RegExWrapper> regexForPattern(const NN<BaseString>& pattern) {
    if (PN<RegExWrapper> known = pattern->regexpAttachment())
        return std::move(known).nonNull();
    std::regex expression;
    try {
        expression = compile(pattern->text());
    } catch (const std::regex_error& error) {
        DebugManager::log(LogLevel::Error, "Invalid regex %q: %s", pattern, error.what());
        // The substitute is attached below like any other expression, so a bad pattern is logged
        // at its first use and not at each later one.
        expression = compile("^\\bO$");
    }
    return pattern->regexpAttachment(makeObject<RegExWrapper>(std::move(expression))).nonNull();
}

NN<BaseStringArray> groupsOf(const std::cmatch& match) {
    Owned<BaseStringArray> groups = makeObject<BaseStringArray>();
    // Group 0 is the whole match. A group that took no part gives an empty string, which keeps the
    // numbers of the groups after it.
    for (const auto& group : match)
        groups->addObject(BaseString::stringWithBytesInRange(group.first, group.second));
    return groups;
}
} // namespace

bool BaseString::matchesRegex(const NN<BaseString>& pattern) const {
    // The match may lie anywhere in the text unless the pattern anchors it.
    return std::regex_search(bytes_, bytes_ + length_, regexForPattern(pattern)->expression());
}

PN<BaseStringArray> BaseString::matchRegexGroups(const PN<BaseString>& string,
                                                 const NN<BaseString>& pattern) {
    std::cmatch match;
    // A null string ends the test before the pattern is compiled.
    if (!string || !std::regex_search(string->bytes_, string->bytes_ + string->length_, match,
                                      regexForPattern(pattern)->expression()))
        return nullptr;
    return groupsOf(match);
}

NN<BaseString> BaseString::stringByReplacingRegex(const NN<BaseString>& pattern, TextView replacement) const {
    const TextView text = TextView(this).upToZeroByte();
    std::string result;
    // The replacement is a format: "$1" stands for a group and "$$" for a dollar sign.
    std::regex_replace(std::back_inserter(result), text.begin(), text.end(),
                       regexForPattern(pattern)->expression(), std::string(replacement));
    return stringWithText(result);
}

NN<BaseString> BaseString::stringByReplacingRegexWithCallback(
    const NN<BaseString>& pattern, FunctionRef<PN<BaseString>(const NN<BaseStringArray>&)> replace) const {
    const NN<RegExWrapper> expression = regexForPattern(pattern);
    const char* const end = bytes_ + length_;
    const char* position = bytes_;
    FormatBuffer result;
    // Appends the text from position to next and moves on, so text kept from the source is written
    // once and in order.
    const auto copyUpTo = [&](const char* next) {
        result.appendBytes(position, static_cast<size_t>(next - position));
        position = next;
    };
    std::cmatch match;
    auto flags = Option::match_default;
    while (std::regex_search(position, end, match, expression->expression(), flags)) {
        copyUpTo(match[0].first);
        {
            // Frees what each match needed before the next search; the replacement is appended
            // while the pool still stands.
            BaseAutoreleasePool pool;
            if (const PN<BaseString> text = replace(groupsOf(match))) {
                result.appendString(text);
                // Steps over the match without copying it. With a null replacement the other
                // branch copies it unchanged.
                position = match[0].second;
            } else {
                copyUpTo(match[0].second);
            }
        }
        // The same empty match would be found here for ever, so one byte is copied to get past it:
        // "ab" with an empty pattern gives "<>a<>b<>" if the callback returns "<>". At the end no
        // byte is left to copy, hence the break.
        if (match.length(0) == 0) {
            if (position == end)
                break;
            copyUpTo(position + 1);
        }
        // The flag lets the matcher read position[-1]. That byte exists, since each completed
        // round has moved at least one byte from the start.
        flags = Option::match_prev_avail; // "^" matches only once, and "\\b" looks at the byte before
    }
    copyUpTo(end);
    return result.makeString();
}
