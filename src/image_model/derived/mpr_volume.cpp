/*
 * Builds a volume from a stack of images and cuts pictures out of it. SortSlices puts the images
 * in order along their normal, and SlicesOfPass picks one pass where images repeat at the same
 * places. The constructor settles the value scale, then the geometry, then the slice thickness,
 * and only then allocates and copies the pixels, as the later steps use what the earlier ones
 * found. GetMPRImage hands the samples to SampleMPRPlane; ToPatientPoint and ToPatientDirection
 * lead from voxels back to the patient. Through GivingBack, a destructor makes later constructors
 * wait for its memory.
 */
#include "image_model/derived/mpr_volume.h"

#include "dicom/dataset.h"
#include "image_model/geometry/thread_calculator.h"
#include "image_model/geometry/vector3d.h"
#include "image_model/study/isobr_list.h"
#include "platform/available_memory.h"
#include "platform/rounding.h"
#include "platform/work_steps.h"

#include <QThreadPool>

#include <algorithm>
#include <atomic>
#include <cmath>
#include <cstring>
#include <limits>
#include <map>
#include <span>
#include <stdexcept>
#include <tuple>
#include <unordered_set>

namespace {

// The system takes so long to take back gigabytes that a window would stand; the next volume waits
// until it has them.
std::atomic<int> GivingBack = 0;

const ThxPoint3D &PositionOf(const IIsobr &image)
{
    return image->DicomHeaderData().ImagePosition;
}

// The DICOM acquisition number. Images without a dataset all get 0 and so count as one
// acquisition.
int AcquisitionOf(const IIsobr &image)
{
    const TDicomDataset *const header = image->DicomDataset();
    return header ? header->Attributes().getInteger(0x0020, 0x0012) : 0;
}

} // namespace

// Starts at the end of the stack with the greater patient Z, which in DICOM is the one nearer to
// the head, and measures each Location from there. Slices at Z = 0, 5 and 10 get the locations 10,
// 5 and 0. The shifts tell how far a slice has slid along its rows and columns from the reference.
// The orientation of the first image serves for all.
std::vector<ThxMPRVolume::TSlice> ThxMPRVolume::SortSlices(const std::vector<IIsobr> &images)
{
    if (images.empty())
        return {};
    const ThxDirectionCos &orientation = images.front()->DicomHeaderData().ImageOrientation;
    TVector3D normal = NormalVector(orientation);
    const auto height = [&](const IIsobr &image) { return Dot(TVector3D(PositionOf(image)), normal); };
    const auto lowest = std::ranges::min_element(images, {}, height);
    const auto highest = std::ranges::max_element(images, {}, height);
    const float rise = PositionOf(*highest).Z - PositionOf(*lowest).Z;
    // Where Z hardly differs, as in a sagittal or coronal stack, the end that comes first in the
    // given list leads.
    const bool fromHighest = std::abs(rise) > GeometryEps ? rise > 0 : highest < lowest;
    if (fromHighest)
        normal = normal * -1;
    const TVector3D reference(PositionOf(fromHighest ? *highest : *lowest));

    std::vector<TSlice> slices;
    for (const IIsobr &image : images) {
        const TVector3D way = TVector3D(PositionOf(image)) - reference;
        slices.push_back(
            {image, Dot(way, normal), Dot(way, RowVector(orientation)), Dot(way, ColVector(orientation))});
    }
    // Stable, so images at the same location keep their given order.
    std::ranges::stable_sort(slices, {}, &TSlice::Location);
    return slices;
}

// Expects b not to come before a in the sorted order, as the difference is taken with its sign.
bool ThxMPRVolume::AreAtOnePlace(const TSlice &a, const TSlice &b)
{
    return b.Location - a.Location < GeometryEps;
}

