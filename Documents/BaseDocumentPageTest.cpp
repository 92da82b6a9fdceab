/*
 * Draws on pages whose canvas writes down what reaches it, and compares that text and the
 * renderer's messages with what is expected. The sheet sizes are tested without a canvas.
 */
#include "Documents/BaseDocumentPage.h"

#include "Documents/RecordingCanvas.h"

#include <gmock/gmock.h>

#include <functional>

using testing::ElementsAre;

// The last two rows hold the special cases: an undefined orientation gives portrait, and an
// undefined size ignores landscape.
TEST(BaseDocumentPage, hasTheSizeOfItsSheet) {
    const struct {
        PageSize size;
        PageOrientation orientation;
        DocumentRect sheet;
    } rows[] = {
        {PageSize::Letter, PageOrientation::portrait, {0, 0, 612, 792}},
        {PageSize::A4, PageOrientation::landscape, {0, 0, 842, 595}},
        {PageSize::Comm10, PageOrientation::undefined, {0, 0, 297, 684}},
        {PageSize::Undefined, PageOrientation::landscape, {0, 0, 100, 100}},
    };
    for (const auto& [size, orientation, sheet] : rows)
        EXPECT_EQ(BaseDocumentPage::sheetFor(size, orientation), sheet);
}

// Each row draws on a new page and names what must reach the canvas and what must be reported. An
// empty string means that nothing was painted or no message was left.
TEST(BaseDocumentPage, paintsOnlyWithAUsableStyle) {
    BaseAutoreleasePool pool;
    using Paint = std::function<void(BaseDocumentPage&)>;
    const NN<BaseColor> black = BaseColor::blackColor();
    // Its alpha is 0, which must count as no colour at all.
    const NN<BaseColor> clear = BaseColor::colorWithHexString("#00000000"_S).nonNull();
    const DocumentRect rect{1, 2, 3, 4};
    const auto line = makeObject<DocumentPolygon>(std::initializer_list<DocumentPoint>{{1, 2}, {3, 4}});
    const auto rings = makeObject<DocumentPolygons>();
    rings->addObject(line);
    // Holds one run, because an empty array would be passed over before the font is asked for.
    const auto runs = makeObject<RichTexts>();
    runs->addObject(makeObject<BaseRichText>("run"_S, makeObject<BaseDocumentFont>()));
    const struct {
        Paint paint;
        const char* painted;
        const char* message;
    } rows[] = {
        {[&](auto& page) { page.fillRect(rect); }, "",
         "Attempt to fill a rectange with an invalid fill style"},
        {[&](auto& page) { page.setFillColor(black), page.setFillColor(clear), page.fillRect(rect); },
         "fill #000000\n", "Attempt to fill a rectange with an invalid fill style"},
        {[&](auto& page) {
             page.setFillColor(black), page.fillRect(rect), page.drawCircle({1, 2}, 3);
         },
         "fill #000000\nrect 1 2 x 3 4\ncircle 1 2 3\n", ""},
        {[&](auto& page) {
             // Two messages: the width of 0 leaves stroking off, and so the line is refused as
             // well.
             page.setStrokeColor(black, 0), page.drawLine({1, 2}, {3, 4});
         },
         "",
         "Attempt to set a stroke color with a stroke thickness of 0.0\n"
         "On page 1: Attempt to draw a line with an invalid stroke style"},
        {[&](auto& page) {
             // The clear colour is seen before the width, so the width of 0 goes unreported and
             // only the circle is.
             page.setStrokeColor(clear, 0), page.drawCircle({1, 2}, 3);
         },
         "", "Attempt to draw a circle with no valid style"},
        {[&](auto& page) {
             page.setStrokeColor(black, 2), page.drawLine({1, 2}, {3, 4});
         },
         "stroke #000000 2\nline 1 2 3 4\n", ""},
        {[&](auto& page) { page.drawPolyline(*line); }, "",
         "Attempt to draw a polyline with an invalid stroke style"},
        {[&](auto& page) { page.drawPolyline(*makeObject<DocumentPolygon>()); }, "", ""},
        {[&](auto& page) { page.drawMultiPolygon(rings); }, "",
         "Attempt to draw a polygon with an invalid stroke and fill style"},
        {[&](auto& page) { page.drawTextInRect("a"_S, TextAlignment::left, rect); }, "",
         "Attempt to render text but no font was set"},
        {[&](auto& page) { page.drawRichText(runs, TextAlignment::left, rect); }, "",
         "Attempt to render text but no font was set"},
        {[&](auto& page) { page.drawTextInRect(""_S, TextAlignment::left, rect); }, "", ""},
        {[&](auto& page) { page.setFont(nullptr), page.drawTextAtPoint("a"_S, TextAlignment::left, {}, 0); },
         "", "Attempt to set a NULL font\nOn page 1: Attempt to render text but no font was set"},
    };
    for (const auto& [paint, painted, message] : rows) {
        const auto renderer = makeObject<RecordingRenderer>("{}");
        // The page is made outside renderToFile(), so no counting pass is under way and it paints.
        paint(*renderer->instantiatePage(PageSize::Letter, PageOrientation::portrait));
        EXPECT_THAT(renderer->pages(), ElementsAre(painted));
        // The prefix is added for the first message only; rows that expect two write it out for
        // the second.
        EXPECT_EQ(renderer->messages(), *message ? std::string("On page 1: ") + message + '\n' : "");
    }
}

TEST(BaseDocumentPage, keepsWidgetsWithinTheirRectangle) {
    BaseAutoreleasePool pool;
    const auto renderer = makeObject<RecordingRenderer>("{}");
    const NN<BaseDocumentPage> page = renderer->instantiatePage(PageSize::Letter, PageOrientation::portrait);
    // A circle at 1, 1 shows where the origin lies: in the widget at 10, 20 it has to arrive at
    // 11, 21.
    const auto drawIn = [&](const DocumentRect& rect) {
        page->beginWidget(rect);
        page->drawCircle({1, 1}, 1);
    };
    page->setFillColor(BaseColor::blackColor());
    drawIn({10, 20, 30, 40});
    drawIn({512, 0, 100.0005, 792}); // closes the one before
    // The second call finds no open widget, so only one "unclip" may follow.
    page->endWidget();
    page->endWidget();
    // The whole sheet is no widget: no clip is written and the circle stays at 1, 1.
    drawIn(page->rect());
    EXPECT_EQ(renderer->messages(), "");
    // The right edge at 613 is too far beyond 612 to be a rounding error. The widget is refused,
    // but its circle is still drawn, at the sheet's own origin: the last of the recorded lines.
    drawIn({513, 0, 100, 792});
    EXPECT_EQ(renderer->messages(), "On page 1: Attempt to draw a widget outside of the page\n");
    EXPECT_THAT(renderer->pages(), ElementsAre("fill #000000\nclip 10 20 x 30 40\ncircle 11 21 1\nunclip\n"
                                               "clip 512 0 x 100.0005 792\ncircle 513 1 1\nunclip\n"
                                               "circle 1 1 1\ncircle 1 1 1\n"));
}
