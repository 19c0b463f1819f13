/*
 * Checks the strip of thumbnails beside the images against the frame's list of series, and the
 * ways in which it puts a series into a panel. Changes made directly to the image list reach the
 * strip through ImageListChanged(), so the tests call that first and compare afterwards. The
 * remaining tests cover clicking, dragging, folding, hiding and moving the strip.
 */
#include "viewer/made_images.h"
#include "viewer/viewer_window.h"

#include "support/dialog_answers.h"
#include "support/input.h"
#include "viewer/frame/actions/image_numbers.h"
#include "viewer/frame/series_strip/select_serii.h"

#include <QDialog>
#include <QLineEdit>
#include <QMenu>
#include <QToolButton>

namespace {

// The sample study: a scout, slices and a radiograph.
class SeriesStrip : public ViewerWindow {
protected:
    void SetUp() override
    {
        Open(6);
        WaitForImages();
        // Two image panels are laid out and the first is made active. A click on a thumbnail fills
        // the active one, and the second shows whether other panels are left alone.
        Area().SetColRowCount(2, 1, 1, 1, aldView);
        Area().ImagePanels()[0]->SetActive(true);
    }

    // Returns the panels of one type in the order of the frame's children. isHidden() tells only
    // whether the widget itself was hidden, so a panel within a hidden parent still counts.
    template <class T>
    std::vector<T *> Find() const
    {
        std::vector<T *> found;
        for (QWidget *child : Frame().findChildren<QWidget *>())
            if (auto *const panel = dynamic_cast<T *>(child); panel && !panel->isHidden())
                found.push_back(panel);
        return found;
    }
    std::vector<TSeriesPanel *> Series() const { return Find<TSeriesPanel>(); }
    // Needs a strip that is not hidden, as it takes the first one found.
    TfrmSelectSeriiNew &Strip() const { return *Find<TfrmSelectSeriiNew>().front(); }
    TfrmPanelImageAll &Area() const { return Frame().ImagesPanel(); }
    int SeriesIn(int panel) const
    {
        return Area().ImagePanels()[panel]->ImageView(0)->IsobrView()->SeriesID();
    }
    // Compares number, order and image counts of the thumbnails with the list. Replaced panels may
    // still wait for deleteLater(), which processEvents() alone can leave undone, so those
    // deletions are sent first. The ASSERT leaves only this helper, and the calling test goes on.
    void ExpectTheList() const
    {
        QCoreApplication::processEvents();
        QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
        TSeriesList &list = Frame().Images().SeriesList();
        const auto series = Series();
        ASSERT_EQ(series.size(), static_cast<std::size_t>(list.Count()));
        for (int i = 0; i < list.Count(); ++i) {
            EXPECT_EQ(series[i]->SeriesID(), list.GetSeriesItem(i)->SeriesID());
            EXPECT_EQ(series[i]->ImagePanel().IsobrListPanel().Count(), list.GetSeriesItem(i)->IsobrCount());
        }
    }
    static TImageView &Thumbnail(const TSeriesPanel &series) { return *series.ImagePanel().ImageView(0); }
};

} // namespace

TEST_F(SeriesStrip, ShowsEverySeriesOnceInTheirOrder)
{
    ExpectTheList();
    const std::size_t studyCount = Find<TStudyPanel>().size();
    TImagesProtocolData2 data;
    data.PatientName = "Другой";
    // The image comes from another patient's study, so it must get a study panel of its own at the
    // end, holding just its one series.
    const auto other = std::make_shared<TProtocolItem>(data, 9);
    const auto image = TMadeImage{.NumberSerii = 1}(Frame().Images().FindAddProtocol(other));
    ASSERT_TRUE(Frame().ImportIsobr(image));
    Frame().ImageListChanged();
    QCoreApplication::processEvents();
    const auto studies = Find<TStudyPanel>();
    ASSERT_EQ(studies.size(), studyCount + 1);
    ASSERT_EQ(studies.back()->Series().size(), 1U);
    EXPECT_EQ(Thumbnail(*studies.back()->Series()[0]).IsobrView(), image);
    EXPECT_EQ(studies.back()->Protocol(), image->Protocol());
}

TEST_F(SeriesStrip, LosesASeriesWithItsLastImage)
{
    const std::size_t count = Series().size();
    // The number is kept and not the panel, because the panel goes away with its series.
    const int last = Series().back()->SeriesID();
    for (const IIsobr &image : Frame().Images().Images())
        if (image->SeriesID() == last)
            Frame().Images().DeleteIsobr(image);
    Frame().ImageListChanged();
    ExpectTheList();
    EXPECT_EQ(Series().size(), count - 1);
}

