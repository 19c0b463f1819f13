/*
 * Works out when the frames of a film were taken and how fast to play it. Times are read in
 * milliseconds and handed out in seconds. ReadFrameTimes tries one frame time for the whole film,
 * then a vector of times, then the phases, and falls through to the next source when one gives
 * nothing usable. ReadCineRate uses the first two in the same order. An empty list stands for no
 * answer.
 */
#include "dicom/film_times.h"

#include "dicom/sequence_items.h"

#include <algorithm>

namespace {

constexpr double Millisecond = 0.001;

double Seconds(const TDicomAttributes &attributes, std::uint16_t group, std::uint16_t element)
{
    return attributes.GetFloat(group, element) * Millisecond;
}

// Each value is the time from the frame before; the last frame is as long as its neighbour.
TFrameTimes TimesOfVector(const TDicomAttributes &attributes, int frameCount)
{
    const TDicomAttribute *vector = attributes.GetItem(0x0018, 0x1065);
    if (!vector || frameCount < 2 || vector->GetCount() < frameCount)
        return {};
    TFrameTimes times;
    double start = 0;
    for (int i = 0; i < frameCount; ++i) {
        // Entry i + 1 tells how long frame i lasts, so entry 0 is not used: 0, 100, 200 gives
        // durations of 0.1, 0.2, 0.2 and starts of 0, 0.1, 0.3.
        times.push_back({start, vector->GetAsFloat(std::min(i + 1, frameCount - 1)) * Millisecond});
        start += times.back().Duration;
    }
    return times;
}

// Several detectors or energy windows go through the phases one after another.
TFrameTimes TimesOfPhases(const TDicomAttributes &attributes, int frameCount)
{
    TFrameTimes times;
    double start = 0;
    // Each pass goes through the phases once, and start runs on between passes: two phases of 3
    // frames fill a film of 12 in two passes. A pass that adds no frame must end the loop, or it
    // would run for ever.
    for (std::size_t known = 0;; known = times.size()) {
        ForEachItem(attributes, 0x0054, 0x0032, [&](const TDicomAttributes &phase) {
            const double duration = Seconds(phase, 0x0018, 0x1242), pause = Seconds(phase, 0x0054, 0x0038);
            start += Seconds(phase, 0x0054, 0x0036);
            for (int i = phase.getInteger(0x0054, 0x0033); i > 0 && std::ssize(times) < frameCount; --i) {
                times.push_back({start, duration});
                start += duration + pause;
            }
        });
        if (std::ssize(times) >= frameCount)
            return times;
        if (times.size() == known)
            return {};
    }
}

TFrameTimes Checked(TFrameTimes times)
{
    // A single duration of 0 or less discards the whole list, so that the caller tries its next
    // source.
    return std::ranges::all_of(times, [](const TFrameTime &time) { return time.Duration > 0; })
               ? std::move(times)
               : TFrameTimes();
}

} // namespace

TFrameTimes EvenFrameTimes(double duration, int frameCount)
{
    TFrameTimes times;
    for (int i = 0; i < frameCount; ++i)
        times.push_back({i * duration, duration});
    return times;
}

TFrameTimes ReadFrameTimes(const TDicomAttributes &attributes, int frameCount)
{
    if (const double frameTime = Seconds(attributes, 0x0018, 0x1063); frameTime > 0)
        return EvenFrameTimes(frameTime, frameCount);
    TFrameTimes times = Checked(TimesOfVector(attributes, frameCount));
    return times.empty() ? Checked(TimesOfPhases(attributes, frameCount)) : times;
}

// Phases are no pace for the eye: a frame of theirs takes seconds.
double ReadCineRate(const TDicomAttributes &attributes, int frameCount)
{
    if (const double frameTime = Seconds(attributes, 0x0018, 0x1063); frameTime > 0)
        return 1 / frameTime;
    const TFrameTimes times = Checked(TimesOfVector(attributes, frameCount));
    // The end of the last frame is the length of the film: 3 frames in 0.5 s give 6 a second.
    return times.empty() ? 0 : frameCount / (times.back().Start + times.back().Duration);
}
