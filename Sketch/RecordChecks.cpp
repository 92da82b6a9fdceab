/*
 * Checks values of JSON records and enters what is wrong in a dictionary of errors, under the
 * dotted path of the value. The single checks look up one key, let an absent value pass and report
 * through addRecordError, which also limits the number of entries. SizeLimiter instead walks a
 * whole value depth first, building the path as it descends. Nothing is thrown or changed in the
 * record, so a caller learns the outcome from the errors or from a returned bool.
 */
#include "Sketch/RecordChecks.h"

#include "Core/IO/FileNames.h"
#include "Core/Utility/BaseAutoreleasePool.h"

#include <algorithm>

namespace {
constexpr uint32_t maximumErrors = 1000;

// "photos" and "3" give "photos.3"; under the empty path of the record itself the key stands
// alone, without a leading dot.
std::string joined(std::string_view path, std::string_view key) {
    return std::string(path) + (path.empty() ? "" : ".") + std::string(key);
}

// One path string serves the whole walk: visitUnder lengthens it before a value and cuts it back
// afterwards. Limits and errors are held by reference and must outlive the walk.
class SizeLimiter {
public:
    SizeLimiter(std::string_view path, const JsonSizeLimits& limits, const NN<BaseDictionary>& errors)
        : path_(path), limits_(limits), errors_(errors) {}

    // The depth is tested before anything else and ends the descent, which also bounds the
    // recursion. With a limit of 12, a value at depth 12 is still looked into, and one at 13 is
    // reported and left alone.
    void visit(const PN<BaseObject>& value, uint32_t depth) {
        if (depth > limits_.maxDepth)
            return addRecordError(errors_, path_, RecordError::tooMany);
        if (const PN<BaseString> text = asBaseString(value)) {
            if (text->text().size() > limits_.maxBytes)
                addRecordError(errors_, path_, RecordError::tooLong);
        } else if (const PN<BaseDictionary> dictionary = asBaseDictionary(value)) {
            visitEntries(dictionary, depth);
        } else {
            visitItems(asBaseArray(value), depth);
        }
    }

private:
    void visitEntries(const PN<BaseDictionary>& dictionary, uint32_t depth) {
        for (const auto& [key, value] : BaseDictionary::entries(dictionary)) {
            const PN<BaseString> name = asBaseString(key);
            // Skipped at every level, not just at the top of the record.
            if (!name || name->text() == "seabed")
                continue;
            // The error goes to the dictionary that holds the key, and the value under it isn't
            // visited. Several such keys in one dictionary therefore leave a single entry.
            if (name->text().size() > limits_.maxBytes) // paths would fill the memory
                addRecordError(errors_, path_, RecordError::tooLong);
            else
                visitUnder(name->text(), value, depth);
        }
    }

    void visitItems(const PN<BaseArray>& array, uint32_t depth) {
        size_t index = 0;
        for (const auto& item : BaseArray::items(array)) {
            const BaseAutoreleasePool pool;
            // Plain numbers and lists of nothing but numbers are passed over: [[1, 2], [3, 4]]
            // costs no visits below the outer list, while [1, "a"] is entered.
            if (asBaseString(item) || asBaseDictionary(item) || holdsMoreThanNumbers(asBaseArray(item)))
                visitUnder(std::to_string(index), item, depth);
            // Counts the items passed over as well, so that the path names the true position in
            // the list.
            ++index;
        }
    }

    static bool holdsMoreThanNumbers(const PN<BaseArray>& array) {
        for (const auto& item : BaseArray::items(array))
            if (!asBaseNumber(item))
                return true;
        return false;
    }

    // For "photos" and "3" the path grows to "photos.3" during the visit and returns to its 6
    // characters after it. Whatever runs in between must leave the path as it found it.
    void visitUnder(std::string_view key, const PN<BaseObject>& value, uint32_t depth) {
        const size_t length = path_.size();
        path_ += length > 0 ? "." : "";
        path_ += key;
        visit(value, depth + 1);
        path_.resize(length);
    }

    std::string path_; // of the value at hand
    const JsonSizeLimits& limits_;
    const NN<BaseDictionary>& errors_;
};
} // namespace