TEST_F(SeriesStrip, FollowsNewNumbers)
{
    const std::size_t count = Series().size();
    const IIsobr image = Area().ActiveImage()->IsobrView();
    image->SetIsSavedBD(false);
    WhenAsked([](QWidget &dialog) {
        // The dialog takes the series number before the slash and the image number after it, so
        // the image moves to series 77.
        dialog.findChild<QLineEdit *>()->setText("77/1");
        static_cast<QDialog &>(dialog).accept();
    });
    ChangeImageNumbers(Area());
    ASSERT_EQ(image->DataID().NumberSerii, 77);
    ExpectTheList();
    // Series 77 is new, but the old series disappears if this was its only image. The number of
    // series therefore grows by one or stays the same.
    EXPECT_GE(Series().size(), count);
}

TEST_F(SeriesStrip, KeepsSmallPicturesAlone)
{
    const TSeriesPanel &last = *Series().back();
    const IIsobr image = Thumbnail(last).IsobrView();
    // The series must not be open in the first panel, since the test is about pixels that only the
    // thumbnail has needed.
    ASSERT_NE(SeriesIn(0), last.SeriesID());
    const auto isBright = [&] {
        const QImage picture = Thumbnail(last).grab().toImage();
        return picture.pixelColor(picture.rect().center()).lightness() > 20;
    };
    EXPECT_TRUE(QTest::qWaitFor(isBright));
    // The full pixels are no longer held once the thumbnail has been drawn. The repaint that
    // follows must still give a bright centre, so the small picture has to be kept apart from
    // them.
    EXPECT_FALSE(image->BitsPtr());
    Thumbnail(last).RepaintImage();
    EXPECT_TRUE(isBright()) << "until it is drawn anew";
}

TEST(HeadInfo, ItsOwnWidthShowsEveryLetter)
{
    QWidget panel;
    for (int size = 12; size < 24; ++size) {
        QFont font("Verdana");
        font.setPixelSize(size);
        panel.setFont(font);
        THeadInfo info(panel);
        for (const char *line : {"Образцова М. П.\n21.07.1968", "Ким А.\n01.01.2000", "Серий: 2"}) {
            // The line break turns into a space when the text is on one row. At the width the head
            // asks for, nothing may be cut off with an ellipsis and the height must be that of a
            // single row.
            info.SetLines({line});
            const QString whole = QString(line).replace('\n', ' ');
            EXPECT_EQ(panel.fontMetrics().elidedText(whole, Qt::ElideRight, info.Width()), whole) << size;
            EXPECT_EQ(info.Height(info.Width()), panel.fontMetrics().height()) << size;
        }
    }
}

TEST_F(SeriesStrip, AClickAndADragShowTheSeries)
{
    TSeriesPanel &last = *Series().back();
    TImageView &thumbnail = Thumbnail(last);
    ASSERT_NE(SeriesIn(0), last.SeriesID());
    const int second = SeriesIn(1);

    // The right button must not change the panel.
    ClickMouse(thumbnail, {10, 10}, Qt::RightButton);
    EXPECT_NE(SeriesIn(0), last.SeriesID());
    SendMouse(thumbnail, QEvent::MouseButtonPress, {10, 10});
    // The pointer slips 3 pixels each way between press and release, and this still has to count
    // as a click.
    SendMouse(thumbnail, QEvent::MouseMove, {13, 7});
    SendMouse(thumbnail, QEvent::MouseButtonRelease, {13, 7});
    EXPECT_EQ(SeriesIn(0), last.SeriesID());
    EXPECT_EQ(SeriesIn(1), second);

    // The move and the release go to the thumbnail that was pressed, even when the pointer is
    // elsewhere. The place on the screen is therefore turned into that thumbnail's coordinates,
    // which may lie outside it.
    const auto dragTo = [&](TSeriesPanel &series, QPoint screenPos) {
        TImageView &from = Thumbnail(series);
        const QPoint to = from.mapFromGlobal(screenPos);
        SendMouse(from, QEvent::MouseButtonPress, {10, 10});
        SendMouse(from, QEvent::MouseMove, to);
        SendMouse(from, QEvent::MouseButtonRelease, to);
    };
    TSeriesPanel &first = *Series().front();
    TPanelImage &target = *Area().ImagePanels()[1];
    dragTo(first, target.mapToGlobal(target.rect().center()));
    EXPECT_EQ(SeriesIn(1), first.SeriesID());
    EXPECT_EQ(SeriesIn(0), last.SeriesID());
    // This point is above and to the left of the window, where there is no panel to take the
    // series.
    dragTo(last, Window->mapToGlobal(QPoint(-50, -50)));
    EXPECT_EQ(SeriesIn(1), first.SeriesID()) << "dropped beside the panels";
}

TEST_F(SeriesStrip, MarksTheSeriesOfTheActiveImage)
{
    for (const TPanelImage *panel : Area().ImagePanels()) {
        panel->ImageView(0)->SetActive(true);
        for (const TSeriesPanel *series : Series())
            EXPECT_EQ(series->ImagePanel().Active(),
                      series->SeriesID() == panel->ImageView(0)->IsobrView()->SeriesID());
    }
}

