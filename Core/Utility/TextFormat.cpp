/*
 * Turns objects and containers into text, in a syntax chosen by the low bits of a format code.
 * toStringWithFormat asks an object for its text, then for a representation, and at last writes
 * its class and address. Containers append their members to a buffer one by one, and ListWriter
 * puts the punctuation around them: startItem comes before each item and end after the last. In
 * compact form the text is final as it is written; otherwise it is taken apart and laid out again
 * at the end.
 */
#include "Core/Utility/TextFormat.h"

#include "Core/Utility/BaseArray.h"
#include "Core/Utility/BaseDictionary.h"
#include "Core/Utility/BaseNull.h"
#include "Core/Utility/BaseSet.h"

#include <algorithm>
#include <array>
#include <span>

namespace {
bool isPlaceholder(const NN<BaseObject>& object) {
    return object.get() == LateInitPlaceholder::sharedInstance().get();
}

struct Punctuation {
    std::string_view opening;
    std::string_view closing;
    std::string_view separator;
    std::string_view keySeparator = "";
};
// The row of the code's syntax; one that has none is written as a description.
const Punctuation& punctuationFor(uint16_t formatCode, std::span<const Punctuation> rows) {
    const size_t syntax = TextFormat::syntaxOf(formatCode);
    return rows[syntax < rows.size() ? syntax : 0];
}

// The index is the syntax, so Lua = 2 finds the third row, and the rows must keep the order of the
// enum. Where the separators are empty, as with <dict>, the elements themselves set the entries
// apart.
constexpr Punctuation dictionaryPunctuation[] = {
    {"DICTIONARY (", ")", ",", "->"},
    {"{", "}", ",", ":"},
    {"{", "}", ",", "="},
    {"<dict>", "</dict>", "", ""},
    {"{", "}", ",", ":"},
    {"Dict(", ")", ",", ","},
    {"", "", "", ""},
    {"struct(", ")", ",", ","},
};
// The space as separator in the XMLElements row also tells breaksIntoLines to keep an array in one
// line; dictionaries and sets have none there and break.
constexpr Punctuation arrayPunctuation[] = {
    {"ARRAY (", ")", ","}, {"[", "]", ","},      {"{", "}", ","}, {"<array>", "</array>", ""},
    {"", "", ","},         {"Array(", ")", ","}, {"", "", " "},   {"{", "}", ","},
};
constexpr Punctuation setPunctuation[] = {
    {"SET (", ")", ","}, {"[", "]", ","},    {"{", "}", ","}, {"<set>", "</set>", ""},
    {"", "", ","},       {"Set(", ")", ","}, {"", "", ""},    {"{", "}", ","},
    {"", "", ""},
};
} // namespace

NN<BaseString> BaseObject::toStringWithFormat(const PN<BaseObject>& object, uint16_t formatCode) {
    if (!object)
        return toStringWithFormat(BaseNull::sharedInstance(), formatCode);
    BaseAutoreleasePool pool;
    // The marked address is a string that is written in turn, so the flag must be cleared first;
    // left set, that string would become an address again, without end.
    if (formatCode & TextFormat::objectsByReference && !hasClass(object, BaseArray::className))
        return toStringWithFormat(
            BaseString::stringWithFormat("\x1BOBJ(%p)", static_cast<const void*>(object.get())),
            formatCode & ~TextFormat::objectsByReference);

    const NN<BaseObject> text = object->textForFormat(formatCode);
    if (!isPlaceholder(text))
        return uncheckedCast<BaseString>(text).nonNull();
    // The representation goes through the same steps and may name another object; a chain that
    // came back to its start would never end.
    const NN<BaseObject> representation = object->representation();
    if (!isPlaceholder(representation))
        return toStringWithFormat(representation, formatCode);
    return toStringWithFormat(BaseString::stringWithFormat("Unknown object of class %s (%s) at %p",
                                                           object->getClass(), object->getRTIClass(),
                                                           static_cast<const void*>(object.get())),
                              formatCode);
}

// Serves classes that have only textForFormat. Dictionaries and arrays go the other way,
// overriding this and making textForFormat from it, so that nested ones write into one buffer.
void BaseObject::appendTextForFormat(FormatBuffer& buffer, uint16_t formatCode) const {
    buffer.appendString(toStringWithFormat(borrow(this), formatCode));
}

