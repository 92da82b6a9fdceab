#pragma once

#include "Core/Utility/BaseValidationResults.h"
#include "Model/UnitsMode.h"

#include <optional>

// What can be wrong with a dive. The names are keys of texts, and hosts know them.
enum class IssueCode : uint8_t {
    Instruction, // an instruction can't be carried out, or
    Model,       // the model can't compute the dive: nobody must dive such a plan
    PPO2CriticallyHigh,
    PPO2TooHigh,
    PPO2TooLow,
    PPO2CriticallyLow,
    DiluentPPO2AboveSetPoint,
    PPO2BelowSetPoint,
    NarcoticDepth,
    GasDensityTooHigh,
    GasDensityHigh,
    InnerEarCounterDiffusion,
    OverMValue,
    OverGradientFactor,
    CNSThisDiveHigh,
    CNSThisDiveCritical,
    CNSAllDivesHigh,
    CNSAllDivesCritical,
    OTUThisDiveHigh,
    OTUThisDiveCritical,
    OTUAllDivesHigh,
    OTUAllDivesCritical,
    GasNotCarried,
    GasInsufficient,
    BailoutInsufficient,
    BelowRockBottom,
    BailoutWithBuhlmann,
};
constexpr SmartEnumBase namesOf(IssueCode) {
    return "INSTRUCTION, MODEL, PPO2_CRITICALLY_HIGH, PPO2_TOO_HIGH, PPO2_TOO_LOW, PPO2_CRITICALLY_LOW, "
           "DILUENT_PPO2_GREATER_THAN_SETPOINT, PPO2_CANT_MATCH_SETPOINT, END_OVER_THAN, "
           "GAS_DENSITY_TOO_HIGH, GAS_DENSITY_HIGH, ICD_INNER_EAR_DCS, OVER_M_VALUE_DUE_TO_ICD, "
           "OVER_GF_DUE_TO_ICD, THIS_DIVE_CNS_HIGH, THIS_DIVE_CNS_CRITICALLY_HIGH, ALL_DIVES_CNS_HIGH, "
           "ALL_DIVES_CNS_CRITICALLY_HIGH, THIS_DIVE_OTU_HIGH, THIS_DIVE_OTU_CRITICALLY_HIGH, "
           "ALL_DIVES_OTU_HIGH, ALL_DIVES_OTU_CRITICALLY_HIGH, GAS_NOT_CARRIED, GAS_INSUFFICIENT, "
           "BAILOUT_INSUFFICIENT, BELOW_ROCK_BOTTOM, BAILOUT_BUHLMANN,U8";
}

enum class IssuePlace : uint8_t {
    None,
    StartOfDescent,
    EndOfDescent,
    StartOfAscent,
    EndOfAscent,
    DuringLevel,
};
constexpr SmartEnumBase namesOf(IssuePlace) {
    return "NONE, START_OF_DESCENT, END_OF_DESCENT, START_OF_ASCENT, END_OF_ASCENT, DURING_LEVEL,U8";
}

// One thing that is wrong with a dive or with a part of it. It becomes text when it is stored or printed.
//
// The stored key joins its parts, "GAS_INSUFFICIENT|Nitrox 50|(-340 l)" or
// "PPO2_TOO_HIGH|(1.50)|DURING_LEVEL"; beside it stands the text for the diver. A refused dive has the reason
// for its text: "DURATION_TOO_SHORT".
struct DiveIssue {
    ValidationSeverity severity = ValidationSeverity::Error;
    IssueCode code = IssueCode::Instruction;
    Owned<BaseString> gas = {};   // the name of the one it is about
    Owned<BaseString> value = {}; // with its unit, "(1.50)"; a depth always in metres, "(42.5 m)"
    IssuePlace place = IssuePlace::None;
    Owned<BaseString> reason = {}; // of a refusal: the key of a text

    bool isRefusal() const { return code == IssueCode::Instruction || code == IssueCode::Model; }

    // In the user's language and the given units, such as "High PPO2 (1.50)". The place is left out.
    NN<BaseString> text(UnitsMode mode) const;

    // The stored form. Reading one with an unknown code answers nothing.
    NN<BaseValidationMessage> toMessage(UnitsMode mode) const;
    static std::optional<DiveIssue> fromMessage(const BaseValidationMessage& message);
};
