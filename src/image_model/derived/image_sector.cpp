/*
 * Cuts a rectangle out of a base image and keeps it as a picture with the same look. The
 * constructor prepares one pixel with the base image's header and a UID of its own. CopySector
 * fills a new buffer with background, copies the rows that overlap the base image, swaps the
 * buffer in under the mutex, and then shifts overlay and patient position to the new corner.
 */
#include "image_model/derived/image_sector.h"

#include "dicom/dataset.h"
#include "dicom/new_uid.h"
#include "image_model/derived/derived_look.h"
#include "image_model/geometry/patient_space.h"

#include <algorithm>
#include <cstring>
#include <limits>
#include <mutex>

ThxImageSector::ThxImageSector(const IIsobr &baseImage) : FBaseImage(baseImage)
{
    MakeLike(*FBaseImage, *this, 1, 1);
    HeaderOf(*this) = FBaseImage->DicomHeaderData();
    SetSeries(nullptr); // which would count it as one more image
    NameFollowingPixels();
    if (!DicomDataset())
        return;
    // An archive would take it for the whole image.
    const std::string uid = UIDOfText(FBaseImage->OriginalUID().toStdString() + " sector");
    HeaderOf(*this).SOPInstanceUID = QString::fromStdString(uid);
    DicomDataset()->Attributes().AddVariant(0x0008, 0x0018, uid);
}

bool ThxImageSector::CopySector(const TRect &rect)
{
    // In 64 bits, as the difference of two extreme int coordinates would overflow.
    const std::int64_t width = std::int64_t{rect.Right} - rect.Left,
                       height = std::int64_t{rect.Bottom} - rect.Top;
    const std::int64_t rowBytes = width < 1 ? 0 : ScanLineBytes(width, BitCount());
    if (width < 1 || height < 1 || rowBytes > std::numeric_limits<std::int32_t>::max() / height)
        return false;
    const TImgRef reference(*FBaseImage);
    if (!FBaseImage->BitsPtr())
        return false;

    const bool isInverse = DicomHeaderData().PhotometricInterpretation == piMonochrome1;
    TByteBuffer bits(static_cast<std::size_t>(rowBytes * height));
    // MONOCHROME1 shows low values bright, so a dark background needs high ones.
    std::ranges::fill(bits.Span(), static_cast<std::uint8_t>(isInverse ? 254 : 0));
    // A negative corner moves to 0 while the size stays: columns -5 to 95 become 100 columns from
    // column 0.
    const int left = std::clamp(rect.Left, 0, FBaseImage->Width() - 1);
    const int top = std::clamp(rect.Top, 0, FBaseImage->Height() - 1);
    // With a base width of 512, left at 500 and a width of 20, only 12 pixels are copied, 24 bytes
    // at 16 bits.
    const std::int64_t copyBytes = std::min<std::int64_t>(width, FBaseImage->Width() - left) * BitCount() / 8;
    // Clamping would turn a top below the image into its last row; the test makes that zero rows
    // instead.
    const std::int64_t copyRows =
        rect.Top < FBaseImage->Height() ? std::min<std::int64_t>(height, FBaseImage->Height() - top) : 0;
    for (std::int64_t row = 0; row < copyRows; ++row)
        std::memcpy(bits.Data() + (height - 1 - row) * rowBytes,
                    FBaseImage->GetLines(left, top + static_cast<int>(row)),
                    static_cast<std::size_t>(copyBytes));

    const std::scoped_lock lock(Mutex());
    ReplacePicture(static_cast<int>(width), static_cast<int>(height), std::move(bits));
    PixelsChanged();
    // Both get the clamped corner, the one from which the pixels were really copied.
    MoveOverlayPlane({left, top});
    MovePosition({left, top});
    return true;
}

void ThxImageSector::MovePosition(TPoint leftTop)
{
    const TDicomHeaderData &header = FBaseImage->DicomHeaderData();
    if (!DicomDataset() || header.ImageOrientation == ThxDirectionCos())
        return;
    // Computed from the base image's position, not the sector's own, so repeated cuts don't add
    // up.
    const ThxPoint3D position =
        PixelToPatientPoint(header.ImagePosition, header.ImageOrientation, static_cast<float>(leftTop.X),
                            static_cast<float>(leftTop.Y), FBaseImage->ScaleX(), FBaseImage->ScaleY());
    HeaderOf(*this).ImagePosition = position;
    TDicomAttribute &attribute = DicomDataset()->Attributes().Add(0x0020, 0x0032);
    attribute.SetAsFloat(0, position.X);
    attribute.SetAsFloat(1, position.Y);
    attribute.SetAsFloat(2, position.Z);
}

// The graphics stay on what they mark.
void ThxImageSector::MoveOverlayPlane(TPoint leftTop)
{
    if (!FBaseImage->HasOverlay() || !DicomDataset())
        return;
    const TRect plane = FBaseImage->GetOverlayRect();
    // DICOM states the origin as row, then column, counted from 1. An overlay top at 30 with the
    // sector's top at 10 gives 21; values below 1 mean that it begins outside the sector.
    TDicomAttribute &origin = DicomDataset()->Attributes().Add(0x6000, 0x0050);
    origin.SetAsInteger(0, plane.Top - leftTop.Y + 1);
    origin.SetAsInteger(1, plane.Left - leftTop.X + 1);
    // Reads the overlay again from the data set, which has just received the new origin.
    LoadDicomOverlay();
}
