/*
 * Builds a RecordingRenderer from a JSON layout and compares what it records with literal
 * expectations. The drawing tests run it through renderTexts(), render() or renderToFile() and
 * then look at the texts, sheets or messages. The others draw nothing and compare the saved
 * dictionary, the log or the content with what was loaded. Rendering has a pass that counts and
 * one that paints, so a warning can be expected twice.
 */
#include "Documents/BaseDocumentRenderer.h"

#include "Core/Utility/JSONTest.h"
#include "Core/Utility/TestSupport.h"
#include "Documents/RecordingCanvas.h"

#include <gmock/gmock.h>

using testing::ElementsAre;
using testing::HasSubstr;

namespace {
std::string saved(const BaseDocumentItem& item) {
    return json(item.saveToDictionary());
}

// A table of rows of 40 pt in a frame of its own; two fit on a page.
std::string table(const std::string& name) {
    // The page template has to hold a frame named "frame-" plus the table's name, as that is the
    // destination. In a frame 100 pt high two rows take 80, and a third would need 120.
    return '"' + name + R"(": {"type": "table", "destination": "frame-)" + name +
           R"(", "structure": {"sections-order": ["rows"], "sections": {"rows": {"row-height": 40,
                "columns": {"only": {"width": 100}}, "columns-order": ["only"]}}}})";
}
} // namespace

TEST(BaseDocumentRenderer, makesPagesFromTemplates) {
    BaseAutoreleasePool pool;
    // The sections make 3 + 1 + 3 = 7 pages, and page 2 can only say "of 7" if all were counted
    // before. The title has no string of its own and shows the data entry of its name. There are
    // no tables, so a section's content goes on its first page, after the items of the template.
    const auto renderer = makeObject<RecordingRenderer>(R"({
        "layout": {"document": ["three", "one", "three"],
            "doc-sections": {
                "three": {"page-template-first": "cover", "page-template-any": "plain", "page-count": 3,
                    "content": {"note": {"type": "text-area", "string": "note"}}},
                "one": {"page-template-any": "plain", "page-count": "auto", "content": {"shared": ""}}},
            "page-templates": {
                "cover": {"content": {"shared": "", "title": {"type": "text-area"}}},
                "plain": {"content": {"number": {"type": "text-area", "string": "#page# of #page-total#"}}}},
            "items": {"shared": {"type": "text-area", "string": "shared"}}},
        "data": {"title": "Wreck"}})");
    const auto expected = ElementsAre("shared Wreck note ", "2 of 7 ", "3 of 7 ", "4 of 7 shared ",
                                      "shared Wreck note ", "6 of 7 ", "7 of 7 ");
    EXPECT_THAT(renderer->renderTexts(), expected);
    EXPECT_THAT(renderer->renderTexts(), expected); // once more, from the start
    EXPECT_EQ(renderer->messages(), "");

    // Both mentions of "three" in the document list lose their pages, so the page of "one" is
    // numbered anew, as 1 of 1.
    renderer->layout()->removeSection("three"_S);
    EXPECT_THAT(renderer->renderTexts(), ElementsAre("1 of 1 shared "));
}

// Templates and sections may hold the same items, and these each other.
TEST(BaseDocumentRenderer, drawsSharedItemsWhereTheirHolderIs) {
    BaseAutoreleasePool pool;
    // Rects add up along the holders: the note is at 100 + 5 = 105 in the box, but at 5 directly
    // in the section. "three" is at 20 + 1 = 21 from the template and at 10 + 20 + 1 = 31 from the
    // section. As "one" and "two" hold each other, an item must not be entered again while it is
    // being drawn; "three" would else appear at 51 too, and so on without end.
    const auto renderer = makeObject<RecordingRenderer>(R"({
        "layout": {"document": ["first", "second"],
            "doc-sections": {
                "first": {"page-template-any": "boxed", "content": {"note": ""}},
                "second": {"page-template-any": "crossed", "content": {"one": ""}}},
            "page-templates": {
                "boxed": {"content": {"box": {"type": "frame", "rect": "100 100 x 80 80", "content": {"note": ""}}}},
                "crossed": {"content": {"two": ""}}},
            "items": {"note": {"type": "text-area", "string": "note", "rect": "5 5 x 50 10"},
                "one": {"type": "frame", "rect": "10 0 x 50 50", "content": {"two": ""}},
                "two": {"type": "frame", "rect": "20 0 x 50 50", "content": {"one": "", "three":
                    {"type": "text-area", "string": "three", "rect": "1 1 x 9 9"}}}}},
        "data": {}})");
    EXPECT_THAT(renderer->render("text"),
                ElementsAre("text 'note' left at 105 105 x 50 10\ntext 'note' left at 5 5 x 50 10\n",
                            "text 'three' left at 21 1 x 9 9\ntext 'three' left at 31 1 x 9 9\n"));
}

