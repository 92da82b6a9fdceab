/*
 * Finds the values of a style by asking the style itself and then those it inherits from. The
 * inheriting getters go through firstWith(), which follows parentStyle(); that looks the parent up
 * by name in the pool at each call, so styles can be loaded in any order and replaced later. The
 * pool holds the styles, and they point back to it with a plain pointer, which the pool has to
 * clear whenever it lets one go. Without a pool a style has only its own values.
 */
#include "Documents/BaseDocumentStyle.h"

#include "Core/Utility/DebugManager.h"
#include "Core/Utility/LockedPointer.h"
#include "Documents/BaseDocumentImage.h"

// A style

BaseDocumentStyle::BaseDocumentStyle() {
    setName("default"_S);
}

NN<BaseDocumentStyle> BaseDocumentStyle::debugFramesStyle() {
    // In no pool, so it inherits nothing: what is not set here stays as the constructor left it.
    static constinit LazyStaticPointer<BaseDocumentStyle> shared([] {
        auto style = makeObject<BaseDocumentStyle>();
        style->borders_ = makeObject<BaseDocumentBorderStyle>();
        style->borders_->setAllSides(0.5F, BaseColor::greenColor());
        return style;
    });
    return shared.get();
}

// Takes the whole object from the nearest style that has one. Nothing is merged: a value font that
// only sets a size still hides the parent's font altogether.
template <class Value>
PN<Value> BaseDocumentStyle::inherited(Owned<Value> BaseDocumentStyle::*value) const {
    const BaseDocumentStyle* const style =
        firstWith([&](const BaseDocumentStyle& candidate) { return (candidate.*value).get() != nullptr; });
    return style ? style->*value : nullptr;
}

PN<BaseColor> BaseDocumentStyle::backgroundColor() const {
    return inherited(&BaseDocumentStyle::backgroundColor_);
}
PN<BaseDocumentImage> BaseDocumentStyle::backgroundImage() const {
    return inherited(&BaseDocumentStyle::backgroundImage_);
}
PN<BaseDocumentBorderStyle> BaseDocumentStyle::borders() const {
    return inherited(&BaseDocumentStyle::borders_);
}
PN<BaseDocumentFont> BaseDocumentStyle::valueFont() const {
    return inherited(&BaseDocumentStyle::valueFont_);
}
PN<BaseDocumentFont> BaseDocumentStyle::titleFont() const {
    return inherited(&BaseDocumentStyle::titleFont_);
}

uint8_t BaseDocumentStyle::cellMode() const {
    // Loaded modes are 0 to 127, so 255 cannot be mistaken for one.
    const BaseDocumentStyle* const style =
        firstWith([](const BaseDocumentStyle& candidate) { return candidate.cellMode_ >= 0; });
    return style ? static_cast<uint8_t>(style->cellMode_) : 255;
}

double BaseDocumentStyle::borderInset() const {
    // These may be inherited borders too. A thickness of 3 gives an inset of 1.5.
    const PN<BaseDocumentBorderStyle> own = borders();
    return own ? own->maxSideThickness() / 2 : 0;
}

// Inheritance

void BaseDocumentStyle::setInherits(const PN<BaseString>& parentName) {
    parentName_ = parentName;
    // The verdict was about the old parent; clearing it makes isInCycle() walk the chain again.
    isInCycle_ = false;
}

namespace {
// Needed because a walk can run into a cycle that it did not start in: from "b" to "a" to "a" it
// never meets "b" again, and only the limit ends it.
constexpr int longestChain = 32;
}

