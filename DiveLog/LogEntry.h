#pragma once

#include "Core/Utility/BaseArray.h"
#include "Core/Utility/BaseDictionary.h"

// A dive of the log: a dictionary, whose JSON text is what the database, the host, synchronising and archives
// share. It is open: whoever changes a dive keeps the keys that he doesn't know. Used by one thread at a
// time.
//
// Times in s since 1970 (UTC), durations in s, depths and altitudes in m, pressures in bar, volumes in l,
// temperatures in °C, positions in degrees; gases, gradient factors and CNS are fractions. A dive has
// - "uuid" and "start" always; "created" and "modified" in whole seconds; "number", from 1; "utc_offset",
//   what local time is ahead of UTC
// - "duration", "max_depth", "average_depth", "site", "place", "country", "altitude", "entry" and "exit"
//   {"latitude", "longitude"}
// - "water" and "mode" (Model/LogNames.h), "atmospheric", "water_temperature" (the lowest),
//   "bottom_temperature", "air_temperature", "visibility"
// - "deco_model", "gf_low", "gf_high", "setpoint_low", "setpoint_high", "bailout", "cns_start", "cns_end"
// - "plan": what was planned, with its "max_depth" and "run_time"
// - "computer" {"model", "serial", "firmware", "fingerprint"}: what recorded the dive
// - "cylinders" [{"name", "volume", "working_pressure", "begin_pressure", "end_pressure", "oxygen", "helium",
//   "role": "bottom", "deco", "diluent" or "bailout"}]
// - "samples" [{"t", "depth", "temperature", "gas", …}] in the order of time, "gas" being an index of
//   "cylinders"
// - "buddies", "guide", "dive_centre", "suit", "equipment", "weights", "rating", "tags", "notes"
// - "photos" [{"uuid", "file", "caption", "is_cover", "latitude", "longitude"}], and "removed_photos", the
//   identifiers of those that must not come back
class LogEntry final : public BaseObject {
public:
    static const char className[];

    // A new dive with an identifier of its own, created now. It has no start yet.
    LogEntry();

    // With a copy of the dictionary. Null when that is no dive: it needs an identifier and a start.
    static PN<LogEntry> entryWithDictionary(const PN<BaseDictionary>& dictionary);
    // The dive of a JSON text, such as a row of the log holds; null when it is none.
    static PN<LogEntry> entryWithText(const PN<BaseString>& text);

    // Conversions. They know dictionaries only, and change none that they are given.
    //
    // The keys of a dive that a dive computer recorded, without those of the log: a new LogEntry takes them
    // all. `computer` is {"model", "serial", "firmware"}; the offset is that of the computer's clock, for
    // records that don't tell their own. Null when the record has no start.
    static PN<BaseDictionary> fromComputerDive(const NN<BaseDictionary>& record,
                                               const PN<BaseDictionary>& computer, double deviceUTCOffset);
    // A stored dive with what the computer knows better, from the result above. What the diver has entered
    // stays: identity, notes, photos, positions, names and roles of cylinders. So does all that the record
    // doesn't tell, such as pressures without a transmitter.
    static NN<BaseDictionary> mergeComputerData(const NN<BaseDictionary>& stored,
                                                const NN<BaseDictionary>& converted);
    // By which a computer's dive is known again; null for another dive.
    static PN<BaseString> fingerprintOf(const NN<BaseDictionary>& dive);
    // Gives cylinders that were typed without the computer's gases, in the order in which they are
    // `recorded`, those that the dive's samples name by their number.
    static void addRecordedGases(const NN<BaseDictionary>& dive, const PN<BaseArray>& recorded);
    // The keys of a dive that followed a plan {"computation_parameters", "dive_parameters"}. Without a run
    // time (NaN) it is the sum of the steps. Null when the plan can't be read.
    static PN<BaseDictionary> divePlan(const PN<BaseDictionary>& plan, double runTime = NAN);

    // The dive itself, not a copy.
    const NN<BaseDictionary>& dictionary() const { return dictionary_; }
    // A copy for other devices and archives, with the times at which its keys changed last. All others
    // mustn't see these; they come out of a dictionary or text that a dive is made of.
    NN<BaseDictionary> version() const;
    NN<BaseString> storedText() const; // JSON with sorted keys, and with the times unless all are "modified"

