/*
 * Reads an XML document in one pass into a tree of XML_MiniNode. Instead of recursing it keeps the
 * started elements, with their text so far, on the stack open_, while the reading methods move the
 * shared position in input_. A start tag pushes an element, its end tag pops it, and finish hands
 * it to its parent or makes it the root. A fault makes a method return false, which ends parse
 * with null.
 */
#include "Core/Utility/XML_MiniParser.h"

#include "Core/Utility/ASCII.h"

namespace {
// Bounds the stack that releasing and writing a hostile document can use.
constexpr size_t maxOpenElements = 256;

bool isWhitespace(char c) {
    return c == ' ' || (c >= 9 && c <= 13);
}
bool startsName(char c) {
    return ASCII::isLetter(c) || c == '_' || c == ':';
}
bool continuesName(char c) {
    return startsName(c) || ASCII::isDigit(c) || c == '-' || c == '.';
}
} // namespace

PN<XML_MiniNode> XML_MiniParser::parse() {
    // In the first round no element is open, so the markup has to be a start tag: end tags and
    // character data fail on an empty stack. A root such as <a/> is never pushed and ends the loop
    // at once.
    do {
        BaseAutoreleasePool pool;
        if (!open_.empty() && !readText())
            return nullptr;
        if (!skipComments() || !input_.take('<') || !readMarkup())
            return nullptr;
    } while (!open_.empty());
    // Behind the root just white space, comments and processing instructions may stand, so
    // <a/><b/> gives null.
    return skipComments() && !nextByte() ? root_ : nullptr;
}

// The byte at the position, 0 at the end of the document.
char XML_MiniParser::nextByte() {
    return input_.has(1) ? *input_.position() : '\0';
}

bool XML_MiniParser::skipWhitespace() {
    const bool isAny = isWhitespace(nextByte());
    while (isWhitespace(nextByte()))
        input_.skip(1);
    // Tells readStartTag whether an attribute may follow.
    return isAny;
}

// Skips white space, comments and processing instructions; false when one of them is faulty.
bool XML_MiniParser::skipComments() {
    for (;;) {
        skipWhitespace();
        if (input_.take("<?")) {
            if (!skipThrough('>'))
                return false;
        } else if (input_.take("<!--")) {
            // Two hyphens end a comment, so a '>' has to follow them.
            do {
                // Stops behind a hyphen; unless a second one follows directly, as in a-b, the
                // search goes on.
                if (!skipThrough('-'))
                    return false;
            } while (!input_.take('-'));
            if (!input_.take('>'))
                return false;
        } else {
            return true;
        }
    }
}

bool XML_MiniParser::skipThrough(char last) {
    for (char byte; (byte = nextByte());) {
        input_.skip(1);
        if (byte == last)
            return true;
    }
    return false;
}

// Reads the text up to the next '<'.
bool XML_MiniParser::readText() {
    std::string& text = open_.back().text;
    for (char byte; (byte = nextByte()); input_.skip(1)) {
        if (byte == '<')
            return true;
        // Entities stay as written until the end tag. Text before and after a child element is
        // joined in the one string.
        text += byte;
    }
    return false;
}

// Reads what begins with the '<' before the position.
bool XML_MiniParser::readMarkup() {
    if (input_.take('/'))
        return readEndTag();
    if (input_.take("![CDATA["))
        return readCharacterData();
    // Other markup with '!', such as <!DOCTYPE, also comes here and fails, as no name begins with
    // that.
    return readStartTag();
}

std::string_view XML_MiniParser::readName() {
    if (!startsName(nextByte()))
        return {};
    const size_t length = input_.endOfRun(continuesName);
    // Points into the document and is not a copy; makeString turns it into an object.
    const std::string_view name(input_.position(), length);
    input_.skip(length);
    return name;
}

bool XML_MiniParser::readStartTag() {
    const std::string_view name = readName();
    // Tested before the element is pushed, so the stack never grows past the limit. With 256
    // elements open even one that closes itself is refused.
    if (name.empty() || open_.size() == maxOpenElements)
        return false;
    auto node = makeObject<XML_MiniNode>(makeString(name, ElementNames));
    for (;;) {
        const bool isSeparated = skipWhitespace();
        if (input_.take('>')) {
            open_.push_back({std::move(node), {}});
            return true;
        }
        if (input_.take("/>")) {
            finish(std::move(node));
            return true;
        }
        // White space has to come before each attribute, so <a b="1"c="2"> is faulty, while '>'
        // and "/>" need none.
        if (!isSeparated || !readAttribute(*node))
            return false;
    }
}

bool XML_MiniParser::readAttribute(XML_MiniNode& node) {
    const std::string_view nameText = readName();
    if (nameText.empty())
        return false;
    const NN<BaseString> name = makeString(nameText, AttributeNames);
    skipWhitespace();
    if (!input_.take('='))
        return false;
    skipWhitespace();
    const char quote = nextByte();
    if (quote != '"' && quote != '\'')
        return false;
    input_.skip(1);
    std::string value;
    for (char byte; (byte = nextByte()) != quote; input_.skip(1)) {
        // A 0 means that the document ended before the closing quote.
        if (!byte || byte == '<')
            return false;
        // Each white space byte becomes one space, so a line break inside a value does not
        // survive. Entities are left as they are.
        value += isWhitespace(byte) ? ' ' : byte;
    }
    input_.skip(1);
    node.setAttribute(name, makeString(value, AttributeValues));
    return true;
}

bool XML_MiniParser::readEndTag() {
    const std::string_view name = readName();
    // Only the innermost open element may end, so <a><b></a> is faulty.
    if (open_.empty() || name != open_.back().node->name()->text())
        return false;
    skipWhitespace();
    if (!input_.take('>'))
        return false;
    // Taken off the stack before finish, which adds the node to the last open element; left there,
    // the node would become its own child.
    OpenElement element = std::move(open_.back());
    open_.pop_back();
    // An element without any text keeps a null text, but white space alone counts as text.
    if (!element.text.empty()) {
        const NN<BaseString> text = BaseString::stringWithText(element.text)->unescapeXML();
        // Interned after the entities are replaced, so that texts written differently but equal in
        // meaning share one string.
        element.node->setText(internFlags_ & Texts ? strings_.intern(text->text()) : text);
    }
    finish(std::move(element.node));
    return true;
}

bool XML_MiniParser::readCharacterData() {
    // Character data belongs to an element and is faulty outside the root.
    if (open_.empty())
        return false;
    std::string data;
    while (!input_.take("]]>")) {
        const char byte = nextByte();
        // Behind two brackets stands a third one or the end.
        if (!byte || (data.ends_with("]]") && byte != ']'))
            return false;
        data += byte;
        input_.skip(1);
    }
    // Escaped, since the entities of the whole text are replaced when the element ends.
    open_.back().text += BaseString::stringWithText(data)->escapeXML()->text();
    return true;
}

void XML_MiniParser::finish(Owned<XML_MiniNode> node) {
    // The node is not on the stack here: an end tag has popped it, and an element that closes
    // itself was never pushed. An empty stack therefore means that it is the root.
    if (open_.empty())
        root_ = std::move(node);
    else
        open_.back().node->addChild(std::move(node));
}

NN<BaseString> XML_MiniParser::makeString(std::string_view text, InternFlags use) {
    // `use` names the kind of text, and internFlags_ decides for each kind whether equal texts
    // share one string or each gets its own.
    return internFlags_ & use ? strings_.intern(text) : BaseString::stringWithText(text);
}
