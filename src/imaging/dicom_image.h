#pragma once

#include "dicom/element_list.h"
#include "imaging/frame.h"

#include <string>

// The decoded view of one element list's pixel data: frames decoded on demand,
// in one layout whatever syntax they were stored in.
class TDicomImage {
public:
    explicit TDicomImage(TDicomAttributes &attributes); // raises without rows, columns or pixel data
    ~TDicomImage();

    TDicomImageData *GetImagedata(int index) const; // null when there is no such frame
    int GetFrameCount() const;
    int ImageArrayCount() const;
    // Plain samples afterwards, colour as R, G, B; raises when the frame is damaged.
    bool DecompressData(int index);
    // A decoded frame as encoders and native files take it: grey samples as stored, or
    // R, G, B per pixel. Borrowed from the frame where it already is so; Copy owns the rest.
    struct TPreparedFrame {
        TByteSpan Bytes;
        TByteBuffer Copy;
    };
    TPreparedFrame PrepareFrameData(int index);
    void LoadFramesToMemory();
    void ResetFramesToStream();

    int Width() const;
    int Height() const;
    int Bits() const;
    int UseBits() const;
    int SamplePerPixel() const; // of decoded frames: 3 for palette images
    int PlanarConfiguration() const;
    const std::string &PhotometricInterpretation() const;
    bool PixelRepresentation() const; // true = unsigned, the reverse of the element
    double RescaleSlope() const;
    double RescaleIntercept() const;
};