    NN<BaseString> uuid() const;
    int64_t number() const; // 0 for none yet, and for what can't be one
    NN<BaseString> site() const;
    double start() const;
    double duration() const;
    double maxDepth() const; // that of the samples when the dive doesn't tell
    double modified() const;
    NN<BaseArray> photos() const; // the dive's own; an empty one when it has none

    void setNumber(int64_t number) { dictionary_->setObjectForKey(number, "number"); }
    void setStart(double start) { dictionary_->setObjectForKey(start, "start"); }
    void setModified(double time) { dictionary_->setObjectForKey(time, "modified"); }
    // For every change made on this device: "modified" is now, yet later than that of the version it was made
    // on, since another device's clock may be ahead. The keys that differ from that one have changed now; an
    // empty text or list is none. Null for a new dive.
    void markChanged(const PN<LogEntry>& stored);
    // The earliest "modified" of what follows a version: another device's merge of it, and a change, which is
    // later than any such merge.
    static double timeOfMerge(double modified);
    static double timeOfChange(double modified) { return timeOfMerge(timeOfMerge(modified)); }
    static double currentTime(); // whole seconds
    // One dive from two versions of it: each key, and each photo, is as it was changed last, also when that
    // was its removal. A list is one value. Photos in "removed_photos" of either are gone. Where the two
    // don't go together, or the later version was made from the other, it counts. Answers one of them,
    // `other` when they are equal, or a new one with a later "modified". Of two changes at the same time that
    // of the later version counts, and of two that are equally late the first.
    static NN<LogEntry> merge(const NN<LogEntry>& version, const NN<LogEntry>& other);
    // Whether it tells when its keys changed last. Otherwise all of them did at its "modified".
    bool tellsTimes() const { return static_cast<bool>(times_); }
    // Whether it is the same version as another one, but for what a store has added.
    bool hasTimesOf(const NN<LogEntry>& other) const;

    // What is wrong, as {"cylinders.0.helium": "out_of_range"}; empty for a dive that can be stored.
    NN<BaseDictionary> validate() const;
    // Leaves out what validate() would refuse, but for the start: a dive that a computer recorded is worth
    // more than an odd reading. Samples come in the order of time, also after the clock has jumped.
    void dropInvalidValues();
    // What searches look through: a line for each text, without diacritics, in lower case.
    NN<BaseString> searchText() const;
    // What lists show: the main keys, "profile" (up to 48 depths), "photo_count", "cover" and the differences
    // from the plan. It is stored with the dive: one that is there already keeps its old summary until it is
    // written again.
    NN<BaseDictionary> listSummary() const;
    // {"max_depth", "run_time", "depth_difference", "run_time_difference", "matches"} for a dive with a plan
    // that a computer recorded; else null.
    PN<BaseDictionary> planComparison() const;
    // What follows from the records and is never stored: average depth, highest ppO2, stops, gas used, CNS
    // and OTU. With the dive before this one also the surface interval and the CNS that it left.
    NN<BaseDictionary> computedValues(const PN<LogEntry>& previous = nullptr) const;
    // The CNS with which it ended: recorded or computed.
    double endCNS(const PN<LogEntry>& previous = nullptr) const;
    // NaN outside the dive, and when nothing is known.
    double depthAtTime(double time) const;
    // The tags that the host offers: [{"group", "tags"}].
    static NN<BaseArray> tagGroups();

    // BaseObject
    LiteralString getClass() const override;

private:
    static bool isDive(const PN<BaseDictionary>& dictionary);
    explicit LogEntry(const NN<BaseDictionary>& dictionary); // which becomes the dive's own
    NN<BaseDictionary> times() const;
    template <class T, class... Arguments>
    friend Owned<T> makeObject(Arguments&&...);

    const Owned<BaseDictionary> dictionary_;
    Owned<BaseDictionary> times_; // see LogEntryVersions.cpp; null when all keys changed at "modified"
};
