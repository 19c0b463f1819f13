/*
 * Groups areas on parallel slices into a volume and adds up its size. Takes() tells whether an
 * area fits, AddRegion() records it with the place of its slice, and TotalVolume() sorts the
 * slices and fills the gaps between them. Areas and images are not owned here: a region's area is
 * used only while its image is locked. Volumes are shared, so one can outlive its TVolumeGroups,
 * and FList is then null.
 */
#include "measure/areas/volume_group.h"

#include "image_model/image/image_routines.h"
#include "image_model/image/isobr.h"
#include "measure/areas/custom_area.h"
#include "measure/measuring_tools/measuring_tool_list.h"
#include "platform/main_thread.h"

#include <QCoreApplication>

#include <algorithm>
#include <cmath>
#include <utility>

namespace {

bool AreParallel(const TVector3D &normal1, const TVector3D &normal2)
{
    constexpr double slack = 0.01; // half a degree
    // For unit normals the length of the cross product is the sine of their angle, so opposite
    // normals count as parallel too. One degree gives 0.0003 against the limit of 0.0001 and is
    // refused.
    const TVector3D sine = Cross(normal1, normal2);
    return Dot(sine, sine) < slack * slack;
}

} // namespace

bool TfrmCalcVolume::Takes(const TCustomArea &area) const
{
    const TIsobr &image = area.Image();
    const TVector3D normal = NormalVector(image.DicomHeaderData().ImageOrientation);
    const auto fits = [&](const TRegion &region) {
        const auto other = region.Image.lock();
        // A region whose image is gone rules nothing out; its Area must not be touched.
        return !other
               || (region.Area->Owner() != area.Owner() && other->Protocol() == image.Protocol()
                   && AreParallel(region.Normal, normal));
    };
    return area.ToolID() == FVolumeToolID && std::ranges::all_of(FRegions, fits);
}

void TfrmCalcVolume::AddRegion(TCustomArea &area)
{
    // Needs a volume held by a shared_ptr, as CreateVolume() makes it.
    area.SetCalcVolume(shared_from_this());
    TIsobr &image = area.Image();
    const bool placed = HasImagePlacement(image);
    const TDicomHeaderData &header = image.DicomHeaderData();
    FRegions.push_back({&area, image.weak_from_this(), placed,
                        TVector3D(placed ? GetImageCenterPoint(image) : ThxPoint3D()),
                        NormalVector(header.ImageOrientation), header.SliceThickness});
    if (FList && FList->OnChanged)
        FList->OnChanged();
}

// The main thread removes the region at once. Any other thread queues the work, and the lambda's
// copy of the pointer keeps the volume alive until it runs. The nullptr matches no area, so only
// regions with expired images go.
void TfrmCalcVolume::RegionDeleted(const std::shared_ptr<TfrmCalcVolume> &volume, const TCustomArea *area)
{
    if (IsMainThread())
        volume->DeleteRegion(area);
    else if (QCoreApplication *const application = QCoreApplication::instance())
        // Another area may lie at the same place by then; this one's image is gone for certain.
        QMetaObject::invokeMethod(
            application, [volume] { volume->DeleteRegion(nullptr); }, Qt::QueuedConnection);
}

void TfrmCalcVolume::DeleteRegion(const TCustomArea *area)
{
    const auto deleted = std::erase_if(
        FRegions, [area](const TRegion &region) { return region.Area == area || region.Image.expired(); });
    if (deleted == 0 || !FList)
        return;
    // Copied first: Remove() can drop the last reference to this volume, after which FList must
    // not be read.
    const auto onChanged = FList->OnChanged;
    if (FRegions.empty())
        FList->Remove(*this);
    if (onChanged)
        onChanged();
}

void TfrmCalcVolume::DeleteVolume()
{
    // Removing areas and leaving the list both drop references; this one keeps the object until
    // the end.
    const auto self = shared_from_this();
    // FRegions is emptied first. An area destroyed in the loop calls back into DeleteRegion(),
    // which then finds nothing to erase and returns without notifying anyone.
    for (const TRegion &region : std::exchange(FRegions, {})) {
        const auto image = region.Image.lock();
        if (!image)
            continue;
        region.Area->Owner()->Remove(region.Area);
        // Goes through the locked image, as the area may no longer exist after Remove().
        image->SetModified(true);
    }
    if (!FList)
        return;
    const auto onChanged = FList->OnChanged;
    FList->Remove(*this);
    if (onChanged)
        onChanged();
}

// By their places; areas on one slice count as one.
std::vector<TfrmCalcVolume::TSlice> TfrmCalcVolume::Slices() const
{
    std::vector<TSlice> slices;
    std::vector<std::shared_ptr<TIsobr>> images; // stay until they are compared
    TVector3D normal, start;
    for (const TRegion &region : FRegions) {
        const auto image = region.Image.lock();
        if (!image)
            continue;
        images.push_back(image);
        const ThxMeasuringToolList *const tools = region.Area->Owner();
        // Areas in the same tool list lie on the same slice, so their sizes add up. Takes()
        // refuses such an area, but AddRegion() does not check.
        const auto known = std::ranges::find(slices, tools, &TSlice::Tools);
        if (known != slices.end()) {
            known->Area += region.Area->Area();
            continue;
        }
        // The first placed slice sets origin and direction for the rest, so its own Place is 0 and
        // others can be negative.
        if (region.Placed && std::ranges::none_of(slices, &TSlice::Placed)) {
            normal = region.Normal;
            start = region.Center;
        }
        slices.push_back({Dot(region.Center - start, normal), region.Thickness, region.Area->Area(),
                          region.Placed, tools});
    }
    // Brings neighbours in space together, in whatever order the areas were added.
    std::ranges::stable_sort(slices, {}, &TSlice::Place);
    return slices;
}

// Adds a slab for each slice and, between placed neighbours, the mean area times the gap. With 2
// and 4 cm², both 5 mm thick and 10 mm apart, the slabs give 1 + 2 and the gap of 5 mm gives 1.5,
// so 4.5 cm³.
double TfrmCalcVolume::TotalVolume() const
{
    double total = 0;
    const TSlice *previous = nullptr;
    const std::vector<TSlice> slices = Slices();
    for (const TSlice &slice : slices) {
        total += slice.Area * slice.Thickness / 10;
        // Without a place it adds only its slab, and the gap is bridged past it.
        if (!slice.Placed)
            continue;
        if (previous) {
            // Negative when slabs overlap, which takes the part counted twice off again: 3 mm
            // apart in that example gives -2 mm.
            const double gap = slice.Place - previous->Place - (previous->Thickness + slice.Thickness) / 2;
            total += (previous->Area + slice.Area) / 2 * gap / 10;
        }
        previous = &slice;
    }
    return total;
}

TVolumeGroups::~TVolumeGroups()
{
    // Volumes still referenced elsewhere would otherwise call into a destroyed list.
    for (const auto &volume : FItems)
        volume->FList = nullptr;
}

TfrmCalcVolume &TVolumeGroups::CreateVolume(std::uint16_t toolID)
{
    // Numbers rise along the list, so the last is the highest. Of 1, 2, 3 without 2 the next is 4;
    // without 3 it is 3 again.
    const int last = FItems.empty() ? 0 : FItems.back()->VolumeID();
    return *FItems.emplace_back(std::make_shared<TfrmCalcVolume>(*this, last + 1, toolID));
}

void TVolumeGroups::Remove(const TfrmCalcVolume &volume)
{
    std::erase_if(FItems, [&](const auto &item) { return item.get() == &volume; });
}
