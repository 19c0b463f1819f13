#pragma once

#include "imaging/codecs/frame_layout.h"
#include "platform/byte_buffer.h"

#include <cstdint>
#include <vector>

// Out holds exactly the decoded frame. Raises for a damaged frame.
void DecodeRLEFrame(TByteSpan data, const TFrameLayout &layout, std::span<std::uint8_t> out);
std::vector<std::uint8_t> EncodeRLEFrame(TByteSpan pixels, const TFrameLayout &layout);
void PackBitsSegment(const std::uint8_t *source, std::size_t count, std::size_t stride,
                     std::vector<std::uint8_t> &out);
