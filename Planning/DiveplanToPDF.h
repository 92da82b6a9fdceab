#pragma once

#include "Core/Configuration/BaseLocalizationManager.h"
#include "Model/ComputationParameters.h"
#include "Model/ComputedDive.h"
#include "Model/DiveParameters.h"

// Prints a computed plan: a layout that the host supplies is filled with the schedules of the earlier dives
// of the day and of every variant of the plan, in two columns. Its fixed words are in the language that the
// request names, its quantities in the plan's units.
class DiveplanToPDF : public BaseObject {
public:
    DiveplanToPDF(const NN<ComputationParameters>& parameters, const NN<DiveParameters>& dive,
                  const NN<BaseDictionary>& results, const PN<BaseString>& languageCode);

    void setDestination(const PN<BaseString>& folder) { destination_ = folder; } // null: the temporary folder
    // The layout's folder is also where its fonts and pictures are. False when the file holds no layout.
    bool loadTemplate(const PN<BaseString>& path);
    // {"dive_schedules_pdf": path of the new file}; empty when it could not be written.
    NN<BaseDictionary> renderPDF() const;

    // What the layout's items show, by their names, in the thread's current units.
    virtual NN<BaseDictionary> buildContent() const;
    virtual NN<BaseString> documentTitle() const; // and the name of the file

protected:
    // What has no label, such as "Nitrox 32", stays as it is.
    NN<BaseString> label(const PN<BaseString>& key) const { return labels_->localizedString(key); }
    // "Dive 2 · after 1:30 at the surface" for the second dive of the day, index 1.
    NN<BaseString> diveHeader(uint32_t index) const;
    uint32_t previousDiveCount() const;

private:
    using Block = NN<BaseDictionary>; // rows of cells by the sections of the layout's tables

    // Its title, from the label of its variant.
    using BlockTitle = FunctionRef<NN<BaseString>(const NN<BaseString>& variant)>;
    Block buildDiveBlock(const PN<BaseObject>& encodedDive, BlockTitle title) const;
    void addScheduleHeader(const Block& block) const;
    void addScheduleValues(const ComputedDive& dive, const Block& block) const;
    // A row tells where a phase ends. But a change of gas on the way down or up is due where the phase
    // begins, and has a row of its own.
    enum class PhasePoint : uint8_t { Start, End };
    NN<BaseArray> scheduleRow(const Phase& phase, PhasePoint point) const;
    void addGasSections(const ComputedDive& dive, const Block& block) const;
    NN<BaseArray> cylinderRows(const ComputedDive& dive) const;
    NN<BaseArray> requirementRows(const ComputedDive& dive) const;
    static void addWarnings(const ComputedDive& dive, const Block& block);

    const Owned<BaseLocalizationManager> labels_;
    const Owned<ComputationParameters> parameters_;
    const Owned<DiveParameters> dive_;
    const Owned<BaseString> legends_;
    const Owned<BaseArray> plans_;         // encoded, as are the previous dives
    const Owned<BaseArray> previousDives_; // null, like the others, when the results have none
    Owned<BaseDictionary> template_;
    Owned<BaseString> destination_;
};
