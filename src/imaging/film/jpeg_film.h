#pragma once

#include "platform/files/byte_stream.h"

#include <string_view>
#include <vector>

// An AVI file whose frames are JPEG pictures, as cameras are recorded here. It is played where it lies:
// only the frame that somebody wants is unpacked.
class TJpegFilm {
public:
    struct TPiece {
        std::int64_t Position = 0, Size = 0;
    };

    // Null for other films, also for those whose pictures are not to be shown just as they are. To find all
    // frames takes a slow disk many seconds.
    static std::unique_ptr<TJpegFilm> Open(const QString &fileName, bool firstFrame);

    int Width() const { return FWidth; }
    int Height() const { return FHeight; }
    int FrameCount() const { return static_cast<int>(FFrames.size()); }
    double FrameRate() const { return FFrameRate; }
    const std::vector<TPiece> &Pictures() const { return FFrames; } // in the file
    // As DICOM names it; empty unless all pictures have one and can be read without the film.
    std::string_view ColorModel() const { return FColorModel; }

    TByteBuffer ReadFrame(int number); // as ThxPlayVideo gives it

private:
    explicit TJpegFilm(const QString &fileName) : FFile(fileName, TFileMode::OpenRead) {}
    bool ReadPieces(bool firstFrame);
    bool TakePiece(std::string_view kind, const TPiece &piece);

    TFileStream FFile;
    std::vector<TPiece> FFrames;
    std::string_view FColorModel;
    std::size_t FStatedCount = 0;
    int FWidth = 0, FHeight = 0;
    double FFrameRate = 0;
};

// Whether nothing of a picture is damaged or missing. Takes some milliseconds.
bool IsWholeJpeg(TByteSpan picture, int width, int height);
