#pragma once

#include "Core/Utility/BaseArray.h"
#include "Core/Utility/BaseAutoreleasePool.h"
#include "Core/Utility/BaseDictionary.h"

#include <algorithm>
#include <span>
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

// Both limits included; false for NaN.
constexpr bool isWithin(double value, double minimum, double maximum) {
    return value >= minimum && value <= maximum;
}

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
    uint32_t startDepth = 0; // of the value itself
};
void limitJsonSize(const PN<BaseObject>& value, std::string_view path, const JsonSizeLimits& limits,
                   const NN<BaseDictionary>& errors);

// A record's identifier is also the name of its folder.
bool isSafeRecordId(const PN<BaseString>& identifier);

// The checks of one dictionary of a record, by its keys.
class RecordCheck {
public:
    RecordCheck(const PN<BaseDictionary>& record, std::string path, const NN<BaseDictionary>& errors)
        : record_(record), path_(std::move(path)), errors_(errors) {}

    void range(KeyRef key, double minimum, double maximum) const {
        checkJsonNumberRange(record_, key, minimum, maximum, path_, errors_);
    }
    void depth(KeyRef key) const { range(key, -200, 400); } // m; also on land
    void angle(KeyRef key, double greatest = 360) const { range(key, -greatest, greatest); }
    void text(KeyRef key) const { checkJsonStringType(record_, key, path_, errors_); }
    void count(KeyRef key, uint32_t maximum) const {
        checkJsonArrayCount(record_, key, maximum, path_, errors_);
    }
    void strings(KeyRef key, uint32_t maximum) const {
        checkJsonStringArray(record_, key, maximum, path_, errors_);
    }
    // A text must be one of the names; other values pass.
    void name(KeyRef key, std::span<const std::string_view> names) const {
        const PN<BaseString> value = string(key);
        if (value && std::ranges::find(names, value->text()) == names.end())
            add(key, RecordError::unknown);
    }
    RecordCheck child(KeyRef key) const {
        return RecordCheck(BaseDictionary::dictionaryForKey(record_, key), joinKeyPath(path_, key), errors_);
    }
    // Runs the check for each dictionary in a list until it answers false, and answers false then.
    template <class Check>
    bool forEach(KeyRef key, Check check) const {
        const std::string list = joinKeyPath(path_, key);
        size_t index = 0;
        for (const auto& item : BaseDictionary::dictionariesForKey(record_, key)) {
            const BaseAutoreleasePool pool;
            if (!check(RecordCheck(item, indexKeyPath(list, index++), errors_)))
                return false;
        }
        return true;
    }

    // What has been found about the key itself, not about what lies below it.
    bool hasError(KeyRef key) const {
        return static_cast<bool>(
            BaseDictionary::objectForKey(errors_, BaseString::stringWithText(joinKeyPath(path_, key))));
    }
    void add(KeyRef key, LiteralString error) const {
        addRecordError(errors_, joinKeyPath(path_, key), error);
    }
    void addAt(KeyRef key, size_t index, LiteralString error) const {
        addRecordError(errors_, indexKeyPath(joinKeyPath(path_, key), index), error);
    }
    bool has(KeyRef key) const { return static_cast<bool>(BaseDictionary::objectForKey(record_, key)); }
    PN<BaseNumber> number(KeyRef key) const {
        return asBaseNumber(BaseDictionary::objectForKey(record_, key));
    }
    PN<BaseString> string(KeyRef key) const {
        return asBaseString(BaseDictionary::objectForKey(record_, key));
    }
    const PN<BaseDictionary>& record() const { return record_; }
    const std::string& path() const { return path_; }

private:
    const PN<BaseDictionary> record_;
    const std::string path_;
    const NN<BaseDictionary>& errors_;
};
