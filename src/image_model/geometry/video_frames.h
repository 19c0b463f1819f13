#pragma once

#include <cstdint>

// A packed Y0 U Y1 V frame as B, G, R in reversed row order; no row is padded.
// The last pixel of an odd width is not converted.
void YUY2ToBGR24(const std::uint8_t *frame, std::uint8_t *output, int width, int height);

// Drops the fourth byte of every pixel; no row is padded.
void BGRA32ToBGR24(const std::uint8_t *frame, std::uint8_t *output, int width, int height);
