// What decoding a frame costs, beside the codec library alone on the same data.
#include "imaging/codecs/jpeg2000_codec.h"
#include "imaging/codecs/jpeg_codec.h"
#include "imaging/codecs/jpeg_ls_codec.h"
#include "imaging/codecs/rle_codec.h"
#include "scanner_frame.h"

#include <QTemporaryFile>

#include <benchmark/benchmark.h>

#include <charls/charls.h>
#include <openjpeg.h>

#include <cstdio>

extern "C" {
#include <gdcmjpeg/8/jpeglib.h>
}

namespace {

constexpr int Side = 512;
const TFrameLayout Grey16{Side, Side, 1, 16, 0};
const TJpegImage GreyImage{Side, Side, 1, pcMonochrome2};

// The frame's 16-bit values as bytes in the machine's own order, two per pixel: 512 x 512 pixels
// give 524288 bytes. They are copied out because the frame dies with this function.
std::vector<std::uint8_t> Samples16()
{
    const auto frame = ScannerFrame(Side);
    const auto *bytes = reinterpret_cast<const std::uint8_t *>(frame.data());
    return {bytes, bytes + 2 * frame.size()};
}

std::vector<std::uint8_t> Samples8()
{
    const auto frame = ScannerFrame(Side);
    std::vector<std::uint8_t> samples;
    // Division by 5 brings values up to 1279 into one byte (1279 / 5 = 255). The cast keeps the
    // low 8 bits, so 1280 would become 0.
    for (const std::uint16_t value : frame)
        samples.push_back(static_cast<std::uint8_t>(value / 5));
    return samples;
}

// Encoding stays outside the loop. The library's own benchmark below encodes with the same
// arguments, so both decode the same picture.
void Jpeg(benchmark::State &state)
{
    const auto stream = EncodeJpeg8(Samples8(), GreyImage, jmBaseline, 90);
    for (auto _ : state)
        benchmark::DoNotOptimize(DecodeJpeg8(stream, GreyImage));
}

void JpegLibraryAlone(benchmark::State &state)
{
    auto stream = EncodeJpeg8(Samples8(), GreyImage, jmBaseline, 90);
    // Allocated once, so the loop below has no output buffer to allocate.
    std::vector<std::uint8_t> samples(std::size_t{Side} * Side);
    for (auto _ : state) {
        jpeg_error_mgr errors;
        jpeg_decompress_struct info;
        // The error manager has to be in place before the decompressor is created, since creation
        // may already report through it. The standard one ends the process on a fatal error.
        info.err = jpeg_std_error(&errors);
        jpeg_create_decompress(&info);
        std::FILE *file = fmemopen(stream.data(), stream.size(), "rb");
        jpeg_stdio_src(&info, file);
        jpeg_read_header(&info, TRUE);
        jpeg_start_decompress(&info);
        while (info.output_scanline < info.output_height) {
            // The library writes one line at this address and then advances output_scanline, which
            // both moves the row and ends the loop.
            JSAMPROW row = samples.data() + std::size_t{info.output_scanline} * Side;
            jpeg_read_scanlines(&info, &row, 1);
        }
        jpeg_finish_decompress(&info);
        jpeg_destroy_decompress(&info);
        // The decompressor reads from this file, so it is closed after the decompressor has been
        // finished and destroyed.
        std::fclose(file);
    }
}

void JpegLs(benchmark::State &state)
{
    const auto stream = JpegLsEncodeBuffer(Samples16(), Grey16);
    for (auto _ : state) {
        // A new buffer per frame is part of the measured cost here, whereas JpegLsLibraryAlone
        // reuses one.
        TByteBuffer samples(DecodedLength(Grey16));
        JpegLsDecodeBuffer(stream, Grey16, samples.Span());
    }
}

void JpegLsLibraryAlone(benchmark::State &state)
{
    const auto stream = JpegLsEncodeBuffer(Samples16(), Grey16);
    std::vector<std::uint8_t> samples(DecodedLength(Grey16));
    // The second argument makes the constructor read the header at once; decode needs the size and
    // depth found there.
    for (auto _ : state)
        charls::jpegls_decoder(stream, true).decode(samples);
}

// Shared by the two JPEG 2000 benchmarks, so that they decode the same kind of stream.
std::vector<std::uint8_t> Jpeg2000Stream()
{
    return EncodeJpeg2000(Samples16(), {Side, Side, 1, 16, 12, false});
}

void Jpeg2000(benchmark::State &state)
{
    const auto stream = Jpeg2000Stream();
    for (auto _ : state)
        benchmark::DoNotOptimize(DecodeJpeg2000(stream, Side, Side));
}

void Jpeg2000LibraryAlone(benchmark::State &state)
{
    const auto bytes = Jpeg2000Stream();
    // OpenJPEG's ready-made stream reads from a named file, so the bytes go to disk first. Without
    // the flush the library could open a file whose end is still in Qt's buffer.
    QTemporaryFile file;
    if (!file.open() || file.write(reinterpret_cast<const char *>(bytes.data()), bytes.size()) < 0
        || !file.flush())
        return state.SkipWithError("no temporary file");
    for (auto _ : state) {
        opj_stream_t *stream =
            opj_stream_create_default_file_stream(file.fileName().toLocal8Bit().constData(), OPJ_TRUE);
        // J2K means a bare codestream, without the JP2 file wrapper.
        opj_codec_t *codec = opj_create_decompress(OPJ_CODEC_J2K);
        opj_dparameters_t parameters;
        opj_set_default_decoder_parameters(&parameters);
        opj_image_t *image = nullptr;
        // The chain stops at the first step that fails. SkipWithError does not leave the function,
        // so the destroy calls below run in either case; the image may then still be null, which
        // opj_image_destroy accepts.
        if (!opj_setup_decoder(codec, &parameters) || !opj_read_header(stream, codec, &image)
            || !opj_decode(codec, stream, image))
            state.SkipWithError("not decoded");
        opj_image_destroy(image);
        opj_destroy_codec(codec);
        opj_stream_destroy(stream);
    }
}

void Rle(benchmark::State &state)
{
    const auto stream = EncodeRLEFrame(Samples16(), Grey16);
    for (auto _ : state) {
        TByteBuffer samples(DecodedLength(Grey16));
        DecodeRLEFrame(stream, Grey16, samples.Span());
    }
}

BENCHMARK(Jpeg);
BENCHMARK(JpegLibraryAlone);
BENCHMARK(JpegLs);
BENCHMARK(JpegLsLibraryAlone);
BENCHMARK(Jpeg2000);
BENCHMARK(Jpeg2000LibraryAlone);
BENCHMARK(Rle);

} // namespace

BENCHMARK_MAIN();
