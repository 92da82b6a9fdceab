#pragma once

#include "Core/Utility/BaseArray.h"
#include "Core/Utility/BaseBuffer.h"
#include "Core/Utility/BaseDictionary.h"

#include <optional>
#include <vector>

// The files in which dives travel: UDDF 3.2.3, version 3 of Subsurface's XML, and CSV for spreadsheets, which
// is only written. The log's own archive is in DiveLogArchive.h. Dives are dictionaries as in LogEntry.h;
// each format carries a part of their keys.

// What an importer finds in a file. The dives of other programs get identifiers of their own.
struct ImportedDives {
    // As JSON, as the log stores it: a profile in a dictionary takes ten times the room.
    struct Dive {
        double start;
        Owned<BaseString> text;
    };
    void add(const NN<BaseDictionary>& dive);

    std::vector<Dive> dives;
    uint32_t unusableCount = 0;        // dives that tell no time of their start
    Owned<BaseStringArray> photoFiles; // that the log got with them; null for none
    bool lacksPhotos = false;          // that the file has, but that couldn't be written
};
// None when the file isn't of that format or can't be read to its end. Times without a zone are those of a
// clock with the given offset from UTC in seconds.
std::optional<ImportedDives> importUDDF(const NN<BaseBuffer>& file, double deviceUTCOffset);
std::optional<ImportedDives> importSubsurfaceXML(const NN<BaseBuffer>& file, double deviceUTCOffset);

// The dives of an export, one after the other, so that a log is never in memory as a whole.
using DiveSource = FunctionRef<void(FunctionRef<void(const NN<BaseDictionary>& dive)> use)>;
// Takes the next piece of a file; false when it can't be stored.
using WritePiece = FunctionRef<bool(TextView piece)>;

// False once a piece can't be stored.
bool exportUDDF(DiveSource dives, WritePiece write);
bool exportSubsurfaceXML(DiveSource dives, WritePiece write);
bool exportCSV(DiveSource dives, WritePiece write);
