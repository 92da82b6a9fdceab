#pragma once

#include "Core/Utility/BaseColor.h"

// Asks the host to show an alert, in the user's language. Without a button text there is an "ok".
void presentUserAlert(const NN<BaseString>& title, const NN<BaseString>& message,
                      const PN<BaseString>& button = nullptr, const PN<BaseColor>& textColor = nullptr);
