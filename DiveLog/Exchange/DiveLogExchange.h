#pragma once

#include "DiveLog/DiveLogTarget.h"

// The operations of "DiveLog" that work with files:
//
//   import                {"path", "device_utc_offset"}: UDDF, Subsurface's XML or the log's own archive.
//                         Answers the numbers "created", "updated" and "skipped", and the "uuids" of the
//                         first two. When the log can't be written it ends with
//                         ExceptionWhenComputingValue: the same file can be imported again.
//   export                {"format": "uddf", "subsurface", "csv" or "divelog", "uuids"}, all dives without
//                         "uuids"
//   computer_data         {"uuid"}: what the dive computer recorded, and what the model makes of the dive
//   computer_data_export  all of the former in one file
//
// Exports answer "path" and "count". The file lies in a new folder, which the host deletes.
void addExchangeAPIs(DiveLogTarget& target);

// The operations.
void importDives(const NN<DiveLogDatabase>& log, ApiHandlerContext& context);
void exportDives(const NN<DiveLogDatabase>& log, ApiHandlerContext& context);
void getComputerData(const NN<DiveLogDatabase>& log, ApiHandlerContext& context);
void exportComputerData(const NN<DiveLogDatabase>& log, ApiHandlerContext& context);
