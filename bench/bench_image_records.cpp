/*
 * Times packing one 512 x 512 slice into an archive record and unpacking it, and sets zlib's bare
 * work on the same frame beside it. Slice loads the image once and shares it between writing and
 * reading. Rates refer to unpacked pixel bytes, so they can be compared whatever the records
 * shrink to.
 */
#include "image_model/image/isobr.h"
#include "image_model/made_dicom.h"
#include "platform/files/data_stream.h"
#include "scanner_frame.h"

#include <benchmark/benchmark.h>
#include <zlib.h>

// One CT slice as an archive record, beside what zlib alone needs for its pixels.
namespace {

constexpr int Side = 512;

TIsobr &Slice()
{
    static TIsobr image;
    if (image.Empty())
        image.LoadDicomImage(*TMadeDicom{Side, Side, 16}(ScannerFrame(Side)));
    return image;
}

void WriteRecord(benchmark::State &state)
{
    TIsobr &image = Slice();
    for (auto _ : state) {
        TStringStreamKIV stream;
        image.SaveImageToArhiveStream(stream);
        benchmark::DoNotOptimize(stream.Size());
    }
    state.SetBytesProcessed(state.iterations() * image.SizeIsobr());
}
BENCHMARK(WriteRecord)->Unit(benchmark::kMicrosecond);

void ReadRecord(benchmark::State &state)
{
    TStringStreamKIV stream;
    Slice().SaveImageToArhiveStream(stream);
    // A reference into the stream, which therefore has to stay alive and unchanged during the
    // loop.
    const std::string &record = stream.DataString();
    TIsobr image;
    for (auto _ : state)
        image.LoadFromBufferArhiv({reinterpret_cast<const std::uint8_t *>(record.data()), record.size()});
    // Asked after the loop, because the image is empty until the first record has been read.
    state.SetBytesProcessed(state.iterations() * image.SizeIsobr());
}
BENCHMARK(ReadRecord)->Unit(benchmark::kMicrosecond);

void ZlibAlone(benchmark::State &state)
{
    const std::vector<std::uint16_t> pixels = ScannerFrame(Side);
    std::vector<std::uint8_t> planes;
    // Low bytes of all pixels first, then all high bytes: 0x0123 puts 0x23 into the first half and
    // 0x01 into the second. High bytes of neighbouring pixels are often equal, which gives
    // run-length matching long runs.
    for (const int shift : {0, 8})
        for (const std::uint16_t pixel : pixels)
            planes.push_back(static_cast<std::uint8_t>(pixel >> shift));
    // Twice the input, so that a single deflate call with Z_FINISH has room to complete even if
    // the data does not shrink.
    std::vector<std::uint8_t> packed(2 * planes.size());
    for (auto _ : state) {
        // Set up anew each round, because deflate moves the pointers and counts it is given.
        z_stream stream = {};
        deflateInit2(&stream, 1, Z_DEFLATED, 15, 7, Z_RLE);
        stream.next_in = planes.data();
        stream.avail_in = static_cast<uInt>(planes.size());
        stream.next_out = packed.data();
        stream.avail_out = static_cast<uInt>(packed.size());
        deflate(&stream, Z_FINISH);
        packed.resize(std::max<std::size_t>(packed.size(), stream.total_out));
        state.counters["packed"] = static_cast<double>(stream.total_out);
        if (state.range(0)) {
            // Goes in as the room in the buffer and comes back as the number of bytes unpacked.
            uLongf size = planes.size();
            // Allocating and zeroing the buffer is left out of the time.
            state.PauseTiming();
            std::vector<std::uint8_t> back(size);
            state.ResumeTiming();
            uncompress(back.data(), &size, packed.data(), stream.total_out);
        }
        deflateEnd(&stream);
    }
    state.SetBytesProcessed(state.iterations() * static_cast<std::int64_t>(planes.size()));
}
BENCHMARK(ZlibAlone)->Arg(0)->Arg(1)->Unit(benchmark::kMicrosecond); // 1: and back again

} // namespace

BENCHMARK_MAIN();
