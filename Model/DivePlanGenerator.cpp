/*
 * Turns one dive and its settings into a list of labelled plans with summaries, and finds the
 * longest bottom time that nothing speaks against. The constructor does all the computing: first
 * the gas to keep in reserve for each level, because the gas planning of the later plans reads it,
 * then the plan itself, then its variants. What compute() returns goes through addPlan(), which
 * keeps plans and summaries in step and remembers the first blocking issue. The search for the
 * bottom time is static: it builds a whole generator for each time it tries and looks at that one
 * issue.
 */
#include "Model/DivePlanGenerator.h"

#include "Core/Configuration/BaseLocalizationManager.h"

namespace {
NN<BaseString> localized(const NN<BaseString>& key) {
    return BaseLocalizationManager::localize(key);
}
} // namespace

// The plans are made from a copy of the dive, while the parameters stay those of the caller. Code
// in here must therefore not change the parameters; computerWith() is the way to compute with
// others.
DivePlanGenerator::DivePlanGenerator(const NN<ComputationParameters>& parameters,
                                     const NN<DiveParameters>& dive)
    : ComputableDiveObjectAbstract(parameters, copyOf(*dive)) {
    BaseAutoreleasePool pool;
    computePlans();
}

// The plans

void DivePlanGenerator::computePlans() {
    // DiveMode::Bailout isn't the closed circuit here: such a dive is labelled as a normal one and
    // gets the plans with lost gases, not those of a bailout.
    const bool isClosedCircuit = dive_->getDiveMode() == DiveMode::ClosedCircuitRebreather;
    computeLevelGasFigures();
    // The plan has to be added before its variants: getPlans() promises it at index 0, and its own
    // blocking issue goes before those of the variants.
    addPlan(Role::Plan, compute(*computer_, dive_), localized(isClosedCircuit ? "CCR"_S : "NORMAL"_S));

    const double extraDepth = dive_->getContingencyDepth();
    const double extraTime = dive_->getContingencyTime();
    // An extra of zero makes no plan, so these two calls need no check. With 3 m and 180 s they
    // give "+ 3 m" and "+ 3 min". The combined call does need one, since with one extra at zero it
    // would repeat a plan.
    computeContingencyPlan(extraDepth, 0);
    computeContingencyPlan(0, extraTime);
    if (extraDepth > 0 && extraTime > 0)
        computeContingencyPlan(extraDepth, extraTime);

    PN<SaturationComputer> fullGradient; // only Bühlmann's models have gradient factors
    if (dive_->isContingencyGF100() && isZH16(parameters_->getDecompressionModel())) {
        // Factors of 1 allow the full 100 per cent of the model's limits. The computer is kept
        // because the loop needs it again for the second bailout below.
        fullGradient = computerWith([](auto& parameters) { parameters.setGradientFactors(1, 1); });
        addPlan(Role::Variant, compute(*fullGradient, dive_),
                isClosedCircuit ? BaseString::stringWithFormat("%S - GF100", localized("CCR"_S)) : "GF100"_S);
    }
    if (!isClosedCircuit)
        return computeLostGasPlans();
    computeBailoutPlan();
    if (fullGradient)
        addPlan(Role::Bailout, worstExit(*fullGradient),
                BaseString::stringWithFormat("%S - GF100", localized("Bailout"_S)));
}

// After the earlier dives of the series, and with its gas planning when the plan has cylinders.
NN<ComputedDive> DivePlanGenerator::compute(SaturationComputer& computer,
                                            const NN<DiveParameters>& dive) const {
    // The cylinders and the settings are those of dive_, even when the dive passed in is a
    // variant, so the variants are measured against what the diver means to carry.
    const NN<ComputedDive> plan = computer.computeDive(dive);
    if (BaseArray::count(dive_->getCylinders()) > 0)
        plan->setGasPlanning(computeGasPlanning(*plan, dive_->getCylinders(), rockBottom_,
                                                GasPlanningSettings(*parameters_, *dive_)));
    return plan;
}

