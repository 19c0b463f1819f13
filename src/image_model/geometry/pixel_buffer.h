#pragma once

#include <cstddef>
#include <cstdint>

enum ThxImagePixelFormat : std::uint8_t {
    hpfUnknown,
    hpf8bit,
    hpf16bitS,
    hpf16bitU,
    hpf24bit,
    hpf32bit,
    hpfYUY2, // video frames: Y0 U Y1 V, rows top-down and not padded
};

// Bytes of a stored row: padded to a multiple of 4.
constexpr std::int64_t ScanLineBytes(std::int64_t width, int bitsPerPixel)
{
    return (width * bitsPerPixel + 31) / 32 * 4;
}

// Stored pixels to draw from: rows bottom-up and padded, except for video frames.
struct TPixelSource {
    const std::uint8_t *Bits = nullptr;
    ThxImagePixelFormat Format = hpfUnknown;
    int Width = 0, Height = 0;
};

// The target of a drawing operation: Bits is the picture's top-left pixel, Stride
// the signed way to the next row down, so that bottom-up blocks and a QImage both fit.
struct TPixelTarget {
    std::uint8_t *Bits = nullptr;
    std::ptrdiff_t Stride = 0;
    int Width = 0, Height = 0;
};
