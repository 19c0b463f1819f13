#pragma once

#include <algorithm>
#include <cstdint>
#include <functional>

using TPeloraProgressEvent = std::function<void(int percentProgress)>;

// Tells how far the rows of a picture are: 0 at the start, 100 at the end, and in
// between each percentage once.
class TProgress {
public:
    explicit TProgress(const TPeloraProgressEvent &event) : FEvent(event) { Report(0); }

    void Row(int row, int height)
    {
        if (height > 1)
            Report(static_cast<int>(std::int64_t{row} * 100 / (height - 1)));
    }
    void End() { Report(100); }

private:
    void Report(int percent)
    {
        percent = std::clamp(percent, 0, 100);
        if (FEvent && percent != FLast)
            FEvent(percent);
        FLast = percent;
    }

    const TPeloraProgressEvent &FEvent;
    int FLast = -1;
};
