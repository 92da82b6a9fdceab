#pragma once

#include "Core/Utility/BaseArray.h"
#include "Core/Utility/BaseDictionary.h"

#include <string>

// What the checks of sketches, sites and briefings share. A check goes through the whole record and collects
// what it finds in a dictionary of errors, by the path of the value: {"photos.3.file": "not_a_file_name"}. An
// empty dictionary means that the record is valid. Paths are those of the record; "" is the record itself.
//
// Each check passes an absent value.

namespace RecordError {
constexpr LiteralString missing = "missing";
constexpr LiteralString wrongType = "wrong_type";
constexpr LiteralString tooMany = "too_many"; // or nested too deeply
constexpr LiteralString tooLong = "too_long";
constexpr LiteralString outOfRange = "out_of_range";
constexpr LiteralString unknown = "unknown"; // none of the accepted names
constexpr LiteralString notAFileName = "not_a_file_name";
} // namespace RecordError

// Replaces what was found under the path. Beyond 1000 errors nothing more is entered: a small file can hold a
// million.
void addRecordError(const NN<BaseDictionary>& errors, std::string_view path, LiteralString error);

std::string joinKeyPath(std::string_view path, KeyRef key);
std::string indexKeyPath(std::string_view path, size_t index);

// These two answer false for a value of another type.
bool checkJsonDictionaryType(const PN<BaseDictionary>& dictionary, KeyRef key, std::string_view path,
                             const NN<BaseDictionary>& errors);
bool checkJsonStringType(const PN<BaseDictionary>& dictionary, KeyRef key, std::string_view path,
                         const NN<BaseDictionary>& errors);
void checkJsonArrayCount(const PN<BaseDictionary>& dictionary, KeyRef key, uint32_t maxCount,
                         std::string_view path, const NN<BaseDictionary>& errors);
void checkJsonNumberRange(const PN<BaseDictionary>& dictionary, KeyRef key, double minimum, double maximum,
                          std::string_view path, const NN<BaseDictionary>& errors);
void checkJsonStringArray(const PN<BaseDictionary>& dictionary, KeyRef key, uint32_t maxCount,
                          std::string_view path, const NN<BaseDictionary>& errors);

// How large the texts of a record may be, and how deeply its values may be nested. Lists of numbers and the
// reliefs under "seabed" don't count.
struct JsonSizeLimits {
    size_t maxBytes = 20000; // of a text or a key
    uint32_t maxDepth = 12;
};
void limitJsonSize(const PN<BaseObject>& value, std::string_view path, const JsonSizeLimits& limits,
                   const NN<BaseDictionary>& errors);

// A record's identifier is also the name of its folder.
bool isSafeRecordId(const PN<BaseString>& identifier);
