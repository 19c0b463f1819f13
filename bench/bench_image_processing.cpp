/*
 * Times single processing steps on a 16-bit picture of random values from 0 to 4095. Process makes
 * a new picture for each run and then applies the given step to it over and over.
 */
#include "image_model/image/isobr.h"
#include "image_model/processing/image_filters.h"

#include <benchmark/benchmark.h>

#include <random>

// What a physician does to a mammogram of 3000 x 4000 pixels, without the copy that the
// study keeps of its changed pixels.
namespace {

void Process(benchmark::State &state, void (*process)(TIsobr &))
{
    TIsobr image;
    image.CreateIsobrBuffer(3000, 4000, 16);
    std::mt19937 random(1);
    auto *pixels = reinterpret_cast<std::uint16_t *>(image.BitsPtr());
    for (int i = 0; i < 3000 * 4000; ++i)
        pixels[i] = static_cast<std::uint16_t>(random() % 4096);
    for (auto _ : state)
        process(image);
}

// The lambdas capture nothing, so they convert to the plain function pointer that Process takes.
BENCHMARK_CAPTURE(Process, TurnRight, [](TIsobr &image) { image.Rotate90(rtmRight, true); });
BENCHMARK_CAPTURE(Process, TurnLeft, [](TIsobr &image) { image.Rotate90(rtmLeft, true); });
BENCHMARK_CAPTURE(Process, MirrorX, [](TIsobr &image) { image.MirrorX(mrX, true); });
BENCHMARK_CAPTURE(Process, MirrorY, [](TIsobr &image) { image.MirrorX(mrY, true); });
BENCHMARK_CAPTURE(Process, OptimalWindow,
                  [](TIsobr &image) { image.CalculateMinMaxOptimal(0, 0, 0, false); });
BENCHMARK_CAPTURE(Process, Smoothing, [](TIsobr &image) { FilterIsobr(image, 1); });
BENCHMARK_CAPTURE(Process, WeighedMedian, [](TIsobr &image) { FilterIsobr(image, 2); });
BENCHMARK_CAPTURE(Process, HighFrequencies, [](TIsobr &image) { FilterIsobr(image, 10); });

} // namespace

BENCHMARK_MAIN();
