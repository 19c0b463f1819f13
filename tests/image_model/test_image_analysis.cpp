/*
 * Runs the image analyses on small pictures whose pixels come from formulas, so that the right
 * answer is known beforehand. MakeImage turns such a formula into a loaded DICOM image; the tests
 * then look for bright spots, a breast border, the evenness of a detector field and the result of
 * merging two pictures. In the merging tests Place positions the second picture before the result
 * is read, and the reasons for refusal are asked separately.
 */
#include "image_model/processing/breast_border.h"
#include "image_model/processing/field_uniformity.h"
#include "image_model/processing/image_merging.h"
#include "image_model/study/study_item.h"

#include "image_model/made_dicom.h"

#include <gtest/gtest.h>

#include <cmath>

namespace {

// Calls value(x, y) row by row and casts to T, so a signed T allows negative pixels. The minimum
// and maximum are computed before the image is handed out.
template <class T = std::uint16_t>
IIsobr MakeImage(int width, int height, const auto &value, const char *photometric = "MONOCHROME2")
{
    std::vector<T> pixels;
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x)
            pixels.push_back(static_cast<T>(value(x, y)));
    const auto image = std::make_shared<TIsobr>();
    image->LoadDicomImage(
        *TMadeDicom{.Width = width, .Height = height, .Bits = 16, .Photometric = photometric}(pixels));
    image->CalculateMinMax();
    return image;
}

// A ramp, and a corner that is brighter than all tissue.
int Tissue(int x, int y)
{
    return x < 5 && y < 5 ? 60000 : 18000 + x * 30;
}

// Five spots of 3 x 3 pixels. (60, 80) and (80, 60) are both 100 from the corner, so an order by
// that distance alone could take them for one. The last two are 3 apart, and merging within 10
// must leave the brighter, 34000 at x = 153.
constexpr TPoint Spots[] = {{60, 80}, {80, 60}, {100, 30}, {150, 150}, {153, 150}};

int Mammogram(int x, int y)
{
    for (const TPoint spot : Spots)
        if (std::abs(x - spot.X) <= 1 && std::abs(y - spot.Y) <= 1)
            return spot.X == 153 ? 34000 : 33000;
    return Tissue(x, y);
}

std::vector<TPoint> Found(TIsobr &image, TCalcinatMatrix matrix)
{
    std::vector<TPoint> points;
    const int threshold = matrix == cm5x5 ? 32768 : 98304;
    for (const TCalcinatItem &item :
         MergeCalcinats(FindCalcinats(TTissueValues(image), matrix, threshold), 10))
        points.push_back({item.X, item.Y});
    std::ranges::sort(points, {}, [](TPoint p) { return std::pair(p.X, p.Y); });
    return points;
}

} // namespace

// Two of the spots lie equally far from the corner of the picture, two others side by side.
TEST(Calcinats, AreFoundWhateverTheStoredValuesMean)
{
    const std::vector<TPoint> expected = {{60, 80}, {80, 60}, {100, 30}, {153, 150}};
    EXPECT_EQ(Found(*MakeImage(200, 200, Mammogram), cm5x5), expected);
    EXPECT_EQ(Found(*MakeImage(200, 200, Mammogram), cm7x7), expected);
    const auto inverted = [](int x, int y) { return 65535 - Mammogram(x, y); };
    EXPECT_EQ(Found(*MakeImage(200, 200, inverted, "MONOCHROME1"), cm5x5), expected);
    // 33000 becomes 232 and the ramp drops below 0: the finds must depend on brightness, not on
    // the stored sign.
    const auto shifted = [](int x, int y) { return Mammogram(x, y) - 32768; };
    EXPECT_EQ(Found(*MakeImage<std::int16_t>(200, 200, shifted), cm5x5), expected);

    TIsobr colored;
    colored.CreateIsobrBuffer(20, 20, 24);
    EXPECT_TRUE(Found(colored, cm5x5).empty());
}

TEST(Calcinats, RangeOfTissueComesFromItsFrequentValues)
{
    // 0 to 9999 in hundredths of 100 values: noise in three of them, tissue in twenty.
    std::vector<std::uint16_t> values = {9999};
    // Higher counts than the tissue has, 5000 against 4000, but only three hundredths in a row, so
    // they must not start the range.
    for (int segment = 10; segment < 13; ++segment)
        values.insert(values.end(), 5000, static_cast<std::uint16_t>(segment * 100 + 7));
    for (int segment = 40; segment < 60; ++segment)
        values.insert(values.end(), 4000, static_cast<std::uint16_t>(segment * 100 + 5));
    const auto calculate = [](const std::vector<std::uint16_t> &pixels) {
        THistorgam histogram;
        histogram.CalculateHistogram16u(TTissueValues(
            *MakeImage(static_cast<int>(pixels.size()), 1, [&](int x, int) { return pixels[x]; })));
        return histogram;
    };
    const THistorgam histogram = calculate(values);
    EXPECT_EQ(histogram.BrightnessMax, 9999);
    // The range starts at the lowest value found in its first hundredth, 4005, and ends at 6000,
    // so it is 1995 wide; its half is cut to 997 and the middle is 5002.
    EXPECT_EQ(histogram.BrightnessRange, 6000 - 4005); // up to the first hundredth without any
    EXPECT_EQ(histogram.BrightnessAverage, 4005 + 1995 / 2);

    EXPECT_EQ(calculate({0, 0, 3}).BrightnessRange, 0);
}

