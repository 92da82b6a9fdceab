/*
 * Builds the tree of document items from dictionaries, saves it again, and walks it to bind
 * content and to draw. A child is either owned by its parent or a reference, stored as null under
 * its name and looked up among the layout's children when needed. Walks mark the items they are in
 * and count their depth, which is how references that lead back or run too deep are refused. Item
 * types and the resource directory are shared by the whole process and guarded by mutexes, but a
 * thread's own directory comes first.
 */
#include "Documents/BaseDocumentItem.h"

#include "Core/IO/BaseFile.h"
#include "Core/IO/StoragePaths.h"
#include "Core/Utility/BaseAutoreleasePool.h"
#include "Core/Utility/DebugManager.h"
#include "Documents/BaseDocumentImage.h"
#include "Documents/BaseDocumentRenderer.h"
#include "Documents/BaseDocumentTable.h"
#include "Documents/BaseDocumentTextArea.h"

#include <mutex>
#include <optional>

// Types

namespace {
template <class Item>
Owned<BaseDocumentItem> make() {
    return makeObject<Item>();
}

// The mutex guards the map, which both lookup and registration use. The transparent std::less<>
// allows a search without building a std::string.
struct ItemTypes {
    std::mutex mutex;
    std::map<std::string, BaseDocumentItem::Factory, std::less<>> factories{
        {"frame", make<BaseDocumentFrame>},
        {"image", make<BaseDocumentImage>},
        {"table", make<BaseDocumentTable>},
        {"text-area", make<BaseDocumentTextArea>},
    };
};

ItemTypes& itemTypes() {
    // Allocated once and never destroyed, so it stays usable while other static objects are being
    // destroyed.
    static auto* const types = new ItemTypes;
    return *types;
}

Owned<BaseDocumentItem> newItemOfType(const PN<BaseString>& type) {
    if (!type)
        return nullptr;
    ItemTypes& types = itemTypes();
    const std::scoped_lock lock(types.mutex);
    const auto found = types.factories.find(type->text());
    // The factory runs while the mutex is held. It must not register a type or create another item
    // by type, because std::mutex can't be locked twice by one thread.
    return found == types.factories.end() ? nullptr : found->second();
}

// Turns an empty name into null, so that "no style" has a single form.
PN<BaseString> nonEmpty(const PN<BaseString>& text) {
    return text && text->length() > 0 ? text : nullptr;
}
} // namespace

// Registering a name again replaces its factory, including those of the built-in types.
void BaseDocumentItem::registerItemType(const NN<BaseString>& type, Factory factory) {
    ItemTypes& types = itemTypes();
    const std::scoped_lock lock(types.mutex);
    types.factories[std::string(type->text())] = factory;
}

PN<BaseDocumentItem> BaseDocumentItem::itemFromDictionary(const NN<BaseDictionary>& dictionary,
                                                          const NN<BaseString>& name,
                                                          const BaseDocumentItem& parent) {
    PN<BaseDocumentItem> item = newItemOfType(BaseDictionary::stringForKey(dictionary, "type"));
    // The parent's default applies to an unknown type as well as to a missing one. Null is
    // returned only if the parent has no default or decoding fails.
    if (!item)
        item = parent.newDefaultChild();
    if (!item)
        return nullptr;
    item->setName(name); // which warnings tell while it is read
    return item->decodeFromDictionary(dictionary) ? item : nullptr;
}

// Loading and saving

void BaseDocumentItem::setStyleName(const PN<BaseString>& name) {
    styleName_ = nonEmpty(name);
}

void BaseDocumentItem::setChild(const NN<BaseDocumentItem>& item, const NN<BaseString>& name) {
    children_[std::string(name->text())] = item;
}

