/*
 * Turns, mirrors and cuts the stored pixels and takes along what depends on their place: the DICOM
 * header, the plane in space, the scales and whatever is drawn on the image. The public calls only
 * build a step for ProcessImage, which changes the pixels first, then the geometry, and records
 * the step last. With callFromImageProc set it stops after the pixels and the size in the header,
 * which is how recorded steps are replayed without being recorded twice. Rectangles and mappings
 * count rows from the top, while the buffers hold them from the bottom.
 */
#include "dicom/dataset.h"
#include "image_model/geometry/thread_calculator.h"
#include "image_model/image/dicom_overlay.h"
#include "image_model/image/isobr.h"
#include "image_model/processing/pixel_move.h"
#include "imaging/pixel_kernels.h"
#include "measure/measuring_tools/measuring_tool_list.h"
#include "measure/overlays/image_overlay.h"
#include "measure/regions/ismer_lists.h"
#include "platform/text/code_page.h"

#include <algorithm>
#include <cstring>

// Turning, mirroring and cutting the picture.

namespace {

// Needs a width and height of at least 1, since std::clamp requires ordered limits.
TRect ClampFragment(TRect rect, int width, int height)
{
    // Right and Bottom are exclusive and may equal the size; Left and Top must name a pixel.
    rect = {std::clamp(rect.Left, 0, width - 1), std::clamp(rect.Top, 0, height - 1),
            std::clamp(rect.Right, 0, width), std::clamp(rect.Bottom, 0, height)};
    // A rectangle drawn backwards is accepted: Left 90 and Right 20 become 20 and 90. Equal edges
    // stay empty, and ProcessImage refuses them.
    if (rect.Right < rect.Left)
        std::swap(rect.Left, rect.Right);
    if (rect.Bottom < rect.Top)
        std::swap(rect.Top, rect.Bottom);
    return rect;
}

// Rows are written to files with their padding, where nothing of this process's memory belongs.
void ClearPadding(TByteBuffer &bits, std::size_t length, std::size_t stride)
{
    // Here end is the end of each row in turn. A row of 15 bytes in a stride of 16 has one byte
    // cleared, and a row that fills its stride none.
    for (std::size_t end = stride; end <= bits.Size() && length < stride; end += stride)
        std::memset(bits.Data() + end - stride + length, 0, stride - length);
}

// An element that the header lacks is not added.
void SetIfPresent(const TDicomAttributes &attributes, std::uint16_t element, int value)
{
    if (TDicomAttribute *item = attributes.GetItem(0x0028, element))
        item->SetAsInteger(0, value);
}

} // namespace

void TIsobr::Rotate90(TImageRotateMode mode, bool callFromImageProc)
{
    ProcessImage({mode == rtmRight ? ipRotate90Right : ipRotate90Left}, callFromImageProc);
}

void TIsobr::MirrorX(TImageMirrorMode mode, bool callFromImageProc)
{
    ProcessImage({mode == mrX ? ipMirrorX : ipMirrorY}, callFromImageProc);
}

void TIsobr::ConvertToFragment(const TRect &rect, bool callFromImageProc)
{
    ProcessImage({ipFragment, rect}, callFromImageProc);
}