// The parameters are the caller's, so the change is made on a copy. It counts for the earlier dives too.
NN<SaturationComputer>
DivePlanGenerator::computerWith(FunctionRef<void(ComputationParameters&)> change) const {
    // The copy is made by way of the stored form, so it holds what the dictionary holds.
    // computeDives() has to run on the new computer before it is given the planned dive, or that
    // dive would start without the earlier ones.
    const auto parameters = makeObject<ComputationParameters>();
    parameters->decodeFromDictionary(parameters_->encodeToDictionary());
    change(*parameters);
    auto computer = makeObject<SaturationComputer>(parameters);
    computer->computeDives();
    return computer;
}

// A null plan is passed over without a trace. It comes from worstExit() when the dive has no
// levels.
void DivePlanGenerator::addPlan(Role role, const PN<ComputedDive>& plan, const NN<BaseString>& identifier) {
    if (!plan)
        return;
    plan->setIdentifier(identifier);
    if (!blockingIssue_)
        blockingIssue_ = blockingIssueOf(*plan, role);
    // Both lists grow by one here and nowhere else, so index n means the same plan in either.
    summaries_->addObject(getDiveSummary(*plan, parameters_->getUnitsMode()));
    plans_->addObject(plan);
}

void DivePlanGenerator::computeContingencyPlan(double extraDepth, double extraTime) {
    BaseAutoreleasePool pool;
    FormatBuffer label;
    if (extraDepth > 0) {
        // Depths are metres and times are seconds inside, and only the label converts them: 3 m
        // become 9.8 ft and read "+ 10 ft".
        if (parameters_->getUnitsMode() == UnitsMode::Imperial)
            label.appendFormat("+ %.0f ft", extraDepth / foot);
        else
            label.appendFormat("+ %.0f m", extraDepth);
        if (extraTime > 0)
            label.appendByte('/');
    }
    if (extraTime > 0)
        label.appendFormat("+ %.0f min", extraTime / 60);

    // The deepest level is changed in place below, so it must belong to a copy. Otherwise the next
    // variant would start from a dive that is already deeper or longer.
    const NN<DiveParameters> dive = copyOf(*dive_);
    const PN<DiveInstruction> deepest = dive->getDeepestInstruction();
    if (!deepest || !(extraDepth > 0 || extraTime > 0))
        return;
    // Only the deepest level gets the extras. For 20 min at 45 m and 10 min at 20 m, 3 m more
    // means 48 m and still 20 m.
    deepest->setDepth(deepest->getDepth() + extraDepth);
    deepest->setDuration(deepest->getDuration() + extraTime);
    addPlan(Role::Variant, compute(*computer_, dive), label.makeString());
}

// The dive that goes up after its first levels.
NN<DiveParameters> DivePlanGenerator::diveUpToLevel(uint32_t count) const {
    // Both callers keep the count between 1 and the number of levels. With levels at 60 m and 45
    // m, a count of 1 leaves the dive that goes up from 60 m.
    const NN<DiveParameters> dive = copyOf(*dive_);
    const NN<DiveParameters::Instructions> levels = dive->getLevels();
    levels->setCount(count);
    dive->setLevels(levels);
    return dive;
}

// A problem may come up at the end of any level.
void DivePlanGenerator::computeLevelGasFigures() {
    // Without cylinders compute() does no gas planning, so nothing would read the figures.
    if (!BaseArray::count(dive_->getCylinders()) || dive_->getDiveMode() == DiveMode::ClosedCircuitRebreather)
        return;
    const GasPlanningSettings settings(*parameters_, *dive_);
    const uint32_t levelCount = BaseArray::count(dive_->getLevels());
    for (uint32_t count = 1; count <= levelCount; ++count) {
        BaseAutoreleasePool pool;
        // The computer is asked directly instead of through compute(), which would do a gas
        // planning with figures that are still being gathered. The pool of each pass keeps the
        // temporary objects of many levels from piling up.
        accumulateRockBottom(*computer_->computeDive(diveUpToLevel(count)), settings, rockBottom_);
    }
}

