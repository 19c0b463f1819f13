/*
 * Builds the shared code of jpeg_build.inc against the library's 12-bit headers. The encoder first
 * scans the samples and passes a lossless frame that needs more bits on to the 16-bit build.
 */
#include <cstdio>

extern "C" {
#include <gdcmjpeg/12/jpeglib.h>

#include <gdcmjpeg/12/jerror.h>
}

#include "imaging/codecs/jpeg_build.inc"

TByteBuffer DecodeJpeg12(TByteSpan data, const TJpegImage &image)
{
    return Decode(data, image);
}

namespace {

bool HoldsMoreThan12Bits(TByteSpan words)
{
    // The high byte of each word comes second, so any bit above 0x0F in the odd bytes lies beyond
    // the twelfth.
    std::uint8_t used = 0;
    for (std::size_t i = 1; i < words.size(); i += 2)
        used |= words[i];
    return used > 0x0F;
}

} // namespace

std::vector<std::uint8_t> EncodeJpeg12(TByteSpan pixels, const TJpegImage &image, TJpegMode mode, int quality)
{
    if (HoldsMoreThan12Bits(pixels.first(CheckedFrameLength(pixels.size(), LayoutOf(image))))) {
        if (mode == jmLossless)
            return EncodeJpeg16(pixels, image);
        throw std::runtime_error("Lossy JPEG holds 12 bits a sample at most, the image has more");
    }
    return Encode(pixels, image, mode, quality);
}
