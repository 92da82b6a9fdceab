/*
 * Keeps an element of an XML tree, finds its children by name and writes it out as XML again. The
 * containers for attributes and children are made with their first entry, so null stands for none.
 * Writing descends the tree, as each child is formatted with the same format code.
 */
#include "Core/Utility/XML_MiniNode.h"

#include "Core/Utility/TextFormat.h"

const char XML_MiniNode::className[] = "XML_MiniNode";

PN<XML_MiniNode> XML_MiniNode::childNamed(const PN<XML_MiniNode>& node, const NN<BaseString>& name) {
    PN<XML_MiniNode> found;
    if (node)
        for (const auto& child : BaseTypedArray<XML_MiniNode>::items(node->children_))
            if (child->name_->isEqual(*name)) {
                // A second match makes the name ambiguous, which looks to the caller like a
                // missing child: among a, b and b, "a" is found and "b" gives null.
                if (found)
                    return nullptr;
                found = child;
            }
    return found;
}

PN<BaseTypedArray<XML_MiniNode>> XML_MiniNode::childrenNamed(const PN<XML_MiniNode>& node,
                                                             const NN<BaseString>& name) {
    if (!node)
        return nullptr;
    auto result = makeObject<BaseTypedArray<XML_MiniNode>>();
    for (const auto& child : BaseTypedArray<XML_MiniNode>::items(node->children_))
        if (child->name_->isEqual(*name))
            result->addObject(child);
    // An empty result becomes null, so callers have one case to test for.
    return BaseArray::count(result) ? std::move(result) : nullptr;
}

void XML_MiniNode::setAttribute(const NN<BaseString>& name, const NN<BaseString>& value) {
    if (!attributes_)
        attributes_ = makeObject<BaseTypedDictionary<BaseString>>();
    attributes_->setObjectForKey(value, name);
}

void XML_MiniNode::addChild(Owned<XML_MiniNode> child) {
    if (!children_)
        children_ = makeObject<BaseTypedArray<XML_MiniNode>>();
    children_->addObjectByMove(std::move(child));
}

LiteralString XML_MiniNode::getClass() const {
    return className;
}

NN<BaseObject> XML_MiniNode::textForFormat(uint16_t formatCode) const {
    // Other syntaxes get the general text of BaseObject.
    if (TextFormat::syntaxOf(formatCode) != TextFormat::PropertyList)
        return BaseObject::textForFormat(formatCode);
    FormatBuffer xml;
    xml.appendFormat("<%S", name_);
    for (const auto& [key, object] : BaseDictionary::entries(attributes_)) {
        const auto* name = static_cast<const BaseString*>(key.get());
        // The value still has its entities as written, so just the double quote is replaced here;
        // escaping all of it would turn &amp; into &amp;amp;.
        const auto* value = static_cast<const BaseString*>(object.get());
        // A value that was written in single quotes may hold double quotes.
        xml.appendFormat(" %S=%q", name, value->stringByReplacingOccurrencesOfString("\"", "&quot;"));
    }
    if (!text_ && !children_) {
        xml.appendString("/>");
        return xml.makeString();
    }
    xml.appendByte('>');
    // The text was stored with its entities replaced, so it is escaped again. It is written before
    // all children, wherever its parts stood: what was read from <a>x<b/>y</a> comes out with xy
    // before the b element.
    if (text_)
        xml.appendString(text_->stringByTrimmingWhitespace()->escapeXML());
    if (children_) {
        std::vector<Owned<BaseString>> children;
        for (const auto& child : BaseArray::items(children_))
            children.push_back(toStringWithFormat(child, formatCode));
        xml.appendString(formatList(children, formatCode, "", "", ""));
    }
    xml.appendFormat("</%S>", name_);
    return xml.makeString();
}

NN<BaseObject> XML_MiniNode::representation() const {
    return BaseArray::arrayWithObjects({name_, text_, attributes_, children_});
}

Owned<BaseObject> XML_MiniNode::copy(CopyMode mode) const {
    auto result = makeObject<XML_MiniNode>(name_);
    // Name and text are shared with the original, and the mode governs just the containers. A
    // later setText on either node puts in another string and leaves the other node as it was.
    result->text_ = text_;
    if (attributes_)
        result->attributes_ = copyOf(*attributes_, mode);
    if (children_)
        result->children_ = copyOf(*children_, mode);
    return result;
}
