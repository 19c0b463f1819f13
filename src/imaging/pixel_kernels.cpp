/*
 * Turns grey or colour samples into display pixels through a brightness window and optional
 * palettes, and rescales stored words to floats and back. A window kernel returns early when there
 * is nothing to draw, then maps samples to levels with TWindowing. For grey and colour output,
 * ForEachLayer hands it the areas to paint, each with its palette, bottom layer first, and
 * TLevelColors turns levels into colours. An output type such as TBitmap24 stores the finished
 * value in the row. Nothing is kept between calls.
 */
#include "imaging/pixel_kernels.h"

#include "platform/rounding.h"

#include <algorithm>
#include <array>
#include <limits>
#include <type_traits>

namespace {

// Maps a sample to 0..Top.
template <int Top>
class TWindowing {
public:
    // Low and High must differ, or the factor divides by zero; the kernels check this with
    // DrawsNothing before they build one.
    explicit TWindowing(const TSampleWindow &window)
        : FLow(window.Low),
          FHigh(window.High),
          FFactor(static_cast<float>(Top / (FHigh - FLow))),
          FInvert(window.Invert)
    {
    }

    int operator()(double value) const
    {
        // With Low 0, High 1000 and Top 255, sample 500 gives about 127.5, cut to 127. The float
        // factor lies just below 0.255, so sample 1000 itself gives 254 and only 1001 reaches 255.
        // If Low is above High, the middle case cannot occur and the level jumps from 0 to Top
        // just above High. A NaN fails both comparisons and gets 0, before inversion.
        const int level = value > FHigh   ? Top
                          : value >= FLow ? static_cast<int>(FFactor * (value - FLow))
                                          : 0;
        return FInvert ? Top - level : level;
    }

private:
    double FLow, FHigh;
    float FFactor; // single precision decides where the truncated levels change
    bool FInvert;
};

// The output value of every possible sample. Levels rise or fall with the samples, so that
// the window is computed only where a level ends, not for every sample.
template <class TSample, class TValue>
class TSampleTable {
public:
    template <class TLevelOf, class TValueOf>
    TSampleTable(const TLevelOf &levelOf, const TValueOf &valueOf)
    {
        FillRange(levelOf, valueOf, Min, levelOf(Min), Max, levelOf(Max));
    }
    // Taking Min away puts the lowest sample at index 0: for signed 16-bit samples, -32768 goes to
    // 0 and 32767 to 65535.
    TValue operator()(TSample sample) const { return FValues.data()[std::ptrdiff_t{sample} - Min]; }

    static constexpr std::size_t Size = std::size_t{1} << 8 * sizeof(TSample);

private:
    static constexpr int Min = std::numeric_limits<TSample>::min(), Max = std::numeric_limits<TSample>::max();

    template <class TLevelOf, class TValueOf>
    void FillRange(const TLevelOf &levelOf, const TValueOf &valueOf, int first, int firstLevel, int last,
                   int lastLevel)
    {
        // Equal levels at both ends mean equal levels between them, which holds only while levelOf
        // never turns back. A range of one sample ends here too, so the recursion stops.
        if (firstLevel == lastLevel) {
            std::fill(FValues.begin() + (first - Min), FValues.begin() + (last - Min) + 1,
                      valueOf(firstLevel));
            return;
        }
        // Rounding goes towards first, so both halves hold at least one sample. For bytes and a
        // window from 100 to 101, the level jumps from 0 to 255 between those two samples; eight
        // splits find that edge, with 18 calls of levelOf in place of 256.
        const int middle = first + (last - first) / 2;
        const int middleLevel = levelOf(middle);
        FillRange(levelOf, valueOf, first, firstLevel, middle, middleLevel);
        FillRange(levelOf, valueOf, middle + 1, levelOf(middle + 1), last, lastLevel);
    }

