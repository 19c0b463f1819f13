/*
 * Checks curves of activity over time, which come from summing the pixels of marked regions frame
 * by frame and dividing by the frame's duration. Films are made with one value per frame, so a
 * point can be worked out as value * pixels / seconds. Further tests follow the frame times from
 * DICOM attributes through loading and the archive stream into the curve, and check smoothing,
 * subtraction and the times of half and full activity on curves built directly from numbers.
 */
#include "image_model/made_dicom.h"
#include "image_model/study/isobr_list.h"
#include "measure/regions/activity_curves.h"
#include "measure/regions/ismer_lists.h"

#include <QTemporaryDir>

#include <gtest/gtest.h>

#include <cmath>
#include <cstring>

namespace {

constexpr double Rate = 2; // frames a second

// All pixels of a frame have one value.
IIsobr MakeFilm(const std::vector<int> &values, double rate = Rate)
{
    TIsobrItemList frames;
    for (const int value : values) {
        const auto frame = std::make_shared<TIsobr>();
        frame->CreateIsobrBuffer(20, 20, 8);
        // One byte per pixel at 8 bits, so memset gives the whole frame the same value.
        std::memset(frame->BitsPtr(), value, static_cast<std::size_t>(frame->SizeIsobr()));
        frames.Add(frame);
    }
    const auto film = std::make_shared<TIsobr>();
    film->CreateImageKinoFromImageList(frames);
    film->SetKinoFrameRate(rate);
    return film;
}

void AddSquare(TIsobr &film, int side)
{
    const auto region = std::make_shared<TOblastj>();
    // The corners start at 2, 2, so sides of 4 and 5 stay well within the frames of 20 by 20.
    for (const TPoint point :
         {TPoint{2, 2}, TPoint{2 + side, 2}, TPoint{2 + side, 2 + side}, TPoint{2, 2 + side}})
        region->ADD(point);
    film.AddNewOblastj(region);
}

TActivityCurve Curve(const std::vector<double> &values)
{
    TActivityCurve curve;
    // The size is read before the point is added, which puts the points at 0, 1, 2 and so on.
    for (const double value : values)
        curve.Points.emplace_back(static_cast<double>(curve.Points.size()), value);
    return curve;
}

std::vector<double> Values(const TActivityCurve &curve)
{
    std::vector<double> values;
    for (const QPointF point : curve.Points)
        values.push_back(point.y());
    return values;
}

} // namespace

TEST(ActivityCurves, CountRegionsOverAllFilmsAndLeaveThemAsTheyWere)
{
    const IIsobr first = MakeFilm({10, 20, 30}), second = MakeFilm({40});
    AddSquare(*first, 4);
    AddSquare(*first, 5);
    AddSquare(*second, 4);
    AddSquare(*second, 5);
    second->OblastjList().Delete(0); // the second one goes on as the second one
    // From here the film is brought into a state of its own: frame 1 is current, a sum is shown in
    // place of a frame, and one pixel inside both regions is changed. The calculation has to go
    // through the frames and still leave all this as it was.
    first->MoveImageFrameFromKino(1);
    first->ShowKinoSum(TByteBuffer::Zeroed(static_cast<std::size_t>(first->SizeIsobr())));
    first->SetPixels(3, 3, 77);
    const std::int64_t shown = first->OblastjList().Items(0)->PlotnostjSum();

    const TActivityCurves curves = CalcActivityCurves({first, second});
    ASSERT_EQ(curves.Curves.size(), 2);
    EXPECT_FALSE(curves.IsMinuteScale);
    const auto pixels = [&](int i) { return 1.0 * first->OblastjList().Items(i)->CountPointImage(); };
    // A point stands at the end of its frame, after a first one at 0, 0. At 2 frames a second a
    // frame lasts 0.5 s, so its sum is multiplied by 2.
    EXPECT_EQ(
        curves.Curves[0].Points,
        (std::vector<QPointF>{
            {0, 0}, {0.5, 10 * Rate * pixels(0)}, {1, 20 * Rate * pixels(0)}, {1.5, 30 * Rate * pixels(0)}}));
    // The start, three frames of the first film and one of the second make five points. The second
    // film's remaining region continues curve 1 although it is now at index 0 in its list.
    ASSERT_EQ(curves.Curves[1].Points.size(), 5);
    EXPECT_EQ(curves.Curves[1].Points.back(), QPointF(2, 40 * Rate * pixels(1)));

    EXPECT_EQ(first->GetPixels(3, 3), 77);
    EXPECT_EQ(first->KinoCurrentFrame(), 1);
    EXPECT_TRUE(first->SummaKadrKino());
    EXPECT_EQ(first->OblastjList().Items(0)->PlotnostjSum(), shown);
}

