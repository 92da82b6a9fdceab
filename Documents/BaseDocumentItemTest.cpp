/*
 * Pins how the resource directory is found: a thread's own setting wins, and a thread without one
 * gets the newest that was set.
 */
#include "Documents/BaseDocumentItem.h"

#include "Core/IO/FileTest.h"

#include <thread>

class BaseDocumentItemTest : public FileTest {
protected:
    // The setting outlives a test, so it is emptied here lest the next one look in this test's
    // folder.
    ~BaseDocumentItemTest() override { BaseDocumentItem::setResourceDirectory(BaseString::emptyString()); }
};

TEST_F(BaseDocumentItemTest, findsResourcesInTheFolderOfItsThread) {
    write("mine/logo.png", "");
    write("other/logo.png", "");
    const auto logo = [] {
        return std::string(TextView(BaseDocumentItem::resolveResourcePath("img/logo.png"_S)));
    };
    const auto onThread = [](auto work) {
        std::thread([&] {
            BaseAutoreleasePool pool;
            work();
        }).join();
    };
    BaseDocumentItem::setResourceDirectory(path("mine"));
    // The new thread has set nothing and starts with "mine"; its own change to "other" doesn't
    // reach the test's thread.
    onThread([&] {
        EXPECT_EQ(logo(), path("mine/logo.png")->text());
        BaseDocumentItem::setResourceDirectory(path("other"));
        EXPECT_EQ(logo(), path("other/logo.png")->text());
    });
    EXPECT_EQ(logo(), path("mine/logo.png")->text());
    onThread([&] { EXPECT_EQ(logo(), path("other/logo.png")->text()); }); // the newest

    EXPECT_EQ(BaseDocumentItem::resourceFontName("fonts/logo.png"_S)->text(), "logo.png");
    // No such file was written, so the name keeps its folder.
    EXPECT_EQ(BaseDocumentItem::resourceFontName("fonts/missing.ttf"_S)->text(), "fonts/missing.ttf");
    EXPECT_FALSE(BaseDocumentItem::resolveResourcePath(""_S));
    BaseDocumentItem::setResourceDirectory(BaseString::emptyString());
    EXPECT_FALSE(BaseDocumentItem::resolveResourcePath("logo.png"_S));
}
