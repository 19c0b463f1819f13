#pragma once

#include "dicom/dicom_stream.h"
#include "dicom/element_list.h"

// The values of OB, OW and UN elements and the frames of pixel data, read and written.

// One value of defined length, or one fragment.
void ReadOBData(TDicomAttribute &element, TDicomStream &stream, std::uint32_t length);
// The items of a value of undefined length, up to the sequence delimiter.
void ReadFragmentItems(TDicomAttribute &element, TDicomStream &stream);
// Joins the fragments of a single-frame image into its one frame.
void MergeFragments(TDicomAttribute &element);

// The element's value after its header. Frames in another syntax than the
// stream's are transcoded; what cannot be written raises.
void WriteFragments(TDicomAttribute &element, TDicomStream &stream);
void WriteOBValue(TDicomAttribute &element, TDicomStream &stream, int index, bool withLength);

// Transcoding can change how the pixels are described (colour model, samples,
// number of frames). While this object lives, the list's elements describe what
// a write with these options will emit; afterwards they are as before.
class TPixelDescription {
public:
    TPixelDescription(TDicomAttributes &attributes, int syntax, const TDicomWriteOptions &options);
    ~TPixelDescription();
    TPixelDescription(const TPixelDescription &) = delete;
    TPixelDescription &operator=(const TPixelDescription &) = delete;

private:
    TDicomAttributes &FAttributes;
    std::vector<std::unique_ptr<TDicomAttribute>> FSaved;
    std::vector<std::uint32_t> FAdded;
};
