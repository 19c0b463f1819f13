#include "imaging/pixel_kernels.h"

#include <benchmark/benchmark.h>

#include <cstring>
#include <random>

namespace {

// A body in air with a little noise, as in computed tomography.
std::vector<std::uint16_t> ScannerFrame(int side)
{
    std::vector<std::uint16_t> frame(static_cast<std::size_t>(side) * side);
    std::minstd_rand random(1);
    for (int y = 0; y < side; ++y)
        for (int x = 0; x < side; ++x) {
            const double dx = 2.0 * x / side - 1, dy = 2.0 * y / side - 1;
            const int tissue = dx * dx + dy * dy < 0.8 ? 1000 + static_cast<int>(60 * dx + 40 * dy) : 24;
            frame[static_cast<std::size_t>(y) * side + x] =
                static_cast<std::uint16_t>(tissue + random() % 24);
        }
    return frame;
}

void CopyOutput(benchmark::State &state)
{
    const std::size_t size = 4u * state.range(0) * state.range(0);
    const std::vector<std::uint8_t> source(size, 1);
    std::vector<std::uint8_t> target(size);
    for (auto _ : state) {
        std::memcpy(target.data(), source.data(), size);
        benchmark::ClobberMemory();
    }
}

void Window(benchmark::State &state, TWindowKernel *kernel, TSampleWindow window)
{
    const int side = static_cast<int>(state.range(0));
    const auto frame = ScannerFrame(side);
    std::vector<std::uint8_t> target(4u * side * side);
    for (auto _ : state) {
        kernel(reinterpret_cast<const std::uint8_t *>(frame.data()), side, side, {target.data(), 4 * side},
               window);
        benchmark::ClobberMemory();
    }
}

const TSampleWindow Soft{864, 1264}, Full{0, 65535};

BENCHMARK(CopyOutput)->Arg(512)->Arg(2048);
BENCHMARK_CAPTURE(Window, U16ToColor32, WindowU16ToColor32, Soft)->Arg(512)->Arg(2048);
BENCHMARK_CAPTURE(Window, U16ToColor32_FullRange, WindowU16ToColor32, Full)->Arg(512)->Arg(2048);
BENCHMARK_CAPTURE(Window, S16ToColor32, WindowS16ToColor32, Soft)->Arg(512)->Arg(2048);
BENCHMARK_CAPTURE(Window, U16ToBitmap24, WindowU16ToBitmap24, Soft)->Arg(512)->Arg(2048);
BENCHMARK_CAPTURE(Window, U16ToWord12, WindowU16ToWord12, Soft)->Arg(512)->Arg(2048);

} // namespace

BENCHMARK_MAIN();
