/*
 * Paints a sketch as vector shapes into a frame of a document page. drawContents has
 * renderSketchScene turn the bound content into a drawing, then hands each dictionary under its
 * "primitives" to one ShapePainter. The painter sets the page's fill and stroke for the shape and
 * picks a paint method by the text under "op"; an unknown kind draws nothing. Opacity and the two
 * colours stay in fields that the paint methods read, so paint must set them before it calls one.
 * Shapes are painted in list order, so a later one covers an earlier one.
 */
#include "Sketch/WidgetDiveSketch.h"

#include "Core/IO/FileNames.h"
#include "Core/Utility/BaseAutoreleasePool.h"
#include "Documents/BaseDocumentFont.h"
#include "Documents/BaseDocumentImage.h"
#include "Documents/BaseDocumentPage.h"
#include "Sketch/SketchScene.h"

#include <algorithm>

namespace {
// A frame below this in either direction stays empty; one of exactly 16 by 16 is drawn.
constexpr double smallestFrame = 16; // points

// A missing key or a value that is no string gives an empty view, so callers compare without a
// null check. The view owns no characters and must not outlive the shape's string.
std::string_view textFor(const NN<BaseDictionary>& shape, KeyRef key) {
    const PN<BaseString> text = asBaseString(BaseDictionary::objectForKey(shape, key));
    return text ? text->text() : std::string_view();
}

// Paints the shapes of a drawing, whose y grows downwards, in a frame, where it grows upwards.
class ShapePainter {
public:
    // The painter keeps references instead of copies, so page, frame and folder must outlive it.
    ShapePainter(BaseDocumentPage& page, const DocumentRect& frame, const PN<BaseString>& imagesDirectory)
        : page_(page), frame_(frame), imagesDirectory_(imagesDirectory) {}

    void paint(const NN<BaseDictionary>& shape) {
        // Read before the colours, because colorForKey puts it into their alpha.
        opacity_ = number(shape, "opacity", 1);
        if (opacity_ <= 0)
            return; // only there to be clicked
        fill_ = colorForKey(shape, "fill");
        stroke_ = colorForKey(shape, "stroke");
        page_.setFillColor(fill_);
        // Without a stroke colour the width is 0, whatever "stroke_width" says.
        page_.setStrokeColor(stroke_, stroke_ ? number(shape, "stroke_width", 1) : 0);
        const std::string_view kind = textFor(shape, "op");
        if (kind == "polygon")
            paintPolygon(shape);
        else if (kind == "polyline")
            paintPolyline(shape);
        else if (kind == "circle" && (fill_ || stroke_))
            page_.drawCircle(pointOf(shape), number(shape, "r", 0));
        else if (kind == "text")
            paintText(shape);
        else if (kind == "image")
            paintImage(shape);
    }

private:
    static double number(const NN<BaseDictionary>& shape, KeyRef key, double defaultValue) {
        return BaseDictionary::numberForKey(shape, key, defaultValue);
    }
    PN<BaseColor> colorForKey(const NN<BaseDictionary>& shape, KeyRef key) const {
        const std::string_view text = textFor(shape, key);
        // A colour is written with seven characters, like "#1a2b3c". Any other length, including
        // the empty text of a missing key, means no colour.
        if (text.size() != 7)
            return nullptr;
        const SketchColor color = parseHexColor(BaseString::stringWithText(text), SketchColors::ink);
        return BaseColor::colorWithRGBA(static_cast<float>(color.red), static_cast<float>(color.green),
                                        static_cast<float>(color.blue), static_cast<float>(opacity_));
    }
    // In a frame 300 high, y = 40 from the top becomes 260 from the bottom.
    DocumentPoint flipped(double x, double y) const { return {x, frame_.height - y}; }
    DocumentPoint pointOf(const NN<BaseDictionary>& shape) const {
        return flipped(number(shape, "x", 0), number(shape, "y", 0));
    }
    std::vector<DocumentPoint> pointsOf(const PN<BaseArray>& numbers) const {
        const std::vector<double> coordinates = BaseArray::numbers(numbers);
        std::vector<DocumentPoint> points;
        // Numbers come in pairs of x and y. An odd one at the end is dropped: five numbers make
        // two points. Comparing i + 1 also keeps an empty list from wrapping below zero.
        for (size_t i = 0; i + 1 < coordinates.size(); i += 2)
            points.push_back(flipped(coordinates[i], coordinates[i + 1]));
        return points;
    }
    static NN<DocumentPolygon> polygonOf(const std::vector<DocumentPoint>& points) {
        const auto polygon = makeObject<DocumentPolygon>();
        for (const DocumentPoint point : points)
            polygon->appendPoint(point);
        return polygon;
    }

