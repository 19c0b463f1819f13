/*
 * Copies a film from memory to a temporary file, because the player opens films by name, and
 * returns its frames as images.
 */
#include "imaging/film/embedded_film.h"

#include "platform/files/temp_folder.h"

#include <stdexcept>

TEmbeddedFilm::TEmbeddedFilm(TByteSpan file) : FFile(TempFolder() + "/cineXXXXXX.avi")
{
    const auto size = static_cast<qint64>(file.size());
    // Flushed so that the player finds all bytes.
    if (!FFile.open() || FFile.write(reinterpret_cast<const char *>(file.data()), size) != size
        || !FFile.flush())
        throw std::runtime_error((FFile.fileName() + ": " + FFile.errorString()).toStdString());
    FVideo.RenderFile(FFile.fileName());
}

QImage TEmbeddedFilm::GetFrame(int index)
{
    const TByteBuffer frame = FVideo.ReadFrame(index);
    const int width = FVideo.Width(), height = FVideo.Height();
    // Rows come bottom up and padded to four bytes: width 5 takes 16, not 15.
    return QImage(frame.Data(), width, height, (width * 3 + 3) / 4 * 4, QImage::Format_BGR888).mirrored();
}
