/*
 * Joins two pictures into one, with the second laid over or below the first. ReasonAgainstMerging
 * tells beforehand whether the two fit together; the constructor itself checks only that pixels
 * are there. It makes a canvas wide enough for either and as high as both, and Place draws them on
 * it, as often as the second one is moved or its weight changes. GetImageMerge then copies the
 * canvas without the empty rows at its bottom. A single background value marks pixels that neither
 * picture has covered.
 */
#include "image_model/processing/image_merging.h"

#include "dicom/dataset.h"
#include "image_model/geometry/patient_space.h"
#include "image_model/geometry/thread_calculator.h"
#include "image_model/image/image_routines.h"
#include "image_model/study/patient.h"
#include "measure/measuring_tools/measuring_tool_list.h"
#include "measure/overlays/image_overlay.h"
#include "measure/regions/ismer_lists.h"
#include "platform/rounding.h"

#include <algorithm>
#include <cstring>

namespace {

bool IsMonochrome1(const TIsobr &image)
{
    return image.DicomHeaderData().PhotometricInterpretation == piMonochrome1;
}

// The numbers are mixed as they are stored, so sign, slope, intercept and direction of brightness
// must all agree.
bool SameValues(const TIsobr &image1, const TIsobr &image2)
{
    const TDicomHeaderData &header1 = image1.DicomHeaderData(), &header2 = image2.DicomHeaderData();
    return header1.PixelRepresentation == header2.PixelRepresentation
           && header1.RescaleSlope == header2.RescaleSlope
           && image1.RescaleIntercept() == image2.RescaleIntercept()
           && IsMonochrome1(image1) == IsMonochrome1(image2);
}

TOrientationLetters EdgesOf(const TIsobr &image)
{
    const TDicomHeaderData &header = image.DicomHeaderData();
    return GetOrientationLetters(header.ImageOrientation, header.PatientOrientation);
}

bool HaveOppositeSides(const TIsobr &image1, const TIsobr &image2)
{
    const TOrientationLetters a = EdgesOf(image1), b = EdgesOf(image2);
    // A missing letter matches nothing, so pictures without a known orientation pass.
    return (a.Left && a.Left == b.Right) || (a.Top && a.Top == b.Bottom);
}

IIsobr MakeCanvas(TIsobr &image1, const TIsobr &image2)
{
    auto canvas = std::make_shared<TIsobr>();
    const int width = std::max(image1.Width(), image2.Width());
    canvas->AssignHeader(image1, width, image1.Height() + image2.Height());
    // Must be the same offset as in FillRows, or measurements and overlays would slip off the
    // first picture. Widths of 1000 and 1200 give a shift of 100.
    const TPixelMapping shift = ShiftMapping({static_cast<float>((width - image1.Width()) / 2), 0});
    canvas->MeasuringToolList().Convert(shift);
    canvas->IsmerLists().Convert(shift);
    canvas->OverlayList().Convert(shift);
    if (image1.ScaleX() != image2.ScaleX() || image1.ScaleY() != image2.ScaleY()) {
        // No length would be right in both parts.
        canvas->SetScaleX(1);
        canvas->SetScaleY(1);
        if (TDicomDataset *const header = canvas->DicomDataset()) {
            // Pixel Spacing and Imager Pixel Spacing go too, so that the header does not
            // contradict the scale of 1.
            header->Attributes().Remove(0x0028, 0x0030);
            header->Attributes().Remove(0x0018, 0x1164);
        }
    }
    return canvas;
}

// A value that the first picture does not have, if there is one.
int BackgroundOf(const TIsobr &image)
{
    // One level beyond the dark or bright end, depending on the palette. The clamp keeps it
    // storable: an unsigned picture with minimum 0 gets 0.
    const int value =
        image.TipPalette() == tpInvers ? AddLevels(image.PlotnMax(), 1) : AddLevels(image.PlotnMin(), -1);
    return image.DicomHeaderData().PixelRepresentation ? std::clamp(value, 0, 65535)
                                                       : std::clamp(value, -32768, 32767);
}

template <class T>
T *Row(TIsobr &image, int y)
{
    return reinterpret_cast<T *>(image.GetLines(0, y));
}

} // namespace

QString ReasonAgainstMerging(const TIsobr &image1, const TIsobr &image2)
{
    if (const QString reason = ReasonAgainstOneObject(image1, image2); !reason.isEmpty())
        return reason;
    if (HaveOppositeSides(image1, image2))
        return "Стороны пациента на снимках противоположны. Отразите один из снимков.";
    if (!image1.IsGrey16() || !image2.IsGrey16() || image1.IsKino() || image2.IsKino())
        return "Сшить можно только 16-битные полутоновые снимки.";
    if (!SameValues(image1, image2))
        return "Значения пикселей изображений имеют разный смысл.";
    return {};
}

TImageMerging::TImageMerging(const IIsobr &image1, const IIsobr &image2)
    : FImage1(image1),
      FImage2(image2),
      FPixels1(*image1),
      FPixels2(*image2),
      FCanvas(MakeCanvas(*image1, *image2)),
      FBackground(BackgroundOf(*image1))
{
    if (!image1->BitsPtr() || !image2->BitsPtr())
        throw std::runtime_error("Пиксели изображения недоступны.");
}

