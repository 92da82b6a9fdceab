/*
 * Maps the named calls of a host to the live core, to replays of logged dives and to the older
 * computer. A handler reads its parameters, rejects the call by naming the one that is unusable,
 * and otherwise calls the core and mostly answers with the new screen. The target is set up for
 * calls one by one, because the handlers share core_ and temperature_; only the replays, which
 * touch no member, are registered to run at once. The older computer has its own object, and its
 * pressure readings use the temperature that was registered last.
 */
#include "DiveComputers/DiveComputerTarget.h"

#include "Core/IO/StoragePaths.h"
#include "Core/Utility/PhysicalUnits.h"

namespace {
// NaN for a value that is no number, in digits or as a text.
double number(const ApiHandlerContext& context, KeyRef key, double defaultValue = NAN) {
    // NaN fails every ordering comparison, so range tests such as index >= 0 turn down a missing
    // value without a separate check.
    return BaseDictionary::numberForKey(context.parameters, key, defaultValue,
                                        BaseObject::NumberTexts::Accept);
}
} // namespace

// The older computer is loaded here, before its first call can come.
DiveComputerTarget::DiveComputerTarget()
    : HeadlessInterfaceTarget("Computer"_S, Calls::OneByOne),
      olderComputer_(makeObject<Computer>(
          StoragePaths::privateDirectory()->stringByAppendingPathComponent("dive_computer"))) {
    olderComputer_->load();
}

void DiveComputerTarget::registerAPIs() {
    addAPI("setup"_S, [this](ApiHandlerContext& context) {
        if (!context.parameters)
            return context.rejectParameters({"parameters"});
        // The answer is the setup as the core holds it afterwards, not an echo of the parameters.
        core_->setup(context.parameters.nonNull());
        context.answer->setObjectForKey(core_->copyBackingDictionary(), "setup");
    });
    addAPI("get_setup"_S, [this](ApiHandlerContext& context) {
        context.answer->setObjectForKey(core_->copyBackingDictionary(), "setup");
    });
    addAPI("reset"_S, [this](ApiHandlerContext& context) {
        // Replaces the whole core. Handlers must therefore reach it through this and core_ and
        // never keep a pointer to it.
        core_ = makeObject<DiveComputerCore>();
        answerScreen(context);
    });
    addAPI("register_sample"_S, [this](ApiHandlerContext& context) { registerSample(context); });
    addControls();
    addAPI("screen"_S, [this](ApiHandlerContext& context) { answerScreen(context); });
    addAPI("end_dive"_S, [this](ApiHandlerContext& context) {
        // Without a finished dive the result is left alone, and the call isn't rejected.
        if (const PN<BaseDictionary> finished = core_->endDive())
            context.result = finished;
    });
    addAPI("state"_S, [this](ApiHandlerContext& context) {
        context.answer->setObjectForKey(core_->saveState(), "state");
    });
    addAPI("restore"_S, [this](ApiHandlerContext& context) {
        const PN<BaseDictionary> state = BaseDictionary::dictionaryForKey(context.parameters, "state");
        // A state that the core refuses is rejected just like a missing one, and the running
        // computer then stays as it was.
        if (!state || !core_->restoreState(state.nonNull()))
            return context.rejectParameters({"state"});
        answerScreen(context);
    });
    addReplays();
    addOlderComputer();
}

void DiveComputerTarget::answerScreen(ApiHandlerContext& context) {
    context.answer->setObjectForKey(core_->screenState(), "screen");
}

void DiveComputerTarget::registerSample(ApiHandlerContext& context) {
    constexpr double bar = 100000; // Pa
    // These are the parameters that are read below; a new one belongs in this list too, or it is
    // logged as unknown.
    context.logOthersThan({"ts", "pressure", "depth", "temperature", "screen"}, context.parameters);
    const double time = number(context, "ts");
    // Only a bad time rejects the sample. An unusable depth or temperature is passed on as NaN, so
    // the core still learns that a reading came.
    if (!DiveComputerCore::isTime(time))
        return context.rejectParameters({"ts"});
    double depth = number(context, "depth");
    // A pressure goes before a depth when both are given.
    if (BaseDictionary::knownObjectForKey(context.parameters, "pressure")) {
        // A dead sensor must not put the diver at the surface.
        const double pressure = number(context, "pressure");
        // 2.5 bar are passed on as 250000 Pa. Zero, negative and unreadable pressures fail the
        // comparison and give an unknown depth, even if the call also had a usable one.
        depth = pressure > 0 ? core_->depthFromPressure(pressure * bar) : NAN;
    }
    core_->registerSample(time, depth,
                          temperatureToKelvin(number(context, "temperature"), TemperatureUnit::Celsius));
    if (BaseDictionary::boolForKey(context.parameters, "screen"))
        answerScreen(context);
}

