/*
 * Keeps the sync state as one JSON dictionary and decides which strings may serve as names of plan
 * files. A caller reads the state, edits the dictionaries that its parts return, and calls write,
 * without which the edits are lost. Names are treated in two ways: an identifier with a forbidden
 * character is rejected, a display name is altered until it fits.
 */
#include "Planning/PlansSyncState.h"

#include "Core/IO/BaseFile.h"
#include "Core/Utility/DebugManager.h"
#include "Core/Utility/JSONParser.h"
#include "Core/Utility/TextFormat.h"

#include <algorithm>

// Recursive, so that a method that holds it can call another that locks it too. One mutex serves
// all directories.
std::recursive_mutex PlansSyncState::mutex;

namespace {
NN<BaseString> stateFile(const NN<BaseString>& directory) {
    return directory->stringByAppendingPathComponent("sync_state.json");
}

bool isForbiddenInFileNames(char character) {
    return std::string_view("/\\:*?\"<>|").find(character) != std::string_view::npos;
}
bool isControlCharacter(char character) {
    // Where char is signed, the bytes of UTF-8 from 0x80 on are negative and would pass for
    // control characters without the cast.
    return static_cast<unsigned char>(character) < 0x20 || character == 0x7F;
}
} // namespace

std::optional<PlansSyncState> PlansSyncState::read(const NN<BaseString>& directory) {
    const NN<BaseString> path = stateFile(directory);
    const PN<BaseString> text = BaseFile::readStringAtPath(path);
    // A missing file goes on with null text and ends as an empty dictionary.
    if (!text && BaseFile::existsAtPath(path)) {
        DebugManager::log(LogLevel::Error, "Unable to read the plans' sync state %S", path);
        return std::nullopt;
    }
    const PN<BaseDictionary> stored = asBaseDictionary(JSONParser::parseString(text));
    return PlansSyncState(directory,
                          stored ? stored.nonNull() : NN<BaseDictionary>(makeObject<BaseDictionary>()));
}

bool PlansSyncState::write() const {
    const NN<BaseString> path = stateFile(directory_);
    BaseFile::createDirectoryAtPath(directory_, true);
    if (BaseFile::writeStringAtomically(path, BaseObject::toStringWithFormat(contents_, TextFormat::JSON)))
        return true;
    DebugManager::log(LogLevel::Error, "Unable to write the plans' sync state %S", path);
    return false;
}

NN<BaseDictionary> PlansSyncState::part(KeyRef key) const {
    if (PN<BaseDictionary> present = BaseDictionary::dictionaryForKey(contents_, key))
        return present.nonNull();
    // Stored in the contents before it is returned, so that what callers add to it gets written.
    auto created = makeObject<BaseDictionary>();
    contents_->setObjectForKey(created, key);
    return created;
}

bool isUsablePlanIdentifier(const PN<BaseString>& identifier) {
    if (!identifier || identifier->length() == 0 || identifier->hasPrefix("."))
        return false;
    return std::ranges::none_of(identifier->text(), [](char character) {
        return isForbiddenInFileNames(character) || isControlCharacter(character);
    });
}

NN<BaseString> safePlanFileName(const NN<BaseString>& name) {
    std::string safe(name->text());
    std::ranges::replace_if(
        safe,
        [](char character) { return isForbiddenInFileNames(character) || isControlCharacter(character); },
        '-');
    constexpr size_t longest = 240; // bytes; file systems take 255, and ".diveplan" follows
    if (safe.size() > longest) {
        size_t end = longest;
        // With one "a" before characters of three bytes, byte 240 is the last of the character
        // that begins at 238, so the name is cut to 238 bytes.
        while (end > 0 && (safe[end] & 0xC0) == 0x80) // within a character
            --end;
        safe.resize(end);
    }
    return BaseString::stringWithText(safe);
}
