/*
 * Brings AVI films into an image and writes its film out as one. Loading first copies the file to
 * the temporary folder and hands the copy to the image, which sizes its buffer from the video and
 * shows the first frame. Saving copies a film that is an AVI already; others go frame by frame
 * through TAviWriter.
 */
#include "image_model/image/isobr.h"

#include "image_model/film/avi_writer.h"
#include "imaging/film/play_video.h"
#include "platform/errors.h"
#include "platform/files/byte_stream.h"
#include "platform/files/temp_folder.h"
#include "platform/text/exception_text.h"

#include <QFile>
#include <QScopedValueRollback>

#include <stdexcept>

// Films that stay in the AVI file they came in, and films written as one.

namespace {

void CopyKinoFile(const QString &source, const QString &target)
{
    try {
        CopyWholeFile(source, target);
    } catch (const ECancelled &) {
        // Cancelling passes through unchanged, so that callers can tell it from a failed copy.
        throw;
    } catch (...) {
        throw std::runtime_error(
            QStringLiteral("Ошибка копирования файла изображения (кино) \"%1\" в \"%2\".\r\n%3")
                .arg(source, target, CurrentExceptionText())
                .toStdString());
    }
}

} // namespace

void TIsobr::AssignKinoFile(const QString &fileName, bool isKinoAVI)
{
    const std::scoped_lock lock(FLock);
    if (isKinoAVI) {
        FKinoFile.TakeAVI(fileName, nullptr);
        FIsKino = true;
    } else {
        FKinoFile.TakeFrames(fileName);
    }
}

// The file knows best how large its frames are.
void TIsobr::TakeKinoAVI(const QString &fileName, std::unique_ptr<ThxPlayVideo> video)
{
    // The buffer comes first, since MoveImageFrameFromKino shows nothing while there is no buffer;
    // video frames are 24-bit here.
    if (!CreateIsobrBuffer(video->Width(), video->Height(), 24))
        throw std::runtime_error("Недопустимый размер изображения.");
    // A rate that is already known wins over that of the file.
    if (FKinoFrameRate <= 0)
        FKinoFrameRate = video->FrameRate();
    FKinoFile.TakeAVI(fileName, std::move(video));
    FIsKino = true;
    MoveImageFrameFromKino(0);
}

void TIsobr::ImportFromFileAVI(const QString &fileName)
{
    auto video = std::make_unique<ThxPlayVideo>();
    // Opened before the lock and before FreeIsobr, so a file that raises here leaves the present
    // picture alone.
    video->RenderFile(fileName);
    const std::scoped_lock lock(FLock);
    FreeIsobr();
    TakeKinoAVI(fileName, std::move(video));
    SetDensityRange(0, 255);
}

void TIsobr::LoadFromFileAVI(const QString &fileName)
{
    FreeIsobr();
    static std::atomic<int> number = 0;
    // The counter gives each load its own name, even when several threads load at once.
    const QString copy = TempFolder() + "/film" + QString::number(++number) + ".avi";
    CopyKinoFile(fileName, copy);
    try {
        ImportFromFileAVI(copy);
    } catch (...) {
        // The picture lets go of the film before the copy is deleted. The explicit removal also
        // covers failures before TakeAVI, when no film owns the copy yet.
        FreeIsobr();
        QFile::remove(copy);
        throw;
    }
}

void TIsobr::SaveToFileAVI(const QString &fileName)
{
    if (!FIsKino)
        return;
    if (IsKinoAVI()) {
        CopyKinoFile(KinoFileName(), fileName);
        return;
    }
    try {
        TFileStream file(fileName, TFileMode::Replace);
        WriteKinoAVI(file);
        // Reached only after all frames and the index are written.
        file.Commit();
    } catch (const ECancelled &) {
        throw;
    } catch (...) {
        throw std::runtime_error(QStringLiteral("Ошибка создания файла кино \"%1\".\r\n%2")
                                     .arg(fileName, CurrentExceptionText())
                                     .toStdString());
    }
}

void TIsobr::WriteKinoAVI(TByteStream &stream)
{
    // While a sum of frames is shown, FIsobrData holds its range and window. The film's own stand
    // in during the writing, and the rollback restores the rest on every way out.
    const QScopedValueRollback ownWindow(FIsobrData, DataWithoutSum());
    const int bitCount = IsGrey16() ? 8 : BitCount();
    TAviWriter writer(stream, {Width(), Height(), bitCount, FDIB.Colors, FKinoFrameCount, FKinoFrameRate});
    TByteBuffer levels;
    // One buffer serves all frames. Its rows are padded: 510 pixels of 8 bits take 512 bytes.
    if (IsGrey16())
        levels = TByteBuffer::Zeroed(static_cast<std::size_t>(ScanLineBytes(Width(), bitCount) * Height()));
    ForEachKinoFrame([&](TByteSpan frame) {
        if (IsGrey16()) {
            ConvertToLevels(frame.data(), levels.Data());
            writer.AddFrame(levels.Span());
        } else {
            writer.AddFrame(frame);
        }
    });
    writer.Finish();
}
