/*
 * Cuts planes out of made-up CT series and checks the pictures against a formula. TLinearBody
 * makes the slices, MakeVolume loads them in shuffled order into a ThxMPRVolume, and MakePicture
 * gives a ThxImageMPR that shows a plane once CreateSlice has been called. SavedError sends such a
 * picture through a file and compares it with the formula at the places its header gives. The
 * other tests look at the edges of the volume, slabs, UIDs, drawings, repeated slice places and
 * the window.
 */
#include "image_model/derived/image_mpr.h"
#include "image_model/geometry/patient_space.h"
#include "image_model/geometry/vector3d.h"
#include "image_model/image/image_routines.h"
#include "measure/measuring_tools/distance_line.h"
#include "measure/overlays/line_overlays.h"
#include "support/study_images.h"

#include <algorithm>
#include <cmath>
#include <random>

namespace {

// Writes the values into one attribute in the order given, starting at index 0.
void SetNumbers(TDicomAttributes &data, std::uint16_t group, std::uint16_t element,
                std::initializer_list<double> values)
{
    TDicomAttribute &item = data.Add(group, element);
    int index = 0;
    for (const double value : values)
        item.SetAsFloat(index++, value);
}

// Slices of a body whose values are a linear function of the place in the patient. Whatever is
// cut out of it must show that function at the place that its own header gives.
struct TLinearBody {
    // The three factors differ, so swapped axes change the result. Interpolating between samples
    // of a linear function gives the function itself, which leaves rounding as the source of
    // error.
    static double ValueAt(const TVector3D &p) { return 2000 + 4 * p.X + 6 * p.Y + 5 * p.Z; }

    ThxDirectionCos Orientation{1, 0, 0, 0, 1, 0};
    // Corner is the patient position of the first pixel of a slice at place 0; Step is the way
    // from there to place 1.
    TVector3D Corner{-20, -15, 300}, Step{0, 0, -3};
    std::vector<double> Places{0, 1, 2, 3, 4, 5, 6, 7}; // in steps
    double ScaleX = 0.8, ScaleY = 0.7;
    int Width = 50, Height = 40;
    // Gives the slices different rescale slopes, from 1 down to 0.6 in a cycle of five.
    bool OwnSlopes = false;
    // Writes the pixel spacing to (0018,1164) instead of (0028,0030).
    bool OnlyImagerSpacing = false;

    // The index must be below Places.size(); it also sets the slope, the instance UID and the
    // instance number.
    std::unique_ptr<TDicomDataset> MakeSlice(std::size_t index) const
    {
        const TVector3D corner = Corner + Step * Places[index];
        const double slope = OwnSlopes ? 1 - 0.1 * static_cast<double>(index % 5) : 1;
        std::vector<std::int16_t> pixels;
        for (int y = 0; y < Height; ++y)
            for (int x = 0; x < Width; ++x) {
                const TVector3D place =
                    corner + RowVector(Orientation) * (x * ScaleX) + ColVector(Orientation) * (y * ScaleY);
                // The stored number is divided by the slope that goes into the header, so both
                // cancel on reading: 1400 with a slope of 0.7 is stored as 2000.
                pixels.push_back(static_cast<std::int16_t>(std::nearbyint(ValueAt(place) / slope)));
            }
        auto slice = TMadeDicom{Width, Height, 16}(pixels);
        TDicomAttributes &data = slice->Attributes();
        data.AddVariant(0x0008, 0x0016, "1.2.840.10008.5.1.4.1.1.2");
        // Instance UIDs differ from slice to slice, while the series UID below is the same for the
        // whole body.
        data.AddVariant(0x0008, 0x0018, "1.2.3." + std::to_string(index + 1));
        data.AddVariant(0x0008, 0x0060, "CT");
        data.AddVariant(0x0020, 0x000E, "1.2.3");
        data.AddVariant(0x0020, 0x0013, static_cast<int>(index));
        SetNumbers(data, 0x0020, 0x0032, {corner.X, corner.Y, corner.Z});
        const ThxDirectionCos &o = Orientation;
        SetNumbers(data, 0x0020, 0x0037, {o.RowX, o.RowY, o.RowZ, o.ColX, o.ColY, o.ColZ});
        // DICOM puts the distance between rows first, so ScaleY comes before ScaleX in both
        // attributes.
        if (OnlyImagerSpacing)
            SetNumbers(data, 0x0018, 0x1164, {ScaleY, ScaleX});
        else
            SetNumbers(data, 0x0028, 0x0030, {ScaleY, ScaleX});
        SetNumbers(data, 0x0028, 0x1053, {slope});
        return slice;
    }
};

// The letter of files for the nearest direction in the patient.
std::string Toward(const std::array<float, 3> &way)
{
    // The sign is dropped for the comparison only; it picks the letter afterwards.
    const auto farthest = std::ranges::max_element(way, {}, [](float step) { return std::abs(step); });
    // Patient axes grow towards left, posterior and head, so a positive step gives L, P or H and a
    // negative one R, A or F. The way {0, 0, -1} gives F.
    return {(*farthest > 0 ? "LPH" : "RAF")[farthest - way.begin()]};
}

// Fixture that turns a TLinearBody into a volume and pictures of it, all within one study.
class MPRVolume : public StudyImages {
protected:
    std::shared_ptr<ThxMPRVolume> MakeVolume(const TLinearBody &body)
    {
        std::vector<IIsobr> images;
        for (std::size_t i = 0; i < body.Places.size(); ++i)
            images.push_back(MakeImage(Study, *body.MakeSlice(i)));
        // The volume has to find the order of the slices from their places, not from the order
        // they arrive in. The fixed seed repeats the same shuffle in each run.
        std::shuffle(images.begin(), images.end(), std::minstd_rand(3));
        return std::make_shared<ThxMPRVolume>(images);
    }

