/*
 * Cuts planes through a volume and presents each as an image with its own place in the patient.
 * The constructor takes look, header and data set from the volume's reference image and writes
 * what holds for the whole series. CreateSlice computes a plane's pixels first; then, under the
 * image's mutex, it swaps them in, writes the place and exchanges the measurements. Series and
 * place data are kept in the header and, where there is one, in the data set, so a change to one
 * usually needs the same change in the other.
 */
#include "image_model/derived/image_mpr.h"

#include "dicom/dataset.h"
#include "dicom/new_uid.h"
#include "image_model/derived/derived_look.h"
#include "image_model/geometry/patient_space.h"
#include "image_model/geometry/vector3d.h"
#include "image_model/study/study_item.h"
#include "platform/rounding.h"

#include <algorithm>
#include <cmath>
#include <initializer_list>
#include <limits>
#include <mutex>

namespace {

// The values take the indices from 0 in list order, so a position fills three and an orientation
// six.
void SetNumbers(TDicomAttributes &attributes, std::uint16_t group, std::uint16_t element,
                std::initializer_list<double> values)
{
    TDicomAttribute &item = attributes.Add(group, element);
    int index = 0;
    for (const double value : values)
        item.SetAsFloat(index++, value);
}

// The graphics of one slice, and the gap to the next one, are not those of a plane through all.
void RemoveSliceElements(TDicomAttributes &attributes)
{
    attributes.Remove(0x0008, 0x1140);
    attributes.Remove(0x0018, 0x0088);
    // Runs backwards, because a removal shifts the elements behind it and a forward loop would
    // skip some.
    for (int i = attributes.GetCount() - 1; i >= 0; --i) {
        const TDicomAttribute &element = *attributes.GetItemByIndex(i);
        // The mask matches the groups 0x6000 to 0x60FF, where DICOM keeps overlays: 0x6002 &
        // 0xFF00 is 0x6000.
        if ((element.Group() & 0xFF00) == 0x6000)
            attributes.Remove(element.Group(), element.Element());
    }
}

int PixelsOf(float length)
{
    // Rounds up, but an excess of no more than GeometryEps adds no pixel, so that float noise
    // doesn't widen the picture.
    const int whole = TruncTo(length);
    return length - static_cast<float>(whole) > GeometryEps ? whole + 1 : whole;
}

// In voxels; infinite when no point of the patient has the same pixel in both.
double PlaneDistance(const ThxPlane3D &a, const ThxPlane3D &b)
{
    const TVector3D way = TVector3D(a.Origin) - TVector3D(b.Origin);
    // Measures between the origins and not along the normal, so a plane shifted within itself is
    // also apart: its pixels show other points.
    return a.DirCos.Equival(b.DirCos) ? std::sqrt(Dot(way, way)) : std::numeric_limits<double>::infinity();
}

// Pictures say "superior" and "inferior" where files have the head and the feet.
std::string DicomDirection(char letter)
{
    return {letter == 'S' ? 'H' : letter == 'I' ? 'F' : letter};
}

} // namespace

const char *MPRSeriesName(TMPRtype type)
{
    return type == mprAxial ? "MPR Axial" : type == mprCoronar ? "MPR Coronary" : "MPR Sagital";
}

ThxImageMPR::ThxImageMPR(TMPRtype type, std::shared_ptr<ThxMPRVolume> volume, const IProtocolItem &protocol,
                         const ISeriesItem &series)
    : FVolume(std::move(volume))
{
    TIsobr &model = *FVolume->RefImageVolume();
    MakeLike(model, *this, 1, 1);
    SetProtocol(protocol);
    // Replaces the series that MakeLike took from the model; WriteHeader reads the new one.
    SetSeries(series);
    SetScaleX(FVolume->ScaleXYZ());
    SetScaleY(FVolume->ScaleXYZ());
    TIsobrDataID id = DataID();
    id.NumberSerii = series->SeriesData().NumberSerii;
    id.NumberIsobr = 1;
    SetDataID(id);
    // Overwrites the whole header, so WriteHeader has to come after it.
    HeaderOf(*this) = model.DicomHeaderData();
    WriteHeader(type);
    ThxImageMPR::RestorePrimaryImageData();
    NameFollowingPixels(); // planes of other directions have the same numbers
    SetModified(false);
}

