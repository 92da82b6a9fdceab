#include "Core/Utility/BaseSerializableModuleAbstract.h"

#include "Core/Utility/DebugManager.h"
#include "Core/Utility/JSONParser.h"
#include "Core/Utility/TextFormat.h"

PN<BaseDictionary> BaseSerializableModuleAbstract::encodeToDictionary() const {
    BaseAutoreleasePool pool;
    PN<BaseDictionary> dictionary = saveToDictionary();
    if (!hasRequiredKeys(dictionary.nonNull()))
        return nullptr;
    return dictionary;
}

bool BaseSerializableModuleAbstract::decodeFromDictionary(const PN<BaseDictionary>& dictionary) {
    BaseAutoreleasePool pool;
    return dictionary && hasRequiredKeys(dictionary.nonNull()) && loadFromDictionary(dictionary.nonNull());
}

NN<BaseStringArray> BaseSerializableModuleAbstract::requiredKeys() const {
    return makeObject<BaseStringArray>();
}

bool BaseSerializableModuleAbstract::hasRequiredKeys(const NN<BaseDictionary>& dictionary) const {
    for (const auto& key : BaseStringArray::items(requiredKeys()))
        if (!BaseDictionary::objectForKey(dictionary, key))
            return false;
    return true;
}

void BaseSerializableModuleAbstract::encodeArray(const PN<BaseArray>& array,
                                                 const NN<BaseDictionary>& dictionary, KeyRef key) {
    if (!array)
        return;
    const auto encoded = makeObject<BaseArray>();
    for (const auto& item : BaseArray::items(array)) {
        BaseAutoreleasePool pool;
        if (const auto* module = dynamic_cast<const BaseSerializableModuleAbstract*>(item.get()))
            encoded->addObject(module->encodeToDictionary());
        else
            DebugManager::log(LogLevel::Warning, "Some objects cannot be encoded %@", item);
    }
    dictionary->setObjectForKey(encoded, key);
}

NN<BaseArray> BaseSerializableModuleAbstract::decodeArray(const PN<BaseDictionary>& dictionary, KeyRef key,
                                                          const BaseSerializableModuleAbstract& prototype) {
    auto decoded = makeObject<BaseArray>();
    for (const auto& item : BaseArray::items(BaseDictionary::arrayForKey(dictionary, key))) {
        BaseAutoreleasePool pool;
        const Owned<BaseObject> copy = prototype.copy();
        // A class without a copy of its own gives none that could be filled.
        auto* module = dynamic_cast<BaseSerializableModuleAbstract*>(copy.get());
        if (module && module->decodeFromDictionary(asBaseDictionary(item)))
            decoded->addObject(copy);
    }
    return decoded;
}

void BaseSerializableModuleAbstract::decodeArrayInto(const NN<BaseArray>& target,
                                                     const PN<BaseDictionary>& dictionary, KeyRef key,
                                                     const BaseSerializableModuleAbstract& prototype) {
    target->setArray(decodeArray(dictionary, key, prototype));
}

void BaseSerializableModuleAbstract::encodeDouble(double value, const NN<BaseDictionary>& dictionary,
                                                  KeyRef key) {
    dictionary->setDoubleForKey(value, key);
}

double BaseSerializableModuleAbstract::decodeDouble(const PN<BaseDictionary>& dictionary, KeyRef key,
                                                    double defaultValue) {
    return BaseDictionary::doubleForKey(dictionary, key, defaultValue);
}