    std::shared_ptr<ThxImageMPR> MakePicture(const std::shared_ptr<ThxMPRVolume> &volume,
                                             TMPRtype type = mprAxial)
    {
        // The pictures go into a series of their own, with a UID other than the 1.2.3 of the
        // slices.
        TSeriesData data;
        data.SeriesUID = "1.2.3.9";
        data.NumberSerii = 9;
        return std::make_shared<ThxImageMPR>(
            type, volume, Study, std::make_shared<TSeriesItem>(data, Study, std::weak_ptr<TSeriesList>(), 0));
    }

    // Reads the saved picture back and returns its largest error; counts the pixels inside.
    double SavedError(ThxImageMPR &picture, int &inside)
    {
        const QString file = Folder.filePath("plane.dcm");
        picture.CloneIsobr()->SaveToFileDicom(file);
        TIsobr saved;
        saved.LoadFromFileDicom(file);
        const TImagePlacement place = GetImagePlacement(saved);
        const ThxDirectionCos &to = place.ImageOrientation;
        // The letters for the row and column directions must agree with the direction cosines in
        // the same header; a backslash separates them.
        EXPECT_EQ(saved.DicomHeaderData().PatientOrientation.toStdString(),
                  Toward({to.RowX, to.RowY, to.RowZ}) + '\\' + Toward({to.ColX, to.ColY, to.ColZ}));
        double largest = 0;
        inside = 0;
        // This one-pixel picture lies at -9 on each axis, outside the volume, so its pixel shows
        // which value stands for background.
        const auto beside = MakePicture(picture.Volume());
        beside->CreateSlice({{-9, -9, -9}, {1, 0, 0, 0, 1, 0}, 1, 1, 1, 1}, 1);
        const int background = beside->GetPixels(0, 0);
        for (int y = 0; y < saved.Height(); ++y)
            for (int x = 0; x < saved.Width(); ++x) {
                const int value = saved.GetPixels(x, y);
                // An inside pixel that happens to have the background value is skipped too, so
                // inside can come out slightly low.
                if (value == background)
                    continue;
                ++inside;
                const TVector3D point(PixelToPatientPoint(place.ImagePosition, place.ImageOrientation,
                                                          static_cast<float>(x), static_cast<float>(y),
                                                          place.ScaleX, place.ScaleY));
                largest = std::max(largest, std::abs(value - TLinearBody::ValueAt(point)));
            }
        return largest;
    }

    const IProtocolItem Study = MakeStudy(5);
};

ThxPlane3D ObliquePlane(const ThxMPRVolume &volume)
{
    const ThxPlane3D axis{{}, {0, 1, 0, 0, 0, 1}, 1, 1, 1, 1}, second{{}, {1, 0, 0, 0, 0, 1}, 1, 1, 1, 1};
    const auto w = static_cast<float>(volume.WidthVol()), h = static_cast<float>(volume.HeightVol());
    ThxPlane3D plane{{0, 0, static_cast<float>(volume.Depth()) / 2}, {1, 0, 0, 0, 1, 0}, w, h, 1, 1};
    // Turning about the middle instead of the origin keeps the centre of the plane in the centre
    // of the volume.
    const ThxPoint3D center{w / 2, h / 2, plane.Origin.Z};
    plane.RotatePlane(center, 0.3, axis);
    plane.RotatePlane(center, 0.2, second);
    return plane;
}

} // namespace

