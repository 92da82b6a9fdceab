// What the log shows as a whole: lists, statistics and tags.

#include "Core/Utility/JSONParser.h"
#include "Core/Utility/TextFormat.h"
#include "DiveLog/DiveLogDatabase.h"

#include <map>
#include <set>
#include <vector>

namespace {
// The result becomes part of the SQL text, so a name from outside only selects one of these fixed
// orders. No name, or an unknown one, gives the newest first.
LiteralString orderNamed(const PN<BaseString>& name) {
    // Dives without the value come last in each order. SQLite takes NULL for the smallest value,
    // so that "coldest", which ascends, needs NULLS LAST, while "warmest" gets it from DESC. Equal
    // values are ordered by the newest start.
    constexpr struct {
        std::string_view name;
        LiteralString order;
    } orders[] = {
        {"duration", "duration IS NULL, duration DESC, start DESC"},
        {"depth", "max_depth IS NULL, max_depth DESC, start DESC"},
        {"coldest", "coalesce(bottom_temperature, water_temperature) ASC NULLS LAST, start DESC"},
        {"warmest", "coalesce(bottom_temperature, water_temperature) DESC, start DESC"},
        {"deco", "deco_duration IS NULL, deco_duration DESC, start DESC"},
    };
    for (const auto& order : orders)
        if (name && name->text() == order.name)
            return order.order;
    return "start DESC";
}

// SQLite's functions for texts end at a zero byte, and what is left would match other dives.
bool isWhole(const NN<BaseString>& text) {
    return text->text().find('\0') == std::string_view::npos;
}

NN<BaseString> escapeLikePattern(const NN<BaseString>& text) {
    // The backslash must be doubled first, or those put before "%" and "_" would be doubled too.
    // "5_m%" becomes "5\_m\%", which is right only in a LIKE with ESCAPE '\'.
    return text->stringByReplacingOccurrencesOfString("\\", "\\\\")
        ->stringByReplacingOccurrencesOfString("%", "\\%")
        ->stringByReplacingOccurrencesOfString("_", "\\_");
}

// The texts of a filter as one JSON value, so that any number of them fits into a query; null without any.
PN<BaseString> textsForFilter(const PN<BaseDictionary>& filters, KeyRef key,
                              FunctionRef<NN<BaseString>(const NN<BaseString>&)> convert) {
    const std::vector<Owned<BaseString>> texts = BaseDictionary::stringsForKey(filters, key);
    // Null leaves the condition out of the query. It differs from "[]", which results when none of
    // the texts is whole and which no dive matches.
    if (texts.empty())
        return nullptr;
    const auto converted = makeObject<BaseArray>();
    for (const Owned<BaseString>& text : texts)
        if (isWhole(text))
            converted->addObject(convert(text));
    return BaseObject::toStringWithFormat(converted, TextFormat::storedJSON);
}
} // namespace