// Finds which of the images at its place front is, and takes the image with the same number at
// every other place. If front is second of three, the second is taken elsewhere, too. The result
// keeps the order of the given list. If front isn't found among the images, the first at each
// place is the one to start from.
std::vector<IIsobr> ThxMPRVolume::SlicesOfPass(std::vector<IIsobr> images, const IIsobr &front)
{
    // A changed copy of a phase, once it is saved, stands beside its source and is no pass of its own.
    // Those that were filtered go together.
    const auto sourceOf = [](const IIsobr &image) {
        // A damaged series can have one UID for all. A copy that was turned there and back has moved by
        // rounding errors.
        return std::tuple(image->OriginalUID(), image->DataID().NumberIsobr, AcquisitionOf(image),
                          std::round(image->SliceLocationCalc() * 10));
    };
    const auto isFiltered = [](const IIsobr &image) {
        return image->SOPInstanceUID() != image->OriginalUID();
    };
    // Starting with front makes sure that front itself represents its source: the loop replaces
    // only images whose filtering differs from front's.
    std::map shown{std::pair(sourceOf(front), front)};
    for (const IIsobr &image : images) {
        // A reference into the map, so the assignment below changes the entry. Among equally
        // suitable images the first one stays.
        IIsobr &known = shown.try_emplace(sourceOf(image), image).first->second;
        if (isFiltered(known) != isFiltered(front) && isFiltered(image) == isFiltered(front))
            known = image;
    }
    std::erase_if(images, [&](const IIsobr &image) { return shown[sourceOf(image)] != image; });

    // The spans in places point into this list, so it must not grow or shrink from here on.
    std::vector<TSlice> slices = SortSlices(images);
    std::vector<std::span<const TSlice>> places; // each with its images in the order of the passes
    std::ptrdiff_t pass = 0, passes = 1;
    for (auto first = slices.begin(); first != slices.end(); first += std::ssize(places.back())) {
        // Starts after first, so each place holds at least one image and the outer loop moves on.
        // The comparison is with the first image of the place, not the previous one, so small
        // distances can't add up.
        const auto end = std::find_if(first + 1, slices.end(), // an infinite position is not even at its own
                                      [&](const TSlice &slice) { return !AreAtOnePlace(*first, slice); });
        // They can differ by rounding errors, which say nothing of the passes.
        std::stable_sort(
            first, end, [](const TSlice &a, const TSlice &b) { return CompareImages(a.Image, b.Image) < 0; });
        places.emplace_back(first, end);
        const auto own = std::ranges::find(places.back(), front, &TSlice::Image);
        if (own == places.back().end())
            continue;
        // The number of front's pass and how many images its place has, by which the other places
        // are measured below.
        pass = own - places.back().begin();
        passes = std::ssize(places.back());
    }

    const auto isOfAcquisition = [acquisition = AcquisitionOf(front)](const TSlice &slice) {
        return AcquisitionOf(slice.Image) == acquisition;
    };
    std::unordered_set<IIsobr> taken;
    for (const std::span<const TSlice> place : places) {
        // A place with fewer images gives its last one if it has none with this number.
        auto own = place.begin() + std::min(std::ssize(place) - 1, pass);
        // Not all passes reach here. Their numbers tell them apart, but can also change within one.
        if (std::ssize(place) != passes && !isOfAcquisition(*own))
            if (const auto found = std::ranges::find_if(place, isOfAcquisition); found != place.end())
                own = found;
        taken.insert(own->Image);
    }
    std::erase_if(images, [&](const IIsobr &image) { return !taken.contains(image); });
    return images;
}

// Counts up before the task starts, so a constructor that runs next already sees that memory is on
// its way back. The buffer is in a shared_ptr because the pool's function object must be copyable.
ThxMPRVolume::~ThxMPRVolume()
{
    ++GivingBack;
    const auto data = std::make_shared<TByteBuffer>(std::move(FData));
    QThreadPool::globalInstance()->start([data] {
        *data = {};
        // The buffer is emptied before the count goes down; otherwise a waiting constructor could
        // go on while the memory is still taken.
        --GivingBack;
        GivingBack.notify_all();
    });
}