// The time of a film's frames stands in one of three places.
TEST(ActivityCurves, FilmsOfNuclearMedicineHaveTheirOwnTime)
{
    constexpr int frameTime = 20'000; // milliseconds
    const auto curveOf = [](const std::function<void(TDicomAttributes &)> &setTime) {
        const auto frame = [](std::uint8_t value) { return std::vector<std::uint8_t>(100, value); };
        const auto dataset = TMadeDicom{10, 10, 8}(frame(0), frame(40), frame(100), frame(60), frame(20));
        // The time must be in the attributes before LoadDicomImage reads them.
        setTime(dataset->Attributes());
        const auto loaded = std::make_shared<TIsobr>(), film = std::make_shared<TIsobr>();
        loaded->LoadDicomImage(*dataset);
        AddSquare(*loaded, 4);
        TMemoryStream record; // its time is in there, too
        loaded->SaveImageToArhiveStream(record);
        record.SetPosition(0);
        // The folder has to outlive the calculation in the return statement, since the film was
        // loaded with a file in it.
        const QTemporaryDir folder;
        film->LoadKinoFromArhivStream(record, folder.filePath("film"));
        return CalcActivityCurves({film}, 1).Curves[0];
    };
    const TActivityCurve curve =
        curveOf([](TDicomAttributes &attributes) { attributes.AddVariant(0x0018, 0x1063, frameTime); });
    // The third frame ends after 3 * 20 s. Its value is 100 in 4 * 4 = 16 pixels, spread over 20
    // s.
    EXPECT_EQ(curve.Points[3], QPointF(60, 100 * 16 / 20.0));
    // The curve peaks at 80 and passes 48 at 80 s and 16 at 100 s. Half is 40, so the time is 80 +
    // 20 * 8 / 32 = 85.
    EXPECT_DOUBLE_EQ(CalcActivityTimes(curve).HalfFall, 85);

    EXPECT_EQ(curveOf([](TDicomAttributes &attributes) {
                  // A frame time vector holds the steps from the frame before, so its first value
                  // is 0.
                  for (int i = 0; i < 5; ++i)
                      attributes.Add(0x0018, 0x1065).SetAsInteger(i, i == 0 ? 0 : frameTime);
              }).Points,
              curve.Points);
    EXPECT_EQ(curveOf([](TDicomAttributes &attributes) {
                  // Phases of 2 and 3 frames make up the five frames, all of the same duration.
                  for (const int frames : {2, 3}) {
                      TDicomAttributes &phase = attributes.Add(0x0054, 0x0032).AddItem();
                      phase.AddVariant(0x0054, 0x0033, frames);
                      phase.AddVariant(0x0018, 0x1242, frameTime);
                  }
              }).Points,
              curve.Points);
    EXPECT_EQ(curveOf([](TDicomAttributes &) {}).Points[3].x(), 3) << "as the user has said";
}

