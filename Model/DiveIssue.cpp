/*
 * Carries an issue from its fields to text for the diver, to the stored message and back. The
 * message has two halves: a key joined with "|", from which fromMessage rebuilds the fields, and a
 * text that fromMessage uses only for refusals. A refusal keeps its reason in that text, as its
 * key holds the code alone. Since the key stores depths in metres, a narcotic depth is converted
 * to the wanted units only when text is made.
 */
#include "Model/DiveIssue.h"

#include "Core/Utility/DebugManager.h"
#include "Core/Utility/FormatBuffer.h"
#include "Core/Utility/FoundationHooks.h"
#include "Model/CompositeUnit.h"

namespace {
NN<BaseString> shownValue(const DiveIssue& issue, UnitsMode mode) {
    if (issue.code != IssueCode::NarcoticDepth)
        return issue.value;
    // Drops the bracket in front and the " m)" at the end, so "(42.5 m)" gives 42.5, which
    // imperial units show as 139 ft without brackets. This relies on the value having exactly that
    // form.
    const double metres = BaseString::doubleValue(issue.value->substring(1, issue.value->length() - 3), 0);
    return CompositeUnit::depth(metres)->formatWithUnit(mode);
}
} // namespace

NN<BaseString> DiveIssue::text(UnitsMode mode) const {
    if (reason)
        return FoundationHooks::localize(reason);
    FormatBuffer text;
    text.appendFormat("%S", FoundationHooks::localize(nameOf(code)));
    if (gas)
        text.appendFormat(" %S", FoundationHooks::localize(gas));
    if (value)
        text.appendFormat(" %S", shownValue(*this, mode));
    return text.makeString();
}

NN<BaseValidationMessage> DiveIssue::toMessage(UnitsMode mode) const {
    if (reason)
        return makeObject<BaseValidationMessage>(severity, nameOf(code), reason);
    FormatBuffer key, message;
    key.appendFormat("%S", nameOf(code));
    message.appendFormat("%S ", text(mode)); // hosts know it with a blank at its end
    if (gas)
        key.appendFormat("|%S", gas);
    if (value)
        key.appendFormat("|%S", value);
    if (place != IssuePlace::None) {
        key.appendFormat("|%S", nameOf(place));
        message.appendFormat("%S ", FoundationHooks::localize(nameOf(place)));
    }
    return makeObject<BaseValidationMessage>(severity, key.makeString(), message.makeString());
}

std::optional<DiveIssue> DiveIssue::fromMessage(const BaseValidationMessage& message) {
    const NN<BaseStringArray> parts = message.key()->componentsSeparatedByString("|");
    const PN<BaseNumber> code =
        namesOf(IssueCode()).findValueForName(BaseStringArray::objectAtIndex(parts, 0));
    if (!code) {
        DebugManager::log(LogLevel::Warning, "Unknown issue of a dive: %S", message.key());
        return std::nullopt;
    }
    DiveIssue issue{.severity = message.severity(), .code = static_cast<IssueCode>(code->intValue())};
    if (issue.isRefusal())
        issue.reason = message.message();
    for (uint32_t i = 1; i < BaseArray::count(parts); ++i) {
        const NN<BaseString> part = BaseStringArray::objectAtIndex(parts, i).nonNull();
        // A part is told by its look, not by its position, because gas, value and place may each
        // be absent: first a known place, then a value by its bracket, and what is left is the
        // gas.
        const IssuePlace place = valueNamed(part, IssuePlace::None);
        if (place != IssuePlace::None)
            issue.place = place;
        else
            (part->hasPrefix("(") ? issue.value : issue.gas) = part;
    }
    return issue;
}