ThxMPRVolume::ThxMPRVolume(const std::vector<IIsobr> &images)
{
    std::vector<TSlice> slices = SortSlices(images);
    // Needs the sorted order, and keeps the first slice of each place. Two at one place would
    // leave a gap of about zero to divide by.
    slices.erase(std::unique(slices.begin(), slices.end(), AreAtOnePlace), slices.end());
    // Sampling blends a slice with the next one, and the spacing is divided by the number of
    // slices less one.
    if (slices.size() < 2)
        throw std::runtime_error("Для реконструкции нужны хотя бы два среза в разных местах.");
    const TIsobr &first = *slices.front().Image;
    for (const TSlice &slice : slices)
        if (!slice.Image->IsGrey16() || slice.Image->Width() != first.Width()
            || slice.Image->Height() != first.Height())
            throw std::runtime_error("Срезы для реконструкции различаются размером или форматом.");

    // ToVolumeValue and CopySlice compare each slice with this scale, so it has to be known before
    // the first of them runs.
    FScale = CommonScale(slices);
    FSamples.IsUnsigned = FScale.IsUnsigned;
    FSamples.Columns = first.Width();
    FSamples.Rows = first.Height();
    FSamples.Slices = static_cast<int>(slices.size());
    PlaceSlices(slices);
    FRefImage = slices[slices.size() / 2].Image;
    // Needs the size of the volume and of a voxel from PlaceSlices.
    SetSliceThickness(true, 0);

    const std::size_t sliceSize = static_cast<std::size_t>(first.Width()) * first.Height();
    // A wait ends as soon as the count differs from left, which can mean 1 instead of 2, so the
    // count is read again until it is 0.
    for (int left = GivingBack; left > 0; left = GivingBack)
        GivingBack.wait(left);
    // Asked only after the wait, when the memory of earlier volumes is free again. 400 slices of
    // 512 x 512 take 209715200 bytes.
    RequireMemory(static_cast<std::int64_t>(sliceSize * slices.size() * sizeof(std::uint16_t)));
    FData = TByteBuffer(sliceSize * slices.size() * sizeof(std::uint16_t));
    auto *samples = reinterpret_cast<std::uint16_t *>(FData.Data());
    FSamples.Data = samples;
    // The highest number to start with, so that the first slice replaces it.
    FSamples.MinValue = std::numeric_limits<std::int32_t>::max();
    for (const TSlice &slice : slices) {
        TellWorkDone(&slice - slices.data(), std::ssize(slices));
        FSamples.MinValue = std::min(FSamples.MinValue, ToVolumeValue(*slice.Image, slice.Image->PlotnMin()));
        CopySlice(*slice.Image, samples);
        samples += sliceSize;
    }
}

// A slope that is zero, negative or NaN becomes 1, so ToVolumeValue can divide by the common
// slope.
ThxMPRVolume::TValueScale ThxMPRVolume::ScaleOf(const TIsobr &slice)
{
    const TDicomHeaderData &header = slice.DicomHeaderData();
    return {header.RescaleSlope > 0 ? header.RescaleSlope : 1, slice.RescaleIntercept(),
            header.PixelRepresentation};
}

// Wide enough for the values of all slices: in PET each has a slope of its own.
ThxMPRVolume::TValueScale ThxMPRVolume::CommonScale(const std::vector<TSlice> &slices)
{
    TValueScale common = ScaleOf(*slices.front().Image);
    for (const TSlice &slice : slices) {
        const TValueScale scale = ScaleOf(*slice.Image);
        // The largest slope, so that values of the steepest slice don't outgrow 16 bits; slices
        // with smaller slopes lose fine steps instead.
        common.Slope = std::max(common.Slope, scale.Slope);
        common.Intercept = std::min(common.Intercept, scale.Intercept);
        common.IsUnsigned &= scale.IsUnsigned;
    }
    return common;
}

// Goes from the slice's stored value to the real one and from there to the volume's scale. With
// slope 0.5 and intercept -10 in a volume of slope 2 and intercept -20, 1000 becomes (500 - 10 +
// 20) / 2 = 255. The result can lie beyond 16 bits; CopySlice clamps it.
int ThxMPRVolume::ToVolumeValue(const TIsobr &slice, int storedValue) const
{
    const TValueScale scale = ScaleOf(slice);
    if (scale == FScale)
        return storedValue;
    return RoundTo((scale.Slope * storedValue + scale.Intercept - FScale.Intercept) / FScale.Slope);
}

