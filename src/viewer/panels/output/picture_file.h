#pragma once

#include "platform/files/byte_stream.h"

class QImage;

// The extension of the name says which: .bmp, .jpg or .tif. Another one, and a failure, raises;
// a file that is replaced stays as it is until the new one is whole.
void SavePictureToFile(const QImage &picture, const QString &fileName, TFileMode mode = TFileMode::Replace);
void WritePicture(const QImage &picture, TFileStream &file);
