/*
 * Decides whether a stored frame can be written as it is, and compresses samples when it cannot.
 * NeedsTranscoding works from the stored bytes and the transfer syntaxes, without decoding.
 * EncodeFrame takes prepared samples, derives their layout from their length and hands both to the
 * codec of the syntax; quality reaches just the JPEG encoders. A sample width that a JPEG mode
 * cannot hold raises and is not reduced to fit.
 */
#include "imaging/frame_encoder.h"

#include "dicom/transfer_syntax.h"
#include "dicom/uid_registry.h"
#include "imaging/codecs/jpeg2000_codec.h"
#include "imaging/codecs/jpeg_codec.h"
#include "imaging/codecs/jpeg_ls_codec.h"
#include "imaging/codecs/rle_codec.h"

#include <algorithm>
#include <stdexcept>

namespace {

// The layout follows from the prepared samples, which for colour can differ from the elements.
TFrameLayout LayoutOf(const TDicomImage &image, TByteSpan pixels)
{
    TFrameLayout layout{image.Width(), image.Height(), image.SamplePerPixel()};
    // The product is formed in 64 bits, since the three factors together could overflow an int.
    const std::uint64_t samples =
        std::uint64_t(layout.Width) * std::uint64_t(layout.Height) * std::uint64_t(layout.SamplesPerPixel);
    if (samples == 0 || pixels.size() % samples != 0)
        throw std::runtime_error("The frame does not fit the image's size");
    // A frame of 512 by 512 with one sample a pixel and 524288 bytes gives 2 bytes, so 16 bits.
    // The remainder test above keeps the division exact.
    layout.BitsAllocated = static_cast<int>(pixels.size() / samples * 8);
    return layout;
}

std::vector<std::uint8_t> EncodeJpeg(const TDicomImage &image, const TFrameLayout &layout, TByteSpan pixels,
                                     int syntax, int quality)
{
    // Three samples are declared RGB whatever the image's photometric interpretation says, as that
    // describes the elements and not the prepared samples.
    const TJpegImage jpeg{
        layout.Width, layout.Height, layout.SamplesPerPixel,
        layout.SamplesPerPixel == 3 ? pcRGB : PhotometricToIndex(image.PhotometricInterpretation())};
    const TJpegMode mode = syntax == tsJpegBaseline   ? jmBaseline
                           : syntax == tsJpegExtended ? jmExtended
                                                      : jmLossless;
    if (layout.BitsAllocated == 8)
        return EncodeJpeg8(pixels, jpeg, mode, quality);
    if (layout.BitsAllocated != 16)
        throw std::runtime_error("JPEG holds at most 16 bits a sample");
    // Tested before the 12-bit encoder, which would otherwise be handed the baseline mode.
    if (mode == jmBaseline)
        throw std::runtime_error("JPEG baseline holds 8 bits a sample");
    // The 12-bit build keeps what other readers expect of 9 to 12 stored bits; signed
    // samples use all 16 bits of their words.
    if (image.UseBits() <= 12 && image.PixelRepresentation())
        return EncodeJpeg12(pixels, jpeg, mode, quality);
    // EncodeJpeg16 takes neither mode nor quality, so only the lossless mode may go on to it.
    if (mode != jmLossless)
        throw std::runtime_error("Lossy JPEG holds at most 12 bits a sample");
    return EncodeJpeg16(pixels, jpeg);
}

std::vector<std::uint8_t> EncodeAsJpeg2000(const TDicomImage &image, const TFrameLayout &layout,
                                           TByteSpan pixels)
{
    const bool grey = layout.SamplesPerPixel == 1;
    // Grey samples state their used bits, limited to the word: 12 in 16 gives 12, and 16 over 8
    // gives 8. For colour, or when no used bits are known, the whole word counts.
    const int stored =
        grey && image.UseBits() > 0 ? std::min(image.UseBits(), layout.BitsAllocated) : layout.BitsAllocated;
    return EncodeJpeg2000(pixels, {layout.Width, layout.Height, layout.SamplesPerPixel, layout.BitsAllocated,
                                   stored, grey && !image.PixelRepresentation()});
}

// Extended JPEG may; baseline readers would refuse it.
bool HoldsMoreThan8Bits(const TDicomImageData &jpeg)
{
    // The span may point into the holder, which therefore has to live until the scan is done.
    TByteBuffer holder;
    return ScanJpegPrecision(jpeg.StoredBytes(holder)) > 8;
}

} // namespace

bool NeedsTranscoding(const TDicomImageData &frame, int syntax)
{
    // With only decoded or changed samples left there is nothing to copy, so the frame is encoded
    // even within its own syntax.
    if (!frame.HasStoredBytes())
        return true;
    const int stored = frame.TransferSyntax();
    // This pair must come before the general rule, which lets one lossy JPEG syntax stand for
    // another: a 12-bit stream has to be encoded anew, while an 8-bit one passes as baseline.
    if (stored == tsJpegExtended && syntax == tsJpegBaseline)
        return HoldsMoreThan8Bits(frame);
    // Going from explicit big to explicit little endian gives false: the byte swap is left to the
    // caller.
    return stored != syntax && !(IsNativeSyntax(stored) && IsNativeSyntax(syntax))
           && !(IsLossyJpegSyntax(stored) && IsLossyJpegSyntax(syntax));
}

std::vector<std::uint8_t> EncodeFrame(const TDicomImage &image, TByteSpan pixels, int syntax, int quality)
{
    const TFrameLayout layout = LayoutOf(image, pixels);
    if (IsJpegSyntax(syntax))
        return EncodeJpeg(image, layout, pixels, syntax, quality);
    switch (syntax) {
    case tsRLE:
        return EncodeRLEFrame(pixels, layout);
    case tsJpegLSLossless:
    case tsJpegLSNearLossless:
        return JpegLsEncodeBuffer(pixels, layout);
    case tsJpeg2000Lossless:
    case tsJpeg2000:
        return EncodeAsJpeg2000(image, layout, pixels);
    default:
        break;
    }
    // Native syntaxes end here too, as they have no encoder.
    const TUIDEntry *entry = DicomUIDRegistry().FindByIndex(syntax);
    throw std::runtime_error("Cannot write pixel data in "
                             + (entry ? entry->Name : "an unknown transfer syntax"));
}
