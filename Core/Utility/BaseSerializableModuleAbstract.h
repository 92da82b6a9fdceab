#pragma once

#include "Core/Utility/BaseArray.h"
#include "Core/Utility/BaseDictionary.h"

// An object that is stored as a dictionary: model objects, settings, documents. It writes itself into a new
// dictionary and reads itself back from one. Reading never fails for what is missing, unless a class names
// required keys; each class has a default for every key.
class BaseSerializableModuleAbstract : public BaseKeyPathStorageObject {
public:
    // Null, or false, when a required key is missing.
    PN<BaseDictionary> encodeToDictionary() const;
    bool decodeFromDictionary(const PN<BaseDictionary>& dictionary);
    bool decodeFromFile(const NN<BaseString>& path);    // JSON
    bool writeToFile(const NN<BaseString>& path) const; // by atomic replacement
    // Equal for equal content, whatever the order of the keys.
    virtual PN<BaseString> encodedMD5() const;

    // For each class to write: its fields from a dictionary, and into a new one.
    virtual bool loadFromDictionary(const NN<BaseDictionary>& dictionary) = 0;
    virtual NN<BaseDictionary> saveToDictionary() const = 0;
    virtual NN<BaseStringArray> requiredKeys() const;
    virtual bool hasRequiredKeys(const NN<BaseDictionary>& dictionary) const;

    // Fields that hold such objects. An element that is none is left out with a warning, one that does not
    // load silently.
    static void encodeArray(const PN<BaseArray>& array, const NN<BaseDictionary>& dictionary, KeyRef key);
    // Adds to `target`, emptied first, a copy of the prototype for each element that loads.
    static void decodeArrayInto(const NN<BaseArray>& target, const PN<BaseDictionary>& dictionary, KeyRef key,
                                const BaseSerializableModuleAbstract& prototype);
    static NN<BaseArray> decodeArray(const PN<BaseDictionary>& dictionary, KeyRef key,
                                     const BaseSerializableModuleAbstract& prototype);

    // Fields that are plain numbers. NaN leaves the key out.
    static void encodeDouble(double value, const NN<BaseDictionary>& dictionary, KeyRef key);
    static double decodeDouble(const PN<BaseDictionary>& dictionary, KeyRef key, double defaultValue);
};
