#include "Core/Utility/TextFormat.h"

#include "Core/Utility/BaseArray.h"
#include "Core/Utility/BaseDictionary.h"
#include "Core/Utility/BaseNull.h"
#include "Core/Utility/BaseSet.h"

#include <span>

namespace {
constexpr char selfReference[] = "[self reference detected]"; // as it stands, in every syntax

bool isPlaceholder(const NN<BaseObject>& object) {
    return object.get() == LateInitPlaceholder::sharedInstance().get();
}

struct Punctuation {
    const char* opening;
    const char* closing;
    const char* separator;
    const char* keySeparator = "";
};
// The row of the code's syntax; one that has none is written as a description.
const Punctuation& punctuationFor(uint16_t formatCode, std::span<const Punctuation> rows) {
    const size_t syntax = TextFormat::syntaxOf(formatCode);
    return rows[syntax < rows.size() ? syntax : 0];
}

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
constexpr Punctuation arrayPunctuation[] = {
    {"ARRAY (", ")", ","},
    {"[", "]", ","},
    {"{", "}", ","},
    {"<array>", "</array>", ""},
    {"", "", ","},
    {"Array(", ")", ","},
    {"", "", " "},
    {"{", "}", ","},
};
constexpr Punctuation setPunctuation[] = {
    {"SET (", ")", ","},
    {"[", "]", ","},
    {"{", "}", ","},
    {"<set>", "</set>", ""},
    {"", "", ","},
    {"Set(", ")", ","},
    {"", "", ""},
    {"{", "}", ","},
    {"", "", ""},
};
} // namespace

NN<BaseString> BaseObject::toStringWithFormat(const PN<BaseObject>& object, uint16_t formatCode) {
    if (!object)
        return toStringWithFormat(BaseNull::sharedInstance(), formatCode);
    BaseAutoreleasePool pool;
    if (formatCode & TextFormat::objectsByReference && !hasClass(object, BaseArray::className))
        return toStringWithFormat(
            BaseString::stringWithFormat("\x1BOBJ(%p)", static_cast<const void*>(object.get())),
            formatCode & ~TextFormat::objectsByReference);

    const NN<BaseObject> text = object->textForFormat(formatCode);
    if (!isPlaceholder(text))
        return uncheckedCast<BaseString>(text).nonNull();
    const NN<BaseObject> representation = object->representation();
    if (!isPlaceholder(representation))
        return toStringWithFormat(representation, formatCode);
    return toStringWithFormat(BaseString::stringWithFormat("Unknown object of class %s (%s) at %p",
                                                           object->getClass(), object->getRTIClass(),
                                                           static_cast<const void*>(object.get())),
                              formatCode);
}

namespace {
// The text of a key before the separator; `key` is a dictionary's key, `text` its text.
NN<BaseString> keyText(const NN<BaseImmutableObject>& key, const NN<BaseString>& text, uint16_t formatCode) {
    const auto quoted = [&](uint16_t syntax) { return BaseObject::toStringWithFormat(text, syntax); };
    switch (TextFormat::syntaxOf(formatCode)) {
    case TextFormat::JSON:
        return formatCode & TextFormat::jsonExtras && text->isIdentifier() ? text : quoted(TextFormat::JSON);
    case TextFormat::Lua:
        if (!BaseObject::hasClass(key, BaseString::className))
            return BaseString::stringWithFormat("[%s]", text);
        return text->isIdentifier() ? text : BaseString::stringWithFormat("[%@]", text);
    case TextFormat::PropertyList:
        return BaseString::stringWithFormat("<key>%S</key>", text);
    case TextFormat::SourceLiteral:
        return quoted(TextFormat::SourceLiteral);
    case TextFormat::Matlab:
        return quoted(TextFormat::Matlab);
    default:
        return text;
    }
}

NN<BaseString> xmlElement(const NN<BaseString>& name, const NN<BaseString>& content) {
    if (!content->length())
        return BaseString::stringWithFormat("<%S/>", name);
    if (content->hasPrefix(BaseString::stringWithFormat("<%S>", name)))
        return content;
    return BaseString::stringWithFormat("<%S>%S</%S>", name, content, name);
}

NN<BaseString> entryText(const NN<BaseImmutableObject>& key, NN<BaseString> value, uint16_t formatCode) {
    const NN<BaseString> name = BaseObject::hasClass(key, BaseString::className)
                                    ? uncheckedCast<BaseString>(key).nonNull()
                                    : BaseObject::toStringWithFormat(key, formatCode);
    const TextFormat::Syntax syntax = TextFormat::syntaxOf(formatCode);
    if (syntax == TextFormat::XMLElements)
        return xmlElement(name, value);
    if (syntax == TextFormat::Matlab)
        value = BaseString::stringWithFormat("{%s}", value);
    const char* separator = punctuationFor(formatCode, dictionaryPunctuation).keySeparator;
    if (formatCode & TextFormat::compact)
        return BaseString::stringWithFormat("%s%s%s", keyText(key, name, formatCode), separator, value);
    return BaseString::stringWithFormat("%s %s %s", keyText(key, name, formatCode), separator, value);
}
} // namespace