void DiveComputerTarget::addControls() {
    // What the diver does; the function answers whether it could be done.
    const auto addControl = [this](const NN<BaseString>& name, KeyRef parameter, auto control) {
        // The captures are copies, since the handler is called long after addControls has
        // returned.
        addAPI(name, [this, parameter, control](ApiHandlerContext& context) {
            if (!control(context))
                return context.rejectParameters({parameter});
            answerScreen(context);
        });
    };
    addControl("switch_gas"_S, "index", [this](const ApiHandlerContext& context) {
        // Exclusive: 2^32 is the first number that doesn't fit in uint32_t. The range is tested
        // before the cast, which would be undefined outside it. A fraction is cut off, so 2.7
        // selects gas 2.
        constexpr double indexEnd = 0x1p32;
        const double index = std::trunc(number(context, "index"));
        return index >= 0 && index < indexEnd && core_->switchGas(static_cast<uint32_t>(index));
    });
    addControl("set_setpoint"_S, "setpoint", [this](const ApiHandlerContext& context) {
        // A missing setpoint goes in as 0, and setSetpoint decides whether it is acceptable.
        return core_->setSetpoint(number(context, "setpoint", 0));
    });
    addControl("set_mode"_S, "mode", [this](const ApiHandlerContext& context) {
        const PN<BaseString> mode = BaseDictionary::stringForKey(context.parameters, "mode");
        const bool isOnLoop = mode && mode->text() == "ccr";
        // Any word other than "ccr" and "bailout" is rejected before it reaches the core.
        return (isOnLoop || (mode && mode->text() == "bailout")) && core_->setMode(isOnLoop);
    });
    addControl("acknowledge"_S, "id", [this](const ApiHandlerContext& context) {
        // Succeeds whatever the id is, so a host isn't told when nothing matched.
        core_->acknowledgeAlarm(BaseDictionary::stringForKey(context.parameters, "id"));
        return true;
    });
}

void DiveComputerTarget::addReplays() {
    // Each takes an entry of the log and gradient factors; null rejects it. The live computer goes on
    // meanwhile.
    const auto addReplay = [this](const NN<BaseString>& name, auto replay) {
        // Captures only the replay function, not this. That independence from core_ is what allows
        // Calls::AtOnce, and a replay that used a member would break it.
        const auto handler = [replay](ApiHandlerContext& context) {
            const PN<BaseDictionary> entry = BaseDictionary::dictionaryForKey(context.parameters, "entry");
            // Without gradient factors in the call, 0.4 and 0.85 apply.
            const PN<BaseDictionary> result = entry ? replay(entry.nonNull(), number(context, "gf_low", 0.4),
                                                             number(context, "gf_high", 0.85))
                                                    : nullptr;
            if (!result)
                return context.rejectParameters({"entry"});
            context.result = result;
        };
        addAPI(name, handler, Calls::AtOnce);
    };
    // This replay never gives null, so only a missing entry is rejected here.
    addReplay("replay_setup"_S, [](const NN<BaseDictionary>& entry, double gfLow, double gfHigh) {
        return PN<BaseDictionary>(BaseDictionary::dictionaryWithKeysAndValues(
            {{"setup", DiveComputerCore::replaySetup(entry, gfLow, gfHigh)}}));
    });
    addReplay("replay"_S, DiveComputerCore::replay);
}

void DiveComputerTarget::addOlderComputer() {
    addAPI("get_main_screen"_S,
           [this](ApiHandlerContext& context) { context.result = olderComputer_->mainScreen(); });
    addAPI("getSettings"_S,
           [this](ApiHandlerContext& context) { context.result = olderComputer_->settings(); });
    addAPI("getEditableGas"_S, [this](ApiHandlerContext& context) {
        BaseSerializableModuleAbstract::encodeArray(olderComputer_->editableGases(), context.answer,
                                                    "gas_list");
    });
    // Without parameters the others do nothing.
    const auto addChange = [this](const NN<BaseString>& name, auto change) {
        // The test here is what lets the handlers below call nonNull() on the parameters.
        addAPI(name, [change](ApiHandlerContext& context) {
            if (context.parameters)
                change(context);
        });
    };
    // What could not be stored counts until the engine ends.
    const auto save = [this](ApiHandlerContext& context) {
        if (!olderComputer_->save())
            context.status = HeadlessInterfaceStatus::ExceptionWhenComputingValue;
    };
    // Both changes of settings are saved at once, and the status tells when that failed. The two
    // register calls below save nothing.
    addChange("setSettings"_S, [this, save](ApiHandlerContext& context) {
        olderComputer_->setSettings(context.parameters.nonNull());
        save(context);
    });
    addChange("setEditableGas"_S, [this, save](ApiHandlerContext& context) {
        olderComputer_->setEditableGases(Computer::gasesFromDictionary(context.parameters, "gas_list"));
        save(context);
    });
    addChange("register_pressure"_S, [this](const ApiHandlerContext& context) {
        // This verb takes millibar, unlike register_sample with its bar: 1013 become 101300 Pa.
        constexpr double millibar = 100; // Pa
        olderComputer_->registerPressure(number(context, "pressure", 0) * millibar, temperature_,
                                         number(context, "ts"));
    });
    addChange("register_temperature"_S, [this](const ApiHandlerContext& context) {
        // Only kept here; it reaches the older computer with the next register_pressure. Until the
        // first call that temperature is NaN.
        temperature_ = temperatureToKelvin(number(context, "temp", 0), TemperatureUnit::Celsius);
    });
}
