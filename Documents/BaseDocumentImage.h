#pragma once

#include "Documents/BaseDocumentItem.h"
#include "Graphics/BaseImage.h"

// A picture in a document: a file, by its path or by a bare name that is looked for among the layout's
// resources, or an image in memory. Files are decoded only when their pixels are asked for.
class BaseDocumentImage final : public BaseDocumentItem {
public:
    void setPath(const NN<BaseString>& path); // one into the resources is kept as the bare name
    const PN<BaseString>& path() const { return path_; }
    PN<BaseString> resolvedPath() const; // null without a file
    // From a content value: an image, a path, or an image as a layout describes it. False when it gives no
    // source.
    bool setFromContent(const PN<BaseDictionary>& content, KeyRef key = "image");

    BaseImage::Size pixelSize(); // from the header of a file; empty when there is no readable picture
    PN<BaseImage> image() const; // what to paint

    // BaseDocumentItem
    NN<BaseString> typeName() const override { return "image"_S; }

    // BaseSerializableModuleAbstract; "url" is "file://" with a path, "data://" with the Base64 text of a PNG
    // or a JPEG file, or a path
    bool loadFromDictionary(const NN<BaseDictionary>& dictionary) override;
    NN<BaseDictionary> saveToDictionary() const override;

private:
    void setImage(const PN<BaseImage>& image);

    PN<BaseString> path_;
    Owned<BaseImage> image_;    // only without a path
    BaseImage::Size pixelSize_; // once it was asked for
};
