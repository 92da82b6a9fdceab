/*
 * Holds a libharu document with the resources that its pages share, and writes it to a file.
 * Fonts, pictures and opacities are made at the first request and then kept in maps. A font name
 * leads to a TrueType file or to one of the standard fonts of PDF, with Helvetica standing in;
 * PDFFont measures and encodes text and turns to fallback fonts for characters it lacks. Errors of
 * libharu come back through reportToDocument to reportError. A document has to come from open(),
 * which sets up the encodings that loadFont asks for.
 */
#include "Documents/PDFDocument.h"

#include "Core/Cryptography/BaseMD5.h"
#include "Core/IO/BaseFile.h"
#include "Core/Utility/DebugManager.h"
#include "Documents/BaseDocumentImage.h"
#include "Documents/BaseDocumentRenderer.h"
#include "Documents/TrueTypeCheck.h"
#include "Graphics/BaseImage.h"

#include <algorithm>
#include <array>
#include <cstdio>

// Fonts

PDFFont::PDFFont(PDFDocument& document, HPDF_Font font, HPDF_Encoder encoding)
    : document_(document), font_(font), top_(static_cast<double>(HPDF_Font_GetBBox(font).top) / 1000),
      bottom_(static_cast<double>(HPDF_Font_GetBBox(font).bottom) / 1000), widths_(0x10000, -1) {
    // Leaves upperHalf_ empty, which the other methods take as the sign of a Unicode font.
    if (HPDF_Encoder_GetType(encoding) != HPDF_ENCODER_TYPE_SINGLE_BYTE)
        return;
    // The index is the byte less 0x80, which encode relies on: the character at index 5 is written
    // as 0x85.
    for (HPDF_UINT16 byte = 0x80; byte <= 0xFF; ++byte)
        upperHalf_ += static_cast<char16_t>(HPDF_Encoder_GetUnicode(encoding, byte));
    std::ranges::replace(upperHalf_, u'€', u'¤'); // which readers of PDF files show in its place
}

bool PDFFont::has(char16_t character) const {
    if (!upperHalf_.empty())
        return character < 0x80 || upperHalf_.find(character) != std::u16string::npos;
    // Glyph 0 of a TrueType font stands for a missing character.
    return HPDF_TTFontDef_GetGlyphid(static_cast<HPDF_FontAttr>(font_->attr)->fontdef, character) != 0;
}

const PDFFont& PDFFont::fontFor(char16_t character) const {
    // Characters below 0x80 stay in this font without a look at its glyphs. The search for the
    // others goes through has() and not back through fontFor, so it can't recurse.
    if (character < 0x80 || has(character))
        return *this;
    const PDFFont* const fallback = document_.fallbackFor(character);
    return fallback ? *fallback : *this;
}

double PDFFont::width(char16_t character) const {
    // A negative entry is one not asked for yet. The result is kept from 0 up, or a failed lookup
    // would be repeated each time. An entry of 556 means 0.556, which is 5.56 pt at a size of 10.
    // The width may be that of a fallback font, as it is the one drawn.
    int16_t& width = widths_[character];
    if (width < 0)
        width =
            static_cast<int16_t>(std::max(0, HPDF_Font_GetUnicodeWidth(fontFor(character).font_, character)));
    return width / 1000.0;
}

double PDFFont::width(std::u16string_view text) const {
    double sum = 0;
    for (const char16_t character : text)
        sum += width(character);
    return sum;
}

std::u16string PDFFont::charactersOf(const NN<BaseString>& text) const {
    std::u16string characters;
    characters.reserve(static_cast<size_t>(text->length()));
    int64_t index = 0;
    // Ends at the first character that comes back as 0.
    while (const uint32_t character = text->nextUnicodeCharacter(index)) {
        const auto unit = static_cast<char16_t>(character);
        if (character < ' ' && character != '\n' && character != '\r')
            characters += u' ';
        else if (character <= 0xFFFF && (upperHalf_.empty() || fontFor(unit).has(unit)))
            characters += unit;
        else
            characters += u'?';
    }
    return characters;
}

