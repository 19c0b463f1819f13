#pragma once

#include "platform/byte_buffer.h"

#include <cstdint>
#include <string_view>
#include <vector>

// Photometric Interpretation as the codecs take it.
enum TPhotometricCode : int {
    pcByMarkers = -1, // decoders only: the stream's own markers decide
    pcMonochrome1 = 0,
    pcMonochrome2 = 1,
    pcRGB = 2,
    pcARGB = 3,
    pcYBRFull422 = 4,
    pcYBRPartial422 = 5,
    pcYBRFull = 6,
    pcCMYK = 7,
};
int PhotometricToIndex(std::string_view photometric); // pcMonochrome1 for any other text

enum TJpegMode : int { jmBaseline = 0, jmExtended = 1, jmLossless = 2 };

struct TJpegImage {
    int Width = 0, Height = 0;
    int SamplesPerPixel = 1;
    int PhotometricCode = pcMonochrome2;
};

// Samples come colour-by-pixel, rows packed: 1 byte each from the 8-bit build,
// 2 bytes without sign extension from the others. Every build raises for damaged data
// or a stream that does not fit the image; none shows a dialog or ends the process.
TByteBuffer DecodeJpeg8(TByteSpan data, const TJpegImage &image);
TByteBuffer DecodeJpeg12(TByteSpan data, const TJpegImage &image);
TByteBuffer DecodeJpeg16(TByteSpan data, const TJpegImage &image);

// The result has even length. Samples are stored in the colour model they come in.
// EncodeJpeg12 takes 2-byte samples; when some need more than 12 bits it goes over to
// EncodeJpeg16, which is lossless only, and raises for the lossy modes.
std::vector<std::uint8_t> EncodeJpeg8(TByteSpan pixels, const TJpegImage &image, TJpegMode mode, int quality);
std::vector<std::uint8_t> EncodeJpeg12(TByteSpan pixels, const TJpegImage &image, TJpegMode mode,
                                       int quality);
std::vector<std::uint8_t> EncodeJpeg16(TByteSpan pixels, const TJpegImage &image);

// Sample precision of a JPEG stream's frame header, 0 when not found.
int ScanJpegPrecision(TByteSpan data);
