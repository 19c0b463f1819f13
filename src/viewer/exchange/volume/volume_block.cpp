/*
 * Chooses the slices of one volume from a mixed selection and lays them out as the byte block that
 * the 3D program reads. SlicesOfOneVolume narrows the images step by step to the series, phase and
 * pass of the active one. TVolumeBlock raises when the slices do not fit together, sorts them by
 * position and settles their spacing and kind of numbers. Then Size tells how much memory the
 * caller must provide, WriteHeader fills its start, and WriteImage puts one slice at its own
 * offset, in whatever order it is called.
 */
#include "viewer/exchange/volume/volume_block.h"

#include "image_model/derived/mpr_volume.h"
#include "image_model/geometry/vector3d.h"
#include "image_model/image/image_routines.h"
#include "image_model/study/isobr_list.h"
#include "platform/files/record_fields.h"
#include "platform/rounding.h"
#include "platform/text/code_page.h"
#include "viewer/frame/actions/series_phases.h"

#include <algorithm>
#include <cstring>
#include <random>
#include <set>

namespace {

// The parts of the header add up to 209: signature 13, three spacings 24, nine placement values
// 72, five integers 20, description 80. Header has to write exactly that much, since the pixels
// are put at 1024 + 209 = 1233.
constexpr std::size_t RandomSize = 1024, HeaderSize = 209, DescriptionSize = 80;
constexpr std::size_t KeyPosition = 512, KeySize = 9; // the 3D program looks for it there
constexpr char Signature[13] = "Velmarin3Dv1";
constexpr double SamePosition = 1e-5; // millimetres

enum TPixelKind : std::int32_t { pkBytes = 2, pkSigned = 4, pkUnsigned = 5 };

[[noreturn]] void RaiseNoVolume(const char *reason)
{
    throw std::runtime_error(std::string("Из этих изображений нельзя построить объем.\r\n") + reason);
}

const ThxPoint3D &PositionOf(const IIsobr &image)
{
    return image->DicomHeaderData().ImagePosition;
}

double Distance(const ThxPoint3D &a, const ThxPoint3D &b)
{
    return std::hypot(double{a.X} - b.X, double{a.Y} - b.Y, double{a.Z} - b.Z);
}

bool IsSameSlice(const IIsobr &a, const IIsobr &b)
{
    const TIsobrDataID idA = a->DataID(), idB = b->DataID();
    const ThxPoint3D &posA = PositionOf(a), &posB = PositionOf(b);
    const auto near = [](double x, double y) { return std::abs(x - y) < SamePosition; };
    return idA.NumberSerii == idB.NumberSerii && idA.NumberIsobr == idB.NumberIsobr && near(posA.X, posB.X)
           && near(posA.Y, posB.Y) && near(posA.Z, posB.Z);
}

// Rounded numbers can differ from slice to slice; the viewer turns by right angles.
bool LiesAs(const IIsobr &a, const IIsobr &b)
{
    // A right angle gives a product of 0 and a half turn -1, while 0.9 lets directions differ by
    // about 25 degrees. Both axes are tested because a mirrored image can keep one of them.
    const ThxDirectionCos &cosA = a->DicomHeaderData().ImageOrientation,
                          &cosB = b->DicomHeaderData().ImageOrientation;
    return a->Width() == b->Width() && a->Height() == b->Height()
           && Dot(RowVector(cosA), RowVector(cosB)) > 0.9 && Dot(ColVector(cosA), ColVector(cosB)) > 0.9;
}

// Turned or cropped in its phase and then saved, a slice lies beside its source. One that was changed in its
// place stays: another phase would fill its gap.
void LeaveTurnedCopiesOut(std::vector<IIsobr> &images, const IIsobr &active)
{
    std::set<QString> alike, others;
    for (const IIsobr &image : images)
        (LiesAs(image, active) ? alike : others).insert(image->OriginalUID());
    // A turned copy of slice 7 goes when a slice 7 that lies as the active image does is there;
    // with no such twin it stays. When the active image itself has a twin that lies otherwise, all
    // that lie otherwise go, even those without a twin.
    const bool isPair = others.contains(active->OriginalUID());
    std::erase_if(images, [&](const IIsobr &image) {
        return !LiesAs(image, active) && (isPair || alike.contains(image->OriginalUID()));
    });
}

void CheckSlices(const std::vector<IIsobr> &images)
{
    if (images.size() < 2)
        RaiseNoVolume("Нужно не менее двух срезов.");
    for (const IIsobr &image : images) {
        // Comes before LiesAs, which reads the orientation that may be missing here.
        if (!HasImagePlacement(*image))
            RaiseNoVolume("Положение срезов неизвестно.");
        if (!LiesAs(image, images.front()) || image->BitCount() != images.front()->BitCount())
            RaiseNoVolume("Изображения различаются размером, поворотом или глубиной цвета.");
    }
}

float Slope(const TIsobr &image)
{
    // Single precision hides tiny differences: 1.00000001 becomes exactly 1.
    return static_cast<float>(image.DicomHeaderData().RescaleSlope);
}

bool IsSigned(const TIsobr &image)
{
    return !image.DicomHeaderData().PixelRepresentation;
}

} // namespace

