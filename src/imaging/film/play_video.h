#pragma once

#include "platform/byte_buffer.h"

#include <QString>

#include <memory>

class TJpegFilm;

// A film in a file, whose frames are read in any order. They are B, G, R; rows bottom-up,
// padded to 4 bytes. Used by one thread at a time.
class ThxPlayVideo {
public:
    ThxPlayVideo();
    ~ThxPlayVideo();

    // Raises when it holds no film that can be shown. Most codecs must be unpacked, which takes many times
    // the file's size and some seconds: who needs but a picture asks for the first frame.
    void RenderFile(const QString &fileName, bool firstFrame = false);
    bool RenderJpegFilm(const QString &fileName, bool firstFrame = false); // false for others
    void Stop();                                                           // lets go of the file
    bool IsWhole() const { return FIsWhole; }
    int Width() const { return FWidth; }
    int Height() const { return FHeight; }
    int FrameCount() const { return FFrameCount; }
    double FrameRate() const { return FFrameRate; }               // frames a second
    const TJpegFilm *JpegFilm() const { return FJpegFilm.get(); } // null for others

    TByteBuffer ReadFrame(int number); // from 0; raises beyond the last

private:
    struct TPipeline;

    bool Open(const QString &fileName);
    void Convert(const QString &fileName, bool firstFrame);

    std::unique_ptr<TPipeline> FPipeline;
    std::unique_ptr<TJpegFilm> FJpegFilm; // in place of the pipeline
    QString FConvertedFile;               // of a codec that only another program reads
    bool FIsWhole = false;
    int FWidth = 0, FHeight = 0, FFrameCount = 0;
    double FFrameRate = 0;
    int FNextFrame = 0; // that comes without a jump
};
