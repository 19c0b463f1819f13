#pragma once

#include "imaging/image_palette.h"

#include <cstddef>
#include <cstdint>
#include <span>

// Where a kernel writes: the first byte of the top row, and the bytes from one row to the
// next (negative in a bottom-up bitmap).
struct TPixelRows {
    std::uint8_t *Top = nullptr;
    std::ptrdiff_t Stride = 0;
};

// The samples from Low to High spread over the output's range. Nothing is drawn when both
// are equal. Where regions of palettes overlap, the later palette wins.
struct TSampleWindow {
    int Low = 0, High = 0;
    bool Invert = false;
    std::span<const TDicomImagePalette> Palettes = {};
};

// Source rows are packed: little-endian samples of the named type, or colour as R, G, B
// per pixel (Rgb), in three planes (RgbPlanes), or as B, G, R per pixel (Bgr).
using TWindowKernel = void(const std::uint8_t *source, int width, int height, TPixelRows target,
                           const TSampleWindow &window);

// B, G, R bytes.
extern TWindowKernel &WindowU8ToBitmap24, &WindowU16ToBitmap24, &WindowS16ToBitmap24, &WindowF32ToBitmap24;
extern TWindowKernel &WindowRgbToBitmap24, &WindowRgbPlanesToBitmap24, &WindowBgrToBitmap24;

// 32-bit words 0xFFRRGGBB, as in QImage::Format_RGB32.
extern TWindowKernel &WindowU8ToColor32, &WindowU16ToColor32, &WindowS16ToColor32, &WindowU32ToColor32;
extern TWindowKernel &WindowS32ToColor32, &WindowF32ToColor32;
extern TWindowKernel &WindowRgbToColor32, &WindowRgbPlanesToColor32, &WindowBgrToColor32;

// 16-bit words from 0 to 4095, without palettes.
extern TWindowKernel &WindowU8ToWord12, &WindowU16ToWord12, &WindowS16ToWord12, &WindowF32ToWord12;

// Stored words to modality values and back. The way back truncates; its factor is 1 / slope
// and its offset -intercept / slope.
void RescaleInt16ToFloat(const std::uint16_t *source, int width, int height, float *target, float slope,
                         float intercept);
void RescaleInt16ToFloatSigned(const std::int16_t *source, int width, int height, float *target, float slope,
                               float intercept);
void RescaleFloatToInt16(const float *source, int width, int height, std::uint16_t *target, float factor,
                         float offset);

// Turns and flips of packed rows whose elements have 1, 2, 3 or 4 bytes. Source and target
// must not overlap. Width and height are the source's; Left is counter-clockwise.
using TTurnKernel = void(const std::uint8_t *source, int width, int height, std::uint8_t *target,
                         int elementSize);
TTurnKernel RotatePixelsRight, RotatePixels180, RotatePixelsLeft;
TTurnKernel FlipPixelsVert, FlipPixelsHorz;

// The same turns between rows that lie sourceStride and target.Stride bytes apart.
using TTurnRowsKernel = void(const std::uint8_t *source, std::ptrdiff_t sourceStride, int width, int height,
                             TPixelRows target, int elementSize);
TTurnRowsKernel RotateRowsRight, RotateRowsLeft;
