/*
 * Brings pictures into the library's folders by decoding them and writing them anew. The contents
 * decide whether a file is taken, and the extension of the new name decides its format. addImage
 * does this in one go under a name that it makes up; IncomingPictures writes to a temporary folder
 * first, and moveInto copies from there once all writes have succeeded. Both go through
 * importedPicture, which checks the bytes, then the sides, and decodes after that.
 */
#include "Briefings/BriefingLibrary.h"
#include "Briefings/IncomingPictures.h"
#include "Core/Cryptography/BaseUUID.h"
#include "Core/IO/BaseFile.h"
#include "Core/Utility/DebugManager.h"
#include "Graphics/ImageOrientation.h"
#include "Sketch/RecordChecks.h"

#include <algorithm>

namespace {
constexpr int64_t maximumBytes = 15 << 20;
constexpr uint32_t maximumSide = 8192;

// By the contents, whatever the name says; null for another kind or size.
const char* kindOf(const PN<BaseBuffer>& data) {
    if (!data || data->length() < 8 || data->length() > maximumBytes)
        return nullptr;
    return data->hasPrefix("\x89PNG\r\n\x1a\n") ? "png" : data->hasPrefix("\xff\xd8\xff") ? "jpg" : nullptr;
}

PN<BaseBuffer> readPicture(const NN<BaseString>& path) {
    // The size is asked before reading, so that a huge file isn't loaded; kindOf then checks the
    // length of what was really read.
    const int64_t size = BaseFile::fileSizeAtPath(path);
    const PN<BaseBuffer> data =
        size >= 8 && size <= maximumBytes ? BaseFile::readContentsAtPath(path) : PN<BaseMutableBuffer>();
    return kindOf(data) ? data : nullptr;
}

PN<BaseBuffer> encode(const NN<BaseImage>& image, bool isPNG) {
    if (isPNG) {
        const PN<BaseBuffer> data = BaseImage::encodePNG(image);
        return data && data->length() <= maximumBytes ? data : nullptr;
    }
    // A JPEG has no transparency. Its quality falls from 90 to 10 in steps of 10 until the data
    // fits, nine attempts at most; a PNG has no such setting and is refused if it is too large.
    const PN<BaseImage> opaque = BaseImage::withoutAlpha(image, BaseColor::whiteColor());
    for (int quality = 90; quality > 0; quality -= 10) {
        const PN<BaseBuffer> data = BaseImage::encodeJPEG(opaque, quality);
        if (!data || data->length() <= maximumBytes)
            return data;
    }
    return nullptr;
}

// A name that addImage gives: such a file never changes.
bool isOwnName(std::string_view name) {
    // 36 characters, a dot and three letters make 40. A name that ends in ".jpeg" has 41 and
    // doesn't count.
    constexpr size_t identifierLength = 36;
    return name.size() == identifierLength + 4 && name[identifierLength] == '.' &&
           name.substr(0, identifierLength).find_first_not_of("0123456789abcdefABCDEF-") ==
               std::string_view::npos;
}

// The picture anew, upright and as its new name says: ".png", ".jpg" or ".jpeg". Null for what isn't a PNG or
// a JPEG, for more than 8192 pixels a side, and for what would be larger than 15 MiB.
PN<BaseBuffer> importedPicture(const NN<BaseString>& source, const NN<BaseString>& name) {
    const NN<BaseString> extension = name->pathExtension()->lowercaseString();
    const bool isPNG = extension->text() == "png";
    const PN<BaseBuffer> data = readPicture(source);
    if (!data || !(isPNG || extension->text() == "jpg" || extension->text() == "jpeg"))
        return nullptr;
    const BaseImage::Size size = BaseImage::probeSize(data);
    if (size.isEmpty() || size.width > maximumSide || size.height > maximumSide) {
        DebugManager::log(LogLevel::Warning, "The image %S is %ux%u pixels: not taken", source, size.width,
                          size.height);
        return nullptr;
    }
    // The orientation stands in the source's bytes, and the new file is encoded from the pixels,
    // so they have to be turned here.
    const PN<BaseImage> image = uprightImage(BaseImage::decodeFromBuffer(data), readJPEGOrientation(data));
    if (!image) {
        DebugManager::log(LogLevel::Warning, "The image %S cannot be decoded", source);
        return nullptr;
    }
    const PN<BaseBuffer> encoded = encode(image.nonNull(), isPNG);
    if (!encoded)
        DebugManager::log(LogLevel::Error, "Unable to write the image %S", name);
    return encoded;
}

bool writePicture(const PN<BaseBuffer>& picture, const NN<BaseString>& destination) {
    if (BaseFile::createDirectoryAtPath(destination->stringByDeletingLastPathComponent(), true) &&
        BaseFile::writeBufferAtomically(destination, picture))
        return true;
    DebugManager::log(LogLevel::Error, "Unable to write the image %S", destination);
    return false;
}
} // namespace

