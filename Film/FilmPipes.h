#pragma once

#include <cstdint>

// What the engine and its film program, halcyra-film, say to each other. The engine starts the program once
// for each of three jobs; both come from the same build and run on the same machine, so they exchange plain
// records. Texts for the log go to the program's standard error output, a line each.
//
//   halcyra-film facts FILM NAME
//       answers with a FilmAnswer as soon as it runs, and then with FilmFacts. NAME is that of the new film.
//   halcyra-film frames FILM TURN WIDTH HEIGHT STEP
//       answers with the film's frames, turned as the orientation TURN asks and scaled to the size: a
//       FilmFrame before the pixels of each, which are WIDTH * HEIGHT * 4 bytes (blue, green, red and one
//       without meaning), and a FilmFrame with the mark `end` or `failed` behind the last. With a STEP above
//       0, in nanoseconds, only the frames shown at 0, STEP, 2 * STEP and so on, the first one of each shot
//       and the last one come, each once and with its own time; one that can't be read is left out.
//   halcyra-film write FILM OUTPUT NAME WIDTH HEIGHT RATE_NUMERATOR RATE_DENOMINATOR CODEC BIT_RATE
//       writes a film to the path OUTPUT, in the container that the file name NAME asks for, with the sound
//       of FILM, and with its orientation if the container can tell it. CODEC is "h264" or "hevc". Answers
//       with a FilmAnswer once it is ready to take frames. Then it reads FilmFrames, each but the one with
//       the mark `end` followed by its pixels in NV12 (WIDTH * HEIGHT * 3 / 2 bytes), and answers a second
//       time: `done` says that the film is whole. An input that ends without the mark leaves no file.
//
// An answer that is missing or cut short means that the program has failed.

namespace Film {

enum class Result : int32_t {
    done,
    cannotRead,  // the film, or it is none
    noVideo,     // a sound recording, for example
    cannotWrite, // the output
    noEncoder,   // for the codec, with this size, rate and bit rate
};

struct FilmFacts {
    Result result = Result::done; // all else counts only when it is `done`
    uint32_t width = 0;           // of the picture with square pixels, turned by `turn`
    uint32_t height = 0;
    int32_t rateNumerator = 30; // frames in a second
    int32_t rateDenominator = 1;
    // How players turn or mirror the picture, as EXIF counts it: 1 as it is, 6 clockwise by 90 degrees. Where
    // the new film can't tell them to, its frames have to be turned.
    int32_t orientation = 1; // that the new film tells
    int32_t turn = 1;        // for its frames
    int32_t isHEVC = 0;      // 1 when the film is coded so
    int64_t bitRate = 0;     // of the pictures, in bits per second; 0 when it isn't known
    int64_t duration = 0;    // ns; 0 when it isn't known
};

struct FilmFrame {
    enum class Mark : int32_t {
        frame,  // pixels follow
        end,    // that was all
        failed, // the film can't be read any further
    };
    Mark mark = Mark::frame;
    int32_t beginsShot = 0; // 1 when it is known to; only with a STEP
    int64_t time = 0;       // ns since the film's start
    int64_t duration = 0;   // ns; 0 when it isn't known
};

struct FilmAnswer {
    Result result = Result::done;
    int32_t streamError = 0; // FFmpeg's codes, for `noEncoder`: of finding the encoder and of opening it
    int32_t inputError = 0;
};

} // namespace Film
