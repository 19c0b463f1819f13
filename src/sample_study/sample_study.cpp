/*
 * Makes up a chest and writes it as DICOM images into a study package. One writer goes through the
 * scout, the slices and, if asked for, the radiograph: the phantom gives values for a plane or for
 * rows of beams, noise is added, and a new dataset takes the common attributes, then those of its
 * kind, and the pixels last, just before it is saved where the package says. The images draw on
 * one random generator, so their order decides the noise. The package itself is saved after the
 * last image.
 */
#include "sample_study/sample_study.h"

#include "archive/study_package.h"
#include "dicom/dataset.h"
#include "image_model/geometry/thread_calculator.h"
#include "imaging/frame.h"
#include "platform/rounding.h"
#include "sample_study/chest_phantom.h"

#include <algorithm>
#include <random>

namespace {

constexpr char RootUID[] = "2.25.163904217750";
constexpr char CTImage[] = "1.2.840.10008.5.1.4.1.1.2", DXImage[] = "1.2.840.10008.5.1.4.1.1.1.1";
constexpr float FieldOfView = 380, LeastThickness = 0.5F; // millimetres

struct TPixels {
    int Width, Height;
    float Spacing; // millimetres
    std::vector<std::int16_t> Values;
};

TDateTime StudyDate()
{
    return EncodeDate(2024, 3, 15);
}

TDateTime DateOfBirth()
{
    return EncodeDate(1968, 7, 21);
}

TDateTime TimeOf(int study)
{
    return study == 1 ? EncodeTime(10, 42, 0, 0) : EncodeTime(9, 15, 0, 0);
}

// Series numbers count within a study, so the radiograph can be 1 like the scout: the study number
// keeps their UIDs apart.
enum TSeriesNumber : int { snScout = 1, snSlices = 2, snRadiograph = 1 };

// Zero parts are left out, so this names all three levels: UID(1) adds .1 for a study, UID(1, 2)
// adds .1.2 for a series and UID(1, 2, 5) adds .1.2.5 for an image. An image needs a series other
// than 0, or its UID would look like that of a series.
std::string UID(int study, int series = 0, int image = 0)
{
    std::string uid = RootUID;
    for (const int part : {study, series, image})
        if (part)
            uid.append(1, '.').append(std::to_string(part));
    return uid;
}

void SetValues(TDicomAttributes &data, std::uint16_t group, std::uint16_t element,
               std::initializer_list<double> values)
{
    TDicomAttribute &attribute = data.Add(group, element);
    for (const double value : values)
        attribute.SetAsFloat(attribute.GetCount(), value);
}

class TSampleWriter {
public:
    TSampleWriter(const QString &folder, const TSampleStudy &study) : FStudy(study), FPackage(folder) {}

    void Write()
    {
        WriteScout();
        for (int i = 0; i < FStudy.Slices; ++i)
            WriteSlice(i);
        if (FStudy.Radiograph)
            WriteRadiograph();
        FPackage.Save();
    }

private:
    void WriteScout()
    {
        const TPixels pixels = Projection(1, -200);
        const auto object = NewObject(1, snScout, 1, CTImage, "CT", "Топограмма");
        TDicomAttributes &data = object->Attributes();
        data.AddVariant(0x0008, 0x0008, "ORIGINAL\\PRIMARY\\LOCALIZER");
        SetValues(data, 0x0020, 0x0037, {1, 0, 0, 0, 0, -1});
        SetValues(data, 0x0020, 0x0032, {LeftEdge(pixels), 0, TChestPhantom::Top});
        SetValues(data, 0x0028, 0x1052, {0});
        SetWindow(data, 1250, 2600);
        SavePicture(*object, pixels, 1, snScout, 1);
    }

