/*
 * Moves pixels between the top-down, gapless rows of a DICOM frame and the bottom-up rows of an
 * image buffer, and finds the span of the stored values. Both copies reverse the order of rows,
 * and 24-bit colour also has the first and third byte of each pixel swapped. A frame may be
 * shorter than the image needs, but a buffer must hold all its rows at their full ScanLineBytes
 * length.
 */
#include "image_model/image/dicom_frame.h"

#include "image_model/geometry/thread_calculator.h"

#include <algorithm>
#include <limits>

namespace {

void CopyColorRow(const std::uint8_t *rgb, std::size_t bytes, std::uint8_t *bgr)
{
    for (std::size_t i = 0; i + 2 < bytes; i += 3) {
        bgr[i] = rgb[i + 2];
        bgr[i + 1] = rgb[i + 1];
        bgr[i + 2] = rgb[i];
    }
}

template <class T>
TValueRange RangeOfRows(const TPixelSource &pixels, const std::optional<TValueRange> &padding)
{
    const std::int64_t rowBytes = ScanLineBytes(pixels.Width, sizeof(T) * 8);
    // The bounds start crossed, so they are still crossed after the loops if no pixel counted.
    T lowest = std::numeric_limits<T>::max(), highest = std::numeric_limits<T>::min();
    for (int y = 0; y < pixels.Height; ++y) {
        const T *row = reinterpret_cast<const T *>(pixels.Bits + rowBytes * y);
        for (int x = 0; x < pixels.Width; ++x) {
            if (padding && row[x] >= padding->Min && row[x] <= padding->Max)
                continue;
            lowest = std::min(lowest, row[x]);
            highest = std::max(highest, row[x]);
        }
    }
    // Where padding excluded all pixels, a second pass counts them: an 8-bit image of zeros with
    // padding 0 to 0 gives 0 to 0.
    if (lowest > highest)
        return RangeOfRows<T>(pixels, {});
    return {lowest, highest};
}

} // namespace

void CopyDicomFrame(TByteSpan frame, std::uint8_t *bits, int width, int height, int bitCount)
{
    const auto frameRow = static_cast<std::size_t>(width) * static_cast<std::size_t>(bitCount / 8);
    const auto bufferRow = static_cast<std::size_t>(ScanLineBytes(width, bitCount));
    // Both bounds are inclusive. Each y writes a buffer row of its own, so ranges of rows can run
    // in any order or at once.
    const auto copyRows = [=](int y1, int y2) {
        for (int y = y1; y <= y2; ++y) {
            std::uint8_t *row = bits + bufferRow * static_cast<std::size_t>(height - 1 - y);
            // Clamping keeps reads inside a short frame: with 10 bytes and rows of 4, row 2 starts
            // at 8 and gets 2 bytes, row 3 starts at 10 and gets none.
            const std::size_t offset = std::min(frameRow * static_cast<std::size_t>(y), frame.size());
            const std::size_t bytes = std::min(frameRow, frame.size() - offset);
            std::fill(row + bytes, row + bufferRow, std::uint8_t{0});
            if (bitCount == 24)
                CopyColorRow(frame.data() + offset, bytes, row);
            else
                std::copy_n(frame.data() + offset, bytes, row);
        }
    };
    constexpr std::size_t large = 8 << 20; // slices, of which many are read at a time, are smaller
    if (frame.size() < large)
        copyRows(0, height - 1);
    else
        GlobalImageCalculator().StartCalcProc(copyRows, height);
}

TByteBuffer MakeDicomFrame(TByteSpan bits, int width, int height, int bitCount)
{
    const auto bytes = static_cast<std::size_t>(bitCount / 8);
    // A fourth byte is dropped, so 32-bit pixels leave as 3 bytes, while 8 and 16 bits keep their
    // size.
    const std::size_t frameRow = static_cast<std::size_t>(width) * std::min<std::size_t>(bytes, 3);
    const auto bufferRow = static_cast<std::size_t>(ScanLineBytes(width, bitCount));
    TByteBuffer frame(frameRow * static_cast<std::size_t>(height));
    std::uint8_t *target = frame.Data();
    // The last stored row is the top of the picture, so reading backwards fills the frame from its
    // start.
    for (int y = height - 1; y >= 0; --y, target += frameRow) {
        const std::uint8_t *row = bits.data() + bufferRow * static_cast<std::size_t>(y);
        if (bytes < 3) {
            std::copy_n(row, frameRow, target);
            continue;
        }
        // The two steps differ for 32 bits: x moves by 4 in the buffer while i moves by 3 in the
        // frame.
        for (std::size_t x = 0, i = 0; i < frameRow; x += bytes, i += 3) {
            target[i] = row[x + 2];
            target[i + 1] = row[x + 1];
            target[i + 2] = row[x];
        }
    }
    return frame;
}

TValueRange PixelRange(const TPixelSource &pixels, const std::optional<TValueRange> &padding)
{
    switch (pixels.Format) {
    case hpf8bit:
        return RangeOfRows<std::uint8_t>(pixels, padding);
    case hpf16bitS:
        return RangeOfRows<std::int16_t>(pixels, padding);
    case hpf16bitU:
        return RangeOfRows<std::uint16_t>(pixels, padding);
    default:
        return {0, 255};
    }
}
