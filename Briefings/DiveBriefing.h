#pragma once

#include "Briefings/SiteBriefing.h"

// The briefing of one dive on one day: the conditions, the plan and the divers, with a copy of the site as it
// was then. Like SiteBriefing in everything else.
class DiveBriefing final : public BaseObject {
public:
    // A new briefing, made now, for a dive at the time `date` where the clocks are ahead of UTC by the
    // offset.
    DiveBriefing(const NN<SiteBriefing>& site, double date, double utcOffset);
    static PN<DiveBriefing> fromDictionary(const PN<BaseDictionary>& dictionary);
    static PN<DiveBriefing> withRecord(const PN<BaseDictionary>& record);

    const NN<BaseDictionary>& record() const { return record_; }

    NN<BaseString> id() const;
    double modified() const;
    PN<SiteBriefing> site() const; // the briefing's own; null when it holds none
    void setModified(double time) { record_->setObjectForKey(time, "modified"); }
    void setBriefer(const PN<BaseObject>& name) { record_->setObjectForKey(name, "briefer"); }
    // A plan of the engine's own, as PlansLibrary keeps it.
    void setPlan(const PN<BaseDictionary>& computationParameters, const PN<BaseDictionary>& diveParameters);

    // What lists show.
    NN<BaseDictionary> header() const;
    NN<BaseDictionary> validate() const;

    // BaseObject
    LiteralString getClass() const override;

private:
    explicit DiveBriefing(const NN<BaseDictionary>& record) : record_(record) {}
    template <class T, class... Arguments>
    friend Owned<T> makeObject(Arguments&&...);

    const Owned<BaseDictionary> record_;
};

// The deepest level of a plan of the engine's own, in metres; 0 when it can't be read.
double planMaxDepth(const PN<BaseDictionary>& plan);
