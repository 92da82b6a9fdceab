#pragma once

#include "Core/Utility/WeakRefObject.h"
#include "Documents/BaseDocumentItem.h"
#include "Documents/DocumentGeometry.h"

// An item with a rectangle, given in its parent's coordinates. It paints its style's background, then what a
// subclass shows, then the borders. A widget draws in its own coordinates and not beyond its rectangle.
class BaseDocumentFrame : public BaseDocumentItem {
public:
    BaseDocumentFrame() = default;
    explicit BaseDocumentFrame(const DocumentRect& rect) : rect_(rect) {}

    const DocumentRect& rect() const { return rect_; }
    void setRect(const DocumentRect& rect) { rect_ = rect; }
    DocumentRect absoluteRect() const; // on the page
    // A shared frame stands in several parents: each visit sets the parent anew.
    void setParent(const PN<BaseDocumentFrame>& parent);

    // BaseDocumentItem
    NN<BaseString> typeName() const override { return "frame"_S; }
    PN<BaseString> qualifiedName() const override; // "header.date"
    void draw(BaseDocumentPage& page) override;

    // BaseSerializableModuleAbstract; "rect" is "X Y x W H"
    bool loadFromDictionary(const NN<BaseDictionary>& dictionary) override;
    NN<BaseDictionary> saveToDictionary() const override;

protected:
    virtual void drawContents(BaseDocumentPage&) {}
    void drawBorders(BaseDocumentPage& page, const BaseDocumentStyle& style) const;
    void drawBackgroundImage(BaseDocumentPage& page, BaseDocumentImage& image,
                             const BaseDocumentStyle& style) const;
    void setIsWidget() { isWidget_ = true; }

private:
    PN<BaseDocumentFrame> parent() const { return WeakRefObject::getAs<BaseDocumentFrame>(parent_); }

    Owned<WeakRefObject> parent_;
    DocumentRect rect_;
    bool isWidget_ = false;
};