// Centred and directly below the first picture, without overlap.
TPoint TImageMerging::StartPosition() const
{
    return {(FCanvas->Width() - FImage2->Width()) / 2, FImage1->Height()};
}

template <class T>
void TImageMerging::MixRow(T *canvas, const T *row) const
{
    // Clips the second picture to the canvas. At position -50 drawing starts in column 0 with its
    // pixel 50.
    const int left = std::max(FPosition.X, 0);
    const std::int64_t right =
        std::min<std::int64_t>(std::int64_t{FPosition.X} + FImage2->Width(), FCanvas->Width());
    const T background = static_cast<T>(FBackground);
    for (std::int64_t x = left; x < right; ++x) {
        const int value = row[x - FPosition.X];
        T &target = canvas[x];
        // Where the canvas is empty the second picture is taken whole, so it does not fade into
        // the background. Elsewhere a weight of 128 mixes 100 and 200 to 150, and 256 shows only
        // the second.
        target = static_cast<T>(target == background ? value : target + FWeight * (value - target) / 256);
    }
}

template <class T>
void TImageMerging::FillRows(int y1, int y2)
{
    const int width1 = FImage1->Width(), left = (FCanvas->Width() - width1) / 2;
    for (int y = y1; y <= y2; ++y) {
        T *const row = Row<T>(*FCanvas, y);
        // Each row is built anew from both sources, so nothing remains of the earlier position and
        // repeated mixing does not add up.
        std::fill_n(row, FCanvas->Width(), static_cast<T>(FBackground));
        if (y < FImage1->Height())
            std::copy_n(Row<T>(*FImage1, y), width1, row + left);
        const std::int64_t y2nd = std::int64_t{y} - FPosition.Y;
        if (y2nd >= 0 && y2nd < FImage2->Height())
            MixRow(row, Row<T>(*FImage2, static_cast<int>(y2nd)));
    }
}

void TImageMerging::Place(TPoint position, int transparency)
{
    // Only the rows that the second picture leaves or comes to.
    const int last = FCanvas->Height() - 1;
    // Must be read before FPosition changes. Moving a picture of 500 rows from y = 1000 to 990
    // redraws rows 990 to 1499. If only the weight changes, its own rows are redrawn.
    std::int64_t y1 = std::min(FPosition.Y, position.Y);
    std::int64_t y2 = std::int64_t{std::max(FPosition.Y, position.Y)} + FImage2->Height() - 1;
    // The first call draws the whole canvas, since its pixels have not been filled before.
    if (!std::exchange(FFilled, true)) {
        y1 = 0;
        y2 = last;
    }
    FPosition = position;
    // Percent become parts of 256: 0 leaves the first picture on top, 100 the second.
    FWeight = RoundTo(transparency * 2.56);
    y1 = std::max<std::int64_t>(y1, 0);
    y2 = std::min<std::int64_t>(y2, last);
    // The second picture was and is outside the canvas, so no row changes.
    if (y1 > y2)
        return;
    const bool isUnsigned = FImage1->DicomHeaderData().PixelRepresentation;
    GlobalImageCalculator().StartCalcProc(
        [this, isUnsigned](int from, int to) {
            if (isUnsigned)
                FillRows<std::uint16_t>(from, to);
            else
                FillRows<std::int16_t>(from, to);
        },
        static_cast<int>(y1), static_cast<int>(y2));
    FCanvas->PixelsChanged();
}

// Returns nullptr when fewer than two rows would remain.
IIsobr TImageMerging::GetImageMerge() const
{
    // Comparing the raw 16 bits works for signed pixels as well, as -1 is 0xFFFF on both sides.
    const auto background = static_cast<std::uint16_t>(FBackground);
    const auto isEmpty = [&](int y) {
        const std::uint16_t *const row = Row<std::uint16_t>(*FCanvas, y);
        return std::all_of(row, row + FCanvas->Width(),
                           [=](std::uint16_t value) { return value == background; });
    };
    int last = FCanvas->Height() - 1;
    while (last >= 0 && isEmpty(last))
        --last;
    // A canvas of nothing but background is kept at full height.
    if (last < 0)
        last = FCanvas->Height() - 1;
    if (last < 1)
        return nullptr;
    auto result = std::make_shared<TIsobr>();
    result->AssignHeader(*FCanvas, FCanvas->Width(), last + 1);
    // Rows are stored from the bottom up, so the lowest kept row comes first in memory and the
    // ones above follow it. One copy takes them all, as the widths are equal.
    std::memcpy(result->BitsPtr(), FCanvas->GetLines(0, last), static_cast<std::size_t>(result->SizeIsobr()));
    result->PixelsChanged();
    // Covers both sources: ranges of 10 to 900 and 0 to 700 give 0 to 900.
    result->SetPlotnMin(std::min(FImage1->PlotnMin(), FImage2->PlotnMin()));
    result->SetPlotnMax(std::max(FImage1->PlotnMax(), FImage2->PlotnMax()));
    return result;
}
