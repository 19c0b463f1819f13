/*
 * Times the building of a volume from 500 slices in memory and the cutting of planes through it.
 * Slices() makes the input once and shares it among the benchmarks. ObliquePlane and
 * PlaneAlongTheBody each keep a static volume of their own, built before their timed loops, and
 * set its mode and thickness on every call because the previous case left its own values there.
 * ZeroItsMemory gives the floor against which BuildVolume can be read.
 */
#include "image_model/derived/mpr_volume.h"

#include "dicom/dataset.h"
#include "scanner_frame.h"

#include <benchmark/benchmark.h>

#include <cstring>

// A head-to-foot study of 500 slices with 512 x 512 pixels.
namespace {

std::vector<IIsobr> MakeSlices()
{
    constexpr int side = 512, count = 500;
    const std::vector<std::uint16_t> frame = ScannerFrame(side);
    std::vector<IIsobr> slices;
    for (int i = 0; i < count; ++i) {
        const auto slice = std::make_shared<TIsobr>();
        slice->CreateIsobrBuffer(side, side, 16);
        std::memcpy(slice->BitsPtr(), frame.data(), frame.size() * sizeof frame.front());
        TDicomDataset header;
        TDicomAttribute &position = header.Attributes().Add(0x0020, 0x0032);
        TDicomAttribute &orientation = header.Attributes().Add(0x0020, 0x0037);
        // Slice 0 lies at (0, 0, 0) and slice 499 at (0, 0, -499), one unit apart.
        for (int k = 0; k < 3; ++k)
            position.SetAsFloat(k, k == 2 ? -i : 0);
        // Gives 1, 0, 0, 0, 1, 0: rows run along x and columns along y.
        for (int k = 0; k < 6; ++k)
            orientation.SetAsFloat(k, k == 0 || k == 4);
        slice->CopyDicomDatasetWithoutPixels(header);
        // Reads the position and orientation that the line above copied in, so it must follow it.
        slice->FillHeaderDataFromDicom();
        slices.push_back(slice);
    }
    return slices;
}

const std::vector<IIsobr> &Slices()
{
    static const std::vector<IIsobr> slices = MakeSlices();
    return slices;
}

void ZeroItsMemory(benchmark::State &state) // what any volume of that size costs
{
    // 262,144,000 bytes.
    for (auto _ : state)
        benchmark::DoNotOptimize(TByteBuffer::Zeroed(512 * 512 * 500 * 2).Data());
}

void BuildVolume(benchmark::State &state) // from pixels that are in memory
{
    // Makes the slices ahead of the loop; otherwise the first round would pay for them.
    Slices();
    for (auto _ : state)
        benchmark::DoNotOptimize(ThxMPRVolume(Slices()));
}

void ObliquePlane(benchmark::State &state, TMPRMode mode, double thickness)
{
    constexpr int side = 700;
    static ThxMPRVolume volume(Slices());
    volume.SetMPRMode(mode);
    volume.SetSliceThickness(false, thickness);
    const ThxPlane3D axis{{}, {0, 1, 0, 0, 0, 1}, 1, 1, 1, 1}, second{{}, {1, 0, 0, 0, 0, 1}, 1, 1, 1, 1};
    // 700 pixels from -94 put the middle at 256, the centre of the 512 wide slices. Both rotations
    // turn about that centre, so the plane still passes through the middle of the volume.
    ThxPlane3D plane{{-94, -94, 250}, {1, 0, 0, 0, 1, 0}, side, side, 1, 1};
    plane.RotatePlane({256, 256, 250}, 0.6, axis);
    plane.RotatePlane({256, 256, 250}, 0.5, second);
    std::vector<std::uint8_t> bits(side * side * 2);
    for (auto _ : state)
        volume.GetMPRImage(plane, side, side, bits.data());
}

void PlaneAlongTheBody(benchmark::State &state, double thickness) // as the first ones of a volume
{
    static ThxMPRVolume volume(Slices());
    volume.SetMPRMode(mmAverage);
    volume.SetSliceThickness(false, thickness);
    // x stays at 256 while the image runs along y and z; 500 slices have 499 gaps between them.
    const ThxPlane3D plane{{256, 0, 0}, {0, 1, 0, 0, 0, 1}, 512, 499, 1, 1};
    std::vector<std::uint8_t> bits(512 * 499 * 2);
    for (auto _ : state)
        volume.GetMPRImage(plane, 512, 499, bits.data());
}

BENCHMARK(ZeroItsMemory)->Unit(benchmark::kMillisecond);
// The process's CPU time includes worker threads, which the calling thread's time would leave out.
BENCHMARK(BuildVolume)->Unit(benchmark::kMillisecond)->MeasureProcessCPUTime()->UseRealTime();
BENCHMARK_CAPTURE(ObliquePlane, Thin, mmAverage, 0)
    ->Unit(benchmark::kMillisecond)
    ->MeasureProcessCPUTime()
    ->UseRealTime();
BENCHMARK_CAPTURE(ObliquePlane, Average10mm, mmAverage, 10)
    ->Unit(benchmark::kMillisecond)
    ->MeasureProcessCPUTime()
    ->UseRealTime();
BENCHMARK_CAPTURE(ObliquePlane, Maximum10mm, mmMax, 10)
    ->Unit(benchmark::kMillisecond)
    ->MeasureProcessCPUTime()
    ->UseRealTime();
BENCHMARK_CAPTURE(PlaneAlongTheBody, Thin, 0)
    ->Unit(benchmark::kMillisecond)
    ->MeasureProcessCPUTime()
    ->UseRealTime();
BENCHMARK_CAPTURE(PlaneAlongTheBody, Average10mm, 10)
    ->Unit(benchmark::kMillisecond)
    ->MeasureProcessCPUTime()
    ->UseRealTime();

} // namespace

BENCHMARK_MAIN();