TEST_F(MPRVolume, ShowsWhatItsHeaderSays)
{
    const float c = std::cos(0.3f), s = std::sin(0.3f);
    TLinearBody axial, prone, sagittal, coronal, tilted, uneven, petSlopes, imager;
    // Rows and columns both run backwards here, so the corner moves to the positive side to cover
    // the same body.
    prone.Orientation = {-1, 0, 0, 0, -1, 0};
    prone.Corner = {20, 15, 300};
    sagittal.Orientation = {0, 1, 0, 0, 0, -1};
    sagittal.Corner = {-10, -20, 320};
    sagittal.Step = {3, 0, 0};
    coronal.Orientation = {1, 0, 0, 0, 0, -1};
    coronal.Corner = {-20, 10, 320};
    coronal.Step = {0, -3, 0};
    // The normal of these slices is (0, s, c), while Step stays (0, 0, -3), so each slice is
    // shifted sideways against the one before.
    tilted.Orientation = {1, 0, 0, 0, c, -s}; // the table moves along z, not along the normal
    // The gaps run from 0.6 to 5 steps; the widest, from 4 to 9, is the 5 in the tolerance below.
    uneven.Places = {0, 1, 2, 3.4, 4, 9, 10, 11};
    petSlopes.OwnSlopes = true;
    imager.OnlyImagerSpacing = true;

    const std::pair<const char *, TLinearBody> cases[] = {
        {"axial", axial},   {"prone", prone},   {"sagittal", sagittal},    {"coronal", coronal},
        {"tilted", tilted}, {"uneven", uneven}, {"own slopes", petSlopes}, {"imager spacing", imager}};
    for (const auto &[name, body] : cases) {
        SCOPED_TRACE(name);
        const auto volume = MakeVolume(body);
        EXPECT_EQ(volume->ImagesCount(), 8);
        const auto w = static_cast<float>(volume->WidthVol()), h = static_cast<float>(volume->HeightVol()),
                   d = static_cast<float>(volume->Depth());
        // Three planes through the middle of the volume along its axes, in volume coordinates, and
        // one turned against them.
        const ThxPlane3D planes[] = {{{0, 0, d / 2}, {1, 0, 0, 0, 1, 0}, w, h, 1, 1},
                                     {{0, h / 2, 0}, {1, 0, 0, 0, 0, 1}, w, d, 1, 1},
                                     {{w / 2, 0, 0}, {0, 1, 0, 0, 0, 1}, h, d, 1, 1},
                                     ObliquePlane(*volume)};
        for (const ThxPlane3D &plane : planes) {
            const auto picture = MakePicture(volume);
            ASSERT_TRUE(picture->CreateSlice(plane, 1));
            int inside = 0;
            // Stored values are whole numbers, and places go in steps of a 128th.
            const double gap = std::abs(Dot(body.Step, {4, 6, 5})) * 5;
            // For a step of -3 along z the value changes by 15 per step and by 75 over the widest
            // gap. The limit is then 1.1 + (15 + 75) / 128, about 1.8.
            EXPECT_LE(SavedError(*picture, inside), 1.1 + (4 + 6 + 5 + gap) / 128);
            // Without this a picture of nothing but background would pass with an error of 0.
            EXPECT_GT(inside, picture->Width() * picture->Height() / 3);
        }
    }
}

