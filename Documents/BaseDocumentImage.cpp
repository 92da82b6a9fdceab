/*
 * Keeps the source of a picture either as a path or as an image in memory, and turns it into a
 * size or into pixels on request. Setting one source clears the other and the remembered size.
 * Paths are resolved at the time of use, so a bare name follows the current resource directory.
 * Loading picks the source by the prefix of the URL, and saving writes a URL that loading
 * understands.
 */
#include "Documents/BaseDocumentImage.h"

#include "Core/IO/BaseFile.h"
#include "Core/Utility/DebugManager.h"

// Sources

void BaseDocumentImage::setPath(const NN<BaseString>& path) {
    const NN<BaseString> name = path->lastPathComponent();
    const PN<BaseString> resource = name->pathExtension()->length() > 0 ? resolveResourcePath(name) : nullptr;
    // The bare name is kept only if looking it up leads back to this same path. A file of the same
    // name in another folder keeps its full path.
    path_ = resource && resource->text() == path->text() ? name : path;
    image_ = nullptr;
    pixelSize_ = {};
}

void BaseDocumentImage::setImage(const PN<BaseImage>& image) {
    path_ = nullptr;
    image_ = image;
    pixelSize_ = {};
}

PN<BaseString> BaseDocumentImage::resolvedPath() const {
    if (!path_ || path_->text() != path_->lastPathComponent()->text())
        return path_;
    // A name that leads to no file is returned as it is, so the caller still has a path to try.
    const PN<BaseString> resource = resolveResourcePath(path_);
    return BaseFile::isFileAtPath(resource) ? resource : path_;
}

bool BaseDocumentImage::setFromContent(const PN<BaseDictionary>& content, KeyRef key) {
    const PN<BaseObject> value = BaseDictionary::objectForKey(content, key);
    if (const PN<BaseImage> image = asClass<BaseImage>(value)) {
        setImage(image);
        return true;
    }
    // A plain string is treated like a description that has only a "url".
    PN<BaseDictionary> description = asBaseDictionary(value);
    if (const PN<BaseString> url = asBaseString(value))
        description = BaseDictionary::dictionaryWithKeysAndValues({{"url", url}});
    // Loading also succeeds for a URL that it ignores, so the source itself has to be checked.
    return description && loadFromDictionary(description.nonNull()) && (path_ || image_);
}

// Pictures

BaseImage::Size BaseDocumentImage::pixelSize() {
    if (image_)
        return image_->size();
    // An empty size is not taken as final: a file that could not be read is probed again at the
    // next call.
    if (path_ && pixelSize_.isEmpty())
        pixelSize_ = BaseImage::probeSize(BaseFile::readContentsAtPath(resolvedPath()));
    return pixelSize_;
}

PN<BaseImage> BaseDocumentImage::image() const {
    // A file is decoded anew at each call, as the result is not stored.
    return path_ ? BaseImage::decodeFromFile(resolvedPath()) : PN<BaseImage>(image_);
}

// BaseSerializableModuleAbstract

bool BaseDocumentImage::loadFromDictionary(const NN<BaseDictionary>& dictionary) {
    if (const PN<BaseString> url = BaseDictionary::stringForKey(dictionary, "url")) {
        const NN<BaseString> path = url->stringByRemovingPrefix("file://");
        const NN<BaseString> data = url->stringByRemovingPrefix("data://");
        // A prefix was present if removing it made the text shorter.
        if (path->length() < url->length())
            setPath(path);
        else if (data->length() == 0)
            pixelSize_ = {};
        else if (data->length() < url->length())
            setImage(BaseImage::decodeFromBuffer(base64Decode(data)));
        else if (url->indexOfString("://") >= 0)
            DebugManager::log(LogLevel::Warning, "Ignoring image %S: unsupported scheme", url);
        else
            setPath(url.nonNull());
    }
    return BaseDocumentItem::loadFromDictionary(dictionary);
}

NN<BaseDictionary> BaseDocumentImage::saveToDictionary() const {
    const NN<BaseDictionary> dictionary = BaseDocumentItem::saveToDictionary();
    // An image in memory is written as PNG, even if it was loaded from JPEG data.
    if (path_)
        dictionary->setObjectForKey(BaseString::stringWithFormat("file://%S", path_), "url");
    else if (const PN<BaseBuffer> png = BaseImage::encodePNG(image_))
        dictionary->setObjectForKey(BaseString::stringWithFormat("data://%S", base64EncodeBuffer(png)),
                                    "url");
    return dictionary;
}
