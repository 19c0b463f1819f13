/*
 * Turns stored frames into the samples that the rest of the image class works on, and back again
 * for encoders. DecompressData and PrepareFrameData both go through Decompress, which takes the
 * bytes out of a frame, sends them to DecodeGrey or DecodeColour and puts the result back, or the
 * stored bytes when decoding fails. A frame decoded earlier is only fitted to the present buffer
 * length. Surplus bits are dealt with before grey words become floats, since that work needs
 * integers. Whenever samples are replaced here, the frame's range is computed anew.
 */
#include "imaging/dicom_image.h"

#include "dicom/transfer_syntax.h"
#include "imaging/codecs/frame_layout.h"
#include "imaging/colour_models.h"
#include "imaging/frame_decoder.h"
#include "imaging/palette_lookup.h"
#include "imaging/pixel_kernels.h"
#include "imaging/sample_kinds.h"
#include "platform/errors.h"
#include "platform/rounding.h"

#include <algorithm>
#include <stdexcept>

namespace {

// The bits above and below the stored ones are no part of a sample; the highest stored one is the sign.
template <class T>
void KeepStoredBits(std::span<std::uint8_t> samples, int above, int unused)
{
    // The inner cast drops what the left shift pushed out, which promotion to int would otherwise
    // keep. The right shift brings the lowest stored bit to bit 0 and repeats the sign when T is
    // signed: with both counts 4, 0x0800 becomes 0x8000, then 0xF800, which is -2048.
    for (T &word : std::span(reinterpret_cast<T *>(samples.data()), samples.size() / sizeof(T)))
        word = static_cast<T>(static_cast<T>(word << above) >> unused);
}

bool HasNegativeWords(TByteSpan samples)
{
    return std::ranges::any_of(SamplesOf<std::int16_t>(samples), [](std::int16_t word) { return word < 0; });
}

template <class T>
void LimitTo(std::span<std::uint8_t> samples, int bitsStored)
{
    // For 12 bits the limits are 0 and 4095, or -2048 and 2047 when T is signed, as the sign takes
    // one of the bits.
    const int highest = (1 << (bitsStored - std::is_signed_v<T>)) - 1;
    const T low = std::is_signed_v<T> ? static_cast<T>(~highest) : T{0}, high = static_cast<T>(highest);
    for (T &word : std::span(reinterpret_cast<T *>(samples.data()), samples.size() / sizeof(T)))
        word = std::clamp(word, low, high);
}

// The samples to go on with; the stored bytes are only given up here.
TByteBuffer Take(TDecodedSamples &samples, TByteBuffer &stored, std::size_t length)
{
    // Without a buffer from the decoder the samples are the stored bytes themselves, moved rather
    // than copied. Truncating drops whatever follows the last sample.
    TByteBuffer result = std::move(samples.Data.Empty() ? stored : samples.Data);
    result.Truncate(length);
    return result;
}

} // namespace

std::size_t TDicomImage::FrameLength() const
{
    // Rounded up to whole bytes: 12 bits take 2, while 24 bits would take 3 and are refused.
    const int bytesPerSample = (Bits() + 7) / 8;
    if (bytesPerSample != 1 && bytesPerSample != 2 && bytesPerSample != 4)
        throw std::runtime_error("Samples of " + std::to_string(Bits()) + " bits are not supported");
    return DecodedLength({FWidth, FHeight, SamplePerPixel(), IsFloat() ? 32 : Bits()});
}

bool TDicomImage::DecompressData(int index)
{
    TDicomImageData *frame = GetImagedata(index);
    return frame && Decompress(*frame);
}

