/*
 * Tests the library on real files, one temporary folder for each Device. Sites are made through
 * Device::save, and sync messages are written as JSON, in the form in which a host would deliver
 * them. The tests of faults repeat one operation and let it fail one step later each time, until a
 * run gets through without a failure. The last two tests look for lost edits: three simulated
 * devices exchange random changes through a common store, and four threads share one library.
 */
#include "Briefings/BriefingLibrary.h"

#include "Core/IO/BaseFile.h"
#include "Core/IO/BaseZip.h"
#include "Core/Utility/BaseDate.h"
#include "Core/Utility/JSONTest.h"
#include "Core/Utility/TestSupport.h"
#include "Platform/FailingFiles.h"
#include "Platform/UniqueIdentifier.h"

#include <gtest/gtest.h>

#include <map>
#include <random>
#include <thread>

namespace {
// A library in a folder of its own.
struct Device {
    // This just chooses a path. A test that puts a file of its own there creates the folder first.
    Device()
        : folder(
              BaseFile::temporaryDirectory()->stringByAppendingPathComponent(Platform::uniqueIdentifier())) {}
    ~Device() { BaseFile::deleteFile(folder, BaseFile::DeleteContents); }

    // Gives the id, or the errors as JSON, so that one comparison covers both outcomes. The extra
    // keys follow the name directly and therefore begin with a comma.
    std::string save(const std::string& id, const std::string& keys = "") const {
        const auto errors = makeObject<BaseDictionary>();
        const PN<BaseString> saved = library->saveSite(
            parsed(R"({"id": ")" + id + R"(", "name": "Site )" + id + "\"" + keys + "}"), errors);
        return saved ? std::string(saved->text()) : json(errors);
    }
    // NaN stands for a site that isn't there or can't be read. Comparisons with it are false, so
    // tests for a missing site use isnan.
    double modified(const std::string& id) const {
        const PN<SiteBriefing> site = library->readSite(BaseString::stringWithText(id));
        return site ? site->modified() : NAN;
    }
    // The site need not exist yet, since asking for its folder creates it. Tests add the picture
    // first, as the site's record has to mention the name that addImage returns.
    NN<BaseString> addPicture(const std::string& site, uint32_t size) const {
        const PN<BaseImage> image = BaseImage::create(size, size, 4);
        const NN<BaseString> path = folder->stringByAppendingPathComponent("picture.png");
        BaseFile::createDirectoryAtPath(folder, true);
        EXPECT_TRUE(BaseImage::writeToFile(image, path, BaseImage::Format::PNG));
        const PN<BaseString> images = library->siteImagesDirectory(BaseString::stringWithText(site));
        return BriefingLibrary::addImage(images.nonNull(), path).nonNull();
    }
    bool hasPicture(const std::string& site, const NN<BaseString>& name) const {
        return BaseFile::isFileAtPath(library->siteImagesDirectory(BaseString::stringWithText(site))
                                          ->stringByAppendingPathComponent(name));
    }

    // Has to stay before library, which is constructed from it.
    const NN<BaseString> folder;
    const Owned<BriefingLibrary> library = makeObject<BriefingLibrary>(folder);
};

class BriefingLibraryTest : public testing::Test {
protected:
    // Declared first and so released last, after the device and its library are gone.
    BaseAutoreleasePool pool;
    Device device;
    BriefingLibrary& library = *device.library;
};

// Joins the ids with a space after each, as in "a b ". The entries may be records with an id or
// plain strings, since reports and pending changes differ in this.
std::string idsIn(const PN<BaseDictionary>& answer, KeyRef key) {
    std::string ids;
    for (const auto& entry : BaseArray::items(BaseDictionary::arrayForKey(answer, key))) {
        const PN<BaseDictionary> record = asBaseDictionary(entry);
        ids += std::string(record ? BaseDictionary::stringForKey(record, "id")->text()
                                  : asBaseString(entry)->text()) +
               " ";
    }
    return ids;
}

NN<BaseStringArray> list(std::initializer_list<const char*> ids) {
    const auto result = makeObject<BaseStringArray>();
    for (const char* id : ids)
        result->addObject(BaseString::stringWithBytes(id));
    return result;
}
} // namespace