    void paintPolygon(const NN<BaseDictionary>& shape) {
        const auto rings = makeObject<DocumentPolygons>();
        for (const auto& ring : BaseArray::items(BaseDictionary::arrayForKey(shape, "rings"))) {
            const BaseAutoreleasePool pool;
            const std::vector<DocumentPoint> points = pointsOf(asBaseArray(ring));
            // Fewer than three points enclose no area. Such a ring is left out and the others are
            // still drawn.
            if (points.size() < 3)
                continue;
            const NN<DocumentPolygon> polygon = polygonOf(points);
            polygon->closeRing();
            rings->addObject(polygon);
        }
        if (BaseArray::count(rings) > 0 && (fill_ || stroke_))
            page_.drawMultiPolygon(rings);
    }

    void paintPolyline(const NN<BaseDictionary>& shape) {
        const std::vector<DocumentPoint> points = pointsOf(BaseDictionary::arrayForKey(shape, "points"));
        if (!stroke_ || points.size() < 2)
            return;
        // paint has set the shape's fill already; it is cleared so that a line cannot be filled
        // like an area.
        page_.setFillColor(nullptr);
        const PN<BaseArray> dash = BaseDictionary::arrayForKey(shape, "dash");
        const std::vector<double> lengths = BaseArray::numbers(dash);
        // Dashes need exactly two entries, both greater than 0. Then the period is positive, so
        // that paintDashes can divide by it and its loop moves on. Anything else gives a solid
        // line.
        if (BaseArray::count(dash) == 2 && lengths.size() == 2 && lengths[0] > 0 && lengths[1] > 0)
            paintDashes(points, lengths[0], lengths[1]);
        else
            page_.drawPolyline(*polygonOf(points));
    }

    // Dashes run on around corners. Those outside the frame are left out: a line can be a hundred kilometres
    // long.
    void paintDashes(const std::vector<DocumentPoint>& points, double on, double off) {
        // Dash number n covers the distances from n * period to n * period + on, measured along
        // the whole line. With 6 on and 4 off, dash 1 runs from 10 to 16. If the first segment is
        // 12 long, it is drawn in two pieces, 10 to 12 before the corner and 12 to 16 after it.
        const double period = on + off;
        double start = 0; // of the segment, from the beginning of the line
        for (size_t i = 1; i < points.size(); ++i) {
            const DocumentPoint from = points[i - 1], to = points[i];
            const double length = std::hypot(to.x - from.x, to.y - from.y);
            const auto [begin, end] = partInFrame(from, to);
            if (length > 0 && begin <= end) {
                // Turns a distance from the beginning of the line into a point on this segment.
                // The division relies on the check that length is above 0.
                const auto pointAt = [&](double distance) {
                    const double t = (distance - start) / length;
                    return DocumentPoint{std::lerp(from.x, to.x, t), std::lerp(from.y, to.y, t)};
                };
                const double last = start + end * length;
                // Starts at the dash whose period holds the first visible distance, and stops at
                // the last visible one. The work thus depends on the part in the frame and not on
                // the length of the line.
                for (double dash = std::floor((start + begin * length) / period); dash * period < last;
                     ++dash) {
                    const double dashStart = std::max(dash * period, start);
                    const double dashEnd = std::min(dash * period + on, start + length);
                    // Empty when the segment begins in a gap: with 6 on and 4 off and a start of
                    // 8, dash 0 would run from 8 to 6.
                    if (dashStart < dashEnd)
                        page_.drawLine(pointAt(dashStart), pointAt(dashEnd));
                }
            }
            // Also counts segments that were not drawn, or the dashes after them would shift.
            start += length;
        }
    }

    // The fractions of the way between which a segment can be seen, with some room for its width; the first
    // is the greater one when there are none.
    std::pair<double, double> partInFrame(DocumentPoint from, DocumentPoint to) const {
        constexpr double room = 20;
        double begin = 0, end = 1;
        // Narrows the range by one axis. A segment from x = 0 to 1000 in a frame 400 wide gives
        // -0.02 and 0.42, which leaves 0 to 0.42.
        const auto cut = [&](double position, double way, double size) {
            // The segment runs along this axis's edges and would divide by zero. It lies between
            // them for its whole way or not at all; in the latter case an end of -1 stays below
            // begin, since later cuts can only lower end.
            if (way == 0) {
                if (position < -room || position > size + room)
                    end = -1;
                return;
            }
            // A negative way swaps the two fractions, so they are sorted. The braces choose the
            // overload of minmax that returns values; the one for two arguments would return
            // references to temporaries.
            const auto [first, last] =
                std::minmax({(-room - position) / way, (size + room - position) / way});
            begin = std::max(begin, first);
            end = std::min(end, last);
        };
        cut(from.x, to.x - from.x, frame_.width);
        cut(from.y, to.y - from.y, frame_.height);
        return {begin, end};
    }

