#pragma once

#include "image_model/geometry/pixel_buffer.h"
#include "platform/byte_buffer.h"

#include <optional>

struct TValueRange {
    int Min = 0, Max = 0;
};

// Decoded DICOM frames are top-down rows without padding, colour as R, G, B. These
// two take one into an image's bottom-up rows; pixels that the frame lacks are 0.
void CopyDicomFrame(TByteSpan frame, std::uint8_t *bits, int width, int height, int bitCount);
// And back, for a file. Of 32 bits a pixel R, G and B remain.
TByteBuffer MakeDicomFrame(TByteSpan bits, int width, int height, int bitCount);
// The smallest and largest stored value of grey pixels; 0 to 255 for colour. Padding values
// don't count, unless there are no others.
TValueRange PixelRange(const TPixelSource &pixels, const std::optional<TValueRange> &padding = {});
