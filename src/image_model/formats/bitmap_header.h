#pragma once

#include "platform/files/byte_stream.h"

#include <cstdint>

// The 40 bytes before the colour table and the pixels in the system's own records.
struct TBitmapHeader {
    static constexpr int Length = 40;

    std::int32_t Width = 0, Height = 0;
    std::uint16_t Planes = 1, BitCount = 0;
    bool Grey16 = false; // 16 bits are one grey value
    std::int32_t SizeImage = 0, ColorsUsed = 0;
    std::int32_t XPelsPerMeter = 1, YPelsPerMeter = 1; // 0 and 1: not known

    void LoadFromStream(TByteStream &stream);
    void LoadFromBytes(const void *bytes); // of that length
    void SaveToStream(TByteStream &stream) const;
};
