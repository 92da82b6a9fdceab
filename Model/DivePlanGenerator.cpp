#include "Model/DivePlanGenerator.h"

#include "Core/Configuration/BaseLocalizationManager.h"

namespace {
NN<BaseString> localized(const NN<BaseString>& key) {
    return BaseLocalizationManager::localize(key);
}

// The parameters belong to the caller: whatever a variant changes is put back, also when a computation
// throws.
class ModelScope {
public:
    explicit ModelScope(ComputationParameters& parameters)
        : parameters_(parameters), factors_(parameters.getGradientFactors()),
          model_(parameters.getDecompressionModel()) {}
    ~ModelScope() {
        parameters_.restoreGradientFactors(factors_);
        parameters_.setDecompressionModel(model_);
    }
    ModelScope(const ModelScope&) = delete;
    ModelScope& operator=(const ModelScope&) = delete;

private:
    ComputationParameters& parameters_;
    const ComputationParameters::GradientFactors factors_;
    const DecompressionModel model_;
};

class AddedDiveScope {
public:
    AddedDiveScope(ComputationParameters& parameters, const NN<DiveParameters>& dive)
        : parameters_(parameters) {
        parameters.addDive(dive);
    }
    ~AddedDiveScope() { parameters_.removeLastDive(); }
    AddedDiveScope(const AddedDiveScope&) = delete;
    AddedDiveScope& operator=(const AddedDiveScope&) = delete;

private:
    ComputationParameters& parameters_;
};

// From the surface over the first levels and back.
void keepLevels(DiveParameters& dive, const NN<DiveParameters::Instructions>& levels, uint32_t count) {
    const auto instructions = makeObject<DiveParameters::Instructions>();
    instructions->addObject(makeObject<DiveInstruction>());
    for (uint32_t i = 0; i < count; ++i)
        instructions->addObject(DiveParameters::Instructions::objectAtIndex(levels, i));
    instructions->addObject(makeObject<DiveInstruction>());
    dive.setInstructions(instructions);
}
} // namespace

DivePlanGenerator::DivePlanGenerator(const NN<ComputationParameters>& parameters,
                                     const NN<DiveParameters>& dive)
    : ComputableDiveObjectAbstract(parameters, copyOf(*dive)) {
    BaseAutoreleasePool pool;
    computePlans();
}

// The plans

PN<ComputedDive> DivePlanGenerator::compute(const NN<DiveParameters>& dive) {
    const AddedDiveScope added(*parameters_, dive);
    computer_->computeDives();
    return ComputedDives::lastObject(computer_->getComputedDives());
}

void DivePlanGenerator::computePlans() {
    computeLevelGasFigures();
    computeMainPlan();
    const NN<GasManager> gases = computer_->getGasManager();

    const double extraDepth = dive_->getContingencyDepth();
    const double extraTime = dive_->getContingencyTime();
    computeContingencyPlan(extraDepth, 0);
    computeContingencyPlan(0, extraTime);
    if (extraDepth > 0 && extraTime > 0)
        computeContingencyPlan(extraDepth, extraTime);

    const bool isClosedCircuit = dive_->getDiveMode() == DiveMode::ClosedCircuitRebreather;
    if (wantsFullGradientFactors()) {
        const ModelScope scope(*parameters_);
        parameters_->setGradientFactors(1, 1);
        addPlan(compute(dive_),
                isClosedCircuit ? BaseString::stringWithFormat("%S - GF100", localized("CCR"_S)) : "GF100"_S);
    }
    if (isClosedCircuit)
        computeBailoutPlans();
    else
        computeLostGasPlans(gases);
}

// Only Bühlmann's models have gradient factors.
bool DivePlanGenerator::wantsFullGradientFactors() const {
    return dive_->isContingencyGF100() && isZH16(parameters_->getDecompressionModel());
}

