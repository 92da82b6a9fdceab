/*
 * Finds a string by its bytes or adds it, searching again when another thread adds an equal one in
 * between.
 */
#include "Core/Utility/StringInternPool.h"

NN<BaseString> StringInternPool::intern(TextView text) {
    const uint32_t hash = hashBytes(text.data(), text.size());
    for (;;) {
        PN<BaseImmutableObject> present = findObject(hash, [&](const BaseImmutableObject& string) {
            return static_cast<const BaseString&>(string).text() == text;
        });
        if (present)
            return uncheckedCast<BaseString>(std::move(present)).nonNull();
        // Made only after a miss, so a known name costs no new string.
        NN<BaseString> made = BaseString::stringWithText(text);
        if (addObject(made)) // false when another thread was first
            return made;
    }
}
