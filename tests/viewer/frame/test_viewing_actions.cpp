/*
 * Checks how the viewing actions switch one another on and off when three panels are open. The
 * fixture opens a study, lays out three panels side by side and activates the middle one; the
 * tests then trigger actions and read their checked and enabled states together with the state of
 * the panels.
 */
#include "viewer/viewer_window.h"

namespace {

// The sample study: a scout, slices and a radiograph.
class ViewingActions : public ViewerWindow {
protected:
    void OpenThreePanels()
    {
        Open(6);
        WaitForImages();
        // Three columns and one row of panels, each with a single image.
        Area().SetColRowCount(3, 1, 1, 1, aldView);
        Area().ImagePanels()[1]->SetActive(true);
    }
    TfrmPanelImageAll &Area() const { return Frame().ImagesPanel(); }
    QAction &Action(TViewerAction action) const { return Frame().Actions()[action]; }
};

} // namespace

TEST_F(ViewingActions, SynchronousScrollingStartsWithItsSecondPress)
{
    OpenThreePanels();
    QAction &action = Action(actSinchroScroll);
    // The 3D cursor is turned on first so that the second press of synchronous scrolling has
    // something to switch off.
    Action(act3DCursor).trigger();
    EXPECT_TRUE(Panel().View3DCursor());
    action.trigger();
    EXPECT_FALSE(action.isChecked());
    action.trigger();
    EXPECT_TRUE(action.isChecked());
    EXPECT_FALSE(Action(act3DCursor).isChecked());
    EXPECT_FALSE(Panel().View3DCursor());
    // The third press switches scrolling off. The fourth is a first press again and therefore does
    // not switch it on.
    action.trigger();
    EXPECT_FALSE(action.isChecked());
    action.trigger();
    EXPECT_FALSE(action.isChecked()) << "the cycle begins anew";
}

TEST_F(ViewingActions, SectorViewingSwitchesOffWhatLinksThePanels)
{
    OpenThreePanels();
    // Synchronous scrolling is listed twice because its second press starts it. That switches the
    // 3D cursor off, so the cursor is triggered once more below.
    for (const TViewerAction action : {actSliceLine, act3DCursor, actSinchroScroll, actSinchroScroll})
        Action(action).trigger();
    Action(act3DCursor).trigger();
    const QString hint = Action(actSetPanelsRowCol).toolTip();
    const auto disabled = {actSetImagesRowCol, actSliceLine, actSinchroScroll,
                           act3DCursor,        actRotate90,  actMirror,
                           actPrimaryImage,    actMPR,       actExportDICOMServer};
    Action(actSectorViewing).trigger();
    EXPECT_TRUE(Area().SectorViewing());
    // The tooltip changes while sectors are viewed and must come back unchanged afterwards.
    EXPECT_NE(Action(actSetPanelsRowCol).toolTip(), hint);
    // Being disabled is not enough: an action left checked would show a link between panels that
    // no longer works.
    for (const TViewerAction action : disabled) {
        EXPECT_FALSE(Action(action).isEnabled()) << action;
        EXPECT_FALSE(Action(action).isChecked()) << action;
    }
    Action(actSectorViewing).trigger();
    EXPECT_FALSE(Area().SectorViewing());
    EXPECT_EQ(Area().ImagePanels().size(), 3U);
    EXPECT_EQ(Action(actSetPanelsRowCol).toolTip(), hint);
    for (const TViewerAction action : disabled)
        EXPECT_TRUE(Action(action).isEnabled()) << action;

    // Reconstruction and sector viewing exclude each other, so each is unavailable while the other
    // is on. Leaving reconstruction must bring the three panels back.
    Action(actMPR).trigger();
    ASSERT_TRUE(Area().HasMPR());
    EXPECT_FALSE(Action(actSectorViewing).isEnabled());
    EXPECT_FALSE(Action(act3DCursor).isEnabled());
    Action(actMPR).trigger();
    EXPECT_TRUE(Action(actSectorViewing).isEnabled());
    EXPECT_EQ(Area().ImagePanels().size(), 3U);

    // Without images there is nothing for these actions to work on.
    Area().ClearPanelAll();
    EXPECT_FALSE(Action(actSectorViewing).isEnabled());
    EXPECT_FALSE(Action(actRotate90).isEnabled());
}
