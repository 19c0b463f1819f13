#include "image_model/derived/image_sector.h"

#include "dicom/dataset.h"
#include "image_model/derived/derived_look.h"

#include <algorithm>
#include <cstring>
#include <limits>
#include <mutex>

ThxImageSector::ThxImageSector(const IIsobr &baseImage) : FBaseImage(baseImage)
{
    MakeLike(*FBaseImage, *this, 1, 1);
    HeaderOf(*this) = FBaseImage->DicomHeaderData();
}

bool ThxImageSector::CopySector(const TRect &rect)
{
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
    std::ranges::fill(bits.Span(), static_cast<std::uint8_t>(isInverse ? 254 : 0));
    const int left = std::clamp(rect.Left, 0, FBaseImage->Width() - 1);
    const int top = std::clamp(rect.Top, 0, FBaseImage->Height() - 1);
    const std::int64_t copyBytes = std::min<std::int64_t>(width, FBaseImage->Width() - left) * BitCount() / 8;
    const std::int64_t copyRows =
        rect.Top < FBaseImage->Height() ? std::min<std::int64_t>(height, FBaseImage->Height() - top) : 0;
    for (std::int64_t row = 0; row < copyRows; ++row)
        std::memcpy(bits.Data() + (height - 1 - row) * rowBytes,
                    FBaseImage->GetLines(left, top + static_cast<int>(row)),
                    static_cast<std::size_t>(copyBytes));

    const std::scoped_lock lock(Mutex());
    ReplacePicture(static_cast<int>(width), static_cast<int>(height), std::move(bits));
    PixelsChanged();
    MoveOverlayPlane({left, top});
    return true;
}

// The graphics stay on what they mark.
void ThxImageSector::MoveOverlayPlane(TPoint leftTop)
{
    if (!FBaseImage->HasOverlay() || !DicomDataset())
        return;
    const TRect plane = FBaseImage->GetOverlayRect();
    TDicomAttribute &origin = DicomDataset()->Attributes().Add(0x6000, 0x0050);
    origin.SetAsInteger(0, plane.Top - leftTop.Y + 1);
    origin.SetAsInteger(1, plane.Left - leftTop.X + 1);
    LoadDicomOverlay();
}
