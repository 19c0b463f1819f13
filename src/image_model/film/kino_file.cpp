/*
 * Holds the file behind a film, either raw frames of equal size read by offset, or an AVI unpacked
 * by ThxPlayVideo when needed. FFrames serves the first kind, FFilm and FVideo the second, and
 * FIsAVI tells them apart. An own file is deleted by Free unless it is stored; a borrowed one
 * never is. Reading calls Open first, so handles dropped by Move or not taken over by Borrow are
 * made anew on demand.
 */
#include "image_model/film/kino_file.h"

#include "imaging/film/play_video.h"
#include "platform/files/byte_stream.h"
#include "platform/files/temp_folder.h"

#include <QFile>

#include <algorithm>
#include <cstdio>
#include <mutex>
#include <utility>

namespace {

QString MakeTempKinoFileName()
{
    static std::atomic<int> number = 0;
    return TempFolder() + "/" + QString::number(++number) + ".raw";
}

std::shared_ptr<const QFile> OpenFilm(const QString &fileName)
{
    auto film = std::make_shared<QFile>(fileName);
    film->open(QIODevice::ReadOnly); // whoever reads one that is missing says so
    return film;
}

// The path through the open handle leads to the same file even after it has been renamed or
// deleted. A film that could not be opened goes by its name, so that the reader reports it.
QString NameOfOpened(const QFile &film)
{
    return film.isOpen() ? QString("/proc/self/fd/%1").arg(film.handle()) : film.fileName();
}

} // namespace

TKinoFile::TKinoFile() = default;
TKinoFile::~TKinoFile() = default;

TFileStream &TKinoFile::Create(const QString &fileName)
{
    const QString name = fileName.isEmpty() ? MakeTempKinoFileName() : fileName;
    Own(name, std::make_unique<TFileStream>(name, TFileMode::Create), nullptr);
    return *FFrames;
}

void TKinoFile::TakeFrames(const QString &fileName)
{
    Own(fileName, std::make_unique<TFileStream>(fileName, TFileMode::OpenRead), nullptr);
}

void TKinoFile::TakeAVI(const QString &fileName, std::unique_ptr<ThxPlayVideo> video)
{
    Own(fileName, nullptr, std::move(video));
}

// Which stream is given decides the kind: without frames it is an AVI, even if the video is still
// null and left for Open to unpack.
void TKinoFile::Own(const QString &fileName, std::unique_ptr<TFileStream> frames,
                    std::unique_ptr<ThxPlayVideo> video)
{
    FFileName = fileName;
    FFrames = std::move(frames);
    FVideo = std::move(video);
    FIsAVI = !FFrames;
    FFilm = FIsAVI ? OpenFilm(fileName) : nullptr;
    FIsOwn = true;
}

// Shares the opened AVI but not the stream of raw frames, which has a position; Open makes one by
// name. FIsOwn is not set, so the file stays the source's to delete.
void TKinoFile::Borrow(const TKinoFile &source)
{
    FFileName = source.FFileName;
    FFilm = source.FFilm;
    FIsAVI = source.FIsAVI.load();
}

void TKinoFile::Move(const QString &fileName)
{
    if (!FIsOwn || fileName == FFileName)
        return;
    // The unpacked video is dropped; the next Open makes it again from the new place.
    FVideo.reset();
    // What is still buffered must be on disk before the file is copied by name.
    if (FFrames)
        FFrames->Flush();
    QFile::remove(fileName);
    if (std::rename(QFile::encodeName(FFileName).constData(), QFile::encodeName(fileName).constData()) != 0) {
        try { // another disk, which may be full
            TFileStream source(FFileName, TFileMode::OpenRead);
            // Under no other name meanwhile: a study's folder with foreign files is never tidied up.
            TFileStream target(fileName, TFileMode::Create);
            CopyRest(source, target);
            target.Flush();
        } catch (...) {
            // Half a copy is removed and the source kept, so after a failure the film is still at
            // its old name.
            QFile::remove(fileName);
            throw;
        }
        QFile::remove(FFileName);
    }
    // Opened for reading only, so no frames can be added once a film has been moved.
    if (FFrames)
        FFrames = std::make_unique<TFileStream>(fileName, TFileMode::OpenRead);
    else
        FFilm = OpenFilm(fileName);
    FFileName = fileName;
}

void TKinoFile::Free(bool isStored)
{
    // The handles are closed before the file they belong to is deleted.
    FVideo.reset();
    FFilm.reset();
    FFrames.reset();
    if (FIsOwn && !isStored)
        QFile::remove(FFileName);
    FFileName.clear();
    FIsAVI = FIsOwn = false;
}

const ThxPlayVideo *TKinoFile::Open(bool firstFrame)
{
    if (FIsAVI) {
        // Unpacks when there is no video yet, or when the whole is wanted and only the first frame
        // is there. A whole video also serves a request for the first frame.
        if (!FVideo || !(firstFrame || FVideo->IsWhole()))
            FVideo = OpenVideo(*FFilm, firstFrame);
    } else if (!FFrames) {
        FFrames = std::make_unique<TFileStream>(FFileName, TFileMode::OpenRead);
    }
    return FVideo.get();
}

std::shared_ptr<const QFile> TKinoFile::PackedFilm() const
{
    // Null means nothing is left to unpack: the video is whole, or the film is of raw frames, for
    // which FFilm is null.
    return FVideo && FVideo->IsWhole() ? nullptr : FFilm;
}

std::unique_ptr<ThxPlayVideo> TKinoFile::OpenVideo(const QFile &film, bool firstFrame)
{
    auto video = std::make_unique<ThxPlayVideo>();
    video->RenderFile(NameOfOpened(film), firstFrame);
    return video;
}

void TKinoFile::TakeVideo(const std::shared_ptr<const QFile> &film, std::unique_ptr<ThxPlayVideo> video)
{
    // Compares the opened file, not its name, so a video unpacked for a film since replaced is
    // discarded.
    if (film == FFilm)
        FVideo = std::move(video);
}

std::unique_ptr<TFileStream> TKinoFile::ReadAVI() const
{
    // A stream of its own, whose reading does not disturb that of others.
    return std::make_unique<TFileStream>(NameOfOpened(*FFilm), TFileMode::OpenRead);
}

void TKinoFile::ReadFrame(int frame, TByteBuffer &bits)
{
    Open(); // it may have been moved since the frame before
    if (FVideo) {
        bits = FVideo->ReadFrame(frame);
        return;
    }
    // The buffer must have the size of one frame. The offset needs 64 bits: frame 5000 at 524288
    // bytes lies at 2621440000.
    FFrames->SetPosition(frame * static_cast<std::int64_t>(bits.Size()));
    FFrames->ReadExactly(bits.Data(), bits.Size());
}

void TKinoFile::ShowFrame(int frame, TByteBuffer &bits, std::shared_mutex &bitsLock)
{
    Open(frame == 0);
    if (FVideo) {
        // Decoded before the lock is taken, so those who read the pixels wait only for the swap. A
        // frame past the end is shown as zeros.
        TByteBuffer decoded =
            frame < FVideo->FrameCount() ? FVideo->ReadFrame(frame) : TByteBuffer::Zeroed(bits.Size());
        const std::unique_lock lock(bitsLock);
        std::swap(bits, decoded);
        return;
    }
    const std::unique_lock lock(bitsLock);
    FFrames->SetPosition(frame * static_cast<std::int64_t>(bits.Size()));
    const std::size_t read = FFrames->Read(bits.Data(), bits.Size());
    std::ranges::fill(bits.Span().subspan(read), std::uint8_t{0}); // not the frame before
}
