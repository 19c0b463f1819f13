#pragma once

#include "image_model/geometry/polygon.h"

#include <cstdint>
#include <vector>

class TIsobr;

// Densities are modality values, of colour pixels the sum of the three parts.
struct TDensityCount {
    int Density;
    std::uint32_t Count;
};
// How often each one occurs, by stored value. The spans lie within the image, whose pixels must
// be in memory.
std::vector<TDensityCount> CountDensities(TIsobr &image, const std::vector<TPolygonRows::TSpan> &spans);

struct TRegionStatistics {
    std::int64_t ValueCount = 0; // pixels that the image has; without any the rest is 0
    double Density = 0, DensityMin = 0, DensityMax = 0;
    double PlotnSKO = 0;                 // standard deviation
    std::vector<std::int32_t> Gistogram; // spans DensityRange
    std::int32_t GistMax = 0;
};

TRegionStatistics CalcRegionStatistics(TIsobr &image, const std::vector<TPolygonRows::TSpan> &spans);

// What the image's smallest and largest pixel mean, for the histogram's axis; of colours
// one part.
struct TDensityRange {
    double Min = 0, Max = 0;
};
TDensityRange DensityRange(const TIsobr &image);
