/*
 * Decodes and encodes JPEG-LS frames through the CharLS C interface. Decoding cuts the data behind
 * its last end marker, checks the stream's header against the layout, decodes into the caller's
 * buffer and then reorders colours or widens samples there. If that fails and a zero byte stands
 * before the end marker, it is tried once more without that byte. Check turns library error codes
 * into exceptions, and Owned frees the codec object however the function is left.
 */
#include "imaging/codecs/jpeg_ls_codec.h"

#include <charls/charls.h>

#include <algorithm>
#include <cstdlib>
#include <stdexcept>
#include <string>

namespace {

// The pointer type selects the overload, so one deleter serves decoders and encoders.
struct TCodecDeleter {
    void operator()(charls_jpegls_decoder *decoder) const { charls_jpegls_decoder_destroy(decoder); }
    void operator()(charls_jpegls_encoder *encoder) const { charls_jpegls_encoder_destroy(encoder); }
};

void Check(charls_jpegls_errc result)
{
    if (result != charls_jpegls_errc::success)
        throw std::runtime_error(std::string("JPEG-LS: ") + charls_get_error_message(result));
}

// The create calls report failure as a null pointer, not as an error code, so it is caught here
// and not by Check.
template <class T>
std::unique_ptr<T, TCodecDeleter> Owned(T *codec)
{
    if (!codec)
        throw std::bad_alloc();
    return std::unique_ptr<T, TCodecDeleter>(codec);
}

// Without an end marker the library may search billions of absent bits for the end of a
// code. Coded samples never contain the marker: the last one found is the end.
TByteSpan UpToEndMarker(TByteSpan data)
{
    // Searching backwards drops whatever follows the marker: FF D9 00 is cut to two bytes.
    // Stopping at 2 keeps end - 2 from wrapping around.
    for (std::size_t end = data.size(); end >= 2; --end) {
        if (data[end - 2] == 0xFF && data[end - 1] == 0xD9)
            return data.first(end);
    }
    throw std::runtime_error("The JPEG-LS stream is damaged: its end is missing");
}

std::uint64_t RowDifference(TByteSpan samples, std::size_t rowLength)
{
    std::uint64_t sum = 0;
    for (std::size_t i = rowLength; i < samples.size(); ++i)
        sum += static_cast<unsigned>(std::abs(samples[i] - samples[i - rowLength]));
    return sum;
}

// Some writers label colour-by-pixel samples as planes, and their files say the same
// as correct ones. Rows below each other resemble each other only at the true length;
// a tiny picture proves nothing.
bool AreReallyPlanes(TByteSpan samples, const TFrameLayout &layout)
{
    constexpr std::size_t EnoughPixels = 256;
    if (layout.Pixels() < EnoughPixels)
        return true;
    const auto width = static_cast<std::size_t>(layout.Width);
    // In planes the sample one row below is width bytes away, in colour-by-pixel data 3 * width.
    // The smaller sum shows the true row length; a tie counts as colour-by-pixel.
    return RowDifference(samples, width) < RowDifference(samples, 3 * width);
}

void PixelsToPlanes(std::span<std::uint8_t> samples)
{
    // The copy is needed because writes overtake reads. With two pixels, the green of pixel 1 goes
    // from index 4 to index 3, where the red of pixel 1 still has to be read.
    const TByteBuffer pixels = TByteBuffer::CopyOf(samples);
    const std::size_t count = samples.size() / 3;
    for (std::size_t i = 0; i < count; ++i) {
        for (std::size_t c = 0; c < 3; ++c)
            samples[c * count + i] = pixels.Data()[3 * i + c];
    }
}

void ArrangeColors(std::span<std::uint8_t> samples, const TFrameLayout &layout, charls_interleave_mode stored)
{
    // Interleave mode none means one whole plane after another. Nothing moves when the stream
    // already has the order the layout asks for.
    const bool planes = stored == charls_interleave_mode::none;
    if (layout.PlanarConfiguration == 1 && !planes)
        PixelsToPlanes(samples);
    else if (layout.PlanarConfiguration != 1 && planes && AreReallyPlanes(samples, layout))
        std::ranges::copy(InterleavePlanes(samples).Span(), samples.begin());
}

int Decode(TByteSpan data, const TFrameLayout &layout, std::span<std::uint8_t> out)
{
    const auto decoder = Owned(charls_jpegls_decoder_create());
    Check(charls_jpegls_decoder_set_source_buffer(decoder.get(), data.data(), data.size()));
    Check(charls_jpegls_decoder_read_header(decoder.get()));
    charls_frame_info info{};
    Check(charls_jpegls_decoder_get_frame_info(decoder.get(), &info));
    charls_interleave_mode interleave{};
    Check(charls_jpegls_decoder_get_interleave_mode(decoder.get(), &interleave));

    const std::size_t length = DecodedLength(layout);
    const std::size_t count = length / static_cast<std::size_t>(layout.BytesPerSample());
    const int storedBytes = info.bits_per_sample > 8 ? 2 : 1;
    // Guards the writes into out. A stream with narrower samples than the layout is accepted and
    // widened later; a wider one is refused.
    if (info.width != static_cast<std::uint32_t>(layout.Width)
        || info.height != static_cast<std::uint32_t>(layout.Height)
        || info.component_count != layout.SamplesPerPixel || storedBytes > layout.BytesPerSample()
        || layout.BytesPerSample() > 2 || out.size() != length)
        throw std::runtime_error("The JPEG-LS stream does not fit the image");

    // An 8-bit stream for a 16-bit layout fills just the first half of out: 262144 of 524288 bytes
    // for 512 x 512 grey pixels. Stride 0 lets the library work out the row length.
    Check(charls_jpegls_decoder_decode_to_buffer(decoder.get(), out.data(), count * storedBytes, 0));
    if (layout.SamplesPerPixel == 3 && layout.BytesPerSample() == 1)
        ArrangeColors(out, layout, interleave);
    // Source and target are the same buffer, so this must come after decoding, which leaves the
    // narrow samples packed at its start.
    if (storedBytes < layout.BytesPerSample())
        WidenSamples(out.data(), count, out.data());
    return info.bits_per_sample;
}

} // namespace