    // Held in the object itself, so a table of 32-bit colours for 16-bit samples takes 256 KB of
    // stack while a kernel uses it.
    std::array<TValue, Size> FValues;
};

std::uint8_t Entry(const std::vector<std::uint8_t> &table, std::size_t index)
{
    // A short table repeats its last entry for higher levels, and an empty one gives 0.
    return table.empty() ? 0 : table[std::min(index, table.size() - 1)];
}

// The colours of the levels 0..255, each channel in its place in the pixel.
struct TLevelColors {
    std::array<std::uint32_t, 256> Red, Green, Blue;

    explicit TLevelColors(const TDicomImagePalette *palette)
    {
        for (std::uint32_t i = 0; i < 256; ++i) {
            // The red word also carries the top byte 0xFF, so that joining one entry of each
            // channel gives a full 0xFFRRGGBB word. Without a palette a level is its own grey: 128
            // becomes 0xFF808080.
            Red[i] = (palette ? Entry(palette->RedTable, i) : i) << 16 | 0xFF000000;
            Green[i] = (palette ? Entry(palette->GreenTable, i) : i) << 8;
            Blue[i] = palette ? Entry(palette->BlueTable, i) : i;
        }
    }
};

// Calls draw(area, palette) from the bottom layer to the top one: the whole image, then
// each later region over it.
template <class TDraw>
void ForEachLayer(std::span<const TDicomImagePalette> palettes, int width, int height, const TDraw &draw)
{
    const TRect image{0, 0, width, height};
    // Searching from the back finds the last palette that covers the whole image. Those before it
    // would be painted over, so they are skipped.
    const auto whole =
        std::find_if(palettes.rbegin(), palettes.rend(),
                     [](const TDicomImagePalette &palette) { return palette.CoversWholeImage(); });
    draw(image, whole == palettes.rend() ? nullptr : &*whole);
    // base() points just behind the palette found, or at the first palette when none was found, so
    // the loop takes exactly the later ones.
    for (auto palette = whole.base(); palette != palettes.end(); ++palette) {
        const TRect &region = palette->Rect;
        if (region.Left > region.Right || region.Top > region.Bottom || region.Right < 0 || region.Bottom < 0)
            continue;
        // Right and Bottom of a region still belong to it, those of an area do not, hence the + 1.
        // Columns 10 to 19 in an image 15 wide become 10 to 15, which draws 10 to 14. Limiting
        // before adding keeps a huge Right from overflowing.
        const TRect area{std::max(region.Left, 0), std::max(region.Top, 0),
                         std::min(region.Right, width - 1) + 1, std::min(region.Bottom, height - 1) + 1};
        if (!area.Empty())
            draw(area, &*palette);
    }
}

// How a finished value is stored in a row of the target.
struct TBitmap24 {
    using TValue = std::uint32_t;
    static void Put(std::uint8_t *row, int x, TValue color)
    {
        row[3 * x] = static_cast<std::uint8_t>(color);
        row[3 * x + 1] = static_cast<std::uint8_t>(color >> 8);
        row[3 * x + 2] = static_cast<std::uint8_t>(color >> 16);
    }
};

template <class T>
struct TWords {
    using TValue = T;
    // x counts words, not bytes, and the row must be aligned for them.
    static void Put(std::uint8_t *row, int x, TValue value) { reinterpret_cast<TValue *>(row)[x] = value; }
};
using TColor32 = TWords<std::uint32_t>;
using TWord12 = TWords<std::uint16_t>;

bool DrawsNothing(int width, int height, const TSampleWindow &window)
{
    return width <= 0 || height <= 0 || window.Low == window.High;
}

std::size_t PixelCount(int width, int height)
{
    // Widened before multiplying, so that the product cannot overflow an int.
    return static_cast<std::size_t>(width) * static_cast<std::size_t>(height);
}

template <class TOutput, class TSample, class TValueOf>
void DrawRows(const TSample *samples, int width, const TRect &area, TPixelRows target,
              const TValueOf &valueOf)
{
    // The area is in image coordinates, which address source and target alike; source rows are
    // width samples apart, even when the area is narrower.
    for (int y = area.Top; y < area.Bottom; ++y) {
        const TSample *in = samples + static_cast<std::size_t>(y) * width;
        std::uint8_t *out = target.Top + y * target.Stride;
        const int right = area.Right; // the compiler cannot know that no pixel overwrites it
#pragma GCC unroll 8
        for (int x = area.Left; x < right; ++x)
            TOutput::Put(out, x, valueOf(in[x]));
    }
}

// Through a table where that saves work.
template <class TOutput, class TSample, class TLevelOf, class TValueOf>
void DrawArea(const TSample *samples, int width, const TRect &area, TPixelRows target,
              const TLevelOf &levelOf, const TValueOf &valueOf)
{
    // A table pays only when the area has more pixels than the table has entries. For 16-bit
    // samples, 256 x 256 pixels are exactly 65536 and go the direct way, while 512 x 512 use a
    // table.
    if constexpr (sizeof(TSample) <= 2) {
        using TTable = TSampleTable<TSample, typename TOutput::TValue>;
        if (PixelCount(area.Width(), area.Height()) > TTable::Size) {
            DrawRows<TOutput>(samples, width, area, target, TTable(levelOf, valueOf));
            return;
        }
    }
    // A double holds 32-bit integers and floats exactly, so one lambda serves all sample types
    // without changing a value.
    DrawRows<TOutput>(samples, width, area, target, [&](double sample) { return valueOf(levelOf(sample)); });
}

template <class TSample, class TOutput>
void WindowGrey(const std::uint8_t *source, int width, int height, TPixelRows target,
                const TSampleWindow &window)
{
    if (DrawsNothing(width, height, window))
        return;
    const auto *samples = reinterpret_cast<const TSample *>(source);
    const TWindowing<255> levelOf(window);
    ForEachLayer(window.Palettes, width, height, [&](const TRect &area, const TDicomImagePalette *palette) {
        const TLevelColors colors(palette);
        std::array<std::uint32_t, 256> words;
        // The three channels of a grey pixel share one level, so their colours are joined once per
        // layer and not per pixel.
        for (std::size_t i = 0; i < words.size(); ++i)
            words[i] = colors.Red[i] | colors.Green[i] | colors.Blue[i];
        DrawArea<TOutput>(samples, width, area, target, levelOf, [&](int level) { return words[level]; });
    });
}

template <class TSample>
void WindowWords(const std::uint8_t *source, int width, int height, TPixelRows target,
                 const TSampleWindow &window)
{
    if (DrawsNothing(width, height, window))
        return;
    const TWindowing<4095> levelOf(window);
    DrawArea<TWord12>(reinterpret_cast<const TSample *>(source), width, {0, 0, width, height}, target,
                      levelOf, [](int level) { return static_cast<std::uint16_t>(level); });
}

// How the three samples of a colour pixel lie in the source.
enum class TColorLayout { Rgb, RgbPlanes, Bgr };

template <TColorLayout Layout, class TOutput>
void WindowColor(const std::uint8_t *source, int width, int height, TPixelRows target,
                 const TSampleWindow &window)
{
    if (DrawsNothing(width, height, window))
        return;
    // For 4 x 2 pixels in planes, the reds start at 0, the greens at 8 and the blues at 16, with
    // one byte from pixel to pixel. Interleaved samples start at 0, 1 and 2 and pixels lie three
    // bytes apart; Bgr swaps the outer two.
    constexpr std::size_t pixelStep = Layout == TColorLayout::RgbPlanes ? 1 : 3;
    const std::size_t sampleStep = Layout == TColorLayout::RgbPlanes ? PixelCount(width, height) : 1;
    const std::uint8_t *reds = source + (Layout == TColorLayout::Bgr ? 2 : 0);
    const std::uint8_t *greens = source + sampleStep;
    const std::uint8_t *blues = source + (Layout == TColorLayout::Bgr ? 0 : 2 * sampleStep);

    // Built once for all channels and layers, since the window does not depend on the palette.
    const TSampleTable<std::uint8_t, std::uint8_t> levelOf(
        TWindowing<255>(window), [](int level) { return static_cast<std::uint8_t>(level); });
    ForEachLayer(window.Palettes, width, height, [&](const TRect &area, const TDicomImagePalette *palette) {
        const TLevelColors colors(palette);
        for (int y = area.Top; y < area.Bottom; ++y) {
            std::size_t at = (static_cast<std::size_t>(y) * width + area.Left) * pixelStep;
            std::uint8_t *out = target.Top + y * target.Stride;
            for (int x = area.Left; x < area.Right; ++x, at += pixelStep)
                TOutput::Put(out, x,
                             colors.Red[levelOf(reds[at])] | colors.Green[levelOf(greens[at])]
                                 | colors.Blue[levelOf(blues[at])]);
        }
    });
}

} // namespace

