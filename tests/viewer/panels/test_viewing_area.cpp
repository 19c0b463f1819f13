/*
 * Loads series into a viewing area, splits it into panels, steps, deletes and drags, and checks
 * what each panel then shows. Series writes the panels as text: commas between the series of one
 * panel, blanks between panels, a dash for an empty one. Within a test the order of calls matters,
 * as each step starts from the panels and active image left by the one before.
 */
#include "viewer/viewing_area_window.h"

#include <gtest/gtest.h>

namespace {

class ViewingArea : public testing::Test, protected TViewingAreaWindow {};

} // namespace

TEST_F(ViewingArea, ImagesThatArriveFindTheirPanel)
{
    Load(1, 2);
    EXPECT_EQ(Series(), "1");
    Load(2, 1);
    EXPECT_EQ(Series(), "1,2") << "a single panel shows everything";

    Area.ClearPanelAll();
    Window.List.Clear();
    Area.SetColRowCount(2, 2, 1, 1, aldNone);
    Area.ImagePanels()[0]->SetShowAllSeries(false);
    // Series take the free panels in order of arrival; LoadPanelsDefault then deals them out by
    // number.
    Load(5, 2);
    Load(3, 1);
    EXPECT_EQ(Series(), "5 3 - -");
    Area.LoadPanelsDefault();
    EXPECT_EQ(Series(), "3 5 - -");
    EXPECT_TRUE(Area.ImagePanels()[0]->Active());
}

TEST_F(ViewingArea, NewPanelsShowTheSeriesThatFollow)
{
    for (const int series : {1, 2, 3, 4})
        Load(series, 3);
    Area.ActivePanel()->ScrollImages(4); // image 2 of series 2
    // The series of the active image goes to the first panel and the later ones follow, so series
    // 1 is left out and the fourth panel stays empty.
    Area.SetColRowCount(2, 2, 1, 1, aldView);
    EXPECT_EQ(Series(), "2 3 4 -");
    EXPECT_EQ(Area.ActivePanel(), Area.ImagePanels()[0]);
    EXPECT_EQ(Area.ActiveImage()->IsobrView()->DataID().NumberIsobr, 2);

    // This pointer has to stay valid through the change to two panels, where the same object moves
    // to second place.
    TPanelImage *third = Area.ImagePanels()[2];
    third->SetActive(true);
    third->ScrollImages(1);
    Area.SetColRowCount(2, 1, 1, 1, aldView);
    EXPECT_EQ(Series(), "3 4") << "the active panel stays";
    EXPECT_EQ(Area.ActivePanel(), third);

    // Counts below one give a single panel, which still shows the image that was active.
    Area.SetColRowCount(0, -3, 1, 1, aldView);
    EXPECT_EQ(Series(), "1,2,3,4");
    EXPECT_EQ(Area.ActiveImage()->IsobrView()->DataID().NumberSerii, 4);
    EXPECT_EQ(Area.ActiveImage()->IsobrView()->DataID().NumberIsobr, 2);
}

TEST_F(ViewingArea, PanelsStepThroughTheSeriesTogether)
{
    for (const int series : {1, 2, 3})
        Load(series, 1);
    Area.SetColRowCount(2, 1, 1, 1, aldView);
    // The second panel shows what follows the first, held at the last series: a step back from "3
    // 3" gives "2 3", not "2 2".
    const std::pair<TLoadSeriiMode, const char *> steps[] = {
        {lsNext, "2 3"}, {lsNext, "3 3"}, {lsNext, "3 3"}, {lsPrior, "2 3"}, {lsPrior, "1 2"}};
    for (const auto &[mode, expected] : steps) {
        Area.LoadNextSeriiInPanels(mode, true);
        EXPECT_EQ(Series(), expected);
    }
    Area.LoadNextSeriiInPanels(lsNext, false);
    EXPECT_EQ(Series(), "2 2");
}

