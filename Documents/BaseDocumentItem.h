#pragma once

#include "Core/Utility/BaseSerializableModuleAbstract.h"

#include <map>

class BaseDocumentImage;
class BaseDocumentLayoutStructure;
class BaseDocumentPage;
class BaseDocumentRenderer;
class BaseDocumentStyle;

// A named node of a document's layout, read from JSON: frames, texts, tables, sections, and the renderer
// itself. A node has a style by name, children, and the content that was found under its name. One thread
// uses a document.
//
// A child whose JSON value is a text stands for the item of the same name among the layout's shared "items".
// Children are visited in ascending byte order of their names, so later names paint over earlier ones.
class BaseDocumentItem : public BaseSerializableModuleAbstract {
public:
    // Null when the dictionary's "type" is unknown and the parent has no default child, or when the item
    // doesn't load.
    static PN<BaseDocumentItem> itemFromDictionary(const NN<BaseDictionary>& dictionary,
                                                   const NN<BaseString>& name,
                                                   const BaseDocumentItem& parent);
    // Types from elsewhere, such as widgets; a second registration of a name replaces the first. The type's
    // name must be that of the items that the factory makes.
    using Factory = Owned<BaseDocumentItem> (*)();
    static void registerItemType(const NN<BaseString>& type, Factory factory);

    // Where fonts and pictures of a layout are looked for first. It counts for the calling thread, and for
    // threads that never set one.
    static void setResourceDirectory(const NN<BaseString>& path);
    // The file of that name in the resource directory, else among the engine's resources; null when there is
    // none.
    static PN<BaseString> resolveResourcePath(const PN<BaseString>& name);
    // Fonts that are found by their file name are known by it alone.
    static NN<BaseString> resourceFontName(const NN<BaseString>& name);

    const PN<BaseString>& name() const { return name_; }
    void setName(const NN<BaseString>& name) { name_ = name; }
    const PN<BaseString>& styleName() const { return styleName_; }
    void setStyleName(const PN<BaseString>& name);                              // an empty name is none
    const Owned<BaseDictionary>& boundContent() const { return boundContent_; } // null when none was found

    virtual NN<BaseString> typeName() const { return BaseString::emptyString(); }
    virtual NN<BaseString> childrenKey() const { return "content"_S; }
    virtual PN<BaseString> qualifiedName() const { return name_; } // the key path of the item's content
    // For children without a known type.
    virtual Owned<BaseDocumentItem> newDefaultChild() const { return nullptr; }
    virtual void draw(BaseDocumentPage&) {}
    // Takes the content found under the qualified name: a text counts as {"string": text}. What an earlier
    // binding found stays unless it is replaced.
    virtual void bindContent(BaseDocumentRenderer& renderer);
    virtual void renameStyle(const NN<BaseString>& oldName, const NN<BaseString>& newName);

    void setChild(const NN<BaseDocumentItem>& item, const NN<BaseString>& name);
    void removeChild(const NN<BaseString>& name) { children_.erase(std::string(name->text())); }
    // With references replaced by the shared items. One that leads nowhere, or back to an item that is being
    // walked, is reported and left out.
    NN<BaseTypedArray<BaseDocumentItem>> resolvedChildren(BaseDocumentLayoutStructure* layout) const;
    PN<BaseDocumentItem> childNamed(const NN<BaseString>& name, BaseDocumentLayoutStructure* layout) const;

    NN<BaseDocumentStyle> resolvedStyle(const BaseDocumentPage& page) const;
    NN<BaseDocumentStyle> backgroundImageStyle(const BaseDocumentPage& page) const;
    // From the content, else the child "image".
    PN<BaseDocumentImage> backgroundImage(const BaseDocumentPage& page) const;

    // The item and the frames below it.
    void bindContentTree(BaseDocumentRenderer& renderer);
    void drawTree(BaseDocumentPage& page);

    // BaseSerializableModuleAbstract; reading adds to the children that are there
    bool loadFromDictionary(const NN<BaseDictionary>& dictionary) override;
    NN<BaseDictionary> saveToDictionary() const override;

    // BaseObject
    NN<BaseObject> textForFormat(uint16_t formatCode) const override; // "frame, 2 items(s)"

private:
    friend class ItemWalk;
    void loadChild(const NN<BaseString>& name, const PN<BaseObject>& value);
    PN<BaseDocumentItem> resolveReference(const std::string& name, BaseDocumentLayoutStructure* layout) const;

    Owned<BaseString> name_;
    Owned<BaseString> styleName_;
    Owned<BaseString> backgroundImageStyleName_;
    std::map<std::string, Owned<BaseDocumentItem>, std::less<>> children_; // null for a reference
    std::map<std::string, Owned<BaseDictionary>, std::less<>>
        unloadedChildren_; // of unknown types, saved as they came
    Owned<BaseDictionary> boundContent_;
    bool isBeingWalked_ = false;
};
