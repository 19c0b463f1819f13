#pragma once

#include "image_model/geometry/pixel_buffer.h"
#include "image_model/geometry/thread_calculator.h"
#include "image_model/image/image_types.h"

// How pixel values become colours. The window is in stored units; a width of 0
// counts as 1. Without a look-up table the window is linear, without a palette
// the picture is grey. Colour pixels use the linear window alone.
struct TDisplayMapping {
    int WindowCenter = 0, WindowWidth = 0;
    TLUTData Lut;
    TRGBPalette Palette;
};

// These draw sourceRect (image pixels, y from the top) into destRect of the
// target: resampled, windowed and coloured in one pass. Below half size every source pixel
// counts: small bright details must not fall between the ones that are read. What lies outside the target
// is left out; an unknown pixel format draws nothing. Safe from several threads.
void BiCubicWinToBuf8(const TPixelSource &source, const TDisplayMapping &mapping, const TRectF &sourceRect,
                      const TPixelTarget &target, const TRect &destRect);
void BiCubicWinToBuf24(const TPixelSource &source, const TDisplayMapping &mapping, const TRectF &sourceRect,
                       const TPixelTarget &target, const TRect &destRect,
                       TImageThreadCalculator &calculator = GlobalImageCalculator());
void BiCubicWinToBuf32(const TPixelSource &source, const TDisplayMapping &mapping, const TRectF &sourceRect,
                       const TPixelTarget &target, const TRect &destRect,
                       TImageThreadCalculator &calculator = GlobalImageCalculator());

// The quicker bilinear form for video frames, the only one that takes hpfYUY2.
void BiLinearWinToBuf32(const TPixelSource &source, const TDisplayMapping &mapping, const TRect &sourceRect,
                        const TPixelTarget &target, const TRect &destRect);

// Draw a DICOM overlay plane white over the picture. The plane has one byte a
// pixel, 0 or 128, in bottom-up rows without padding.
void BiCubicOverlayToBuf24(const std::uint8_t *plane, int planeWidth, int planeHeight,
                           const TRectF &sourceRect, const TPixelTarget &target, const TRect &destRect,
                           TImageThreadCalculator &calculator = GlobalImageCalculator());
void BiCubicOverlayToBuf32(const std::uint8_t *plane, int planeWidth, int planeHeight,
                           const TRectF &sourceRect, const TPixelTarget &target, const TRect &destRect,
                           TImageThreadCalculator &calculator = GlobalImageCalculator());
