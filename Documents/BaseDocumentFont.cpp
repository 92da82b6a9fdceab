/*
 * Reads a font from a layout dictionary, writes it back and copies it. Loading without a name
 * keeps the present one, whereas colour, size and alignment fall back to black, 12 and left.
 */
#include "Documents/BaseDocumentFont.h"

#include "Core/Utility/DebugManager.h"

bool BaseDocumentFont::loadFromDictionary(const NN<BaseDictionary>& dictionary) {
    if (const PN<BaseString> name = BaseDictionary::stringForKey(dictionary, "fontname")) {
        // An extension of three characters marks a file, whose font name has to be looked up;
        // "Helvetica-Bold" has none and is taken as it is.
        const bool isFile = name->pathExtension()->length() == 3; // "OpenSans-Bold.ttf"
        name_ = isFile ? resourceFontName(name.nonNull()) : name.nonNull();
    } else {
        DebugManager::log(LogLevel::Warning, "No font specified. Will default to %s", name_);
    }
    const PN<BaseColor> color =
        BaseColor::colorWithHexString(BaseDictionary::stringForKey(dictionary, "fill-color"));
    fillColor_ = color ? color.nonNull() : BaseColor::blackColor();
    size_ = static_cast<float>(BaseDictionary::doubleForKey(dictionary, "size", 12));
    alignment_ = valueNamed(BaseDictionary::stringForKey(dictionary, "alignment"), TextAlignment::left);
    return BaseDocumentItem::loadFromDictionary(dictionary);
}

NN<BaseDictionary> BaseDocumentFont::saveToDictionary() const {
    const NN<BaseDictionary> dictionary = BaseDocumentItem::saveToDictionary();
    // The name saved is the one found when loading, not the file name that the layout gave.
    dictionary->setObjectsForKeys({{"fontname", name_},
                                   {"fill-color", fillColor_->hexString()},
                                   {"size", static_cast<double>(size_)},
                                   {"alignment", nameOf(alignment_)}});
    return dictionary;
}

Owned<BaseObject> BaseDocumentFont::copy(CopyMode) const {
    // The copy is put together from the constructor and the setters, so a new field has to be
    // added here by hand. The mode makes no difference.
    auto font = makeObject<BaseDocumentFont>(name_, size_);
    font->setFillColor(fillColor_);
    font->setAlignment(alignment_);
    return font;
}
