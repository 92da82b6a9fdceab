/*
 * Checks that equal components share one object, also while several threads make and drop it, and
 * that texts, packed integers and bytes come out as expected. The difference between rounding and
 * cutting shows at a component of 0.5.
 */
#include "Core/Utility/BaseColor.h"

#include "Core/Utility/BaseString.h"
#include "Core/Utility/TextFormat.h"

#include <gtest/gtest.h>

#include <thread>

TEST(BaseColor, isOneObjectWhileItLives) {
    BaseAutoreleasePool pool;
    // Held through the test, since the shared identity lasts only as long as the object.
    const NN<BaseColor> orange = BaseColor::orangeColor();
    EXPECT_EQ(BaseColor::colorWithRGBA(1, 0.5F, 0, 1).get(), orange.get());
    const NN<BaseColor> negativeZero = BaseColor::colorWithRGBA(1, 0.5F, -0.0F, 1);
    EXPECT_NE(negativeZero.get(), orange.get());
    EXPECT_FALSE(negativeZero->isEqual(*orange));
    EXPECT_NE(negativeZero->hash(), orange->hash());
}

TEST(BaseColor, isNeverHandedOutWhileItDies) {
    // Counts two failures: a second request that gives another object while the first is held, and
    // a colour with a wrong component.
    std::atomic<int> strangers{0};
    std::vector<std::jthread> threads;
    for (int thread = 0; thread < 4; ++thread)
        threads.emplace_back([&] {
            for (int i = 0; i < 3000; ++i) {
                // A pool for each pass lets the colour die at its end, so that one thread's
                // request can meet another's destructor.
                BaseAutoreleasePool pool;
                const NN<BaseColor> color = BaseColor::colorWithRGBA(0.25F, 0, 0, 1);
                strangers += BaseColor::colorWithRGBA(0.25F, 0, 0, 1).get() != color.get();
                strangers += color->red() != 0.25F;
            }
        });
    // Destroying a jthread joins it, so the count is final when it is read.
    threads.clear();
    EXPECT_EQ(strangers, 0);
}

TEST(BaseColor, hasTexts) {
    BaseAutoreleasePool pool;
    const std::pair<NN<BaseColor>, const char*> texts[] = {
        {BaseColor::orangeColor(), "#ff8000"},
        {BaseColor::colorWithRGBA(1, 0.5F, 0, 0.5F), "#ff800080"},
        {BaseColor::colorWithRGBA255(18, 52, 86, 0), "#12345600"},
        {BaseColor::dimmedColor(), "#00ff00"},
    };
    // Each text is written, parsed and written again, so "#12345600" also shows that an alpha of 0
    // is kept.
    for (const auto& [color, text] : texts) {
        EXPECT_EQ(color->hexString()->text(), text);
        EXPECT_EQ(BaseColor::colorWithHexString(BaseString::stringWithBytes(text))->hexString()->text(),
                  text);
    }
    EXPECT_EQ(BaseObject::toStringWithFormat(texts[0].first, TextFormat::JSON)->text(), "\"#ff8000\"");

    const NN<BaseColor> parsed = BaseColor::colorWithHexString("#ff800080"_S).nonNull();
    EXPECT_EQ(parsed->green(), 128 / 255.F);
    EXPECT_EQ(parsed->alpha(), 128 / 255.F);
    // With 8 or 10 characters the digits after the sixth are ignored. In the last text the pairs
    // "f-", "gg" and "1x" are read as 15, 0 and 1.
    const std::pair<const char*, const char*> lenient[] = {
        {"#ff80004", "#ff8000"}, {"#ff800080f", "#ff8000"}, {"#f-gg1x", "#0f0001"}};
    for (const auto& [text, color] : lenient)
        EXPECT_EQ(BaseColor::colorWithHexString(BaseString::stringWithBytes(text))->hexString()->text(),
                  color)
            << text;
    // Refused for a missing '#', for being too short, or, at the full 7 characters, for the wrong
    // first one.
    for (const char* other : {"ff8000", "#ff80", "", "xff8000"})
        EXPECT_FALSE(BaseColor::colorWithHexString(BaseString::stringWithBytes(other))) << other;
    EXPECT_FALSE(BaseColor::colorWithHexString(nullptr));
}

TEST(BaseColor, packs) {
    BaseAutoreleasePool pool;
    const NN<BaseColor> red = BaseColor::redColor(), translucent = BaseColor::colorWithRGBA(1, 1, 1, 0.5F);
    EXPECT_EQ(red->packedTRGB(), 0x00FF0000U);
    EXPECT_EQ(red->packedRGBA(), 0xFF0000FFU);
    // The transparency 1 - 0.5 is rounded up to 0x80, while the bytes below cut the same 127.5 to
    // 127.
    EXPECT_EQ(translucent->packedTRGB(), 0x80FFFFFFU);
    using Bytes = std::array<uint8_t, 4>;
    EXPECT_EQ(translucent->getRGBABytes(BaseColor::Premultiply::Yes), (Bytes{127, 127, 127, 127}));
    EXPECT_EQ(translucent->getRGBABytes(BaseColor::Premultiply::No), (Bytes{255, 255, 255, 127}));
}
