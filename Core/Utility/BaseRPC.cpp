#include "Core/Utility/BaseRPC.h"

#include "Core/Utility/BaseArray.h"
#include "Core/Utility/JSONParser.h"

LiteralString BaseRPC::MethodEntry::getClass() const {
    return "BaseRPC::MethodEntry";
}

namespace {
// Counts the parameters of a list such as "BaseString* path, int flags=0" and reads their default values.
void readParameters(std::string_view list, BaseRPC::MethodEntry& entry) {
    const auto isLetter = [](char byte) { return (byte | 0x20) >= 'a' && (byte | 0x20) <= 'z'; };
    bool isInParameter = false;
    for (size_t i = 0; i < list.size(); ++i) {
        if (list[i] == '=') {
            JSONParser::Parser parser(list.substr(i + 1), JSONParser::lenient);
            Owned<BaseObject> value;
            parser.parseValue(value);
            entry.defaultValues->addObject(value);
            ++entry.parameterCount;
            isInParameter = false;
            i += parser.offset();
        } else if (list[i] == ',') {
            entry.parameterCount += isInParameter;
            entry.requiredParameterCount += isInParameter;
            isInParameter = false;
        } else if (isLetter(list[i])) {
            isInParameter = true;
        }
    }
    entry.parameterCount += isInParameter;
    entry.requiredParameterCount += isInParameter;
}
} // namespace

void BaseRPC::addMethod(const NN<ClassInfoAbstract>& classInfo, const NN<BaseString>& signature,
                        Function function, uint16_t flags) {
    const PN<BaseStringArray> nameAndParameters =
        BaseString::matchRegexGroups(signature, "(\\w+)\\((.*)\\)"_S);
    if (!nameAndParameters)
        return;
    const bool isConstructor = signature->hasPrefix(BaseString::stringWithFormat("%S(", classInfo->name()));

    Owned<MethodEntry> entry = makeObject<MethodEntry>();
    entry->signature = signature;
    entry->classInfo = classInfo;
    entry->defaultValues = makeObject<BaseArray>();
    entry->function = function;
    entry->flags = flags | 0x101;
    entry->isStatic = isConstructor || signature->hasPrefix("static ");
    readParameters(BaseStringArray::objectAtIndex(nameAndParameters, 2)->text(), *entry);

    const PN<BaseString> key = isConstructor ? BaseString::stringWithFormat("new %S", classInfo->name())
                                             : BaseStringArray::objectAtIndex(nameAndParameters, 1).nonNull();
    const PN<BaseObject> entries =
        methods_->objectForKeyOrInsert(key, [] { return PN<BaseObject>(makeObject<BaseArray>()); });
    uncheckedCast<BaseArray>(entries)->addObject(entry);
}