std::vector<IIsobr> WithoutCopies(const std::vector<IIsobr> &images)
{
    std::vector<IIsobr> slices = images;
    // Neighbours are compared: of a run of equal slices the first stays.
    const auto copies = std::ranges::unique(slices, IsSameSlice);
    slices.erase(copies.begin(), copies.end());
    return slices;
}

std::vector<IIsobr> SlicesOfOneVolume(std::vector<IIsobr> images, const IIsobr &active)
{
    std::erase_if(images,
                  [series = active->SeriesID()](const IIsobr &image) { return image->SeriesID() != series; });
    // Handed back without further choice: TVolumeBlock raises for them.
    if (!std::ranges::all_of(images, [](const IIsobr &image) { return HasImagePlacement(*image); }))
        return images;
    LeaveTurnedCopiesOut(images, active);
    std::ranges::stable_sort(images, // of several panels
                             [](const IIsobr &a, const IIsobr &b) { return CompareImages(a, b) < 0; });
    const std::vector<TPhaseImage> phases = FindSeriesPhases(images);
    // When the active image is in no phase, the images of all phases stay.
    const auto own = std::ranges::find(phases, active, &TPhaseImage::Image);
    if (own != phases.end()) {
        images.clear();
        for (const auto &[image, phase] : phases)
            if (phase == own->Phase)
                images.push_back(image);
    }
    // A slice that was changed in its place makes them no volume. Another phase would replace it.
    if (!std::ranges::all_of(images, [&active](const IIsobr &image) { return LiesAs(image, active); }))
        return images;
    return ThxMPRVolume::SlicesOfPass(std::move(images), active);
}

TVolumeBlock::TVolumeBlock(const std::vector<IIsobr> &images) : FImages(WithoutCopies(images))
{
    CheckSlices(FImages);
    // The header holds sizes as signed 32-bit integers. At 512 x 512 a slice takes 524288 bytes,
    // so 4095 slices fit, while the pixels of 4096 alone are one byte over the limit.
    if (Size() > std::numeric_limits<std::int32_t>::max())
        RaiseNoVolume("Он занял бы более 2 ГБ.");

    const ThxPoint3D highest = PositionOf(
        *std::ranges::max_element(FImages, {}, [](const IIsobr &image) { return PositionOf(image).Z; }));
    // For slices straight above each other at Z 0, 5 and 10 the distances are 10, 5 and 0. The
    // lowest comes first, and the spacing is 10 - 5 = 5.
    const auto distance = [&](const IIsobr &image) { return Distance(PositionOf(image), highest); };
    std::ranges::stable_sort(FImages, std::greater(), distance);
    FSliceSpacing = distance(FImages[0]) - distance(FImages[1]);
    // One kind of numbers for all: slices of a series can differ in their rescale.
    FSigned = std::ranges::any_of(FImages, [](const IIsobr &image) {
        // One slice with an intercept of -1024 is enough to mark the whole block as signed.
        return IsSigned(*image) || image->RescaleIntercept() != 0 || Slope(*image) != 1;
    });
}

