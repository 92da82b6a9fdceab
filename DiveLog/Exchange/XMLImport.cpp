/*
 * Prepares XML files for the parser and reads their values with tolerance for what other programs
 * write. The text is brought into UTF-8, then numeric character references are replaced, and after
 * that it is parsed. Importers fetch texts and numbers through helpers that answer null or NaN for
 * what is missing or unreadable, so that one bad value needn't end an import. The last part turns
 * such values into samples, positions and stored dives, and fills gaps in the summary of a dive
 * from its samples.
 */
#include "DiveLog/Exchange/XMLImport.h"

#include "Core/Utility/ASCII.h"
#include "Core/Utility/BaseBuffer.h"
#include "Core/Utility/BaseDate.h"
#include "Core/Utility/TextFormat.h"
#include "Core/Utility/XML_MiniParser.h"
#include "DiveLog/Exchange/ExchangeFormats.h"
#include "DiveLog/Exchange/ExportText.h"
#include "DiveLog/LogEntry.h"
#include "Model/DivePhysics.h"
#include "Platform/NumberText.h"
#include "Platform/TextEncoding.h"

#include <algorithm>
#include <cctype>
#include <charconv>
#include <string>

// Encodings and character references, which the parser doesn't know

namespace {
// The value of "encoding" in <?xml version="1.0" encoding="ISO-8859-1"?>; empty without one.
std::string declaredEncoding(std::string_view document) {
    // If there is no "?>", find() gives npos and this is the whole document.
    const std::string_view declaration = document.substr(0, document.find("?>"));
    const size_t name = declaration.find("encoding");
    if (!document.starts_with("<?xml") || name == std::string_view::npos)
        return {};
    // The value may stand in either kind of quotation marks and ends at the kind that it began
    // with.
    const size_t begin = declaration.find_first_of("\"'", name);
    if (begin == std::string_view::npos)
        return {};
    const std::string_view value = declaration.substr(begin + 1);
    return std::string(value.substr(0, value.find(declaration[begin])));
}

std::string textInUTF8(std::string_view document) {
    // A conversion is accepted if its result still begins like XML. Single bytes taken for UTF-16
    // pair up into other characters and fail this test. They are then read as windows-1252, which
    // covers the printable characters of ISO-8859-1 too.
    const std::string encoding = declaredEncoding(document);
    // Programs that keep their texts in UTF-16 declare it even where they write single bytes.
    if (!encoding.empty())
        if (std::optional<std::string> text = Platform::textFromEncoding(document, encoding.c_str());
            text && text->starts_with("<?xml"))
            return std::move(*text);
    return Platform::textFromEncoding(document, "windows-1252").value_or(std::string());
}

// Appends the character of a reference such as "&#252;" or "&#xFC;" at the start of the text, as the parser
// reads it, and answers the reference's length. What is none stays as it is.
size_t appendReferenced(std::string& result, std::string_view text) {
    // The text has to start with "&#". XML knows just the small x, so "&#XFC;" fails below for
    // lack of a digit.
    const bool isHexadecimal = text.size() > 2 && text[2] == 'x';
    const char* const digits = text.data() + (isHexadecimal ? 3 : 2);
    const char* const end = text.data() + text.size();
    uint32_t character = 0;
    const auto [behind, error] = std::from_chars(digits, end, character, isHexadecimal ? 16 : 10);
    // Copies the "&" alone, and the caller goes on behind it as with plain text. A number that is
    // too large isn't caught here, since from_chars() still moves past its digits.
    if (error == std::errc::invalid_argument || behind == end || *behind != ';') {
        result += text.front();
        return 1;
    }
    const BaseAutoreleasePool pool;
    FormatBuffer buffer;
    // Zero and numbers beyond 32 bits give no character, but their reference is removed all the
    // same: "&#0;" leaves nothing.
    if (error == std::errc() && character)
        buffer.appendUnicodeCharacter(character);
    // Escaped again, as "&#60;" would otherwise put a bare "<" into the document and change its
    // structure.
    result += xmlText(buffer.makeString())->text();
    return static_cast<size_t>(behind + 1 - text.data());
}

std::string withoutCharacterReferences(std::string_view document) {
    struct Section {
        std::string_view begin, end;
    };
    // Inside these a "&#" is literal text and has to stay.
    constexpr Section untouched[] = {{"<![CDATA[", "]]>"}, {"<!--", "-->"}};
    std::string result;
    result.reserve(document.size());
    while (!document.empty()) {
        const size_t plain = std::min(document.find_first_of("<&"), document.size());
        result += document.substr(0, plain);
        document.remove_prefix(plain);
        // One character by default, so that a "<" or "&" that begins nothing special is copied and
        // the loop moves on.
        size_t length = std::min<size_t>(1, document.size());
        // A section is copied up to its end mark, which then passes as plain text. If the mark is
        // missing, the rest of the document belongs to the section.
        for (const Section& section : untouched)
            if (document.starts_with(section.begin))
                length = std::min(document.find(section.end, section.begin.size()), document.size());
        if (document.starts_with("&#"))
            length = appendReferenced(result, document);
        else
            result += document.substr(0, length);
        document.remove_prefix(length);
    }
    return result;
}
} // namespace