// The instantiations are local to this file, so other code reaches them through these references.
TWindowKernel &WindowU8ToBitmap24 = WindowGrey<std::uint8_t, TBitmap24>;
TWindowKernel &WindowU16ToBitmap24 = WindowGrey<std::uint16_t, TBitmap24>;
TWindowKernel &WindowS16ToBitmap24 = WindowGrey<std::int16_t, TBitmap24>;
TWindowKernel &WindowF32ToBitmap24 = WindowGrey<float, TBitmap24>;
TWindowKernel &WindowRgbToBitmap24 = WindowColor<TColorLayout::Rgb, TBitmap24>;
TWindowKernel &WindowRgbPlanesToBitmap24 = WindowColor<TColorLayout::RgbPlanes, TBitmap24>;
TWindowKernel &WindowBgrToBitmap24 = WindowColor<TColorLayout::Bgr, TBitmap24>;

TWindowKernel &WindowU8ToColor32 = WindowGrey<std::uint8_t, TColor32>;
TWindowKernel &WindowU16ToColor32 = WindowGrey<std::uint16_t, TColor32>;
TWindowKernel &WindowS16ToColor32 = WindowGrey<std::int16_t, TColor32>;
TWindowKernel &WindowU32ToColor32 = WindowGrey<std::uint32_t, TColor32>;
TWindowKernel &WindowS32ToColor32 = WindowGrey<std::int32_t, TColor32>;
TWindowKernel &WindowF32ToColor32 = WindowGrey<float, TColor32>;
TWindowKernel &WindowRgbToColor32 = WindowColor<TColorLayout::Rgb, TColor32>;
TWindowKernel &WindowRgbPlanesToColor32 = WindowColor<TColorLayout::RgbPlanes, TColor32>;
TWindowKernel &WindowBgrToColor32 = WindowColor<TColorLayout::Bgr, TColor32>;