    // Slices share the height of the chest evenly until they would be thinner than LeastThickness.
    // For a height of 320 mm, 64 slices are 5 mm thick; 1000 would come to 0.32 mm, are held at
    // 0.5 and so span 500 mm.
    void WriteSlice(int index)
    {
        // Stored values are 1024 above the phantom's, and the rescale intercept written below
        // takes that off again: 40 is stored as 1064 and read as 1064 - 1024 = 40.
        constexpr int intercept = -1024;
        // Long studies reach below the chest: no scanner takes slices as thin as paper.
        const float thickness = std::max(
            (TChestPhantom::Top - TChestPhantom::Bottom) / static_cast<float>(FStudy.Slices), LeastThickness);
        // The middle of the slice: with 5 mm slices, index 0 lies 2.5 mm below the top and index 1
        // lies 7.5 mm below it.
        const float z = TChestPhantom::Top - thickness * (static_cast<float>(index) + 0.5F);
        const float spacing = FieldOfView / static_cast<float>(FStudy.Side);
        TPixels pixels{FStudy.Side, FStudy.Side, spacing, {}};
        for (const float value : FPatient.Slice(z, {FStudy.Side, FStudy.Side, spacing, spacing}))
            pixels.Values.push_back(static_cast<std::int16_t>(RoundEven(value + Noise(11)) - intercept));

        const auto object = NewObject(1, snSlices, index + 1, CTImage, "CT", "Грудная клетка, мягкие ткани");
        TDicomAttributes &data = object->Attributes();
        data.AddVariant(0x0008, 0x0008, "ORIGINAL\\PRIMARY\\AXIAL");
        SetValues(data, 0x0020, 0x0037, {1, 0, 0, 0, 1, 0});
        SetValues(data, 0x0020, 0x0032, {LeftEdge(pixels), LeftEdge(pixels), z});
        SetValues(data, 0x0020, 0x1041, {z});
        SetValues(data, 0x0018, 0x0050, {thickness});
        SetValues(data, 0x0028, 0x1052, {intercept});
        SetWindow(data, 40, 400);
        // Refers to the scout by the UID that WriteScout gave it, so both places must use the same
        // numbers.
        TDicomAttributes &scout = data.Add(0x0008, 0x1140).AddItem();
        scout.AddVariant(0x0008, 0x1150, CTImage);
        scout.AddVariant(0x0008, 0x1155, UID(1, snScout, 1));
        SavePicture(*object, pixels, 1, snSlices, index + 1);
    }

    void WriteRadiograph()
    {
        const TPixels pixels = Projection(0.35F, 0);
        const auto object =
            NewObject(2, snRadiograph, 1, DXImage, "DX", "Органы грудной клетки, прямая проекция");
        TDicomAttributes &data = object->Attributes();
        data.AddVariant(0x0020, 0x0020, "L\\F");
        SetWindow(data, 1450, 2500);
        SavePicture(*object, pixels, 2, snRadiograph, 1);
    }

    std::unique_ptr<TDicomDataset> NewObject(int study, int series, int number, const char *sopClass,
                                             const char *modality, const char *description) const
    {
        auto object = std::make_unique<TDicomDataset>();
        TDicomAttributes &data = object->Attributes();
        // UTF-8, for the Cyrillic text in the values.
        data.AddVariant(0x0008, 0x0005, "ISO_IR 192");
        data.AddVariant(0x0008, 0x0016, sopClass);
        data.AddVariant(0x0008, 0x0018, UID(study, series, number));
        for (const std::uint16_t date : {0x0020, 0x0021, 0x0022, 0x0023})
            data.Add(0x0008, date).SetAsDatetime(0, StudyDate());
        for (const std::uint16_t time : {0x0030, 0x0031, 0x0032, 0x0033})
            data.Add(0x0008, time).SetAsDatetime(0, TimeOf(study));
        data.AddVariant(0x0008, 0x0060, modality);
        data.AddVariant(0x0008, 0x103E, description);
        data.AddVariant(0x0010, 0x0010, "Образцова^Мария^Петровна");
        data.AddVariant(0x0010, 0x0020, "000127");
        data.Add(0x0010, 0x0030).SetAsDatetime(0, DateOfBirth());
        data.AddVariant(0x0010, 0x0040, "F");
        data.AddVariant(0x0020, 0x000D, UID(study));
        data.AddVariant(0x0020, 0x000E, UID(study, series));
        data.AddVariant(0x0020, 0x0011, series);
        data.AddVariant(0x0020, 0x0013, number);
        // One frame of reference for the series of a study, which lets a viewer relate slices to
        // the scout. 99 stays clear of the series numbers in use, 1 and 2.
        data.AddVariant(0x0020, 0x0052, UID(study, 99));
        return object;
    }

    static void SetWindow(TDicomAttributes &data, double center, double width)
    {
        SetValues(data, 0x0028, 0x1050, {center});
        SetValues(data, 0x0028, 0x1051, {width});
        SetValues(data, 0x0028, 0x1053, {1});
    }

