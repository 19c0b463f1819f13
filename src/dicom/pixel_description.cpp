/*
 * Makes the image description in group 0028 fit the frames that a write will emit, then restores
 * it. Save and Replace move the originals out of the list into FSaved, FReplaced notes what was
 * put in, and the destructor undoes both. The list must outlive the object, which keeps a
 * reference to it.
 */
#include "dicom/pixel_data.h"

#include "imaging/dicom_image.h"
#include "imaging/frame.h"
#include "imaging/frame_encoder.h"

#include <algorithm>

namespace {

enum : std::uint16_t {
    SamplesPerPixel = 0x0002,
    PhotometricInterpretation = 0x0004,
    PlanarConfiguration = 0x0006,
    NumberOfFrames = 0x0008,
    BitsAllocated = 0x0100,
    BitsStored = 0x0101,
    HighBit = 0x0102,
    PixelRepresentation = 0x0103,
};

constexpr std::uint16_t PaletteElements[] = {0x1101, 0x1102, 0x1103, 0x1199, 0x1201,
                                             0x1202, 0x1203, 0x1221, 0x1222, 0x1223};

} // namespace

TPixelDescription::TPixelDescription(TDicomAttributes &attributes, int syntax, int onlyCurrentFrame)
    : FAttributes(attributes)
{
    const TDicomAttribute *pixels = attributes.GetItem(0x7FE0, 0x0010);
    if (!pixels || pixels->Frames().empty())
        return;
    const auto &frames = pixels->Frames();
    if (std::any_of(frames.begin(), frames.end(),
                    [&](const auto &frame) { return NeedsTranscoding(*frame, syntax); })) {
        // The image takes the elements as they are at its first use: before they change.
        const TDicomImage *image = attributes.ImageData();
        if (image && image->SamplePerPixel() == 3)
            DescribeAsRGB(image->PhotometricInterpretation() == "PALETTE COLOR");
    }
    // A negative onlyCurrentFrame leaves the number of frames as it is.
    if (onlyCurrentFrame >= 0)
        Replace(NumberOfFrames).SetAsInteger(0, 1);
}

TPixelDescription::~TPixelDescription()
{
    // Removal comes first, or the restored originals would be taken out too. A replacement for an
    // element that was missing leaves nothing behind.
    for (const std::uint16_t element : FReplaced)
        FAttributes.Remove(0x0028, element);
    for (auto &element : FSaved)
        FAttributes.Add(std::move(element));
}

void TPixelDescription::DescribeAsRGB(bool palette)
{
    Replace(SamplesPerPixel).SetAsInteger(0, 3);
    Replace(PhotometricInterpretation).SetAsString(0, "RGB");
    Replace(PlanarConfiguration).SetAsInteger(0, 0);
    if (!palette)
        return;
    // A palette's indexes become 8-bit colour samples, so the bit elements change and the tables
    // go. Other colour images keep the bits they have.
    Replace(BitsAllocated).SetAsInteger(0, 8);
    Replace(BitsStored).SetAsInteger(0, 8);
    Replace(HighBit).SetAsInteger(0, 7);
    Replace(PixelRepresentation).SetAsInteger(0, 0);
    for (const std::uint16_t element : PaletteElements)
        Save(element);
}

void TPixelDescription::Save(std::uint16_t element)
{
    if (auto saved = FAttributes.Extract(0x0028, element))
        FSaved.push_back(std::move(saved));
}

TDicomAttribute &TPixelDescription::Replace(std::uint16_t element)
{
    // Call once for each element: a second call would save the replacement as if it were an
    // original.
    Save(element);
    FReplaced.push_back(element);
    return FAttributes.Add(0x0028, element);
}