// Children are added to those already there, replacing equal names, while both style names are
// overwritten even if the dictionary lacks them. A child that can't be loaded doesn't make the
// parent fail.
bool BaseDocumentItem::loadFromDictionary(const NN<BaseDictionary>& dictionary) {
    const PN<BaseDictionary> children = BaseDictionary::dictionaryForKey(dictionary, childrenKey());
    for (const auto& [name, value] : BaseDictionary::entries(children, KeyOrder::Sorted))
        loadChild(asBaseString(name).nonNull(), value);
    backgroundImageStyleName_ =
        nonEmpty(asBaseString(BaseDictionary::objectForKey(dictionary, "background-image-style")));
    styleName_ = nonEmpty(asBaseString(BaseDictionary::objectForKey(dictionary, "style")));
    return true;
}

void BaseDocumentItem::loadChild(const NN<BaseString>& name, const PN<BaseObject>& value) {
    // Releases the temporary objects of this child before the next one is read.
    const BaseAutoreleasePool pool;
    const std::string key(name->text());
    if (asBaseString(value)) {
        // The key, not the string's text, names the shared item: "note": "" refers to the layout's
        // item "note".
        children_[key] = nullptr;
        return;
    }
    const PN<BaseDictionary> dictionary = asBaseDictionary(value);
    if (!dictionary) {
        DebugManager::log(LogLevel::Error, "Ignoring item %S as it is neither a reference nor a dictionary",
                          name);
        return;
    }
    if (const PN<BaseDocumentItem> item = itemFromDictionary(dictionary.nonNull(), name, *this)) {
        children_[key] = item;
        return;
    }
    DebugManager::log(LogLevel::Warning,
                      "Item %S of type %S could not be loaded. It is kept but not rendered", name,
                      BaseDictionary::stringForKey(dictionary, "type"));
    // The dictionary is kept as it was read, so that saving the document doesn't lose an item that
    // this program can't load.
    unloadedChildren_[key] = dictionary;
}

NN<BaseDictionary> BaseDocumentItem::saveToDictionary() const {
    auto dictionary = BaseDictionary::dictionaryWithKeysAndValues(
        {{"type", typeName()}, {"style", styleName_}, {"background-image-style", backgroundImageStyleName_}});
    if (children_.empty() && unloadedChildren_.empty())
        return dictionary;
    const auto children = makeObject<BaseDictionary>();
    for (const auto& [name, unloaded] : unloadedChildren_)
        children->setObjectForKey(unloaded, BaseString::stringWithText(name));
    // Written after the unloaded ones, so a loaded child wins if both have the same name. A
    // reference goes back to the string form that loadChild recognizes.
    for (const auto& [name, item] : children_)
        children->setObjectForKey(item ? PN<BaseObject>(item->encodeToDictionary())
                                       : BaseString::emptyString(),
                                  BaseString::stringWithText(name));
    dictionary->setObjectForKey(children, childrenKey());
    return dictionary;
}

NN<BaseObject> BaseDocumentItem::textForFormat(uint16_t) const {
    return children_.empty() ? typeName()
                             : BaseString::stringWithFormat("%S, %d items(s)", typeName(), children_.size());
}

// Children

// Marks an item while its tree is walked.
class ItemWalk {
public:
    // The mark and the count last as long as this object. The destructor takes both back, also
    // when a visit throws.
    explicit ItemWalk(BaseDocumentItem& item) : item_(item) {
        item.isBeingWalked_ = true;
        ++depth_;
    }
    ~ItemWalk() {
        item_.isBeingWalked_ = false;
        --depth_;
    }
    // A copy would clear the mark and lower the depth a second time.
    ItemWalk(const ItemWalk&) = delete;
    ItemWalk& operator=(const ItemWalk&) = delete;

    // The function gets each child that is a frame, linked to the item.
    void visitFrames(BaseDocumentLayoutStructure* layout, FunctionRef<void(BaseDocumentFrame&)> visit) const {
        // The children are resolved when the item is already marked and counted, so a reference to
        // the item itself is refused here.
        for (const auto& child : BaseTypedArray<BaseDocumentItem>::items(item_.resolvedChildren(layout))) {
            BaseAutoreleasePool pool;
            if (auto* const frame = dynamic_cast<BaseDocumentFrame*>(child.get())) {
                // Set right before the visit, because a shared frame may have been linked to
                // another parent since. The qualified name used for binding relies on it. Below an
                // item that is not a frame, the parent is null.
                frame->setParent(PN<BaseDocumentFrame>(dynamic_cast<BaseDocumentFrame*>(&item_)));
                visit(*frame);
            }
        }
    }