// A font of single bytes must have each character from 0x80 on, as there is no check of what find
// answers. showText sees to it by giving each font only the runs that fontFor assigns to it.
std::string PDFFont::encode(std::u16string_view text) const {
    std::string encoded;
    encoded.reserve(3 * text.size());
    for (const char16_t character : text) {
        if (character < 0x80) {
            encoded += static_cast<char>(std::max(character, u' '));
        } else if (!upperHalf_.empty()) {
            // A Unicode font gets UTF-8, which libharu's encoder of that name reads. é (0xE9)
            // becomes C3 A9.
            encoded += static_cast<char>(0x80 + upperHalf_.find(character));
        } else if (character < 0x800) {
            encoded += static_cast<char>(0xC0 | character >> 6);
            encoded += static_cast<char>(0x80 | (character & 0x3F));
        } else {
            // Three bytes are enough, as no character here is above 0xFFFF: € (0x20AC) becomes E2
            // 82 AC.
            encoded += static_cast<char>(0xE0 | character >> 12);
            encoded += static_cast<char>(0x80 | (character >> 6 & 0x3F));
            encoded += static_cast<char>(0x80 | (character & 0x3F));
        }
    }
    return encoded;
}

namespace {
constexpr const char* standardFonts[] = {
    "Courier",     "Courier-Bold",   "Courier-Oblique",   "Courier-BoldOblique",
    "Helvetica",   "Helvetica-Bold", "Helvetica-Oblique", "Helvetica-BoldOblique",
    "Times-Roman", "Times-Bold",     "Times-Italic",      "Times-BoldItalic",
};
constexpr const char* standardSymbolFonts[] = {"Symbol", "ZapfDingbats"};

constexpr const char macRoman[] = "MacRomanEncoding";

// What libharu knows a font by.
struct FontKey {
    const char* name; // null for a font that can't be had
    const char* encoding;
};

FontKey standardFontNamed(const NN<BaseString>& name) {
    // "Helvetica_Bold" finds "Helvetica-Bold". The key gets the pointer from the table, not from
    // pdfName, which ends with this function.
    const NN<BaseString> pdfName = BaseString::replacingCharacterOf(name, '_', '-'); // layouts use both
    for (const char* const font : standardFonts)
        if (pdfName->text() == font)
            return {font, macRoman};
    for (const char* const font : standardSymbolFonts)
        if (pdfName->text() == font)
            return {font, "FontSpecific"};
    return {};
}
} // namespace

const PDFFont& PDFDocument::fontNamed(const NN<BaseString>& name) {
    auto font = fonts_.find(name->text());
    if (font == fonts_.end())
        font = fonts_.emplace(name->text(), loadFont(name)).first;
    return font->second;
}

// All of them lie beside the layouts. Where one doesn't, Helvetica stands in its place.
const PDFFont* PDFDocument::fallbackFor(char16_t character) {
    // The order decides which font draws a character that several have. A later font is loaded
    // only when the earlier ones lack a character.
    for (const NN<BaseString>& name :
         {"DejaVuSans.ttf"_S, "HalcyraCJK-Bold.ttf"_S, "HalcyraKO-Regular.ttf"_S}) {
        const PDFFont& font = fontNamed(name);
        if (font.has(character))
            return &font;
    }
    return nullptr;
}

const char* PDFDocument::loadTrueType(const NN<BaseString>& name) {
    const PN<BaseString> path = BaseDocumentItem::resolveResourcePath(name);
    // Checked here first, because libharu gets just the path and reads the file by itself.
    const PN<BaseMutableBuffer> contents = BaseFile::readContentsAtPath(path);
    if (!contents || !isSoundTrueType({contents->bytes(), static_cast<size_t>(contents->length())}))
        return nullptr;
    return HPDF_LoadTTFontFromFile(document_, BaseFile::osPath(path.nonNull())->bytes(), HPDF_TRUE);
}

namespace {
// Texts are written as UTF-16, which readers need to know to find and copy them. What libharu says about it
// is in the form of another table, and readers complain. A range may change only the last byte.
void correctUnicodeMap(HPDF_Font font) {
    // The standard fonts are of single bytes and have no such map.
    const HPDF_Dict map = static_cast<HPDF_FontAttr>(font->attr)->cmap_stream;
    if (!map)
        return;
    std::string text = "/CIDInit /ProcSet findresource begin\n12 dict begin\nbegincmap\n"
                       "/CIDSystemInfo << /Registry (Adobe) /Ordering (UCS) /Supplement 0 >> def\n"
                       "/CMapName /UTF-8 def\n/CMapType 2 def\n"
                       "1 begincodespacerange\n<0000> <FFFF>\nendcodespacerange\n";
    // Has to divide 256, or the last block would stay without its end.
    constexpr int rangesInBlock = 64; // at most 100 are allowed
    for (int high = 0; high < 256; ++high) {
        if (high % rangesInBlock == 0)
            text += std::to_string(rangesInBlock) + " beginbfrange\n";
        std::array<char, 32> range;
        // One range for each high byte, mapped to itself: 0x4E gives <4E00> <4EFF> <4E00>.
        std::snprintf(range.data(), range.size(), "<%02X00> <%02XFF> <%02X00>\n", high, high, high);
        text += range.data();
        if (high % rangesInBlock == rangesInBlock - 1)
            text += "endbfrange\n";
    }
    text += "endcmap\nCMapName currentdict /CMap defineresource pop\nend\nend\n";
    // Empties the stream first, so that the text replaces libharu's table and isn't added to it.
    HPDF_MemStream_FreeData(map->stream);
    HPDF_Stream_WriteStr(map->stream, text.c_str());
}
} // namespace

