/*
 * Builds three planes at right angles through a volume's centre and, for each view, the two lines
 * where the others cross it. The lines keep references into the slice array, so FSlices has to be
 * built before FLines.
 */
#include "viewer/panels/mpr/mpr_planes.h"

namespace {

// Through the middle of the volume, at a right angle to each other.
std::array<TSliceMPR, 3> MakeSlices(const std::shared_ptr<const ThxMPRVolume> &volume)
{
    // A volume of 512 x 400 x 100 gets its first plane at depth 50, sized 512 x 400; the second is
    // 400 x 100, the third 512 x 100.
    const auto w = static_cast<float>(volume->WidthVol()), h = static_cast<float>(volume->HeightVol()),
               d = static_cast<float>(volume->Depth());
    return {TSliceMPR(volume, {0, 0, d / 2}, {1, 0, 0, 0, 1, 0}, w, h),
            TSliceMPR(volume, {w / 2, 0, 0}, {0, 1, 0, 0, 0, 1}, h, d),
            TSliceMPR(volume, {0, h / 2, 0}, {1, 0, 0, 0, 0, 1}, w, d)};
}

} // namespace

TMPRPlanes::TMPRPlanes(const std::shared_ptr<const ThxMPRVolume> &volume)
    : FSlices(MakeSlices(volume)),
      FLines{{{{{FSlices[ptCoronary], FSlices[ptAxial]}, {FSlices[ptSagital], FSlices[ptAxial]}}},
              {{{FSlices[ptAxial], FSlices[ptSagital]}, {FSlices[ptCoronary], FSlices[ptSagital]}}},
              {{{FSlices[ptAxial], FSlices[ptCoronary]}, {FSlices[ptSagital], FSlices[ptCoronary]}}}}}
{
}

TPanelTypeMPR TMPRPlanes::PlaneOf(const ThxLineMPR &line) const
{
    // Each line refers to an element of FSlices, so its distance from the start is the plane's
    // number.
    return static_cast<TPanelTypeMPR>(&line.Slice() - FSlices.data());
}

void TMPRPlanes::SetLineLocations(const std::function<bool(const ThxLineMPR &)> &isDragged)
{
    for (auto &lines : FLines)
        for (ThxLineMPR &line : lines)
            if (!isDragged || !isDragged(line))
                line.SetLineLocation();
    if (OnLinesMoved)
        OnLinesMoved();
}
