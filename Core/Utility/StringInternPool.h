#pragma once

#include "Core/Utility/BaseSet.h"

// Shares equal strings: a document's parser makes one object for each name in it. The strings live at least
// as long as the pool.
class StringInternPool final : public BaseTypedSet<BaseString> {
public:
    // The pool's string of these bytes.
    NN<BaseString> intern(TextView text);
};