TEST(ActivityCurves, PhasesCanDifferAndRest)
{
    TDicomAttributes attributes;
    for (const int duration : {1000, 5000}) {
        TDicomAttributes &phase = attributes.Add(0x0054, 0x0032).AddItem();
        phase.AddVariant(0x0054, 0x0033, 2);
        phase.AddVariant(0x0018, 0x1242, duration);
        phase.AddVariant(0x0054, 0x0036, 500); // before the phase
        phase.AddVariant(0x0054, 0x0038, 100); // after each frame
    }
    std::vector<double> starts;
    for (const TFrameTime &time : ReadFrameTimes(attributes, 4))
        starts.push_back(std::round(time.Start * 10) / 10);
    // 0.5 is the first delay. Then 0.5 + 1 + 0.1 = 1.6, then 1.6 + 1 + 0.1 + 0.5 = 3.2 with the
    // delay of the second phase, and 3.2 + 5 + 0.1 = 8.3.
    EXPECT_EQ(starts, (std::vector{0.5, 1.6, 3.2, 8.3}));
    EXPECT_EQ(ReadFrameTimes(attributes, 4)[3].Duration, 5);
    EXPECT_EQ(ReadCineRate(attributes, 4), 0) << "no pace for the eye";
    // One phase without a duration makes all the times void, those of the first phase too.
    attributes.Add(0x0054, 0x0032).GetAttributes(1)->AddVariant(0x0018, 0x1242, 0);
    EXPECT_TRUE(ReadFrameTimes(attributes, 4).empty());
}

TEST(ActivityCurves, LongStudiesAreShownInMinutes)
{
    // Two frames at 0.01 a second last 200 s, which is still shown in seconds; at 0.00999 they
    // last a little longer and change to minutes. The film with rate 0 does not push the first
    // case over the limit.
    const IIsobr exact = MakeFilm({1, 2}, 0.01), longer = MakeFilm({1, 2}, 0.00999),
                 timeless = MakeFilm({1}, 0);
    EXPECT_FALSE(CalcActivityCurves({exact, timeless}).IsMinuteScale);
    EXPECT_TRUE(CalcActivityCurves({longer}).IsMinuteScale);
}

TEST(ActivityCurves, AreSmoothedFromTheirOldValues)
{
    TActivityCurve curve = Curve({0, 3, 6, 0, 9, 3});
    curve.Smooth3();
    // The fourth value is (6 + 0 + 9) / 3 = 5. Taking the already smoothed 3 in place of the 6
    // would give 4. The first and last points stay.
    EXPECT_EQ(Values(curve), (std::vector<double>{0, 3, 3, 5, 4, 3}));
    curve = Curve({0, 3, 6, 0, 6, 3});
    curve.Smooth5();
    // In the middle five values count: (3 + 6 + 0 + 6 + 3) / 5 = 3.6. Next to the ends there are
    // only three: (0 + 6 + 3) / 3 = 3.
    EXPECT_EQ(Values(curve), (std::vector<double>{0, 3, 3, 3.6, 3, 3}));
    for (const std::vector<double> &values : {std::vector<double>{}, {5}, {5, 7}}) {
        curve = Curve(values);
        curve.Smooth3();
        curve.Smooth5();
        EXPECT_EQ(Values(curve), values);
    }
    curve = Curve({0, 4, 8});
    curve.Subtract(Curve({0, 1}));
    // The shorter curve has no third point, so the 8 stays.
    EXPECT_EQ(Values(curve), (std::vector<double>{0, 3, 8}));
    // Halfway between 3 and 8.
    EXPECT_EQ(curve.ValueAt(1.5), 5.5);
}

TEST(ActivityCurves, TimesOfHalfAndFullActivity)
{
    const auto times = [](const std::vector<double> &values) {
        const TActivityTimes t = CalcActivityTimes(Curve(values));
        return std::array{t.HalfRise, t.Maximum, t.HalfFall};
    };
    // Half of 100 is crossed between 20 and 60, and between 80 and 40. The top lies 20 / (2 * 40)
    // behind the highest point.
    EXPECT_EQ(times({0, 20, 60, 100, 80, 40}), (std::array{1.75, 3.25, 4.75}));
    // The first highest point is at 1. Its neighbours differ by 100 and the steeper side falls by
    // 100, so the top lies 100 / (2 * 100) behind it. With no fall to the half, the last point's
    // time is given.
    EXPECT_EQ(times({0, 100, 100, 100}), (std::array{0.5, 1.5, 3.0})) << "never falls to the half";
    // Half of nothing is 0, which the very next point already meets.
    EXPECT_EQ(times({0, 0, 0}), (std::array{0.0, 0.0, 1.0}));
    EXPECT_EQ(times({0}), (std::array{0.0, 0.0, 0.0}));
}