TEST_F(BriefingLibraryTest, keepsSitesByName) {
    EXPECT_EQ(device.save("b", R"(, "folder": "Malta")"), "b");
    // The given times are not kept: below, created is expected to lie beyond 1e9 and not to be 5.
    EXPECT_EQ(device.save("a", R"(, "created": 5, "modified": 7)"), "a");
    EXPECT_EQ(device.save("a/b"), R"({"id":"missing"})");
    EXPECT_EQ(device.save("c", R"(, "depth": {"min": -1})"), R"({"depth.min":"out_of_range"})");

    const double created = BaseDictionary::doubleForKey(library.readSite("a"_S)->record(), "created");
    // Saving twice within a second has to move the time by a whole one, say from 1000 to 1001.
    // Otherwise the sync would take the second save for the version it has already sent. The time
    // of creation stays.
    const double first = device.modified("a");
    EXPECT_GT(created, 1e9);
    device.save("a");
    EXPECT_GE(device.modified("a"), first + 1) << "a change within the second is one too";
    EXPECT_EQ(BaseDictionary::doubleForKey(library.readSite("a"_S)->record(), "created"), created);

    const NN<BaseArray> sites = library.listSites();
    // "b" was saved first, so this order comes from the names. Only "b" has a folder, and "a" adds
    // no empty entry to the list of folders.
    EXPECT_EQ(idsIn(BaseDictionary::dictionaryWithKeysAndValues({{"sites", sites}}), "sites"), "a b ");
    EXPECT_EQ(json(BriefingLibrary::listFolders(sites)), R"(["Malta"])");

    const PN<BaseString> copy = library.duplicateSite("a"_S, "Copy"_S);
    EXPECT_EQ(library.readSite(copy)->name()->text(), "Copy");
    EXPECT_TRUE(library.deleteSite(copy.nonNull()));
    // There is nothing left to delete, which counts as a failure. The two sites that remain also
    // show that the refused ids and values above left nothing behind.
    EXPECT_FALSE(library.deleteSite(copy.nonNull()));
    EXPECT_EQ(BaseArray::count(library.listSites()), 2u);
}

