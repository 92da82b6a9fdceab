#include "Core/Utility/SmartEnumBase.h"

#include "Core/Utility/BaseException.h"
#include "Core/Utility/LockedPointer.h"
#include "Core/Utility/SmartEnumValues.h"

#include <cassert>
#include <cstdlib>

namespace {
// From definition texts to their SmartEnumValues.
constinit LazyStaticPointer<BaseDictionary> parsedDefinitions([] { return makeObject<BaseDictionary>(); });

[[noreturn]] void throwUnknown(LiteralString definition, const ValueRef& value) {
    throw BaseException(BaseDictionary::dictionaryWithKeysAndValues(
        {{"error", "unknown value for enum"}, {"definition", definition.text()}, {"value", value}}));
}
} // namespace

NN<SmartEnumValues> SmartEnumBase::valuesForDefinition(LiteralString definition) {
    const NN<BaseString> text = BaseString::stringWithLiteral(definition);
    return uncheckedCast<SmartEnumValues>(
               parsedDefinitions.get()->objectForKeyOrInsert(
                   text, [&] { return PN<BaseObject>(makeObject<SmartEnumValues>(text->text())); }))
        .nonNull();
}

int64_t SmartEnumBase::convert(const PN<BaseString>& name) const {
    const PN<BaseNumber> value = findValueForName(name);
    if (!value)
        throwUnknown(definition_, name);
    return value->int64Value();
}

NN<BaseString> SmartEnumBase::convertToName(int64_t value, uint32_t aliasIndex) const {
    PN<BaseString> name = nameForValue(value, aliasIndex);
    if (!name)
        throwUnknown(definition_, value);
    return std::move(name).nonNull();
}

PN<BaseNumber> SmartEnumBase::findValueForName(const PN<BaseString>& name) const {
    return uncheckedCast<BaseNumber>(BaseDictionary::objectForKey(values()->names(), name));
}

int64_t SmartEnumBase::convertWithDefault(const PN<BaseString>& name, int64_t defaultValue) const {
    const PN<BaseNumber> value = findValueForName(name);
    return value ? value->int64Value() : defaultValue;
}

PN<BaseString> SmartEnumBase::nameForValue(int64_t value, uint32_t aliasIndex) const {
    const NN<BaseNumber> key = BaseNumber::numberWithValue(BaseNumber::valueWithInteger(value));
    const PN<BaseObject> name = BaseDictionary::objectForKey(values()->values(), key);
    const PN<BaseArray> aliases = asBaseArray(name);
    if (!aliases)
        return uncheckedCast<BaseString>(name);
    return BaseArray::stringAtIndex(aliases, std::min(aliasIndex, BaseArray::count(aliases) - 1));
}

PN<BaseString> SmartEnumBase::convertWithFallback(int64_t value, int64_t fallbackValue,
                                                  uint32_t aliasIndex) const {
    PN<BaseString> name = nameForValue(value, aliasIndex);
    return name ? name : nameForValue(fallbackValue, aliasIndex);
}

SmartEnumValues::SmartEnumValues(std::string_view definition) {
    const auto trimmed = [](std::string_view text) {
        const size_t begin = text.find_first_not_of(' ');
        return begin == text.npos ? std::string_view()
                                  : text.substr(begin, text.find_last_not_of(' ') + 1 - begin);
    };
    int32_t value = 0;
    for (size_t comma; (comma = definition.find(',')) != definition.npos;
         definition.remove_prefix(comma + 1)) {
        const std::string_view item = definition.substr(0, comma);
        const size_t equals = item.find('=');
        const std::string_view name = trimmed(item.substr(0, equals));
        if (name.empty()) // a comma too many before the storage type
            continue;
        if (equals != item.npos) // base 0 also reads 0x10 and 010; the number ends at the comma
            value = static_cast<int32_t>(std::strtol(item.data() + equals + 1, nullptr, 0));
        addItem(BaseNumber::numberWithValue(BaseNumber::valueWithInteger(value)),
                BaseString::stringWithText(name));
        ++value;
    }
}

void SmartEnumValues::addItem(const NN<BaseNumber>& value, const NN<BaseString>& name) {
    list_->addObject(value);
    list_->addObject(name);
    names_->setObjectForKey(value, name);
    const PN<BaseObject> present = BaseDictionary::objectForKey(values_, value);
    if (const PN<BaseArray> aliases = asBaseArray(present))
        aliases->addObject(name);
    else if (present)
        values_->setObjectForKey(BaseArray::arrayWithObjects({present, name}), value);
    else
        values_->setObjectForKey(name, value);
}
