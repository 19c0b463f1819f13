/*
 * Draws a stored picture, or an overlay plane, scaled into a target of 8, 24 or 32 bits per pixel.
 * The public functions pack their arguments into a TDrawing, and Draw picks the sample type from
 * the source format. DrawGrey and DrawColor then turn display mapping into a colour function,
 * DrawPixels chooses between averaging and resampling, and DrawRows writes the rows, through the
 * calculator if there is one. Buffer types are template parameters, so conversion and storing are
 * settled at compile time. YUY2 frames take a separate way, through BiLinearWinToBuf32.
 */
#include "image_model/geometry/renderers.h"

#include "image_model/geometry/area_averaging.h"
#include "image_model/geometry/video_frames.h"
#include "image_model/image/window_level.h"

#include <cstring>

namespace {

// How an output pixel is stored, and what a colour becomes in it.
struct TBuf32 {
    static constexpr int Bytes = 4;
    static TRGBQuad Convert(TRGBQuad color) { return color; }
    // Copying bytes makes no demand on the alignment of the pixel; TRGBQuad has to be 4 bytes in
    // the order of the target.
    static void Put(std::uint8_t *pixel, TRGBQuad color) { std::memcpy(pixel, &color, 4); }
};

struct TBuf24 {
    static constexpr int Bytes = 3;
    static TRGBQuad Convert(TRGBQuad color) { return color; }
    static void Put(std::uint8_t *pixel, TRGBQuad color)
    {
        pixel[0] = color.Blue;
        pixel[1] = color.Green;
        pixel[2] = color.Red;
    }
};

struct TBuf8 {
    static constexpr int Bytes = 1;
    static TRGBQuad Convert(TRGBQuad color)
    {
        // The weights add up to 1, so grey levels keep their value; pure green of 255 gives 150.45
        // and is stored as 150.
        const TRounded grey(0.3 * color.Red + 0.59 * color.Green + 0.11 * color.Blue);
        // The grey travels in Blue, the one field that Put stores.
        return {static_cast<std::uint8_t>(std::min(grey.Value, 255)), 0, 0, 0};
    }
    static void Put(std::uint8_t *pixel, TRGBQuad color) { *pixel = color.Blue; }
};

// An overlay plane is added to the picture that is already there.
template <class Buf>
struct TOverlayBuf : Buf {
    static void Put(std::uint8_t *pixel, TRGBQuad color)
    {
        // Bits are set and never cleared, so level 0 leaves the colour as it is and 255 makes it
        // white. Three bytes are touched, so a one-byte buffer cannot be used here.
        pixel[0] |= color.Blue;
        pixel[1] |= color.Green;
        pixel[2] |= color.Red;
        if constexpr (Buf::Bytes == 4)
            pixel[3] = 0;
    }
};

using TLevelColors = std::array<TRGBQuad, 256>;

// The output colour of every display level. A short palette goes on with its last colour.
template <class Buf>
TLevelColors MakeLevelColors(const TRGBPalette &palette)
{
    TLevelColors colors;
    for (std::size_t i = 0; i < colors.size(); ++i) {
        const auto level = static_cast<std::uint8_t>(i);
        // Convert runs here, once for each level, so the grey drawing functions can store these
        // colours without converting again.
        colors[i] = Buf::Convert(palette.empty() ? TRGBQuad{level, level, level, 0}
                                                 : palette[std::min(i, palette.size() - 1)]);
    }
    return colors;
}

// What the drawing templates pass on unchanged. Mapping and Weights are references and must
// outlive the drawing.
struct TDrawing {
    TPixelSource Source;
    // Kept apart from Source because the rows of an overlay plane are not padded, while those of a
    // picture are.
    std::ptrdiff_t SourceRowBytes;
    const TDisplayMapping &Mapping;
    const TWeightTable &Weights;
    TRectF SourceRect;
    TPixelTarget Target;
    TRect DestRect;
    TImageThreadCalculator *Calculator; // null: on the calling thread
};

// The plan says which pixels are drawn and what each of them reads, the sampler reads it.
template <class Buf, class Sampler, class Plan, class ToColor>
void DrawRows(const TDrawing &drawing, const Plan &plan, const ToColor &toColor)
{
    // Draws the rows y1 to y2, both included. Each call has its own sampler, so calls for
    // different rows share no sampler state.
    const auto rows = [&](int y1, int y2) {
        Sampler sampler(plan);
        for (int y = y1; y <= y2; ++y) {
            // Stride may be negative, for a target stored bottom-up; Bits is the top row in either
            // case.
            std::uint8_t *const row = drawing.Target.Bits + y * drawing.Target.Stride;
            sampler.DrawRow(y, [row, toColor](int x, const auto &values) {
                Buf::Put(row + std::ptrdiff_t{x} * Buf::Bytes, toColor(values));
            });
        }
    };
    const TRect &drawn = plan.Drawn();
    // Without this, an empty area would be passed on as a range that ends before it starts.
    if (drawn.Empty())
        return;
    // The function refers to the plan and the drawing of this call, so its work has to be finished
    // before they go out of scope.
    if (drawing.Calculator)
        drawing.Calculator->StartCalcProc(rows, drawn.Top, drawn.Bottom - 1);
    else
        rows(drawn.Top, drawn.Bottom - 1);
}

template <class Buf, class Sample, int Channels, class ToColor>
void DrawPixels(const TDrawing &d, const ToColor &toColor)
{
    // Both plans are temporaries that live until DrawRows returns, which is why the samplers can
    // refer to them.
    if (NeedsAreaAverage(d.SourceRect, d.DestRect))
        DrawRows<Buf, TAreaSampler<Sample, Channels>>(
            d, TAreaAveraging(d.Source, d.SourceRowBytes, d.SourceRect, d.Target, d.DestRect), toColor);
    else
        DrawRows<Buf, TRowSampler<Sample, Channels>>(
            d,
            TResampling(d.Source, d.SourceRowBytes, Channels, d.Weights, d.SourceRect, d.Target, d.DestRect),
            toColor);
}

template <class Buf, class Sample>
void DrawGrey(const TDrawing &drawing)
{
    using TValue = std::array<int, 1>;
    constexpr int lowest = std::numeric_limits<Sample>::min(), highest = std::numeric_limits<Sample>::max();
    const TDisplayMapping &mapping = drawing.Mapping;
    const TWindowLevel level(mapping.WindowCenter, mapping.WindowWidth, mapping.Lut);
    const TLevelColors levelColors = MakeLevelColors<Buf>(mapping.Palette);
    // Only an upper limit for the number of pixels to draw, used to choose the cheaper way below.
    const TRect drawn = Intersect(drawing.DestRect, {0, 0, drawing.Target.Width, drawing.Target.Height});
    // A table pays off once there are more pixels than the highest entry index. For 16 bits that
    // is 65535: 200 x 200 pixels are mapped one by one, 300 x 300 get a table. The product is
    // formed in 64 bits so that it can't overflow.
    if (std::int64_t{drawn.Width()} * drawn.Height() <= highest - lowest) {
        DrawPixels<Buf, Sample, 1>(drawing,
                                   [&](const TValue &value) { return levelColors[level(value[0])]; });
        return;
    }
    std::vector<TRGBQuad> colors(highest - lowest + 1);
    // The counter is an int because a Sample would wrap around at the highest value and the loop
    // would not end.
    for (int value = lowest; value <= highest; ++value)
        colors[value - lowest] = levelColors[level(value)];
    // The function is copied for each row, so it holds a pointer and not the vector. Subtracting
    // lowest moves signed values to index 0 and up; the sampled values must stay within the range
    // of Sample.
    DrawPixels<Buf, Sample, 1>(
        drawing, [table = colors.data()](const TValue &value) { return table[value[0] - lowest]; });
}

template <class Buf, int Channels>
void DrawColor(const TDrawing &drawing)
{
    // Colour pictures use the window alone; the Lut and the palette of the mapping have no effect
    // on them.
    const TWindowLevel level(drawing.Mapping.WindowCenter, drawing.Mapping.WindowWidth);
    std::array<std::uint8_t, 256> levels;
    // The same 256 levels serve all three channels, so the window is worked out once per value and
    // not per pixel.
    for (int value = 0; value < 256; ++value)
        levels[value] = level(value);
    // The values have three parts even with four stored channels; the fourth byte does not reach
    // the colour.
    DrawPixels<Buf, std::uint8_t, Channels>(
        drawing, [table = levels.data()](const std::array<int, 3> &value) {
            return Buf::Convert({table[value[0]], table[value[1]], table[value[2]], 0});
        });
}

template <class Buf>
void Draw(const TDrawing &drawing)
{
    switch (drawing.Source.Format) {
    case hpf8bit:
        return DrawGrey<Buf, std::uint8_t>(drawing);
    case hpf16bitS:
        return DrawGrey<Buf, std::int16_t>(drawing);
    case hpf16bitU:
        return DrawGrey<Buf, std::uint16_t>(drawing);
    case hpf24bit:
        return DrawColor<Buf, 3>(drawing);
    case hpf32bit:
        return DrawColor<Buf, 4>(drawing);
    case hpfYUY2:
    case hpfUnknown:
        // The target stays untouched for these formats.
        return;
    }
}

std::ptrdiff_t RowBytes(const TPixelSource &source)
{
    // Indexed by ThxImagePixelFormat, so a change in the order of the formats must be repeated
    // here. A 24-bit row of 5 pixels has 120 bits and takes 16 bytes.
    static constexpr int bits[] = {0, 8, 16, 16, 24, 32, 16};
    return ScanLineBytes(source.Width, bits[source.Format]);
}

template <class Buf>
void DrawOverlay(const std::uint8_t *plane, int planeWidth, int planeHeight, const TRectF &sourceRect,
                 const TPixelTarget &target, const TRect &destRect, TImageThreadCalculator &calculator)
{
    // The empty palette makes the levels plain greys, which TOverlayBuf merges into all three
    // colour bytes. The mapping is held by reference and lasts until DrawGrey returns.
    const TDisplayMapping mapping{64, 127, {}, {}};
    DrawGrey<TOverlayBuf<Buf>, std::uint8_t>({{plane, hpf8bit, planeWidth, planeHeight},
                                              planeWidth,
                                              mapping,
                                              CubicWeights,
                                              sourceRect,
                                              target,
                                              destRect,
                                              &calculator});
}

} // namespace