void ThxImageMPR::WriteHeader(TMPRtype type)
{
    const TSeriesData &series = Series()->SeriesData();
    TDicomHeaderData &header = HeaderOf(*this);
    header.NumberSerii = series.NumberSerii;
    header.SeriesUID = series.SeriesUID;
    header.SeriesDescript = MPRSeriesName(type);
    // A plane through the volume stands for no single source image. CloneIsobr fills these in for
    // its copy.
    header.RefSOPClassUID.clear();
    header.RefSOPInstanceUID.clear();
    header.RescaleSlope = FVolume->RescaleSlope();
    header.PixelRepresentation = FVolume->IsUnsigned();
    if (!DicomDataset())
        return;
    TDicomAttributes &attributes = DicomDataset()->Attributes();
    RemoveSliceElements(attributes);
    attributes.AddVariant(0x0008, 0x103E, MPRSeriesName(type));
    attributes.AddVariant(0x0020, 0x000E, series.SeriesUID.toStdString());
    attributes.AddVariant(0x0020, 0x0011, series.NumberSerii);
    attributes.AddVariant(0x0028, 0x0103, FVolume->IsUnsigned() ? 0 : 1);
    // A slope of 1 is the default and needs no element, but one copied from the model has to be
    // overwritten or it would contradict the pixels. The intercept below follows the same rule
    // with 0.
    if (FVolume->RescaleSlope() != 1 || attributes.GetItem(0x0028, 0x1053))
        SetNumbers(attributes, 0x0028, 0x1053, {FVolume->RescaleSlope()});
    if (FVolume->RescaleIntercept() != 0 || attributes.GetItem(0x0028, 0x1052))
        attributes.AddVariant(0x0028, 0x1052, FVolume->RescaleIntercept());
}

void ThxImageMPR::RestorePrimaryImageData()
{
    TIsobr &model = *FVolume->RefImageVolume();
    CopyLook(model, *this);
    // Starts from the model's values each time, not from those converted before, so repeated calls
    // give the same result.
    TIsobrData data = model.IsobrData();
    data.Pmin = FVolume->ToVolumeValue(model, data.Pmin);
    data.Pmax = FVolume->ToVolumeValue(model, data.Pmax);
    // Needs the model's intercept, so it must run before the next statement replaces that. With
    // -1000 in the model and -1024 in the volume, 24 is added.
    data.WCenter2 =
        AddLevels(data.WCenter2, std::int64_t{data.RescaleIntercept} - FVolume->RescaleIntercept());
    data.RescaleIntercept = FVolume->RescaleIntercept();
    SetIsobrData(data);
}

bool ThxImageMPR::CreateSlice(const ThxPlane3D &plane, int number)
{
    const int width = PixelsOf(plane.Width), height = PixelsOf(plane.Height);
    const std::int64_t rowBytes = ScanLineBytes(width, 16);
    // Dividing avoids an overflow in the product, and height is tested before it can be a divisor
    // of 0. With a height of 2,000,000, rows of more than 1073 bytes are refused.
    if (width < 1 || height < 1 || rowBytes > std::numeric_limits<std::int32_t>::max() / height)
        return false;
    TByteBuffer bits(static_cast<std::size_t>(rowBytes * height));
    // Filled in a buffer of its own before the lock is taken, so the old picture stays usable
    // during the computation.
    FVolume->GetMPRImage(plane, width, height, bits.Data());

    const std::scoped_lock lock(Mutex());
    ReplacePicture(width, height, std::move(bits));
    PixelsChanged();
    // Follows ReplacePicture, as it writes the new Height and Width into the data set.
    WritePlace(plane, number);
    ChangeMeasurements(plane);
    return true;
}

void ThxImageMPR::ChangeMeasurements(const ThxPlane3D &plane)
{
    // What is on the picture still belongs to the previous plane and is filed under it. If the new
    // plane is the same one, the search below finds it at distance 0 and puts it back.
    TDrawnOnPlane left{FMeasuredPlane, std::make_unique<TLoadedMeasurements>(*this)};
    left.Measurements->TakeFromImage();
    if (!left.Measurements->Empty())
        FOtherPlanes.push_back(std::move(left));
    FMeasuredPlane = plane;

    // Planes that were dragged lie between the positions to which they scroll.
    constexpr double reach = 0.5;
    const auto distance = [&](const TDrawnOnPlane &other) { return PlaneDistance(other.Plane, plane); };
    const auto nearest = std::ranges::min_element(FOtherPlanes, {}, distance);
    // Planes of another direction are infinitely far and fail here too. Drawings made at 10 return
    // at 10.4 but not at 10.6 along the same axis.
    if (nearest == FOtherPlanes.end() || distance(*nearest) > reach)
        return;
    // Keeps the plane where the drawing was made, not the one now shown; otherwise drawings would
    // drift by up to half a voxel with each visit.
    FMeasuredPlane = nearest->Plane;
    nearest->Measurements->MoveToImage();
    FOtherPlanes.erase(nearest);
}