TEST_F(BriefingLibraryTest, leavesAloneWhatItCannotRead) {
    device.save("good");
    const NN<BaseString> sites = device.folder->stringByAppendingPathComponent("sites");
    // The age in seconds becomes the date of the file. Without a file just the folder is made, and
    // the age means nothing.
    const auto make = [&](const char* folder, const char* file, double age) {
        const NN<BaseString> path =
            sites->stringByAppendingPathComponent(BaseString::stringWithBytes(folder));
        BaseFile::createDirectoryAtPath(path, true);
        if (file)
            BaseFile::writeStringAtomically(
                path->stringByAppendingPathComponent(BaseString::stringWithBytes(file)), "x",
                makeObject<BaseDate>(BaseDate::getTimestamp() - age));
    };
    make("damaged", "site.json", 1e6);
    make("empty", nullptr, 0);
    make("new", "picture.png", 1000);
    make("old", "picture.png", 100'000);
    make(".gone.deleted", "site.json", 0);
    make(".hidden", "site.json", 1e6);
    // Has to exist before the sites are listed, or the warning would be missed.
    const LogCapture log;
    EXPECT_EQ(BaseArray::count(library.listSites()), 1u);
    EXPECT_NE(log.text().find("Ignoring the unreadable dive site"), std::string::npos);
    // Listing also tidies up. A folder with a site.json stays however old and damaged it is. One
    // that holds just a picture may belong to a site about to be saved, so it stays at 1000
    // seconds and goes at 100,000. An empty folder goes at once, and so does the rest of a
    // deletion, while an unknown hidden folder is left alone.
    for (const auto& [folder, isThere] : {std::pair("damaged", true),
                                          {"empty", false},
                                          {"new", true},
                                          {"old", false},
                                          {".gone.deleted", false},
                                          {".hidden", true}})
        EXPECT_EQ(BaseFile::existsAtPath(
                      sites->stringByAppendingPathComponent(BaseString::stringWithBytes(folder))),
                  isThere)
            << folder;
}

TEST_F(BriefingLibraryTest, makesBriefingsWithTheSitesPictures) {
    // The picture comes before the site, whose record mentions its name.
    const NN<BaseString> picture = device.addPicture("reef", 20);
    device.save("reef", R"(, "photos": [{"file": ")" + std::string(picture->text()) + R"("}])");
    EXPECT_TRUE(library.saveCentre(parsed(R"({"briefer": "Ada"})"), makeObject<BaseDictionary>()));
    // Neither of these two calls may leave a briefing behind; the count at the end of the test
    // would show it.
    EXPECT_FALSE(library.newBriefing("reef"_S, -5, 0, nullptr));
    EXPECT_FALSE(library.newBriefing("reef"_S, 1e9, 0, makeObject<BaseDictionary>()));
    const PN<DiveBriefing> briefing = library.newBriefing("reef"_S, 1e9, 3600, nullptr);
    ASSERT_TRUE(briefing);
    EXPECT_EQ(BaseDictionary::stringForKey(briefing->record(), "briefer")->text(), "Ada");

    // The site goes first, so the picture found below must be the briefing's own copy.
    library.deleteSite("reef"_S);
    const NN<BaseString> copy =
        library.briefingImagesDirectory(briefing->id())->stringByAppendingPathComponent(picture);
    EXPECT_EQ(BriefingLibrary::imageSize(copy).width, 20u);
    // Saved with a site that no longer shows the picture
    const NN<BaseDictionary> record = library.readBriefing(briefing->id())->record();
    BaseDictionary::dictionaryForKey(record, "site")->setObjectForKey(nullptr, "photos");
    // Saving removes the pictures that the record no longer mentions.
    EXPECT_TRUE(library.saveBriefing(record, makeObject<BaseDictionary>()));
    EXPECT_FALSE(BaseFile::existsAtPath(copy));
    // saveBriefing changes briefings that exist and doesn't create one for an unknown id.
    record->setObjectForKey("unknown"_S, "id");
    const auto errors = makeObject<BaseDictionary>();
    EXPECT_FALSE(library.saveBriefing(record, errors));
    EXPECT_EQ(json(errors), R"({"id":"missing"})");
    EXPECT_EQ(BaseArray::count(library.listBriefings()), 1u);
}

TEST_F(BriefingLibraryTest, takesPicturesByTheirContents) {
    const PN<BaseString> folder = library.siteImagesDirectory("reef"_S);
    // The name says GIF throughout, so the extensions expected below can come from the contents
    // alone.
    const NN<BaseString> source = device.folder->stringByAppendingPathComponent("source.gif");
    const PN<BaseImage> image = BaseImage::create(30, 20, 4);
    // The GIF has 12 bytes and so fails by its signature, not by its length. The last picture is a
    // proper PNG, but one pixel wider than the 8192 allowed.
    const std::pair<PN<BaseBuffer>, const char*> cases[] = {
        {BaseImage::encodePNG(image), ".png"},
        {BaseImage::encodeJPEG(BaseImage::withoutAlpha(image), 90), ".jpg"},
        {BaseBuffer::bufferWithBytes("GIF89a......", 12), ""},
        {BaseImage::encodePNG(BaseImage::create(8193, 1, 4)), ""},
    };
    for (const auto& [data, extension] : cases) {
        BaseFile::writeBufferAtomically(source, data);
        const PN<BaseString> name = BriefingLibrary::addImage(folder.nonNull(), source);
        // The identifier takes the first 36 characters of the name, and the rest is the extension
        // with its dot. A refused picture has no name and is compared as "".
        EXPECT_EQ(name ? name->text().substr(36) : "", extension);
    }
    EXPECT_FALSE(library.siteImagesDirectory("../x"_S));
}

TEST_F(BriefingLibraryTest, aCentreThatCannotBeReadIsNotEmpty) {
    // No file gives an empty dictionary, a damaged one gives null, so that a caller can tell a new
    // centre from one that was lost.
    EXPECT_EQ(json(library.readCentre()), "{}");
    BaseFile::createDirectoryAtPath(device.folder, true);
    BaseFile::writeStringAtomically(device.folder->stringByAppendingPathComponent("centre.json"), "{damaged");
    EXPECT_FALSE(library.readCentre());
    // Damaged contents don't prevent saving. A file that cannot be read at the moment does, as the
    // test of unreadable sites shows.
    EXPECT_TRUE(library.saveCentre(parsed(R"({"briefer": "Ada"})"), makeObject<BaseDictionary>()));
    EXPECT_EQ(BaseDictionary::stringForKey(library.readCentre(), "briefer")->text(), "Ada");
}

TEST_F(BriefingLibraryTest, sendsSitesInAFile) {
    const NN<BaseString> picture = device.addPicture("reef", 20);
    device.save("reef", R"(, "photos": [{"file": ")" + std::string(picture->text()) + R"("}])");
    device.save("wreck");
    // All or nothing: an empty list makes no file, and one missing site refuses the others too.
    EXPECT_FALSE(library.exportSites(list({}), nullptr));
    EXPECT_FALSE(library.exportSites(list({"reef", "missing"}), nullptr));
    // The title holds a colon and a slash, which can't simply be taken over into a file name.
    const PN<BaseString> file = library.exportSites(list({"reef", "wreck"}), "Sites: 1/2"_S);
    ASSERT_TRUE(file);
    EXPECT_TRUE(file->text().ends_with(".divesite"));

    Device other;
    EXPECT_EQ(idsIn(other.library->importSites(file.nonNull()), "added"), "reef wreck ");
    EXPECT_EQ(json(other.library->readSite("reef"_S)->record()), json(library.readSite("reef"_S)->record()));
    EXPECT_TRUE(other.hasPicture("reef", picture));
    // Importing the same file again changes nothing, and both sites are reported as skipped.
    EXPECT_EQ(idsIn(other.library->importSites(file.nonNull()), "skipped"), "reef wreck ");
    other.save("reef"); // newer than the file
    // The site here is newer than the one in the file. It stays as it is, and the file's version
    // comes in beside it under a new id with " (2)" after its name.
    const PN<BaseString> copied =
        BaseDictionary::stringsForKey(other.library->importSites(file.nonNull()), "copied").at(0);
    EXPECT_EQ(other.library->readSite(copied)->name()->text(), "Site reef (2)");

    // At the greatest length there is no room for " (2)", so the copy needs a shortened name to
    // remain valid. Here the name stands in the JSON twice, and the test reaches that length if
    // the later one counts.
    const std::string longName(SiteBriefing::longestName, 'x');
    device.save("reef", R"(, "name": ")" + longName + "\"");
    // Two saves, each at least a second after the version before, put this site after the one in
    // the file even when all of this takes less than a second.
    other.save("reef", R"(, "name": ")" + longName + "\"");
    other.save("reef", R"(, "name": ")" + longName + "\"");
    const PN<BaseString> longCopy =
        BaseDictionary::stringsForKey(
            other.library->importSites(library.exportSites(list({"reef"}), nullptr).nonNull()), "copied")
            .at(0);
    EXPECT_EQ(BaseDictionary::count(other.library->readSite(longCopy)->validate()), 0u);

    // A site that was deleted here comes back for the other devices, too.
    other.library->deleteSite("wreck"_S);
    // The deletion was noted, but the site's file exists again, so pendingChanges leaves the
    // deletion out.
    EXPECT_EQ(idsIn(other.library->importSites(file.nonNull()), "added"), "wreck ");
    EXPECT_EQ(idsIn(other.library->pendingChanges(100), "deleted"), "");

    // So does one whose deletion this device has yet to hear of, but not from a later deletion.
    Device fresh;
    // Setting the clock 1000 seconds ahead leaves room for deletions that lie after the last
    // change of the sites but before their import.
    const double now = std::floor(BaseDate::getTimestamp()) + 1000;
    BaseDate::setSimulatedTime(now);
    fresh.library->importSites(file.nonNull());
    // The times of import have to outlast this reset, or the deletions below would win.
    EXPECT_TRUE(fresh.library->resetSync());
    const auto deleteElsewhere = [&](double secondsAgo) {
        const std::string time = std::to_string(now - secondsAgo);
        return idsIn(fresh.library
                         ->applyRemoteChanges(parsed(
                             R"({"deleted": [{"kind": "site", "id": "wreck", "deleted": )" + time + "}]}"))
                         .answer,
                     "deleted");
    };
    // The import happened at now. The deletion at now - 500 is older than that and moves the site
    // to now - 499. The next one, at now - 400, is later than this but still before the import, so
    // it moves the site to now - 399.
    EXPECT_EQ(deleteElsewhere(500), "");
    EXPECT_EQ(deleteElsewhere(400), "");
    EXPECT_GT(fresh.modified("wreck"), now - 400) << "others know the deletion";
    EXPECT_EQ(idsIn(fresh.library->pendingChanges(100), "records"), "reef wreck ");
    // Ten seconds after the import the deletion is the later act, and the site goes.
    EXPECT_EQ(deleteElsewhere(-10), "site:wreck ");
    // The simulated time would otherwise remain for the tests that follow.
    BaseDate::resetSimulatedTime();
}

