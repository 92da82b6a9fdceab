/*
 * Gives the class its name and digests an object as the MD5 of its JSON in stored form.
 */
#include "Core/Configuration/BaseUndoManager.h"

#include "Core/Cryptography/BaseMD5.h"
#include "Core/Utility/TextFormat.h"

LiteralString BaseUndoManager::getClass() const {
    return "BaseUndoManager";
}

NN<BaseString> BaseUndoManager::digestOfObject(const PN<BaseObject>& object) const {
    return BaseMD5::hexDigestOfObject(object, TextFormat::storedJSON);
}
