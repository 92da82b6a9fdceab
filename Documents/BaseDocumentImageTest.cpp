/*
 * Checks which sources a document image accepts, what size it reports for them and which URL it
 * saves. The fixture puts a small picture into a layout folder and makes that folder the resource
 * directory. The tests load images from URLs or content values, then compare the size and the
 * saved URL, which together show whether a source was taken and in what form it was kept.
 */
#include "Documents/BaseDocumentImage.h"

#include "Core/IO/FileTest.h"
#include "Core/Utility/TestSupport.h"
#include "Graphics/BaseImage.h"

namespace {
// With a picture of 3 by 2 pixels, "logo.png", in a layout's folder.
class BaseDocumentImageTest : public FileTest {
protected:
    // The picture has its initializer at the member, so it exists before this body encodes it.
    BaseDocumentImageTest() {
        write("layout/logo.png", std::string(BaseImage::encodePNG(picture_)->text()));
        BaseDocumentItem::setResourceDirectory(path("layout"));
    }
    // The directory outlives the fixture in static and thread-local state, so it has to be reset
    // here.
    ~BaseDocumentImageTest() override { BaseDocumentItem::setResourceDirectory(BaseString::emptyString()); }

    static NN<BaseDictionary> withURL(const NN<BaseString>& url) {
        return BaseDictionary::dictionaryWithKeysAndValues({{"url", url}});
    }
    static NN<BaseDocumentImage> imageAt(const NN<BaseString>& url) {
        NN<BaseDocumentImage> image = makeObject<BaseDocumentImage>();
        image->loadFromDictionary(withURL(url));
        return image;
    }
    // "width x height, saved URL"
    static std::string descriptionOf(BaseDocumentImage& image) {
        const BaseImage::Size size = image.pixelSize();
        return std::to_string(size.width) + " x " + std::to_string(size.height) + ", " +
               std::string(TextView(BaseDictionary::stringForKey(image.saveToDictionary(), "url")));
    }

    const NN<BaseImage> picture_ = BaseImage::createNN(3, 2, 4);
};
} // namespace

TEST_F(BaseDocumentImageTest, takesFilesAndData) {
    const NN<BaseString> png =
        BaseString::stringWithFormat("data://%S", base64EncodeBuffer(BaseImage::encodePNG(picture_)));
    const NN<BaseString> jpeg =
        BaseString::stringWithFormat("data://%S", base64EncodeBuffer(BaseImage::encodeJPEG(picture_, 90)));
    // This file shares its name with the one in the layout's folder but holds no picture. Its full
    // path must be kept, and its size must be empty rather than that of the resource.
    write("logo.png", "another one");
    const std::string elsewhere(path("logo.png")->text());
    const struct {
        NN<BaseString> url;
        std::string description;
    } rows[] = {
        {"logo.png"_S, "3 x 2, file://logo.png"},
        {"file://logo.png"_S, "3 x 2, file://logo.png"},
        {path("layout/logo.png"), "3 x 2, file://logo.png"}, // so that the layout can move
        {path("logo.png"), "0 x 0, file://" + elsewhere},
        {"missing.png"_S, "0 x 0, file://missing.png"},
        {png, "3 x 2, " + std::string(png->text())},
        {"data://AAAA"_S, "0 x 0, "},
        {"data://"_S, "0 x 0, "},
        {"https://example.org/logo.png"_S, "0 x 0, "},
    };
    for (const auto& [url, description] : rows)
        EXPECT_EQ(descriptionOf(*imageAt(url)), description) << url->text();
    // JPEG data is saved as PNG, so the URL differs from the one given. The 12 characters compared
    // are the size and "data:".
    EXPECT_EQ(descriptionOf(*imageAt(jpeg)).substr(0, 12), "3 x 2, data:");

    // The capture starts after the rows above, so their warnings are not part of the text
    // compared.
    const LogCapture log;
    imageAt("ftp://a"_S);
    EXPECT_EQ(log.text(), "Warning: Ignoring image ftp://a: unsupported scheme\n");
}

TEST_F(BaseDocumentImageTest, takesContentValues) {
    const struct {
        NN<BaseObject> value;
        bool isSource;
    } rows[] = {
        {"logo.png"_S, true},          {withURL("logo.png"_S), true},    {picture_, true},
        {withURL("ftp://a"_S), false}, {makeObject<BaseArray>(), false},
    };
    for (const auto& [value, isSource] : rows) {
        const NN<BaseDictionary> content = BaseDictionary::dictionaryWithKeysAndValues({{"image", value}});
        const auto image = makeObject<BaseDocumentImage>();
        EXPECT_EQ(image->setFromContent(content), isSource);
        EXPECT_EQ(image->pixelSize().width, isSource ? 3U : 0U);
        // A key that is absent gives false even though the image may still hold the source taken
        // just before.
        EXPECT_FALSE(image->setFromContent(content, "photo"));
    }
    EXPECT_FALSE(makeObject<BaseDocumentImage>()->setFromContent(nullptr));
}
