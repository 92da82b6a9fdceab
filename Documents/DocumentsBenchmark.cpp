/*
 * Times the making of one PDF with 30,000 short texts in two ways, once by direct libharu calls
 * and once through the document renderer. Both take their texts and measures from the same
 * constants and helper, so a change there reaches both and keeps them comparable. Both also save
 * to the same temporary file, which makes writing it part of either time. The renderer's input is
 * built once before its timed loop, while decoding it is timed.
 */
#include "Core/Utility/BaseAutoreleasePool.h"
#include "Documents/BaseDocumentRendererPDF.h"

#include <benchmark/benchmark.h>
#include <hpdf.h>

#include <filesystem>

// A table of 100 pages with 300 cells each beside libharu alone, which writes the same texts. It is to take
// at most twice the time.

namespace {
constexpr int pageCount = 100;
constexpr int rowCount = 30; // on a page
constexpr int columnCount = 10;
constexpr double columnWidth = 50; // pt
constexpr double rowHeight = 20;   // pt

// The row counts through the whole document, from 0 to 2999, so the texts of different pages
// differ.
std::string textAt(int row, int column) {
    return std::to_string(row) + "." + std::to_string(column) + " m";
}

std::string pdfPath() {
    return (std::filesystem::temp_directory_path() / "DocumentsBenchmark.pdf").string();
}
} // namespace

static void writeTextsWithLibharu(benchmark::State& state) {
    for (auto _ : state) {
        const HPDF_Doc document = HPDF_New(nullptr, nullptr);
        HPDF_SetCompressionMode(document, HPDF_COMP_ALL);
        // The font belongs to the document, so it has to be fetched again for each new one.
        const HPDF_Font font = HPDF_GetFont(document, "Helvetica", "MacRomanEncoding");
        for (int row = 0; row < pageCount * rowCount; ++row) {
            // Row 0 adds the first page, so there is a current page by the time the other rows ask
            // for it.
            const HPDF_Page page =
                row % rowCount == 0 ? HPDF_AddPage(document) : HPDF_GetCurrentPage(document);
            for (int column = 0; column < columnCount; ++column) {
                HPDF_Page_BeginText(page);
                HPDF_Page_SetFontAndSize(page, font, 9);
                // The y axis points up, so rows are counted down from the top: the first of a page
                // stands at 30 * 20 = 600 pt, the last at 20 pt.
                HPDF_Page_TextOut(page, static_cast<float>(column * columnWidth),
                                  static_cast<float>((rowCount - row % rowCount) * rowHeight),
                                  textAt(row, column).c_str());
                HPDF_Page_EndText(page);
            }
        }
        HPDF_SaveToFile(document, pdfPath().c_str());
        // This releases the pages and fonts along with the document; without it memory would grow
        // with each iteration.
        HPDF_Free(document);
    }
}
BENCHMARK(writeTextsWithLibharu)->Unit(benchmark::kMillisecond);

static void renderTable(benchmark::State& state) {
    // This pool keeps the description alive through all iterations; the inner one below empties
    // after each, so that temporary objects do not pile up.
    const BaseAutoreleasePool pool;
    const auto columns = makeObject<BaseDictionary>();
    const auto columnNames = makeObject<BaseArray>();
    for (int column = 0; column < columnCount; ++column) {
        const NN<BaseString> name = BaseString::stringWithFormat("column %d", column);
        columns->setObjectForKey(BaseDictionary::dictionaryWithKeysAndValues({{"width", columnWidth}}), name);
        // The names are listed in the same order as the cells of each row below.
        columnNames->addObject(name);
    }
    const auto rows = makeObject<BaseArray>();
    for (int row = 0; row < pageCount * rowCount; ++row) {
        const auto cells = makeObject<BaseArray>();
        for (int column = 0; column < columnCount; ++column)
            cells->addObject(BaseString::stringWithText(textAt(row, column)));
        rows->addObject(cells);
    }
    const auto dictionary = [](std::initializer_list<BaseDictionary::Pair> pairs) {
        return BaseDictionary::dictionaryWithKeysAndValues(pairs);
    };
    const auto section =
        dictionary({{"row-height", rowHeight}, {"columns", columns}, {"columns-order", columnNames}});
    const auto structure = dictionary({{"sections", dictionary({{"rows", section}})},
                                       {"sections-order", BaseArray::arrayWithObjects({"rows"_S})}});
    const auto table = dictionary({{"type", "table"}, {"destination", "frame"}, {"structure", structure}});
    // The frame is exactly 30 rows high and 10 columns wide, 500 by 600 pt, which fits on a Letter
    // page of 612 by 792 pt.
    const auto frame =
        dictionary({{"type", "frame"},
                    {"rect", BaseString::stringWithFormat("0 0 x %d %d", columnCount * columnWidth,
                                                          rowCount * rowHeight)}});
    const auto page = dictionary({{"page-size", "Letter"},
                                  {"page-orientation", "portrait"},
                                  {"content", dictionary({{"frame", frame}})}});
    const auto main =
        dictionary({{"page-template-any", "page"}, {"content", dictionary({{"table", table}})}});
    const auto font = dictionary({{"fontname", "Helvetica"}, {"size", 9}});
    // The parts refer to each other by name, so renaming one means renaming its partners: "main"
    // and "page" in the layout, "frame" as the table's destination, and "table" and "rows" in both
    // the layout and the data.
    const auto document = dictionary({
        {"styles", dictionary({{"default", dictionary({{"cell-mode", 0}, {"value-font", font}})}})},
        {"layout", dictionary({{"document", BaseArray::arrayWithObjects({"main"_S})},
                               {"doc-sections", dictionary({{"main", main}})},
                               {"page-templates", dictionary({{"page", page}})}})},
        {"data", dictionary({{"table", dictionary({{"sections", dictionary({{"rows", rows}})}})}})},
    });
    for (auto _ : state) {
        const BaseAutoreleasePool inner;
        // A new renderer for each iteration makes decoding part of the measured work.
        const auto renderer = makeObject<BaseDocumentRendererPDF>();
        renderer->decodeFromDictionary(document);
        // A failed run might be quick, so it is marked as an error and not reported as a good
        // time.
        if (!renderer->renderToFile(BaseString::stringWithText(pdfPath())))
            state.SkipWithError("The table could not be rendered");
    }
}
BENCHMARK(renderTable)->Unit(benchmark::kMillisecond);
