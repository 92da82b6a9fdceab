#pragma once

#include "Core/Utility/BaseException.h"

// A query that failed: {"query": its text, "error": the reason, "file": the name of the database's file}.
class SQLException final : public BaseException {
public:
    explicit SQLException(const NN<BaseDictionary>& payload,
                          const std::source_location& location = std::source_location::current())
        : BaseException(payload, "SQLException", location) {}
};