TEST_F(ViewingArea, DeletedStudiesMakeRoomForOthers)
{
    Load(1, 2);
    TImagesProtocolData2 data;
    data.NumberKartImg = 8;
    data.NumberIsslImg = 9;
    const auto other = std::make_shared<TProtocolItem>(data, 2);
    for (const int series : {1, 2})
        Window.List.AddNewIsobr(TMadeImage{.NumberSerii = series}(other), false, 0);
    Area.SetColRowCount(3, 1, 1, 1, aldNone);
    Area.ImagePanels()[0]->SetShowAllSeries(false);
    Area.LoadPanelsDefault();
    EXPECT_EQ(Series(), "1 1 2");
    Area.DeleteAllImagesProtocol(0, 0);
    EXPECT_EQ(Window.List.Count(), 2);
    // The emptied panel stays empty, and the others do not move up.
    EXPECT_EQ(Series(), "- 1 2");
}

TEST_F(ViewingArea, ImagesLookAsBeforeWhenOthersJoinThem)
{
    Load(2, 3);
    Area.ActivePanel()->ScrollImages(1);
    Area.ActivePanel()->ZoomImages(3, false, {50, 50});
    View(0).SetSelected(true);
    // The image on view moves from position 1 to 2, so the panel must find it again by what it is,
    // not by where it was.
    Window.List.AddNewIsobr(TMadeImage{.NumberSerii = 1}(Window.Study), false, 0); // comes before them
    Area.ReLoadPanelImageAll();
    EXPECT_EQ(Series(), "1,2");
    EXPECT_EQ(Shown(), "2");
    EXPECT_TRUE(View(0).Selected());
    EXPECT_EQ(View(0).IsobrData()->ImageViewArea.Zoom, 3);
}

TEST_F(ViewingArea, CommandsReachTheSelectedImagesOfAllPanels)
{
    EXPECT_EQ(Area.GetListActiveImages()->Count(), 0);
    Load(1, 3);
    Load(2, 2);
    Area.SetColRowCount(2, 1, 1, 1, aldView);
    // With nothing selected, the active image alone counts; a selection also reaches images that
    // are not on view.
    EXPECT_EQ(Area.GetListActiveImages()->Count(), 1);
    Area.SelectAllImages(true);
    EXPECT_EQ(Area.GetListActiveImages()->Count(), 5);
    Area.SelectVisibleImages();
    EXPECT_EQ(Area.GetListActiveImages()->Count(), 2);
    Area.SelectAllImages(false);
    EXPECT_EQ(Area.GetListActiveImages()->Count(), 1);
}

TEST_F(ViewingArea, PanelsFillTheAreaAndTheirGapsCanBeMoved)
{
    Area.SetColRowCount(2, 2, 1, 1, aldNone);
    const auto place = [&](int i) { return Area.ImagePanels()[static_cast<std::size_t>(i)]->geometry(); };
    // The area is 800 by 602 with gaps of 2, hence (800 - 2) / 2 = 399 and (602 - 2) / 2 = 300.
    EXPECT_EQ(place(0), QRect(0, 0, 399, 300));
    EXPECT_EQ(place(3), QRect(401, 302, 399, 300));

    Window.activateWindow();
    ASSERT_TRUE(QTest::qWaitForWindowActive(&Window));
    const auto drag = [&](QPoint from, QPoint to) {
        Window.Move(Area, from);
        Window.Drag(Area, from, {to}, Qt::LeftButton);
    };
    drag({397, 100}, {497, 150});
    EXPECT_EQ(place(0), QRect(0, 0, 499, 300));
    EXPECT_EQ(place(3), QRect(501, 302, 299, 300));
    drag({100, 303}, {900, 203});
    EXPECT_EQ(place(0), QRect(0, 0, 499, 200));
    // Where the gaps cross, both are held. The height drops by 100, but the width would be 499 -
    // 490 = 9, so that move is refused outright and does not stop at 20.
    drag({500, 201}, {10, 101});
    EXPECT_EQ(place(0), QRect(0, 0, 499, 100)) << "no panel gets narrower than 20 pixels";
    drag({300, 50}, {200, 50});
    EXPECT_EQ(place(0), QRect(0, 0, 499, 100));
}
