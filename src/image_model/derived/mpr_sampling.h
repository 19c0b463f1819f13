#pragma once

#include "image_model/geometry/geometry3d.h"

#include <cstdint>
#include <vector>

// How the samples of a thick slice become one value.
enum TMPRMode : std::uint8_t { mmAverage, mmMax, mmMin };

// Where a slice lies in the volume, in voxels.
struct TMPRSlicePlace {
    float X = 0, Y = 0, Z = 0;
};

// The slices of a volume, one after another with their top row first.
struct TMPRSamples {
    const std::uint16_t *Data = nullptr;
    bool IsUnsigned = true;
    int Columns = 0, Rows = 0, Slices = 0;
    float ScaleX = 1, ScaleY = 1, ScaleZ = 1; // columns, rows and slices in a voxel
    // Only for slices that don't stand straight above each other in even gaps: the place of
    // each. ScaleZ then says nothing.
    std::vector<TMPRSlicePlace> Places;
    int MinValue = 0; // outside of the volume
};

// Fills a bottom-up picture. The slab holds the steps from the plane to each layer of a thick
// slice; a single one is the plane itself.
void SampleMPRPlane(const TMPRSamples &samples, const ThxPlane3D &plane, const TVoxelCoordArray &slab,
                    TMPRMode mode, int width, int height, std::uint8_t *bits);