void DivePlanGenerator::computeMainPlan() {
    const PN<ComputedDive> plan = compute(dive_);
    computer_->getComputedDives()->removeLastObject();
    updatePreviousDives();
    addPlan(plan,
            localized(dive_->getDiveMode() == DiveMode::ClosedCircuitRebreather ? "CCR"_S : "NORMAL"_S));
}

void DivePlanGenerator::addPlan(const PN<ComputedDive>& plan, const NN<BaseString>& identifier) {
    if (!plan)
        return;
    plan->setIdentifier(identifier);
    if (BaseArray::count(dive_->getCylinders()) > 0)
        plan->setGasPlanning(computeGasPlanning(*plan, dive_->getCylinders(), rockBottom_,
                                                GasPlanningSettings(*parameters_, *dive_)));
    summaries_->addObject(getDiveSummary(*plan, parameters_->getUnitsMode()));
    plans_->addObject(plan);
}

void DivePlanGenerator::computeContingencyPlan(double extraDepth, double extraTime) {
    BaseAutoreleasePool pool;
    FormatBuffer label;
    if (extraDepth > 0) {
        if (parameters_->getUnitsMode() == UnitsMode::Imperial)
            label.appendFormat("+ %.0f ft", extraDepth / foot);
        else
            label.appendFormat("+ %.0f m", extraDepth);
        if (extraTime > 0)
            label.appendByte('/');
    }
    if (extraTime > 0)
        label.appendFormat("+ %.0f min", extraTime / 60);

    const NN<DiveParameters> dive = copyOf(*dive_);
    const PN<DiveInstruction> deepest = dive->getDeepestInstruction();
    if (!deepest || !(extraDepth > 0 || extraTime > 0))
        return;
    deepest->setDepth(deepest->getDepth() + extraDepth);
    deepest->setDuration(deepest->getDuration() + extraTime);
    addPlan(compute(dive), label.makeString());
}

// A problem may come up at the end of any level.
void DivePlanGenerator::computeLevelGasFigures() {
    if (!BaseArray::count(dive_->getCylinders()) || dive_->getDiveMode() == DiveMode::ClosedCircuitRebreather)
        return;
    const GasPlanningSettings settings(*parameters_, *dive_);
    const uint32_t levelCount = BaseArray::count(dive_->getLevels());
    for (uint32_t count = 1; count <= levelCount; ++count) {
        BaseAutoreleasePool pool;
        const NN<DiveParameters> dive = copyOf(*dive_);
        keepLevels(*dive, dive->getLevels(), count);
        if (const PN<ComputedDive> computed = compute(dive))
            accumulateRockBottom(*computed, settings, rockBottom_);
    }
}

// Bailing out

void DivePlanGenerator::computeBailoutPlans() {
    const DecompressionModel model = parameters_->getDecompressionModel();
    if (model > DecompressionModel::ThalmannVVal79) {
        // These models know only the closed circuit.
        const auto [low, high] = parameters_->getGradientFactors();
        const ModelScope scope(*parameters_);
        parameters_->setDecompressionModel(DecompressionModel::ZH16C);
        if (const PN<ComputedDive> plan = computeBailoutPlan(GradientFactors::Planned))
            plan->addIssue({.severity = ValidationSeverity::Info,
                            .code = IssueCode::BailoutWithBuhlmann,
                            .value = BaseString::stringWithFormat("(GF %d/%d)", std::lround(low * 100),
                                                                  std::lround(high * 100))});
    } else {
        computeBailoutPlan(GradientFactors::Planned);
    }
    if (wantsFullGradientFactors()) {
        const ModelScope scope(*parameters_);
        parameters_->setGradientFactors(1, 1);
        computeBailoutPlan(GradientFactors::Full);
    }
}