std::size_t TVolumeBlock::ImageSize() const
{
    // Two bytes a pixel even for 8-bit images, which WriteImage widens.
    const TIsobr &first = *FImages.front();
    return std::size_t{2} * static_cast<std::size_t>(first.Width())
           * static_cast<std::size_t>(first.Height());
}

std::size_t TVolumeBlock::Size() const
{
    return RandomSize + HeaderSize + ImageSize() * FImages.size();
}

std::vector<std::uint8_t> TVolumeBlock::Header() const
{
    TIsobr &first = *FImages.front();
    const TDicomHeaderData &data = first.DicomHeaderData();
    const ThxPoint3D &position = data.ImagePosition;
    const ThxDirectionCos &directions = data.ImageOrientation;
    TMemoryStream header;
    header.Write(Signature, sizeof Signature);
    for (const double value : {first.ScaleX(), first.ScaleY(), FSliceSpacing})
        WriteValue<double>(header, value);
    for (const float value : {position.X, position.Y, position.Z, directions.RowX, directions.RowY,
                              directions.RowZ, directions.ColX, directions.ColY, directions.ColZ})
        WriteValue<double>(header, value);
    const TPixelKind kind = first.BitCount() == 8 ? pkBytes : FSigned ? pkSigned : pkUnsigned;
    // The last number counts the bytes of the pixels alone, without the 1233 before them.
    for (const std::size_t value :
         {static_cast<std::size_t>(first.Width()), static_cast<std::size_t>(first.Height()), FImages.size(),
          static_cast<std::size_t>(kind), ImageSize() * FImages.size()})
        WriteValue<std::int32_t>(header, static_cast<std::int32_t>(value));
    // Cut to 79 bytes and filled up with zeros to 80, so at least one zero ends the text.
    std::string description = ToAnsi(data.SeriesDescript).substr(0, DescriptionSize - 1);
    description.resize(DescriptionSize);
    header.Write(description.data(), description.size());
    return header.TakeBytes();
}

void TVolumeBlock::WriteHeader(std::uint8_t *block) const
{
    std::random_device random;
    std::generate_n(block, RandomSize, [&random] { return static_cast<std::uint8_t>(random()); });
    std::vector<std::uint8_t> header = Header();
    // The random bytes must be in place already: nine of them, 512 to 520, are folded into the
    // first header byte by XOR. Folding them in once more restores it.
    for (std::size_t i = 0; i < KeySize; ++i)
        header[0] ^= block[KeyPosition + i];
    std::ranges::copy(header, block + RandomSize);
}

void TVolumeBlock::WriteImage(std::size_t index, std::uint8_t *block) const
{
    TIsobr &image = *FImages[index];
    const TImgRef pixels(image);
    const auto width = static_cast<std::size_t>(image.Width());
    const double slope = Slope(image), intercept = image.RescaleIntercept();
    // A density has one unit. Other numbers stored with a sign stay so: their slope could take them
    // out of 16 bits.
    const bool isSigned = IsSigned(image), converts = FSigned && (!isSigned || image.CT_Modality());
    // With slices of 512 x 512 the image of index 2 starts at 1233 + 2 x 524288 = 1049809.
    std::uint8_t *target = block + RandomSize + HeaderSize + ImageSize() * index;
    for (int y = 0; y < image.Height(); ++y, target += 2 * width) {
        const std::uint8_t *const row = image.GetLines(0, y);
        if (!row)
            throw std::runtime_error("Не удалось прочитать изображение.");
        if (image.BitCount() == 16 && !converts) {
            std::memcpy(target, row, 2 * width);
            continue;
        }
        for (std::size_t x = 0; x < width; ++x) {
            // An 8-bit value gets a zero high byte and is not rescaled, whatever FSigned says.
            std::uint16_t value = row[x];
            if (image.BitCount() == 16) {
                std::memcpy(&value, row + 2 * x, sizeof value);
                const int stored = isSigned ? static_cast<std::int16_t>(value) : value;
                // An unsigned 1000 with slope 1 and intercept -1024 becomes -24, which lies in the
                // block as 65512.
                value = static_cast<std::uint16_t>(RoundTo<std::int16_t>(slope * stored + intercept));
            }
            std::memcpy(target + 2 * x, &value, sizeof value);
        }
    }
}
