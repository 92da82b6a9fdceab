/*
 * Walks nested containers along a path of keys, to read a value or to write one. Both directions
 * step through the virtual valueForKey() and setValueForKey(), so each level may be of a different
 * class; the versions here use the object's stored values. A failed read gives null, while a write
 * answers with a code.
 */
#include "Core/Utility/BaseKeyPathStorageObject.h"

#include "Core/Utility/BaseArray.h"
#include "Core/Utility/BaseDictionary.h"

namespace {
// Deeper containers could be neither read back from a file nor destroyed without exhausting the stack.
constexpr uint32_t maxCreatedLevels = 256;

PN<BaseKeyPathStorageObject> asStorage(const PN<BaseObject>& object) {
    return PN<BaseKeyPathStorageObject>(dynamic_cast<BaseKeyPathStorageObject*>(object.get()));
}
} // namespace

// "/a/b" and "a.b" both give a and b, but "a/b" is a single key, as it neither begins with a slash
// nor holds a dot.
NN<BaseStringArray> BaseKeyPathStorageObject::keyPathComponents(const NN<BaseString>& path) {
    if (path->hasPrefix("/"))
        return path->substring(1, path->length())->componentsSeparatedByString("/");
    return path->componentsSeparatedByString(".");
}

PN<BaseObject> BaseKeyPathStorageObject::valueForKeyPath(const PN<BaseKeyPathStorageObject>& object,
                                                         const NN<BaseString>& path) {
    PN<BaseObject> value = object;
    for (const auto& key : BaseStringArray::items(keyPathComponents(path))) {
        const PN<BaseKeyPathStorageObject> container = asStorage(value);
        // Checked before each step, so a missing key or a plain value in the middle ends the walk,
        // while the last value may be of any class.
        if (!container)
            return nullptr;
        value = container->valueForKey(key);
    }
    return value;
}

uint32_t BaseKeyPathStorageObject::setValueForKeyPathComponents(const PN<BaseObject>& value,
                                                                const NN<BaseStringArray>& components,
                                                                uint32_t index, MissingLevels missingLevels) {
    // Needs at least one component and an index no greater than the last, or the unsigned
    // subtractions wrap.
    const uint32_t lastIndex = BaseArray::count(components) - 1;
    // Decided before anything is written. From index 0, 256 components pass (255 < 256) and 257
    // are refused, whether or not the levels exist already.
    if (missingLevels == MissingLevels::Create && lastIndex - index >= maxCreatedLevels)
        return KeyObserverFlags::Refused;

    NN<BaseKeyPathStorageObject> container(*this);
    for (; index < lastIndex; ++index) {
        const NN<BaseString> key = BaseStringArray::objectAtIndex(components, index).nonNull();
        PN<BaseObject> child = container->valueForKey(key);
        if (!child) {
            if (missingLevels == MissingLevels::Refuse)
                return KeyObserverFlags::Refused;
            // For "list.0.name" the list becomes an array, for "map.1.name" the map becomes a
            // dictionary with the key "1".
            if (BaseStringArray::objectAtIndex(components, index + 1)->text() == "0")
                child = makeObject<BaseArray>();
            else
                child = makeObject<BaseDictionary>();
            // The container may turn the new level down, as an array does with a key that is no
            // index. Going on would write into a level that nothing holds.
            const uint32_t stored = container->setValueForKey(child, key);
            if (stored == KeyObserverFlags::Refused || stored == KeyObserverFlags::UnreadableIndex)
                return stored;
        }
        const PN<BaseKeyPathStorageObject> next = asStorage(child);
        // A text in the middle of the path is kept, not replaced by a container.
        if (!next)
            return KeyObserverFlags::Refused;
        container = next.nonNull();
    }
    return container->setValueForKey(value, BaseStringArray::objectAtIndex(components, index).nonNull());
}

uint32_t BaseKeyPathStorageObject::setValueForKey(const PN<BaseObject>& value, const NN<BaseString>& key) {
    return getStoredValues()->setObjectForKey(value, key);
}

PN<BaseObject> BaseKeyPathStorageObject::valueForKey(const NN<BaseString>& key) const {
    return BaseDictionary::objectForKey(getStoredValues(), key);
}