TEST_F(SeriesStrip, ShowsThePatientsNameAboveTheFirstSeries)
{
    const TStudyPanel &study = *Find<TStudyPanel>().front();
    // Putting a series into the panel makes the strip scroll to it. The result is the top of the
    // study panel as seen from the strip, negative when it has been scrolled out at the top.
    const auto show = [&](const TSeriesPanel &series) {
        Area().ImagePanels()[0]->AssignImageList(Frame().Images(), {series.SeriesID()}, false);
        return study.mapTo(&Strip(), QPoint()).y();
    };
    for (int height = 600; height > 250; height -= 35) {
        Window->resize(900, height);
        QCoreApplication::processEvents();
        // The last series is shown first so that the strip really is scrolled. Returning to the
        // first series must then bring back the very top, where the name is, at each window height
        // from 600 down to 285.
        ASSERT_LT(show(*study.Series().back()), 0);
        EXPECT_EQ(show(*study.Series().front()), 0) << height;
    }
}

TEST_F(SeriesStrip, TheMenuOfAnImageHidesIt)
{
    QMenu &menu = *Frame().GetSelectPopupMenu(&Panel());
    const auto items = menu.actions();
    QAction &item = **std::ranges::find(items, QString("Панель серий изображений"), &QAction::text);
    // popup() returns at once, unlike exec(), so the test can use the item while the menu is open.
    // The menu is opened again after each change because the item's mark is read then.
    menu.popup({});
    EXPECT_TRUE(item.isChecked());
    item.trigger();
    menu.close();
    EXPECT_TRUE(Find<TfrmSelectSeriiNew>().empty());
    menu.popup({});
    EXPECT_FALSE(item.isChecked());
    item.trigger();
    menu.close();
    EXPECT_FALSE(Find<TfrmSelectSeriiNew>().empty());
}

TEST_F(SeriesStrip, FoldsItsStudies)
{
    const TStudyPanel &study = *Find<TStudyPanel>().front();
    const int height = study.height();
    auto *const fold = study.findChild<QToolButton *>("FShowSeriesButton");
    fold->click();
    for (const TSeriesPanel *series : study.Series())
        EXPECT_TRUE(series->isHidden());
    EXPECT_LT(study.height(), height / 2);
    fold->click();
    EXPECT_EQ(study.height(), height);

    // The button puts the whole study into the active panel, so its image count is the sum over
    // the study's series.
    study.findChild<QToolButton *>("FLoadStudy")->click();
    int images = 0;
    for (const TSeriesPanel *series : study.Series())
        images += series->ImagePanel().IsobrListPanel().Count();
    EXPECT_EQ(Panel().IsobrListPanel().Count(), images);
}

TEST_F(SeriesStrip, HidesWhileAViewModeNeedsTheRoom)
{
    const TViewerActions &actions = Frame().Actions();
    actions[actSectorViewing].trigger();
    EXPECT_TRUE(Find<TfrmSelectSeriiNew>().empty());
    EXPECT_FALSE(actions[actSelectSerii].isEnabled());
    actions[actSectorViewing].trigger();
    EXPECT_FALSE(Find<TfrmSelectSeriiNew>().empty());
    // Now the strip is hidden by its own action before the mode begins. Leaving the mode must not
    // bring it back, unlike the first time.
    actions[actSelectSerii].trigger();
    actions[actSectorViewing].trigger();
    actions[actSectorViewing].trigger();
    EXPECT_TRUE(Find<TfrmSelectSeriiNew>().empty()) << "as the user left it";
}

TEST_F(SeriesStrip, LiesAlongAnySide)
{
    const auto moveTo = [&](const char *caption) {
        for (QAction *action : Strip().actions().front()->menu()->actions())
            if (action->text() == caption)
                action->trigger();
        QCoreApplication::processEvents();
    };
    // The step from the first thumbnail to the second: along X only when the strip lies below, and
    // down Y when it stands at a side.
    const auto series = [&] {
        return Series()[1]->mapTo(&Strip(), QPoint()) - Series()[0]->mapTo(&Strip(), QPoint());
    };
    moveTo("снизу");
    EXPECT_GT(Strip().width(), Strip().height());
    EXPECT_GT(series().x(), 0);
    EXPECT_EQ(series().y(), 0);
    for (const TSeriesPanel *panel : Series()) {
        const TImageView &view = Thumbnail(*panel);
        EXPECT_NEAR(view.width(), view.height(), 1);
        // No thumbnail may stick out of the widget that holds it.
        EXPECT_TRUE(panel->parentWidget()->rect().contains(panel->geometry()));
    }
    moveTo("справа");
    EXPECT_GT(series().y(), 0);
    EXPECT_GT(Strip().mapTo(&Frame(), QPoint()).x(), Area().mapTo(&Frame(), QPoint()).x());
    for (const TSeriesPanel *panel : Series())
        EXPECT_NEAR(Thumbnail(*panel).width(), Thumbnail(*panel).height(), 1);
    moveTo("слева");
}
