#pragma once

#include "image_model/image/image_types.h"

// Writes a film as an AVI file of frames that are not packed. Frames are rows bottom-up,
// padded to 4 bytes.
class TAviWriter {
public:
    struct TFormat {
        int Width, Height, BitCount;
        TRGBPalette Colors;
        int FrameCount;
        double FrameRate; // a second
    };

    // Raises for films that are too long for such a file.
    TAviWriter(TByteStream &stream, const TFormat &format);
    void AddFrame(TByteSpan frame);
    void Finish(); // after the last frame

private:
    TByteStream &FStream;
    const std::uint32_t FFrameSize;
    const int FFrameCount;
};
