#pragma once

#include "Core/Utility/BaseArray.h"
#include "Core/Utility/BaseDictionary.h"

// A dive site: a dictionary with everything about the place, from its position to its sketches, as the
// library stores it and devices exchange it. It is open: keys that nobody here knows stay. Used by one thread
// at a time.
//
// Metres, degrees Celsius, seconds, degrees of latitude and longitude. Most words are codes of a vocabulary
// (BriefingVocabulary.h). `validate` knows every key and its limits.
class SiteBriefing final : public BaseObject {
public:
    static constexpr size_t longestName = 200; // bytes

    // A new site, made now.
    explicit SiteBriefing(const NN<BaseString>& name);
    // With a copy of the dictionary; null when that is no site with an identifier.
    static PN<SiteBriefing> fromDictionary(const PN<BaseDictionary>& dictionary);
    // The same with the dictionary itself, for records that nobody else holds.
    static PN<SiteBriefing> withRecord(const PN<BaseDictionary>& record);

    // The site itself, not a copy.
    const NN<BaseDictionary>& record() const { return record_; }

    NN<BaseString> id() const;
    NN<BaseString> name() const; // may be empty
    double modified() const;     // 0 when unknown
    void setName(const NN<BaseString>& name) { record_->setObjectForKey(name, "name"); }
    void setModified(double time) { record_->setObjectForKey(time, "modified"); }
    void assignNewId();          // for a copy
    static double currentTime(); // whole seconds, as all stamps have them

    // What lists show.
    NN<BaseDictionary> summary() const;
    // The files that the site shows, photos first. Each once; unsafe names are left out.
    NN<BaseStringArray> imageNames() const;
    // What is wrong, as {"photos.3.file": "not_a_file_name"} (Sketch/RecordChecks.h); empty for a site that
    // can be stored.
    NN<BaseDictionary> validate() const;

    // BaseObject
    LiteralString getClass() const override;

private:
    explicit SiteBriefing(const NN<BaseDictionary>& record) : record_(record) {}
    template <class T, class... Arguments>
    friend Owned<T> makeObject(Arguments&&...);

    const Owned<BaseDictionary> record_;
};