TEST_F(BriefingLibraryTest, refusesFilesFromStrangers) {
    constexpr char manifest[] = R"({"format": "divesite"})";
    // The time is too large for a double. The site is taken nevertheless, but its time must not
    // lie in the future.
    constexpr char site[] = R"({"format": "divesite", "id": "a", "name": "A", "modified": 1e999})";
    // One byte more than 1 MiB. Spaces after the manifest leave its JSON valid, so it is the size
    // that gets the file refused.
    const std::string large(1'048'577, ' ');
    // "none" means that the whole file was refused. Otherwise the rejected ids stand before the
    // bar and the added ones after it: "b |" is a rejected b and nothing added. Entries with a
    // path that isn't a site's appear on neither side.
    const struct {
        const char* name;
        std::vector<std::pair<const char*, std::string>> entries;
        const char* report; // of rejected and added sites
    } cases[] = {
        {"no manifest", {{"sites/a/site.json", site}}, "none"},
        {"another format", {{"manifest.json", R"({"format": "x"})"}}, "none"},
        {"a large manifest", {{"manifest.json", manifest + large}}, "none"},
        {"other entries",
         {{"manifest.json", manifest},
          {"sites/../site.json", site},
          {"sites/a/notes.txt", "x"},
          {"sites/a/site.json", site}},
         "|a "},
        {"another identifier", {{"manifest.json", manifest}, {"sites/b/site.json", site}}, "b |"},
        {"an invalid site",
         {{"manifest.json", manifest}, {"sites/a/site.json", R"({"format": "divesite", "id": "a"})"}},
         "a |"},
    };
    for (const auto& [name, entries, expected] : cases) {
        Device fresh;
        BaseFile::createDirectoryAtPath(fresh.folder, true);
        const NN<BaseString> path = fresh.folder->stringByAppendingPathComponent("x.divesite");
        const auto archive = makeObject<BaseZip>(path);
        for (const auto& [entry, contents] : entries)
            archive->addEntry(BaseString::stringWithBytes(entry), contents);
        archive->close();
        const PN<BaseDictionary> report = fresh.library->importSites(path);
        EXPECT_EQ(report ? idsIn(report, "rejected") + "|" + idsIn(report, "added") : "none", expected)
            << name;
        // The other files add no site "a", and its time would be NaN.
        if (std::string_view(expected) == "|a ") {
            EXPECT_LE(fresh.modified("a"), BaseDate::getTimestamp()) << "no edit would ever be newer";
        }
    }
    EXPECT_FALSE(library.importSites("/nothing"_S));
}

