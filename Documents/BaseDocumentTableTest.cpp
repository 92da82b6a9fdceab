#include "Documents/BaseDocumentTable.h"

#include "Core/Utility/JSONTest.h"
#include "Core/Utility/TestSupport.h"
#include "Documents/RecordingCanvas.h"

#include <gmock/gmock.h>

using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;

namespace {
// A document of one table, which flows into a frame of 200 by 100 pt on each page. Its cells show one line in
// Helvetica 10, unless they have another style.
struct TableDocument {
    std::string structure; // "sections" and "sections-order"
    std::string content;   // its "sections"
    std::string tableKeys = "";
    std::string pageItems = "";
    std::string firstPage = "page";

    std::string json() const {
        return R"({"styles": {
                "default": {"cell-mode": 0, "value-font": {"fontname": "Helvetica", "size": 10}},
                "bold": {"value-font": {"fontname": "Helvetica-Bold", "size": 10}},
                "titled": {"cell-mode": 1, "title-font": {"fontname": "Helvetica", "size": 6}},
                "wrapped": {"cell-mode": 3, "background-color": "#ffffff"},
                "picture": {"cell-mode": 2, "background-color": "#ffffff"},
                "break": {"cell-mode": 5}},
            "layout": {"document": ["main"],
                "doc-sections": {"main": {"page-template-any": "page", "page-template-first": ")" +
               firstPage + R"(", "content": {"table": {"type": "table", "destination": "frame", )" +
               tableKeys + R"("structure": {)" + structure + R"(}}}}},
                "page-templates": {"blank": {}, "page": {"content": {)" +
               pageItems + R"("frame": {"type": "frame", "rect": "0 0 x 200 100"}}}}},
            "data": {"table": {"sections": )" +
               content + "}}}";
    }
    // What begins with the word on each page.
    std::vector<std::string> pages(std::string_view word = "text") const {
        return makeObject<RecordingRenderer>(json())->render(word);
    }
    std::string messages() const {
        const auto renderer = makeObject<RecordingRenderer>(json());
        renderer->render();
        return renderer->messages();
    }
};

// A PNG of 2 by 1 pixels
const std::string picture =
    R"("data://iVBORw0KGgoAAAANSUhEUgAAAAIAAAABCAAAAADRSSBWAAAAC0lEQVR42mNg+A8AAQIBANEay48AAAAASUVORK5CYII=")";

// One column of 200 pt, and more keys.
std::string section(const std::string& keys) {
    return R"({"columns": {"only": {"width": 200}}, "columns-order": ["only"], )" + keys + "}";
}

// The texts of the cells, by page.
std::vector<std::string> texts(const TableDocument& document) {
    return makeObject<RecordingRenderer>(document.json())->renderTexts();
}
} // namespace

TEST(BaseDocumentTable, flowsOverAsManyPagesAsItNeeds) {
    BaseAutoreleasePool pool;
    const TableDocument document{
        .structure =
            R"("sections-order": ["rows"], "sections": {"rows": )" + section(R"("row-height": 40)") + "}",
        .content = R"({"rows": [["a"], ["b"], ["c"], ["d"], ["e"]]})",
        .pageItems = R"("number": {"type": "text-area", "string": "#page# of #page-total#"}, )",
    };
    EXPECT_THAT(document.pages(),
                ElementsAre("text '1 of 3' left at 0 0 x 50 50\n"
                            "text 'a' left at 2 75 x 196 10\ntext 'b' left at 2 35 x 196 10\n",
                            "text '2 of 3' left at 0 0 x 50 50\n"
                            "text 'c' left at 2 75 x 196 10\ntext 'd' left at 2 35 x 196 10\n",
                            "text '3 of 3' left at 0 0 x 50 50\ntext 'e' left at 2 75 x 196 10\n"));
    EXPECT_EQ(document.messages(), "");
}

TEST(BaseDocumentTable, showsNothingOfTheRowBefore) {
    BaseAutoreleasePool pool;
    const TableDocument document{
        .structure = R"("sections-order": ["rows"], "sections": {"rows": )" +
                     section(R"("row-height": 50, "style": "titled")") + "}",
        .content =
            R"({"rows": [[{"value": 12.5, "title": "t", "style": "bold", "image": )" + picture + R"(}], ["v"],
                                [["v2", "t2"]], [7]]})",
    };
    const auto pages = document.pages("");
    EXPECT_THAT(pages,
                ElementsAre(HasSubstr("image at 50 50 x 100 50\nfont Helvetica-Bold 10 #000000\n"
                                      "text '12.5' left at 2 70 x 196 10\n"
                                      "font Helvetica 10 #000000\ntext 'v' left at 2 17 x 196 10\n"),
                            HasSubstr("font Helvetica 6 #000000\ntext 't2' left at 2 92 x 196 6\n"
                                      "font Helvetica 10 #000000\ntext 'v2' left at 2 67 x 196 10\n")));
    for (const std::string& page : pages)
        EXPECT_THAT(page, Not(HasSubstr("text 't'")));
}

TEST(BaseDocumentTable, wrapsALongValueBelowItsTitle) {
    BaseAutoreleasePool pool;
    const std::string longValue(60, 'v');
    const TableDocument document{
        .structure = R"("sections-order": ["low", "measured"], "sections": {"low": )" +
                     section(R"("row-height": 24, "style": "titled")") + R"(, "measured": )" +
                     section(R"("row-height-min": 24, "style": "titled")") + "}",
        .content = R"({"low": [[{"value": ")" + longValue + R"("}]], "measured": [[{"value": ")" + longValue +
                   R"("}], ["short"]]})",
    };
    EXPECT_THAT(document.pages(), ElementsAre(AllOf(HasSubstr("v…' left at 2 80 x 196 10\n"),
                                                    HasSubstr(longValue + "' left at 2 48 x 196 20\n"),
                                                    HasSubstr("text 'short' left at 2 26 x 196 10\n"))));
}