TEST(BreastBorder, IsACircleAroundABrightDisc)
{
    const IIsobr disc =
        MakeImage(300, 300, [](int x, int y) { return std::hypot(x - 150, y - 150) <= 80 ? 3000 : 0; });
    const std::vector<TPointF> border = FindBreastBorder(TTissueValues(*disc));
    ASSERT_EQ(border.size(), 128);
    for (const TPointF point : border)
        EXPECT_NEAR(std::hypot(point.X - 150, point.Y - 150), 81, 2);
}

TEST(FieldUniformity, FollowsFromOneBrighterSpot)
{
    const auto field = [](int x, int y) { return std::hypot(x - 64, y - 64) <= 50 ? 1000 : 0; };
    const IIsobr even = MakeImage(128, 128, field);
    TDetectorField result = MeasureDetectorField(*SmoothedForUniformity(*even));
    EXPECT_EQ(result.Diameter, 100);
    EXPECT_EQ(result.Center, (TPoint{64, 64}));
    // Smoothing mixes the rim of the disc with the 0 around it, so a result of 0 also shows that
    // the rim stays out of the measured field.
    EXPECT_EQ(result.CFOV.Integral, 0);
    EXPECT_EQ(result.CFOV.Differential, 0);

    // A pixel of 1160 becomes 1040 in the middle, and 1020 and 1010 around it.
    const IIsobr spot =
        MakeImage(128, 128, [&](int x, int y) { return x == 70 && y == 60 ? 1160 : field(x, y); });
    // The 160 above the field is spread with weights 1/4, 1/8 and 1/16. The figure is 100 x (max -
    // min) / (max + min), here 100 x 40 / 2040, about 1.96. The differential is equal because the
    // peak and an untouched pixel lie close enough together.
    result = MeasureDetectorField(*SmoothedForUniformity(*spot));
    EXPECT_NEAR(result.CFOV.Integral, 100.0 * 40 / 2040, 1e-9);
    EXPECT_NEAR(result.CFOV.Differential, 100.0 * 40 / 2040, 1e-9);
    EXPECT_EQ(spot->GetPixels(70, 60), 1160) << "the image itself stays";

    // An empty field makes max + min 0; the result must be 0 and not a division by it.
    result = MeasureDetectorField(*SmoothedForUniformity(*MakeImage(64, 64, [](int, int) { return 0; })));
    EXPECT_EQ(result.UFOV.Integral, 0);
}

TEST(ImageMerging, PutsTheHalvesOfAPictureTogether)
{
    const auto whole = [](int x, int y) { return 1000 + x * 31 + y * 17; };
    const IIsobr top = MakeImage(41, 60, whole);
    // The second half starts at row 40, so rows 40 to 59 are in both, and mixing them half and
    // half changes nothing.
    const IIsobr bottom = MakeImage(41, 60, [&](int x, int y) { return whole(x, y + 40); });
    EXPECT_EQ(ReasonAgainstMerging(*top, *bottom), "");
    TImageMerging merging(top, bottom);
    EXPECT_EQ(merging.StartPosition(), (TPoint{0, 60}));
    merging.Place({3, 55}, 50); // on its way
    merging.Place({0, 40}, 50);
    const IIsobr merged = merging.GetImageMerge();
    ASSERT_TRUE(merged);
    ASSERT_EQ(merged->Height(), 100);
    for (int y = 0; y < 100; ++y)
        for (int x = 0; x < 41; ++x)
            ASSERT_EQ(merged->GetPixels(x, y), whole(x, y)) << x << ' ' << y;
    EXPECT_NE(merged->SOPInstanceUID(), top->SOPInstanceUID());

    // Far below the first picture the second drops out, and the first's 60 rows remain.
    merging.Place({0, 1000}, 50);
    EXPECT_EQ(merging.GetImageMerge()->Height(), 60);
}