TEST_F(BriefingLibraryTest, judgesWhatOthersSend) {
    const auto apply = [&](const std::string& records, const std::string& deletions = "") {
        return library.applyRemoteChanges(
            parsed(R"({"records": [)" + records + R"(], "deleted": [)" + deletions + "]}"));
    };
    // The first id is that of the message, the second that of the record inside. The time is put
    // in as it stands, so a case can pass a string in quotes or append further keys after the
    // number.
    const auto record = [](const char* kind, const char* id, const char* ownId, const char* modified) {
        return std::string(R"({"kind": ")") + kind + R"(", "id": ")" + id +
               R"(", "record": {"format": "divesite", "name": "X", "id": ")" + ownId + R"(", "modified": )" +
               modified + "}}";
    };
    // The cases share one library. The second is later than the first and would win if the
    // record's id counted, so it has to fail because the two ids differ.
    const struct {
        std::string records;
        const char* changed;
    } cases[] = {
        {record("site", "a", "a", "1000"), "site:a "},
        {record("site", "b", "a", "2000"), ""}, // would replace another site
        {record("planet", "b", "b", "2000"), ""},
        {record("site", "b", "b", "1e999"), ""}, // would never lose again
        {record("site", "b", "b", "\"x\""), ""},
        {record("site", "../b", "../b", "2000"), ""},
        {record("site", "b", "b", R"(2000, "depth": {"min": -1})"), ""}, // can't be saved here either
    };
    for (const auto& [records, changed] : cases)
        EXPECT_EQ(idsIn(apply(records).answer, "changed"), changed) << records;

    // Deleted here, then sent again by a device that knows nothing of it
    EXPECT_TRUE(library.deleteSite("a"_S));
    // Confirms the deletion with its kind and id alone, and the time is found in the state.
    EXPECT_TRUE(library.didPush(parsed(R"({"deleted": [{"kind": "site", "id": "a"}]})")));
    EXPECT_EQ(idsIn(library.pendingChanges(9), "deleted"), "");
    // The record's time of 1000 lies long before the deletion. It is refused, and the deletion
    // becomes pending once more.
    EXPECT_EQ(idsIn(apply(record("site", "a", "a", "1000")).answer, "changed"), "");
    EXPECT_EQ(idsIn(library.pendingChanges(9), "deleted"), "a ") << "the store has the site again";
    // A deletion that came with a later version
    EXPECT_EQ(
        idsIn(apply(record("site", "c", "c", "500"), R"({"kind": "site", "id": "c", "deleted": 400})").answer,
              "deleted"),
        "");
    // The message brings the record of 500 first, and then the deletion of 400 is too old to
    // remove it.
    EXPECT_EQ(device.modified("c"), 500);

    // Deleted here and sent, then changed elsewhere: the deletion may lie over the change in the store.
    const double later = BaseDate::getTimestamp() + 100;
    // This deletion has the time of the real clock and so lies before later. The record from a
    // clock 100 seconds ahead wins.
    EXPECT_TRUE(library.deleteSite("c"_S));
    EXPECT_TRUE(library.didPush(parsed(R"({"deleted": [{"kind": "site", "id": "c"}]})")));
    EXPECT_EQ(idsIn(apply(record("site", "c", "c", std::to_string(later).c_str())).answer, "changed"),
              "site:c ");
    EXPECT_EQ(idsIn(library.pendingChanges(9), "records"), "c ");

    // Clocks differ: what the diver does here counts after what came from a device ahead of this one.
    EXPECT_TRUE(library.deleteSite("c"_S));
    // The site had the time later, and its deletion has to count as later still, though the clock
    // here is behind. The same record therefore doesn't come back.
    EXPECT_EQ(idsIn(apply(record("site", "c", "c", std::to_string(later).c_str())).answer, "changed"), "");
    // There has been no site "e" here, but its deletion is noted all the same, and the save that
    // follows gets a time after it.
    apply("", R"({"kind": "site", "id": "e", "deleted": )" + std::to_string(later) + "}");
    device.save("e");
    EXPECT_GT(device.modified("e"), later);

    // Of two deletions the later one counts: another device may have changed the site in between.
    EXPECT_TRUE(library.resetSync());
    apply(record("site", "f", "f", "1000"));
    EXPECT_TRUE(library.deleteSite("f"_S));
    // The deletion here has the present time, the one received just 2000. If the older one
    // replaced it, the record of 3000 below would bring the site back.
    apply("", R"({"kind": "site", "id": "f", "deleted": 2000})");
    EXPECT_EQ(idsIn(library.pendingChanges(9), "deleted"), "f ");
    EXPECT_EQ(idsIn(apply(record("site", "f", "f", "3000")).answer, "changed"), "");

    // In milliseconds: a site that is saved later than that would be refused everywhere else.
    apply("", R"({"kind": "site", "id": "d", "deleted": 1.8e12})");
    device.save("d");
    // 1.8e12 is not accepted as a time in seconds, so the save goes by the clock. Had it been
    // noted, "d" would lie thousands of years ahead.
    EXPECT_LT(device.modified("d"), later);
}

