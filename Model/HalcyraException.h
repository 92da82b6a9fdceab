#pragma once

#include "Core/Utility/BaseException.h"
#include "Model/DiveIssue.h"

// A dive that cannot be computed: what failed, the key of a text that says why ("DURATION_TOO_SHORT"), and
// details for the log. The computation that catches it records it as an error issue of the dive.
class HalcyraException final : public BaseException {
public:
    HalcyraException(IssueCode code, const NN<BaseString>& reason, const NN<BaseString>& details);

    DiveIssue toIssue() const;

private:
    IssueCode code_;
};