    // An item below itself would never end, and a long chain of references would fill the stack.
    static bool canEnter(const BaseDocumentItem& shared) {
        constexpr int maxDepth = 200;
        // With 200 items being walked, the next reference is refused. Children that are owned are
        // not checked here, but they count towards the depth.
        return !shared.isBeingWalked_ && depth_ < maxDepth;
    }

private:
    // Separate for each thread, so walks on different threads don't use up each other's limit.
    static thread_local int depth_; // of the items that are being walked
    BaseDocumentItem& item_;
};
thread_local int ItemWalk::depth_ = 0;

PN<BaseDocumentItem> BaseDocumentItem::resolveReference(const std::string& name,
                                                        BaseDocumentLayoutStructure* layout) const {
    // The layout's own children can't be references into the layout itself, so those count as not
    // found.
    if (layout && layout != this) {
        const auto shared = layout->children_.find(name);
        // A layout entry that is null is itself a reference and is not followed further.
        if (shared != layout->children_.end() && shared->second && ItemWalk::canEnter(*shared->second))
            return shared->second;
    }
    // Reached for an absent name, for an item that is being walked and for a chain that is too
    // deep, so the message can name an item that does exist.
    DebugManager::log(LogLevel::Warning, "Item with reference %q was not found", name);
    if (layout)
        layout->addValidationMessage(
            BaseString::stringWithFormat("Layout item %s is referred to, but it does not exist", name),
            ValidationSeverity::Warning);
    return nullptr;
}

NN<BaseTypedArray<BaseDocumentItem>>
BaseDocumentItem::resolvedChildren(BaseDocumentLayoutStructure* layout) const {
    auto items = makeObject<BaseTypedArray<BaseDocumentItem>>();
    // References are looked up at each call and never stored in children_, so a failing one is
    // reported again whenever the children are resolved.
    for (const auto& [name, item] : children_)
        items->addObject(item ? PN<BaseDocumentItem>(item) : resolveReference(name, layout));
    return items;
}

// An unknown name is only logged. A known name whose reference fails also adds a validation
// message to the layout.
PN<BaseDocumentItem> BaseDocumentItem::childNamed(const NN<BaseString>& name,
                                                  BaseDocumentLayoutStructure* layout) const {
    const auto child = children_.find(name->text());
    if (child == children_.end()) {
        DebugManager::log(LogLevel::Warning, "Item %q was not found", name);
        return nullptr;
    }
    return child->second ? PN<BaseDocumentItem>(child->second) : resolveReference(child->first, layout);
}

// Covers this item and the children it owns, at any depth. References are skipped: the shared
// items are owned by the layout and are reached when the renaming starts there. An empty new name
// removes the style.
void BaseDocumentItem::renameStyle(const NN<BaseString>& oldName, const NN<BaseString>& newName) {
    for (Owned<BaseString>* const name : {&styleName_, &backgroundImageStyleName_})
        if (*name && (*name)->text() == oldName->text())
            *name = nonEmpty(newName);
    for (const auto& [name, item] : children_)
        if (item)
            item->renameStyle(oldName, newName);
}

// Content and drawing

void BaseDocumentItem::bindContent(BaseDocumentRenderer& renderer) {
    const PN<BaseString> keyPath = qualifiedName();
    // The qualified name is the path into the content. For a "note" inside "first", the data
    // {"first": {"note": "one"}} gives the text "one", which is stored under "string".
    const PN<BaseObject> value = keyPath ? valueForKeyPath(renderer.content(), keyPath.nonNull()) : nullptr;
    const PN<BaseString> text = asBaseString(value);
    const PN<BaseDictionary> values = asBaseDictionary(value);
    // Without a usable value, what was bound before stays in place.
    if (!text && !values)
        return;
    if (!boundContent_)
        boundContent_ = makeObject<BaseDictionary>();
    if (text)
        boundContent_->setObjectForKey(text, "string");
    else
        boundContent_->addEntriesFromDictionary(values);
}

