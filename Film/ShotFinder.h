#pragma once

#include "Film/FilmSource.h"

#include <array>

// Finds where the shots of an edited film begin: the picture changes suddenly, or has faded to black or
// white. In a fade, in a flash and while the camera moves, the frame before or the next one changes about as
// much.
class ShotFinder {
public:
    // Whether the frame begins a shot, given the one after it. Frames come in their order, and `next` again
    // as the frame.
    bool beginsShot(const AVFrame& frame, const AVFrame& next);

private:
    // Some of the frame's bytes, sorted, for each component of its colours. Movement hardly changes them.
    using Sketch = std::array<std::array<uint8_t, 1024>, 3>;
    static Sketch sketchOf(const AVFrame& frame);
    static double difference(const Sketch& a, const Sketch& b); // in bytes
    static int distanceFromPlain(const Sketch& sketch, bool hasFullRange);

    Sketch frame_{};
    double lastChange_ = -1; // below 0 before the first frame
    double changeBefore_ = 0;
    bool hasFaded_ = false; // since the picture was last neither black nor white
};
