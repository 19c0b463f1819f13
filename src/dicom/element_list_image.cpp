/*
 * Links the list to the decoded view of its pixel data. ImageData builds the view on demand and
 * keeps it, so code that changes the pixel data or the buffer length has to drop it first.
 * AssignImage uses the source's view to fill this list with a copy reduced to a rectangle of the
 * first frame.
 */
#include "dicom/element_list.h"
#include "dicom/pixel_data.h"
#include "dicom/transfer_syntax.h"
#include "imaging/dicom_image.h"

#include <QDateTime>

#include <algorithm>

// Defined here because unique_ptr needs the complete TDicomImage, which the header only declares.
TDicomAttributes::TDicomAttributes() = default;
TDicomAttributes::~TDicomAttributes() = default;

void TDicomAttributes::Clear()
{
    // The view goes before the elements it was built from. The selection flags, the buffer length
    // and a kept stream survive.
    FImageData.reset();
    FList.clear();
    FChanged = false;
}

TDicomImage *TDicomAttributes::ImageData()
{
    if (!FImageData && GetItem(0x7FE0, 0x0010))
        FImageData = std::make_unique<TDicomImage>(*this);
    return FImageData.get();
}

void TDicomAttributes::RemoveImageData()
{
    FImageData.reset();
}

void TDicomAttributes::RemoveImage()
{
    RemoveImageData();
    Remove(0x7FE0, 0x0010);
}

void TDicomAttributes::SetBufferLength(TDicomImageBufferLength value)
{
    RemoveImageData();
    FBufferLength = value;
}

bool TDicomAttributes::MultiSelected2()
{
    TDicomImage *image = ImageData();
    // Without pixel data the answer is false, even if flag 2 is set.
    return image && (FMultiSelected[1] || image->GetFrameCount() > 1);
}

// True when the view's window equals the stored one, compared as whole numbers, and also when
// center, width or image is missing.
bool TDicomAttributes::IsImageChange()
{
    const TDicomAttribute *center = GetItem(0x0028, 0x1050), *width = GetItem(0x0028, 0x1051);
    const TDicomImage *image = ImageData();
    return !center || !width || !image
           || (width->GetAsInteger() == image->WindowWidth()
               && center->GetAsInteger() == image->WindowCenter());
}

namespace {

void SetExisting(const TDicomAttributes &list, std::uint16_t element, int value)
{
    if (TDicomAttribute *item = list.GetItem(0x0028, element))
        item->SetAsInteger(0, value);
}

// The rectangle's rows, one behind the other.
TByteBuffer Cropped(TByteSpan samples, const TDicomImage &image, const TRect &area)
{
    // Bytes per pixel, with bits rounded up: one 12-bit sample takes 2, three 8-bit samples take
    // 3.
    const std::size_t pixel = image.SamplePerPixel() * ((image.Bits() + 7) / 8);
    const std::size_t row = area.Width() * pixel;
    TByteBuffer result(row * area.Height());
    for (int y = 0; y < area.Height(); ++y) {
        // For a width of 512, Top 10, Left 20 and 2 bytes per pixel, row 0 starts at (10 * 512 +
        // 20) * 2 = 10280. The area must lie inside the image, which AssignImage ensures by
        // clipping.
        const std::size_t start = (std::size_t(area.Top + y) * image.Width() + area.Left) * pixel;
        std::ranges::copy(samples.subspan(start, row), result.Data() + y * row);
    }
    return result;
}

} // namespace

void TDicomAttributes::AssignImage(TDicomAttributes &source, int x1, int y1, int x2, int y2)
{
    Assign(source);
    Add(0x0020, 0x000E).SetAsString(0, GetString(0x0020, 0x000E) + ".Copy");
    const QString now = QDateTime::currentDateTime().toString("yyyyMMddhhmmsszzz");
    Add(0x0008, 0x0018).SetAsString(0, GetString(0x0008, 0x0018) + "." + now.toStdString());

    TDicomImage *image = source.ImageData();
    // The corners may come in any order: (300, 200) and (100, 50) give the same area as the
    // reverse.
    const TRect wanted{std::min(x1, x2), std::min(y1, y2), std::max(x1, x2), std::max(y1, y2)};
    const TRect area = image ? Intersect(wanted, {0, 0, image->Width(), image->Height()}) : wanted;
    SetExisting(*this, 0x0011, area.Width());
    SetExisting(*this, 0x0010, area.Height());
    SetExisting(*this, 0x0008, 1);
    if (!image || area.Empty() || !image->DecompressData(0))
        return;
    if (image->SamplePerPixel() == 3)
        DescribeAsRGB(*this);
    const auto frame = image->PrepareFrameData(0);
    Add(0x7FE0, 0x0010)
        .AddFrame(
            std::make_unique<TDicomImageData>(int{tsImplicitLittle}, Cropped(frame.Bytes, *image, area)));
}
