#pragma once

#include "Core/Utility/BaseDictionary.h"

// What is known about the device and the application on it, as texts by key.
class BaseDeviceIdentifier {
public:
    static NN<BaseDictionary> getDeviceFullIdentity();                    // a copy
    static NN<BaseString> valueForIdentityKey(const NN<BaseString>& key); // "Unknown" when there is none
    // The secret from which the key of stored passwords comes; "Unknown" where the platform has none.
    static NN<BaseString> appUniqueId() { return valueForIdentityKey("app_uniqueId"_S); }
};
