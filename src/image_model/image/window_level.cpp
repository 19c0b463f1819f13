/*
 * Converts 16-bit samples into 8-bit display levels through a window of centre and width. The
 * first two functions bring a window from modality values to stored units, the units in which
 * TWindowLevel compares samples. Both converters build one TWindowLevel and apply it row by row,
 * the threaded one with an optional look-up table.
 */
#include "image_model/image/window_level.h"

#include "image_model/geometry/pixel_buffer.h"
#include "image_model/geometry/thread_calculator.h"
#include "platform/rounding.h"

namespace {

// Other slopes leave the window as it is.
bool SlopeCounts(double slope)
{
    // Zero and negative slopes do not count either, so callers can divide by any slope that
    // passes.
    return std::abs(slope - 1) > 1e-40 && slope > 1e-40;
}

template <class Sample>
void ConvertRow(const std::uint8_t *source, std::uint8_t *dest, int width, const TWindowLevel &level)
{
    const auto *samples = reinterpret_cast<const Sample *>(source);
    for (int x = 0; x < width; ++x)
        dest[x] = level(samples[x]);
}

} // namespace

int GetStoredWindowWidth(int windowWidth, double rescaleSlope)
{
    return SlopeCounts(rescaleSlope) ? RoundTo<int>(windowWidth / rescaleSlope) : windowWidth;
}

int GetStoredWindowCenter(int windowCenter, int rescaleIntercept, double rescaleSlope)
{
    // The intercept goes first, then the slope: centre 40 with intercept -1024 and slope 2 gives
    // 532.
    const double center = static_cast<double>(windowCenter) - rescaleIntercept;
    return RoundTo<int>(SlopeCounts(rescaleSlope) ? center / rescaleSlope : center);
}

TWindowLevel::TWindowLevel(int center, int width, TLUTData lut) : FLut(std::move(lut))
{
    const double w = width == 0 ? 1 : width;
    // This is 255 * (value - center + w / 2) / w with both sides doubled, which keeps the half of
    // an odd width whole. For centre 40 and width 400, -160 gives 0, 40 gives 127 and 240 gives
    // 255.
    if (FLut.empty()) {
        FFactor = 510;
        FOffset = 255 * w - 510.0 * center;
        FDivisor = 2 * w;
        FLast = 255;
    } else {
        // The result is an index into the table, so it is limited to the last entry. Here half the
        // width is truncated, unlike in the linear form.
        FLast = static_cast<double>(FLut.size() - 1);
        FFactor = FLast;
        FOffset = -FLast * (center - std::trunc(w / 2));
        FDivisor = w;
    }
}

void Convert16To8(const std::uint8_t *source, std::uint8_t *dest, int width, bool isUnsigned, int center,
                  int windowWidth, std::ptrdiff_t destRowBytes, std::ptrdiff_t sourceRowBytes, int rows)
{
    if (windowWidth == 0)
        return;
    const TWindowLevel level(center, windowWidth);
    const auto convertRow = isUnsigned ? ConvertRow<std::uint16_t> : ConvertRow<std::int16_t>;
    for (std::ptrdiff_t y = 0; y < rows; ++y)
        convertRow(source + y * sourceRowBytes, dest + y * destRowBytes, width, level);
}

void Convert16To8Threaded(const std::uint8_t *source, std::uint8_t *dest, int width, const TLUTData &lut,
                          bool isUnsigned, int center, int windowWidth, int rows)
{
    if (windowWidth == 0)
        return;
    const TWindowLevel level(center, windowWidth, lut);
    const auto convertRow = isUnsigned ? ConvertRow<std::uint16_t> : ConvertRow<std::int16_t>;
    const std::int64_t sourceRowBytes = ScanLineBytes(width, 16), destRowBytes = ScanLineBytes(width, 8);
    // Both y1 and y2 belong to the range. Threads share the level read-only and write separate
    // rows.
    GlobalImageCalculator().StartCalcProc(
        [&](int y1, int y2) {
            for (int y = y1; y <= y2; ++y)
                convertRow(source + y * sourceRowBytes, dest + y * destRowBytes, width, level);
        },
        rows);
}