const BaseDocumentStyle* BaseDocumentStyle::parentStyle() const {
    if (!pool_)
        return nullptr;
    const BaseDocumentStyle* const parent = pool_->styleNamed(parentName_).get();
    if (parentName_)
        return parent;
    // "default" ends every chain, and so does the style that "default" inherits from.
    const BaseDocumentStyle* style = parent;
    // Follows the names from "default" on. If that leads to this style, "default" cannot be its
    // parent without closing a circle. With "default" inheriting from "base", the walk for "base"
    // goes from "default" to "base" and gives null, while "a" is not met and gets "default" as its
    // parent.
    for (int length = 0; style != this && style->parentName_ && length < longestChain; ++length)
        style = pool_->styleNamed(style->parentName_).get();
    return style == this ? nullptr : parent;
}

bool BaseDocumentStyle::isInCycle() const {
    if (isInCycle_)
        return true;
    int length = 0;
    // More than 32 ancestors count as a cycle. In a chain where each style inherits from the one
    // numbered below, style 30 has 29 to 0 and then "default", 31 in all, and passes; style 40 is
    // given up at its 33rd.
    for (const BaseDocumentStyle* style = parentStyle(); style; style = style->parentStyle())
        if (style == this || ++length > longestChain) {
            // Remembered before returning, so that later lookups neither walk nor log again.
            isInCycle_ = true;
            DebugManager::log(
                LogLevel::Error,
                "Style %S inherits from %S, which leads to an inheritance cycle. Inheritance ignored", name(),
                parentName_);
            return true;
        }
    return false;
}

const BaseDocumentStyle*
BaseDocumentStyle::firstWith(FunctionRef<bool(const BaseDocumentStyle&)> hasValue) const {
    if (hasValue(*this))
        return this;
    // Comes after the style's own value, which holds even in a cycle, and before the loop below,
    // which ends only because this check has ruled out an endless chain.
    if (isInCycle())
        return nullptr;
    const BaseDocumentStyle* style = parentStyle();
    while (style && !hasValue(*style))
        style = style->parentStyle();
    return style;
}

// Loading and saving

bool BaseDocumentStyle::loadFromDictionary(const NN<BaseDictionary>& dictionary) {
    const auto load = [&]<class Item>(Owned<Item>& item, KeyRef key) {
        const PN<BaseDictionary> values = BaseDictionary::dictionaryForKey(dictionary, key);
        if (!values)
            return;
        item = makeObject<Item>();
        item->loadFromDictionary(values.nonNull());
    };
    setInherits(BaseDictionary::stringForKey(dictionary, "inherits"));
    // The constructor's fonts would hide inherited ones, so a loaded style starts with none.
    // Borders, picture and colour, in contrast, stay as they are when their key is missing.
    valueFont_ = nullptr;
    titleFont_ = nullptr;
    load(borders_, "borders");
    load(backgroundImage_, "background-image");
    load(valueFont_, "value-font");
    load(titleFont_, "title-font");
    if (const PN<BaseString> text = BaseDictionary::stringForKey(dictionary, "background-color")) {
        const PN<BaseColor> color = BaseColor::colorWithHexString(text);
        // A colour that is unreadable or fully transparent counts as left open, so a style cannot
        // blank out its parent's background with alpha 0.
        backgroundColor_ = color && color->alpha() != 0 ? color : nullptr;
    }
    backgroundImageMode_ = valueNamed(BaseDictionary::stringForKey(dictionary, "background-image-mode"),
                                      BackgroundImageMode::fit);
    backgroundImageAlignment_ =
        valueNamed(BaseDictionary::stringForKey(dictionary, "background-image-alignment"),
                   BackgroundImageAlignment::center_center);
    const int32_t cellMode = BaseDictionary::intForKey(dictionary, "cell-mode", -1);
    // Anything outside of 0 to 127 becomes -1 and is inherited; 200 would not fit into the int8_t.
    cellMode_ = cellMode >= 0 && cellMode <= INT8_MAX ? static_cast<int8_t>(cellMode) : -1;
    return BaseDocumentItem::loadFromDictionary(dictionary);
}

