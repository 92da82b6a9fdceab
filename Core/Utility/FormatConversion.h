#pragma once

#include "Core/Utility/FormatBuffer.h"

// One conversion of a format, such as "%-8.3f" or "%2$S", and how C's printf writes numbers and texts by it.
struct FormatConversion {
    int position = 0;        // of the argument, from 1; 0 for the next one
    std::string_view flags;  // any of "-+ #0"
    int width = 0;           // negative: aligned to the left
    int precision = -1;      // negative: none
    bool takesWidth = false; // from an argument, by a '*'
    bool takesPrecision = false;
    char letter = 0; // 0 when the format ends before it

    // Reads what stands behind a '%' and moves the text past it. Length letters (h, l, L, z) are skipped,
    // since the types of the arguments are known.
    static FormatConversion read(const char*& text);

    bool hasFlag(char flag) const { return flags.find(flag) != std::string_view::npos; }

    // By the letters d and i, and as an unsigned number by o, u, x and X.
    void appendInteger(FormatBuffer& buffer, int64_t value) const;
    // By the letters f, e, g and a, small or capital.
    void appendReal(FormatBuffer& buffer, double value) const;
    // By the letter s; the precision counts bytes.
    void appendText(FormatBuffer& buffer, std::string_view text) const;

private:
    bool isPlain() const { return flags.empty() && !width; }
    template <class Number>
    void appendByPrintf(FormatBuffer& buffer, const char* lengthModifier, Number value) const;
};
