#include "Core/IO/HeadlessInterface/SettingsCollection.h"

#include "Core/Configuration/BaseLocalizationManager.h"
#include "Core/Configuration/ConfigurationManager.h"
#include "Core/Cryptography/BaseMD5.h"
#include "Core/IO/HeadlessInterface/SettingsTarget.h"
#include "Core/Notifications/NotificationCenter.h"
#include "Core/Utility/BaseTimer.h"
#include "Core/Utility/DebugManager.h"
#include "Core/Utility/TextFormat.h"

namespace {
constexpr uint8_t refreshTimer = 255;

bool hasIdentifier(const SettingItemAbstract& item, const BaseString& identifier) {
    return item.identifier()->text() == identifier.text();
}

bool isActionsMenu(const BaseString& identifier) {
    return identifier.text() == "__actions_menu";
}

void encodeText(const PN<BaseString>& text, const NN<BaseDictionary>& dictionary, KeyRef key) {
    if (text)
        dictionary->setObjectForKey(BaseLocalizationManager::localize(text), key);
}

void encodeItem(const PN<SettingItemAbstract>& item, const NN<BaseDictionary>& dictionary, KeyRef key) {
    if (item)
        dictionary->setObjectForKey(item->encodeToDictionary(), key);
}

void checkTab(const SettingItemAbstract& item) {
    if (!dynamic_cast<const SettingsCollection*>(&item))
        DebugManager::log(LogLevel::Error,
                          "Attempting to add tabs from a SettingItem, which is not supported. "
                          "Direct children of a tab collection must be a SettingsCollection");
    else if (!item.image || !item.primaryLabel.text)
        DebugManager::log(LogLevel::Error,
                          "Attempting to add tabs collections that have no image and/or title. "
                          "This may lead to some unexpected behaviors");
}
} // namespace

// Building

void SettingsCollection::addItem(const NN<SettingItemAbstract>& item) {
    item->setParent(borrow(this));
    items_->addObject(item);
}

template <class T>
void SettingsCollection::setPart(Owned<T>& part, const PN<T>& item) {
    if (part)
        part->setParent(nullptr);
    part = item;
    if (part)
        part->setParent(borrow(this));
}

void SettingsCollection::setActionsMenu(const PN<SettingsCollection>& menu) {
    setPart(actionsMenu_, menu);
}
void SettingsCollection::setLeftButton(const PN<SettingItemAbstract>& button) {
    setPart(leftButton_, button);
}
void SettingsCollection::setRightButton(const PN<SettingItemAbstract>& button) {
    setPart(rightButton_, button);
}

void SettingsCollection::initialize() {
    if (isInitialized_ || isInitializing_)
        return;
    BaseAutoreleasePool pool;
    if (!BaseThread::isMainThread())
        DebugManager::log(LogLevel::Warning,
                          "Initializing a collection from a thread other than main is discouraged (%s)",
                          absoluteIdentifier());
    isInitializing_ = true;
    try {
        populate();
    } catch (const std::exception& exception) {
        DebugManager::log(LogLevel::Error, "Exception occured during collection initialization. Error %s",
                          exception.what());
    }
    isInitializing_ = false;
    isInitialized_ = true;
}

// Finding

PN<SettingsCollection> SettingsCollection::findById(const NN<BaseString>& identifier) {
    initialize();
    if (hasIdentifier(*this, *identifier))
        return borrow(this);
    if (actionsMenu_ && isActionsMenu(*identifier)) {
        actionsMenu_->initialize();
        return actionsMenu_;
    }
    for (const auto& item :
         BaseArray::items<SettingItemAbstract>(makeObject<BaseArray>(CopyMode::Shared, *items_)))
        if (const PN<SettingsCollection> found = item->findById(identifier)) {
            found->initialize();
            return found;
        }
    return nullptr;
}

PN<SettingsCollection> SettingsCollection::findByPathComponent(const NN<BaseString>& component) {
    return hasIdentifier(*this, *component) ? PN<SettingsCollection>(borrow(this)) : nullptr;
}

PN<SettingsCollection> SettingsCollection::findChildByPathComponent(const NN<BaseString>& component) {
    if (actionsMenu_ && isActionsMenu(*component))
        return actionsMenu_;
    for (const auto& item : BaseArray::items<SettingItemAbstract>(items_))
        if (const PN<SettingsCollection> found = item->findByPathComponent(component))
            return found;
    return nullptr;
}

PN<SettingItemAbstract> SettingsCollection::findDirectItem(const PN<BaseString>& identifier) const {
    if (identifier)
        for (const auto& item : BaseArray::items<SettingItemAbstract>(items_))
            if (hasIdentifier(*item, *identifier))
                return item;
    return nullptr;
}

