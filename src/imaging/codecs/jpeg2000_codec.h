#pragma once

#include "platform/byte_buffer.h"

#include <cstdint>
#include <vector>

struct TJpeg2000Samples {
    TByteBuffer Data; // colour-by-pixel; 1 byte a sample up to 8 bits and for colour, else 2
    int SamplesPerPixel = 1;
    int BytesPerSample = 1;
    int Precision = 8; // bits of a coded sample
    bool IsSigned = false;
    bool IsRGB = false; // else in the colour model that went in
};

// Raises with the library's text when the codestream cannot be decoded or has another size
// than the image.
TJpeg2000Samples DecodeJpeg2000(TByteSpan data, int width, int height);

struct TJpeg2000Source {
    int Width = 0, Height = 0;
    int SamplesPerPixel = 1;
    int BitsAllocated = 8;
    int BitsStored = 8;
    bool Signed = false;
};

// Always lossless.
std::vector<std::uint8_t> EncodeJpeg2000(TByteSpan pixels, const TJpeg2000Source &source);
