/*
 * Loads made images into a viewing area with one or two panels and runs commands that turn,
 * mirror, window or list them. Since one image may be shown in both panels, the tests look at the
 * shared image as well as at each view. The last test interrupts a command halfway and expects
 * every image to be as before.
 */
#include "platform/errors.h"
#include "support/busy_image.h"
#include "support/dialog_answers.h"
#include "viewer/viewing_area_window.h"

#include <gtest/gtest.h>

namespace {

class ImageCommands : public testing::Test, protected TViewingAreaWindow {};

// Each pixel holds its column number, so a single pixel read tells whether the image was turned or
// mirrored.
TMadeImage Wide(int series, int number)
{
    return {.NumberSerii = series, .NumberIsobr = number, .Width = 60, .Height = 30, .Value = [](int x, int) {
                return x;
            }};
}

} // namespace

TEST_F(ImageCommands, AnImageInTwoPanelsTurnsOnceAndBothShowItWhole)
{
    const IIsobr image = Load(Wide(1, 1));
    Area.SetColRowCount(2, 1, 1, 1, aldNone);
    for (TPanelImage *panel : Area.ImagePanels())
        panel->AssignImageList(Window.List, {image->SeriesID()}, false);
    const auto expectWhole = [&] {
        for (const int panel : {0, 1}) {
            const TImageViewArea &area = View(panel).IsobrData()->ImageViewArea;
            // The zoom is the smaller of the two ratios, with 4 pixels taken off the view. In a
            // view of 304 x 204 an image of 60 x 30 gets min(300 / 60, 200 / 30) = 5, and once
            // turned to 30 x 60 it gets min(10, 3.33) = 3.33.
            EXPECT_NEAR(area.Zoom,
                        std::min((View(panel).width() - 4.0) / image->Width(),
                                 (View(panel).height() - 4.0) / image->Height()),
                        1e-6);
        }
    };
    Area.SelectAllImages(true);
    // Enlarges the image first, so that the turn really has to fit it again.
    Panel(0).ZoomImages(3, false, {});
    Panel(0).RotateImages90(rtmRight);
    // Selected in both panels, the image must still turn once only; a second quarter turn would
    // make it 60 wide again.
    EXPECT_EQ(image->Width(), 30);
    expectWhole();
    Panel(0).RotateImages90(rtmLeft);
    EXPECT_EQ(image->GetPixels(5, 0), 5);
    Panel(0).MirrorImages(mrX);
    // Mirroring puts column 59 - 5 = 54 at column 5.
    EXPECT_EQ(image->GetPixels(5, 0), 54);
    Area.SelectAllImages(false);
    Panel(1).RotateImages90(rtmRight); // the other panel follows
    expectWhole();

    Panel(0).CalcOptimumWindowWidthCenterImages(0, 0, 0, false);
    EXPECT_EQ(View(0).IsobrData()->WindowWidth, image->WindowWidth());
    // The pixels run from 0 to 59, so a window fitted to them is not wider than 60.
    EXPECT_LT(image->WindowWidth(), 61);
}

TEST_F(ImageCommands, ListsNameEachImageOnce)
{
    for (int number = 1; number <= 3; ++number)
        Load(Wide(1, number));
    // The fourth image differs in width and the fifth in orientation, which keeps both out of the
    // list for MPR though they share the series.
    Load({.NumberSerii = 1, .NumberIsobr = 4, .Width = 64, .Height = 30});
    Load({.NumberSerii = 1, .NumberIsobr = 5, .Width = 60, .Height = 30, .Orientation = {0, 1, 0, 0, 0, -1}});
    const IIsobr last = Load({.Modality = "DX", .NumberSerii = 2, .Orientation = {}});
    Area.SetColRowCount(2, 1, 1, 1, aldNone);
    Panel(0).AssignImageList(Window.List, {}, true);
    Panel(1).AssignImageList(Window.List, {last->SeriesID()}, false);
    Panel(0).SetActive(true);

    const auto count = [&](int panel) {
        TIsobrItemList inPanel, all;
        Panel(panel).GetListActiveImagesInPanel(inPanel);
        Panel(panel).GetActiveImageList(all);
        return std::array{Panel(panel).GetListActiveImages()->Count(), inPanel.Count(), all.Count(),
                          static_cast<int>(Panel(panel).GetImageListForMPR().size())};
    };
    // With nothing selected the first two lists hold the active image alone and the third its
    // whole series of five. Only the three images of equal size and orientation remain for MPR.
    EXPECT_EQ(count(0), (std::array{1, 1, 5, 3}));
    EXPECT_EQ(count(1), (std::array{1, 1, 1, 0}));
    Area.SelectAllImages(true);
    EXPECT_EQ(count(0), (std::array{6, 6, 6, 3}));
    // Panel 1 holds one image, so just its own list stays at 1 while the others take in the
    // selection of both panels.
    EXPECT_EQ(count(1), (std::array{6, 1, 6, 0}));
    Panel(0).IsobrListPanel().Items(1)->IsobrPanelData.Selected = false;
    EXPECT_EQ(Panel(0).GetImageListForMPR().size(), 2U);
}

TEST_F(ImageCommands, StoppedTurningLeavesAllImagesAsTheyWere)
{
    std::vector<IIsobr> images;
    for (const int number : {1, 2, 3}) {
        images.push_back(Load(Wide(1, number)));
        // Cleared so that a flag found set at the end can only come from the turning.
        images.back()->SetModified(false);
    }
    Panel(0).AssignImageList(Window.List, {images.front()->SeriesID()}, false);
    Area.SelectAllImages(true);
    // Keeps the middle image in use, so the command shows its progress and can be stopped there.
    const TBusyImage busy(*images[1]);
    WhenAsked([](QWidget &progress) { ClickStop(progress); });
    EXPECT_THROW(Panel(0).RotateImages90(rtmRight), ECancelled);
    // The first image is checked too: if it was already turned when the stop came, it has to be
    // turned back.
    for (const IIsobr &image : images) {
        EXPECT_EQ(image->Width(), 60);
        EXPECT_EQ(image->GetPixels(5, 0), 5);
        EXPECT_FALSE(image->Modified());
    }
}
