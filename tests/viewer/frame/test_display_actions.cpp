/*
 * Opens a viewer window with images, works its actions, keys and series menu as a user would, and
 * reads the result from the view, the panel and the image list. Covered are the window presets on
 * the digit keys, the tool on the left mouse button, the splitting of a series into phases and the
 * slice thickness of a volume. Tests of the splitting add their own series to the list first and
 * then bring it into the panel. Answers to dialogs are registered before the action that opens
 * them, because trigger does not return until the dialog is closed.
 */
#include "viewer/viewer_window.h"

#include "dicom/dataset.h"
#include "support/dialog_answers.h"
#include "viewer/frame/actions/series_phases.h"
#include "viewer/frame/buttons/slice_thickness_box.h"
#include "viewer/made_images.h"

#include <QLineEdit>
#include <QMenu>

#include <atomic>
#include <set>

namespace {

class DisplayActions : public ViewerWindow {
protected:
    void SetUp() override
    {
        Open(5);
        WaitForImages();
    }

    QAction &Action(TViewerAction action) const { return Frame().Actions()[action]; }
    TIsobrList &Images() const { return Frame().Images(); }
    QStringList SeriesItems() const
    {
        QMenu &menu = *Frame().GetSelectPopupMenu(&Panel());
        // Announces the menu without popping it up, so that whatever fills it on opening runs.
        Q_EMIT menu.aboutToShow();
        QStringList result;
        for (const QAction *item : menu.actions())
            result += item->text();
        // Keeps the entries below the one for all series. If that entry is missing, indexOf gives
        // -1 and the whole menu is returned.
        return result.mid(result.indexOf("Все серии") + 1);
    }
    // Picks the first entry containing the text and does not announce the menu itself, so
    // SeriesItems is called beforehand to bring the entries up to date.
    void ChooseSeries(const QString &text) const
    {
        for (QAction *item : Frame().GetSelectPopupMenu(&Panel())->actions())
            if (item->text().contains(text))
                return item->trigger();
        FAIL() << text.toStdString();
    }
};

std::string Acquisition(TIsobr &image)
{
    // In DICOM this element is the Acquisition Number.
    return image.DicomDataset()->Attributes().GetItem(0x0020, 0x0012)->GetAsString();
}

} // namespace

TEST_F(DisplayActions, DigitsChooseTheWindowsOfTheMenu)
{
    // Stored windows are removed first so that the one added below is the only preset and gets the
    // key 2.
    for (const auto &window : DataModule.LexemIMG().GetLexemImgList(0, lgWindows))
        DataModule.LexemIMG().DeleteLexemImg(0, lgWindows, window.LexemText);
    const auto presets = DataModule.LexemIMG().GetWindowWidthCenterDataList().size();
    DataModule.LexemIMG().SaveLexemImg(0, lgWindows, {"Лёгкие & рёбра", 1500, -600});
    ASSERT_EQ(presets, 0U);
    // Read before a key is pressed, as this is the width that key 0 has to bring back.
    const int width = View().IsobrData()->WindowWidth;
    const auto press = [&](Qt::Key key) {
        QTest::keyClick(&Frame(), key);
        return std::pair(View().IsobrData()->WindowWidth, View().IsobrData()->WindowCenter);
    };
    EXPECT_EQ(press(Qt::Key_2), std::pair(1500, -600));
    EXPECT_EQ(press(Qt::Key_3), std::pair(1500, -600)) << "no window has that key";
    EXPECT_EQ(press(Qt::Key_0).first, width);
    // The ampersand must be doubled in the menu, where Qt would otherwise take a single one as the
    // mark of a shortcut letter.
    EXPECT_EQ(Action(actJarkContrastChange).menu()->actions().back()->text(), "Лёгкие && рёбра - 2");
}

