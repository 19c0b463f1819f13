#pragma once

#include "platform/byte_buffer.h"

class QByteArray;
class QImage;
class QSize;

// Pictures inside image records as ordinary JPEG files. Pixels are those of images: rows
// bottom-up, padded to 4 bytes.

struct TJpegPixels {
    int Width = 0, Height = 0, BitCount = 0; // 8 grey or 24
    TByteBuffer Bits;
};

QByteArray EncodeJpegPicture(const QImage &picture);
QByteArray EncodeJpegPixels(const std::uint8_t *bits, int width, int height, int bitCount); // 24 or 32
QSize JpegSize(TByteSpan file);               // as its header says
TJpegPixels DecodeJpegPixels(TByteSpan file); // raises for a damaged file, or one that is cut off
