#pragma once

#include "Core/Utility/BaseSerializableModuleAbstract.h"
#include "Core/Utility/SmartEnumBase.h"

#include <array>

enum class ValidationSeverity : uint8_t { Ok, Info, Warning, Error };
constexpr SmartEnumBase namesOf(ValidationSeverity) {
    return "ok, info, warning, error,U8";
}

// A problem found in somebody's data: how bad it is, what it is about, and a text. It is the dictionary that
// is stored.
class BaseValidationMessage final : public BaseDictionary {
public:
    BaseValidationMessage(); // an info without key and text
    BaseValidationMessage(ValidationSeverity severity, const NN<BaseString>& key,
                          const NN<BaseString>& message);

    ValidationSeverity severity() const;
    NN<BaseString> key() const;
    NN<BaseString> message() const;

    // BaseObject
    void appendTextForFormat(FormatBuffer& buffer,
                             uint16_t formatCode) const override; // "ERROR gas too rich"
    Owned<BaseObject> copy(CopyMode mode = CopyMode::Deep) const override;
};

// The messages about one object in the order in which they were added.
class BaseValidationResults final : public BaseSerializableModuleAbstract {
public:
    using Messages = BaseTypedArray<BaseValidationMessage>;

    ValidationSeverity addMessage(const NN<BaseValidationMessage>& message);
    void removeAllMessages();
    const NN<Messages>& messages() const { return messages_; }
    NN<Messages> messagesWithSeverity(ValidationSeverity severity) const;
    NN<Messages> sortedMessages() const; // the worst first
    ValidationSeverity maxSeverity() const;

    // BaseSerializableModuleAbstract
    bool loadFromDictionary(const NN<BaseDictionary>& dictionary) override;
    NN<BaseDictionary> saveToDictionary() const override;

    // BaseObject
    NN<BaseObject> textForFormat(uint16_t formatCode) const override;

private:
    const Owned<Messages> messages_ = makeObject<Messages>();
    std::array<uint32_t, 4> counts_{}; // by severity
};