namespace {
// Writes a list: the items one after the other, and what stands around them. Whether the list takes several
// lines shows at its end.
class ListWriter {
public:
    // Except in compact form the opening waits for layOut, because the space after it depends on
    // all the items.
    ListWriter(FormatBuffer& buffer, uint16_t formatCode, const Punctuation& punctuation)
        : buffer_(buffer), formatCode_(formatCode), punctuation_(punctuation), start_(buffer.length()) {
        if (isCompact())
            buffer.appendString(punctuation.opening);
    }

    // Comes right before the item's text. In compact form it writes the separator for all but the
    // first item; otherwise it notes the position, and the items stand in the buffer with nothing
    // between them.
    void startItem() {
        if (!isCompact())
            itemStarts_.push_back(buffer_.length());
        else if (!std::exchange(isEmpty_, false))
            buffer_.appendString(punctuation_.separator);
    }
    void end() {
        if (isCompact())
            buffer_.appendString(punctuation_.closing);
        else
            layOut();
    }

private:
    bool isCompact() const { return formatCode_ & TextFormat::compact; }
    void layOut();
    bool breaksIntoLines(const std::vector<std::string_view>& items) const;
    void appendIndented(std::string_view text);

    FormatBuffer& buffer_;
    const uint16_t formatCode_;
    const Punctuation& punctuation_;
    const size_t start_;
    bool isEmpty_ = true;
    std::vector<size_t> itemStarts_;
};

void ListWriter::layOut() {
    // A copy, since the items are views into it and the buffer is cut back before they are written
    // again. The starts count from the beginning of the buffer: with start_ 10, starts 10 and 13
    // and length 18, the items are bytes 0 to 2 and 3 to 7 of the copy.
    const std::string text(buffer_.view().substr(start_));
    std::vector<std::string_view> items;
    for (size_t i = 0; i < itemStarts_.size(); ++i) {
        const size_t itemEnd = i + 1 < itemStarts_.size() ? itemStarts_[i + 1] : buffer_.length();
        items.push_back(std::string_view(text).substr(itemStarts_[i] - start_, itemEnd - itemStarts_[i]));
    }
    const bool breaks = breaksIntoLines(items);
    const char* const space = breaks ? "\n  " : " ";

    buffer_.setLength(start_);
    buffer_.appendString(punctuation_.opening);
    for (size_t i = 0; i < items.size(); ++i) {
        if (i)
            buffer_.appendString(punctuation_.separator);
        buffer_.appendString(space);
        if (breaks)
            appendIndented(items[i]);
        else
            buffer_.appendString(items[i]);
    }
    // Asks for emptiness first, as an empty dictionary in XMLElements counts as broken but gets
    // two spaces all the same.
    buffer_.appendString(items.empty() ? "  " : breaks ? "\n" : " ");
    buffer_.appendString(punctuation_.closing);
}

bool ListWriter::breaksIntoLines(const std::vector<std::string_view>& items) const {
    constexpr size_t longestLine = 60; // bytes, with a separator and a space for each item
    if (TextFormat::syntaxOf(formatCode_) == TextFormat::XMLElements)
        return !punctuation_.separator.starts_with(' ');
    size_t length = 0;
    for (const std::string_view item : items) {
        // Three items of 18 bytes with a comma count 3 * 20 = 60 and stay in one line; a further
        // item of one byte makes 63. A nested list that broke brings its line feeds along and
        // breaks the outer one too.
        length += punctuation_.separator.size() + 1 + item.size();
        if (length > longestLine || item.find('\n') != std::string_view::npos)
            return true;
    }
    return false;
}

// Shifts the lines after the first, which has its indent from layOut. Each enclosing list does so
// again, so a line two lists deep ends up with four spaces; a line feed within a member's own text
// is indented alike.
void ListWriter::appendIndented(std::string_view text) {
    for (size_t lineEnd; (lineEnd = text.find('\n')) != std::string_view::npos;
         text.remove_prefix(lineEnd + 1)) {
        buffer_.appendString(text.substr(0, lineEnd));
        buffer_.appendString("\n  ");
    }
    buffer_.appendString(text);
}

// With objectsByReference the call must go through toStringWithFormat, where the flag is handled;
// a dictionary's own appendTextForFormat would write its contents.
void appendMember(FormatBuffer& buffer, const BaseObject& member, const BaseObject& container,
                  uint16_t formatCode) {
    if (&member == &container)
        buffer.appendString("[self reference detected]"); // as it stands, in every syntax
    else if (formatCode & TextFormat::objectsByReference)
        buffer.appendString(BaseObject::toStringWithFormat(borrow(&member), formatCode));
    else
        member.appendTextForFormat(buffer, formatCode);
}

// The addresses of key and text are equal just when the key is a string. Lua needs this: the
// string 1a becomes ["1a"], the number 1 becomes [1], and the string ok_1 stands bare.
void appendKey(FormatBuffer& buffer, const BaseImmutableObject& key, const BaseString& text,
               uint16_t formatCode) {
    switch (TextFormat::syntaxOf(formatCode)) {
    case TextFormat::JSON:
        if (formatCode & TextFormat::jsonExtras && text.isIdentifier())
            return buffer.appendString(&text);
        return text.appendTextForFormat(buffer, TextFormat::JSON);
    case TextFormat::Lua:
        if (&key == &text && text.isIdentifier())
            return buffer.appendString(&text);
        buffer.appendByte('[');
        text.appendTextForFormat(buffer, &key == &text ? TextFormat::Description : TextFormat::Plain);
        return buffer.appendByte(']');
    case TextFormat::PropertyList:
        return buffer.appendFormat("<key>%S</key>", &text);
    case TextFormat::SourceLiteral:
    case TextFormat::Matlab:
        return text.appendTextForFormat(buffer, TextFormat::syntaxOf(formatCode));
    default:
        return buffer.appendString(&text);
    }
}

// Makes an element of the text from `start` on, unless it is that element already.
void wrapInElement(FormatBuffer& buffer, size_t start, const BaseString& name) {
    // The value is written before its tag because only its text shows whether it already is the
    // element. Under the key name, <name>x</name> stays as it is, x is wrapped, and an empty text
    // gives <name/>.
    const std::string content(buffer.view().substr(start));
    const NN<BaseString> tag = BaseString::stringWithFormat("<%S>", &name);
    if (content.starts_with(tag->text()))
        return;
    buffer.setLength(start);
    if (content.empty())
        return buffer.appendFormat("<%S/>", &name);
    buffer.appendString(tag);
    buffer.appendString(content);
    buffer.appendFormat("</%S>", &name);
}
} // namespace

