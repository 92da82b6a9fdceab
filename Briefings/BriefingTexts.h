#pragma once

#include "Core/Utility/BaseArray.h"
#include "Core/Utility/BaseDictionary.h"
#include "Sketch/SketchScene.h"

#include <string>
#include <vector>

// The words of a printed briefing: values of a record as people read them.
namespace BriefingTexts {
constexpr char separator[] = " · ";

// A text that says something, as it was written; empty for anything else.
std::string textOf(const PN<BaseDictionary>& record, KeyRef key);
// The same for what may also have been stored as a whole number, such as that of a phone.
std::string textOrNumberOf(const PN<BaseDictionary>& record, KeyRef key);
// The titles of the codes under a key (BriefingVocabulary.h).
std::string titlesOf(std::string_view vocabulary, const PN<BaseDictionary>& record, KeyRef key,
                     std::string_view between = separator);
// The title of the one code under a key; empty without one.
std::string titleOf(std::string_view vocabulary, const PN<BaseDictionary>& record, KeyRef key);

// Appends a part, with the separator before it unless it is the first. An empty part changes nothing.
void append(std::string& text, std::string_view part, std::string_view between = separator);
// At most that many bytes and "…", cut between words where that is possible.
std::string shortened(std::string_view text, size_t maximumBytes);
std::string trimmed(std::string_view text);
// With blanks that don't end a line between a number and its unit.
std::string withWholeNumbers(std::string_view text);
// The text in parts of at most that many bytes, cut between words where that is possible. None when it is
// empty.
std::vector<std::string> partsOf(std::string_view text, size_t maximumBytes);
// The last place at or before the position where a character begins. It moves by 3 bytes at most, so that
// stray bytes end, too.
size_t characterStart(std::string_view text, size_t position);

template <class... T>
std::string format(LiteralString pattern, const T&... values) {
    return std::string(BaseString::stringWithFormat(pattern, values...)->text());
}
// A text as an argument of `format`.
inline NN<BaseString> argument(std::string_view text) {
    return BaseString::stringWithText(text);
}
// "Header" of "BRIEFING_SECTION_" and "header", for instance; the fallback when no table has it.
std::string localizedWithSuffix(std::string_view prefix, std::string_view suffix, std::string_view fallback);
// Some languages have another form of it in a date than alone.
std::string monthName(int month, bool isInDate);

// Quantities in the user's units.
class Units {
public:
    explicit Units(bool isImperial) : isImperial_(isImperial) {}
    bool isImperial() const { return isImperial_; }

    std::string length(double metres) const;
    std::string pressure(double bar) const;
    std::string temperature(double celsius) const;
    static std::string duration(double seconds); // in minutes
    static std::string speed(double metresPerSecond);

private:
    bool isImperial_;
};

// Cells of a table, for the document.
Owned<BaseArray> row(std::initializer_list<std::string_view> cells);
Owned<BaseArray> singleCell(std::string_view text); // one row with one cell
} // namespace BriefingTexts
