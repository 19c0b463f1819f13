/*
 * Turns, mirrors and resizes the pixels themselves, so that the kernels in the drawing code need
 * not know about it. The setters compare the wanted state with FRotate, FHozFlip and FVerFlip and
 * pass the difference to Rearrange, which applies one pixel routine to frames and overlays alike.
 * FTurned and FMirrored sum up the net position whatever the order of calls, and Reset uses them
 * to lead the pixels back.
 */
#include "imaging/dicom_image.h"

#include "dicom/functional_groups.h"
#include "imaging/codecs/frame_layout.h"
#include "imaging/pixel_kernels.h"

#include <algorithm>

// Every frame follows, so that frames and elements always fit each other; what the frames'
// stream holds no longer does. Nothing changes when one of them cannot be decoded.
template <class TArrange>
void TDicomImage::Rearrange(int width, int height, TArrange arrange)
{
    const auto pixels = static_cast<std::size_t>(FWidth) * static_cast<std::size_t>(FHeight);
    // Bytes of a whole pixel, so colour samples move together.
    const int elementSize = static_cast<int>(FrameLength() / pixels);
    const std::size_t length = DecodedLength({width, height, elementSize});
    std::vector<std::pair<TDicomImageData *, TByteBuffer>> arranged;
    for (const auto *frames : {&FPixelData.Frames(), &FImageArrayBuffer}) {
        for (const auto &frame : *frames) {
            if (!Decompress(*frame))
                continue;
            arranged.emplace_back(frame.get(), length);
            arrange(frame->Data(), arranged.back().second.Data(), elementSize);
        }
    }
    // Must happen while FWidth and FHeight are still the old ones, because the planes in the
    // attributes describe the old layout.
    LoadOverlayPlanes();
    if (!FOverlays.empty()) {
        std::vector<std::uint8_t> overlays(length / static_cast<std::size_t>(elementSize));
        arrange(FOverlays.data(), overlays.data(), 1);
        FOverlays = std::move(overlays);
    }
    // New samples are handed over only after the arranging is done, so an exception on the way
    // leaves the frames as they were.
    for (auto &[frame, samples] : arranged) {
        frame->SetData(std::move(samples));
        frame->SetStoredPlace({nullptr, 0, 0, frame->TransferSyntax(), true});
    }
    if (width != FWidth)
        FAttributes.Add(0x0028, 0x0011).SetAsInteger(0, width);
    if (height != FHeight)
        FAttributes.Add(0x0028, 0x0010).SetAsInteger(0, height);
    // Changed this late because the arrange functions read FWidth and FHeight as the size of their
    // source.
    FWidth = width;
    FHeight = height;
    Modify = true;
}

// Takes 0 to 3 quarter turns to the left; 3 is done as one to the right. An odd number swaps width
// and height.
void TDicomImage::Turn(int quarters)
{
    static constexpr TTurnKernel *kernels[] = {RotatePixelsLeft, RotatePixels180, RotatePixelsRight};
    if (quarters == 0)
        return;
    const bool lying = quarters % 2 != 0;
    Rearrange(lying ? FHeight : FWidth, lying ? FWidth : FHeight,
              [&](const std::uint8_t *source, std::uint8_t *target, int elementSize) {
                  kernels[quarters - 1](source, FWidth, FHeight, target, elementSize);
              });
    FTurned = (FTurned + quarters) % 4;
}

void TDicomImage::Mirror()
{
    Rearrange(FWidth, FHeight, [&](const std::uint8_t *source, std::uint8_t *target, int elementSize) {
        FlipPixelsHorz(source, FWidth, FHeight, target, elementSize);
    });
    FMirrored = !FMirrored;
    FTurned = (4 - FTurned) % 4; // a turn seen in the mirror goes the other way
}

void TDicomImage::SetHozFlip(bool value)
{
    if (value == FHozFlip)
        return;
    Mirror();
    FHozFlip = value;
}

void TDicomImage::SetVerFlip(bool value)
{
    if (value == FVerFlip)
        return;
    Rearrange(FWidth, FHeight, [&](const std::uint8_t *source, std::uint8_t *target, int elementSize) {
        FlipPixelsVert(source, FWidth, FHeight, target, elementSize);
    });
    FMirrored = !FMirrored;
    // From 0 this gives 2: Reset then turns by half and mirrors, which undoes the flip.
    FTurned = (6 - FTurned) % 4; // upside down is mirrored and turned by half
    FVerFlip = value;
}

void TDicomImage::SetRotate(int value)
{
    // Brings negative and large values into 0 to 3: -1 becomes 3.
    const int rotate = (value % 4 + 4) % 4;
    Turn((rotate - FRotate + 4) % 4);
    FRotate = rotate;
}

void TDicomImage::SetWidth(int value)
{
    if (value != FWidth)
        Resize(value, FHeight);
}

void TDicomImage::SetHeight(int value)
{
    if (value != FHeight)
        Resize(FWidth, value);
}

// Cuts or extends at the right and the bottom; the picture is not scaled.
void TDicomImage::Resize(int width, int height)
{
    SetUseImageBuffer(false);
    Rearrange(width, height, [&](const std::uint8_t *source, std::uint8_t *target, int elementSize) {
        // New pixels are white; there are no overlays on them.
        const std::uint16_t white = source == FOverlays.data() ? 0 : FBits > 8 && !IsColour() ? 4095 : 0xFFFF;
        const std::size_t from = static_cast<std::size_t>(FWidth) * elementSize;
        const std::size_t to = static_cast<std::size_t>(width) * elementSize;
        for (int y = 0; y < height; ++y, target += to) {
            // The low byte comes first, so 4095 is written as FF 0F. The row is filled completely,
            // then the old pixels are copied over its beginning.
            for (std::size_t i = 0; i < to; ++i)
                target[i] = static_cast<std::uint8_t>(i % 2 ? white >> 8 : white);
            if (y < FHeight)
                std::copy_n(source + from * static_cast<std::size_t>(y), std::min(from, to), target);
        }
    });
}

void TDicomImage::Reset()
{
    SetUseImageBuffer(false);
    // The turn must be undone before the mirroring, since Mirror reverses the sense of FTurned.
    Turn((4 - FTurned) % 4);
    if (FMirrored)
        Mirror();
    FRotate = 0;
    FHozFlip = FVerFlip = FNegative = false;
    FImageAngle = 0;
    FPostFilter = -1;
    const TStoredWindow window = ReadStoredWindow(FAttributes);
    FWindowCenter = window.Center;
    FWindowWidth = window.Width;
    // The spacing comes first because the drawings are measured with it.
    ReadPixelSpacing();
    MeasureDrawObjects();
    FViewerZoom = 1;
    OffsetX = OffsetY = 0;
    ClearPalette();
}