// Does nothing for cine images, for samples that don't fill whole bytes, for filters and for an
// empty fragment. A step refused in this way is not recorded either.
void TIsobr::ProcessImage(const TImageProcessItem &step, bool callFromImageProc)
{
    if (FIsKino || !HasWholeSamples())
        return;
    const TImgRef pixels(*this);
    const std::scoped_lock lock(FLock);
    if (FDIB.Bits.Empty())
        return;
    // The copy receives the clamped fragment, so that the geometry, the drawings and the recorded
    // step all use the part that was really cut.
    TImageProcessItem done = step;
    // The size before the step is kept for TPixelMove, because Width() and Height() change with
    // ReplacePicture.
    const int width = Width(), height = Height();
    switch (step.Proc) {
    case ipRotate90Right:
    case ipRotate90Left:
        // TurnedBits is an argument and so finishes on the old size and bits before they are
        // replaced.
        ReplacePicture(height, width, TurnedBits(step.Proc == ipRotate90Right ? rtmRight : rtmLeft));
        break;
    case ipMirrorX:
    case ipMirrorY:
        MirrorBits(step.Proc == ipMirrorX ? mrX : mrY);
        break;
    case ipFragment:
        done.Fragment = ClampFragment(step.Fragment, width, height);
        if (done.Fragment.Empty())
            return;
        ReplacePicture(done.Fragment.Width(), done.Fragment.Height(), BitsOfFragment(done.Fragment));
        break;
    case ipFilter:
        return;
    }
    PixelsChanged();
    SavePixelsToTempStream();
    if (FDicomDataSet) {
        // These are the new sizes. They are written on replay too, as the pixels have changed
        // there as well.
        SetIfPresent(FDicomDataSet->Attributes(), 0x0010, Height());
        SetIfPresent(FDicomDataSet->Attributes(), 0x0011, Width());
    }
    if (callFromImageProc)
        return;

    const TPixelMove move = TPixelMove::Of(done, width, height);
    // The plane needs the scales from before the turn, so they may only be exchanged further down.
    MovePlane(move, FScaleX, FScaleY, FDicomHeaderData.ImagePosition, FDicomHeaderData.ImageOrientation);
    if (FDicomDataSet) {
        const TDicomAttributes &attributes = FDicomDataSet->Attributes();
        MoveDicomGeometry(move, FScaleX, FScaleY, FDicomDataSet->Attributes());
        FDicomHeaderData.PatientOrientation = QString::fromStdString(attributes.GetString(0x0020, 0x0020));
        FDICOMHeaderChanged = true;
        // The overlay is read from attributes that have already been moved. Loading it before
        // taking FBitsLock keeps the lock down to the assignment.
        std::unique_ptr<ThxDicomOverlay> overlay = ThxDicomOverlay::Load(attributes);
        const std::unique_lock bitsLock(FBitsLock);
        FDicomOverlay = std::move(overlay);
    } else if (QString &letters = FDicomHeaderData.PatientOrientation; letters.contains('\\')) {
        // Without a data set the letters go through the same code in a small header of their own:
        // L\P turned right becomes A\L.
        TDicomAttributes header;
        for (int i = 0; i < 2; ++i)
            header.Add(0x0020, 0x0020).SetAsString(i, ToAnsi(letters.section('\\', i, i)));
        MoveDicomGeometry(move, FScaleX, FScaleY, header);
        letters = FromAnsi(header.GetString(0x0020, 0x0020));
    }
    if (move.Turned()) {
        // A toggle, so a second quarter turn clears the flag again. RestorePrimaryImageData relies
        // on it to decide whether the scales must be exchanged back.
        FIsobrData.ImageOptions ^= ioTurned;
        std::swap(FScaleX, FScaleY);
        ++FScaleChanges;
    }
    MoveWhatLiesOnImage(done);
    FImageProcessing.push_back(done);
    FModified = true;
}

// Everything that is drawn over the image follows its picture here, which has its new size.
void TIsobr::MoveWhatLiesOnImage(const TImageProcessItem &step)
{
    TPixelMapping mapping;
    switch (step.Proc) {
    case ipRotate90Right:
    case ipRotate90Left:
        mapping = RotationMapping(step.Proc == ipRotate90Right ? rtmRight : rtmLeft, Width(), Height());
        break;
    case ipMirrorX:
    case ipMirrorY:
        mapping = MirrorMapping(step.Proc == ipMirrorX ? mrX : mrY, Width(), Height());
        break;
    case ipFragment:
        // A cut at Left 30 and Top 20 brings the point (50, 60) to (20, 40).
        mapping =
            ShiftMapping({-static_cast<float>(step.Fragment.Left), -static_cast<float>(step.Fragment.Top)});
        break;
    case ipFilter:
        return;
    }
    // MoveMeasurementsBack converts these same three lists on the way back, so a further list
    // would have to be added in both places.
    FMeasuringToolList->Convert(mapping);
    FIsmerLists->Convert(mapping);
    FOverlayList->Convert(mapping);
}

