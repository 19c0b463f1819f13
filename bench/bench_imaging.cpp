// What windowing a frame costs, beside a plain copy of as many bytes as it writes, and
// what the image object adds to a frame that needs no codec.
#include "dicom/element_list.h"
#include "dicom/transfer_syntax.h"
#include "imaging/dicom_image.h"
#include "imaging/pixel_kernels.h"
#include "scanner_frame.h"

#include <benchmark/benchmark.h>

#include <algorithm>
#include <cstring>
#include <tuple>
#include <vector>

namespace {

// The baseline for Window: it copies four bytes for each pixel of a square image, so 512 gives
// 1,048,576 bytes and 2048 gives 16,777,216.
void CopyOutput(benchmark::State &state)
{
    const std::size_t size = 4u * state.range(0) * state.range(0);
    const std::vector<std::uint8_t> source(size, 1);
    std::vector<std::uint8_t> target(size);
    for (auto _ : state) {
        std::memcpy(target.data(), source.data(), size);
        // Nothing reads the target, so without this barrier the compiler might drop the copy.
        benchmark::ClobberMemory();
    }
}

void Window(benchmark::State &state, TWindowKernel *kernel, TSampleWindow window)
{
    const int side = static_cast<int>(state.range(0));
    const auto frame = ScannerFrame(side);
    // The target has room for four bytes per pixel whichever kernel runs, and its rows lie 4 *
    // side bytes apart: 2,048 for a side of 512.
    std::vector<std::uint8_t> target(4u * side * side);
    for (auto _ : state) {
        kernel(reinterpret_cast<const std::uint8_t *>(frame.data()), side, side, {target.data(), 4 * side},
               window);
        benchmark::ClobberMemory();
    }
}

// Every round gets a fresh copy of the stored frame; CopyOutput shows what that costs.
void DecodeNative(benchmark::State &state, const char *photometric, int samplesPerPixel, int bits)
{
    const int side = static_cast<int>(state.range(0));
    // Twice the side gives four times the samples, enough for three bytes per pixel. At 2048 the
    // frame holds 33,554,432 bytes and RGB takes the first 12,582,912; a frame of the plain side
    // would hold only 8,388,608.
    const auto frame = ScannerFrame(2 * side);
    const std::size_t size = static_cast<std::size_t>(side * side * samplesPerPixel * (bits / 8));
    const TByteSpan stored{reinterpret_cast<const std::uint8_t *>(frame.data()), size};
    TDicomAttributes attributes;
    attributes.AddVariant(0x0028, 0x0002, samplesPerPixel);
    attributes.AddVariant(0x0028, 0x0004, photometric);
    attributes.AddVariant(0x0028, 0x0010, side);
    attributes.AddVariant(0x0028, 0x0011, side);
    attributes.AddVariant(0x0028, 0x0100, bits);
    // 8 stays 8, while 16 becomes 12.
    attributes.AddVariant(0x0028, 0x0101, std::min(bits, 12)); // as scanners do
    auto &pixels = attributes.Add(0x7FE0, 0x0010);
    pixels.AddFrame(std::make_unique<TDicomImageData>(tsExplicitLittle, TByteBuffer::CopyOf(stored)));
    for (auto _ : state) {
        // The stored bytes go back before the decode, so a round doesn't start from what the
        // previous one left.
        pixels.Frames()[0]->RestoreStoredBytes(TByteBuffer::CopyOf(stored));
        std::ignore = attributes.ImageData()->DecompressData(0);
    }
    // The rate counts stored bytes, not decoded ones: 4,194,304 a round for Grey8 and 8,388,608
    // for Grey16.
    state.SetBytesProcessed(static_cast<std::int64_t>(size) * state.iterations());
}

// Full spans the whole range of an unsigned 16-bit sample. WindowU16ToColor32 runs with both, so
// those two results differ by the window alone.
const TSampleWindow Soft{864, 1264}, Full{0, 65535};

BENCHMARK(CopyOutput)->Arg(512)->Arg(2048);
BENCHMARK_CAPTURE(Window, U16ToColor32, WindowU16ToColor32, Soft)->Arg(512)->Arg(2048);
BENCHMARK_CAPTURE(Window, U16ToColor32_FullRange, WindowU16ToColor32, Full)->Arg(512)->Arg(2048);
BENCHMARK_CAPTURE(Window, S16ToColor32, WindowS16ToColor32, Soft)->Arg(512)->Arg(2048);
BENCHMARK_CAPTURE(Window, U16ToBitmap24, WindowU16ToBitmap24, Soft)->Arg(512)->Arg(2048);
BENCHMARK_CAPTURE(Window, U16ToWord12, WindowU16ToWord12, Soft)->Arg(512)->Arg(2048);
BENCHMARK_CAPTURE(DecodeNative, Grey8, "MONOCHROME2", 1, 8)->Arg(2048);
BENCHMARK_CAPTURE(DecodeNative, Grey16, "MONOCHROME2", 1, 16)->Arg(2048);
BENCHMARK_CAPTURE(DecodeNative, RGB, "RGB", 3, 8)->Arg(2048);
BENCHMARK_CAPTURE(DecodeNative, YBR, "YBR_FULL", 3, 8)->Arg(2048);
BENCHMARK_CAPTURE(DecodeNative, Palette, "PALETTE COLOR", 1, 8)->Arg(2048);

} // namespace

BENCHMARK_MAIN();