PN<SettingItem> SettingsCollection::findDirectValueItem(const PN<BaseString>& identifier) const {
    if (identifier)
        for (const auto& item : BaseArray::items<SettingItemAbstract>(items_))
            if (auto* const valueItem = dynamic_cast<SettingItem*>(item.get());
                valueItem && hasIdentifier(*item, *identifier))
                return borrow(valueItem);
    return nullptr;
}

// Rendering

NN<BaseDictionary> SettingsCollection::saveToDictionary() const {
    const NN<BaseString> absoluteId = absoluteIdentifier();
    if (willRenderFunction)
        (*willRenderFunction)(borrowNonNull(this));
    const NN<BaseDictionary> dictionary = SettingItemAbstract::saveToDictionary();
    dictionary->setObjectForKey(absoluteId, "id_absolute");
    (panelTitle ? Label{panelTitle} : primaryLabel).encode(dictionary, "panel_title");
    dictionary->setObjectForKey(panelSubtitle, "panel_subtitle");
    encodeText(sectionHeader, dictionary, "section_header");
    encodeText(sectionFooter, dictionary, "section_footer");

    // These are left out while they are false.
    const std::pair<const char*, bool> flags[] = {
        {"disable_header", disableHeader},
        {"compact_top", compactTop},
        {"disable_back_button", disableBackButton},
        {"refreshable", refreshable},
        {"collection_has_interactive_view", hasInteractiveView},
        {"prefers_classic_renderer", prefersClassicRenderer},
    };
    for (const auto& [key, isSet] : flags)
        if (isSet)
            dictionary->setObjectForKey(true, BaseString::stringWithBytes(key));
    dictionary->setObjectForKey(busy, "busy");
    if (busy)
        encodeText(busyMessage, dictionary, "busy_message");

    encodeItem(leftButton_, dictionary, "_left_button");
    encodeItem(rightButton_, dictionary, "_right_button");
    encodeItem(actionsMenu_, dictionary, "actions_menu");
    dictionary->setObjectForKey(actionsMenuImageName, "actions_menu_image_name");
    dictionary->setObjectForKey(selectedAction, "selected_action");
    dictionary->setObjectForKey(searchFunction.get() != nullptr, "collection_searchable");
    dictionary->setObjectForKey(BaseLocalizationManager::localize(searchPlaceholder),
                                "collection_search_placeholder");

    dictionary->setObjectForKey(nameOf(mode_), "mode");
    dictionary->setObjectForKey(nameOf(style), "style");
    if (presentation != SettingsCollectionPresentation::Default)
        dictionary->setObjectForKey(nameOf(presentation), "presentation");
    if (columns > 1)
        dictionary->setObjectForKey(columns, "columns");
    if (maximumVisibleItems > 0)
        dictionary->setObjectForKey(maximumVisibleItems, "max_visible_items");
    dictionary->setObjectForKey(tabsHeaderItem, "tabs_header_item");
    dictionary->setObjectForKey(renderedPinnedItem(), "pinned_item");

    const NN<BaseArray> visible = visibleItems();
    encodeArray(visible, dictionary, "items");
    if (mode_ == SettingsCollectionMode::Tabs) {
        dictionary->setObjectForKey(selectedTab(absoluteId), "selected_tab");
        for (const auto& item : BaseArray::items<SettingItemAbstract>(visible))
            checkTab(*item);
    }
    return dictionary;
}

PN<BaseString> SettingsCollection::renderedPinnedItem() const {
    const PN<SettingItemAbstract> item = findDirectItem(pinnedItem);
    return item && !item->hidden && !item->isHidden() ? pinnedItem : nullptr;
}

NN<BaseArray> SettingsCollection::visibleItems() const {
    auto visible = makeObject<BaseArray>(CopyMode::Shared, *items_);
    visible->removeObjectsPassingTest([](const NN<BaseObject>& object) {
        const auto& item = static_cast<const SettingItemAbstract&>(*object);
        return item.hidden || item.isHidden();
    });
    for (const auto& item : BaseArray::items(visible))
        if (auto* const collection = dynamic_cast<SettingsCollection*>(item.get()))
            collection->initialize();
    return visible;
}

int64_t SettingsCollection::selectedTab(const NN<BaseString>& absoluteId) const {
    const int64_t tab = ConfigurationManager::sharedInstance()->getInteger(absoluteId);
    return tab >= 0 && tab < BaseArray::count(items_) ? tab : 0;
}

// What the host changed

bool SettingsCollection::loadFromDictionary(const NN<BaseDictionary>& values) {
    const PN<BaseString> valuesId = BaseDictionary::stringForKey(values, "id");
    if (!valuesId || !hasIdentifier(*this, *valuesId)) {
        didChange();
        return true;
    }
    const bool deletedItems = applyItemValues(values);
    const std::pair<const char*, PN<SettingItemAbstract>> parts[] = {
        {"actions_menu", actionsMenu_}, {"_left_button", leftButton_}, {"_right_button", rightButton_}};
    for (const auto& [key, part] : parts)
        if (part)
            part->decodeFromDictionary(
                BaseDictionary::dictionaryForKey(values, BaseString::stringWithBytes(key)));

    searchString_ = BaseDictionary::stringForKey(values, "collection_search_string");
    if (searchString_ && searchFunction)
        (*searchFunction)();

    if (BaseDictionary::boolForKey(values, "deleted")) {
        performDelete();
        if (const PN<SettingsCollection> collection = parent()) {
            collection->removeItem(borrowNonNull(this));
            collection->notifyIfChanged();
        }
    }
    if (deletedItems)
        notifyIfChanged();
    else
        didChange();
    return true;
}