int JpegLsDecodeBuffer(TByteSpan data, const TFrameLayout &layout, std::span<std::uint8_t> out)
{
    data = UpToEndMarker(data);
    const std::size_t end = data.size() - 2;
    try {
        // Any runtime error leads to the second attempt, even a size mismatch, which then simply
        // raises again.
        return Decode(data, layout, out);
    } catch (const std::runtime_error &) {
        // Some writers pad the samples with a zero byte, which the library takes for damage.
        if (end == 0 || data[end - 1] != 0)
            throw;
        std::vector<std::uint8_t> unpadded(data.begin(), data.end());
        // The marker takes the last two bytes, so end() - 3 is the zero before it: 5A 00 FF D9
        // becomes 5A FF D9. The test for end == 0 ensures that this byte exists.
        unpadded.erase(unpadded.end() - 3);
        return Decode(unpadded, layout, out);
    }
}

std::vector<std::uint8_t> JpegLsEncodeBuffer(TByteSpan pixels, const TFrameLayout &layout)
{
    const std::size_t length = CheckedFrameLength(pixels.size(), layout);
    const auto encoder = Owned(charls_jpegls_encoder_create());
    // Takes the allocated bits, not the stored ones, so bits above the stored range survive too.
    const charls_frame_info info{static_cast<std::uint32_t>(layout.Width),
                                 static_cast<std::uint32_t>(layout.Height), layout.BitsAllocated,
                                 layout.SamplesPerPixel};
    Check(charls_jpegls_encoder_set_frame_info(encoder.get(), &info));
    // Mirrors ArrangeColors: sample mode for colour-by-pixel, none for planes and for grey.
    const bool byPixel = layout.SamplesPerPixel == 3 && layout.PlanarConfiguration != 1;
    Check(charls_jpegls_encoder_set_interleave_mode(encoder.get(), byPixel ? charls_interleave_mode::sample
                                                                           : charls_interleave_mode::none));

    std::size_t capacity = 0;
    // The estimate depends on the frame info, which must be set before this call.
    Check(charls_jpegls_encoder_get_estimated_destination_size(encoder.get(), &capacity));
    std::vector<std::uint8_t> stream(capacity + length / 2); // noise grows
    Check(charls_jpegls_encoder_set_destination_buffer(encoder.get(), stream.data(), stream.size()));
    Check(charls_jpegls_encoder_encode_from_buffer(encoder.get(), pixels.data(), length, 0));
    std::size_t written = 0;
    Check(charls_jpegls_encoder_get_bytes_written(encoder.get(), &written));
    // The vector was sized for the worst expected case; this cuts off the unused tail.
    stream.resize(written);
    return stream;
}