TEST(BaseDocumentTable, readsRowsByColumnOrderOrName) {
    BaseAutoreleasePool pool;
    const TableDocument document{
        .structure = R"("sections-order": ["rows", "missing"], "sections": {"rows": {"row-height": 10,
            "columns": {"a": {"width": 80}, "b": {"style": "bold"}}, "columns-order": ["b", "a", "c"]}})",
        .content = R"({"rows": [["1", "2", "3"], ["4"], {"a": "5", "x": "6"}, "7"], "other": [["8"]]})",
    };
    const LogCapture log(LogLevel::Info);
    EXPECT_EQ(document.pages("text 'unpainted'").size(), 1);
    EXPECT_THAT(texts(document), ElementsAre("1 2 4 5 "));
    EXPECT_THAT(log.text(), AllOf(HasSubstr("Ignoring a column as it doesn't exist c"),
                                  HasSubstr("as it is not an existing section: missing"),
                                  HasSubstr("Content / Structure mismatch"),
                                  HasSubstr("as it is neither an array nor a dictionary: 7"),
                                  HasSubstr("Contend found for a non existing section other")));
}

namespace {
// "h" heads the rows at first and "c" on further pages.
const std::string headedStructure =
    R"("sections-order": ["rows"], "sections": {
        "h": )" +
    section(R"("row-height": 30)") + R"(, "c": )" + section(R"("row-height": 20)") + R"(,
        "rows": )" +
    section(R"("row-height": 40, "initial-header-sections": ["h"], "header-sections": ["c"])") + "}";
} // namespace