PDFFont PDFDocument::loadFont(const NN<BaseString>& name) {
    const FontKey key =
        name->hasSuffix("ttf") ? FontKey{loadTrueType(name), "UTF-8"} : standardFontNamed(name);

    constexpr FontKey fallback{"Helvetica", macRoman};
    if (!key.name) {
        DebugManager::log(LogLevel::Error,
                          "Attempt to load font %S but it is not available in resources. Will default to %s",
                          name, fallback.name);
    } else {
        if (const HPDF_Font font = HPDF_GetFont(document_, key.name, key.encoding)) {
            correctUnicodeMap(font);
            return PDFFont(*this, font, HPDF_GetEncoder(document_, key.encoding));
        }
        DebugManager::log(LogLevel::Error,
                          "An arror occured while trying to load font %S. Will default to %s", name,
                          fallback.name);
    }
    // The failed attempt may have left an error pending, with which the request for Helvetica
    // would fail as well.
    forgetError();
    return PDFFont(*this, HPDF_GetFont(document_, fallback.name, fallback.encoding),
                   HPDF_GetEncoder(document_, fallback.encoding));
}

// Pictures

HPDF_Image PDFDocument::imageOf(const BaseDocumentImage& image) {
    // A picture with a path is kept by that path, null included, so an unreadable file is tried
    // once. One without a path is known only by its pixels, which embed compares.
    if (const PN<BaseString> path = image.resolvedPath()) {
        auto found = images_.find(path->text());
        if (found == images_.end())
            found = images_.emplace(path->text(), loadImage(path.nonNull())).first;
        return found->second;
    }
    return embed(image.image());
}

// A JPEG file goes in as it is. libharu's own reader of PNG files ends the process when one is damaged.
HPDF_Image PDFDocument::loadImage(const NN<BaseString>& path) {
    const PN<BaseMutableBuffer> contents = BaseFile::readContentsAtPath(path);
    // Whatever starts like a JPEG but yields no size goes the other way, through decoding to
    // pixels.
    if (contents && contents->hasPrefix("\xFF\xD8") && !BaseImage::probeSize(contents).isEmpty())
        return HPDF_LoadJpegImageFromMem(document_, contents->bytes(),
                                         static_cast<HPDF_UINT>(contents->length()));
    return embed(BaseImage::decodeFromFile(path));
}

namespace {
// Of every pixel; empty when all of them are opaque.
std::vector<HPDF_BYTE> alphasOf(const BaseImage& image) {
    std::vector<HPDF_BYTE> alphas;
    if (image.bytesPerPixel() != 4)
        return alphas;
    // Widened first, as the product of two 32-bit numbers could overflow.
    alphas.reserve(uint64_t{image.width()} * image.height());
    for (uint32_t y = 0; y < image.height(); ++y)
        for (uint32_t x = 0; x < image.width(); ++x)
            alphas.push_back(image.row(y)[4 * x + 3]);
    if (std::ranges::all_of(alphas, [](HPDF_BYTE alpha) { return alpha == 0xFF; }))
        alphas.clear();
    return alphas;
}
} // namespace

