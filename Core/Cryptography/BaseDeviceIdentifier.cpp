/*
 * Answers from one dictionary, built on first use, that holds nothing but the device format; other
 * keys, "app_uniqueId" among them, give "Unknown", and SettingsGroup then has no cipher for
 * passwords.
 */
#include "Core/Cryptography/BaseDeviceIdentifier.h"

#include "Core/Utility/LockedPointer.h"
#include "Core/Utility/SmartEnumBase.h"

namespace {
enum class DeviceFormat : uint8_t { Unknown, Embedded, Phone, Tablet, Desktop };
constexpr SmartEnumBase namesOf(DeviceFormat) {
    return "Unknown, Embedded, Phone, Tablet, Desktop,U8";
}

constinit LazyStaticPointer<BaseDictionary> identity([] {
    return BaseDictionary::dictionaryWithKeysAndValues({{"deviceFormat", nameOf(DeviceFormat::Unknown)}});
});
} // namespace

NN<BaseDictionary> BaseDeviceIdentifier::getDeviceFullIdentity() {
    // Callers may change their copy without altering what valueForIdentityKey() answers.
    return makeObject<BaseDictionary>(CopyMode::Deep, *identity.get());
}

NN<BaseString> BaseDeviceIdentifier::valueForIdentityKey(const NN<BaseString>& key) {
    return BaseDictionary::stringForKeyWithDefault(identity.get(), key, "Unknown"_S).nonNull();
}