// Bailing out

void DivePlanGenerator::computeBailoutPlan() {
    const NN<BaseString> label = localized("Bailout"_S);
    // This relies on the order of the enumerators: whatever stands up to ThalmannVVal79 computes
    // its own way out. A new model has to be put on the right side of it.
    if (parameters_->getDecompressionModel() <= DecompressionModel::ThalmannVVal79)
        return addPlan(Role::Bailout, worstExit(*computer_), label);
    // The other models know only the closed circuit.
    const auto buhlmann =
        computerWith([](auto& parameters) { parameters.setDecompressionModel(DecompressionModel::ZH16C); });
    const PN<ComputedDive> plan = worstExit(*buhlmann);
    const auto [low, high] = parameters_->getGradientFactors();
    // The note has to be there before addPlan() makes the summary. Rounding matters as 0.29 * 100
    // is slightly less than 29 and would be cut to 28.
    if (plan)
        plan->addIssue({.severity = ValidationSeverity::Info,
                        .code = IssueCode::BailoutWithBuhlmann,
                        .value = BaseString::stringWithFormat("(GF %d/%d)", std::lround(low * 100),
                                                              std::lround(high * 100))});
    addPlan(Role::Bailout, plan, label);
}

namespace {
// Takes the maximum for each gas by itself, so the result may mix several dives: needs of 3000 and
// 500 in one and 2000 and 900 in another give 3000 and 900.
NN<RequiredGasVolumes> mostOfEachGas(const NN<ComputedDives>& dives) {
    std::map<std::string, PN<RequiredGasVolume>> most; // by the name of the gas
    for (const auto& dive : ComputedDives::items(dives))
        for (const auto& required : RequiredGasVolumes::items(dive->getGasRequired())) {
            // A name that is new to the map gets an empty entry here, which the next line fills.
            PN<RequiredGasVolume>& entry = most[std::string(required->getGasBlend()->getName()->text())];
            if (!entry || required->getVolume() > entry->getVolume())
                entry = required;
        }
    const NN<RequiredGasVolumes> result = makeObject<RequiredGasVolumes>();
    for (const auto& [name, required] : most)
        result->addObject(required);
    result->sort();
    return result;
}
} // namespace

// The loop may fail at the end of each level. Worst is to have no way out, then to lack gas; of equally bad
// exits the one that needs the most counts.
PN<ComputedDive> DivePlanGenerator::worstExit(SaturationComputer& computer) const {
    // Tuples compare from left to right, and false is less than true. An exit that lacks gas is
    // thus worse than one that has enough, however much the latter needs; the volume decides only
    // between exits with equal flags.
    const auto badnessOf = [this](const ComputedDive& exit) {
        const bool lacksGas = std::ranges::any_of(exit.getIssues(), [](const DiveIssue& issue) {
            return issue.code == IssueCode::BailoutInsufficient;
        });
        const bool lacksCylinder = static_cast<bool>(blockingIssueOf(exit, Role::Bailout));
        return std::tuple(!exit.isComputed(), lacksGas, lacksCylinder,
                          exit.getRequiredVolumeForGases(dive_->getGasBlendsAvailable()));
    };
    PN<ComputedDive> worst;
    const auto exits = makeObject<ComputedDives>();
    // Runs from the last level to the first, and an equal exit replaces the one found before, so
    // among equals the earliest level wins. Without levels the result is null.
    for (uint32_t count = BaseArray::count(dive_->getLevels()); count > 0; --count) {
        const NN<DiveParameters> dive = diveUpToLevel(count);
        dive->setDiveMode(DiveMode::Bailout);
        const NN<ComputedDive> exit = compute(computer, dive);
        if (!worst || badnessOf(*exit) >= badnessOf(*worst))
            worst = exit;
        exits->addObject(exit);
    }
    if (worst && !worst->isComputed())
        exits->removeAllObjects(); // nobody knows what a way out needs that there isn't
    // The worst exit keeps its own profile and issues, but the gas it asks for is the most that
    // any of the exits needs. This must wait until the comparing is over, as badnessOf() reads the
    // volumes.
    if (worst)
        worst->setGasRequired(mostOfEachGas(exits));
    return worst;
}