TEST(BaseDocumentTable, repeatsHeadersOnEveryPage) {
    BaseAutoreleasePool pool;
    TableDocument document{.structure = headedStructure,
                           .content =
                               R"({"h": [["H"]], "c": [["C"]], "rows": [["1"], ["2"], ["3"], ["4"]]})"};
    EXPECT_THAT(texts(document), ElementsAre("H 1 ", "C 2 3 ", "C 4 "));

    // Each block of the content has headers of its own, or else those of the first one. The second block's
    // header would leave no room for a row below the first.
    document.content = R"([{"h": [["H"]], "c": [["C"]], "rows": [["1"]]},
                           {"h": [["H2"]], "rows": [["2"], ["3"]]}])";
    EXPECT_THAT(texts(document), ElementsAre("H 1 ", "H2 2 ", "C 3 "));

    // Rows of another kind that start on a new page still belong to the title of their block.
    document.structure = R"("sections-order": ["title", "rows", "sums"], "sections": {"title": )" +
                         section(R"("row-height": 20)") + R"(, "rows": )" + section(R"("row-height": 40)") +
                         R"(, "sums": )" + section(R"("row-height": 40, "header-sections": ["title"])") + "}";
    document.content = R"([{"title": [["A"]], "rows": [["1"], ["2"]], "sums": [["3"]]},
                           {"title": [["B"]], "rows": [["4"]], "sums": [["5"]]}])";
    EXPECT_THAT(texts(document), ElementsAre("A 1 2 ", "A 3 B ", "4 5 "));

    // A header must not head itself, and what fills the frame alone is no header.
    document.structure = R"("sections-order": ["a"], "sections": {"a": )" +
                         section(R"("row-height": 20, "initial-header-sections": ["b"])") + R"(, "b": )" +
                         section(R"("row-height": 20, "initial-header-sections": ["a"])") + "}";
    document.content = R"({"a": [["A"]], "b": [["B"]]})";
    const LogCapture log;
    EXPECT_THAT(texts(document), ElementsAre("B A "));
    EXPECT_THAT(log.text(), HasSubstr("can't be a header of itself"));

    document.structure = headedStructure;
    document.content = R"({"h": [["H"], ["H"], ["H"], ["H"]], "rows": [["1"]]})";
    EXPECT_THAT(document.messages(),
                HasSubstr("Table table: section 0, row 0 does not fit in its destination frame"));
}

TEST(BaseDocumentTable, goesThroughItsSectionsForEachBlock) {
    BaseAutoreleasePool pool;
    const TableDocument document{
        .structure = R"("sections-order": ["title", "values"], "sections": {"title": )" +
                     section(R"("row-height": 10)") + R"(, "values": )" + section(R"("row-height": 10)") +
                     "}",
        .content = R"([{"values": [["1"], ["2"]], "title": [["A"]]}, {"title": [["B"]], "values": [["3"]]}])",
    };
    EXPECT_THAT(texts(document), ElementsAre("A 1 2 B 3 "));
}

TEST(BaseDocumentTable, leavesNoHeadingAloneAtTheFootOfAPage) {
    BaseAutoreleasePool pool;
    const std::string heading = section(R"("row-height": 20, "keep-with-next": true)");
    TableDocument document{
        .structure = R"("sections-order": ["group", "title", "rows"], "sections": {"group": )" + heading +
                     R"(, "title": )" + heading + R"(, "rows": )" + section(R"("row-height": 40)") + "}",
        .content = R"([{"title": [["A"]], "rows": [["1"]]},
                       {"group": [["G"]], "title": [["B"]], "rows": [["2"], ["3"]]}])",
    };
    EXPECT_THAT(texts(document), ElementsAre("A 1 ", "G B 2 ", "3 "));
    document.content = R"({"title": [["A"], ["B"], ["C"], ["D"], ["E"]], "rows": [["1"]]})";
    EXPECT_THAT(texts(document), ElementsAre("", "A B C D E ", "1 ")) << "what has no room elsewhere";
}

