#pragma once

#include "platform/byte_buffer.h"

#include <QString>

#include <atomic>
#include <memory>
#include <shared_mutex>

class QFile;
class TFileStream;
class ThxPlayVideo;

// The file in which a film has its frames: raw ones, one after another as they lie in memory, or
// an AVI file. The image that made or took the file owns it; copies of the image borrow it.
// The image's lock guards all but IsAVI.
class TKinoFile {
public:
    TKinoFile();
    ~TKinoFile(); // the file stays, see Free

    TFileStream &Create(const QString &fileName); // to write frames into; without a name a temporary one
    void TakeFrames(const QString &fileName);
    void TakeAVI(const QString &fileName, std::unique_ptr<ThxPlayVideo> video); // null: opened when needed
    void Borrow(const TKinoFile &source);
    void Move(const QString &fileName); // nothing for a borrowed file
    void Free(bool isStored);           // deletes the image's own file unless a database has it

    QString FileName() const { return FFileName; }
    bool IsAVI() const { return FIsAVI; }
    // A copy of a film of raw frames keeps the picture that it was made with.
    bool CanShowFrames() const { return FIsOwn || FIsAVI; }

    // Unless it is open; null for raw frames. The first frame alone takes but a moment.
    const ThxPlayVideo *Open(bool firstFrame = false);
    // A film that takes seconds to open whole, or null. Who opens it without the image's lock brings
    // the video back, which counts unless the image has another file by then.
    std::shared_ptr<const QFile> PackedFilm() const;
    static std::unique_ptr<ThxPlayVideo> OpenVideo(const QFile &film, bool firstFrame = false);
    void TakeVideo(const std::shared_ptr<const QFile> &film, std::unique_ptr<ThxPlayVideo> video);
    std::unique_ptr<TFileStream> ReadAVI() const; // its bytes, for somebody else
    // The bits have the size of a frame. Reading one that the file lacks raises; showing it gives
    // black, and keeps those who draw waiting only while the bits change.
    void ReadFrame(int frame, TByteBuffer &bits);
    void ShowFrame(int frame, TByteBuffer &bits, std::shared_mutex &bitsLock);

private:
    void Own(const QString &fileName, std::unique_ptr<TFileStream> frames,
             std::unique_ptr<ThxPlayVideo> video);

    QString FFileName;
    std::atomic<bool> FIsAVI = false;
    bool FIsOwn = false;
    std::unique_ptr<TFileStream> FFrames;
    std::shared_ptr<const QFile> FFilm; // open: others may replace or delete the AVI file
    std::unique_ptr<ThxPlayVideo> FVideo;
};