TWindowKernel &WindowU8ToWord12 = WindowWords<std::uint8_t>;
TWindowKernel &WindowU16ToWord12 = WindowWords<std::uint16_t>;
TWindowKernel &WindowS16ToWord12 = WindowWords<std::int16_t>;
TWindowKernel &WindowF32ToWord12 = WindowWords<float>;

void RescaleInt16ToFloat(const std::uint16_t *source, int width, int height, float *target, float slope,
                         float intercept)
{
    // The lambda takes a double, so product and sum are computed in double and rounded to float
    // once, at the end.
    const auto rescale = [=](double value) { return static_cast<float>(value * slope + intercept); };
    std::transform(source, source + PixelCount(width, height), target, rescale);
}

void RescaleInt16ToFloatSigned(const std::int16_t *source, int width, int height, float *target, float slope,
                               float intercept)
{
    const auto rescale = [=](double value) { return static_cast<float>(value * slope + intercept); };
    std::transform(source, source + PixelCount(width, height), target, rescale);
}

void RescaleFloatToInt16(const float *source, int width, int height, std::uint16_t *target, float factor,
                         float offset)
{
    const auto rescale = [=](double value) {
        // Going through a 64-bit integer lets negative results wrap into the word: -5 is stored as
        // 65531, the bits of a signed -5. Casting a negative floating value straight to an
        // unsigned type would be undefined.
        return static_cast<std::uint16_t>(TruncTo<std::int64_t>(value * factor + offset));
    };
    std::transform(source, source + PixelCount(width, height), target, rescale);
}
