#pragma once

#include "platform/byte_buffer.h"

#include <functional>

// 16-bit pixels pack better with all their low bytes first and all high bytes behind.
void SplitBytePlanes(TByteSpan pixels, const std::function<void(TByteSpan)> &usePiece);
void JoinBytePlanes(TByteSpan planes, std::uint8_t *pixels);