PN<XML_MiniNode> parseXMLFromBuffer(const NN<BaseBuffer>& buffer) {
    // Owns the text that the view below shows after a conversion.
    std::string converted;
    std::string_view document = buffer->text();
    if (!Platform::isUTF8(document))
        document = converted = textInUTF8(document);
    // The view may point into converted itself. The new text is built in a string of its own, so
    // the old one is replaced after it has been read to the end.
    if (document.find("&#") != std::string_view::npos)
        document = converted = withoutCharacterReferences(document);
    // Most values of a log come again and again.
    constexpr uint8_t shared = XML_MiniParser::ElementNames | XML_MiniParser::AttributeNames |
                               XML_MiniParser::AttributeValues | XML_MiniParser::Texts;
    // A file that needed no conversion is parsed from the given buffer, without a copy.
    const NN<BaseBuffer> text =
        converted.empty() ? buffer : BaseBuffer::bufferWithBytes(document.data(), document.size());
    text->setOffset(0);
    return XML_MiniParser(*text, shared).parse();
}

// Elements

void consumeChildElements(const PN<XML_MiniNode>& parent,
                          FunctionRef<void(const NN<XML_MiniNode>& child)> use) {
    if (!parent || !parent->children())
        return;
    const PN<BaseTypedArray<XML_MiniNode>>& children = parent->children();
    // Reversed, so that taking from the end yields the children in the order of the file without
    // moving the others up. A child can be freed after its use, and the parent has none left at
    // the end.
    children->reverse();
    while (BaseArray::count(children)) {
        const BaseAutoreleasePool pool;
        use(uncheckedCast<XML_MiniNode>(children->removeLastObject()).nonNull());
    }
}

PN<BaseString> childElementText(const PN<XML_MiniNode>& element, const NN<BaseString>& name) {
    const PN<XML_MiniNode> child = XML_MiniNode::childNamed(element, name);
    if (!child || !child->text())
        return nullptr;
    PN<BaseString> text = child->text()->stringByTrimmingWhitespace();
    // An element that holds nothing but white space counts as missing.
    return text->length() ? text : nullptr;
}

double childElementDouble(const PN<XML_MiniNode>& element, const NN<BaseString>& name) {
    const PN<XML_MiniNode> child = XML_MiniNode::childNamed(element, name);
    return child ? leadingNumber(child->text()) : NAN;
}

PN<BaseString> attributeText(const PN<XML_MiniNode>& element, KeyRef name) {
    // Null is accepted, so that the result of a search for an element can be passed on without a
    // check.
    if (!element)
        return nullptr;
    const PN<BaseString> value = BaseTypedDictionary<BaseString>::objectForKey(element->attributes(), name);
    return value ? PN<BaseString>(value->unescapeXML()) : nullptr;
}

double attributeDouble(const PN<XML_MiniNode>& element, KeyRef name) {
    return leadingNumber(attributeText(element, name));
}

// Values

double leadingNumber(const PN<BaseString>& text) {
    if (!text)
        return NAN;
    char* end = nullptr;
    // end is left behind the number, so whole is empty if the text doesn't start with one. For
    // "12,5 m" it is "12"; the text is then put together as "12.5 m" and read once more.
    double number = Platform::parseDouble(text->bytes(), &end);
    const std::string_view whole(text->bytes(), end);
    // Some programs write the decimal comma of their user.
    if (!whole.empty() && end[0] == ',' && ASCII::isDigit(end[1]) &&
        whole.find_first_of(".eE") == std::string_view::npos)
        number = Platform::parseDouble((std::string(whole) + '.' + (end + 1)).c_str(), nullptr);
    // Infinite values count as unreadable too.
    return !whole.empty() && std::isfinite(number) ? number : NAN;
}

double leadingQuantity(const PN<BaseString>& text) {
    constexpr struct {
        std::string_view name;
        double zero, factor;
    } imperialUnits[] = {
        {"ft", 0, foot}, {"feet", 0, foot}, {"cuft", 0, NAN}, {"psi", 0, 0.06894757}, {"f", 32, 5 / 9.0}};
    std::string unit; // the first word
    // Takes the first run of letters in lower case: "20 Ft." gives "ft".
    for (const char character : TextView(text))
        if (ASCII::isLetter(character))
            unit += static_cast<char>(std::tolower(character));
        else if (!unit.empty())
            break;
    const double number = leadingNumber(text);
    // "68 F" gives (68 - 32) * 5 / 9 = 20. The NaN factor of "cuft" makes such a volume unknown
    // instead of passing on its bare number. With another word, such as "m", the number stays as
    // it is.
    for (const auto& [name, zero, factor] : imperialUnits)
        if (unit == name)
            return (number - zero) * factor;
    return number;
}

