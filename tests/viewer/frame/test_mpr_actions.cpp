/*
 * Switches on reconstruction from slices, draws a line on one position of the coronary panel and
 * saves that plane as a new series of the study. One image is expected for each scroll position,
 * with the line only on its own. Then it leaves the mode and checks that the old position, the
 * series strip and the image UIDs are in order.
 */
#include "measure/regions/ismer_lists.h"
#include "viewer/frame/series_strip/select_serii.h"
#include "viewer/panels/scroll_bar.h"
#include "viewer/panels/viewing_area.h"
#include "viewer/viewer_window.h"

#include <set>

namespace {

class MPRActions : public ViewerWindow {};

} // namespace

TEST_F(MPRActions, PutAReconstructedSeriesIntoTheStudy)
{
    Open(6);
    WaitForImages();
    const TViewerActions &actions = Frame().Actions();
    TfrmPanelImageAll &panels = Frame().ImagesPanel();
    Panel().ScrollImages(0); // the scout has no neighbours
    actions[actMPR].trigger();
    EXPECT_FALSE(actions[actMPR].isChecked());
    EXPECT_FALSE(actions[actMPRSave].isVisible());

    Panel().ScrollImages(3);
    actions[actMPR].trigger();
    ASSERT_TRUE(panels.HasMPR());
    panels.GetPanelMPR(ptCoronary)->SetActive(true);
    // These are read while the coronary panel is active, so they describe its positions and not
    // the slices. Positions count from 0, which makes their number one more than the highest.
    const int loaded = Frame().Images().Count(), position = Panel().ScrollPos(),
              positions = Panel().ScrollBar().MaxActual() + 1;
    panels.GetPanelMPR(ptCoronary)
        ->Image()
        ->AddNewIsmerLine(std::make_shared<TIsmerLine>(TPoint{1, 2}, TPoint{30, 4}, 1));
    actions[actMPRSave].trigger();
    EXPECT_EQ(Frame().Images().Count(), loaded + positions);
    std::vector<int> slicesWithLine;
    for (const IIsobr &image : Frame().Images().Images())
        if (image->IsmerLineList().Count() > 0)
            slicesWithLine.push_back(image->DataID().NumberIsobr);
    // Saved images are numbered from 1, so a line drawn at position 7 belongs to image 8.
    EXPECT_EQ(slicesWithLine, std::vector{position + 1});
    EXPECT_EQ(Panel().ScrollPos(), position);

    actions[actMPR].trigger();
    EXPECT_FALSE(panels.HasMPR());
    EXPECT_EQ(Panel().ScrollPos(), 3);
    EXPECT_EQ(Panel().IsobrListPanel().Count(), loaded + positions);
    // Widgets given to deleteLater() would still be found as children, so their deletion is forced
    // before the series panels are counted.
    QCoreApplication::processEvents();
    QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
    const auto widgets = Frame().findChildren<QWidget *>();
    const auto isShownSeries = [](QWidget *child) {
        return !child->isHidden() && dynamic_cast<TSeriesPanel *>(child);
    };
    EXPECT_EQ(std::ranges::count_if(widgets, isShownSeries), Frame().Images().SeriesList().Count());
    std::set<QString> uids;
    for (const IIsobr &image : Frame().Images().Images()) {
        const TImgRef pixels(*image);
        EXPECT_TRUE(image->BitsPtr());
        uids.insert(image->SOPInstanceUID());
        // DICOM allows a UID 64 characters at most, and no two images may share one, which the
        // size of the set shows below.
        EXPECT_LE(image->SOPInstanceUID().size(), 64);
    }
    EXPECT_EQ(uids.size(), static_cast<std::size_t>(loaded + positions));
}