TEST(BaseDocumentRenderer, flowsTablesSideBySide) {
    BaseAutoreleasePool pool;
    const auto renderer = makeObject<RecordingRenderer>(
        R"({"styles": {"default": {"cell-mode": 0, "value-font": {"fontname": "Helvetica"}}},
        "layout": {"document": ["only"], "doc-sections": {"only": {"page-template-any": "page", "content": {)" +
        table("left") + "," + table("right") + R"(, "aa": {"type": "text-area", "string": "aa"},
            "zz": {"type": "text-area", "string": "zz"}}}}, "page-templates": {"page": {"content": {
            "frame-left": {"type": "frame", "rect": "0 0 x 100 100"},
            "frame-right": {"type": "frame", "rect": "200 0 x 100 100"}}}}},
        "data": {"left": {"sections": {"rows": [["a"], ["b"], ["c"], ["d"], ["e"]]}},
                 "right": {"sections": {"rows": [["A"], ["B"], ["C"]]}}}})");
    // "aa" is drawn before the tables although the layout names it after them, so it is on page
    // one. "zz" follows "right", which ended on page two, and stays there even though "left" needs
    // a third page for its fifth row.
    EXPECT_THAT(renderer->renderTexts(), ElementsAre("aa a b A B ", "c d C zz ", "e "));
    EXPECT_EQ(renderer->messages(), "");
}

TEST(BaseDocumentRenderer, takesPageSizesFromTemplateOrSection) {
    BaseAutoreleasePool pool;
    const char* const landscape = R"("page-size": "A5", "page-orientation": "landscape")";
    // The first two are JSON members for the section and the template, the third is the expected
    // width and height. Size and orientation are settled separately: a template with "Letter"
    // alone still gets the section's landscape, hence 792 x 612.
    const struct {
        const char* section;
        const char* pageTemplate;
        const char* sheet;
    } rows[] = {
        {landscape, R"("page-size": "Undefined")", "595 x 420 "},
        {landscape, R"("page-size": "Letter")", "792 x 612 "},
        {landscape, R"("page-size": "Letter", "page-orientation": "portrait")", "612 x 792 "},
        {"", R"("page-size": "unknown")", "100 x 100 "},
    };
    for (const auto& [section, pageTemplate, sheet] : rows) {
        // The section's members follow page-count and need a comma before them. An empty text must
        // not leave that comma behind, as JSON allows none at the end.
        const auto renderer = makeObject<RecordingRenderer>(BaseString::stringWithFormat(
            R"({"layout": {"document": ["only"], "page-templates": {"page": {%s}},
                "doc-sections": {"only": {"page-template-any": "page", "page-count": 1%s%s}}}})",
            pageTemplate, *section ? ", " : "", section));
        EXPECT_TRUE(renderer->renderToFile("unused"_S));
        EXPECT_EQ(renderer->sheets(), sheet) << section << pageTemplate;
    }
}

TEST(BaseDocumentRenderer, tellsWhatIsWrong) {
    BaseAutoreleasePool pool;
    // A std::string rather than a literal, so that + can join it to the literals below.
    const std::string failure = "Rendering failed. Document could not be saved\n";
    // The messages are compared whole and in order, so a line too many fails a row as well. A
    // count of 10001 gives two failures: the limit, and then a document that is still empty.
    const struct {
        std::string layout;
        bool isSaved;
        std::string messages;
    } rows[] = {
        {R"("document": ["lost", "only"], "doc-sections": {"only": {"page-count": 1}})", false,
         "Section lost of the document layout does not exist\n" + failure},
        {R"("document": ["only"], "doc-sections": {"only": {}})", false,
         "Rendering failed. Document is empty\n"},
        {"", false, "Rendering failed. Document is empty\n"},
        {R"("document": ["only"], "doc-sections": {"only": {"page-count": 2, "page-template-any": "lost"}})",
         false, "Page template lost does not exist\nPage template lost does not exist\n" + failure},
        {R"("document": ["only"], "doc-sections": {"only": {"page-count": 10001}})", false,
         "A page count of 10001 is above the limit of 10000\n" + failure +
             "Rendering failed. Document is empty\n"},
        // Warnings, in both passes, don't keep a document from being saved.
        {R"("document": ["only"], "doc-sections": {"only": {"page-template-any": "page", "page-count": 1}},
            "page-templates": {"page": {"content": {"lost": ""}}})",
         true,
         "Layout item lost is referred to, but it does not exist\n"
         "Layout item lost is referred to, but it does not exist\n"},
    };
    for (const auto& [layout, isSaved, messages] : rows) {
        const auto renderer = makeObject<RecordingRenderer>(R"({"layout": {)" + layout + "}}");
        EXPECT_EQ(renderer->renderToFile("unused"_S), isSaved);
        EXPECT_EQ(renderer->messages(), messages) << layout;
    }
}

