#include "image_model/formats/pixel_planes.h"

TByteBuffer SplitBytePlanes(TByteSpan pixels)
{
    TByteBuffer planes(pixels.size());
    const std::size_t count = pixels.size() / 2;
    const std::uint8_t *source = pixels.data();
    std::uint8_t *low = planes.Data(), *high = low + count;
    for (std::size_t i = 0; i < count; ++i) {
        low[i] = source[2 * i];
        high[i] = source[2 * i + 1];
    }
    return planes;
}

void JoinBytePlanes(TByteSpan planes, std::uint8_t *pixels)
{
    const std::size_t count = planes.size() / 2;
    const std::uint8_t *low = planes.data(), *high = low + count;
    for (std::size_t i = 0; i < count; ++i) {
        pixels[2 * i] = low[i];
        pixels[2 * i + 1] = high[i];
    }
}
