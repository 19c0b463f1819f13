/*
 * Times a search for small bright spots in a synthetic picture, and the repeated placing of a
 * second picture beside a first. Both draw on one generator whose random seed is fixed, so runs
 * work on the same pixels and can be compared.
 */
#include "image_model/processing/calcinats.h"
#include "image_model/processing/image_merging.h"

#include <benchmark/benchmark.h>

#include <cmath>
#include <random>

namespace {

// Tissue with noise and small bright spots.
IIsobr MakeMammogram(int width, int height)
{
    const auto image = std::make_shared<TIsobr>();
    image->CreateIsobrBuffer(width, height, 16);
    image->SetPixelRepresentation(true);
    std::mt19937 random(1);
    auto *pixels = reinterpret_cast<std::uint16_t *>(image->BitsPtr());
    // Spots are 3 x 3 pixels at multiples of 400. The brightest possible value is 20000 + 5000 +
    // 499 + 14000 = 39499, which still fits 16 bits.
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x)
            *pixels++ = static_cast<std::uint16_t>(20000 + 5000 * std::sin(x * 0.001) + random() % 500
                                                   + (x % 400 < 3 && y % 400 < 3 ? 14000 : 0));
    image->CalculateMinMax();
    return image;
}

void FindCalcinats(benchmark::State &state)
{
    const IIsobr image = MakeMammogram(4096, 5120);
    const auto matrix = static_cast<TCalcinatMatrix>(state.range(0));
    std::size_t found = 0;
    for (auto _ : state)
        found =
            MergeCalcinats(FindCalcinats(TTissueValues(*image), matrix, matrix == cm5x5 ? 32768 : 98304), 10)
                .size();
    // Reported beside the time, so that a speed-up which changes the result shows.
    state.counters["found"] = static_cast<double>(found);
}
BENCHMARK(FindCalcinats)->Arg(cm5x5)->Arg(cm7x7)->Unit(benchmark::kMillisecond)->UseRealTime();

void DragSecondPicture(benchmark::State &state)
{
    TImageMerging merging(MakeMammogram(3000, 3000), MakeMammogram(3000, 3000));
    merging.Place({0, 2500}, 50); // fills the canvas
    // Steps keep the second coordinate between 2500 and 2599, less than the pictures' side of
    // 3000.
    int step = 0;
    for (auto _ : state)
        merging.Place({++step % 100, 2500 + step % 100}, 50);
}
BENCHMARK(DragSecondPicture)->Unit(benchmark::kMillisecond)->UseRealTime();

} // namespace

BENCHMARK_MAIN();