void BaseDocumentItem::bindContentTree(BaseDocumentRenderer& renderer) {
    bindContent(renderer);
    // The temporary walk lives until the end of this statement and so covers the whole recursion
    // below the item.
    ItemWalk(*this).visitFrames(renderer.layout().get(),
                                [&](BaseDocumentFrame& frame) { frame.bindContentTree(renderer); });
}

void BaseDocumentItem::drawTree(BaseDocumentPage& page) {
    BaseAutoreleasePool pool;
    // The item is drawn before its children, so they appear on top of it.
    draw(page);
    // Without a renderer there is no layout, and references are then not found.
    const PN<BaseDocumentRenderer> renderer = page.renderer();
    ItemWalk(*this).visitFrames(renderer ? renderer->layout().get() : nullptr,
                                [&](BaseDocumentFrame& frame) { frame.drawTree(page); });
}

// Looks

NN<BaseDocumentStyle> BaseDocumentItem::resolvedStyle(const BaseDocumentPage& page) const {
    return page.styleNamed(styleName_);
}

NN<BaseDocumentStyle> BaseDocumentItem::backgroundImageStyle(const BaseDocumentPage& page) const {
    return page.styleNamed(backgroundImageStyleName_);
}

PN<BaseDocumentImage> BaseDocumentItem::backgroundImage(const BaseDocumentPage& page) const {
    // A picture from the data takes precedence over the child named "image" in the layout.
    if (boundContent_) {
        const NN<BaseDocumentImage> image = makeObject<BaseDocumentImage>();
        if (image->setFromContent(boundContent_))
            return image;
    }
    // Asking first avoids the warning that childNamed logs for an unknown name, as having no
    // picture is normal.
    if (!children_.contains("image"))
        return nullptr;
    const PN<BaseDocumentRenderer> renderer = page.renderer();
    const PN<BaseDocumentItem> child = childNamed("image"_S, renderer ? renderer->layout().get() : nullptr);
    return PN<BaseDocumentImage>(dynamic_cast<BaseDocumentImage*>(child.get()));
}

// Resources

namespace {
std::mutex sharedDirectoryMutex;

std::string& sharedDirectory() {
    static auto* const directory = new std::string;
    return *directory;
}

// Unset until this thread calls setResourceDirectory. From then on it hides the shared directory
// from this thread.
thread_local std::optional<std::string> threadDirectory;

// Returns a copy, because the shared string may change as soon as the lock is released.
std::string resourceDirectory() {
    if (threadDirectory)
        return *threadDirectory;
    const std::scoped_lock lock(sharedDirectoryMutex);
    return sharedDirectory();
}
} // namespace

// Sets both directories: the calling thread keeps its own even if another thread sets a different
// one later, while threads that never set one use the latest shared value.
void BaseDocumentItem::setResourceDirectory(const NN<BaseString>& path) {
    threadDirectory = path->text();
    const std::scoped_lock lock(sharedDirectoryMutex);
    sharedDirectory() = path->text();
}

PN<BaseString> BaseDocumentItem::resolveResourcePath(const PN<BaseString>& name) {
    if (!name || name->length() == 0)
        return nullptr;
    const std::string directory = resourceDirectory();
    if (!directory.empty()) {
        // Only the last component is used here, so "fonts/a.ttf" is looked for as "a.ttf" directly
        // in the directory. The fallback below gets the full name.
        const NN<BaseString> path =
            BaseString::stringWithText(directory)->stringByAppendingPathComponent(name->lastPathComponent());
        if (BaseFile::existsAtPath(path))
            return path;
    }
    return StoragePaths::filePathFromResource(name);
}

// Drops the folders from the name only if the resource can be resolved. Any other name is returned
// unchanged.
NN<BaseString> BaseDocumentItem::resourceFontName(const NN<BaseString>& name) {
    return resolveResourcePath(name) ? name->lastPathComponent() : name;
}
