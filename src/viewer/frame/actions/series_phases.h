#pragma once

#include "image_model/study/isobr_list.h"

// An image of a series that was taken several times over, and in which pass.
struct TPhaseImage {
    IIsobr Image;
    int Phase = 1;
};

// By slice, and there by phase. Empty when every slice was taken once.
std::vector<TPhaseImage> FindSeriesPhases(const std::vector<IIsobr> &series);

enum TPhaseSplit : std::uint8_t { psSplit, psNoPhases, psSplitBefore };

// Adds copies of the images to the list, as a series for each phase.
TPhaseSplit SplitSeriesByPhases(TIsobrList &list, const IIsobr &image, const std::vector<IIsobr> &series);

// Without these copies, as long as they show what their sources keep.
void LeavePhaseCopiesOut(std::vector<IIsobr> &images);