bool TDicomImage::Decompress(TDicomImageData &frame)
{
    // Decoded before: no samples now means they were freed, and the caller gets false instead of
    // an exception.
    if (frame.HasDecompress()) {
        if (!frame.Data())
            return false;
        FitToBufferLength(frame);
        return true;
    }
    if (frame.Span().empty())
        throw EDataError("В файле нет данных этого кадра: возможно, он обрывается.");
    // Has to come before TakeData, so that an exception leaves the frame untouched.
    FrameLength(); // raises for sizes that no frame can have
    const int syntax = frame.TransferSyntax();
    TByteBuffer stored = frame.TakeData();
    try {
        frame.SetDecoded(IsColour() ? DecodeColour(stored, syntax) : DecodeGrey(stored, syntax));
    } catch (const std::exception &) {
        // The frame gave its bytes away above; without this a failed attempt would leave it empty.
        frame.RestoreStoredBytes(std::move(stored));
        RaiseAgain<EDataError>(PictureFailure);
    }
    frame.SetColorSpaceIsConverted(IsColour());
    CalcMinMax(frame);
    return true;
}

// The list's buffer length can have changed since a frame was decoded.
void TDicomImage::FitToBufferLength(TDicomImageData &frame) const
{
    // Size alone tells the two kinds apart: a 512 x 512 frame has 524288 bytes as words and
    // 1048576 as floats. Only a frame of the kind that is not wanted now is converted.
    const std::size_t words = static_cast<std::size_t>(FWidth) * FHeight * 2;
    const bool greyWords = !IsColour() && FBits > 8 && FBits <= 16;
    if (greyWords && frame.Span().size() == (IsFloat() ? words : 2 * words)) {
        // Read before SetData and put back after it, so that the conversion does not count as a
        // change of the pixels.
        const TDicomImageData::TStoredPlace place = frame.StoredPlace();
        frame.SetData(IsFloat() ? ToFloats(frame.Span()) : ToStoredWords(frame.Span()));
        frame.SetStoredPlace(place); // the samples say the same as before
        CalcMinMax(frame);
    }
    if (frame.Span().size() != FrameLength())
        throw std::runtime_error("The frame does not fit the image's size");
}

TByteBuffer TDicomImage::ToFloats(TByteSpan words) const
{
    TByteBuffer result(words.size() * 2);
    float *target = reinterpret_cast<float *>(result.Data());
    const float slope = static_cast<float>(FRescaleSlope), intercept = static_cast<float>(FRescaleIntercept);
    // The same 16 bits mean different numbers with and without a sign: 0xFFFF is 65535 or -1.
    if (FPixelRepresentation)
        RescaleInt16ToFloat(SamplesOf<std::uint16_t>(words).data(), FWidth, FHeight, target, slope,
                            intercept);
    else
        RescaleInt16ToFloatSigned(SamplesOf<std::int16_t>(words).data(), FWidth, FHeight, target, slope,
                                  intercept);
    return result;
}

// Rounded, so that what was not changed comes back exactly.
TByteBuffer TDicomImage::ToStoredWords(TByteSpan floats) const
{
    TByteBuffer result(floats.size() / 2);
    std::ranges::transform(
        SamplesOf<float>(floats), reinterpret_cast<std::uint16_t *>(result.Data()), [this](float value) {
            // Undoes the rescaling: with slope 1 and intercept -1024, a float of -24 gives 1000
            // again. Signed values are rounded as such first and then keep their bit pattern, so
            // -5 is written as 0xFFFB.
            const double stored = (value - FRescaleIntercept) / FRescaleSlope;
            return FPixelRepresentation ? RoundTo<std::uint16_t>(stored)
                                        : static_cast<std::uint16_t>(RoundTo<std::int16_t>(stored));
        });
    return result;
}

