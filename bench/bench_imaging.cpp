// What windowing a frame costs, beside a plain copy of as many bytes as it writes.
#include "imaging/pixel_kernels.h"
#include "scanner_frame.h"

#include <benchmark/benchmark.h>

#include <cstring>
#include <vector>

namespace {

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
