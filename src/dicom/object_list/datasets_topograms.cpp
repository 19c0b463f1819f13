/*
 * Draws on a topogram the lines where other slices cut it. FTopoDicomDatasets holds plain pointers
 * to the known topograms, and the last one takes the lines. The scans differ in which of the shown
 * datasets they choose, by series or by place in the series; each goes through AddTopoDataset,
 * which gets the ends of a line from CalcScoutLine. Lines must be cleared while their topograms
 * are still listed, since ClearTopoLine reaches no others.
 */
#include "dicom/object_list/datasets.h"
#include "dicom/object_list/scout_line.h"
#include "imaging/dicom_image.h"
#include "platform/text/byte_text.h"

#include <algorithm>

namespace {

constexpr std::uint32_t LineColor = 0xFFFFFFFFu;

bool IsLocalizer(const TDicomDataset &dataset)
{
    const TDicomAttribute *type = dataset.Attributes().GetItem(0x0008, 0x0008);
    // Index 2 is the third value of the image type, where DICOM puts LOCALIZER.
    return type && TrimControlChars(type->GetAsString(2)) == "LOCALIZER";
}

} // namespace

void TDicomDatasets::SetTopoDataset(TDicomAttributes &topogram)
{
    // Taken out first, so a topogram already known is listed once and moves to the end, where
    // AddTopoDataset looks for its target.
    std::erase(FTopoDicomDatasets, &topogram);
    FTopoDicomDatasets.push_back(&topogram);
    TDicomImage *image = topogram.ImageData();
    for (int i = 0; image && i < image->DrawObjects().GetCount(); ++i)
        if (TDicomDrawObject &line = *image->DrawObjects().GetDrawObject(i); line.Kind() == ldmiReferenceLine)
            line.PenColor32 = LineColor;
}

// True when a line was drawn. With autoDefineTopo a localizer becomes the target for the slices
// after it and gets no line itself.
bool TDicomDatasets::AddTopoDataset(TDicomDataset &slice, bool autoDefineTopo)
{
    TDicomAttributes &attributes = slice.Attributes();
    const TDicomImage *image = attributes.ImageData();
    if (!image)
        return false;
    if (autoDefineTopo && IsLocalizer(slice)) {
        SetTopoDataset(attributes);
        return false;
    }
    // Compared by address: a listed topogram gets no line on another.
    if (FTopoDicomDatasets.empty() || std::ranges::count(FTopoDicomDatasets, &attributes) > 0)
        return false;
    TDicomImage *topogram = FTopoDicomDatasets.back()->ImageData();
    const auto line = topogram ? CalcScoutLine(*image, *topogram) : std::nullopt;
    if (!line)
        return false;
    TDicomDrawObject &drawn = topogram->DrawObjects().Add(ldmiReferenceLine);
    drawn.CanNotMove = drawn.CanNotResize = true;
    drawn.ImageNumber = IndexOf(slice);
    for (const TPoint point : {line->From, line->To})
        drawn.AddPoint(static_cast<float>(point.X), static_cast<float>(point.Y));
    drawn.UserText = attributes.GetString(0x0020, 0x0013);
    drawn.PenColor32 = LineColor;
    return true;
}

void TDicomDatasets::ClearTopoLine()
{
    for (TDicomAttributes *topogram : FTopoDicomDatasets)
        if (TDicomImage *image = topogram->ImageDataEx())
            image->DrawObjects().RemoveKind(ldmiReferenceLine);
}

void TDicomDatasets::ClearTopo()
{
    // Before the list is emptied, or the lines would stay on images that can no longer be reached
    // through it.
    ClearTopoLine();
    FTopoDicomDatasets.clear();
}

void TDicomDatasets::FindTopograms()
{
    for (TDicomDataset *dataset : Shown())
        if (IsLocalizer(*dataset))
            SetTopoDataset(dataset->Attributes());
}

void TDicomDatasets::AddTopoAndClearLine()
{
    FTopoDicomDatasets.clear();
    FindTopograms();
    ClearTopoLine();
}

void TDicomDatasets::ScanTopoDataset(bool autoDefineTopo)
{
    if (autoDefineTopo) {
        ClearTopo();
        FindTopograms();
    }
    // Passes false, as the topograms are settled by now: a localizer met on the way does not
    // change the target.
    for (TDicomDataset *dataset : Shown())
        AddTopoDataset(*dataset, false);
}

void TDicomDatasets::ScanSeriesTopoDataset(const TDicomDataset &series, bool autoDefineTopo)
{
    if (autoDefineTopo) {
        ClearTopo();
        FindTopograms();
    }
    for (TDicomDataset *dataset : Shown())
        if (dataset->SeriesUID() == series.SeriesUID())
            AddTopoDataset(*dataset, false);
}

void TDicomDatasets::ScanFLTopoDataset(bool autoDefineTopo)
{
    if (autoDefineTopo) {
        ClearTopo();
        FindTopograms();
    }
    const std::vector<TDicomDataset *> shown = Shown();
    for (std::size_t i = 0; i < shown.size(); ++i) {
        const std::string uid = shown[i]->SeriesUID();
        // The order of the tests keeps i - 1 and i + 1 within shown. In a series of 20 the 1st and
        // the 20th pass; a series of one passes once.
        if (i == 0 || shown[i - 1]->SeriesUID() != uid || i + 1 == shown.size()
            || shown[i + 1]->SeriesUID() != uid)
            AddTopoDataset(*shown[i], autoDefineTopo);
    }
}

void TDicomDatasets::ScanSeriesFLTopoDataset(const TDicomDataset &series, bool autoDefineTopo)
{
    if (autoDefineTopo)
        ClearTopo();
    const std::string wanted = series.SeriesUID();
    TDicomDataset *previous = nullptr;
    for (TDicomDataset *dataset : Shown()) {
        const std::string uid = dataset->SeriesUID();
        if (!previous || uid != previous->SeriesUID()) {
            if (uid == wanted)
                AddTopoDataset(*dataset, autoDefineTopo);
            if (previous && previous->SeriesUID() == wanted)
                AddTopoDataset(*previous, autoDefineTopo);
        }
        previous = dataset;
    }
}

void TDicomDatasets::SetAutoShowReffrenceLine(bool value)
{
    FAutoShowReffrenceLine = value;
    // Switching off also forgets the topograms; switching on draws nothing until a scan.
    if (!value)
        ClearTopo();
}