// Answers whether an item was deleted.
bool SettingsCollection::applyItemValues(const NN<BaseDictionary>& values) {
    bool deletedItems = false;
    for (const auto& entry : BaseArray::items(BaseDictionary::arrayForKey(values, "items"))) {
        const PN<BaseDictionary> itemValues = asBaseDictionary(entry);
        if (!itemValues)
            continue;
        const PN<BaseString> itemId = BaseDictionary::stringForKey(itemValues, "id");
        const PN<SettingItem> item = findDirectValueItem(itemId);
        if (!item) {
            DebugManager::log(LogLevel::Error,
                              "Setting item with identifier '%S' not found in this collection '%S'", itemId,
                              identifier());
        } else if (BaseDictionary::boolForKey(itemValues, "deleted")) {
            item->performDelete();
            removeItem(item.nonNull());
            deletedItems = true;
        } else {
            item->decodeFromDictionary(itemValues);
        }
    }
    return deletedItems;
}

void SettingsCollection::removeItem(const NN<SettingItemAbstract>& item) {
    // Others may have the same identifier and so be equal to it. A menu or a button isn't among them and
    // stays.
    const uint32_t index = BaseArray::indexOfObjectIdenticalTo(items_, item);
    if (index == BaseArray::notFound)
        return;
    item->setParent(nullptr);
    items_->removeObjectAtIndex(index);
}

void SettingsCollection::didChange() {
    if (const PN<SettingsCollection> collection = parent())
        collection->didChange();
}

void SettingsCollection::notifyIfChanged() {
    if (isInitializing_ || !parent())
        return;
    BaseAutoreleasePool pool;
    initialize();
    const PN<BaseDictionary> rendered = encodeToDictionary();
    const NN<BaseString> digest = BaseMD5::hexDigestOfObject(rendered, TextFormat::digestJSON);
    if (renderedDigest_ && renderedDigest_->text() == digest->text()) {
        DebugManager::log(LogLevel::Verbose, "Collection is identical after update. Not notifying: %s",
                          identifier());
        return;
    }
    didChange();
    renderedDigest_ = digest;
    NotificationCenter::sharedInstance()->notify("settings_collection_did_update"_S, rendered, borrow(this));
}

// On display

void SettingsCollection::willDisplay() {
    pushPendingSubCollection();
    isDisplayed_ = true;
    scheduleRefresh();
    rememberAsSelectedTab();
}

void SettingsCollection::rememberAsSelectedTab() {
    const PN<SettingsCollection> collection = parent();
    if (!collection)
        return;
    const uint32_t index = BaseArray::indexOfObjectIdenticalTo(collection->items_, borrow(this));
    if (index == BaseArray::notFound)
        return; // a menu is no tab
    const NN<BaseString> key = collection->absoluteIdentifier();
    if (collection->mode_ == SettingsCollectionMode::Tabs)
        ConfigurationManager::sharedInstance()->setValue(key, index);
    else
        ConfigurationManager::sharedInstance()->removeValue(key);
}

void SettingsCollection::pushPendingSubCollection() {
    const PN<BaseString> identifierToPush = std::exchange(subCollectionToPush, nullptr);
    if (!identifierToPush || !findById(identifierToPush.nonNull()))
        return;
    // The host first has to show this screen.
    constexpr double delaySeconds = 0.5;
    NotificationCenter::sharedInstance()->notifyAfterDelay(
        "settings_collection_should_push_sub_collection"_S,
        BaseDictionary::dictionaryWithKeysAndValues(
            {{"sub_collection_id_to_push", identifierToPush}, {"id", identifier()}}),
        nullptr, delaySeconds);
}

void SettingsCollection::scheduleRefresh() {
    if (isDisplayed_ && refreshInterval > 0 && refreshFunction)
        BaseTimer::schedule(
            refreshInterval, borrowNonNull(this),
            [this] {
                SettingsTarget::sharedInstance()->performInTurn([&] {
                    if (isDisplayed_ && refreshFunction) // a refresh may have waited for the main thread
                        (*refreshFunction)();
                });
            },
            refreshTimer, TimerOptions::EventLoop);
}

void SettingsCollection::didDismiss() {
    isDisplayed_ = false;
    searchString_ = nullptr;
    didDismissHook();
    BaseTimer::cancel(borrowNonNull(this), refreshTimer);
}
