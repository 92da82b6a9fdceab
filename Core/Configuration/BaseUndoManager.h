#pragma once

#include "Core/Utility/BaseSerializableModuleAbstract.h"

// The base of documents: the digest by which a document knows that it changed.
class BaseUndoManager : public BaseSerializableModuleAbstract {
public:
    // Equal for equal content, whatever the order of keys.
    virtual NN<BaseString> digestOfObject(const PN<BaseObject>& object) const;

    // BaseObject
    LiteralString getClass() const override;
};