size_t readWholeNumbers(std::string_view& text, std::string_view separators, std::span<double> numbers) {
    // Caps long runs of digits, so that they can't grow to infinity.
    constexpr double largest = 1e9;
    for (size_t i = 0; i < numbers.size(); ++i) {
        // The caller's text moves on after a complete number, not before: "2024-05-01T10:30Z" with
        // the separators "--T::" gives 5 and leaves "Z". There has to be a separator for each
        // number but the first. Entries behind the returned count aren't touched.
        std::string_view rest = text;
        if (i) {
            if (!rest.starts_with(separators[i - 1]))
                return i;
            rest.remove_prefix(1);
        }
        while (!rest.empty() && std::isspace(static_cast<unsigned char>(rest.front())))
            rest.remove_prefix(1);
        const bool isNegative = rest.starts_with('-');
        if (isNegative || rest.starts_with('+'))
            rest.remove_prefix(1);
        if (rest.empty() || !ASCII::isDigit(rest.front()))
            return i;
        double number = 0;
        for (; !rest.empty() && ASCII::isDigit(rest.front()); rest.remove_prefix(1))
            number = std::min(10 * number + (rest.front() - '0'), largest);
        numbers[i] = isNegative ? -number : number;
        text = rest;
    }
    return numbers.size();
}

double utcTimestampFromComponents(std::span<const double, 6> components) {
    // Hour 24 and second 60 pass, as ISO 8601 uses them for the midnight that ends a day and for
    // leap seconds.
    constexpr double lowest[] = {1, 1, 1, 0, 0, 0}, highest[] = {9999, 12, 31, 24, 59, 60};
    int values[6];
    for (size_t i = 0; i < components.size(); ++i) {
        // Negated so that NaN fails as well. The check has to precede the cast, which is undefined
        // for a value that doesn't fit into an int.
        if (!(components[i] >= lowest[i] && components[i] <= highest[i]))
            return NAN;
        values[i] = static_cast<int>(components[i]);
    }
    const auto [year, month, day, hour, minute, second] = values;
    return BaseDate::dateWithComponents(year, month, day, hour, minute, second)->timestamp();
}

double parseClockDuration(const PN<BaseString>& text) {
    double numbers[3];
    std::string_view rest = TextView(text);
    // "1:02:03" gives 3723 seconds and "45:30" gives 2730. A single number means minutes, so "45"
    // gives 2700. The array starts out uninitialized, and a case reads no more of it than was set.
    switch (readWholeNumbers(rest, "::", numbers)) {
    case 3:
        return numbers[0] * 3600 + numbers[1] * 60 + numbers[2];
    case 2:
        return numbers[0] * 60 + numbers[1];
    case 1:
        return numbers[0] * 60;
    default:
        return NAN;
    }
}

// Dives

void ImportedDives::add(const NN<BaseDictionary>& dive) {
    // The dive is kept as JSON text, with its start beside it, or 0 if it has none.
    dives.push_back({BaseDictionary::numberForKey(dive, "start", 0),
                     BaseObject::toStringWithFormat(dive, TextFormat::storedJSON)});
}

NN<BaseDictionary> newImportedEntryDictionary() {
    return makeObject<LogEntry>()->dictionary();
}

PN<BaseDictionary> importedSample(double time, double depth, double temperature) {
    // -0.4 m becomes 0, while -3 m is too much for the weather and stays as it is.
    constexpr double surfaceError = -1; // m; what a computer may show too little, by the weather
    if (std::isnan(time) || std::isnan(depth))
        return nullptr;
    auto sample = makeObject<BaseDictionary>(4u);
    sample->setObjectForKey(time, "t");
    // The log refuses a dive above water.
    sample->setObjectForKey(depth < 0 && depth >= surfaceError ? 0 : depth, "depth");
    sample->setDoubleForKey(temperature, "temperature");
    return sample;
}

PN<BaseDictionary> importedPosition(double latitude, double longitude) {
    // The exact point 0, 0 counts as unknown, but a single coordinate of 0 is accepted.
    if (std::isnan(latitude) || std::isnan(longitude) || (latitude == 0 && longitude == 0))
        return nullptr;
    return BaseDictionary::dictionaryWithKeysAndValues({{"latitude", latitude}, {"longitude", longitude}});
}

void fillSummaryFromSamples(const NN<BaseDictionary>& dive) {
    const SampleSummary summary(dive);
    if (!summary.count)
        return;
    // What the dive already tells wins over its samples, which step in where the value is NaN. A
    // summary value that is NaN itself isn't stored.
    const auto fill = [&](KeyRef key, double value) {
        if (std::isnan(BaseDictionary::numberForKey(dive, key)) && !std::isnan(value))
            dive->setObjectForKey(value, key);
    };
    fill("duration", summary.lastTime);
    fill("max_depth", summary.deepest);
    fill("water_temperature", summary.coldest);
}
