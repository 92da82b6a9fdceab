#pragma once

#include "Briefings/BriefingTexts.h"
#include "Briefings/DiveBriefing.h"

// The document of a dive site, or of the briefing of one dive there. It lives for one request.
class DiveBriefingToPDF {
public:
    enum class Layout : uint8_t { Page, Slate }; // a slate is small and goes under water

    // The briefing may be null. The folder holds the record's pictures.
    DiveBriefingToPDF(const NN<SiteBriefing>& site, const PN<DiveBriefing>& briefing,
                      const NN<BaseString>& imagesDirectory, Layout layout, BriefingTexts::Units units);

    // Texts and pictures by the names of the layout's items, finished and in the user's language and units.
    // What is missing is left out.
    NN<BaseDictionary> makeContent() const;

    // Fills a layout (Resources/Templates) and writes the document under a free name in the folder. Answers
    // its path for the host; null, with a line in the log, when that fails. The logo, which may be null,
    // replaces that of the layout.
    PN<BaseString> renderPDF(const NN<BaseString>& templatePath, const NN<BaseString>& destinationFolder,
                             const PN<BaseString>& logoPath) const;

private:
    // BriefingContent.cpp
    std::string subtitle() const;
    NN<BaseDictionary> sketchContent(bool isMain) const;
    NN<BaseArray> keyFigures() const;
    void addPlanFigures(const NN<BaseArray>& figures) const;
    void addConditionFigures(const NN<BaseArray>& figures) const;
    std::string footer() const;

    // BriefingPages.cpp: the divers, the photos and what fits on a slate
    PN<BaseDictionary> rosterTable() const;
    PN<BaseDictionary> photosTable() const;
    std::string photoPlace(const PN<BaseDictionary>& photo) const;
    enum class RouteFigures : uint8_t { LeftOut, Shown };                  // how deep and how long it is
    std::vector<std::string> slateRoutes(RouteFigures routeFigures) const; // a line each
    std::vector<std::string> slateSignals() const;
    std::vector<std::string> slateHelp() const; // the oxygen and the radio channel
    std::vector<std::string> slatePhones() const;
    // The help comes above all else, so that no long text takes its room; routes and phones stand side by
    // side. The signals follow each other in one cell, or they alone would often fill a second page.
    void addSlateLines(const NN<BaseDictionary>& sections) const;

    const Owned<SiteBriefing> site_;
    const Owned<DiveBriefing> briefing_; // null for a site alone
    const Owned<BaseString> imagesDirectory_;
    const Layout layout_;
    const BriefingTexts::Units units_;

    const Owned<BaseDictionary> siteRecord_;
    const Owned<BaseDictionary> briefingRecord_; // these three may be null
    const Owned<BaseDictionary> plan_;
    const Owned<BaseDictionary> conditions_;
};

// What a briefing says, section by section, in the order that the site wants (BriefingSectionsTable.cpp). The
// briefing may be null.
NN<BaseArray> briefingSectionsTable(const PN<BaseDictionary>& site, const PN<BaseDictionary>& briefing,
                                    BriefingTexts::Units units, DiveBriefingToPDF::Layout layout);
// As much of a site's description as has room beside its sketch. The sections hold a longer one whole, and
// on a slate, which has no such place, any.
std::string briefingDescriptionBesideSketch(const PN<BaseDictionary>& site);
// "07:45", as clocks at the site show it.
std::string briefingClockTime(const PN<BaseDictionary>& briefing, double time, TextView pattern);
