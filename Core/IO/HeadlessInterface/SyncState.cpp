/*
 * Keeps the sync state as one JSON dictionary with a part for each kind of entry, and answers
 * questions that need several parts together. The parts are handed out as live dictionaries, so a
 * change to them reaches contents_ at once, but the file only with write. A missing time is NaN,
 * and the comparisons here rely on how NaN behaves.
 */
#include "Core/IO/HeadlessInterface/SyncState.h"

#include "Core/IO/BaseFile.h"
#include "Core/Utility/DebugManager.h"
#include "Core/Utility/JSONParser.h"
#include "Core/Utility/TextFormat.h"

#include <cmath>

namespace {
NN<BaseString> stateFile(const NN<BaseString>& directory) {
    return directory->stringByAppendingPathComponent("sync_state.json");
}
} // namespace

std::optional<SyncState> SyncState::read(const NN<BaseString>& directory, LiteralString records) {
    const NN<BaseString> path = stateFile(directory);
    const PN<BaseString> text = BaseFile::readStringAtPath(path);
    if (!text && !BaseFile::isMissingAtPath(path)) {
        DebugManager::log(LogLevel::Error, "Unable to read the %s' sync state %S", records, path);
        return std::nullopt;
    }
    const PN<BaseDictionary> stored = asBaseDictionary(JSONParser::parseString(text));
    return SyncState(directory, records,
                     stored ? stored.nonNull() : NN<BaseDictionary>(makeObject<BaseDictionary>()));
}

bool SyncState::write() const {
    const NN<BaseString> path = stateFile(directory_);
    BaseFile::createDirectoryAtPath(directory_, true);
    if (BaseFile::writeStringAtomically(path, BaseObject::toStringWithFormat(contents_, TextFormat::JSON)))
        return true;
    DebugManager::log(LogLevel::Error, "Unable to write the %s' sync state %S", records_, path);
    return false;
}

bool SyncState::isPushed(const NN<BaseString>& key, double modified) const {
    return BaseDictionary::doubleForKey(pushed(), key) == modified;
}

double SyncState::deletionTime(const NN<BaseString>& key) const {
    // fmax passes over a NaN: 120 and none gives 120, and it takes two missing times to give NaN.
    return std::fmax(BaseDictionary::doubleForKey(deleted(), key),
                     BaseDictionary::doubleForKey(deletedPushed(), key));
}

void SyncState::forgetDeletion(const NN<BaseString>& key) const {
    deleted()->removeObjectForKey(key);
    deletedPushed()->removeObjectForKey(key);
}

void SyncState::notePushedDeletion(const NN<BaseString>& key, double time) const {
    const double known = BaseDictionary::doubleForKey(deletedPushed(), key);
    pushed()->removeObjectForKey(key);
    // The negation also covers NaN, when no deletion is pending. One pending from 300 stays when
    // the store reports 200, and goes when it reports 300.
    if (!(BaseDictionary::doubleForKey(deleted(), key) > time))
        deleted()->removeObjectForKey(key);
    // A time of 0, from a deletion without a usable time, doesn't lower one that is known.
    deletedPushed()->setObjectForKey(std::fmax(time, known), key);
}

NN<BaseDictionary> SyncState::part(KeyRef key) const {
    if (PN<BaseDictionary> present = BaseDictionary::dictionaryForKey(contents_, key))
        return present.nonNull();
    auto created = makeObject<BaseDictionary>();
    // Put into contents_ before it is returned, or what the caller writes into it would be lost.
    // So even a mere look at a part can add an empty one.
    contents_->setObjectForKey(created, key);
    return created;
}