TByteBuffer TDicomImage::DecodeGrey(TByteBuffer &stored, int syntax) const
{
    const TFrameLayout layout{FWidth, FHeight, 1, FBits};
    const std::size_t length = DecodedLength(layout);
    // The decoder is told the stored depth, while the layout above has the depth wanted
    // afterwards; the two can differ.
    TDecodedSamples samples = DecodeStoredFrame(
        stored.Span(), syntax, {{FWidth, FHeight, 1, FStoredBits}, FUseBits, FPhotometricInterpretation});
    // A codec may return bytes for an image of 16-bit words. They are widened, with their sign if
    // they have one; any other difference in size is an error.
    if (samples.BytesPerSample == 1 && layout.BytesPerSample() == 2) {
        TByteBuffer words(length);
        WidenSamples(samples.Data.Empty() ? stored.Data() : samples.Data.Data(), layout.Pixels(),
                     words.Data(), samples.HasSigns);
        samples.Data = std::move(words);
    } else if (samples.BytesPerSample != layout.BytesPerSample()) {
        throw std::runtime_error("The frame's samples do not fit the image");
    }
    TByteBuffer result = Take(samples, stored, length);
    // Three cases: words that lie as stored are shifted down and stripped of foreign bits, bare
    // values of signed images get their sign extended, and the rest stay as they are. With 12
    // stored bits, 0x0FFF becomes -1 in the second case.
    if (HasUnusedBits()) {
        const bool lossy = IsLossySyntax(syntax);
        if (LieAsStored(samples, syntax))
            TakeStoredBits(result.Span(), layout.BytesPerSample());
        // Most codecs know no sign in samples of fewer bits than their word. In a lossy frame with signs, a
        // bit above the stored ones is an excess, not a sign.
        else if (!FPixelRepresentation && !samples.HasSigns && !(lossy && HasNegativeWords(result.Span())))
            KeepStoredBits<std::int16_t>(result.Span(), 16 - FUseBits, 16 - FUseBits);
        // Only after the sign is settled, or negative values would be compared wrongly with the
        // limits.
        if (lossy)
            LimitSamples(result.Span());
    }
    return IsFloat() ? ToFloats(result.Span()) : std::move(result);
}

// Codecs whose samples have fewer bits were given values, not words.
bool TDicomImage::LieAsStored(const TDecodedSamples &samples, int syntax) const
{
    // Native and RLE frames hold the words unchanged. Other codecs do so only if the stored bits
    // are not the lowest ones and the precision reaches the high bit: with 12 bits up to bit 15, a
    // precision of 16 says yes, 12 says no.
    return IsNativeSyntax(syntax) || syntax == tsRLE
           || (FHighBit >= FUseBits && samples.Precision > FHighBit);
}

void TDicomImage::TakeStoredBits(std::span<std::uint8_t> samples, int bytesPerSample) const
{
    const int bits = 8 * bytesPerSample;
    const auto take = bytesPerSample == 1    ? KeepStoredBits<std::uint8_t>
                      : FPixelRepresentation ? KeepStoredBits<std::uint16_t>
                                             : KeepStoredBits<std::int16_t>;
    // With 12 bits stored up to bit 13 of a 16-bit word, the word goes 2 to the left and then 4 to
    // the right, which leaves bits 2 to 13 as the value.
    take(samples, bits - 1 - FHighBit, bits - FUseBits);
}

void TDicomImage::LimitSamples(std::span<std::uint8_t> samples) const
{
    const auto limit = FBits == 8             ? LimitTo<std::uint8_t>
                       : FPixelRepresentation ? LimitTo<std::uint16_t>
                                              : LimitTo<std::int16_t>;
    // Callers check HasUnusedBits first, so FUseBits is above 0 and less than the word's size.
    limit(samples, FUseBits);
}