// Containers are written from retained members, without their lock: a member's text is foreign code, which
// may destroy an object whose destructor writes to this very container. Strings and numbers run none.

namespace {
bool isString(const BaseObject& object) {
    return object.getClass().text() == BaseString::className;
}
bool isNumber(const BaseObject& object) {
    return object.getClass().text() == BaseNumber::className;
}
} // namespace

// Writes a handful of texts and numbers as compact JSON, right from the table: samples of dives and records
// are like that. Of other dictionaries it writes nothing and answers false.
bool BaseDictionary::appendPlainEntries(FormatBuffer& buffer, uint16_t formatCode) const {
    const auto isBefore = [](const Slot* a, const Slot* b) {
        return static_cast<const BaseString*>(a->key)->BaseString::compare(*b->key) < 0;
    };
    std::array<const Slot*, 32> entries;
    const auto begin = entries.begin();
    auto end = begin;

    // The pointers in entries lead into the table, so the lock stays held until the last one is
    // written.
    const ReadGuard guard(lock_);
    for (const Slot& slot : table_) {
        if (!slot.key)
            continue;
        // Nothing has been written by now, so the caller can begin anew in the general way; a 33rd
        // entry leads there too.
        if (end == entries.end() || !isString(*slot.key) || !(isNumber(*slot.value) || isString(*slot.value)))
            return false;
        auto place = end;
        // Inserts into the sorted part: with b and d in place, c finds the place of d, which moves
        // one up. There is room, since a full array has returned above.
        if (formatCode & TextFormat::sortedKeys) {
            place = std::upper_bound(begin, end, &slot, isBefore);
            std::move_backward(place, end, end + 1);
        }
        *place = &slot;
        ++end;
    }
    buffer.appendByte('{');
    for (auto entry = begin; entry != end; ++entry) {
        if (entry != begin)
            buffer.appendByte(',');
        (*entry)->key->appendTextForFormat(buffer, formatCode);
        buffer.appendByte(':');
        (*entry)->value->appendTextForFormat(buffer, formatCode);
    }
    buffer.appendByte('}');
    return true;
}

