#pragma once

#include "Core/Utility/BaseDictionary.h"
#include "Core/Utility/JSONParser.h"
#include "Core/Utility/TextFormat.h"

// Objects from JSON and back, in one word each, for the tests of every folder.

// The object's JSON as records are stored: compact, its keys sorted. A null object gives "null".
inline std::string json(const PN<BaseObject>& object, uint16_t formatCode = TextFormat::storedJSON) {
    return std::string(BaseObject::toStringWithFormat(object, formatCode)->text());
}

// Any value; null when the text is none.
inline PN<BaseObject> parsedValue(std::string_view json) {
    return JSONParser::parseString(BaseString::stringWithText(json));
}

// The dictionary that the text is. A test with another text fails with an UnexpectedNullException.
inline NN<BaseDictionary> parsed(std::string_view json) {
    return asBaseDictionary(parsedValue(json)).nonNull();
}