TEST_F(BriefingLibraryTest, transparencyBecomesWhiteInAJPEG) {
    const PN<BaseImage> image = BaseImage::create(16, 16, 4);
    for (uint32_t y = 0; y < 16; ++y)
        for (uint32_t x = 0; x < 16; ++x)
            image->row(y)[4 * x] = 255; // red, with an opacity of 0
    const NN<BaseString> picture = device.folder->stringByAppendingPathComponent("picture.png");
    BaseFile::createDirectoryAtPath(device.folder, true);
    BaseFile::writeBufferAtomically(picture, BaseImage::encodePNG(image));
    // The picture is a PNG but is announced as "p.jpg", so it has to be encoded as a JPEG on its
    // way in.
    library.applyRemoteChanges(parsed(
        R"({"records": [{"kind": "site", "id": "a", "images": [{"name": "p.jpg", "path": ")" +
        std::string(picture->text()) +
        R"("}], "record": {"format": "divesite", "id": "a", "name": "A", "modified": 1000, "photos": [{"file": "p.jpg"}]}}]})"));
    const PN<BaseImage> taken = BaseImage::decodeFromBuffer(BaseFile::readContentsAtPath(
        library.siteImagesDirectory("a"_S)->stringByAppendingPathComponent("p.jpg")));
    ASSERT_TRUE(taken);
    // If the opacity were just dropped, the picture would be red, with green and blue near 0. A
    // JPEG is not exact, so nearly 255 is enough.
    for (int channel = 0; channel < 3; ++channel)
        EXPECT_GT(taken->row(8)[channel], 250);
}

TEST_F(BriefingLibraryTest, replacesNoSiteThatCannotBeReadNow) {
    const LogCapture log;
    device.save("a");
    const double before = device.modified("a");
    {
        // The failure by count is set far off at 1000, so that just the file named next is
        // affected. It can be read again when the block ends.
        FailingFiles files(1000);
        files.makeUnreadable("a/site.json");
        // The site may exist with contents that nobody can see now, so neither a save nor a sync
        // may write over it.
        EXPECT_EQ(device.save("a"), R"({"id":"not_saved"})");
        EXPECT_FALSE(library
                         .applyRemoteChanges(parsed(R"({"records": [{"kind": "site", "id": "a", "record":
                             {"format": "divesite", "id": "a", "name": "X", "modified": 1000}}]})"))
                         .answer);
    }
    EXPECT_EQ(device.modified("a"), before);
    // Nor is anything merged without knowing what was deleted here; the host has to come back.
    for (const char* changes : {R"({"records": [{"kind": "site", "id": "b", "record":
              {"format": "divesite", "id": "b", "name": "X", "modified": 1000}}]})",
                                R"({"deleted": [{"kind": "site", "id": "a", "deleted": 9e9}]})"}) {
        // Made anew for each message, so that both a record and a deletion meet an unreadable
        // state.
        FailingFiles files(1000);
        files.makeUnreadable("sync_state.json");
        EXPECT_FALSE(library.applyRemoteChanges(parsed(changes)).answer) << changes;
    }
    // "b" was not added and "a" not deleted, although the deletion's time of 9e9 lies far ahead.
    EXPECT_EQ(BaseArray::count(library.listSites()), 1u);
}