TEST(BaseDocumentTable, givesRowsTheHeightOfTheirContent) {
    BaseAutoreleasePool pool;
    const std::string threeLines = '"' + std::string(100, 'm') + '"';
    const std::string image = R"({"image": )" + picture + "}";
    const struct {
        const char* keys;
        std::string cell;
        const char* rect;
    } rows[] = {
        {R"("style": "wrapped")", threeLines, "rect 0 66 x 200 34\n"},
        {R"("style": "wrapped", "row-height-min": 45)", threeLines, "rect 0 55 x 200 45\n"},
        {R"("style": "wrapped", "row-height-max": 25)", threeLines, "rect 0 75 x 200 25\n"},
        {R"("style": "wrapped", "row-height-min": 20, "row-height-max": 10)", threeLines,
         "rect 0 80 x 200 20\n"},
        {R"("style": "wrapped", "row-height": 15, "row-height-min": 20)", threeLines, "rect 0 85 x 200 15\n"},
        {R"("style": "picture")", image, "rect 0 0 x 200 100\n"},
        {R"("style": "picture")", R"("a text")", "rect 0 100 x 200 0\n"},
    };
    for (const auto& [keys, cell, rect] : rows) {
        const TableDocument document{
            .structure = R"("sections-order": ["rows"], "sections": {"rows": )" + section(keys) + "}",
            .content = R"({"rows": [[)" + cell + "]]}",
        };
        EXPECT_THAT(document.pages("rect"), ElementsAre(rect)) << keys;
    }
}

TEST(BaseDocumentTable, placesAndColoursRows) {
    BaseAutoreleasePool pool;
    const std::string columns =
        R"("columns": {"a": {"width": 50}, "b": {"width": 50}}, "columns-order": ["a", "b"], "row-height": 10)";
    const TableDocument document{
        .structure = R"("sections-order": ["left", "center", "right"], "sections": {
            "left": {"minimum-section-height": 40, )" +
                     columns + R"(},
            "center": {"alignment": "center", "alternate-row-color": "#0000ff", )" +
                     columns + R"(},
            "right": {"alignment": "right", "alternate-row-color": "#ffffff00", )" +
                     columns + "}}",
        .content = R"({"left": [["1", "2"], ["3"]], "center": [["4"], ["5"]], "right": [["6"], ["7"]]})",
        .tableKeys = R"("alternate-row-color": "#ff0000", )",
    };
    EXPECT_THAT(document.pages("rect"), ElementsAre("rect 0 80 x 100 10\nrect 50 40 x 100 10\n"));
    EXPECT_THAT(document.pages("fill"), ElementsAre("fill #ff0000\nfill #0000ff\n"));
    EXPECT_THAT(document.pages("text '2'"), ElementsAre("text '2' left at 52 90 x 46 10\n"));
    EXPECT_THAT(document.pages("text '6'"), ElementsAre("text '6' left at 102 30 x 46 10\n"));
}

TEST(BaseDocumentTable, endsPagesWhereTheLayoutSaysSo) {
    BaseAutoreleasePool pool;
    const auto document = [](const std::string& sectionKeys, const std::string& breakHeight) {
        return TableDocument{
            .structure = R"("sections-order": ["rows", "break", "more"], "sections": {
                "rows": )" +
                         section(sectionKeys) + R"(, "more": )" + section(sectionKeys) + R"(,
                "break": )" +
                         section(R"("row-height": )" + breakHeight) + "}",
            .content = R"([{"rows": [["1"], ["2"]], "break": [[{"style": "break"}]], "more": [["3"]]},
                           {"rows": [["4"], ["5"]], "more": [["6"]]}])",
        };
    };
    const std::string breakable = R"("row-height": 30)";
    EXPECT_THAT(texts(document(breakable, "0")), ElementsAre("1 2 ", "3 4 5 ", "6 "));
    EXPECT_THAT(texts(document(breakable, "15")), ElementsAre("1 2 ", "3 4 5 ", "6 "));

    const std::string whole = R"("section-mode": "non-breakable", )";
    EXPECT_THAT(texts(document(whole + R"("row-height": 40)", "0")), ElementsAre("1 2 ", "3 ", "4 5 ", "6 "));
    // One that is taller than a frame begins on the second page, whose frame may be another.
    const TableDocument tall = document(whole + R"("row-height": 60)", "0");
    EXPECT_THAT(texts(tall), ElementsAre("", "1 ", "2 ", "3 ", "4 ", "5 ", "6 "));
    EXPECT_THAT(tall.messages(),
                HasSubstr("On page 2: Table table: non-breakable section rows is taller than its "
                          "frame. It is split across pages\n"));
}

