#pragma once

#include "PhotoColor/FilmProgram.h"
#include "PhotoColor/UWAnalysis.h"

// A film to be corrected, and whom to tell about it.
struct VideoCorrectionJob {
    int32_t number;
    Owned<BaseString> inputPath;
    Owned<BaseString> outputPath;
    Owned<BaseString> overlayPath; // or null
    UWCorrectionSettings settings;
    std::shared_ptr<FilmCancellation> cancellation;
    void (*progress)(int32_t job, double fraction); // from 0 to 1
};

// Writes the corrected film, which takes up to several times as long as showing it. Returns an empty text, or
// what went wrong; then there is no file at the output path, unless it leads to the film itself.
std::string correctVideoFile(const VideoCorrectionJob& job);