    void paintText(const NN<BaseDictionary>& shape) {
        const PN<BaseString> text = BaseDictionary::stringForKey(shape, "text");
        if (!text || text->text().empty())
            return;
        const std::string_view anchor = textFor(shape, "anchor");
        // A missing or unknown anchor centres the text.
        const TextAlignment alignment = anchor == "start" ? TextAlignment::left
                                        : anchor == "end" ? TextAlignment::right
                                                          : TextAlignment::center;
        const NN<BaseString> fontName =
            BaseDictionary::boolForKey(shape, "bold") ? "OpenSans-Bold.ttf"_S : "OpenSans-Regular.ttf"_S;
        const DocumentPoint point = pointOf(shape); // the middle of the line, as the page takes it
        // The text colour belongs to the font, so each colour gets a font of its own, and the text
        // is drawn once for each offset.
        const auto draw = [&](const NN<BaseColor>& color, std::initializer_list<DocumentPoint> offsets) {
            const auto font =
                makeObject<BaseDocumentFont>(fontName, static_cast<float>(number(shape, "size", 10)));
            font->setFillColor(color);
            page_.setFont(font);
            for (const DocumentPoint offset : offsets)
                page_.drawTextAtPoint(text, alignment, point + offset, 0);
        };
        // The halo is the same text in another colour, shifted in eight directions and drawn first
        // so that the real text lies on top. The diagonal shifts of 0.6 are about 0.85 long, close
        // to the 0.8 of the straight ones.
        if (const PN<BaseColor> halo = colorForKey(shape, "halo"))
            draw(halo.nonNull(), {{-0.8, 0},
                                  {0.8, 0},
                                  {0, -0.8},
                                  {0, 0.8},
                                  {-0.6, -0.6},
                                  {0.6, 0.6},
                                  {-0.6, 0.6},
                                  {0.6, -0.6}});
        draw(fill_ ? fill_.nonNull() : BaseColor::blackColor(), {{0, 0}});
    }

    void paintImage(const NN<BaseDictionary>& shape) {
        const std::string_view file = textFor(shape, "file");
        // The name comes from the drawing and is appended to the folder's path below, so it is
        // checked first.
        if (!imagesDirectory_ || !isSafeFileName(file))
            return;
        const double width = number(shape, "w", 0), height = number(shape, "h", 0);
        // The drawing gives the top left corner, the page wants the lower left one. In a frame 300
        // high, y = 40 and h = 100 give 300 - 140 = 160, and the image reaches up to 260.
        const DocumentPoint corner = flipped(number(shape, "x", 0), number(shape, "y", 0) + height);
        const auto image = makeObject<BaseDocumentImage>();
        image->setPath(imagesDirectory_->stringByAppendingPathComponent(BaseString::stringWithText(file)));
        page_.drawImage(*image, {corner.x, corner.y, width, height}, opacity_);
    }

    BaseDocumentPage& page_;
    const DocumentRect& frame_;
    const PN<BaseString>& imagesDirectory_;
    double opacity_ = 1; // of the shape at hand, and its colours
    // Null means that the shape is not filled, or for stroke_ not outlined; text without a fill is
    // drawn in black.
    PN<BaseColor> fill_;
    PN<BaseColor> stroke_;
};
} // namespace

void WidgetDiveSketch::registerItemType() {
    BaseDocumentItem::registerItemType(
        "dive.sketch"_S, []() -> Owned<BaseDocumentItem> { return makeObject<WidgetDiveSketch>(); });
}

void WidgetDiveSketch::drawContents(BaseDocumentPage& page) {
    const PN<BaseDictionary> sketch = BaseDictionary::dictionaryForKey(boundContent(), "sketch");
    if (!page.paints() || !sketch || rect().width < smallestFrame || rect().height < smallestFrame)
        return;
    // A new dictionary takes the content's options, so that the bound content stays unchanged.
    const auto options = BaseDictionary::dictionaryWithKeysAndValues({{"on_paper", true}});
    options->addEntriesFromDictionary(BaseDictionary::dictionaryForKey(boundContent(), "options"));
    // The scene is laid out for the size of the frame, so the painter has no scaling to do and
    // only flips y.
    const PN<BaseDictionary> drawing =
        renderSketchScene(sketch.nonNull(), BaseDictionary::dictionaryForKey(boundContent(), "view"),
                          rect().width, rect().height, options);
    const PN<BaseString> imagesDirectory = BaseDictionary::stringForKey(boundContent(), "images_directory");
    ShapePainter painter(page, rect(), imagesDirectory);
    for (const auto& shape : BaseDictionary::dictionariesForKey(drawing, "primitives")) {
        // Releases the temporary objects of each shape before the next one, as a drawing can hold
        // many.
        const BaseAutoreleasePool pool;
        painter.paint(shape);
    }
    // The painter leaves the colours of its last shape on the page; what is drawn next starts from
    // black and a width of 1.
    page.setFillColor(BaseColor::blackColor());
    page.setStrokeColor(BaseColor::blackColor(), 1);
}
