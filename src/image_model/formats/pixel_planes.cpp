/*
 * Sorts the bytes of 16-bit pixels into two planes and back: 10 11 20 21 becomes 10 20 11 21.
 */
#include "image_model/formats/pixel_planes.h"

#include <algorithm>
#include <array>

void SplitBytePlanes(TByteSpan pixels, const std::function<void(TByteSpan)> &usePiece)
{
    std::array<std::uint8_t, 32768> piece; // stays in the cache
    // An odd last byte is dropped.
    const std::size_t count = pixels.size() / 2;
    for (const std::size_t plane : {0, 1}) {
        for (std::size_t first = 0; first < count; first += piece.size()) {
            const std::size_t length = std::min(piece.size(), count - first);
            const std::uint8_t *source = pixels.data() + 2 * first + plane;
            for (std::size_t i = 0; i < length; ++i)
                piece[i] = source[2 * i];
            // The next round overwrites the piece, so usePiece must finish with it before
            // returning.
            usePiece({piece.data(), length});
        }
    }
}

// The target needs room for 2 * count bytes and must not overlap the planes.
void JoinBytePlanes(TByteSpan planes, std::uint8_t *pixels)
{
    const std::size_t count = planes.size() / 2;
    const std::uint8_t *low = planes.data(), *high = low + count;
    for (std::size_t i = 0; i < count; ++i) {
        pixels[2 * i] = low[i];
        pixels[2 * i + 1] = high[i];
    }
}
