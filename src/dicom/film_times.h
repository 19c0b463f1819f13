#pragma once

#include <vector>

class TDicomAttributes;

// When a film's frame was taken, in seconds since the film began, and for how long.
struct TFrameTime {
    double Start = 0, Duration = 0;
};
using TFrameTimes = std::vector<TFrameTime>;

TFrameTimes EvenFrameTimes(double duration, int frameCount);
// From the frame time, from the vector of them, or from the phases of a nuclear medicine study.
// Empty when the object does not tell the time of every frame.
TFrameTimes ReadFrameTimes(const TDicomAttributes &attributes, int frameCount);
// How fast to play the film, in frames a second; 0 when the object does not say.
double ReadCineRate(const TDicomAttributes &attributes, int frameCount);
