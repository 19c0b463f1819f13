#include "dicom/dataset.h"
#include "image_model/image/dicom_overlay.h"
#include "image_model/image/isobr.h"
#include "measure/measuring_tools/measuring_tool_list.h"
#include "measure/overlays/image_overlay.h"
#include "measure/regions/ismer_lists.h"

#include <algorithm>
#include <ranges>

// The recorded steps of turning, mirroring and cutting, and the way back.

namespace {

// Width and height are those of the picture before the step.
TPixelMapping WayBack(const TImageProcessItem &step, int width, int height)
{
    switch (step.Proc) {
    case ipRotate90Right:
    case ipRotate90Left:
        return RotationMapping(step.Proc == ipRotate90Right ? rtmLeft : rtmRight, width, height);
    case ipMirrorX:
    case ipMirrorY:
        return MirrorMapping(step.Proc == ipMirrorX ? mrX : mrY, width, height);
    case ipFragment:
        return ShiftMapping({static_cast<float>(step.Fragment.Left), static_cast<float>(step.Fragment.Top)});
    case ipFilter:
        break;
    }
    return {};
}

// What users have drawn goes to its place on the original picture, which is here again.
void MoveMeasurementsBack(TIsobr &image)
{
    int width = image.Width(), height = image.Height();
    std::vector<TPixelMapping> moves;
    for (const TImageProcessItem &step : image.ImageProcessing()) {
        moves.push_back(WayBack(step, width, height));
        if (step.Proc == ipRotate90Right || step.Proc == ipRotate90Left) {
            std::swap(width, height);
        } else if (step.Proc == ipFragment) {
            width = step.Fragment.Width();
            height = step.Fragment.Height();
        }
    }
    for (const TPixelMapping &move : moves | std::views::reverse) {
        image.MeasuringToolList().Convert(move);
        image.IsmerLists().Convert(move);
        image.OverlayList().Convert(move);
    }
}

} // namespace

void TIsobr::SetImageProcessing(TImageProcessProcedures steps)
{
    const std::scoped_lock lock(FLock);
    FImageProcessing = std::move(steps);
}

void TIsobr::DeleteImageProcessItems(int index, int count)
{
    const std::scoped_lock lock(FLock);
    const auto first = FImageProcessing.begin() + index;
    FImageProcessing.erase(first, first + count);
}

void TIsobr::CompactImageProcessing()
{
    const std::scoped_lock lock(FLock);
    const auto &steps = FImageProcessing;
    const auto isProc = [&](std::size_t index, TImageProcessProc proc) {
        return index < steps.size() && steps[index].Proc == proc;
    };
    for (std::size_t i = 0; i < steps.size();) {
        const TImageProcessProc proc = steps[i].Proc;
        const bool isTurn = proc == ipRotate90Right || proc == ipRotate90Left;
        const bool isMirror = proc == ipMirrorX || proc == ipMirrorY;
        const TImageProcessProc opposite = proc == ipRotate90Right  ? ipRotate90Left
                                           : proc == ipRotate90Left ? ipRotate90Right
                                                                    : proc;
        if ((isTurn || isMirror) && isProc(i + 1, opposite))
            DeleteImageProcessItems(static_cast<int>(i), 2);
        else if (isTurn && isProc(i + 1, proc) && isProc(i + 2, proc) && isProc(i + 3, proc))
            DeleteImageProcessItems(static_cast<int>(i), 4);
        else
            ++i;
    }
}

void TIsobr::ReplayImageProcessing()
{
    if (FIsKino || FImageProcessing.empty())
        return;
    const TImgRef pixels(*this); // read once for all steps
    const std::scoped_lock lock(FLock);
    for (const TImageProcessItem &step : FImageProcessing)
        ProcessImage(step, true);
}

// Whoever looks at the image goes on doing so: its references, identity and place in the
// study stay. So do measurements and calibration, which a user trying a filter must not lose.
void TIsobr::RestorePrimaryImageData()
{
    const std::scoped_lock lock(FLock);
    if (!FLocalDBFile || Empty())
        return;
    TIsobr stored;
    stored.SetIsSavedBD(true); // keeps the cine file, which both have open
    stored.LoadFromLocalDBStream(FLocalDBFile, FLocalDBPosition, FKinoFile.FileName());
    if (FRefCountChache > 0)
        stored.AddImgRef();
    if (Turned() != stored.Turned())
        std::swap(FScaleX, FScaleY);
    {
        const std::unique_lock bitsLock(FBitsLock);
        std::swap(FDIB, stored.FDIB);
        std::swap(FDicomOverlay, stored.FDicomOverlay);
    }
    FCurrPixels = stored.FCurrPixels;
    FIsobrData = stored.FIsobrData;
    FSummaKadrKino = false;
    FLut = stored.FLut;
    FLUTTableChanged = stored.FLUTTableChanged;
    std::swap(FDicomDataSet, stored.FDicomDataSet);
    FDicomHeaderData = stored.FDicomHeaderData;
    FDICOMHeaderChanged = stored.FDICOMHeaderChanged;
    MoveMeasurementsBack(*this);
    FImageProcessing.clear();
    PixelsChanged();
    FExportedPixels = FPixelChanges; // the original's again, and so is their UID
    FChangedObject = {};
    ++FScaleChanges;
    FModified = true;
    if (FIsKino)
        MoveImageFrameFromKino(FKinoCurrentFrame);
}