// Finds size and place of the volume. Slices in uneven gaps, or shifted within their planes,
// keep their true places, and the volume reaches around all of them.
void ThxMPRVolume::PlaceSlices(const std::vector<TSlice> &slices)
{
    const TIsobr &first = *slices.front().Image;
    const double span = slices.back().Location;
    double spacing = span / static_cast<double>(slices.size() - 1);
    // A hundredth of the smallest distance: with pixels of 0.5 mm and slices 1 mm apart, 0.005 mm.
    const double slack = std::min({first.ScaleX(), first.ScaleY(), spacing}) / 100;
    bool isEven = true;
    double left = 0, right = 0, top = 0, bottom = 0;
    std::vector<double> gaps;
    for (std::size_t i = 0; i < slices.size(); ++i) {
        const TSlice &slice = slices[i];
        // Each slice is held against its ideal place counted from the first, not against its
        // neighbour, so small deviations can't add up unnoticed.
        isEven &= std::abs(slice.Location - spacing * static_cast<double>(i)) <= slack
                  && std::hypot(slice.ShiftX, slice.ShiftY) <= slack;
        left = std::min(left, slice.ShiftX);
        right = std::max(right, slice.ShiftX);
        top = std::min(top, slice.ShiftY);
        bottom = std::max(bottom, slice.ShiftY);
        if (i > 0)
            gaps.push_back(slice.Location - slices[i - 1].Location);
    }
    if (isEven) {
        left = right = top = bottom = 0;
    } else {
        // The median gap, the lower one of two: gaps of 1, 1, 1 and 9 mm give 1. A few missing
        // slices thus don't make the voxels coarse.
        const auto middle = gaps.begin() + static_cast<std::ptrdiff_t>((gaps.size() - 1) / 2);
        std::ranges::nth_element(gaps, middle);
        spacing = *middle;
    }

    // Voxels are cubes with the finest of the three distances as their edge. With pixels of 0.5 mm
    // and slices 2 mm apart the edge is 0.5 mm, ScaleX is 1 and ScaleZ 0.25: four voxels lead to
    // the next slice.
    const double voxel = std::min({first.ScaleX(), first.ScaleY(), spacing});
    FScalePixMM = voxel;
    FSamples.ScaleX = static_cast<float>(voxel / first.ScaleX());
    FSamples.ScaleY = static_cast<float>(voxel / first.ScaleY());
    FSamples.ScaleZ = static_cast<float>(voxel / spacing);
    FWidthVol = RoundTo((first.Width() * first.ScaleX() + right - left) / voxel);
    FHeightVol = RoundTo((first.Height() * first.ScaleY() + bottom - top) / voxel);
    FDepthVol = RoundTo(span / voxel);
    // The centre of the last sample, half a pixel short of the outer edge at both ends: 512
    // columns of one voxel each make the width 512, but the last sample lies at 511.
    FLastSample = {static_cast<float>(((first.Width() - 1) * first.ScaleX() + right - left) / voxel),
                   static_cast<float>(((first.Height() - 1) * first.ScaleY() + bottom - top) / voxel),
                   static_cast<float>(span / voxel)};
    // Left empty for even slices, by which the sampling tells the two layouts apart. Taking off
    // left and top makes all places zero or more: a shift of -3 mm with left = -10 and voxels of
    // 0.5 mm gives X = 14.
    if (!isEven)
        for (const TSlice &slice : slices)
            FSamples.Places.push_back({static_cast<float>((slice.ShiftX - left) / voxel),
                                       static_cast<float>((slice.ShiftY - top) / voxel),
                                       static_cast<float>(slice.Location / voxel)});

    FOrientation = first.DicomHeaderData().ImageOrientation;
    const TVector3D row = RowVector(FOrientation), col = ColVector(FOrientation);
    const TVector3D reference(PositionOf(slices.front().Image)), last(PositionOf(slices.back().Image));
    const TVector3D normal = Cross(row, col);
    // Turned to point from the first slice to the last, since Z in the volume grows that way
    // whatever the cross product says.
    FNormal = (Dot(last - reference, normal) < 0 ? normal * -1 : normal).ToPoint3D();
    // Moved to the corner of the box around all slices, where the places have their zero.
    FOrigin = (reference + row * left + col * top).ToPoint3D();
}