TByteBuffer TDicomImage::DecodeColour(TByteBuffer &stored, int syntax) const
{
    const TFrameLayout layout{FWidth, FHeight, FSamplesPerPixel, FStoredBits, FPlanarConfiguration};
    if (FSamplesPerPixel != (IsPalette() ? 1 : 3))
        throw std::runtime_error("Images of " + std::to_string(FSamplesPerPixel)
                                 + " samples per pixel are not supported");
    if (FStoredBits > (IsPalette() ? 16 : 32))
        throw std::runtime_error("Colour samples of " + std::to_string(FStoredBits)
                                 + " bits are not supported");
    TDecodedSamples samples =
        DecodeStoredFrame(stored.Span(), syntax, {layout, FHighBit + 1, FPhotometricInterpretation});
    // May borrow from the stored bytes, cut to the length of the layout.
    const TByteSpan view =
        samples.Data.Empty() ? stored.Span().first(DecodedLength(layout)) : samples.Data.Span();
    if (IsPalette()) {
        if (!HasUnusedBits() || !LieAsStored(samples, syntax))
            return FPalette.Expand(view, samples.BytesPerSample);
        // Masked in a copy, because the view can be the stored bytes, which Decompress must be
        // able to give back if expanding fails.
        TByteBuffer indices = TByteBuffer::CopyOf(view);
        TakeStoredBits(indices.Span(), samples.BytesPerSample);
        return FPalette.Expand(indices.Span(), samples.BytesPerSample);
    }

    // From here the order matters: bytes first, then pixels instead of planes, then colours, as
    // the last two steps work on three bytes per pixel.
    if (samples.BytesPerSample > 1)
        samples.Data =
            ReduceTo8Bits(view, samples.BytesPerSample, std::min(samples.UsedBits, samples.Precision));
    // Reducing may just have replaced the buffer behind the view, so samples.Data is asked again.
    if (samples.InPlanes)
        samples.Data = InterleavePlanes(samples.Data.Empty() ? view : samples.Data.Span());
    TByteBuffer pixels = Take(samples, stored, layout.Pixels() * 3);
    // Skipped when the decoder has already delivered RGB; a second conversion would spoil the
    // colours.
    if (!samples.IsRGB && FPhotometricInterpretation.starts_with("YBR"))
        ConvertYbrToRgb(pixels.Span());
    if (FPlanarConfiguration == 2 && FPhotometricInterpretation == "RGB")
        ExchangeRedAndBlue(pixels.Span());
    return pixels;
}

void TDicomImage::CalcMinMax(TDicomImageData &frame) const
{
    // Images that are not MONOCHROME get a fixed range, without a look at their samples.
    if (!IsMONOCHROME()) {
        frame.SetMinMax(0, 256);
        return;
    }
    WithSamples(SampleKind(), frame.Span(), [&](auto samples) {
        auto min = samples.front(), max = min;
        for (const auto sample : samples) { // plain, so that it runs in vectors
            min = std::min(min, sample);
            max = std::max(max, sample);
        }
        // Of unsigned samples above 8 bits the scaled values are kept, without the intercept.
        const double scale = FPixelRepresentation && FBits > 8 ? FRescaleSlope : 1;
        frame.SetMinMax(TruncTo(min * scale), TruncTo(max * scale));
    });
}

TDicomImage::TPreparedFrame TDicomImage::PrepareFrameData(int index)
{
    const auto &frames = FPixelData.Frames();
    if (index < 0 || index >= ImageArrayCount() || !Decompress(*frames[static_cast<std::size_t>(index)]))
        throw std::runtime_error("There is no data of frame " + std::to_string(index + 1));
    if (FBits < 8)
        throw std::runtime_error("Пиксели меньше байта нельзя записать в другом формате.");
    if (IsColour() && FBits > 8 && !IsPalette())
        throw std::runtime_error("Colour of more than 8 bits a sample cannot be stored anew without loss");

    TDicomImageData &frame = *frames[static_cast<std::size_t>(index)];
    // Bytes borrows from the frame until one of the branches below fills Copy; then it points into
    // Copy, which must live as long as it is used.
    TPreparedFrame result{frame.Span(), {}};
    // A filter can push values past the stored bits, so only frames marked as changed are limited.
    const bool limit = !IsColour() && HasUnusedBits() && frame.StoredPlace().Changed;
    if (IsFloat() || limit) {
        result.Copy = IsFloat() ? ToStoredWords(result.Bytes) : TByteBuffer::CopyOf(result.Bytes);
        if (limit)
            LimitSamples(result.Copy.Span());
        result.Bytes = result.Copy.Span();
    } else if (IsColour() && StoredPlanarConfiguration(FAttributes) == 2) {
        // Decoded pixels are R, G, B, but this data set is described as B, G, R. The exchange is
        // made in a copy, so that the frame itself stays R, G, B.
        result.Copy = TByteBuffer::CopyOf(result.Bytes);
        ExchangeRedAndBlue(result.Copy.Span());
        result.Bytes = result.Copy.Span();
    }
    return result;
}
