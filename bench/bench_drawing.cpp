/*
 * Times the scaling of a source picture into a 32-bit view through a display window. Draw does the
 * work for all cases: it takes the worker count from the benchmark's argument, sets up the target
 * once and repeats the same drawing call. The cases differ in pixel format and in whether the
 * picture is enlarged or reduced.
 */
#include "image_model/geometry/renderers.h"

#include <benchmark/benchmark.h>

#include <random>

// Draws pictures as the viewer does while somebody scrolls and windows. The
// second argument is the number of workers; items are output pixels.
namespace {

constexpr int ViewWidth = 1600, ViewHeight = 1200;

// Source points into Pixels, so Pixels must be declared, and thus built, first. A copy's Source
// would still point at the first object's pixels, which is why pictures are passed by reference.
struct TPicture {
    TPicture(int width, int height, int bits, ThxImagePixelFormat format)
        : Pixels(ScanLineBytes(width, bits) * height), Source{Pixels.data(), format, width, height}
    {
        std::mt19937 random(1);
        auto *values = reinterpret_cast<std::uint16_t *>(Pixels.data());
        for (std::size_t i = 0; i < Pixels.size() / 2; ++i)
            values[i] = static_cast<std::uint16_t>(bits == 16 ? (i / 7 + random() % 200) % 4096 : random());
    }
    std::vector<std::uint8_t> Pixels;
    TPixelSource Source;
};

// The whole picture, as large as the view allows.
TRect FitView(const TPixelSource &source)
{
    // The smaller ratio wins, so that both sides fit: 4000 x 5000 gives min(0.4, 0.24) = 0.24 and
    // a picture of 960 x 1200.
    const double zoom = std::min(double{ViewWidth} / source.Width, double{ViewHeight} / source.Height);
    return {0, 0, static_cast<int>(source.Width * zoom), static_cast<int>(source.Height * zoom)};
}

void Draw(benchmark::State &state, const TPicture &picture, const TRectF &sourceRect, const TRect &destRect)
{
    TImageThreadCalculator calculator(static_cast<int>(state.range(0)));
    std::vector<std::uint8_t> view(ViewWidth * ViewHeight * 4);
    const TPixelTarget target{view.data(), ViewWidth * 4, ViewWidth, ViewHeight};
    const TDisplayMapping mapping{2000, 3000, {}, {}};
    for (auto _ : state)
        BiCubicWinToBuf32(picture.Source, mapping, sourceRect, target, destRect, calculator);
    state.SetItemsProcessed(state.iterations() * destRect.Width() * destRect.Height());
}

void SliceFillsView(benchmark::State &state)
{
    const TPicture slice(512, 512, 16, hpf16bitS);
    // Rows 64 to 448 make 512 x 384, the view's 4:3 shape, so the slice is enlarged 3.125 times
    // both ways.
    Draw(state, slice, {0, 64, 512, 448}, {0, 0, ViewWidth, ViewHeight});
}

void MammogramFitsView(benchmark::State &state)
{
    const TPicture mammogram(4000, 5000, 16, hpf16bitU);
    Draw(state, mammogram, {0, 0, 4000, 5000}, FitView(mammogram.Source));
}

void MammogramFillsView(benchmark::State &state)
{
    const TPicture mammogram(4000, 5000, 16, hpf16bitU);
    // 4000 x 3000 is 4:3 again and is reduced to 0.4 of its size.
    Draw(state, mammogram, {0, 0, 4000, 3000}, {0, 0, ViewWidth, ViewHeight});
}

void PhotographFillsView(benchmark::State &state)
{
    const TPicture photograph(1024, 768, 24, hpf24bit);
    Draw(state, photograph, {0, 0, 1024, 768}, {0, 0, ViewWidth, ViewHeight});
}

void Workers(benchmark::internal::Benchmark *benchmark)
{
    benchmark->ArgName("workers")->Arg(0)->Arg(2)->Arg(4)->Arg(8);
    // Real time, because processor time is taken from the main thread and would leave out the
    // workers.
    benchmark->Unit(benchmark::kMillisecond)->UseRealTime();
}

BENCHMARK(SliceFillsView)->Apply(Workers);
BENCHMARK(MammogramFitsView)->Apply(Workers);
BENCHMARK(MammogramFillsView)->Apply(Workers);
BENCHMARK(PhotographFillsView)->Apply(Workers);

} // namespace

BENCHMARK_MAIN();
