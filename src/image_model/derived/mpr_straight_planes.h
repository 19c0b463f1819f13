#pragma once

#include "image_model/derived/mpr_sampling.h"

// SampleMPRPlane, many times as fast, for planes along the axes of the volume, as they are until the
// user turns them. False for others, and where slices don't stand straight above each other.
bool SampleStraightPlane(const TMPRSamples &samples, const ThxPlane3D &plane, const TVoxelCoordArray &slab,
                         TMPRMode mode, int width, int height, std::uint8_t *bits);
