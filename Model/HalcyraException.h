#pragma once

#include "Core/Utility/BaseException.h"

class BaseValidationMessage;

// A dive that cannot be computed: what failed ("INSTRUCTION"), a message key ("DURATION_TOO_SHORT") and its
// arguments. The computation that catches it records it as an error issue of the dive.
class HalcyraException final : public BaseException {
public:
    HalcyraException(const NN<BaseString>& key, const NN<BaseString>& text, const NN<BaseString>& info);

    NN<BaseValidationMessage> toValidationMessage() const;
};
