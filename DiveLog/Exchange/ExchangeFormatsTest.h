#pragma once

#include "Core/Utility/JSONTest.h"
#include "DiveLog/Exchange/ExchangeFormats.h"

#include <initializer_list>
#include <string>

// Files of dives for tests, as texts.

// The file that a format makes of dives, which are JSON texts.
inline std::string exported(bool (*format)(DiveSource, WritePiece),
                            std::initializer_list<const char*> dives) {
    std::string file;
    const bool isWritten = format(
        [&](FunctionRef<void(const NN<BaseDictionary>&)> use) {
            for (const char* dive : dives)
                use(parsed(dive));
        },
        [&](TextView piece) {
            file += piece;
            return true;
        });
    return isWritten ? file : "(not written)";
}

// The dives of a file, without what differs each time.
inline std::string imported(std::optional<ImportedDives> (*format)(const NN<BaseBuffer>&, double),
                            std::string_view file, double deviceUTCOffset = 0) {
    const std::optional<ImportedDives> result =
        format(BaseBuffer::bufferWithBytes(file.data(), file.size()), deviceUTCOffset);
    if (!result)
        return "(no log)";
    std::string text;
    for (const ImportedDives::Dive& found : result->dives) {
        const NN<BaseDictionary> dive = parsed(found.text->text());
        for (const KeyRef key : {KeyRef("uuid"), KeyRef("created"), KeyRef("modified")})
            dive->removeObjectForKey(key);
        text += json(dive);
    }
    for (uint32_t i = 0; i < result->unusableCount; ++i)
        text += "(unusable)";
    return text;
}