TEST_F(DisplayActions, OneToolHasTheLeftButton)
{
    const auto mode = [&] {
        TMouseButtonEventMode left = bmModeNone, right = bmModeNone;
        TViewMouseEvent event;
        Frame().GetMouseDownEvent(&Panel(), left, right, event);
        return left;
    };
    EXPECT_EQ(mode(), bmModeNone);
    Action(actZoom).trigger();
    EXPECT_EQ(mode(), bmZoom);
    Action(actJarkContrastChange).trigger();
    EXPECT_EQ(mode(), bmWindowWidthCenter);
    // Choosing the line measurement takes the button away from the contrast tool, and the reported
    // mode falls back to bmModeNone.
    Action(actIsmerLine).trigger();
    EXPECT_EQ(mode(), bmModeNone);
}

TEST_F(DisplayActions, SeriesTakenSeveralTimesIsSplitByAcquisition)
{
    // The table has moved a little between the passes.
    const double shift[] = {0, 0.0002, -0.0002};
    int number = 0;
    for (const int acquisition : {1, 2, 3})
        for (const double location : {10.0, 12.0, 14.0, 16.0}) {
            TMadeImage image{"CT", 77, ++number};
            // The index changes with image and pass. In pass 1 image 1 has (1 + 1) % 3 = 2 and
            // lies at 9.9998, while in pass 2 image 5 has (5 + 2) % 3 = 1 and lies at 10.0002.
            // Both must count as one place, since the slices are 2 apart.
            image.Position = {0, 0, location + shift[(number + acquisition) % 3]};
            image.Elements = {{0x00200012, std::to_string(acquisition)}};
            Images().AddNewIsobr(image(Images().ProtocolCurr()), false, 0);
        }
    // One of the first pass, as it comes back when it was measured in its phase and saved.
    TMadeImage measured{"CT", 77, 2};
    measured.Position = {0, 0, 12};
    measured.Elements = {{0x00200012, "1"}};
    Images().AddNewIsobr(measured(Images().ProtocolCurr()), false, 0);
    EXPECT_EQ(SeriesItems().filter("  77:  ").size(), 1);
    ChooseSeries("  77:  ");
    // Three passes of four slices and the repeated image make 13.
    ASSERT_EQ(Panel().IsobrListPanel().Count(), 13);
    Action(actSeriiPhase).trigger();

    // The entry that was there before, and one more for each of the three phases.
    EXPECT_EQ(SeriesItems().filter("  77:  ").size(), 4);
    for (const int phase : {1, 2, 3}) {
        SeriesItems();
        ChooseSeries(QStringLiteral(" - phase %1").arg(phase));
        std::set<std::string> acquisitions;
        const int count = Panel().IsobrListPanel().Count();
        // The repeated image belongs to phase 1, which therefore has five images, and must not
        // open a phase of its own.
        EXPECT_EQ(count, phase == 1 ? 5 : 4);
        for (int i = 0; i < count; ++i)
            acquisitions.insert(Acquisition(*Panel().IsobrListPanel().Items(i)->Isobr));
        EXPECT_EQ(acquisitions, std::set{std::to_string(phase)});
    }

    QString message;
    WhenTold([&](QWidget &dialog) {
        message = dialog.findChild<QLabel *>("Message")->text();
        Click(dialog, "OK");
    });
    // Splitting the series a second time must only tell the user that it is done already.
    Action(actSeriiPhase).trigger();
    EXPECT_EQ(message, "Cерия изображений № 77 уже разделена по фазам исследования.");
}