void addRecordError(const NN<BaseDictionary>& errors, std::string_view path, LiteralString error) {
    const NN<BaseString> key = BaseString::stringWithText(path);
    // At the limit a new path is dropped, but one already entered can still get a later error.
    if (BaseDictionary::count(errors) < maximumErrors || BaseDictionary::objectForKey(errors, key))
        errors->setObjectForKey(BaseString::stringWithLiteral(error), key);
}

// The key must hold a text: the cast doesn't check it.
std::string joinKeyPath(std::string_view path, KeyRef key) {
    return joined(path, static_cast<const BaseString*>(key.object())->text());
}

std::string indexKeyPath(std::string_view path, size_t index) {
    return joined(path, std::to_string(index));
}

// True also when the key is absent, so it doesn't promise that there is a dictionary to read.
// False comes together with an entry for the key.
bool checkJsonDictionaryType(const PN<BaseDictionary>& dictionary, KeyRef key, std::string_view path,
                             const NN<BaseDictionary>& errors) {
    const PN<BaseObject> value = BaseDictionary::objectForKey(dictionary, key);
    if (!value || asBaseDictionary(value))
        return true;
    addRecordError(errors, joinKeyPath(path, key), RecordError::wrongType);
    return false;
}

bool checkJsonStringType(const PN<BaseDictionary>& dictionary, KeyRef key, std::string_view path,
                         const NN<BaseDictionary>& errors) {
    const PN<BaseObject> value = BaseDictionary::objectForKey(dictionary, key);
    if (!value || asBaseString(value))
        return true;
    addRecordError(errors, joinKeyPath(path, key), RecordError::wrongType);
    return false;
}

// Enters one error at most: a value that isn't a list has no count to compare. A list of exactly
// maxCount items passes.
void checkJsonArrayCount(const PN<BaseDictionary>& dictionary, KeyRef key, uint32_t maxCount,
                         std::string_view path, const NN<BaseDictionary>& errors) {
    const PN<BaseObject> value = BaseDictionary::objectForKey(dictionary, key);
    if (!value)
        return;
    const PN<BaseArray> array = asBaseArray(value);
    if (!array)
        addRecordError(errors, joinKeyPath(path, key), RecordError::wrongType);
    else if (BaseArray::count(array) > maxCount)
        addRecordError(errors, joinKeyPath(path, key), RecordError::tooMany);
}

void checkJsonNumberRange(const PN<BaseDictionary>& dictionary, KeyRef key, double minimum, double maximum,
                          std::string_view path, const NN<BaseDictionary>& errors) {
    const PN<BaseObject> value = BaseDictionary::objectForKey(dictionary, key);
    if (!value)
        return;
    const PN<BaseNumber> number = asBaseNumber(value);
    if (!number)
        return addRecordError(errors, joinKeyPath(path, key), RecordError::wrongType);
    // NaN fails both comparisons in isWithin and so is reported as out of range.
    if (!isWithin(BaseObject::doubleValue(number), minimum, maximum))
        addRecordError(errors, joinKeyPath(path, key), RecordError::outOfRange);
}

void checkJsonStringArray(const PN<BaseDictionary>& dictionary, KeyRef key, uint32_t maxCount,
                          std::string_view path, const NN<BaseDictionary>& errors) {
    checkJsonArrayCount(dictionary, key, maxCount, path, errors);
    const PN<BaseArray> array = BaseDictionary::arrayForKey(dictionary, key);
    // The list as a whole has been reported by then. Going through its items could add an error
    // for each and use up the room for others.
    if (BaseArray::count(array) > maxCount)
        return;
    size_t index = 0;
    for (const auto& item : BaseArray::items(array)) {
        // Reported under the item's own path: the third item of "names" is "names.2".
        if (!asBaseString(item))
            addRecordError(errors, indexKeyPath(joinKeyPath(path, key), index), RecordError::wrongType);
        ++index;
    }
}

void limitJsonSize(const PN<BaseObject>& value, std::string_view path, const JsonSizeLimits& limits,
                   const NN<BaseDictionary>& errors) {
    // The depth counts on from startDepth, so a part of a record can be checked as deep as it lies
    // in the whole.
    SizeLimiter(path, limits, errors).visit(value, limits.startDepth);
}

// Unlike the checks above, this refuses an absent value. 64 bytes are still accepted, and the
// length is tested before the characters of the name.
bool isSafeRecordId(const PN<BaseString>& identifier) {
    constexpr size_t longest = 64;
    return identifier && identifier->text().size() <= longest && isSafeFileName(identifier->text());
}
