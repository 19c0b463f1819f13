#pragma once

#include "platform/byte_buffer.h"

#include <QString>

#include <functional>

struct TJpegFilmFormat {
    int Width, Height, FrameCount;
    double FrameRate; // a second
};

// Writes JPEG pictures, just as they are, into a film as cameras are recorded here. False when that can't
// be, such as for very large ones; raises when the disk is full.
bool WriteJpegFilm(const QString &fileName, const TJpegFilmFormat &format,
                   const std::function<TByteBuffer(int)> &readPicture);
