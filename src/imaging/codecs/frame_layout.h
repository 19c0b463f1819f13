#pragma once

#include "platform/byte_buffer.h"

#include <cstddef>
#include <cstdint>

struct TFrameLayout {
    int Width = 0, Height = 0;
    int SamplesPerPixel = 1;
    int BitsAllocated = 8;
    int PlanarConfiguration = 0;

    int BytesPerSample() const { return (BitsAllocated + 7) / 8; }
    std::size_t Pixels() const { return static_cast<std::size_t>(Width) * static_cast<std::size_t>(Height); }
};

// Bytes of one decoded frame. Raises for an empty frame and for one above 2 GB:
// the sizes come from files.
std::size_t DecodedLength(const TFrameLayout &layout);

// Raises when a frame to encode holds fewer bytes than its layout says; else that length.
std::size_t CheckedFrameLength(std::size_t available, const TFrameLayout &layout);

// 8-bit samples become 16-bit ones. Both may start at the same address.
void WidenSamples(const std::uint8_t *bytes, std::size_t count, std::uint8_t *words, bool isSigned = false);

// The planes of a colour frame become samples per pixel.
TByteBuffer InterleavePlanes(TByteSpan planes);
