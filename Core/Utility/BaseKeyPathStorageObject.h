#pragma once

#include "Core/Utility/BaseString.h"
#include "Core/Utility/KeyObserverFlags.h"

// An object whose values are read and written by keys, and so by paths of keys through nested containers:
// "group.key" or "/group/list/0". Dictionaries step by key, arrays by decimal index; every other class keeps
// such values beside its own fields. Each step takes one container's lock; a path as a whole is not atomic.
class BaseKeyPathStorageObject : public BaseObject {
public:
    // The components of a path: split at '/' when it begins with one, else at '.'. Never empty.
    static NN<BaseStringArray> keyPathComponents(const NN<BaseString>& path);

    // Null when a step is missing.
    static PN<BaseObject> valueForKeyPath(const PN<BaseKeyPathStorageObject>& object,
                                          const NN<BaseString>& path);

    enum class MissingLevels { Refuse, Create };
    // Writes at components[index...]; a null value removes the last key. Answers a code of KeyObserverFlags;
    // Refused, with nothing changed, when a step is missing or no container. A level is created as an array
    // when the next component is "0", else as a dictionary.
    uint32_t setValueForKeyPathComponents(const PN<BaseObject>& value, const NN<BaseStringArray>& components,
                                          uint32_t index, MissingLevels missingLevels);

    virtual uint32_t setValueForKey(const PN<BaseObject>& value, const NN<BaseString>& key);
    virtual PN<BaseObject> valueForKey(const NN<BaseString>& key) const;
};
