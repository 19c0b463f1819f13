#pragma once

#include "image_model/image/isobr.h"

#include <QPointF>

// The counts per second inside a region, over the time of a study.
struct TActivityCurve {
    std::shared_ptr<TOblastj> Region;
    std::vector<QPointF> Points; // each stands at the end of its frame; the first one is (0, 0)

    void Smooth3();
    void Smooth5();
    void Subtract(const TActivityCurve &background); // as far as both reach
    void Scale(double factor);
    double ValueAt(double time) const; // between the points
};

struct TActivityCurves {
    bool IsMinuteScale = false; // the unit of time, else seconds
    std::vector<TActivityCurve> Curves;

    double DayFraction(double time) const { return time / (IsMinuteScale ? 1440 : 86400); }
};

// One curve for each region of the first film; the regions with the same numbers on the next ones
// continue them. Films whose frame times nobody knows take the given one, in seconds, or are left
// out.
TActivityCurves CalcActivityCurves(const std::vector<IIsobr> &films, double unknownFrameTime = 0);

// When the curve reaches half of its maximum, the maximum, and half of it again.
struct TActivityTimes {
    double HalfRise = 0, Maximum = 0, HalfFall = 0;
};
TActivityTimes CalcActivityTimes(const TActivityCurve &curve);