void BiCubicWinToBuf8(const TPixelSource &source, const TDisplayMapping &mapping, const TRectF &sourceRect,
                      const TPixelTarget &target, const TRect &destRect)
{
    // Without a calculator the rows are drawn on the calling thread, one after another.
    Draw<TBuf8>({source, RowBytes(source), mapping, CubicWeights, sourceRect, target, destRect, nullptr});
}

void BiCubicWinToBuf24(const TPixelSource &source, const TDisplayMapping &mapping, const TRectF &sourceRect,
                       const TPixelTarget &target, const TRect &destRect, TImageThreadCalculator &calculator)
{
    Draw<TBuf24>(
        {source, RowBytes(source), mapping, CubicWeights, sourceRect, target, destRect, &calculator});
}

void BiCubicWinToBuf32(const TPixelSource &source, const TDisplayMapping &mapping, const TRectF &sourceRect,
                       const TPixelTarget &target, const TRect &destRect, TImageThreadCalculator &calculator)
{
    Draw<TBuf32>(
        {source, RowBytes(source), mapping, CubicWeights, sourceRect, target, destRect, &calculator});
}

void BiLinearWinToBuf32(const TPixelSource &source, const TDisplayMapping &mapping, const TRect &sourceRect,
                        const TPixelTarget &target, const TRect &destRect)
{
    // Has to come before Draw, which ignores this format. From the mapping, just the window centre
    // and width are passed on.
    if (source.Format == hpfYUY2) {
        DrawYUY2Frame(source, mapping.WindowCenter, mapping.WindowWidth, ToRectF(sourceRect), target,
                      destRect);
        return;
    }
    // Differs from BiCubicWinToBuf32 in the weights, in the whole-number source rectangle and in
    // drawing on the calling thread.
    Draw<TBuf32>(
        {source, RowBytes(source), mapping, LinearWeights, ToRectF(sourceRect), target, destRect, nullptr});
}

void BiCubicOverlayToBuf24(const std::uint8_t *plane, int planeWidth, int planeHeight,
                           const TRectF &sourceRect, const TPixelTarget &target, const TRect &destRect,
                           TImageThreadCalculator &calculator)
{
    // The target must already hold the picture, since the plane is merged into its bytes.
    DrawOverlay<TBuf24>(plane, planeWidth, planeHeight, sourceRect, target, destRect, calculator);
}

void BiCubicOverlayToBuf32(const std::uint8_t *plane, int planeWidth, int planeHeight,
                           const TRectF &sourceRect, const TPixelTarget &target, const TRect &destRect,
                           TImageThreadCalculator &calculator)
{
    // Also sets the fourth byte of the pixels it draws to 0, even where the plane adds no colour.
    DrawOverlay<TBuf32>(plane, planeWidth, planeHeight, sourceRect, target, destRect, calculator);
}