TEST(BaseDocumentTable, reportsWhatHasNoRoom) {
    BaseAutoreleasePool pool;
    TableDocument document{
        .structure =
            R"("sections-order": ["rows"], "sections": {"rows": )" + section(R"("row-height": 150)") + "}",
        .content = R"([{}, {"rows": [["1"], ["2"]]}])",
    };
    EXPECT_THAT(document.pages(),
                ElementsAre("", "text '1' left at 2 45 x 196 10\n", "text '2' left at 2 45 x 196 10\n"));
    EXPECT_THAT(document.messages(),
                HasSubstr("On page 2: Table table: section rows__(1), row 0 is taller than "
                          "its frame (150 pt). It is clipped\n"));

    document.firstPage = "blank";
    EXPECT_THAT(document.pages(), ElementsAre(""));
    EXPECT_THAT(document.messages(),
                HasSubstr("Table table: its destination frame frame is not on page 1. The rest "
                          "of the table is not rendered\n"));

    document.content = R"({"rows": []})";
    EXPECT_THAT(document.pages(), IsEmpty());
}

TEST(BaseDocumentTableCell, drawsItsItemsWithTheContentOfTheRow) {
    BaseAutoreleasePool pool;
    const auto renderer = makeObject<RecordingRenderer>(R"({"styles": {
        "mixed": {"cell-mode": 4}, "Title": {"value-font": {"fontname": "Title", "size": 20}}}})");
    const auto note = makeObject<BaseDocumentTextArea>();
    note->setName("note"_S);
    const auto cell = makeObject<BaseDocumentTableCell>();
    cell->setRect({100, 200, 80, 80});
    cell->setChild(note, "note"_S);

    std::string calls;
    const auto page = makeObject<BaseDocumentPage>(*renderer);
    page->open(std::make_unique<RecordingCanvas>(calls), 1, false);
    for (const char* const row : {R"({"mixed-content": {"note": {"style": "Title", "string": "x"}}})",
                                  R"({"mixed-content": {"note": "y"}})", R"({"value": "z"})"}) {
        const PN<BaseObject> value = parsedValue(row);
        cell->setContent(TableCellContent::from(value), "mixed"_S);
        cell->draw(*page);
    }
    EXPECT_EQ(calls, "font Title 20 #000000\ntext 'x' left at 100 200 x 50 50\n"
                     "font Helvetica 12 #000000\ntext 'y' left at 100 200 x 50 50\n");
}

TEST(BaseDocumentTable, keepsItsLayout) {
    BaseAutoreleasePool pool;
    const char* const stored =
        R"({"alignment":"center","alternate-row-color":"#ff0000","destination":"frame","structure":{)"
        R"("repeat-section":"rows","sections":{"rows":{"alignment":"right","alternate-row-color":"#00ff00",)"
        R"("columns":{"a":{"type":"","width":50}},"columns-order":["a"],"header-sections":["rows"],)"
        R"("initial-header-sections":["rows"],"keep-with-next":true,"minimum-section-height":30,)"
        R"("prototype-cell":{"style":"x"},)"
        R"("row-height":0,"row-height-max":20,"row-height-min":10,"section-mode":"non-breakable","type":""}},)"
        R"("sections-order":["rows"],"type":""},"style":"x","type":"table"})";
    const auto table = makeObject<BaseDocumentTable>();
    EXPECT_TRUE(table->decodeFromDictionary(parsed(stored)));
    EXPECT_EQ(json(table->encodeToDictionary()), stored);
}