TEST(ImageMerging, MixesWhatOverlaps)
{
    const IIsobr low = MakeImage<std::int16_t>(10, 10, [](int x, int) { return x == 0 ? -101 : -100; });
    const IIsobr high = MakeImage<std::int16_t>(6, 10, [](int, int) { return 301; });
    TImageMerging merging(low, high);
    // 30 percent becomes 77/256. The second picture covers x from -2 to 3 and y from 5 to 14, so
    // at (3, 5) both mix: -100 + 120 = 20. (4, 5) has only the first, (3, 10) only the second.
    merging.Place({-2, 5}, 30); // 77 of 256
    TIsobr &canvas = *merging.Canvas();
    EXPECT_EQ(canvas.GetPixels(3, 5), -100 + 77 * 401 / 256);
    EXPECT_EQ(canvas.GetPixels(4, 5), -100);
    EXPECT_EQ(canvas.GetPixels(3, 10), 301);
    // Neither picture covers this pixel; it gets one less than the smallest value, -101.
    EXPECT_EQ(canvas.GetPixels(4, 10), -102) << "empty";
}

TEST(ImageMerging, RefusesOtherPatientsAndOtherValues)
{
    const auto value = [](int x, int) { return x; };
    const IIsobr image = MakeImage(8, 8, value), other = MakeImage(8, 8, value);
    const auto study = [](const QString &name) {
        TImagesProtocolData2 data;
        data.PatientName = name;
        return std::make_shared<TProtocolItem>(data, 1);
    };
    struct TCase {
        const char *Name1, *Name2;
        bool Allowed;
    };
    // Equal names allow merging only when they are not empty.
    for (const auto &[name1, name2, allowed] : {TCase{"Иванов", "Иванов", true},
                                                {"Иванов", "Петров", false},
                                                {"", "", false},
                                                {"Иванов", "", false}}) {
        image->SetProtocol(study(name1));
        other->SetProtocol(study(name2));
        EXPECT_EQ(ReasonAgainstMerging(*image, *other).isEmpty(), allowed) << name1 << ' ' << name2;
    }
    const auto card = [](int number) {
        return std::make_shared<TProtocolItem>(TImagesProtocolID{HostDatabaseID, number, 1, ptDiagnost}, 1);
    };
    image->SetProtocol(card(5));
    // The same name on two cards is no proof of one patient: the numbers must agree too.
    for (const int number : {5, 6}) {
        other->SetProtocol(card(number));
        for (const IIsobr &one : {image, other})
            one->Protocol()->ProtocolData().PatientName = "Иванов";
        EXPECT_EQ(ReasonAgainstMerging(*image, *other).isEmpty(), number == 5) << "a namesake";
    }
    other->SetProtocol(image->Protocol());
    EXPECT_EQ(ReasonAgainstMerging(*image, *other), "");
    other->SetRescaleIntercept(-1024);
    EXPECT_NE(ReasonAgainstMerging(*image, *other), "");
    EXPECT_NE(ReasonAgainstMerging(*image, *MakeImage(8, 8, value, "MONOCHROME1")), "");
}

TEST(ImageMerging, RefusesOppositeSides)
{
    const auto make = [](const char *row, const char *column) {
        const auto object = TMadeDicom{8, 8, 16}(std::vector<std::uint16_t>(64));
        TDicomAttribute &orientation = object->Attributes().Add(0x0020, 0x0020);
        orientation.SetAsString(0, row);
        orientation.SetAsString(1, column);
        const auto image = std::make_shared<TIsobr>();
        image->LoadDicomImage(*object);
        return image;
    };
    const IIsobr image = make("L", "F");
    EXPECT_EQ(ReasonAgainstMerging(*image, *make("L", "F")), "");
    EXPECT_NE(ReasonAgainstMerging(*image, *make("L", "H")), "");
    const IIsobr other = make("R", "F");
    EXPECT_NE(ReasonAgainstMerging(*image, *other), "");
    // Mirroring swaps left and right, so the row direction R becomes L and agrees.
    other->MirrorX(mrX);
    EXPECT_EQ(ReasonAgainstMerging(*image, *other), "");
}

TEST(ImageMerging, LeavesNoLengthsWhereTheSpacingsDiffer)
{
    const auto value = [](int x, int) { return x; };
    const IIsobr image = MakeImage(8, 8, value), other = MakeImage(8, 8, value);
    image->SetScaleX(0.2);
    image->SetScaleY(0.2);
    // Only one picture has been given the spacing of 0.2, so a length on the canvas could not hold
    // for both; the scale falls back to 1.
    EXPECT_EQ(TImageMerging(image, other).Canvas()->ScaleX(), 1);
    other->SetScaleX(0.2);
    other->SetScaleY(0.2);
    EXPECT_EQ(TImageMerging(image, other).Canvas()->ScaleX(), 0.2);
}
