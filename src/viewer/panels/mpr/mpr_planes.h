#pragma once

#include "viewer/panels/mpr/line_mpr.h"

#include <array>
#include <functional>

// The planes of an MPR layout. The numbers are stored.
enum TPanelTypeMPR : std::uint8_t { ptAxial, ptSagital, ptCoronary };
inline constexpr std::array AllPanelTypesMPR = {ptAxial, ptSagital, ptCoronary};

// The three planes through one volume, and the lines that show each of them in the two others.
class TMPRPlanes {
public:
    explicit TMPRPlanes(const std::shared_ptr<const ThxMPRVolume> &volume);
    TMPRPlanes(const TMPRPlanes &) = delete;
    TMPRPlanes &operator=(const TMPRPlanes &) = delete;

    TSliceMPR &Slice(TPanelTypeMPR plane) { return FSlices[plane]; }
    std::array<ThxLineMPR, 2> &LinesIn(TPanelTypeMPR plane) { return FLines[plane]; }
    TPanelTypeMPR PlaneOf(const ThxLineMPR &line) const; // that the line shows
    bool LinesVisible = true;

    // A line in the view of some plane that is being dragged stays as the mouse has it.
    void SetLineLocations(const std::function<bool(const ThxLineMPR &)> &isDragged = {});
    // The user has changed a plane by its line.
    std::function<void(TPanelTypeMPR)> OnSliceChanged;
    std::function<void()> OnLinesMoved;

private:
    std::array<TSliceMPR, 3> FSlices;
    std::array<std::array<ThxLineMPR, 2>, 3> FLines; // by the view that draws them
};
