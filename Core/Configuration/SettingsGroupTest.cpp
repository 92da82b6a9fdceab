/*
 * Saves settings to real files and reads them back with a new group, so that the expected values
 * come from the disk and not from memory. One test covers the kinds of values and how they change
 * on the way through JSON; the other damages the file, its backup or both and checks which version
 * is loaded. LogCapture shows whether a load complained.
 */
#include "Core/Configuration/SettingsGroup.h"

#include "Core/IO/FileTest.h"
#include "Core/Utility/BaseBuffer.h"
#include "Core/Utility/JSONTest.h"
#include "Core/Utility/TestSupport.h"

#include <gmock/gmock.h>

using testing::HasSubstr;

namespace {
class SettingsGroupTest : public FileTest {
protected:
    // There is no manager to report to, so changes reach the file only when a test calls save().
    Owned<SettingsGroup> group() const {
        return makeObject<SettingsGroup>(path("user/dive.json"), nullptr, "dive."_S);
    }
    static void set(SettingsGroup& group, const NN<BaseString>& key, const ValueRef& value) {
        group.setValue(PN<BaseObject>(value.get()), key, true);
    }
    // Compares JSON text, in which a missing setting and a null one both read "null".
    static std::string valueOf(const SettingsGroup& group, const NN<BaseString>& key) {
        return json(group.getValue(key));
    }
    const LogCapture log_;
};
} // namespace

// The checksum in the file must be that of what a reader sees.
TEST_F(SettingsGroupTest, readsBackEveryKindOfValue) {
    const auto nested = BaseDictionary::dictionaryWithKeysAndValues(
        {{"list", BaseArray::arrayWithObjects({1, 0.1, "text"})}, {"inner", makeObject<BaseDictionary>()}});
    // Where readBack is null the value itself isn't compared; such an entry must only let the
    // others be saved and loaded without a line in the log.
    const struct {
        const char* key;
        ValueRef value;
        const char* readBack;
    } cases[] = {
        {"whole", 2.0, "2"},
        {"tenth", 0.1, "0.1"},
        {"sum", 0.1 + 0.2, "0.3"},
        {"float", BaseNumber::valueWithFloat(16777216), "16777200"}, // written with six digits
        {"buffer", BaseBuffer::bufferWithBytes("\x00\x01\xFF\"", 4), nullptr},
        {"boolean", true, "true"},
        {"text", "\"Größe\" \n \\ \x1B", "\"\\\"Größe\\\" \\n \\\\ \\u001B\""},
        {"nested", nested, R"({"inner":{},"list":[1,0.1,"text"]})"},
        {"missing", nullptr, "null"},
        {"notANumber", NAN, nullptr},
        {"infinite", INFINITY, nullptr},
        {"", 1, "1"},
        {"hash", 1, "1"}, // which some documents use themselves
    };
    {
        const auto settings = group();
        for (const auto& [key, value, readBack] : cases)
            set(*settings, BaseString::stringWithBytes(key), value);
        EXPECT_TRUE(settings->save());
    }
    // A second group, made after the first is gone, has only the file to read from.
    const auto settings = group();
    for (const auto& [key, value, readBack] : cases)
        EXPECT_EQ(readBack ? valueOf(*settings, BaseString::stringWithBytes(key)) : "",
                  readBack ? readBack : "")
            << key;
    EXPECT_EQ(log_.text(), "");
}

TEST_F(SettingsGroupTest, thePreviousVersionReplacesADamagedFile) {
    {
        const auto settings = group();
        set(*settings, "depth"_S, 1);
        EXPECT_TRUE(settings->save());
        set(*settings, "depth"_S, 2);
        EXPECT_TRUE(settings->save());
        // The backup must still hold depth 1. Had this save moved the file again, depth 2 would be
        // in both places.
        EXPECT_TRUE(settings->save()); // nothing has changed: the previous version stays
    }
    const std::string newer = read("user/dive.json"), older = read("user/dive.json.bak");
    const struct {
        const char* damage;
        std::string file, backup;
        const char* depth;
        const char* warning;
    } cases[] = {
        {"none", newer, older, "2", ""},
        {"another value", std::string(newer).replace(newer.find("2"), 1, "3"), older, "1",
         "Checksum mismatch"},
        {"no checksum", R"({"depth": {"value": 3}})", older, "1", "Checksum mismatch"},
        {"half a file", newer.substr(0, newer.size() / 2), older, "1", ""},
        {"no dictionary", "[]", older, "1", ""},
        {"an empty file", "", older, "1", ""},
        {"both", "", "", "null", ""},
    };
    for (const auto& [damage, file, backup, depth, warning] : cases) {
        SCOPED_TRACE(damage);
        write("user/dive.json", file);
        write("user/dive.json.bak", backup);
        const LogCapture log;
        const auto settings = group();
        EXPECT_EQ(valueOf(*settings, "depth"_S), depth);
        // An empty warning is part of any text, so those rows check only the depth.
        EXPECT_THAT(log.text(), HasSubstr(warning));
        set(*settings, "time"_S, 5);
        EXPECT_TRUE(settings->save());
        // What was recovered must also survive the next save, together with the new setting.
        EXPECT_EQ(valueOf(*group(), "depth"_S), depth);
    }
    std::filesystem::remove(folder_ / "user/dive.json"); // as after a crash between two steps of saving
    // The last row left an empty file, which save() moved to the backup before writing the time.
    // With the newer file gone only that empty backup remains, so nothing can be read.
    EXPECT_EQ(valueOf(*group(), "time"_S), "null");
}
