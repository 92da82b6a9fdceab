#include "Core/Utility/BaseValidationResults.h"

#include "Core/Utility/DebugManager.h"
#include "Core/Utility/TextFormat.h"

namespace {
NN<BaseString> upperCaseName(ValidationSeverity severity) {
    return nameOf(severity)->uppercaseString();
}
} // namespace

BaseValidationMessage::BaseValidationMessage() {
    setObjectsForKeys({{"_sev", static_cast<int>(ValidationSeverity::Info)}, {"_key", ""}, {"_message", ""}});
}

BaseValidationMessage::BaseValidationMessage(ValidationSeverity severity, const NN<BaseString>& key,
                                             const NN<BaseString>& message) {
    setObjectsForKeys({{"_sev", static_cast<int>(severity)}, {"_key", key}, {"_message", message}});
    if (DebugManager::takes(LogLevel::Debug))
        DebugManager::log(LogLevel::Debug, "%s", toStringWithFormat(borrow(this), TextFormat::Description));
}

ValidationSeverity BaseValidationMessage::severity() const {
    const int32_t severity = intForKey(borrow(this), "_sev");
    const auto worst = ValidationSeverity::Error;
    // A damaged file may hold any number.
    return severity < 0 || severity > static_cast<int32_t>(worst) ? worst
                                                                  : static_cast<ValidationSeverity>(severity);
}

NN<BaseString> BaseValidationMessage::key() const {
    return stringForKeyWithDefault(borrow(this), "_key", BaseString::emptyString()).nonNull();
}

NN<BaseString> BaseValidationMessage::message() const {
    return stringForKeyWithDefault(borrow(this), "_message", BaseString::emptyString()).nonNull();
}

void BaseValidationMessage::appendTextForFormat(FormatBuffer& buffer, uint16_t) const {
    buffer.appendFormat("%S %S %S", upperCaseName(severity()), key(), message());
}

Owned<BaseObject> BaseValidationMessage::copy(CopyMode) const {
    auto result = makeObject<BaseValidationMessage>();
    result->addEntriesFromDictionary(borrow(this));
    return result;
}

ValidationSeverity BaseValidationResults::addMessage(const NN<BaseValidationMessage>& message) {
    const ValidationSeverity severity = message->severity();
    messages_->addObject(message);
    ++counts_[static_cast<size_t>(severity)];
    return severity;
}

void BaseValidationResults::removeAllMessages() {
    messages_->removeAllObjects();
    counts_ = {};
}

NN<BaseValidationResults::Messages>
BaseValidationResults::messagesWithSeverity(ValidationSeverity severity) const {
    auto result = makeObject<Messages>();
    for (const auto& message : Messages::items(messages_))
        if (message->severity() == severity)
            result->addObject(message);
    return result;
}

NN<BaseValidationResults::Messages> BaseValidationResults::sortedMessages() const {
    auto result = makeObject<Messages>();
    result->addObjectsFromArray(messages_);
    result->sortUsingComparator([](const NN<BaseObject>& a, const NN<BaseObject>& b) {
        return static_cast<BaseValidationMessage&>(*a).severity() >
               static_cast<BaseValidationMessage&>(*b).severity();
    });
    return result;
}

ValidationSeverity BaseValidationResults::maxSeverity() const {
    for (size_t severity = counts_.size(); --severity;)
        if (counts_[severity])
            return static_cast<ValidationSeverity>(severity);
    return ValidationSeverity::Ok;
}

bool BaseValidationResults::loadFromDictionary(const NN<BaseDictionary>& dictionary) {
    removeAllMessages();
    for (const auto& item : BaseArray::items(BaseDictionary::arrayForKey(dictionary, "messages_list")))
        if (const PN<BaseDictionary> entries = asBaseDictionary(item)) {
            const auto message = makeObject<BaseValidationMessage>();
            message->addEntriesFromDictionary(entries);
            addMessage(message);
        }
    return true;
}

NN<BaseDictionary> BaseValidationResults::saveToDictionary() const {
    const auto list = makeObject<BaseArray>();
    for (const auto& message : Messages::items(messages_)) {
        const auto entries = makeObject<BaseDictionary>();
        entries->addEntriesFromDictionary(message);
        list->addObject(entries);
    }
    return BaseDictionary::dictionaryWithKeysAndValues({{"messages_list", list}});
}

NN<BaseObject> BaseValidationResults::textForFormat(uint16_t) const {
    return BaseString::stringWithFormat("Max severity: %S, %u message(s)\n%S", upperCaseName(maxSeverity()),
                                        BaseArray::count(messages_),
                                        toStringWithFormat(messages_, TextFormat::Lua));
}