TEST_F(BriefingLibraryTest, takesNoSiteWithoutItsPicturesWhenTheDiskIsFull) {
    // The number is both the side of the picture and the time of the record. The version with 30
    // is later than the one with 20, and the width of the stored picture tells which of them is
    // there.
    const auto siteWithPicture = [&](uint32_t side) {
        const std::string size = std::to_string(side);
        const NN<BaseString> picture = device.folder->stringByAppendingPathComponent(size + ".png");
        BaseFile::createDirectoryAtPath(device.folder, true);
        EXPECT_TRUE(
            BaseImage::writeToFile(BaseImage::create(side, side, 4), picture, BaseImage::Format::PNG));
        return parsed(
            R"({"records": [{"kind": "site", "id": "a", "images": [{"name": "p.png", "path": ")" +
            std::string(picture->text()) +
            R"("}], "record": {"format": "divesite", "id": "a", "name": "A", "photos": [{"file": "p.png"}], "modified": )" +
            size + "}}]}");
    };
    const NN<BaseDictionary> former = siteWithPicture(20), later = siteWithPicture(30);
    // Each run lets file access fail one step later than the run before, until one passes without
    // a failure. This is done for a new site and for one that has an older version.
    for (const bool isThere : {false, true})
        for (int step = 0, hasFailed = true; hasFailed; ++step) {
            SCOPED_TRACE(step);
            const LogCapture log;
            const Device fresh;
            if (isThere) {
                EXPECT_TRUE(fresh.library->applyRemoteChanges(former).answer);
            }
            BriefingLibrary::Merge merge;
            {
                // Just the merge meets the failure. Its outcome has to be asked for before the
                // block ends, and the checks after it run on working files.
                const FailingFiles files(step);
                merge = fresh.library->applyRemoteChanges(later);
                hasFailed = files.hasFailed();
            }
            const uint32_t side =
                BriefingLibrary::imageSize(
                    fresh.library->siteImagesDirectory("a"_S)->stringByAppendingPathComponent("p.png"))
                    .width;
            // An answer promises the new picture, and without an answer there must have been a
            // failure. The new picture may be in place after a failed merge, but no broken one:
            // the width is 30, or what it was before.
            EXPECT_TRUE(merge.answer ? side == 30 : hasFailed);
            EXPECT_TRUE(side == 30 || side == (isThere ? 20u : 0u)) << side;
        }
}

// Whatever fails, the site is either still here, or the other devices learn of its deletion.
TEST_F(BriefingLibraryTest, deletesASiteHereAndElsewhereOrNowhere) {
    // 9e9 lies after the times that the devices give to their own saves, so this deletion wins on
    // arrival.
    const NN<BaseDictionary> deletion = parsed(R"({"deleted": [
        {"kind": "centre", "id": "centre", "deleted": 9e9}, {"kind": "site", "id": "a", "deleted": 9e9}]})");
    const NN<BaseDictionary> older = parsed(R"({"records": [{"kind": "site", "id": "a", "record":
        {"format": "divesite", "id": "a", "name": "A", "modified": 1000}}]})");
    for (const auto fault : {FailingFiles::Fault::DiskFull, FailingFiles::Fault::PowerCut})
        for (int step = 0, hasFailed = true; hasFailed; ++step) {
            SCOPED_TRACE(step);
            const LogCapture log;
            const Device here, there; // where the host brings a deletion
            here.save("a");
            there.save("a");
            there.library->saveCentre(parsed(R"({"briefer": "Ada"})"), makeObject<BaseDictionary>());
            // Three operations below run with a failure at the same step. The loop goes on while
            // it hits at least one of them, so the flag starts at false and gathers all three.
            hasFailed = false;
            const auto merge = [&](const NN<BaseDictionary>& changes) {
                const FailingFiles files(step, fault);
                const bool isMerged = static_cast<bool>(there.library->applyRemoteChanges(changes).answer);
                hasFailed |= files.hasFailed();
                return isMerged;
            };
            {
                const FailingFiles files(step, fault);
                here.library->deleteSite("a"_S);
                hasFailed |= files.hasFailed();
            }
            // If the site is gone, its deletion must be waiting to be sent. If it is still here,
            // no deletion may be announced.
            EXPECT_EQ(idsIn(here.library->pendingChanges(9), "deleted"),
                      std::isnan(here.modified("a")) ? "a " : "");

            // An older version that comes later neither brings the site back nor stays in the store.
            if (!merge(deletion))
                there.library->applyRemoteChanges(deletion);
            // The deletion has arrived by now, at the second attempt if not at the first, so a
            // record of 1000 comes too late.
            there.library->applyRemoteChanges(older);
            EXPECT_TRUE(std::isnan(there.modified("a")));
            EXPECT_EQ(BaseDictionary::count(there.library->readCentre()), 0u);
            // The deletion arrives again, and then the older record in a merge that may fail.
            // Either the merge says so and the host repeats it, or the deletion is pending again
            // to replace the record in the store.
            there.library->applyRemoteChanges(deletion);
            EXPECT_TRUE(!merge(older) || idsIn(there.library->pendingChanges(9), "deleted") == "a ");
        }
}

