#pragma once

#include "imaging/codecs/frame_layout.h"
#include "platform/byte_buffer.h"

#include <cstdint>
#include <vector>

// Both raise with the library's reason. Out holds exactly the decoded frame; returns how many
// bits the stream has for a sample.
int JpegLsDecodeBuffer(TByteSpan data, const TFrameLayout &layout, std::span<std::uint8_t> out);
std::vector<std::uint8_t> JpegLsEncodeBuffer(TByteSpan pixels, const TFrameLayout &layout);
