/*
 * Writes dives as comma-separated text, a header and then one line per dive, handing each piece to
 * the caller's writer as soon as it is ready. lineOfDive turns a dive into its fields, in which a
 * missing number becomes an empty field. The first failed write stops all further output and makes
 * the result false.
 */
#include "DiveLog/Exchange/ExchangeFormats.h"
#include "DiveLog/Exchange/ExportText.h"

namespace {
// The columns must keep the order and number of `fields` in lineOfDive, as nothing else ties the
// two together.
constexpr char header[] =
    "number,date,time,utc_offset,site,place,country,latitude,longitude,max_depth_m,"
    "average_depth_m,duration_min,water_temperature_c,mode,gases,buddies,rating,notes\n";

// An empty field keeps the columns aligned and spares the reader a "nan".
NN<BaseString> numberField(double number, int decimals) {
    return std::isnan(number) ? BaseString::emptyString()
                              : BaseString::stringWithFormat("%.*f", decimals, number);
}

// Quoted after joining, so that the whole list stays one field even if a name contains a comma.
NN<BaseString> listField(const Owned<BaseArray>& texts, const char* separator) {
    return csvQuote(BaseString::stringByJoiningArray(texts, separator));
}

NN<BaseString> lineOfDive(const NN<BaseDictionary>& dive) {
    const auto text = [&](KeyRef key) { return csvQuote(textForKey(dive, key)); };
    const auto valueOf = [&](KeyRef key) { return BaseDictionary::numberForKey(dive, key); };
    const auto number = [&](KeyRef key, int decimals) { return numberField(valueOf(key), decimals); };
    const PN<BaseDictionary> entry = BaseDictionary::dictionaryForKey(dive, "entry");
    const Owned<BaseArray> gases = makeObject<BaseArray>(), buddies = makeObject<BaseArray>();
    for (const auto& cylinder : BaseDictionary::dictionariesForKey(dive, "cylinders"))
        gases->addObject(gasMixLabel(cylinder));
    for (const auto& buddy : BaseDictionary::stringsForKey(dive, "buddies"))
        buddies->addObject(buddy);
    // One element per column of the header. The duration is turned from seconds into whole
    // minutes, so 2750 s appear as 46.
    const NN<BaseString> fields[] = {
        number("number", 0),
        formatLocalDateTime(valueOf("start"), valueOf("utc_offset"), "%F"),
        formatLocalDateTime(valueOf("start"), valueOf("utc_offset"), "%R"),
        formatUTCOffset(valueOf("utc_offset")),
        text("site"),
        text("place"),
        text("country"),
        numberField(BaseDictionary::numberForKey(entry, "latitude"), 5),
        numberField(BaseDictionary::numberForKey(entry, "longitude"), 5),
        number("max_depth", 1),
        number("average_depth", 1),
        numberField(valueOf("duration") / 60, 0),
        number("water_temperature", 1),
        text("mode"),
        listField(gases, " "),
        listField(buddies, "; "),
        number("rating", 0),
        text("notes"),
    };
    FormatBuffer line;
    for (const NN<BaseString>& field : fields) {
        line.appendString(field);
        line.appendByte(',');
    }
    // Each field was followed by a comma; the last one goes. There is always one to remove, as the
    // number of fields is fixed.
    line.setLength(line.length() - 1);
    line.appendByte('\n');
    return line.makeString();
}
} // namespace

bool exportCSV(DiveSource dives, WritePiece write) {
    // The header goes out even when there are no dives.
    bool isWritten = write(header);
    dives([&](const NN<BaseDictionary>& dive) {
        const BaseAutoreleasePool pool;
        // After a failure the remaining dives are still visited, but the short circuit keeps their
        // lines from being built or written.
        isWritten = isWritten && write(lineOfDive(dive));
    });
    return isWritten;
}
