#pragma once

#include "image_model/formats/archive_format.h"
#include "image_model/formats/measurements.h"
#include "image_model/image/isobr.h"

#include <memory>

class TUnpacker;
struct TBitmapHeader;

// Reads one archive record, of any layout that was ever written, into an empty image.
class TIsobr::TArchiveReader {
public:
    // The frames of a cine image go into that file; without a name into a temporary one.
    TArchiveReader(TIsobr &image, TByteStream &stream, bool headerOnly, const QString &kinoFileName);
    ~TArchiveReader();
    void Read();

private:
    void ReadCurrent();
    void ReadOlder();
    void ReadOlderKino();
    void ReadPicture(TUnpacker &unpacker, bool inPlanes); // bitmap header, colours and pixels

    void ReadColors(TUnpacker &unpacker);
    void ReadPixels(TUnpacker &unpacker, bool inPlanes);
    void ReadJpeg();
    void ReadFrames(TArchiveKinoPack pack);
    void TakeKinoDepth(int bitCount);
    std::size_t UnpackFrames(TUnpacker &unpacker, bool inPlanes, TFileStream &film);
    void ReadAVI();

    void ReadScales();
    void ReadDicomText();
    void ReadLut();
    void ComputeWindow();
    void FinishImage();

    TIsobr &FImage;
    TByteStream &FStream;
    const bool FHeaderOnly;
    const QString FKinoFileName;
    TArchiveHeader FHeader;
    // Goes into the image when the pixels are there.
    TIsobrData FData;
    double FScaleX = 1, FScaleY = 1;
    std::unique_ptr<TDicomDataset> FDicomHeader;
    TLUTData FLut;
    TLoadedMeasurements FMeasurements;
    bool FIsHeaderLutOff = false, FIsLossy = false;
};
