#pragma once

#include "dicom/element.h"
#include "platform/byte_buffer.h"

#include <QTemporaryFile>

class TDicomDataset;

// Pixel data as they came, kept beside a picture that has other samples, or none. Copies of an
// image share them.
class TStoredPixels {
public:
    explicit TStoredPixels(const TDicomAttributes &source);

    const std::string &UID() const { return FUID; } // of the object that they belong to
    void AddTo(TDicomDataset &object) const;        // with the elements that described them

private:
    struct TFrame {
        int TransferSyntax;
        std::int64_t Length;
    };

    const std::string FUID;
    TDicomAttribute FElement; // without its frames
    std::vector<std::unique_ptr<TDicomAttribute>> FDescription;
    std::vector<TFrame> FFrames;
    TByteBuffer FStill;
    QTemporaryFile FFilm; // which need not fit into memory
};

// Of an object with such pixel data of a picture: none are missing, and they can be written so.
bool ArePixelsFitFor(const TDicomDataset &object, int syntax);
// Packed frames can have comments and a camera's notes, in any encoding.
bool MayFramesHoldTexts(const TDicomDataset &object);
