/*
 * Checks volumes that are summed up from areas outlined on parallel slices. The tests make images
 * of one study, outline rectangles on them and add these to a volume, which multiplies areas by
 * slice thickness and fills the gaps between slices. Images own the areas while the volume only
 * gathers them, so much of the code tests what happens when an area, an image, a plane or the
 * volume itself goes away first.
 */
#include "image_model/derived/image_mpr.h"
#include "image_model/study/study_item.h"
#include "measure/areas/outlined_areas.h"
#include "measure/areas/volume_group.h"
#include "measure/measuring_tools/measuring_tool_list.h"
#include "viewer/made_images.h"

#include <QCoreApplication>

#include <gtest/gtest.h>

#include <thread>

namespace {

// Areas of 2 cm2 on slices that are 5 mm thick; neighbours lie 2 mm apart.
class Volumes : public testing::Test {
protected:
    IIsobr Slice(int number)
    {
        return TMadeImage{.NumberIsobr = number, .Elements = {{0x00180050, "5"}}}(Study);
    }
    // Draws a rectangle from (0, 0) as a user would, and returns a reference to the tool that the
    // image's list now owns. The default 20 by 40 pixels at 0.5 mm are 10 by 20 mm, or 2 cm2.
    ThxAreaRectAngle &Outline(const IIsobr &image, float height = 40)
    {
        auto area = std::make_unique<ThxAreaRectAngle>();
        area->StartDrawing({0, 0}, {});
        auto &added = static_cast<ThxAreaRectAngle &>(image->MeasuringToolList().Add(std::move(area)));
        TView view;
        TMouseUpResult result = murToolNotChanged;
        added.MouseUp(view, {{20, static_cast<int>(height)}, Qt::LeftButton, {}, {}}, {}, result);
        return added;
    }

    struct TView : IhxMeasuringOwner {
        QString GetMeasuringFontName() override { return {}; }
        int MeasuringFontSize() override { return 12; }
        void RepaintImage() override {}
        void SetMeasuringCursor(const QCursor &) override {}
        void EditText(ThxCustomMeasuringTool &, TMeasuringText) override {}
        bool ShowAddParams(ThxCustomMeasuringTool &) override { return false; }
    };

    const IProtocolItem Study = MakeStudy();
    // Volume refers to an object made by Groups, so Groups has to be declared first.
    TVolumeGroups Groups;
    TfrmCalcVolume &Volume = Groups.CreateVolume(ThxAreaRectAngle::ID);
};

} // namespace

TEST_F(Volumes, CountTheSlicesAndTheGapsBetweenThem)
{
    const IIsobr first = Slice(1), last = Slice(6), between = Slice(3);
    Volume.AddRegion(Outline(last)); // in any order
    EXPECT_NEAR(Volume.TotalVolume(), 1, 1e-5);
    ThxAreaRectAngle &area = Outline(first);
    Volume.AddRegion(area);
    // Each slice gives 2 cm2 * 0.5 cm = 1. Slices 1 and 6 lie 10 mm apart, which leaves a gap of 5
    // mm with the mean area of 2 cm2, so 1 more.
    EXPECT_NEAR(Volume.TotalVolume(), 1 + 1 + 2 * (10 - 5) / 10.0, 1e-5);
    EXPECT_TRUE(area.GetLabelText(0, {}).join("").endsWith(" V1: 3"));

    // Slices that overlap count once.
    Volume.AddRegion(Outline(between));
    // Slice 3 is 4 mm from one neighbour and 6 mm from the other. The overlap takes away 2 * 0.1
    // and the gap adds as much, so 1 + 1 + 1 stays 3.
    EXPECT_NEAR(Volume.TotalVolume(), 3, 1e-5);
    // The structure has two parts there.
    Volume.AddRegion(Outline(last));
    // The last slice now has 4 cm2 and counts 2, and the gap next to it takes the mean of 2 and 4,
    // which is 3. The total is 4.1.
    EXPECT_NEAR(Volume.TotalVolume(), 1 + 1 + 2 + 2 * (4 - 5) / 10.0 + 3 * (6 - 5) / 10.0, 1e-5);

    // Doubling the pixel width doubles the first area to 4 cm2, and the volume follows without a
    // new call: 2 + 1 + 2 - 0.3 + 0.3 = 5.
    first->SetScaleX(1);
    EXPECT_NEAR(Volume.TotalVolume(), 2 + 1 + 2 + 3 * (4 - 5) / 10.0 + 3 * (6 - 5) / 10.0, 1e-5);
}