// Losing gases

void DivePlanGenerator::computeLostGasPlans() {
    // What can be lost are the decompression gases and the travel gases, each once, less those
    // breathed at the bottom: without a bottom gas there would be no dive to plan.
    const auto gases = makeObject<GasManager>(parameters_, dive_);
    const NN<GasBlends> bottomGases = gases->bottomGases();
    const NN<GasBlends> candidates = gases->decoGases();
    for (const auto& gas : GasBlends::items(gases->travelGases()))
        candidates->addObjectIfAbsent(gas);
    for (const auto& gas : GasBlends::items(bottomGases))
        candidates->removeObject(gas);

    const auto computeWith = [&](const NN<GasBlends>& available, const NN<BaseString>& identifier) {
        const NN<DiveParameters> dive = copyOf(*dive_);
        dive->setGasBlendsAvailable(available); // levels that name the lost gas choose another one
        addPlan(Role::Variant, compute(*computer_, dive), identifier);
    };
    for (const auto& lost : GasBlends::items(candidates)) {
        BaseAutoreleasePool pool;
        // Each loss starts from a new list, so that it doesn't carry over to the next: Air, EAN 50
        // and Oxygen give one plan without oxygen and one without EAN 50.
        const NN<GasBlends> available = copyOf(*dive_->getGasBlendsAvailable(), CopyMode::Shared);
        available->removeObject(lost);
        computeWith(available, BaseString::stringWithFormat("(-) %S", localized(lost->getName())));
    }
    // With a single candidate, losing all of them is the plan that the loop has just made.
    if (BaseArray::count(candidates) >= 2)
        computeWith(bottomGases, localized("ALL_DECO_GAS_LOST"_S));
}

// The result

NN<BaseDictionary> DivePlanGenerator::getResultDictionary() const {
    const NN<BaseDictionary> result = getParametersDescription();
    BaseSerializableModuleAbstract::encodeArray(plans_, result, "dive_plans");
    result->setObjectForKey(summaries_, "dive_plan_summaries");
    return result;
}

// The longest bottom time

namespace {
// The mode counts as much as the name of the gas: oxygen that feeds the loop isn't oxygen breathed
// off it.
bool isBreathed(const ComputedDive& plan, const PN<BaseString>& gas, BreathingMode mode) {
    for (const auto& phase : Phases::items(plan.getPhases()))
        if (phase->getMode() == mode && BaseObject::isEqualObjects(phase->getGasBlend()->getName(), gas))
            return true;
    return false;
}
} // namespace

