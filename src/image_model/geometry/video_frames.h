#pragma once

#include "image_model/geometry/pixel_buffer.h"
#include "platform/geometry2d.h"

// A packed Y0 U Y1 V frame as B, G, R in reversed row order; no row is padded.
// The last pixel of an odd width is not converted.
void YUY2ToBGR24(const std::uint8_t *frame, std::uint8_t *output, int width, int height);

// Drops the fourth byte of every pixel; no row is padded.
void BGRA32ToBGR24(const std::uint8_t *frame, std::uint8_t *output, int width, int height);

// Draws part of a packed frame into a 32-bit target, bilinear and windowed.
void DrawYUY2Frame(const TPixelSource &frame, int windowCenter, int windowWidth, const TRectF &sourceRect,
                   const TPixelTarget &target, const TRect &destRect);