HPDF_Image PDFDocument::embed(const PN<BaseImage>& pixels) {
    const PN<BaseMutableBuffer> colors = BaseImage::rgbData(pixels);
    if (!colors)
        return nullptr;
    const std::vector<HPDF_BYTE> alphas = alphasOf(*pixels);
    const HPDF_UINT width = pixels->width();

    // Pages of one template bring the same picture anew each time; the file needs it once.
    const auto digest = makeObject<BaseMD5>();
    // Without the width, pictures of 2 x 3 and 3 x 2 pixels with equal bytes would count as one;
    // the height follows from the number of bytes. The alphas keep apart pictures that differ only
    // in transparency.
    digest->appendBytes(&width, sizeof(width));
    digest->appendBuffer(colors);
    digest->appendBytes(alphas.data(), alphas.size());
    // The entry is null until the picture is loaded and stays so if that fails, so the same pixels
    // aren't tried again.
    const auto [entry, isNew] = embeddedImages_.try_emplace(std::string(digest->hexDigest()->text()));
    HPDF_Image& image = entry->second;
    if (!isNew)
        return image;

    const auto load = [&](const HPDF_BYTE* bytes, HPDF_ColorSpace colorSpace) {
        return HPDF_LoadRawImageFromMem(document_, bytes, width, pixels->height(), colorSpace, 8);
    };
    image = load(colors->bytes(), HPDF_CS_DEVICE_RGB);
    // The mask is a gray picture of the same size, in which 0 is transparent and 255 opaque.
    if (image && !alphas.empty()) {
        HPDF_Image_AddSMask(image, load(alphas.data(), HPDF_CS_DEVICE_GRAY));
        opacity(1, 1); // raises the version of the file to the first that has masks
    }
    return image;
}

// Opacities

HPDF_ExtGState PDFDocument::opacity(float fillAlpha, float strokeAlpha) {
    // One state for each pair, whatever the page: (0.5, 1) and (1, 0.5) are two entries, and a
    // second request for either creates nothing.
    const auto [entry, isNew] = opacities_.try_emplace({fillAlpha, strokeAlpha});
    if (isNew) {
        entry->second = HPDF_CreateExtGState(document_);
        HPDF_ExtGState_SetAlphaFill(entry->second, fillAlpha);
        HPDF_ExtGState_SetAlphaStroke(entry->second, strokeAlpha);
    }
    return entry->second;
}

// Errors

void PDFDocument::reportError(HPDF_STATUS error, HPDF_STATUS detail) {
    // Equal means the same error with the same detail. A text in which 500 characters fail alike
    // gives one message; the next operation clears the list and may report it again.
    const std::pair reported(error, detail);
    if (std::ranges::find(reportedErrors_, reported) != reportedErrors_.end())
        return;
    reportedErrors_.push_back(reported);
    const NN<BaseString> message =
        BaseString::stringWithFormat("PDF error 0x%04X (%S), detail %d", static_cast<uint32_t>(error),
                                     pdfErrorName(error), static_cast<int32_t>(detail));
    DebugManager::log(LogLevel::Error, "%S", message);
    renderer_.addValidationMessage(BaseString::stringWithFormat("%S. Some content may be missing", message),
                                   ValidationSeverity::Warning);
}

// The file

namespace {
void reportToDocument(HPDF_STATUS error, HPDF_STATUS detail, void* document) {
    static_cast<PDFDocument*>(document)->reportError(error, detail);
}
} // namespace

PDFDocument::PDFDocument(BaseDocumentRenderer& renderer)
    : renderer_(renderer), document_(HPDF_New(reportToDocument, this)) {}

PDFDocument::~PDFDocument() {
    // Frees the fonts, pictures and states too, so the handles in the maps and in each PDFFont are
    // borrowed and must not be used afterwards.
    HPDF_Free(document_);
}

std::unique_ptr<PDFDocument> PDFDocument::open(BaseDocumentRenderer& renderer) {
    auto document = std::make_unique<PDFDocument>(renderer);
    const HPDF_Doc handle = document->document_;
    // Without the UTF encodings, loadFont could not get "UTF-8" for a TrueType font.
    const bool isReady = handle && HPDF_UseUTFEncodings(handle) == HPDF_OK &&
                         HPDF_SetCompressionMode(handle, HPDF_COMP_ALL) == HPDF_OK;
    return isReady ? std::move(document) : nullptr;
}

bool PDFDocument::save(const NN<BaseString>& path) {
    const Operation operation(*this);
    // The whole document is built in memory first, so a failure here comes before the file at the
    // path is touched.
    if (HPDF_SaveToStream(document_) != HPDF_OK)
        return false;
    return BaseFile::replaceContents(path, nullptr, [this](BaseFile& file) {
        std::array<HPDF_BYTE, 0x10000> chunk;
        for (;;) {
            // Goes in as the room in the chunk and comes back as the number of bytes read.
            auto count = static_cast<HPDF_UINT32>(chunk.size());
            const HPDF_STATUS status = HPDF_ReadFromStream(document_, chunk.data(), &count);
            // Written before the status is looked at, because the last bytes can come together
            // with the end of the stream: 150000 bytes arrive as 65536, 65536 and 18928.
            if (count > 0 && !file.write(chunk.data(), count))
                return false;
            if (status != HPDF_OK)
                return status == HPDF_STREAM_EOF;
        }
    });
}
