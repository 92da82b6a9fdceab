#pragma once

#include "Core/Utility/BaseArray.h"
#include "Core/Utility/BaseDictionary.h"

// The parsed definition of one enumeration (SmartEnumBase.h). Never changes, so any thread may read it.
class SmartEnumValues final : public BaseObject {
public:
    explicit SmartEnumValues(std::string_view definition);

    // Every item in the order of the definition: its value, a BaseNumber, and then its name, a BaseString.
    const NN<BaseArray>& list() const { return list_; }
    // From names to values.
    const NN<BaseDictionary>& names() const { return names_; }
    // From values to names; to an array of names where several share a value.
    const NN<BaseDictionary>& values() const { return values_; }

private:
    void addItem(const NN<BaseNumber>& value, const NN<BaseString>& name);

    const Owned<BaseArray> list_ = makeObject<BaseArray>();
    const Owned<BaseDictionary> names_ = makeObject<BaseDictionary>();
    const Owned<BaseDictionary> values_ = makeObject<BaseDictionary>();
};