// Containers are written from retained members, without their lock: a member's text is foreign code, which may
// destroy an object whose destructor writes to this very container.

NN<BaseObject> BaseDictionary::textForFormat(uint16_t formatCode) const {
    const KeyOrder order = formatCode & TextFormat::sortedKeys ? KeyOrder::Sorted : KeyOrder::Table;
    std::vector<Owned<BaseString>> texts;
    for (const auto& entry : retainedEntries(order)) {
        BaseAutoreleasePool pool;
        texts.push_back(entryText(entry.key,
                                  entry.value.get() == this ? BaseString::stringWithLiteral(selfReference)
                                                            : toStringWithFormat(entry.value, formatCode),
                                  formatCode));
    }
    const Punctuation& row = punctuationFor(formatCode, dictionaryPunctuation);
    return formatList(texts, formatCode, row.opening, row.closing, row.separator);
}

NN<BaseObject> BaseArray::textForFormat(uint16_t formatCode) const {
    std::vector<Owned<BaseString>> texts;
    for (const Owned<BaseObject>& item : retainedItems()) {
        BaseAutoreleasePool pool;
        texts.push_back(item.get() == this ? BaseString::stringWithLiteral(selfReference)
                                           : toStringWithFormat(item, formatCode));
    }
    const Punctuation& row = punctuationFor(formatCode, arrayPunctuation);
    return formatList(texts, formatCode, row.opening, row.closing, row.separator);
}

NN<BaseObject> BaseSet::textForFormat(uint16_t formatCode) const {
    const KeyOrder order = formatCode & TextFormat::sortedKeys ? KeyOrder::Sorted : KeyOrder::Table;
    std::vector<Owned<BaseString>> texts;
    for (const auto& object : retainedObjects(order))
        texts.push_back(toStringWithFormat(object, formatCode));
    const Punctuation& row = punctuationFor(formatCode, setPunctuation);
    return formatList(texts, formatCode, row.opening, row.closing, row.separator);
}

namespace {
bool breaksIntoLines(const std::vector<Owned<BaseString>>& items, uint16_t formatCode, std::string_view separator) {
    constexpr size_t longestLine = 60; // bytes, separators and a space for each item included
    if (TextFormat::syntaxOf(formatCode) == TextFormat::XMLElements)
        return !separator.starts_with(' ');
    size_t length = 0;
    for (const auto& item : items) {
        length += separator.size() + 1 + item->text().size();
        if (length > longestLine || item->text().find('\n') != std::string_view::npos)
            return true;
    }
    return false;
}

void appendIndented(FormatBuffer& buffer, std::string_view text) {
    for (size_t lineEnd; (lineEnd = text.find('\n')) != std::string_view::npos; text.remove_prefix(lineEnd + 1)) {
        buffer.appendString(text.substr(0, lineEnd));
        buffer.appendString("\n  ");
    }
    buffer.appendString(text);
}
} // namespace

NN<BaseString> formatList(const std::vector<Owned<BaseString>>& items, uint16_t formatCode, const char* opening,
                          const char* closing, const char* separator) {
    const bool isCompact = formatCode & TextFormat::compact;
    const bool breaks = !isCompact && !items.empty() && breaksIntoLines(items, formatCode, separator);
    FormatBuffer buffer;
    buffer.appendString(opening);
    buffer.appendString(isCompact ? "" : breaks ? "\n  " : " ");
    for (size_t i = 0; i < items.size(); ++i) {
        if (i) {
            buffer.appendString(separator);
            buffer.appendString(isCompact ? "" : breaks ? "\n  " : " ");
        }
        if (breaks)
            appendIndented(buffer, items[i]->text());
        else
            buffer.appendString(items[i]->text());
    }
    buffer.appendString(isCompact ? "" : breaks ? "\n" : " ");
    buffer.appendString(closing);
    return buffer.makeString();
}