TEST_F(Volumes, AreOfOneStudyAndOfParallelSlices)
{
    const IIsobr first = Slice(1), second = Slice(2);
    Volume.AddRegion(Outline(first));
    EXPECT_TRUE(Volume.Takes(Outline(second)));
    EXPECT_FALSE(Volume.Takes(Outline(first))) << "it has one there";
    second->SetProtocol(MakeStudy());
    EXPECT_FALSE(Volume.Takes(Outline(second))) << "of another patient";
    const IIsobr turned = Slice(3);
    turned->Rotate90(rtmRight); // lies as before
    EXPECT_TRUE(Volume.Takes(Outline(turned)));
    const IIsobr coronal = TMadeImage{.NumberIsobr = 4, .Orientation = {1, 0, 0, 0, 0, -1}}(Study);
    // The columns of this image run along z, so its plane crosses the others instead of lying
    // parallel.
    EXPECT_FALSE(Volume.Takes(Outline(coronal)));
}

TEST_F(Volumes, TakeAnAreaOfEachPlaneOfAReconstruction)
{
    std::vector<IIsobr> slices;
    for (int number = 1; number <= 9; ++number)
        slices.push_back(Slice(number));
    const auto body = std::make_shared<ThxMPRVolume>(slices);
    const auto series = std::make_shared<TSeriesItem>(TSeriesData(), Study, std::weak_ptr<TSeriesList>(), 0);
    const auto picture = std::make_shared<ThxImageMPR>(mprAxial, body, Study, series);
    const auto show = [&](int z) {
        picture->CreateSlice({{0, 0, static_cast<float>(z)}, {1, 0, 0, 0, 1, 0}, 60, 60, 1, 1}, z);
    };
    show(2);
    Volume.AddRegion(Outline(picture));
    // The refused area stays on plane 2 as a tool of its own, which the last check of this test
    // counts on.
    EXPECT_FALSE(Volume.Takes(Outline(picture)));
    show(12);
    ThxAreaRectAngle &second = Outline(picture);
    ASSERT_TRUE(Volume.Takes(second));
    Volume.AddRegion(second);
    // Two slices plus the gap between them: t + t + (10 * s - t) = 10 * s + t, times 2 cm2, with s
    // the spacing of the planes and t the thickness.
    const double volume = 2 * (10 * body->ScaleXYZ() + body->SliceThickness()) / 10;
    EXPECT_NEAR(Volume.TotalVolume(), volume, 1e-4);
    body->SetSliceThickness(false, 5);
    show(20);
    EXPECT_NEAR(Volume.TotalVolume(), volume, 1e-4) << "each plane as it was drawn on";
    Volume.DeleteVolume();
    EXPECT_EQ(picture->MeasuringToolList().Count(), 0);
    // The picture's tool list changes with the plane shown, so the leftover area can be seen only
    // after going back.
    show(2);
    EXPECT_EQ(picture->MeasuringToolList().Count(), 1) << "the one that belongs to no volume";
}

TEST_F(Volumes, GoWithTheirLastArea)
{
    int changes = 0;
    Groups.OnChanged = [&] { ++changes; };
    const IIsobr first = Slice(1), second = Slice(2);
    Volume.AddRegion(Outline(first));
    Volume.AddRegion(Outline(second));
    EXPECT_EQ(Groups.CreateVolume(ThxAreaRectAngle::ID).VolumeID(), 2);
    first->MeasuringToolList().Clear();
    EXPECT_EQ(Volume.RegionCount(), 1);
    second->MeasuringToolList().Clear();
    // Volume must not be used from here on, as it left Groups with its last area. The item that
    // remains is the second volume, which has had no area yet.
    ASSERT_EQ(Groups.Items().size(), 1);
    EXPECT_EQ(changes, 4);

    TfrmCalcVolume &other = *Groups.Items().front();
    other.AddRegion(Outline(first));
    other.AddRegion(Outline(second));
    first->SetModified(false);
    // Deleting a volume also removes its areas from their images and marks these as modified.
    other.DeleteVolume();
    EXPECT_TRUE(Groups.Items().empty());
    EXPECT_EQ(first->MeasuringToolList().Count() + second->MeasuringToolList().Count(), 0);
    EXPECT_TRUE(first->Modified());
}

TEST_F(Volumes, OutliveImagesThatOtherThreadsRelease)
{
    IIsobr image = Slice(1);
    const IIsobr stays = Slice(2);
    Volume.AddRegion(Outline(image));
    Volume.AddRegion(Outline(stays));
    // The exchange empties the local pointer, so the image's last reference is dropped on the
    // other thread.
    std::thread([last = std::exchange(image, nullptr)]() mutable { last.reset(); }).join();
    EXPECT_NEAR(Volume.TotalVolume(), 1, 1e-5);
    // The freed area no longer counts in the sum above, but its entry is sure to be gone only
    // after pending events have run on this thread.
    QCoreApplication::processEvents();
    EXPECT_EQ(Volume.RegionCount(), 1);

    auto groups = std::make_unique<TVolumeGroups>();
    ThxAreaRectAngle &area = Outline(stays);
    groups->CreateVolume(ThxAreaRectAngle::ID).AddRegion(area);
    groups.reset();
    // The area belongs to the image and survives its volume, so its link back must be cleared.
    EXPECT_EQ(area.frmCalcVolume(), nullptr);
}