TEST_F(DisplayActions, AStoppedSplitLeavesNoCopiesInThePanel)
{
    struct THeldImage : TIsobr {
        IIsobr CloneIsobr() override
        {
            // Blocks the cloning thread for as long as the flag is true. The flag starts false, so
            // clones made before the test sets it are not held up.
            IsHeld.wait(true);
            return TIsobr::CloneIsobr();
        }
        std::atomic<bool> IsHeld = false;
    };
    std::shared_ptr<THeldImage> last;
    for (const int number : {1, 2, 3}) { // all in one place
        const auto slice = TMadeDicom{8, 8, 16}(std::vector<std::int16_t>(64));
        slice->Attributes().AddVariant(0x0008, 0x0060, "CT");
        last = std::make_shared<THeldImage>();
        last->LoadDicomImage(*slice);
        last->SetProtocol(Images().ProtocolCurr());
        last->SetDataID({77, number, EncodeDate(2019, 4, 3), {}});
        Images().AddNewIsobr(last, false, 0);
    }
    const std::vector<IIsobr> all = Images().Images();
    // The panel takes the whole list with the held image in front, so it is this image's series
    // that the action splits.
    Panel().AssignImageListAll(Images(), static_cast<int>(std::ranges::find(all, last) - all.begin()));
    ASSERT_EQ(View().IsobrView(), last);
    const int count = Images().Count();

    last->IsHeld = true;
    WhenAsked([&](QWidget &progress) {
        // The first two copies are in the list by now, while the third is stuck in CloneIsobr.
        EXPECT_TRUE(QTest::qWaitFor([&] { return Images().Count() == count + 2; }));
        Frame().ImageListChanged(); // as a picture does that arrives
        EXPECT_EQ(Panel().IsobrListPanel().Count(), count + 2);
        // Stop is pressed before the clone is released; the other way round, the split could
        // finish before it is stopped.
        ClickStop(progress);
        last->IsHeld = false;
        // Waking the waiter is enough only because the value was changed first: wait goes back to
        // sleep if it still reads true.
        last->IsHeld.notify_all();
    });
    Action(actSeriiPhase).trigger();
    EXPECT_EQ(Images().Count(), count);
    EXPECT_EQ(Panel().IsobrListPanel().Count(), count);
}

TEST_F(DisplayActions, FilmsOfOnePlaceAreNoPhases)
{
    std::vector<IIsobr> series;
    for (const int number : {1, 2})
        series.push_back(TMadeImage{.NumberIsobr = number, .Position = {0, 0, 10}}(Images().ProtocolCurr()));
    // Two images at one position count as two phases until they are marked as film.
    EXPECT_EQ(FindSeriesPhases(series).size(), 2);
    for (const IIsobr &film : series)
        film->SetIsKino(true);
    EXPECT_TRUE(FindSeriesPhases(series).empty());
}

TEST_F(DisplayActions, SlicesOfAVolumeGetTheChosenThickness)
{
    Panel().ScrollImages(1);
    TfrmPanelImageAll &panels = Frame().ImagesPanel();
    // The cast throws if the first combo box found in the frame is of another type.
    auto &box = dynamic_cast<TSliceThicknessBox &>(*Frame().findChild<QComboBox *>());
    EXPECT_TRUE(box.isHidden());
    Action(actMPR).trigger();
    ASSERT_TRUE(panels.HasMPR());
    EXPECT_FALSE(box.isHidden());
    EXPECT_FALSE(Action(actSerijaNext).isEnabled());
    // The thickness before one is chosen, to which the box returns on input that it cannot use.
    const double voxel = panels.SliceMPRThickness();

    const auto type = [&](const char *text) {
        box.setEditText(text);
        QTest::keyClick(box.lineEdit(), Qt::Key_Return);
        return panels.SliceMPRThickness();
    };
    // A decimal comma is accepted here and a decimal point further down.
    EXPECT_EQ(type("4,5"), 4.5);
    EXPECT_EQ(type("-3"), voxel);
    EXPECT_EQ(box.currentText(), "исходная");
    EXPECT_EQ(type("49.5"), 49.5);
    // One step adds 1, from 49.5 to 50.5, and the next press changes nothing more.
    QTest::keyClick(&Frame(), Qt::Key_Plus);
    EXPECT_EQ(panels.SliceMPRThickness(), 50.5);
    QTest::keyClick(&Frame(), Qt::Key_Plus);
    EXPECT_EQ(panels.SliceMPRThickness(), 50.5);
    type("1");
    // A step down from 1 would leave 0, so the thickness returns to that of the voxel.
    QTest::keyClick(&Frame(), Qt::Key_Minus);
    EXPECT_EQ(panels.SliceMPRThickness(), voxel);

    Action(actMPR).trigger();
    EXPECT_TRUE(box.isHidden());
    EXPECT_TRUE(Action(actSerijaNext).isEnabled());
}
