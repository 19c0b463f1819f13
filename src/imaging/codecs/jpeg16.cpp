/*
 * Builds the shared code of jpeg_build.inc against the 16-bit library headers, with an encoder for
 * lossless mode only.
 */
#include <cstdio>

extern "C" {
#include <gdcmjpeg/16/jpeglib.h>

#include <gdcmjpeg/16/jerror.h>
}

#include "imaging/codecs/jpeg_build.inc"

TByteBuffer DecodeJpeg16(TByteSpan data, const TJpegImage &image)
{
    return Decode(data, image);
}

std::vector<std::uint8_t> EncodeJpeg16(TByteSpan pixels, const TJpegImage &image)
{
    return Encode(pixels, image, jmLossless, 0);
}