NN<BaseDictionary> BaseDocumentStyle::saveToDictionary() const {
    const NN<BaseDictionary> dictionary = BaseDocumentItem::saveToDictionary();
    const auto save = [&](const PN<BaseDocumentItem>& item, KeyRef key) {
        // An absent key keeps the value inherited when the style is loaded again.
        if (item)
            dictionary->setObjectForKey(item->encodeToDictionary(), key);
    };
    dictionary->setObjectForKey(parentName_, "inherits");
    save(borders_, "borders");
    if (backgroundColor_)
        dictionary->setObjectForKey(backgroundColor_->hexString(), "background-color");
    save(backgroundImage_, "background-image");
    save(valueFont_, "value-font");
    save(titleFont_, "title-font");
    dictionary->setObjectsForKeys({{"background-image-mode", nameOf(backgroundImageMode_)},
                                   {"background-image-alignment", nameOf(backgroundImageAlignment_)},
                                   {"cell-mode", cellMode_}});
    return dictionary;
}

// The pool

BaseDocumentStylesPool::BaseDocumentStylesPool() {
    // The initializer of default_ has already made this entry, still null. Filling it here is what
    // lets styleNamed() fall back on it without a check.
    add(makeObject<BaseDocumentStyle>(), "default"_S);
}

BaseDocumentStylesPool::~BaseDocumentStylesPool() {
    for (const auto& [name, style] : styles_)
        style->pool_ = nullptr;
}

void BaseDocumentStylesPool::add(const NN<BaseDocumentStyle>& style, const NN<BaseString>& name) {
    style->pool_ = this;
    style->setName(name);
    // The entry is assigned in place, so default_ stays valid when "default" is replaced. The
    // style that was there may live on elsewhere and loses its pool. The new one must not be that
    // same object, or it would lose its pool as well.
    Owned<BaseDocumentStyle>& entry = styles_[std::string(name->text())];
    if (entry)
        entry->pool_ = nullptr;
    entry = style;
}

const NN<BaseDocumentStyle>& BaseDocumentStylesPool::styleNamed(const PN<BaseString>& name) const {
    const auto found = name ? styles_.find(name->text()) : styles_.end();
    return found == styles_.end() ? default_ : found->second;
}

bool BaseDocumentStylesPool::rename(const NN<BaseString>& oldName, const NN<BaseString>& newName) {
    // default_ refers to this entry, and erasing it would leave the reference dangling.
    if (oldName->text() == "default") {
        DebugManager::log(LogLevel::Warning, "The default style cannot be renamed");
        return false;
    }
    const auto found = styles_.find(oldName->text());
    if (found == styles_.end() || styles_.contains(newName->text()))
        return false;
    const NN<BaseDocumentStyle> style = found->second;
    styles_.erase(found);
    add(style, newName);
    // Heirs know their parent by name only. Left with the old name they would silently fall back
    // to "default".
    for (const auto& [name, other] : styles_)
        if (other->parentName_ && other->parentName_->text() == oldName->text())
            other->setInherits(newName);
    return true;
}

bool BaseDocumentStylesPool::loadFromDictionary(const NN<BaseDictionary>& dictionary) {
    for (const auto& [key, value] : BaseDictionary::entries(dictionary)) {
        const BaseAutoreleasePool pool;
        const NN<BaseString> name = asBaseString(key).nonNull();
        const PN<BaseDictionary> values = asBaseDictionary(value);
        if (!values) {
            DebugManager::log(LogLevel::Warning, "Ignoring style %S as it is not a dictionary", name);
            continue;
        }
        const NN<BaseDocumentStyle> style = makeObject<BaseDocumentStyle>();
        style->loadFromDictionary(values.nonNull());
        // Added after loading, so the key has the last word on the name.
        add(style, name);
    }
    return true;
}

NN<BaseDictionary> BaseDocumentStylesPool::saveToDictionary() const {
    auto dictionary = makeObject<BaseDictionary>();
    for (const auto& [name, style] : styles_)
        dictionary->setObjectForKey(style->encodeToDictionary(), BaseString::stringWithText(name));
    return dictionary;
}
