#pragma once

#include "DiveLog/DiveLogDatabase.h"
#include "DiveLog/Exchange/ExchangeFormats.h"

// The log's own file, a zip archive that loses nothing:
//
//   log.json               {"dives": [...], "format": "divelog", "version": 1}, as the log holds them
//   photos/<file>          by the "file" of a dive's photo
//   thumbnails/<file>.jpg

// False, and logged, when the archive is incomplete. Photos whose files are missing are left out.
bool exportDiveLogArchive(DiveSource dives, const NN<DiveLogDatabase>& log, const NN<BaseString>& path);

// None, and logged, when there is no log in the archive, and when it would grow far more than a log does.
// Gives the log those photo files of the dives that it doesn't have; a photo that is missing or damaged in
// the archive stays without its file.
std::optional<ImportedDives> importDiveLogArchive(const NN<BaseString>& path, const NN<DiveLogDatabase>& log);
