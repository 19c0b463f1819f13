#pragma once

#include "platform/byte_buffer.h"

// Steps between the colour samples that files store and the one form the program
// works with: 8-bit R, G, B per pixel.

// Pairs of pixels as Y1 Y2 Cb Cr become Y Cb Cr per pixel.
TByteBuffer ExpandYbr422(TByteSpan pairs, std::size_t pixels);
// Samples of 2 or 4 bytes keep their 8 most significant bits.
TByteBuffer ReduceTo8Bits(TByteSpan samples, int bytesPerSample, int bitsStored);

void ConvertYbrToRgb(std::span<std::uint8_t> pixels);
void ExchangeRedAndBlue(std::span<std::uint8_t> pixels);
