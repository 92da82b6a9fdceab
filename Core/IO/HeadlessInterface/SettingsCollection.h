#pragma once

#include "Core/IO/HeadlessInterface/SettingItemAbstract.h"

enum class SettingsCollectionMode : uint8_t {
    Inline,
    Disclose,
    DiscloseAction,
    ActionButtons,
    Tabs,
    NoHeader
};
constexpr SmartEnumBase namesOf(SettingsCollectionMode) {
    return "Inline, Disclose, DiscloseAction, ActionButtons, Tabs, NoHeader,U8";
}

enum class SettingsCollectionStyle : uint8_t { Regular, Editor, NoBackgroundCentered };
constexpr SmartEnumBase namesOf(SettingsCollectionStyle) {
    return "Regular, Editor, NoBackgroundCentered,U8";
}

enum class SettingsCollectionPresentation : uint8_t { Default, CollapsibleInPlace, Framed, Dialog };
constexpr SmartEnumBase namesOf(SettingsCollectionPresentation) {
    return "Default, CollapsibleInPlace, Framed, Dialog,U8";
}

// A settings screen or a section of one: a tree whose leaves are items. Texts are keys of texts in the user's
// language where the comment doesn't say otherwise.
class SettingsCollection : public SettingItemAbstract {
public:
    explicit SettingsCollection(const NN<BaseString>& identifier,
                                SettingsCollectionMode mode = SettingsCollectionMode::Inline)
        : SettingItemAbstract(identifier), mode_(mode) {}

    Owned<BaseString> panelTitle;    // translated as a label is; the primary label when null
    Owned<BaseString> panelSubtitle; // as it is
    Owned<BaseString> sectionHeader;
    Owned<BaseString> sectionFooter;
    Owned<BaseString> busyMessage;
    Owned<BaseString> searchPlaceholder;
    Owned<BaseString> actionsMenuImageName;
    Owned<BaseString> selectedAction;
    Owned<BaseString> pinnedItem;          // an identifier
    Owned<BaseString> subCollectionToPush; // an identifier; the host goes on to it when this screen appears
    Owned<BaseObject> tabsHeaderItem;
    SettingsCollectionPresentation presentation = SettingsCollectionPresentation::Default;
    SettingsCollectionStyle style = SettingsCollectionStyle::Regular;
    uint8_t columns = 0;
    uint32_t maximumVisibleItems = 0; // 0 for all
    bool prefersClassicRenderer = false;
    bool disableHeader = false;
    bool compactTop = false;
    bool disableBackButton = false;
    bool refreshable = false;
    bool busy = false;
    bool hasInteractiveView = false;
    double refreshInterval = 0; // seconds
    Owned<BaseFunction<void(const NN<SettingsCollection>&)>> willRenderFunction;
    Owned<BaseFunction<void()>> refreshFunction; // runs while the screen is displayed
    Owned<BaseFunction<void()>> searchFunction;

    const NN<BaseTypedArray<SettingItemAbstract>>& items() const { return items_; }
    void addItem(const NN<SettingItemAbstract>& item);
    void setActionsMenu(const PN<SettingsCollection>& menu); // its identifier is "__actions_menu"
    void setLeftButton(const PN<SettingItemAbstract>& button);
    void setRightButton(const PN<SettingItemAbstract>& button);
    const Owned<BaseString>& searchString() const { return searchString_; }

    void initialize(); // fills the collection, the first time
    // Among the items themselves, not below them.
    PN<SettingItemAbstract> findDirectItem(const PN<BaseString>& identifier) const;
    PN<SettingItem> findDirectValueItem(const PN<BaseString>& identifier) const;
    PN<SettingsCollection> findChildByPathComponent(const NN<BaseString>& component);

    void willDisplay();
    void didDismiss();
    // Sends the collection to the host when it renders differently than the last time.
    void notifyIfChanged();

    // SettingItemAbstract
    PN<SettingsCollection> findById(const NN<BaseString>& identifier) override;
    PN<SettingsCollection> findByPathComponent(const NN<BaseString>& component) override;

    // BaseSerializableModuleAbstract; what the host sends back changes items, and deletes them
    bool loadFromDictionary(const NN<BaseDictionary>& values) override;
    NN<BaseDictionary> saveToDictionary() const override;

protected:
    virtual void populate() {} // adds the items
    virtual void didChange();  // the host changed a value here or below
    virtual void didDismissHook() {}

private:
    void pushPendingSubCollection();
    void scheduleRefresh();
    void rememberAsSelectedTab();
    bool applyItemValues(const NN<BaseDictionary>& values);
    template <class T>
    void setPart(Owned<T>& part, const PN<T>& item);
    void removeItem(const NN<SettingItemAbstract>& item);
    PN<BaseString> renderedPinnedItem() const;
    NN<BaseArray> visibleItems() const;
    int64_t selectedTab(const NN<BaseString>& absoluteId) const;

    const SettingsCollectionMode mode_;
    const Owned<BaseTypedArray<SettingItemAbstract>> items_ =
        makeObject<BaseTypedArray<SettingItemAbstract>>();
    Owned<SettingsCollection> actionsMenu_;
    Owned<SettingItemAbstract> leftButton_;
    Owned<SettingItemAbstract> rightButton_;
    Owned<BaseString> searchString_;
    Owned<BaseString> renderedDigest_; // of what the host last received
    bool isInitializing_ = false;
    bool isInitialized_ = false;
    bool isDisplayed_ = false;
};
