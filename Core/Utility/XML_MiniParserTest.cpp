/*
 * Feeds whole documents from memory to the XML parser and compares the tree it builds, written as
 * text, with what is expected. A refused document gives null, which describe turns into a word of
 * its own, so a wrong refusal shows up as a readable difference. The tests of XML_MiniNode use the
 * parser only to get a tree, and then check the lookups by name and the way back to XML.
 */
#include "Core/Utility/XML_MiniParser.h"

#include "Core/Utility/BaseBuffer.h"
#include "Core/Utility/TextFormat.h"

#include <gtest/gtest.h>

namespace {
PN<XML_MiniNode> parse(std::string_view text) {
    // The buffer needs a name of its own: the parser reads from it until parse returns, so it has
    // to outlive the temporary parser below.
    const NN<BaseBuffer> stream = BaseBuffer::bufferWithBytes(text.data(), text.size());
    return XML_MiniParser(*stream, XML_MiniParser::ElementNames | XML_MiniParser::AttributeNames).parse();
}

// The node as a JSON array of its name, text, attributes and children; "nothing" when the text is refused.
std::string describe(const PN<XML_MiniNode>& node) {
    if (!node)
        return "nothing";
    return std::string(BaseObject::toStringWithFormat(node, TextFormat::storedJSON)->text());
}

// Views instead of C strings, because the last row of readsElements holds a zero byte and gives
// its length, 9, itself.
struct Case {
    std::string_view text;
    std::string_view expected;
};
} // namespace

TEST(XML_MiniParser, readsElements) {
    BaseAutoreleasePool pool;
    // Of two attributes with one name the later wins. In its value the entities stay as written
    // and the tab becomes a space, whereas in text the predefined entities are decoded and unknown
    // or numeric ones are left alone.
    for (const auto& [text, expected] : std::initializer_list<Case>{
             {"<a/>", R"(["a"])"},
             {"<a />", R"(["a"])"},
             {" <a></a >\n", R"(["a"])"},
             {"<a x='1' y = \"2\">t</a>", R"(["a","t",{"x":"1","y":"2"}])"},
             {"<a x='1' x='&gt;>/&amp;\t\"'/>", R"(["a",{"x":"&gt;>/&amp; \""}])"},
             {"<a> &lt;b&amp;c&#65;&x; </a>", R"(["a"," <b&c&#65;&x; "])"},
             {"<a>x<![CDATA[<b>&amp;]</b>]]]>y</a>", R"(["a","x<b>&amp;]</b>]y"])"},
             {"<a>1<b>2</b>3<b:c-1.0/></a>", R"(["a","13",[["b","2"],["b:c-1.0"]]])"},
             {"<?xml version='1.0'?><!-- - --><a><!-- c --> <?x?> <b/></a><!-- --> <?y?>",
              R"(["a",[["b"]]])"},
             {std::string_view("<a/>\0<b/>", 9), R"(["a"])"},
         })
        EXPECT_EQ(describe(parse(text)), expected) << text;
}

TEST(XML_MiniParser, refusesFaultyDocuments) {
    BaseAutoreleasePool pool;
    // A fault anywhere costs the whole tree: content after the closed root, or a comment there
    // that doesn't end, gives null although the root was read. Inside CDATA two brackets must be
    // followed by the closing sign.
    for (const std::string_view text : {"",
                                        " ",
                                        "x",
                                        "<",
                                        "<a",
                                        "<a>",
                                        "<a>t",
                                        "<a><b></a>",
                                        "<a></b>",
                                        "</a>",
                                        "<a/><b/>",
                                        "<a/>x",
                                        "<a/></a>",
                                        "<!DOCTYPE a><a/>",
                                        "<![CDATA[x]]>",
                                        "<a/><![CDATA[x]]>",
                                        "<a>x<!-- c -->y</a>",
                                        "<!-- a -- b --><a/>",
                                        "<!-- a",
                                        "<a/><!-- a",
                                        "<a/><?x",
                                        "<a x/>",
                                        "<a x=1/>",
                                        "<a x='1/>",
                                        "<a x='<'/>",
                                        "<a x='1'y='2'/>",
                                        "<a / >",
                                        "<1/>",
                                        "<\xC3\xA9/>",
                                        "<a><![CDATA[x]]y]]></a>",
                                        "<a><![CDATA[x]]</a>",
                                        "< a/>",
                                        "</ a>"})
        EXPECT_FALSE(parse(text)) << text;
}

TEST(XML_MiniParser, limitsTheNesting) {
    BaseAutoreleasePool pool;
    const auto nested = [](int depth) {
        std::string text;
        // Each turn wraps the text in one more element, so depth is the number of elements open at
        // the innermost point.
        for (int i = 0; i < depth; ++i)
            text = "<a>" + text + "</a>";
        return text;
    };
    EXPECT_TRUE(parse(nested(256)));
    EXPECT_FALSE(parse(nested(257)));
}

// Names, texts and values that cross the border of the parser's 4096-byte window.
TEST(XML_MiniParser, readsLongDocumentsWhole) {
    BaseAutoreleasePool pool;
    // The markup begins at byte 4073 for shift 0 and at byte 4034 for shift 39, so byte 4096
    // wanders from right behind the start tag to the document's end.
    for (size_t shift = 0; shift < 40; ++shift) {
        const std::string start = "<a>" + std::string(4070 - shift, 'x');
        const PN<XML_MiniNode> node =
            parse(start + "<long-name key='value'><![CDATA[]]]]></long-name><!-- --></a>");
        ASSERT_TRUE(node);
        EXPECT_EQ(node->text()->text(), start.substr(3));
        // The CDATA section holds four brackets in a row; the last two belong to its end, which
        // leaves two as the text.
        EXPECT_EQ(describe(XML_MiniNode::childNamed(node, "long-name"_S)),
                  R"(["long-name","]]",{"key":"value"}])");
    }
}

TEST(XML_MiniNode, findsChildrenByName) {
    BaseAutoreleasePool pool;
    const PN<XML_MiniNode> node = parse("<a><b>1</b><c/><b>2</b></a>");
    // childNamed answers only a name that occurs once: b is there twice and gives null. Without a
    // match childrenNamed gives null, too, and a null node may be searched, so lookups can be
    // chained.
    EXPECT_EQ(BaseArray::count(XML_MiniNode::childrenNamed(node, "b"_S)), 2u);
    EXPECT_FALSE(XML_MiniNode::childNamed(node, "b"_S));
    EXPECT_EQ(describe(XML_MiniNode::childNamed(node, "c"_S)), R"(["c"])");
    EXPECT_FALSE(XML_MiniNode::childrenNamed(node, "d"_S));
    EXPECT_FALSE(XML_MiniNode::childNamed(XML_MiniNode::childNamed(node, "d"_S), "d"_S));
}

TEST(XML_MiniNode, writesWhatTheParserReads) {
    BaseAutoreleasePool pool;
    const std::string_view text = R"(<a x="'&quot;&lt;">&lt;&apos;<b/><c y="1">t</c></a>)";
    const PN<XML_MiniNode> node = parse(text);
    constexpr uint16_t compactXML = TextFormat::PropertyList | TextFormat::compact;
    EXPECT_EQ(BaseObject::toStringWithFormat(node, compactXML)->text(), text);
    EXPECT_EQ(BaseObject::toStringWithFormat(node->copy(), compactXML)->text(), text);
    // Without the compact flag the spaces around the text are dropped.
    EXPECT_EQ(BaseObject::toStringWithFormat(parse("<a x='\"'> t </a>"), TextFormat::PropertyList)->text(),
              R"(<a x="&quot;">t</a>)");
}