// Size and bits change under one lock, so whoever holds FBitsLock never sees the new size with the
// old bits.
void TIsobr::ReplacePicture(int width, int height, TByteBuffer bits)
{
    const std::unique_lock bitsLock(FBitsLock);
    FDIB.Width = width;
    FDIB.Height = height;
    FDIB.Bits = std::move(bits);
}

// Rows are stored bottom-up: seen in memory, the picture turns the other way.
TByteBuffer TIsobr::TurnedBits(TImageRotateMode mode) const
{
    // The old height is the new width, so it decides the new stride.
    const std::ptrdiff_t source = WidthByte(), target = ScanLineBytes(Height(), BitCount());
    const int pixel = BitCount() / 8, height = Height();
    TByteBuffer result(static_cast<std::size_t>(target * Width()));
    GlobalImageCalculator().StartCalcProc(
        [&](int y1, int y2) {
            const std::uint8_t *rows = FDIB.Bits.Data() + y1 * source;
            // The column of the result where this band begins. At height 100 the band of rows 0 to
            // 24 starts at column 0 for a right turn and at column 75 for a left one. Bands fill
            // separate columns and so don't disturb each other.
            const int first = mode == rtmRight ? y1 : height - 1 - y2;
            const auto turn = mode == rtmRight ? RotateRowsLeft : RotateRowsRight;
            turn(rows, source, Width(), y2 - y1 + 1, {result.Data() + std::ptrdiff_t{first} * pixel, target},
                 pixel);
        },
        height);
    ClearPadding(result, static_cast<std::size_t>(height) * pixel, static_cast<std::size_t>(target));
    return result;
}

// Expects a clamped rectangle that isn't empty; nothing is checked here.
TByteBuffer TIsobr::BitsOfFragment(const TRect &rect) const
{
    const std::ptrdiff_t source = WidthByte(), target = ScanLineBytes(rect.Width(), BitCount());
    const std::ptrdiff_t pixel = BitCount() / 8;
    TByteBuffer result(static_cast<std::size_t>(target * rect.Height()));
    // The lowest row of the fragment is stored first. At height 100 a fragment from 10 to 30
    // starts at stored row 70, which is row 29 from the top.
    const std::uint8_t *from = FDIB.Bits.Data() + source * (Height() - rect.Bottom) + pixel * rect.Left;
    const auto length = static_cast<std::size_t>(pixel * rect.Width());
    for (int y = 0; y < rect.Height(); ++y)
        std::memcpy(result.Data() + y * target, from + y * source, length);
    ClearPadding(result, length, static_cast<std::size_t>(target));
    return result;
}

void TIsobr::MirrorBits(TImageMirrorMode mode)
{
    const std::ptrdiff_t stride = WidthByte();
    std::uint8_t *bits = FDIB.Bits.Data();
    const std::unique_lock bitsLock(FBitsLock);
    // Each row of the first half changes places with its counterpart, so no two bands touch the
    // same row, and the middle row of an odd height stays where it is.
    if (mode == mrY) {
        GlobalImageCalculator().StartCalcProc(
            [&](int y1, int y2) {
                for (std::ptrdiff_t y = y1; y <= y2; ++y)
                    std::swap_ranges(bits + y * stride, bits + (y + 1) * stride,
                                     bits + (Height() - 1 - y) * stride);
            },
            Height() / 2);
        return;
    }
    const int pixel = BitCount() / 8;
    const std::size_t length = static_cast<std::size_t>(Width()) * pixel;
    GlobalImageCalculator().StartCalcProc(
        [&](int y1, int y2) {
            // Every band has a row buffer of its own. Only the pixels are copied back, which
            // leaves the padding as it was.
            TByteBuffer mirrored(length);
            for (std::ptrdiff_t y = y1; y <= y2; ++y) {
                FlipPixelsHorz(bits + y * stride, Width(), 1, mirrored.Data(), pixel);
                std::memcpy(bits + y * stride, mirrored.Data(), length);
            }
        },
        Height());
}
