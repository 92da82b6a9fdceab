/*
 * Answers small questions of the host, mostly with plain functions that read the shared
 * ConfigurationManager and put their answer under "result". A missing key isn't rejected: reading
 * falls back to a default and writing does nothing. News of a setting takes a longer way: the
 * target observes the key once and passes each change to the NotificationCenter under a name made
 * from that key.
 */
#include "Core/IO/HeadlessInterface/HeadlessInterfaceTargetUtility.h"

#include "Core/Configuration/ConfigurationManager.h"
#include "Core/IO/BaseFile.h"
#include "Core/Notifications/NotificationCenter.h"
#include "Core/Utility/BaseColor.h"
#include "Core/Utility/BaseDate.h"

namespace {
PN<BaseString> parameter(const ApiHandlerContext& context, KeyRef key) {
    return BaseDictionary::stringForKey(context.parameters, key);
}

void getInteger(ApiHandlerContext& context) {
    const NN<ConfigurationManager> settings = ConfigurationManager::sharedInstance();
    const PN<BaseString> key = parameter(context, "key");
    // hasValue is asked first so that a stored 0 isn't taken for a missing setting; the host's
    // default counts only where nothing is stored.
    const int64_t value = key && settings->hasValue(key)
                              ? settings->getInteger(key)
                              : BaseDictionary::int64ForKey(context.parameters, "defaultValue");
    // The cast keeps the lower 32 bits. A colour such as 0xFF336699, which is 4281558681, goes out
    // as -13408615 and has the same bits.
    context.answer->setObjectForKey(static_cast<int32_t>(value), "result"); // a colour fits, too
}

void setInteger(ApiHandlerContext& context) {
    // Without a key nothing is written, and the answer stays empty.
    if (const PN<BaseString> key = parameter(context, "key"))
        ConfigurationManager::sharedInstance()->setValue(
            key,
            static_cast<int32_t>(BaseDictionary::int64ForKey(context.parameters, "value"))); // a colour, too
}

void getBool(ApiHandlerContext& context) {
    const NN<ConfigurationManager> settings = ConfigurationManager::sharedInstance();
    const PN<BaseString> key = parameter(context, "key");
    // As with integers, a stored false wins over a default of true.
    context.answer->setObjectForKey(key && settings->hasValue(key)
                                        ? settings->getBool(key)
                                        : BaseDictionary::boolForKey(context.parameters, "defaultValue"),
                                    "result");
}

void getString(ApiHandlerContext& context) {
    const PN<BaseString> key = parameter(context, "key");
    const PN<BaseString> value = key ? ConfigurationManager::sharedInstance()->getString(key) : nullptr;
    // The host finds a string under "result" even without a key or a stored text, and needs no
    // check for null.
    context.answer->setObjectForKey(value ? value.nonNull() : ""_S, "result");
}

void getFolderCreationTime(ApiHandlerContext& context) {
    const PN<BaseFile> file = BaseFile::openAtPath(parameter(context, "path"), BaseFile::OpenExisting);
    // 0 stands for a path at which nothing could be opened.
    const double seconds = file ? file->creationDate()->timestamp() : 0;
    context.answer->setObjectForKey(UnitValue<Dimension::time>{seconds}, "result");
}

void getInteractiveColors(ApiHandlerContext& context) {
    const auto text = [](const NN<BaseColor>& color) {
        // At least six digits, padded with zeros: 0x3366 becomes "0x003366". A value that fills
        // the top byte takes eight.
        return BaseString::stringWithFormat("0x%06X", color->packedTRGB());
    };
    context.answer->setObjectsForKeys(
        {{"interactive", text(BaseColor::interactiveColor())}, {"dimmed", text(BaseColor::dimmedColor())}});
}

void formatCurrentTime(ApiHandlerContext& context) {
    const PN<BaseString> format = parameter(context, "format");
    context.answer->setObjectForKey(
        format ? BaseDate().format(format, BaseDate::getLocalTimeAdapter()) : ""_S, "result");
}
} // namespace

void HeadlessInterfaceTargetUtility::registerAPIs() {
    addAPI("information"_S,
           [](ApiHandlerContext& context) { context.answer->setObjectForKey("1.0.1"_S, "Engine version"); });
    addAPI("intFromConfiguration"_S, getInteger);
    addAPI("intToConfiguration"_S, setInteger);
    addAPI("boolFromConfiguration"_S, getBool);
    addAPI("stringFromConfiguration"_S, getString);
    addAPI("getFolderCreationTime"_S, getFolderCreationTime);
    // This handler needs its target, because the set of announced keys belongs to it; the others
    // registered here capture nothing.
    addAPI("enableConfigurationNotification"_S, [this](ApiHandlerContext& context) {
        if (const PN<BaseString> key = parameter(context, "key"))
            enableConfigurationNotification(key.nonNull());
    });
    addAPI("applicationInteractiveColors"_S, getInteractiveColors);
    addAPI("formatCurrentTime"_S, formatCurrentTime);
}

void HeadlessInterfaceTargetUtility::enableConfigurationNotification(const NN<BaseString>& key) {
    if (!announcedKeys_->addObject(key)) // a second observer would announce each change twice
        return;
    // The closure owns the name, since it is used long after this method has returned. For the key
    // "Globals.code" the host hears of "ConfigurationValueChanged_Globals.code".
    ConfigurationManager::sharedInstance()->addObserver(
        borrowNonNull(this), key,
        [name = Owned<BaseString>(BaseString::stringWithFormat("ConfigurationValueChanged_%S", key))](
            const NN<ConfigurationMessage>& change) {
            NotificationCenter::sharedInstance()->notify(
                name,
                BaseDictionary::dictionaryWithKeysAndValues(
                    {{"key", change->keyPath()}, {"value", change->value()}, {"flags", change->flags()}}));
        });
}
