/*
 * Works out and checks how many bytes an uncompressed frame takes, and rearranges samples for the
 * codecs. A frame to encode goes through the same limits as a decoded one, because
 * CheckedFrameLength builds on DecodedLength.
 */
#include "imaging/codecs/frame_layout.h"

#include <limits>
#include <stdexcept>

std::size_t DecodedLength(const TFrameLayout &layout)
{
    const std::int64_t limit = std::numeric_limits<std::int32_t>::max();
    const std::int64_t perPixel = std::int64_t{layout.SamplesPerPixel} * layout.BytesPerSample();
    if (layout.Width <= 0 || layout.Height <= 0 || perPixel <= 0)
        throw std::runtime_error("The image has no pixels");
    // Width times height fits 64 bits, but a further factor might not, so the limit is divided
    // instead.
    if (perPixel > limit || std::int64_t{layout.Width} * layout.Height > limit / perPixel)
        throw std::runtime_error("The image is too large");
    return layout.Pixels() * static_cast<std::size_t>(perPixel);
}

std::size_t CheckedFrameLength(std::size_t available, const TFrameLayout &layout)
{
    const std::size_t length = DecodedLength(layout);
    if (available < length)
        throw std::runtime_error("The frame holds fewer samples than the image has");
    return length;
}

void WidenSamples(const std::uint8_t *bytes, std::size_t count, std::uint8_t *words, bool isSigned)
{
    // Runs from the last sample down: in a shared buffer word i covers bytes 2i and 2i+1, and the
    // higher ones have been read by then. A signed 0x80 becomes 0xFF80, still -128.
    for (std::size_t i = count; i-- > 0;) {
        words[2 * i + 1] = isSigned && bytes[i] & 0x80 ? 0xFF : 0;
        words[2 * i] = bytes[i];
    }
}

TByteBuffer InterleavePlanes(TByteSpan planes)
{
    const std::size_t count = planes.size() / 3;
    TByteBuffer result(count * 3);
    const std::uint8_t *first = planes.data(), *second = first + count, *third = second + count;
    std::uint8_t *out = result.Data();
    for (std::size_t i = 0; i < count; ++i, out += 3) {
        out[0] = first[i];
        out[1] = second[i];
        out[2] = third[i];
    }
    return result;
}
