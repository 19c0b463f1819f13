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

// The same densities summed up, for one frame after another of a film.
class TDensitySums {
public:
    explicit TDensitySums(const TIsobr &film);
    // The frame's bits lie like those of the film.
    std::int64_t Of(const std::uint8_t *frame, const std::vector<TPolygonRows::TSpan> &spans) const;

private:
    const int FRowSize, FHeight, FBytes; // of a row and of a pixel; no bytes: pixels without densities
    std::vector<int> FDensities;         // by stored 16-bit value
};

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
