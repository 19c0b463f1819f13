#pragma once

#include <string>

class TDicomAttributes;

// Which object an image is to archives. Changed pixels are another one, which remembers the
// original: with its pixels it becomes that again.
struct TObjectIdentity {
    std::string UID;
    std::string OriginalUID;    // the same for an original
    std::string OriginalPixels; // their digest; empty when unknown
};

TObjectIdentity ReadIdentity(const TDicomAttributes &attributes);
void WriteIdentity(TDicomAttributes &attributes, const TObjectIdentity &object);
// For an object that is about to be packed with loss.
void NameLossyCopy(TDicomAttributes &attributes);
// For one that gets so many frames of its picture in place of the pixel data that it came with.
void NamePictureCopy(TDicomAttributes &attributes, int frames);
