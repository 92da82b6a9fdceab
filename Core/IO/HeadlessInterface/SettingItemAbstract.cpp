/*
 * The common part of the items in a settings tree: identity, labels, state and the dictionary that
 * describes an item. An item knows its collection by a weak reference and asks it for whatever
 * depends on the place in the tree, namely the full identifier and whether a collection above is
 * disabled. Both are worked out at each call, so they follow when the item moves.
 */
#include "Core/IO/HeadlessInterface/SettingItemAbstract.h"

#include "Core/Configuration/BaseLocalizationManager.h"
#include "Core/IO/HeadlessInterface/SettingsCollection.h"
#include "Core/Utility/BaseNumber.h"
#include "Core/Utility/DebugManager.h"
#include "Core/Utility/NotificationThread.h"

const char SettingItemAbstract::className[] = "SettingItemAbstract";

void SettingItemAbstract::Label::encode(const NN<BaseDictionary>& dictionary, KeyRef key) const {
    if (!text)
        return;
    const std::string_view whole = text->text();
    // The part before the first '|' is a key to translate, and the rest is appended unchanged,
    // with its '|'. "speed|12" looks up "speed" and adds "|12". Raw text, and text that starts
    // with '|', goes out as it is.
    const std::string_view textKey = whole.substr(0, whole.find('|'));
    if (isRaw || textKey.empty())
        dictionary->setObjectForKey(text, key);
    else
        dictionary->setObjectForKey(BaseLocalizationManager::localize(BaseString::stringWithText(textKey))
                                        ->stringByAppendingString(whole.substr(textKey.size())),
                                    key);
}

SettingItemAbstract::SettingItemAbstract(const NN<BaseString>& identifier) : identifier_(identifier) {
    setNotificationThread(NotificationThread::EventLoop);
    // Dots separate the levels of an absolute identifier: "a.b" inside "c" gives "c.a.b", just
    // like "b" inside "a" inside "c". Such an identifier is still accepted.
    if (identifier->text().find('.') != std::string_view::npos)
        DebugManager::log(LogLevel::Warning, "Identifiers with dots are discouraged: %s", identifier);
}

// Built from the top down by asking the collection first: "unit" in a collection "display" without
// a parent gives "display.unit". An item whose collection is gone answers its own identifier.
NN<BaseString> SettingItemAbstract::absoluteIdentifier() const {
    const PN<SettingsCollection> collection = parent();
    if (!collection)
        return identifier_;
    return BaseString::stringWithFormat("%S.%S", collection->absoluteIdentifier(), identifier_);
}

PN<SettingsCollection> SettingItemAbstract::parent() const {
    return WeakRefObject::getAs<SettingsCollection>(parent_);
}

void SettingItemAbstract::setParent(const PN<SettingsCollection>& parent) {
    // A weak reference, so that an item doesn't keep its collection alive; parent() has to be
    // checked for null at each use.
    parent_ = parent ? PN<WeakRefObject>(parent->getWeakReference()) : nullptr;
}

bool SettingItemAbstract::isDisabled() const {
    if (disabled)
        return true;
    const PN<SettingsCollection> collection = parent();
    return collection && collection->isDisabled();
}

void SettingItemAbstract::performDelete() {
    // The function may take the item out of everything that holds it.
    const NN<SettingItemAbstract> alive = borrowNonNull(this);
    if (deleteFunction)
        (*deleteFunction)(alive);
}

// A plain item leads to no collection, so both searches end here with null.
PN<SettingsCollection> SettingItemAbstract::findById(const NN<BaseString>&) {
    return nullptr;
}

PN<SettingsCollection> SettingItemAbstract::findByPathComponent(const NN<BaseString>&) {
    return nullptr;
}

// Optional entries are left out rather than written as false or null, so a reader has to take a
// missing "deletable" or "disabled" as no. "id" is the item's own identifier, without the path.
NN<BaseDictionary> SettingItemAbstract::saveToDictionary() const {
    auto dictionary = makeObject<BaseDictionary>();
    dictionary->setObjectForKey(identifier_, "id");
    primaryLabel.encode(dictionary, "label_primary");
    secondaryLabel.encode(dictionary, "label_secondary");
    subtitle.encode(dictionary, "label_subtitle");
    dictionary->setObjectForKey(nameOf(rank), "rank");
    if (deleteFunction)
        dictionary->setObjectForKey(true, "deletable");
    // Asks the method and not the field, so that an item in a disabled collection is written as
    // disabled, too.
    if (isDisabled())
        dictionary->setObjectForKey(true, "disabled");
    if (image)
        dictionary->setObjectForKey(image->encodeToDictionary(), "image");
    if (badge) {
        dictionary->setObjectForKey(badge->count, "badge_count");
        // A badge without a colour of its own is red.
        const NN<BaseColor> color = badge->color ? NN<BaseColor>(*badge->color) : BaseColor::redColor();
        dictionary->setObjectForKey(color->hexString(), "badge_color");
    }
    return dictionary;
}

bool SettingItemAbstract::isEqualToSameClass(const BaseObject& other) const {
    // The static cast needs an object of this class, which the caller has to make sure of.
    // Identifiers alone decide: items with different labels or parents can be equal.
    return identifier_->text() == static_cast<const SettingItemAbstract&>(other).identifier_->text();
}

LiteralString SettingItemAbstract::getClass() const {
    return className;
}