// What keeps a plan from being dived, by the first of its issues that does so. Most of them count for the
// plan itself only, not for its variants.
PN<BaseDictionary> DivePlanGenerator::blockingIssueOf(const ComputedDive& plan, Role role) {
    const auto blocks = [](const char* kind, const PN<BaseString>& gas = nullptr) {
        return BaseDictionary::dictionaryWithKeysAndValues({{"kind", kind}, {"gas", gas}});
    };
    // "NONE" also stands for a dive that nothing limits. In the answer of computeMaxBottomTime()
    // the time tells them apart: 0 for a dive refused from the start, 180 for no limit.
    if (!plan.isComputed() && role == Role::Plan)
        return blocks("NONE");
    // A refused way out counts only if there is a gas planning, that is, if the diver has listed
    // cylinders.
    if (!plan.isComputed() && role == Role::Bailout && plan.getGasPlanning())
        return blocks("BAILOUT");
    for (const DiveIssue& issue : plan.getIssues()) {
        // What feeds the loop may be missing: many divers list the cylinders to bail out with alone.
        const bool isMissing = issue.code == IssueCode::GasNotCarried && role != Role::Variant;
        if (issue.code == IssueCode::BailoutInsufficient ||
            (isMissing && isBreathed(plan, issue.gas, BreathingMode::Bailout)))
            return blocks("BAILOUT", issue.gas);
        // Variants and exits end here: a variant is blocked by nothing but too little bailout gas.
        if (role != Role::Plan)
            continue;
        if (isMissing && isBreathed(plan, issue.gas, BreathingMode::OpenCircuit))
            return blocks("GAS", issue.gas);
        switch (issue.code) {
        case IssueCode::GasInsufficient:
            return blocks("GAS", issue.gas);
        case IssueCode::BelowRockBottom:
            return blocks("ROCK_BOTTOM", issue.gas);
        case IssueCode::CNSThisDiveCritical:
        case IssueCode::CNSAllDivesCritical:
            return blocks("CNS");
        case IssueCode::OTUThisDiveCritical:
        case IssueCode::OTUAllDivesCritical:
            return blocks("OTU");
        default:
            break;
        }
    }
    return nullptr;
}

// Replaces depth and time of the deepest level and leaves the others as they are. The variants are
// computed too, so one call costs as much as a full plan.
PN<BaseDictionary> DivePlanGenerator::evaluateBottomTime(const NN<ComputationParameters>& parameters,
                                                         const NN<DiveParameters>& dive, double depth,
                                                         int minutes) {
    BaseAutoreleasePool pool;
    const NN<DiveParameters> variant = copyOf(*dive);
    if (const PN<DiveInstruction> deepest = variant->getDeepestInstruction()) {
        deepest->setDepth(depth);
        deepest->setDuration(minutes * 60);
    }
    return makeObject<DivePlanGenerator>(parameters, variant)->blockingIssue_;
}

NN<BaseDictionary> DivePlanGenerator::computeMaxBottomTime(const NN<ComputationParameters>& parameters,
                                                           const NN<DiveParameters>& dive, double depth) {
    const auto blockingIssueAt = [&](int minutes) {
        return evaluateBottomTime(parameters, dive, depth, minutes);
    };
    const auto answer = [depth](int minutes, const PN<BaseDictionary>& issue) {
        return BaseDictionary::dictionaryWithKeysAndValues(
            {{"bottom_time", minutes}, {"depth", depth}, {"limited_by", issue}});
    };
    // The bottom time includes the descent.
    constexpr int longestTime = 180;
    const double descentRate = std::abs(parameters->getRates().descent) * 60; // m/min
    // The shortest time to try is the descent in whole minutes and one more: 40 m at 20 m/min give
    // 2 + 1 = 3. The 1e-9 keeps a quotient just above 2 from becoming 3, and the cap of 179 keeps
    // the start below the blocked end.
    int possible =
        descentRate > 0
            ? static_cast<int>(std::min(longestTime - 1.0, std::ceil(depth / descentRate - 1e-9) + 1))
            : 1;
    if (const PN<BaseDictionary> issue = blockingIssueAt(possible))
        return answer(0, issue);
    int blocked = longestTime;
    PN<BaseDictionary> limit = blockingIssueAt(blocked);
    if (!limit)
        return answer(longestTime, BaseDictionary::dictionaryWithKeysAndValues({{"kind", "NONE"}}));
    // The lower end is always a time that passed and the upper one a time that failed, with its
    // issue in limit. From 3 and 180 the first try is 91. This takes for granted that a time
    // longer than a blocked one is blocked too.
    while (blocked - possible > 1) {
        const int middle = (blocked + possible) / 2;
        if (PN<BaseDictionary> issue = blockingIssueAt(middle)) {
            blocked = middle;
            limit = std::move(issue);
        } else {
            possible = middle;
        }
    }
    // The two ends are now neighbours, so the issue is the one met a minute later than the answer.
    return answer(possible, limit);
}
