#pragma once

#include "Core/Utility/BaseString.h"
#include "Platform/UniqueIdentifier.h"

// Names that no other record, file or device has.
class BaseUUID {
public:
    // A new random one at each call: 36 characters, lower-case hexadecimal digits with hyphens.
    static NN<BaseString> create() { return BaseString::stringWithText(Platform::uniqueIdentifier()); }
};