void ThxMPRVolume::CopySlice(TIsobr &slice, std::uint16_t *samples) const
{
    const TImgRef pixels(slice);
    if (!slice.BitsPtr())
        throw std::runtime_error("Пиксели изображения не загружены.");
    const TValueScale scale = ScaleOf(slice);
    const int width = slice.Width(), height = slice.Height();
    const int lowest = FScale.IsUnsigned ? 0 : std::numeric_limits<std::int16_t>::min();
    const int highest = FScale.IsUnsigned ? std::numeric_limits<std::uint16_t>::max()
                                          : std::numeric_limits<std::int16_t>::max();
    GlobalImageCalculator().StartCalcProc(
        [&](int y1, int y2) {
            for (int y = y1; y <= y2; ++y) {
                const auto *row = reinterpret_cast<const std::uint16_t *>(slice.GetLines(0, y));
                std::uint16_t *out = samples + static_cast<std::size_t>(y) * static_cast<std::size_t>(width);
                // With equal scales the bits are taken as they are, signed or not, which saves the
                // arithmetic for each pixel.
                if (scale == FScale) {
                    std::memcpy(out, row, static_cast<std::size_t>(width) * sizeof *row);
                    continue;
                }
                for (int x = 0; x < width; ++x) {
                    // The sign has to be restored before the slope is applied: for a signed slice
                    // the bits of 65535 mean -1.
                    const int stored = scale.IsUnsigned ? row[x] : static_cast<std::int16_t>(row[x]);
                    // Clamped so that a value beyond the range doesn't wrap round. A negative one
                    // is stored by its bits, -5 as 65531, and the sampling reads it back as
                    // signed.
                    out[x] =
                        static_cast<std::uint16_t>(std::clamp(ToVolumeValue(slice, stored), lowest, highest));
                }
            }
        },
        height);
}

// Falls back to one voxel for the default and for values that are zero, negative, infinite or NaN.
// More than the diagonal would add only layers outside: 300 x 400 x 1200 voxels of 0.5 mm allow
// 1300 * 0.5 = 650 mm.
void ThxMPRVolume::SetSliceThickness(bool isDefault, double value)
{
    const double diagonal = std::hypot(FWidthVol, FHeightVol, FDepthVol) * FScalePixMM;
    const bool isUsable = !isDefault && value > 0 && std::isfinite(value);
    FSliceThickness = isUsable ? std::min(value, diagonal) : FScalePixMM;
}

// The plane is given in voxels, the thickness in millimetres. The buffer must hold height lines of
// ScanLineBytes(width, 16) bytes, and the values written are on the volume's common scale.
void ThxMPRVolume::GetMPRImage(const ThxPlane3D &plane, int width, int height, std::uint8_t *bits) const
{
    TVoxelCoordArray slab;
    plane.GetVoxelsThicknessNormal(slab, static_cast<float>(FSliceThickness),
                                   static_cast<float>(FScalePixMM));
    SampleMPRPlane(FSamples, plane, slab, FMPRMode, width, height, bits);
}

// With voxels of 0.5 mm, the point (10, 0, 4) lies 5 mm along the rows and 2 mm along the normal
// from FOrigin.
ThxPoint3D ThxMPRVolume::ToPatientPoint(const ThxPoint3D &point) const
{
    const TVector3D way =
        RowVector(FOrientation) * point.X + ColVector(FOrientation) * point.Y + TVector3D(FNormal) * point.Z;
    return (TVector3D(FOrigin) + way * FScalePixMM).ToPoint3D();
}

// Only turns: without origin and voxel size, directions keep their length. It uses the same
// FNormal as ToPatientPoint, so both agree on which way Z runs.
ThxDirectionCos ThxMPRVolume::ToPatientDirection(const ThxDirectionCos &direction) const
{
    const auto turned = [this](float x, float y, float z) {
        return (RowVector(FOrientation) * x + ColVector(FOrientation) * y + TVector3D(FNormal) * z)
            .ToPoint3D();
    };
    const ThxPoint3D row = turned(direction.RowX, direction.RowY, direction.RowZ);
    const ThxPoint3D col = turned(direction.ColX, direction.ColY, direction.ColZ);
    return {row.X, row.Y, row.Z, col.X, col.Y, col.Z};
}