    void SavePicture(TDicomDataset &object, const TPixels &pixels, int study, int series, int number)
    {
        TDicomAttributes &data = object.Attributes();
        data.AddVariant(0x0028, 0x0002, 1);
        data.AddVariant(0x0028, 0x0004, "MONOCHROME2");
        data.AddVariant(0x0028, 0x0010, pixels.Height);
        data.AddVariant(0x0028, 0x0011, pixels.Width);
        SetValues(data, 0x0028, 0x0030, {pixels.Spacing, pixels.Spacing});
        // 16 bits allocated and stored, the highest being bit 15, and signed: this must agree with
        // the std::int16_t of TPixels::Values.
        data.AddVariant(0x0028, 0x0100, 16);
        data.AddVariant(0x0028, 0x0101, 16);
        data.AddVariant(0x0028, 0x0102, 15);
        data.AddVariant(0x0028, 0x0103, 1);
        // The values go out as they lie in memory, so the little-endian syntax below relies on a
        // little-endian machine.
        const auto *bytes = reinterpret_cast<const std::uint8_t *>(pixels.Values.data());
        data.Add(0x7FE0, 0x0010)
            .AddFrame(std::make_unique<TDicomImageData>(
                tsExplicitLittle, TByteBuffer::CopyOf({bytes, pixels.Values.size() * sizeof(std::int16_t)})));

        const TDateTime taken = StudyDate() + TimeOf(study);
        TPackageImage record;
        record.NumberSerii = series;
        record.NumberIsobr = number;
        record.DateTime = taken;
        record.IndexInProtocolList = study;
        const TPackageStudy studyRecord = {
            127, study, "Образцова Мария Петровна", DateOfBirth(), "ж", taken, 0, "Снегирёв А. В."};
        TDicomSaveOptions options;
        options.OfBatch = true;
        object.SaveToFile(FPackage.AddImage(studyRecord, record), options);
    }

    // The chest from the front, as a scanner's scout or on a detector.
    TPixels Projection(float spacing, int offset)
    {
        // The spacing is meant for a side of 512 and grows as the side shrinks: at 256, 1 mm
        // becomes 2 mm and the 380 mm field has 190 columns.
        spacing *= 512 / static_cast<float>(FStudy.Side);
        TPixels pixels{static_cast<int>(FieldOfView / spacing),
                       static_cast<int>((TChestPhantom::Top - TChestPhantom::Bottom) / spacing),
                       spacing,
                       {}};
        // Sized beforehand, so that filling one row never moves the others.
        std::vector<std::vector<float>> beams(static_cast<std::size_t>(pixels.Height));
        const auto shine = [&](int first, int last) {
            for (int row = first; row <= last; ++row)
                beams[static_cast<std::size_t>(row)] = FPatient.BeamThrough(
                    TChestPhantom::Top - (static_cast<float>(row) + 0.5F) * spacing, pixels.Width, spacing);
        };
        // The rows must be complete when this returns, because the loop below reads them. Noise is
        // added there, in row order, since FRandom is a single sequence.
        GlobalImageCalculator().StartCalcProc(shine, pixels.Height);
        for (const std::vector<float> &beam : beams)
            for (const float water : beam)
                pixels.Values.push_back(static_cast<std::int16_t>(RoundEven(water * 10 + Noise(8)) + offset));
        return pixels;
    }

    // The centre of the first pixel, not its outer border: 512 pixels of 0.742 mm give -0.742 *
    // 511 / 2, about -189.6 mm.
    static float LeftEdge(const TPixels &pixels)
    {
        return -pixels.Spacing * static_cast<float>(pixels.Width - 1) / 2;
    }

    // Four sums of bytes are near enough to a normal distribution.
    float Noise(float deviation)
    {
        const auto bits = static_cast<std::uint32_t>(FRandom());
        const auto sum = (bits & 0xFF) + (bits >> 8 & 0xFF) + (bits >> 16 & 0xFF) + (bits >> 24);
        // Four bytes average 4 * 127.5 = 510 in sum, with a deviation of about 148. The extreme
        // sums, 0 and 1020, lie about 3.4 deviations out, which is 38 for a deviation of 11.
        return (static_cast<float>(sum) - 510) / 148 * deviation;
    }

    const TSampleStudy FStudy;
    const TChestPhantom FPatient;
    TStudyPackageWriter FPackage;
    // Default seeded, so each run draws the same sequence.
    std::mt19937 FRandom;
};

} // namespace

void WriteSampleStudy(const QString &folder, const TSampleStudy &study)
{
    TSampleWriter(folder, study).Write();
}
