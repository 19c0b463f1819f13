#pragma once

#include "platform/files/byte_stream.h"

#include <string_view>
#include <vector>

// An AVI file whose frames are JPEG pictures, as cameras are recorded here. It is played where it lies:
// only the frame that somebody wants is unpacked.
class TJpegFilm {
public:
    // Null for other films, also for those whose pictures are not to be shown just as they are. To find all
    // frames takes a slow disk many seconds.
    static std::unique_ptr<TJpegFilm> Open(const QString &fileName, bool firstFrame);

    int Width() const { return FWidth; }
    int Height() const { return FHeight; }
    int FrameCount() const { return static_cast<int>(FFrames.size()); }
    double FrameRate() const { return FFrameRate; }

    TByteBuffer ReadFrame(int number); // as ThxPlayVideo gives it

private:
    struct TPiece {
        std::int64_t Position = 0, Size = 0;
    };

    explicit TJpegFilm(const QString &fileName) : FFile(fileName, TFileMode::OpenRead) {}
    bool ReadPieces(bool firstFrame);
    bool TakePiece(std::string_view kind, const TPiece &piece);

    TFileStream FFile;
    std::vector<TPiece> FFrames;
    std::size_t FStatedCount = 0;
    int FWidth = 0, FHeight = 0;
    double FFrameRate = 0;
};