TEST_F(MPRVolume, ReachesItsLastSliceRowAndColumn)
{
    // With a spacing and a step of 1, volume coordinates are pixel and slice numbers, and the
    // expected values are exact whole numbers.
    TLinearBody body;
    body.ScaleX = body.ScaleY = 1;
    body.Step = {0, 0, -1};
    for (const double last : {7, 9}) { // even gaps, and a wide one
        body.Places.back() = last;
        const auto volume = MakeVolume(body);
        const auto picture = MakePicture(volume);
        const auto depth = static_cast<float>(volume->Depth());
        // The depth is the distance from the first slice to the last, not the number of slices:
        // eight slices give 7, or 9 with the wide gap.
        EXPECT_EQ(depth, last);
        ASSERT_TRUE(picture->CreateSlice({{0, 0, depth}, {1, 0, 0, 0, 1, 0}, 50, 40, 1, 1}, 1));
        // The four corners and one pixel inside. For (49, 39) at depth 7 the place is (29, 24,
        // 293), so the value is 2000 + 116 + 144 + 1465 = 3725.
        for (const auto &[x, y] : {std::pair(0, 0), {49, 0}, {0, 39}, {49, 39}, {20, 20}})
            EXPECT_EQ(picture->GetPixels(x, y), TLinearBody::ValueAt({x - 20.0, y - 15.0, 300 - last}))
                << x << ' ' << y;
    }
}

TEST_F(MPRVolume, JoinsTheLayersOfASlab)
{
    TLinearBody body;
    body.ScaleX = body.ScaleY = 1;
    body.Step = {0, 0, -1};
    const auto volume = MakeVolume(body);
    const auto picture = MakePicture(volume);
    const ThxPlane3D plane{{0, 0, 3}, {1, 0, 0, 0, 1, 0}, 50, 40, 1, 1};
    // Mode and thickness belong to the volume, so the picture has to be cut again after setting
    // them.
    const auto valueIn = [&](TMPRMode mode, double thickness) {
        volume->SetMPRMode(mode);
        volume->SetSliceThickness(false, thickness);
        EXPECT_TRUE(picture->CreateSlice(plane, 4));
        return picture->GetPixels(10, 10);
    };
    const int middle = valueIn(mmAverage, 0); // no thickness at all is the usual one
    // Depth 3 is z = 297, which gives 2000 - 40 - 30 + 1485 = 3415.
    EXPECT_EQ(middle, TLinearBody::ValueAt({-10, -5, 297}));
    EXPECT_EQ(valueIn(mmAverage, 5), middle);
    // A thickness of 5 reaches two layers to each side, and a layer changes the value by 5, so the
    // extremes are 3425 and 3405. The average stays at the middle because the layers lie evenly
    // around it.
    EXPECT_EQ(valueIn(mmMax, 5), middle + 2 * 5);
    EXPECT_EQ(valueIn(mmMin, 5), middle - 2 * 5);
    // The slab now covers the whole depth, so the maximum comes from the first slice at z = 300.
    // The volume keeps a bounded thickness instead of 1e9.
    EXPECT_EQ(valueIn(mmMax, 1e9), TLinearBody::ValueAt({-10, -5, 300}));
    EXPECT_LT(volume->SliceThickness(), 100);
}

TEST_F(MPRVolume, GivesEachCopyAnIdentityOfItsOwn)
{
    const auto volume = MakeVolume({});
    const auto picture = MakePicture(volume);
    const ThxPlane3D plane{{}, {1, 0, 0, 0, 1, 0}, 30.5, 20, 1, 1};
    ASSERT_TRUE(picture->CreateSlice(plane, 5));
    EXPECT_EQ(picture->Width(), 31);
    // A negative width and a picture of 10^12 pixels are both refused, and a refused call must
    // leave the earlier picture and its number 5 in place.
    EXPECT_FALSE(picture->CreateSlice({{}, {1, 0, 0, 0, 1, 0}, -88, 20, 1, 1}, 6));
    EXPECT_FALSE(picture->CreateSlice({{}, {1, 0, 0, 0, 1, 0}, 1e6, 1e6, 1, 1}, 6));
    EXPECT_EQ(picture->DataID().NumberIsobr, 5);

    const IIsobr first = picture->CloneIsobr(), second = picture->CloneIsobr();
    // Two clones of one unchanged picture still get different instance UIDs.
    EXPECT_NE(first->SOPInstanceUID(), second->SOPInstanceUID());
    EXPECT_EQ(first->SeriesUID(), "1.2.3.9");
    EXPECT_EQ(first->DicomHeaderData().RefSOPInstanceUID, volume->RefImageVolume()->SOPInstanceUID());
    EXPECT_EQ(PixelsOf(*first), PixelsOf(*picture));

    // Unlike a clone, the header copy keeps its UID as long as plane and number are the same, and
    // finds it again on coming back to that plane.
    const std::string uid = picture->CopyHeader()->ImageUID();
    ASSERT_TRUE(picture->CreateSlice({{}, {0, 1, 0, 0, 0, 1}, 30.5, 20, 1, 1}, 5));
    EXPECT_NE(picture->CopyHeader()->ImageUID(), uid) << "of the same number in another direction";
    ASSERT_TRUE(picture->CreateSlice(plane, 5));
    EXPECT_EQ(picture->CopyHeader()->ImageUID(), uid);
}

