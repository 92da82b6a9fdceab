#pragma once

#include "Core/Utility/BaseArray.h"
#include "Core/Utility/BaseDictionary.h"

// An element of an XML document. Attribute values are kept as they are written, with their entities; the text
// has its entities replaced and is not trimmed.
class XML_MiniNode final : public BaseObject {
public:
    static const char className[];

    explicit XML_MiniNode(const NN<BaseString>& name) : name_(name) {}

    const NN<BaseString>& name() const { return name_; }
    // Each is null when the element has none.
    const PN<BaseString>& text() const { return text_; }
    const PN<BaseTypedDictionary<BaseString>>& attributes() const { return attributes_; }
    const PN<BaseTypedArray<XML_MiniNode>>& children() const { return children_; }

    // The child of that name when there is exactly one, else null; also for a null node.
    static PN<XML_MiniNode> childNamed(const PN<XML_MiniNode>& node, const NN<BaseString>& name);
    // All children of that name; null when there is none.
    static PN<BaseTypedArray<XML_MiniNode>> childrenNamed(const PN<XML_MiniNode>& node,
                                                          const NN<BaseString>& name);

    // While the node is being made.
    void setText(const NN<BaseString>& text) { text_ = text; }
    void setAttribute(const NN<BaseString>& name, const NN<BaseString>& value);
    void addChild(Owned<XML_MiniNode> child);

    // BaseObject
    LiteralString getClass() const override;
    NN<BaseObject> textForFormat(uint16_t formatCode) const override; // XML, in the property list syntax
    NN<BaseObject> representation() const override;
    Owned<BaseObject> copy(CopyMode mode = CopyMode::Deep) const override;

private:
    Owned<BaseString> name_;
    Owned<BaseString> text_;
    Owned<BaseTypedDictionary<BaseString>> attributes_;
    Owned<BaseTypedArray<XML_MiniNode>> children_;
};
