/*
 * Compiles the shared codec code against the 8-bit library headers, included ahead of it, and
 * forwards two calls to it.
 */
#include <cstdio>

extern "C" {
#include <gdcmjpeg/8/jpeglib.h>

#include <gdcmjpeg/8/jerror.h>
}

#include "imaging/codecs/jpeg_build.inc"

TByteBuffer DecodeJpeg8(TByteSpan data, const TJpegImage &image)
{
    return Decode(data, image);
}

std::vector<std::uint8_t> EncodeJpeg8(TByteSpan pixels, const TJpegImage &image, TJpegMode mode, int quality)
{
    return Encode(pixels, image, mode, quality);
}
