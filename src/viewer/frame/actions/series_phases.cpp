/*
 * Finds out whether a series shows the same places several times, and if so adds a copy of each
 * image to the study under its phase number. FindSeriesPhases() does the sorting and numbering
 * without changing any image; SplitSeriesByPhases() turns its answer into copies, and takes them
 * all back if a step fails. LeavePhaseCopiesOut() later drops from a list those copies that only
 * repeat a source in it.
 */
#include "viewer/frame/actions/series_phases.h"

#include "archive/local_images.h"
#include "dicom/dataset.h"
#include "foundation/work_progress.h"
#include "platform/work_steps.h"

#include <QScopeGuard>

#include <algorithm>
#include <cmath>
#include <set>
#include <tuple>

namespace {

constexpr double SamePlace = 0.001; // millimetres

struct TSlice {
    double Location;
    int AcquisitionNumber, NumberIsobr;
    IIsobr Image;
};

TSlice SliceOf(const IIsobr &image)
{
    // A location that is not finite becomes 0, because a NaN would break the ordering that the
    // sort needs. Tag (0020,0012) is the DICOM Acquisition Number, and an image without a header
    // counts as acquisition 0.
    const double location = image->SliceLocationCalc();
    const TDicomDataset *const header = image->DicomDataset();
    return {std::isfinite(location) ? location : 0,
            header ? header->Attributes().getInteger(0x0020, 0x0012) : 0, image->DataID().NumberIsobr, image};
}

} // namespace

// Groups the slices by place and numbers the images within each place from 1. Places 10, 10, 15,
// 15 with acquisitions 1, 2, 1, 2 give the phases 1, 2, 1, 2. If no place holds a second phase the
// result is empty, which callers read as a series without phases.
std::vector<TPhaseImage> FindSeriesPhases(const std::vector<IIsobr> &series)
{
    std::vector<TSlice> slices;
    for (const IIsobr &image : series)
        if (!image->IsKino()) // a copy would have no frames, and no archive or disc takes that
            slices.push_back(SliceOf(image));
    std::ranges::stable_sort(slices, {}, &TSlice::Location);
    std::vector<TPhaseImage> result;
    bool found = false;
    for (auto first = slices.begin(); first != slices.end();) {
        // The search stops at the last slice before a gap, so that slice still belongs to the
        // group and the end lies one further. Neighbours are compared, not the first with the
        // rest: 0, 0.0008 and 0.0016 form one place.
        const auto last = std::adjacent_find(first, slices.end(), [](const TSlice &a, const TSlice &b) {
            return b.Location - a.Location >= SamePlace;
        });
        const auto end = last == slices.end() ? last : last + 1;
        std::stable_sort(first, end, [](const TSlice &a, const TSlice &b) {
            return std::tie(a.AcquisitionNumber, a.NumberIsobr)
                   < std::tie(b.AcquisitionNumber, b.NumberIsobr);
        });
        const TSlice *previous = nullptr;
        // The count restarts at each place. The first slice has no previous one and so gets phase
        // 1; afterwards the phase grows unless acquisition, image number and original UID all
        // agree with the slice before. The pointer stays valid, as the vector is not resized here.
        for (int phase = 0; first != end; previous = &*first++) {
            // A changed copy that was saved stands beside its source.
            if (!previous || previous->AcquisitionNumber != first->AcquisitionNumber
                || previous->NumberIsobr != first->NumberIsobr
                || previous->Image->OriginalUID() != first->Image->OriginalUID())
                ++phase;
            found = found || phase > 1;
            result.push_back({first->Image, phase});
        }
    }
    return found ? result : std::vector<TPhaseImage>();
}

namespace {

void AddPhaseImage(TIsobrList &list, const TPhaseImage &item, const IIsobr &copy)
{
    // From here its pixels are read back when a view needs them.
    const auto release = qScopeGuard([&copy] { copy->ReleaseImgRef(); });
    copy->SetSeries(nullptr);
    // A copy that the list refuses is not written to the local store, but the guard releases its
    // image reference all the same.
    if (list.AddNewIsobr(copy, false, item.Phase) >= 0)
        copy->Protocol()->LocalDB().SaveImageTemp(*copy);
}

} // namespace

TPhaseSplit SplitSeriesByPhases(TIsobrList &list, const IIsobr &image, const std::vector<IIsobr> &series)
{
    const IProtocolItem study = image->Protocol();
    // A split always yields a phase 2, because FindSeriesPhases() returns nothing otherwise. A
    // series with the same data and phase 2 therefore shows that this one has been split already.
    TSeriesData secondPhase = image->Series()->SeriesData();
    secondPhase.MGIndex = 0;
    secondPhase.NumberPhase = 2;
    if (list.SeriesList().FindSeries(study, secondPhase))
        return psSplitBefore;
    const std::vector<TPhaseImage> images = FindSeriesPhases(series);
    if (images.empty())
        return psNoPhases;
    std::vector<IIsobr> copies;
    TWorkProgress progress("Разделение по фазам", 1);
    try {
        progress.StepOrCancel("Копирование изображений");
        progress.Run([&] {
            for (const TPhaseImage &item : images) {
                TellWorkDone(std::ssize(copies), std::ssize(images));
                // The copy is recorded before it is added, so if adding it fails, the clean-up
                // below covers it as well.
                copies.push_back(item.Image->CloneIsobr());
                AddPhaseImage(list, item, copies.back());
            }
        });
    } catch (...) {
        // Half a split must not remain, since its phase 2 would make the next attempt report that
        // the series is already split.
        list.DeleteImages(copies);
        throw;
    }
    return psSplit;
}

// A phase copy goes only if it is unmodified, not saved in the database and its source is in the
// same list. A copy whose source is absent stays, as it would otherwise be lost from the list.
void LeavePhaseCopiesOut(std::vector<IIsobr> &images)
{
    const auto sourceOf = [](const IIsobr &image) {
        const TIsobrDataID id = image->DataID();
        return std::tuple(image->Protocol(), image->OriginalUID(), id.NumberSerii, id.NumberIsobr);
    };
    // The sources are gathered in a pass of their own, so the result does not depend on whether a
    // copy stands before or after its source. The nullptr is never used: decltype only takes the
    // type of the key.
    std::set<decltype(sourceOf(nullptr))> sources;
    for (const IIsobr &image : images)
        if (image->DataID().NumberPhase == 0)
            sources.insert(sourceOf(image));
    std::erase_if(images, [&](const IIsobr &image) {
        return image->DataID().NumberPhase > 0 && !image->Modified() && !image->IsSavedBD()
               && sources.contains(sourceOf(image));
    });
}