PN<BaseArray> DiveLogDatabase::search(const PN<BaseString>& text, int64_t offset, int64_t limit,
                                      const PN<BaseDictionary>& filters) const {
    const auto summaries = makeObject<BaseArray>();
    // An empty list and not null, which would mean that the log can't be read.
    if (text && !isWhole(text.nonNull()))
        return summaries;
    // The keyboards of phones add a space to a word that they complete.
    const PN<BaseString> sought = text ? PN<BaseString>(text->stringByTrimmingWhitespace()) : nullptr;
    // SQLite's LIKE ignores case only for ASCII letters, so accents and case are removed here:
    // "Étang" is sought as "%etang%". A text of nothing but spaces gives the empty pattern, with
    // which the query skips this condition.
    const NN<BaseString> pattern =
        sought && sought->length()
            ? BaseString::stringWithFormat(
                  "%%%S%%", escapeLikePattern(sought->stringByRemovingDiacritics()->lowercaseString()))
            : BaseString::emptyString();
    const auto number = [&](KeyRef key, double defaultValue) {
        return BaseDictionary::numberForKey(filters, key, defaultValue, BaseObject::NumberTexts::Accept);
    };
    // The column holds tags as "|wreck|deep|". With the bars in the pattern only whole tags match:
    // "%|deep|%" doesn't find "|deepwater|".
    const PN<BaseString> tags = textsForFilter(filters, "tags", [](const NN<BaseString>& tag) {
        return BaseString::stringWithFormat("%%|%S|%%", escapeLikePattern(tag));
    });
    // Modes are compared with IN and not with LIKE, so they must not be escaped.
    const PN<BaseString> modes =
        textsForFilter(filters, "modes", [](const NN<BaseString>& mode) { return mode; });
    // Null means that the filter wasn't given. A given false is a condition of its own and asks
    // for the dives without a computer, or below without photos.
    const PN<BaseObject> computer = BaseDictionary::knownObjectForKey(filters, "computer");
    const PN<BaseObject> photos = BaseDictionary::knownObjectForKey(filters, "photos");

    // Only the conditions that are asked for: a log whose upgrade has failed may lack their columns.
    const NN<BaseString> query = BaseString::stringWithFormat(
        "SELECT summary FROM dives WHERE (?1='' OR search_text LIKE ?1 ESCAPE '\\') AND start>=?2 AND "
        "start<=?3 AND max_depth>=?4 AND max_depth<=?5%s%s%s%s",
        tags ? " AND EXISTS (SELECT 1 FROM json_each(?6) WHERE tags LIKE value ESCAPE '\\')" : "",
        modes ? " AND coalesce(mode, 'OPEN_CIRCUIT') IN (SELECT value FROM json_each(?7))" : "",
        computer ? " AND coalesce(has_computer, 0)=?8" : "",
        photos ? " AND (coalesce(photo_count, 0)>0)=?9" : "");
    // Binds all eleven values by number, even those whose condition was left out. An end therefore
    // has to use ?11, since SQLite knows parameters only up to the highest number in the text.
    const auto find = [&](const NN<BaseString>& end, int64_t first, int64_t second) {
        return SQLWrapper::executeQuery(
            connection_, query->stringByAppendingString(end), pattern, number("from", -1e18),
            number("to", 1e18), number("min_depth", -1), number("max_depth", 1e9), tags, modes,
            BaseObject::boolValue(computer), BaseObject::boolValue(photos), first, second,
            [&](const PN<BaseString>& summary) {
                summaries->addObject(asBaseDictionary(JSONParser::parseString(summary)));
            });
    };
    // SQLite takes a negative LIMIT as none at all, so that -1 would return the whole log.
    offset = std::max<int64_t>(offset, 0);
    limit = std::max<int64_t>(limit, 0);
    if (find(BaseString::stringWithFormat(" ORDER BY %s LIMIT ?10 OFFSET ?11",
                                          orderNamed(BaseDictionary::stringForKey(filters, "sort"))),
             limit, offset))
        return summaries;

    // A dive in a damaged part of the file ends the query. One by one the others are found, the latest first.
    summaries->removeAllObjects();
    std::vector<int64_t> ids;
    if (!SQLWrapper::executeQuery(connection_, "SELECT id FROM dives ORDER BY start DESC"_S,
                                  [&](int64_t id) { ids.push_back(id); }))
        return nullptr;
    for (const int64_t id : ids) {
        if (BaseArray::count(summaries) >= limit)
            break;
        // The result is ignored on purpose: a failure concerns this dive alone, which is then left
        // out. The filters still apply, so a dive that doesn't match adds nothing.
        find(" AND id=?10 LIMIT ?11"_S, id, 1);
        // Does the work of OFFSET: with an offset of 2 the first two matches are removed again and
        // the third stays. When the dive added nothing, the list is empty here and the offset
        // isn't used up.
        if (offset > 0 && summaries->removeLastObject())
            --offset;
    }
    return summaries;
}

