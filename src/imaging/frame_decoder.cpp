/*
 * Turns one stored frame into little-endian samples, choosing the codec by transfer syntax.
 * DecodeStoredFrame sends native data to DecodeNative, the JPEG family to DecodeJpeg and the rest
 * to wrappers around their codecs; RLE and JPEG-LS share DecodeInto, which allocates the output.
 * Along with the samples goes a description of their width, colour model and order, which the
 * caller could not tell from the bytes. Failures leave as exceptions.
 */
#include "imaging/frame_decoder.h"

#include "dicom/encoding/wire_format.h"
#include "dicom/kit_messages.h"
#include "dicom/transfer_syntax.h"
#include "dicom/uid_registry.h"
#include "imaging/codecs/jpeg2000_codec.h"
#include "imaging/codecs/jpeg_codec.h"
#include "imaging/codecs/jpeg_ls_codec.h"
#include "imaging/codecs/rle_codec.h"
#include "imaging/colour_models.h"

#include <algorithm>
#include <stdexcept>

namespace {

TDecodedSamples DecodeJpeg(TByteSpan data, int syntax, const TFrameDescription &pixels)
{
    // A JPEG stream starts with the SOI marker, FF D8. The size test keeps both reads within the
    // data.
    if (data.size() < 2 || data[0] != 0xFF || data[1] != 0xD8)
        throw std::runtime_error("Decompress error for jpeg");
    TJpegImage image{pixels.Layout.Width, pixels.Layout.Height, pixels.Layout.SamplesPerPixel,
                     PhotometricToIndex(pixels.PhotometricInterpretation)};
    const int stated = ScanJpegPrecision(data);
    // The stream's own precision goes before BitsStored, which steps in when the scan gives 0. A
    // 12-bit stream under a BitsStored of 16 thus goes to DecodeJpeg12.
    const int precision = stated ? stated : pixels.BitsStored;
    const auto ofWords = [precision](TByteBuffer words) -> TDecodedSamples {
        return {.Data = std::move(words),
                .BytesPerSample = 2,
                .UsedBits = precision,
                .IsRGB = true,
                .Precision = precision};
    };
    if (precision > 12)
        return ofWords(DecodeJpeg16(data, image));
    if (precision > 8)
        return ofWords(DecodeJpeg12(data, image));
    // Many baseline files are called RGB whatever their stream holds.
    if (syntax == tsJpegBaseline && image.PhotometricCode == pcRGB)
        image.PhotometricCode = pcByMarkers;
    return {.Data = DecodeJpeg8(data, image), .IsRGB = true, .Precision = 8};
}

TDecodedSamples DecodeJpeg2000Frame(TByteSpan data, const TFrameLayout &layout)
{
    TJpeg2000Samples decoded = DecodeJpeg2000(data, layout.Width, layout.Height);
    if (decoded.SamplesPerPixel != layout.SamplesPerPixel)
        throw std::runtime_error("The JPEG 2000 stream does not fit the image");
    // UsedBits counts the whole word and Precision the coded bits: samples of 2 bytes with a
    // precision of 12 give 16 and 12.
    return {.Data = std::move(decoded.Data),
            .BytesPerSample = decoded.BytesPerSample,
            .UsedBits = 8 * decoded.BytesPerSample,
            .IsRGB = decoded.IsRGB,
            .HasSigns = decoded.IsSigned,
            .Precision = decoded.Precision};
}

int UsedBits(const TFrameDescription &pixels)
{
    return pixels.BitsStored > 0 ? pixels.BitsStored : pixels.Layout.BitsAllocated;
}

template <class TDecoder>
TDecodedSamples DecodeInto(TDecoder decoder, TByteSpan data, const TFrameDescription &pixels)
{
    TFrameLayout layout = pixels.Layout;
    // The decoder is asked for interleaved samples whatever the data set says, so InPlanes can
    // stay false.
    layout.PlanarConfiguration = 0;
    TByteBuffer samples(DecodedLength(layout));
    decoder(data, layout, samples.Span());
    return {std::move(samples), layout.BytesPerSample(), UsedBits(pixels)};
}

TDecodedSamples DecodeJpegLS(TByteSpan data, const TFrameDescription &pixels)
{
    int precision = 0;
    // DecodeInto drops what its decoder returns, so the lambda stores the precision in a local by
    // reference. It is known once DecodeInto has returned.
    const auto decode = [&](auto... arguments) { precision = JpegLsDecodeBuffer(arguments...); };
    TDecodedSamples samples = DecodeInto(decode, data, pixels);
    samples.Precision = precision;
    return samples;
}

TDecodedSamples DecodeNative(TByteSpan data, int syntax, const TFrameDescription &pixels)
{
    const TFrameLayout &layout = pixels.Layout;
    const std::size_t length = DecodedLength(layout), step = layout.BytesPerSample();
    TDecodedSamples result{
        {}, layout.BytesPerSample(), UsedBits(pixels), false, layout.PlanarConfiguration == 1};
    const bool swap = syntax == tsExplicitBig && step > 1;
    // Enough bytes in the right order are not copied: Data stays empty and the caller uses the
    // stored bytes. Samples of one byte have no order, so big endian alone does not force a copy.
    if (data.size() >= length && !swap)
        return result;

    // Rounded up to whole pairs: 5 pixels make 3 pairs and 12 bytes, against 15 for three full
    // 8-bit samples each.
    const std::size_t halved = (layout.Pixels() + 1) / 2 * 4; // two pixels in four bytes
    if (data.size() < length && data.size() >= halved && pixels.PhotometricInterpretation.ends_with("_422")) {
        result.Data = ExpandYbr422(data, layout.Pixels());
        result.InPlanes = false;
        return result;
    }
    // This has to precede the padding, which would take tightly packed samples for a frame cut
    // short and fill it up with zeros.
    if (data.size() < length && layout.BitsAllocated % 8 != 0)
        throw std::runtime_error("Samples that share bytes are not supported");

    // What a frame that was cut short lacks is black.
    result.Data = TByteBuffer::Zeroed(length);
    // With a length of 8 and 6 bytes of data, the last 2 stay zero. When a swap brings 10 bytes
    // here, the surplus 2 are dropped.
    std::copy_n(data.begin(), std::min(data.size(), length), result.Data.Data());
    // The swap works on the copy, as the data passed in is only borrowed.
    if (swap)
        SwapBytes(result.Data.Span(), step);
    return result;
}

} // namespace

TDecodedSamples DecodeStoredFrame(TByteSpan data, int syntax, const TFrameDescription &pixels)
{
    if (IsNativeSyntax(syntax))
        return DecodeNative(data, syntax, pixels);
    if (IsJpegSyntax(syntax))
        return DecodeJpeg(data, syntax, pixels);
    switch (syntax) {
    case tsRLE:
        return DecodeInto(DecodeRLEFrame, data, pixels);
    case tsJpegLSLossless:
    case tsJpegLSNearLossless:
        return DecodeJpegLS(data, pixels);
    case tsJpeg2000Lossless:
    case tsJpeg2000:
        return DecodeJpeg2000Frame(data, pixels.Layout);
    }
    // An index that the registry does not know adds no name to the message.
    const TUIDEntry *entry = DicomUIDRegistry().FindByIndex(syntax);
    throw std::runtime_error(MsgUnsupportedImageFormat + (entry ? entry->Name : std::string()));
}
