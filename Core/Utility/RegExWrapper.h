#pragma once

#include "Core/Utility/BaseObject.h"

#include <regex>

// One compiled regular expression, kept with its pattern.
class RegExWrapper final : public BaseObject {
public:
    explicit RegExWrapper(std::regex expression) : expression_(std::move(expression)) {}

    const std::regex& expression() const { return expression_; }

private:
    const std::regex expression_;
};