NN<BaseDictionary> DiveLogDatabase::statistics() const {
    // The column names of the queries become the keys of the result, so an "AS" below can't be
    // renamed without changing what callers get.
    const auto rows = [&](const NN<BaseString>& query) {
        PN<BaseArray> found;
        SQLWrapper::executeQuery(connection_, query, &found);
        return found;
    };
    const auto row = [&](const NN<BaseString>& query) {
        PN<BaseDictionary> found;
        SQLWrapper::executeQuery(connection_, query, &found);
        return found;
    };
    int64_t dives = 0;
    double totalTime = 0, averageMaxDepth = 0;
    // In SQLite the sum of no rows is NULL; coalesce makes it 0 for an empty log.
    SQLWrapper::executeQuery(connection_, "SELECT count(*), coalesce(sum(duration), 0) FROM dives"_S, &dives,
                             &totalTime);
    // Dives with an unknown depth or one of 0 don't lower the average: 30, 0 and 20 m give 25 m.
    SQLWrapper::executeQuery(connection_, "SELECT coalesce(avg(max_depth), 0) FROM dives WHERE max_depth>0"_S,
                             &averageMaxDepth);
    // Years follow the local clock of the dive: one that starts on 31 December at 23:30 UTC with a
    // "utc_offset" of 3600 counts for the next year. Of sites with equally many dives, the one
    // visited last comes first.
    return BaseDictionary::dictionaryWithKeysAndValues({
        {"dives", dives},
        {"total_time", totalTime},
        {"years", rows("SELECT CAST(strftime('%Y', start+coalesce(utc_offset, 0), 'unixepoch') AS INTEGER) "
                       "AS year, count(*) AS dives, sum(duration) AS total_time FROM dives GROUP BY year "
                       "ORDER BY year DESC"_S)},
        {"sites", rows("SELECT site, count(*) AS dives FROM dives WHERE site IS NOT NULL AND site<>'' GROUP "
                       "BY site ORDER BY dives DESC, max(start) DESC LIMIT 5"_S)},
        {"average_max_depth", averageMaxDepth},
        {"deepest", row("SELECT uuid, max_depth FROM dives WHERE max_depth IS NOT NULL ORDER BY max_depth "
                        "DESC LIMIT 1"_S)},
        {"longest", row("SELECT uuid, duration FROM dives WHERE duration IS NOT NULL ORDER BY duration DESC "
                        "LIMIT 1"_S)},
        {"coldest", row("SELECT uuid, water_temperature FROM dives WHERE water_temperature IS NOT NULL ORDER "
                        "BY water_temperature ASC LIMIT 1"_S)},
    });
}

NN<BaseArray> DiveLogDatabase::tags() const {
    std::map<std::string, int64_t, std::less<>> counts;
    // The comparison also drops rows whose tags are NULL, as it isn't true for them.
    SQLWrapper::executeQuery(connection_, "SELECT tags FROM dives WHERE tags<>''"_S,
                             [&](const NN<BaseString>& text) {
                                 // Counts a tag once for each dive, even if the dive repeats it.
                                 // The views point into the strings of "parts", so they must not
                                 // be used beyond this call.
                                 std::set<std::string_view> tags; // of one dive
                                 const NN<BaseStringArray> parts = text->componentsSeparatedByString("|");
                                 // The outer bars yield empty parts: "|wreck|deep|" splits into
                                 // "", "wreck", "deep" and "".
                                 for (const auto& tag : BaseStringArray::items(parts))
                                     if (tag->length() && tags.insert(tag->text()).second)
                                         ++counts.try_emplace(std::string(tag->text())).first->second;
                             });
    std::vector<std::pair<std::string, int64_t>> sorted(counts.begin(), counts.end());
    // The map delivers the tags in the order of their bytes, and the stable sort keeps it among
    // equals: cave 3, deep 5 and wreck 3 become deep, cave, wreck.
    std::stable_sort(sorted.begin(), sorted.end(),
                     [](const auto& a, const auto& b) { return a.second > b.second; });
    const auto tags = makeObject<BaseArray>();
    for (const auto& [tag, dives] : sorted)
        tags->addObject(BaseDictionary::dictionaryWithKeysAndValues(
            {{"tag", BaseString::stringWithText(tag)}, {"dives", dives}}));
    return tags;
}
