#pragma once

#include "imaging/codecs/frame_layout.h"
#include "platform/byte_buffer.h"

#include <string>

// How a data set describes its stored frames.
struct TFrameDescription {
    TFrameLayout Layout;
    int BitsStored = 0; // 0 when not stated
    std::string PhotometricInterpretation;
};

// One frame's samples as its codec gives them, little endian.
struct TDecodedSamples {
    TByteBuffer Data; // empty when the stored bytes already are the samples
    int BytesPerSample = 1;
    int UsedBits = 8;
    bool IsRGB = false; // the codec has converted the colour model
    bool InPlanes = false;
    bool HasSigns = false; // the codec has extended them
    int Precision = 32;    // bits of a coded sample; the others of its word are lost
};

// Raises when the bytes are damaged, do not fit the image or come in an unknown syntax.
TDecodedSamples DecodeStoredFrame(TByteSpan data, int syntax, const TFrameDescription &pixels);
