#pragma once

#include "platform/byte_buffer.h"

// 16-bit pixels pack better with all their low bytes first and all high bytes behind.
TByteBuffer SplitBytePlanes(TByteSpan pixels);
void JoinBytePlanes(TByteSpan planes, std::uint8_t *pixels);