void ThxImageMPR::WritePlace(const ThxPlane3D &plane, int number)
{
    const double scale = FVolume->ScaleXYZ();
    SetScaleX(scale);
    SetScaleY(scale);
    TIsobrDataID id = DataID();
    id.NumberIsobr = number;
    SetDataID(id);

    TDicomHeaderData &header = HeaderOf(*this);
    const std::string uid = JoinUID(header.SeriesUID.toStdString(), number); // no object is of two series
    header.SOPInstanceUID = QString::fromStdString(uid);
    header.NumberImage = number;
    header.SliceThickness = FVolume->SliceThickness();
    header.ImagePosition = FVolume->ToPatientPoint(plane.Origin);
    header.ImageOrientation = FVolume->ToPatientDirection(plane.DirCos);
    const TOrientationLetters letters = GetOrientationLetters(header.ImageOrientation, {});
    const std::string rowTo = DicomDirection(letters.Right), columnTo = DicomDirection(letters.Bottom);
    header.PatientOrientation = QString::fromStdString(rowTo + '\\' + columnTo);
    // The plane counts in voxels: 12.5 of them at a scale of 0.8 give 10.
    header.SliceLocation = plane.GetDistanceFromCenterSystemCoordinat() * scale;
    if (!DicomDataset())
        return;
    TDicomAttributes &attributes = DicomDataset()->Attributes();
    const ThxPoint3D &position = header.ImagePosition;
    const ThxDirectionCos &direction = header.ImageOrientation;
    attributes.AddVariant(0x0008, 0x0018, uid);
    SetNumbers(attributes, 0x0018, 0x0050, {header.SliceThickness});
    attributes.AddVariant(0x0020, 0x0013, number);
    // The data set takes the two directions as separate values, while the header has them in one
    // string with a backslash.
    TDicomAttribute &orientation = attributes.Add(0x0020, 0x0020);
    orientation.SetAsString(0, rowTo);
    orientation.SetAsString(1, columnTo);
    SetNumbers(attributes, 0x0020, 0x0032, {position.X, position.Y, position.Z});
    SetNumbers(
        attributes, 0x0020, 0x0037,
        {direction.RowX, direction.RowY, direction.RowZ, direction.ColX, direction.ColY, direction.ColZ});
    SetNumbers(attributes, 0x0020, 0x1041, {header.SliceLocation});
    attributes.AddVariant(0x0028, 0x0010, Height());
    attributes.AddVariant(0x0028, 0x0011, Width());
    SetNumbers(attributes, 0x0028, 0x0030, {scale, scale});
}

// The live image takes the same UIDs again when its plane comes back to a place, so each copy
// needs one of its own.
IIsobr ThxImageMPR::CloneIsobr()
{
    IIsobr copy = TIsobr::CloneIsobr();
    const TIsobr &model = *FVolume->RefImageVolume();
    const std::string uid = NewUID();
    TDicomHeaderData &header = HeaderOf(*copy);
    header.SOPInstanceUID = QString::fromStdString(uid);
    header.RefSOPClassUID = model.SOPClassUID();
    header.RefSOPInstanceUID = model.SOPInstanceUID();
    if (copy->DicomDataset()) {
        TDicomAttributes &attributes = copy->DicomDataset()->Attributes();
        attributes.AddVariant(0x0008, 0x0018, uid);
        // The constructor removed this sequence, so the item added here names the reference image
        // as the copy's only source.
        TDicomAttributes &reference = attributes.Add(0x0008, 0x1140).AddItem();
        reference.AddVariant(0x0008, 0x1150, header.RefSOPClassUID.toStdString());
        reference.AddVariant(0x0008, 0x1155, header.RefSOPInstanceUID.toStdString());
    }
    return copy;
}
