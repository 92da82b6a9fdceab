#pragma once

#include "Core/Utility/XML_MiniNode.h"

#include <cstddef>
#include <span>
#include <string_view>

class BaseBuffer;

// What the readers of other programs' XML files share. Numbers that can't be read are NaN.

// The root element; null when the document can't be read to its end. The text may be in any encoding in which
// its declaration can be read.
PN<XML_MiniNode> parseXMLFromBuffer(const NN<BaseBuffer>& buffer);

// Takes the children out of their parent, one after the other: the elements of a long log need many times the
// room of its file, so each goes as soon as it is read.
void consumeChildElements(const PN<XML_MiniNode>& parent,
                          FunctionRef<void(const NN<XML_MiniNode>& child)> use);
// Without white space around it. Null when it is empty or there isn't exactly one child of that name.
PN<BaseString> childElementText(const PN<XML_MiniNode>& element, const NN<BaseString>& name);
double childElementDouble(const PN<XML_MiniNode>& element, const NN<BaseString>& name);
// With its entities replaced; null when the element doesn't have it.
PN<BaseString> attributeText(const PN<XML_MiniNode>& element, KeyRef name);
double attributeDouble(const PN<XML_MiniNode>& element, KeyRef name);
// The number at the start of a text such as "12.5 m" or "12,5 m".
double leadingNumber(const PN<BaseString>& text);
// The same in metres, bar or °C when the text has it in feet, psi or °F. NaN for cubic feet: they don't tell
// how large a cylinder is, but how much gas it holds.
double leadingQuantity(const PN<BaseString>& text);

// Reads whole numbers of any length, between which the separators stand, and answers how many there are. The
// text then begins behind the last.
size_t readWholeNumbers(std::string_view& text, std::string_view separators, std::span<double> numbers);
// Seconds since 1970 for year, month, day, hour, minute and second in UTC; NaN when there is no such time.
double utcTimestampFromComponents(std::span<const double, 6> components);
// Seconds of "1:02:03" or "45:30 min"; a single number counts minutes.
double parseClockDuration(const PN<BaseString>& text);

// With a new identifier, "created" and "modified".
NN<BaseDictionary> newImportedEntryDictionary();
// {"t", "depth", "temperature"}; null without a time or a depth, as devices write what holds only an alarm.
PN<BaseDictionary> importedSample(double time, double depth, double temperature);
// {"latitude", "longitude"}; null unless both are numbers, and for 0, 0, which devices write for none.
PN<BaseDictionary> importedPosition(double latitude, double longitude);
// What the samples tell of a dive, as far as the dive itself doesn't.
void fillSummaryFromSamples(const NN<BaseDictionary>& dive);