void BaseDictionary::appendTextForFormat(FormatBuffer& buffer, uint16_t formatCode) const {
    // sortedKeys is not among them because the short way sorts by itself, so storedJSON and
    // digestJSON can take it as well as hostJSON.
    constexpr uint16_t relevant = TextFormat::syntaxMask | TextFormat::compact | TextFormat::jsonExtras |
                                  TextFormat::objectsByReference;
    if ((formatCode & relevant) == TextFormat::hostJSON && appendPlainEntries(buffer, formatCode))
        return;

    const Punctuation& punctuation = punctuationFor(formatCode, dictionaryPunctuation);
    const bool isMatlab =
        TextFormat::syntaxOf(formatCode) == TextFormat::Matlab; // which has values in braces
    const char* const space = formatCode & TextFormat::compact ? "" : " ";
    // Gives -> in compact form and the same between spaces otherwise. An empty keySeparator leaves
    // two spaces, and Matlab's compact one is ,{ with the brace closed after the value.
    const std::string separator =
        space + std::string(punctuation.keySeparator) + space + (isMatlab ? "{" : "");
    const auto appendEntry = [&](const BaseImmutableObject& key, const BaseObject& value) {
        // A string key is used itself, not a copy, since appendKey compares the addresses.
        const BaseString& text = key.getClass().text() == BaseString::className
                                     ? static_cast<const BaseString&>(key)
                                     : *toStringWithFormat(borrow(&key), formatCode);
        if (TextFormat::syntaxOf(formatCode) == TextFormat::XMLElements) {
            const size_t start = buffer.length();
            appendMember(buffer, value, *this, formatCode);
            return wrapInElement(buffer, start, text);
        }
        appendKey(buffer, key, text, formatCode);
        buffer.appendString(separator);
        appendMember(buffer, value, *this, formatCode);
        if (isMatlab)
            buffer.appendByte('}');
    };

    ListWriter list(buffer, formatCode, punctuation);
    for (const auto& entry :
         retainedEntries(formatCode & TextFormat::sortedKeys ? KeyOrder::Sorted : KeyOrder::Table)) {
        BaseAutoreleasePool turn;
        list.startItem();
        appendEntry(*entry.key, *entry.value);
    }
    list.end();
}

// An array keeps its order even under sortedKeys, which is passed on to its members.
void BaseArray::appendTextForFormat(FormatBuffer& buffer, uint16_t formatCode) const {
    ListWriter list(buffer, formatCode, punctuationFor(formatCode, arrayPunctuation));
    for (const Owned<BaseObject>& item : retainedItems()) {
        BaseAutoreleasePool pool;
        list.startItem();
        appendMember(buffer, *item, *this, formatCode);
    }
    list.end();
}

namespace {
template <class Container>
NN<BaseString> textOf(const Container& container, uint16_t formatCode) {
    FormatBuffer buffer;
    container.appendTextForFormat(buffer, formatCode);
    return buffer.makeString();
}
} // namespace

NN<BaseObject> BaseDictionary::textForFormat(uint16_t formatCode) const {
    return textOf(*this, formatCode);
}

NN<BaseObject> BaseArray::textForFormat(uint16_t formatCode) const {
    return textOf(*this, formatCode);
}

NN<BaseObject> BaseSet::textForFormat(uint16_t formatCode) const {
    const KeyOrder order = formatCode & TextFormat::sortedKeys ? KeyOrder::Sorted : KeyOrder::Table;
    FormatBuffer buffer;
    ListWriter list(buffer, formatCode, punctuationFor(formatCode, setPunctuation));
    for (const auto& object : retainedObjects(order)) {
        BaseAutoreleasePool pool;
        list.startItem();
        appendMember(buffer, *object, *this, formatCode);
    }
    list.end();
    return buffer.makeString();
}

NN<BaseString> formatList(const std::vector<Owned<BaseString>>& items, uint16_t formatCode,
                          const char* opening, const char* closing, const char* separator) {
    // The list keeps a reference to this, so it must be declared first. The items are taken as
    // finished texts, with no quotes or escapes added.
    const Punctuation punctuation{opening, closing, separator};
    FormatBuffer buffer;
    ListWriter list(buffer, formatCode, punctuation);
    for (const auto& item : items) {
        list.startItem();
        buffer.appendString(item);
    }
    list.end();
    return buffer.makeString();
}