TEST(BaseDocumentRenderer, paintsNothingWhileItCounts) {
    BaseAutoreleasePool pool;
    // The missing section ends the rendering after the first pass.
    const auto renderer =
        makeObject<RecordingRenderer>(R"({"styles": {"default": {"background-color": "#ff0000",
            "borders": {"thickness": 1}, "value-font": {"fontname": "Helvetica"}}},
        "layout": {"document": ["only", "lost"],
            "doc-sections": {"only": {"content": {"note": {"type": "text-area", "string": "a"}}}}}})");
    // One page was begun and nothing was painted on it. The background colour, borders and text
    // are in the layout to give the counting pass something that it could paint.
    EXPECT_THAT(renderer->render(), ElementsAre(""));
}

TEST(BaseDocumentRenderer, savesWhatItLoads) {
    BaseAutoreleasePool pool;
    // Has to exist before the renderer is made, as the warning comes while loading.
    const LogCapture log;
    // Both input and expected output, so it must look just as saving writes it: sorted keys, no
    // blanks, and defaults such as an empty type spelled out. The item of unknown type has to keep
    // its members, here a depth of 12.
    const std::string layout =
        R"({"background-image-style":"b","data":{"title":"Wreck"},"layout":{)"
        R"("doc-sections":{"main":{"content":{"later":{"depth":12,"type":"hologram"},"shared":""},"page-count":"auto",)"
        R"("page-orientation":"portrait","page-size":"A4","page-template-any":"page","type":""}},)"
        R"("document":["main","main"],)"
        R"("items":{"shared":{"content":{"inner":{"rect":"15 70.25 x 275 650","style":"b","type":"frame"}},"type":"frame"}},)"
        R"("page-templates":{"page":{"page-orientation":"undefined","page-size":"Undefined","type":"frame"}},"type":""},)"
        R"("styles":{"default":{"background-image-alignment":"center_center","background-image-mode":"fit",)"
        R"("cell-mode":-1,"type":""}},"type":""})";
    EXPECT_EQ(saved(*makeObject<RecordingRenderer>(layout)), layout);
    EXPECT_THAT(
        log.text(),
        HasSubstr("Warning: Item later of type hologram could not be loaded. It is kept but not rendered\n"));
}

TEST(BaseDocumentRenderer, leavesOutWhatItCannotRead) {
    BaseAutoreleasePool pool;
    const std::pair<const char*, const char*> rows[] = {
        {R"({"styles": {"a": 1}})", "Warning: Ignoring style a as it is not a dictionary\n"},
        {R"({"layout": {"doc-sections": {"a": 1}}})",
         "Error: Ignoring document section a as it is not a valid dictionary\n"},
        {R"({"layout": {"page-templates": {"a": 1}}})",
         "Error: Ignoring page template a as it is not a valid dictionary\n"},
        {R"({"layout": {"document": [5]}})",
         "Error: Ignoring an entry of document as it is not a section name: 5\n"},
        {R"({"layout": {"items": {"a": 42}}})",
         "Error: Ignoring item a as it is neither a reference nor a dictionary\n"},
    };
    // Taken from a renderer and not written as blank, because the default style is saved even
    // without input. A bad entry must add nothing to it.
    const std::string empty = saved(*makeObject<RecordingRenderer>("{}"));
    for (const auto& [layout, message] : rows) {
        // One capture for each row, so that an earlier row's message cannot satisfy a later one.
        const LogCapture log;
        EXPECT_EQ(saved(*makeObject<RecordingRenderer>(layout)), empty);
        EXPECT_THAT(log.text(), HasSubstr(message));
    }
}

TEST(BaseDocumentRenderer, loadingAddsContentAndSettingReplacesIt) {
    BaseAutoreleasePool pool;
    const auto renderer = makeObject<RecordingRenderer>(R"({"data": {"a": "1", "b": "1"}})");
    // Merges by key: "a" stays 1 and "b" becomes 2.
    renderer->decodeFromDictionary(parsed(R"({"data": {"b": "2"}})"));
    EXPECT_TRUE(BaseObject::isEqualObjects(
        renderer->content(), BaseDictionary::dictionaryWithKeysAndValues({{"a", "1"}, {"b", "2"}})));
    // Here "a" and "b" go, so the count is 1 and not 3.
    renderer->setContent(BaseDictionary::dictionaryWithKeysAndValues({{"c", "3"}}));
    EXPECT_EQ(BaseDictionary::count(renderer->content()), 1);
    renderer->setContent(nullptr);
    EXPECT_EQ(BaseDictionary::count(renderer->content()), 0);
}