// Pictures on their way

IncomingPictures::~IncomingPictures() {
    // The pictures go with this object, so moveInto has to run while it lives.
    BaseFile::deleteFile(folder_, BaseFile::DeleteContents | BaseFile::MissingIsDeleted);
}

// True if the folder has the picture already or it now waits for moveInto. A refused picture
// leaves the others usable, but a failed write makes isComplete_ false for good, and moveInto then
// copies nothing.
bool IncomingPictures::add(const NN<BaseString>& name, const NN<BaseString>& source,
                           const NN<BaseString>& folder, uint64_t* pixelsLeft) {
    const BaseImage::Size size = BriefingLibrary::imageSize(source);
    if (size.isEmpty())
        return false;
    // Equal sides are enough for such a name. Under a name like "p.png" another picture of the
    // same size may have come, so that one is decoded again.
    if (isOwnName(name->text()) &&
        BriefingLibrary::imageSize(folder->stringByAppendingPathComponent(name)) == size)
        return true;
    // The sides are not limited yet: 70000 by 70000 would be 4,900,000,000 pixels, more than 32
    // bits hold.
    const uint64_t pixels = uint64_t{size.width} * size.height;
    if (pixelsLeft && pixels > *pixelsLeft)
        return false;
    const PN<BaseBuffer> picture = importedPicture(source, name);
    if (!picture)
        return false;
    if (!folder_)
        folder_ = BaseFile::createPrivateTemporaryFolder();
    isComplete_ =
        isComplete_ && folder_ && writePicture(picture, folder_->stringByAppendingPathComponent(name));
    if (!isComplete_)
        return false;
    if (pixelsLeft)
        *pixelsLeft -= pixels;
    names_.push_back(name);
    return true;
}

// If nothing was added, all_of is true without touching folder_, which may be null then. The first
// copy that fails ends the loop, and those made before it stay.
bool IncomingPictures::moveInto(const NN<BaseString>& folder) {
    return isComplete_ && std::ranges::all_of(names_, [&](const Owned<BaseString>& name) {
               const PN<BaseFile> file =
                   BaseFile::openAtPath(folder_->stringByAppendingPathComponent(name), BaseFile::OpenRead);
               return file && file->copyToPath(folder->stringByAppendingPathComponent(name));
           });
}

// The library's folders

PN<BaseString> BriefingLibrary::imagesDirectoryOf(const RecordKey& key) const {
    const NN<BaseString> path = imagesPathOf(key);
    return BaseFile::createDirectoryAtPath(path, true) ? PN<BaseString>(path) : nullptr;
}

// The id becomes part of a path, so it is checked before a folder is created; "../x" gives null.
PN<BaseString> BriefingLibrary::siteImagesDirectory(const PN<BaseString>& id) const {
    return isSafeRecordId(id) ? imagesDirectoryOf({BriefingRecordKind::Site, id.nonNull()}) : nullptr;
}

PN<BaseString> BriefingLibrary::briefingImagesDirectory(const PN<BaseString>& id) const {
    return isSafeRecordId(id) ? imagesDirectoryOf({BriefingRecordKind::Briefing, id.nonNull()}) : nullptr;
}

PN<BaseString> BriefingLibrary::centreImagesDirectory() const {
    return imagesDirectoryOf({BriefingRecordKind::Centre, "centre"_S});
}

// The kind found here becomes the extension of the new name, and importedPicture chooses the
// format by that.
PN<BaseString> BriefingLibrary::addImage(const NN<BaseString>& folder, const NN<BaseString>& source) {
    const char* kind = kindOf(readPicture(source));
    if (!kind)
        return nullptr;
    const NN<BaseString> name = BaseString::stringWithFormat("%S.%s", BaseUUID::create(), kind);
    const PN<BaseBuffer> picture = importedPicture(source, name);
    return picture && writePicture(picture, folder->stringByAppendingPathComponent(name))
               ? PN<BaseString>(name)
               : nullptr;
}

BaseImage::Size BriefingLibrary::imageSize(const NN<BaseString>& path) {
    return BaseImage::probeSize(readPicture(path));
}