// Of the dives that leave the loop at the end of each level, the one that needs the most gas.
PN<ComputedDive> DivePlanGenerator::computeBailoutPlan(GradientFactors factors) {
    PN<ComputedDive> worst;
    double mostGas = 0;
    for (uint32_t count = BaseArray::count(dive_->getLevels()); count > 0; --count) {
        const NN<DiveParameters> dive = copyOf(*dive_);
        keepLevels(*dive, dive->getLevels(), count);
        dive->setDiveMode(DiveMode::Bailout);
        const PN<ComputedDive> computed = compute(dive);
        const double gas = computed ? computed->getRequiredVolumeForGases(dive_->getGasBlendsAvailable()) : 0;
        if (computed && (!worst || gas >= mostGas)) {
            worst = computed;
            mostGas = gas;
        }
    }
    const NN<BaseString> label = localized("Bailout"_S);
    addPlan(worst,
            factors == GradientFactors::Full ? BaseString::stringWithFormat("%S - GF100", label) : label);
    return worst;
}

// Losing gases

void DivePlanGenerator::computeLostGasPlans(const NN<GasManager>& gases) {
    const NN<GasBlends> bottomGases = gases->bottomGases();
    const NN<GasBlends> candidates = gases->decoGases();
    for (const auto& gas : GasBlends::items(gases->travelGases()))
        candidates->addObjectIfAbsent(gas);
    for (const auto& gas : GasBlends::items(bottomGases))
        candidates->removeObject(gas);

    const auto computeWith = [&](const NN<GasBlends>& available, const NN<BaseString>& identifier) {
        const NN<DiveParameters> dive = copyOf(*dive_);
        dive->setGasBlendsAvailable(available); // levels that name the lost gas choose another one
        addPlan(compute(dive), identifier);
    };
    for (const auto& lost : GasBlends::items(candidates)) {
        BaseAutoreleasePool pool;
        const auto available = makeObject<GasBlends>();
        available->addObjectsFromArray(candidates);
        available->removeObject(lost);
        available->addObjectsFromArray(bottomGases);
        computeWith(available, BaseString::stringWithFormat("(-) %S", localized(lost->getName())));
    }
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
// What keeps a plan from being dived, by the first of its issues that does so. Most of them count for the
// plan itself only, not for its variants.
PN<BaseDictionary> blockingIssueOf(const ComputedDive& plan, bool isMainPlan) {
    const auto blocks = [](const char* kind, const PN<BaseString>& gas = nullptr) {
        return BaseDictionary::dictionaryWithKeysAndValues({{"kind", kind}, {"gas", gas}});
    };
    if (isMainPlan && !plan.isComputed())
        return blocks("NONE");
    for (const DiveIssue& issue : plan.getIssues()) {
        if (issue.code == IssueCode::BailoutInsufficient)
            return blocks("BAILOUT", issue.gas);
        if (!isMainPlan)
            continue;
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
} // namespace

PN<BaseDictionary> DivePlanGenerator::blockingIssue() const {
    bool isMainPlan = true;
    for (const auto& plan : ComputedDives::items(plans_))
        if (const PN<BaseDictionary> issue = blockingIssueOf(*plan, std::exchange(isMainPlan, false)))
            return issue;
    return nullptr;
}

PN<BaseDictionary> DivePlanGenerator::evaluateBottomTime(const NN<ComputationParameters>& parameters,
                                                         const NN<DiveParameters>& dive, double depth,
                                                         int minutes) {
    BaseAutoreleasePool pool;
    const NN<DiveParameters> variant = copyOf(*dive);
    if (const PN<DiveInstruction> deepest = variant->getDeepestInstruction()) {
        deepest->setDepth(depth);
        deepest->setDuration(minutes * 60);
    }
    return makeObject<DivePlanGenerator>(parameters, variant)->blockingIssue();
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
    while (blocked - possible > 1) {
        const int middle = (blocked + possible) / 2;
        if (PN<BaseDictionary> issue = blockingIssueAt(middle)) {
            blocked = middle;
            limit = std::move(issue);
        } else {
            possible = middle;
        }
    }
    return answer(possible, limit);
}
