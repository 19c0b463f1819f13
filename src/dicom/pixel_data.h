#pragma once

#include "dicom/element_list.h"
#include "dicom/encoding/dicom_stream.h"

// The values of OB, OW and UN elements and the frames of pixel data, read and written.

// A value of defined length: pixel data is split into its frames, anything else is one buffer.
void ReadOBData(TDicomAttribute &element, TDicomStream &stream, std::uint32_t length);
// The items of a value of undefined length, up to the sequence delimiter.
void ReadFragmentItems(TDicomAttribute &element, TDicomStream &stream);
// Joins compressed fragments so that every frame is one value.
void MergeFragments(TDicomAttribute &element);
// With all frames as they are stored, in memory.
void AssignStoredPixels(TDicomAttribute &target, const TDicomAttribute &source);

// The value of a multi-valued OB element or of pixel data in any syntax, right
// after its header; pixel data also corrects VR and length in that header.
// Frames in another syntax than the stream's are transcoded and left as they
// were found; what cannot be written raises.
void WriteFragments(TDicomAttribute &element, TDicomStream &stream);
// One value of any other OB, OW or UN element, padded to even length.
void WriteOBValue(TDicomAttribute &element, TDicomStream &stream, int index, bool withLength);

// Says that the pixels are 8-bit R, G, B, as decoded colour frames are.
void DescribeAsRGB(TDicomAttributes &attributes);
// Says that the stored bits are the lowest ones of each sample.
void DescribeLowestBits(TDicomAttributes &attributes);

// Transcoding can change how the pixels are described (colour model, samples,
// number of frames, loss). While this object lives, the list's elements describe what
// a write in this syntax will emit; afterwards they are as before.
class TPixelDescription {
public:
    TPixelDescription(TDicomAttributes &attributes, int syntax, int onlyCurrentFrame);
    ~TPixelDescription();
    TPixelDescription(const TPixelDescription &) = delete;
    TPixelDescription &operator=(const TPixelDescription &) = delete;

private:
    void Save(std::uint16_t element);

    TDicomAttributes &FAttributes;
    std::vector<std::unique_ptr<TDicomAttribute>> FSaved;
    std::vector<std::uint16_t> FElements; // of group 0028, that may have been changed
};