TEST_F(MPRVolume, KeepsMeasurementsAtTheirPlane)
{
    const auto picture = MakePicture(MakeVolume({}));
    const auto drawn = [](TIsobr &image) {
        return std::array{image.MeasuringToolList().Count(), image.IsmerLineList().Count(),
                          image.OverlayList().Count()};
    };
    const std::array everything{1, 1, 1}, nothing{0, 0, 0};
    const ThxDirectionCos across{1, 0, 0, 0, 1, 0}, turned{1, 0, 0, 0, 0, 1};
    // A failed ASSERT_TRUE leaves just this lambda, not the test, and needs it to return void.
    const auto show = [&](const ThxPoint3D &origin, const ThxDirectionCos &direction) {
        ASSERT_TRUE(picture->CreateSlice({origin, direction, 30, 20, 1, 1}, 1));
    };
    show({0, 0, 5.25F}, across);
    picture->MeasuringToolList().Add(std::make_unique<ThxMeasuringLine>());
    picture->AddNewIsmerLine(std::make_shared<TIsmerLine>(TPoint{1, 2}, TPoint{3, 4}, 1));
    picture->ADDOverlay(std::make_shared<TkivIsmerLine>());

    // The drawings were made at 5.25. Planes up to 0.35 away show them and planes 0.65 away do
    // not. Another direction hides them, and so does an origin moved by 4 within the plane, which
    // shifts the pixels. Returning to 5.25 brings them back.
    const struct {
        ThxPoint3D Origin;
        ThxDirectionCos Direction;
        bool HasDrawings;
    } places[] = {{{0, 0, 6}, across, false},     {{0, 0, 5}, across, true},    {{0, 0, 4.6F}, across, false},
                  {{0, 0, 5.25F}, turned, false}, {{0, 4, 5}, across, false},   {{0, 0, 5.25F}, across, true},
                  {{0, 0, 5.6F}, across, true},   {{0, 0, 5.9F}, across, false}};
    for (const auto &[origin, direction, hasDrawings] : places) {
        show(origin, direction);
        EXPECT_EQ(drawn(*picture), hasDrawings ? everything : nothing) << origin.Y << ' ' << origin.Z;
        // A clone carries the drawings of the plane shown at that moment.
        EXPECT_EQ(drawn(*picture->CloneIsobr()), drawn(*picture));
    }

    // Each plane has its own.
    picture->AddNewIsmerLine(std::make_shared<TIsmerLine>(TPoint{1, 2}, TPoint{3, 4}, 1));
    show({0, 0, 5}, across);
    EXPECT_EQ(drawn(*picture), everything);
    show({0, 0, 6}, across);
    // The second line was added at 5.9, the last plane of the loop, and 6 is 0.1 away from it. The
    // tool and the overlay stay with 5.25.
    EXPECT_EQ(drawn(*picture), (std::array{0, 1, 0}));
}

TEST_F(MPRVolume, NeedsSlicesAtTwoPlaces)
{
    TLinearBody body;
    body.Places = {1, 1, 1};
    // Slices that all share one place give no direction to stack them in, and the volume throws.
    EXPECT_THROW(MakeVolume(body), std::runtime_error);
    body.Places = {1, 1, 2};
    // Of two slices at one place just one counts, which leaves 2 of the 3.
    EXPECT_EQ(MakeVolume(body)->ImagesCount(), 2);
}

TEST_F(MPRVolume, LeavesTheWindowOfItsPicturesToTheUser)
{
    const auto picture = MakePicture(MakeVolume({}));
    const int original = picture->WindowWidth();
    picture->SetWindowWidth(original + 55);
    // Cutting another plane must keep the width the user has set; RestorePrimaryImageData is what
    // brings the first one back.
    ASSERT_TRUE(picture->CreateSlice({{}, {1, 0, 0, 0, 1, 0}, 30, 20, 1, 1}, 5));
    EXPECT_EQ(picture->WindowWidth(), original + 55);
    picture->RestorePrimaryImageData();
    EXPECT_EQ(picture->WindowWidth(), original);
}