// Three devices whose clocks are off, and a store that takes whatever comes: when all have sent and fetched
// often enough, they hold the same, and no edit has lost to the version that it was made from.
TEST(BriefingLibraryDevices, endWithTheSameSites) {
    // Whole records are compared, with their times, and not just the ids.
    const auto stateOf = [](const Device& device) {
        std::string state;
        for (const auto& site : BaseArray::dictionaries(device.library->listSites()))
            state += json(device.library->readSite(BaseDictionary::stringForKey(site, "id"))->record());
        return state;
    };
    // The seeds are fixed, so a failure can be repeated.
    for (unsigned seed = 0; seed < 3; ++seed) {
        const BaseAutoreleasePool pool;
        std::mt19937 random(seed);
        Device devices[3];
        // Keeps one message for each id, whichever was sent last. An older record can thus cover a
        // newer deletion and the other way round, and the devices have to put that right by
        // sending again.
        std::map<std::string, std::string> store; // the last message for each key, record or deletion
        double clock = 1.8e9;
        unsigned edits = 0;
        // Moves the common clock by 0 to 2 seconds and shows it as this device sees it: the first
        // is 5000 seconds behind, the third 700 ahead. The simulated time holds for all devices,
        // so this has to come right before a device is used.
        const auto use = [&](unsigned index) -> const Device& {
            clock += random() % 3; // two devices may change a site at the same time
            BaseDate::setSimulatedTime(clock + (index == 0 ? -5000.0 : index == 1 ? 0.0 : 700.0));
            return devices[index];
        };
        // Sends, confirms, then receives the whole store, which includes what this device has just
        // sent.
        const auto synchronise = [&](const Device& device) {
            const PN<BaseDictionary> pending = device.library->pendingChanges(100);
            for (const auto& record : BaseDictionary::dictionariesForKey(pending, "records"))
                store[std::string(BaseDictionary::stringForKey(record, "id")->text())] = json(record);
            for (const auto& deletion : BaseDictionary::dictionariesForKey(pending, "deleted"))
                store[std::string(BaseDictionary::stringForKey(deletion, "id")->text())] = json(deletion);
            EXPECT_TRUE(device.library->didPush(pending.nonNull()));
            std::string records, deletions;
            for (const auto& [id, message] : store)
                (message.find(R"("record":)") != std::string::npos ? records : deletions) += message + ",";
            // Drops the comma after the last message; an empty text stays empty.
            const auto trimmed = [](std::string text) { return text.substr(0, text.size() - !text.empty()); };
            EXPECT_TRUE(device.library
                            ->applyRemoteChanges(parsed(R"({"records": [)" + trimmed(records) +
                                                        R"(], "deleted": [)" + trimmed(deletions) + "]}"))
                            .answer);
        };
        for (int step = 0; step < 40; ++step) {
            const Device& device = use(random() % 3);
            // Just three sites, so that the devices often change the same one.
            const std::string id(1, static_cast<char>('a' + random() % 3));
            // Of four equal chances two go to an edit, one to a deletion and one to an exchange,
            // so several changes can gather before they are sent.
            switch (random() % 4) {
            case 0:
            case 1: {
                const double before = device.modified(id);
                device.save(id, R"(, "edit": )" + std::to_string(++edits));
                // Written in this way because before is NaN for a site that doesn't exist, and
                // EXPECT_GT would then fail.
                EXPECT_FALSE(device.modified(id) <= before);
                break;
            }
            case 2:
                device.library->deleteSite(BaseString::stringWithText(id));
                break;
            default:
                synchronise(device);
            }
        }
        // One round is not enough: what a device corrects in the store reaches the devices before
        // it in the next round.
        for (int round = 0; round < 8; ++round)
            for (unsigned index = 0; index < 3; ++index)
                synchronise(use(index));
        EXPECT_EQ(stateOf(devices[0]), stateOf(devices[1])) << "seed " << seed;
        EXPECT_EQ(stateOf(devices[0]), stateOf(devices[2])) << "seed " << seed;
    }
    BaseDate::resetSimulatedTime();
}

TEST(BriefingLibraryThreads, loseNothing) {
    const BaseAutoreleasePool pool;
    Device device;
    device.save("shared");
    std::vector<std::thread> threads;
    for (int thread = 0; thread < 4; ++thread)
        threads.emplace_back([&device, thread] {
            // Every thread has five sites of its own and competes with the others for "shared".
            // The values are set in between, so that saves, deletions and values meet in the
            // library at the same time.
            for (int i = 0; i < 5; ++i) {
                const BaseAutoreleasePool inner;
                const std::string id = std::to_string(thread) + "-" + std::to_string(i);
                EXPECT_EQ(device.save(id), id);
                EXPECT_EQ(device.save("shared"), "shared");
                EXPECT_TRUE(device.library->setSyncValue(BaseString::stringWithText(id), "x"_S));
                // True for 1 and 3, so two of the five sites go.
                if (i % 2) {
                    EXPECT_TRUE(device.library->deleteSite(BaseString::stringWithText(id)));
                }
            }
        });
    // The counts below hold once all threads have ended.
    for (std::thread& thread : threads)
        thread.join();
    // The shared site and three from each of the four threads make 13; the two deleted by each
    // make 8 pending deletions. A smaller count would mean that one thread had overwritten what
    // another had noted.
    EXPECT_EQ(BaseArray::count(device.library->listSites()), 1u + 4 * 3);
    EXPECT_EQ(BaseArray::count(BaseDictionary::arrayForKey(device.library->pendingChanges(100), "deleted")),
              4u * 2);
    EXPECT_TRUE(*device.library->syncValue("3-4"_S));
}
