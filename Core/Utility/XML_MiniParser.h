#pragma once

#include "Core/Utility/InputWindow.h"
#include "Core/Utility/StringInternPool.h"
#include "Core/Utility/XML_MiniNode.h"

#include <string>

// Reads the XML documents of other applications: elements, attributes, text, the five predefined entities,
// CDATA sections, comments and processing instructions. A document type declaration, and text right after a
// comment, are refused. Names are ASCII. A zero byte ends the document.
class XML_MiniParser {
public:
    // What shares one string for equal texts within the document.
    enum InternFlags : uint8_t { ElementNames = 1, AttributeNames = 2, AttributeValues = 4, Texts = 8 };

    // Reads one document from the stream, which outlives the parser.
    XML_MiniParser(IOAbstract& stream, uint8_t internFlags)
        : input_(stream, 4096), internFlags_(internFlags) {}

    // The root element; null for anything but one whole element with comments and the like around it.
    PN<XML_MiniNode> parse();

private:
    struct OpenElement {
        Owned<XML_MiniNode> node;
        std::string text; // with its entities
    };

    char nextByte();
    bool skipWhitespace();
    bool skipComments();
    bool skipThrough(char last);

    bool readText();
    bool readMarkup();
    bool readStartTag();
    bool readAttribute(XML_MiniNode& node);
    bool readEndTag();
    bool readCharacterData();
    std::string_view readName();
    void finish(Owned<XML_MiniNode> node);
    NN<BaseString> makeString(std::string_view text, InternFlags use);

    InputWindow input_;
    const uint8_t internFlags_;
    StringInternPool strings_;
    std::vector<OpenElement> open_; // the innermost last
    Owned<XML_MiniNode> root_;      // once it is closed
};
