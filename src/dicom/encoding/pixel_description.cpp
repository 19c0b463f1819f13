/*
 * Makes the elements of group 0028 match the pixel bytes that are to be written, and takes the
 * change back afterwards. A TPixelDescription saves each element before replacing it and restores
 * the old ones when destroyed, so it has to live until the data set has been written.
 * DescribeAsRGB and DescribeLowestBits change the attributes for good when called on their own.
 */
#include "dicom/pixel_data.h"

#include "imaging/dicom_image.h"
#include "imaging/frame.h"
#include "imaging/frame_encoder.h"

#include <algorithm>

namespace {

constexpr std::uint16_t NumberOfFrames = 0x0008, BitsAllocated = 0x0100, BitsStored = 0x0101,
                        HighBit = 0x0102, LossyImageCompression = 0x2110;

// What colour frames can have beside the elements that DescribeAsRGB sets.
constexpr std::uint16_t PaletteElements[] = {0x1101, 0x1102, 0x1103, 0x1199, 0x1201,
                                             0x1202, 0x1203, 0x1221, 0x1222, 0x1223};

constexpr std::pair<std::uint16_t, int> RGBElements[] = {
    {0x0002, 3}, // Samples per Pixel
    {0x0006, 0}, // Planar Configuration
    {0x0100, 8}, // Bits Allocated
    {0x0101, 8}, // Bits Stored
    {0x0102, 7}, // High Bit
    {0x0103, 0}, // Pixel Representation
};
constexpr std::uint16_t PhotometricInterpretation = 0x0004;

} // namespace

void DescribeAsRGB(TDicomAttributes &attributes)
{
    attributes.AddVariant(0x0028, PhotometricInterpretation, "RGB");
    for (const auto &[element, value] : RGBElements)
        attributes.AddVariant(0x0028, element, value);
    // The samples hold the colours themselves now, so no palette may remain.
    for (const std::uint16_t element : PaletteElements)
        attributes.Remove(0x0028, element);
}

void DescribeLowestBits(TDicomAttributes &attributes)
{
    // 12 stored bits give high bit 11; without Bits Stored the element is left as it is.
    if (const int stored = attributes.getInteger(0x0028, BitsStored); stored > 0)
        attributes.AddVariant(0x0028, HighBit, stored - 1);
}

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
        if (image && image->SamplePerPixel() == 3) {
            // Whatever DescribeAsRGB sets or removes has to be saved here, or it would not come
            // back.
            Save(PhotometricInterpretation);
            for (const auto &[element, value] : RGBElements)
                Save(element);
            for (const std::uint16_t element : PaletteElements)
                Save(element);
            DescribeAsRGB(attributes);
        } else if (image && !image->HasStoredLayout()) {
            for (const std::uint16_t element : {BitsAllocated, BitsStored, HighBit})
                Save(element);
            attributes.AddVariant(0x0028, BitsAllocated, image->Bits());
            attributes.AddVariant(0x0028, BitsStored, image->UseBits());
            // Reads Bits Stored, which therefore has to be set first.
            DescribeLowestBits(attributes);
        }
        if (IsLossyJpegSyntax(syntax)) {
            Save(LossyImageCompression);
            attributes.AddVariant(0x0028, LossyImageCompression, "01");
        }
    }
    if (onlyCurrentFrame >= 0) {
        Save(NumberOfFrames);
        attributes.AddVariant(0x0028, NumberOfFrames, 1);
    }
}

TPixelDescription::~TPixelDescription()
{
    // New values go first, then the old ones return. An element that did not exist before is in
    // FElements but not in FSaved, and so disappears.
    for (const std::uint16_t element : FElements)
        FAttributes.Remove(0x0028, element);
    for (auto &element : FSaved)
        FAttributes.Add(std::move(element));
}

void TPixelDescription::Save(std::uint16_t element)
{
    // Call this once for an element: a second call would save the changed value as well.
    FElements.push_back(element);
    if (auto saved = FAttributes.Extract(0x0028, element))
        FSaved.push_back(std::move(saved));
}
