/*
 * Converts video frames to blue, green, red byte order, either whole and unscaled or resampled
 * into a target. DrawYUY2Frame blends two source rows into a line of Y, U and V, blends two
 * neighbours of that line for each output pixel, and only then converts to colour and applies the
 * window. The two plain converters use integers or copy bytes and know no window.
 */
#include "image_model/geometry/video_frames.h"

#include "image_model/geometry/resampling.h"

namespace {

// One pixel of a packed frame; U and V are shared by a pair. A last pixel without
// a partner takes the colour of the pair before it.
std::array<int, 3> PackedPixel(const std::uint8_t *row, int x, int width)
{
    // In a row of width 5, pixel 4 would belong to pair 2, whose V byte lies past the 10 bytes of
    // the row; the limit width / 2 - 1 = 1 picks the pair before. Width must be at least 2, or the
    // index turns negative.
    const std::uint8_t *const pair = row + std::min(x / 2, width / 2 - 1) * 4;
    return {row[2 * x] - 16, pair[1] - 128, pair[3] - 128};
}

// Y, U and V of the source columns of a run, blended from two rows.
void BlendPackedRows(const TResampling &resampling, const TResampling::TRun &run, TSourcePosition row,
                     int width, double *line)
{
    const std::uint8_t *const first = resampling.SourceRow(row.Pixel);
    const std::uint8_t *const second = resampling.SourceRow(row.Pixel + 1);
    const auto &weights = resampling.Weights()[row.Fraction];
    // The run may reach beyond the source, so every column is clamped before it is read. Linear
    // weights are zero for the outer neighbours, hence just entries 1 and 2.
    for (int i = 0; i < run.SourceWidth; ++i) {
        const int x = resampling.ClampColumn(run.SourceLeft + i);
        const auto a = PackedPixel(first, x, width), b = PackedPixel(second, x, width);
        for (int c = 0; c < 3; ++c)
            line[i * 3 + c] = weights[1] * a[c] + weights[2] * b[c];
    }
}

std::uint8_t ClampByte(int value)
{
    return static_cast<std::uint8_t>(std::clamp(value, 0, 255));
}

} // namespace

void DrawYUY2Frame(const TPixelSource &frame, int windowCenter, int windowWidth, const TRectF &sourceRect,
                   const TPixelTarget &target, const TRect &destRect)
{
    if (frame.Width < 2)
        return;
    // Three samples a pixel, because the line holds Y, U and V separately although the frame packs
    // them in two bytes.
    const TResampling resampling(frame, std::ptrdiff_t{frame.Width} * 2, 3, LinearWeights, sourceRect, target,
                                 destRect);
    const double width = windowWidth == 0 ? 1 : windowWidth;
    const double ratio = 255 / width, offset = windowCenter - width / 2;
    const auto level = [=](double value) {
        // Center 100 and width 200 give offset 0 and ratio 1.275, so 40 becomes 51 and anything
        // from 200 up 255. Clamping comes before the cast, which would otherwise wrap.
        return static_cast<std::uint8_t>(TRounded(std::clamp((value - offset) * ratio, 0.0, 255.0)).Value);
    };
    for (int y = resampling.Drawn().Top; y < resampling.Drawn().Bottom; ++y) {
        std::uint8_t *const out = target.Bits + y * target.Stride;
        for (const TResampling::TRun &run : resampling.Runs()) {
            double line[TResampling::MaxLineSamples];
            BlendPackedRows(resampling, run, resampling.Row(y), frame.Width, line);
            for (int x = run.First; x < run.End; ++x) {
                const TSourcePosition column = resampling.Column(x);
                const auto &w = resampling.Weights()[column.Fraction];
                // SourceLeft lies one column before the lowest pixel of the run, so the index is
                // at least 1 and the right neighbour s[3] is in the line as well.
                const double *const s = line + (column.Pixel - run.SourceLeft) * 3;
                const double luma = (w[1] * s[0] + w[2] * s[3]) * 1.164383;
                const double u = w[1] * s[1] + w[2] * s[4], v = w[1] * s[2] + w[2] * s[5];
                std::uint8_t *const pixel = out + std::ptrdiff_t{x} * 4;
                pixel[0] = level(luma + 2.017232 * u);
                pixel[1] = level(luma - 0.391762 * u - 0.812968 * v);
                pixel[2] = level(luma + 1.596027 * v);
                pixel[3] = 0;
            }
        }
    }
}

void YUY2ToBGR24(const std::uint8_t *frame, std::uint8_t *output, int width, int height)
{
    for (std::ptrdiff_t y = 0; y < height; ++y) {
        const std::uint8_t *const row = frame + y * width * 2;
        std::uint8_t *const out = output + (height - 1 - y) * width * 3;
        for (int x = 0; x + 1 < width; x += 2) {
            const int d = row[2 * x + 1] - 128, e = row[2 * x + 3] - 128;
            for (int i = x; i <= x + 1; ++i) {
                // Fixed point in 1/256, with 128 added to round: a Y of 235 gives (298 x 219 +
                // 128) / 256 = 255. Overshoot from the colour terms is left to ClampByte.
                const int c = 298 * (row[2 * i] - 16) + 128;
                out[3 * i] = ClampByte((c + 516 * d) / 256);
                out[3 * i + 1] = ClampByte((c - 100 * d - 208 * e) / 256);
                out[3 * i + 2] = ClampByte((c + 409 * e) / 256);
            }
        }
    }
}

void BGRA32ToBGR24(const std::uint8_t *frame, std::uint8_t *output, int width, int height)
{
    const std::ptrdiff_t pixels = std::ptrdiff_t{width} * height;
    // Row order is kept, unlike in YUY2ToBGR24. Writing at i * 3 does not overtake reading at i *
    // 4, so output may be the frame itself.
    for (std::ptrdiff_t i = 0; i < pixels; ++i)
        for (int c = 0; c < 3; ++c)
            output[i * 3 + c] = frame[i * 4 + c];
}
