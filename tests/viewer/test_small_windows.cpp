/*
 * Tests the viewer's small tool windows on the slices of a sample study: magnifier, filters, MPR
 * layouts, markers and the header list. The fixture shows the slices in the left of two panels and
 * leaves the right one for tests that need a second view. Tools are opened by triggering the
 * frame's actions and found again among the top-level windows, while modal dialogs get their
 * answer set up beforehand. Effects are judged by comparing the raw pixels of an image or what is
 * drawn on the screen.
 */
#include "foundation/dialog_layout.h"
#include "support/busy_image.h"
#include "support/dialog_answers.h"
#include "viewer/exchange/outside_imports.h"
#include "viewer/frame/actions/dicom_export_setup.h"
#include "viewer/frame/frame_settings.h"
#include "viewer/measuring/calibration.h"
#include "viewer/measuring/region_library.h"
#include "viewer/tools/calc_calcinat.h"
#include "viewer/viewer_window.h"
#include "viewer/windows/filter_window.h"
#include "viewer/windows/view_zoom.h"

#include <QBuffer>
#include <QComboBox>
#include <QPlainTextEdit>
#include <QToolButton>
#include <QWheelEvent>

namespace {

class SmallWindows : public ViewerWindow {
protected:
    void SetUp() override
    {
        // The settings are shared by the tests, so each one starts from the defaults.
        FrameSettings() = {};
        Open(6);
        WaitForImages();
        Area().SetColRowCount(2, 1, 1, 1, aldView);
        Area().ImagePanels()[0]->SetVisibleSerii(Frame().Images(), SlicesID());
        Area().ImagePanels()[0]->SetActive(true);
        QCoreApplication::processEvents();
    }

    TfrmPanelImageAll &Area() const { return Frame().ImagesPanel(); }
    QAction &Action(TViewerAction action) const { return Frame().Actions()[action]; }
    // Picks the series by a CT image numbered 3; -1 if there is none.
    int SlicesID() const
    {
        for (const IIsobr &image : Frame().Images().Images())
            if (image->CT_Modality() && image->DataID().NumberIsobr == 3)
                return image->SeriesID();
        return -1;
    }
    // Returns null once the window is gone, which the tests use to see that it closed. Ask again
    // after reopening, as the old pointer is then stale.
    template <class TWindow>
    TWindow *Find() const
    {
        for (QWidget *widget : QApplication::topLevelWidgets())
            if (auto *const window = dynamic_cast<TWindow *>(widget))
                return window;
        return nullptr;
    }
    void Press(QWidget &window, const QString &caption) const
    {
        for (auto *const button : window.findChildren<QPushButton *>())
            if (button->text() == caption)
                return button->click();
        FAIL() << caption.toStdString();
    }
    // Copies the pixels while the reference is held: the result is built before the reference is
    // released.
    static std::vector<std::uint8_t> Pixels(TIsobr &image)
    {
        const TImgRef reference(image);
        return {image.BitsPtr(), image.BitsPtr() + image.SizeIsobr()};
    }
};

// A delta of 120 is one notch of a usual wheel; 60 is half a notch.
void TurnWheel(QWidget &window, int delta, Qt::KeyboardModifiers keys = {})
{
    const QPointF pos(5, 5);
    QWheelEvent event(pos, window.mapToGlobal(pos), {}, {0, delta}, {}, keys, Qt::NoScrollPhase, false);
    QApplication::sendEvent(&window, &event);
}

} // namespace

TEST_F(SmallWindows, MagnifierShowsThePixelBeneathItsMiddle)
{
    Action(actLupa).trigger();
    auto *const magnifier = Find<TfrmViewZoom>();
    ASSERT_TRUE(magnifier);
    const QPoint middle(magnifier->width() / 2, magnifier->height() / 2);
    // The colour that the view itself draws at the point of the screen under the magnifier's
    // middle.
    const auto beneath = [&] {
        return View().grab().toImage().pixel(View().mapFromGlobal(magnifier->WindowCenterInScreen()));
    };
    Area().ImagePanels()[0]->SetShowInfoMode(0);
    magnifier->move(magnifier->pos() + QPoint(37, -21));
    EXPECT_EQ(magnifier->grab().toImage().pixel(middle), beneath());
    const QRgb before = beneath();
    Action(actSetNegativPositiv).trigger();
    EXPECT_NE(beneath(), before);
    // The magnifier must follow a change of the view without being moved.
    EXPECT_EQ(magnifier->grab().toImage().pixel(middle), beneath());

    // Its right edge now touches the left edge of the view, so its middle lies outside the images
    // and shows plain grey.
    magnifier->move(View().mapToGlobal(QPoint(0, 0)) - QPoint(magnifier->width(), 0));
    EXPECT_EQ(magnifier->grab().toImage().pixel(middle), 0xFF404040) << "beside the images";
    Action(actLupa).trigger();
    EXPECT_FALSE(Find<TfrmViewZoom>());
}

TEST_F(SmallWindows, MagnifierZoomsGrowsAndStaysSoForTheNextOne)
{
    Action(actLupa).trigger();
    auto *magnifier = Find<TfrmViewZoom>();
    magnifier->setGeometry(200, 200, 140, 140);
    TurnWheel(*magnifier, 120, Qt::ControlModifier);
    // The middle stays where it was: 200 + 140 / 2 = 270 and 202 + 136 / 2 = 270. The same holds
    // for the larger size below, 198 + 144 / 2.
    EXPECT_EQ(magnifier->geometry(), QRect(202, 202, 136, 136));
    magnifier->setGeometry(200, 200, 140, 140);
    TurnWheel(*magnifier, -120, Qt::AltModifier);
    EXPECT_EQ(magnifier->geometry(), QRect(198, 198, 144, 144));
    // Half notches add up: the first changes nothing yet, the second completes a step from 2 to
    // 1.75.
    TurnWheel(*magnifier, 60);
    EXPECT_EQ(magnifier->Zoom, 2);
    TurnWheel(*magnifier, 60);
    EXPECT_EQ(magnifier->Zoom, 1.75);
    // The steps stop at the limits, 0.01 below and 64 above, instead of passing them.
    magnifier->Zoom = 0.011;
    TurnWheel(*magnifier, 120);
    EXPECT_EQ(magnifier->Zoom, 0.01);
    magnifier->Zoom = 64;
    TurnWheel(*magnifier, -120);
    EXPECT_EQ(magnifier->Zoom, 64);

    // Closes the magnifier and opens a new one, which has to take over the last size and zoom.
    Action(actLupa).trigger();
    Action(actLupa).trigger();
    magnifier = Find<TfrmViewZoom>();
    EXPECT_EQ(magnifier->size(), QSize(144, 144));
    EXPECT_EQ(magnifier->Zoom, 64);
}

TEST_F(SmallWindows, MagnifierHasAWindowOfItsOwn)
{
    Action(actLupa).trigger();
    auto *const magnifier = Find<TfrmViewZoom>();
    magnifier->grab();
    const int viewWidth = View().IsobrData()->WindowWidth;
    EXPECT_EQ(magnifier->WindowWidth, viewWidth);
    const auto drag = [&](int width, int level, QPoint to) {
        magnifier->WindowWidth = width;
        magnifier->WindowLevel = level;
        QTest::mousePress(magnifier, Qt::LeftButton, {}, {20, 20});
        // Built by hand, because QTest::mouseMove() cannot say which buttons are held, and the
        // drag needs both.
        QMouseEvent move(QEvent::MouseMove, to, magnifier->mapToGlobal(to), Qt::NoButton,
                         Qt::LeftButton | Qt::RightButton, {});
        QApplication::sendEvent(magnifier, &move);
        QTest::mouseRelease(magnifier, Qt::LeftButton, {}, to);
        return std::pair(magnifier->WindowWidth, magnifier->WindowLevel);
    };
    // Ten pixels to the right narrow the window, but not below 2.
    EXPECT_EQ(drag(3, 0, {30, 20}), std::pair(2, 0));
    // From (20, 20) this is 3 to the left and 4 down: the width grows by 6, from 2500 to 2506, and
    // the level by 4, from -1500 to -1496.
    EXPECT_EQ(drag(2500, -1500, {17, 24}), std::pair(2506, -1496));
    // Dragging in the magnifier must not touch the window of the image itself.
    EXPECT_EQ(View().IsobrData()->WindowWidth, viewWidth);
}

TEST_F(SmallWindows, FiltersAreTakenBackOneStep)
{
    const IIsobr image = View().IsobrView();
    const auto original = Pixels(*image);
    Action(actFiltr).trigger();
    auto *const filters = Find<TfrmFiltr>();
    ASSERT_TRUE(filters);
    // Nothing has been filtered yet, so going back must leave the pixels alone.
    Press(*filters, "Возврат");
    EXPECT_EQ(Pixels(*image), original);
    Press(*filters, "Сглаж. 1");
    const auto once = Pixels(*image);
    EXPECT_NE(once, original);
    Press(*filters, "Сглаж. 1");
    EXPECT_NE(Pixels(*image), once);
    // Takes back the second smoothing and keeps the first, so the image still counts as modified.
    Press(*filters, "Возврат");
    EXPECT_EQ(Pixels(*image), once);
    EXPECT_TRUE(image->Modified());
    Press(*filters, "Исходное");
    EXPECT_EQ(Pixels(*image), original);
    // After the return to the original no step is left to take back; the filtered pixels must not
    // reappear.
    Press(*filters, "Возврат");
    EXPECT_EQ(Pixels(*image), original);
    Press(*filters, "Выход");
    QCoreApplication::processEvents();
    // Lets the closed window be destroyed, since the action is checked for as long as the tool is
    // open.
    QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
    EXPECT_FALSE(Action(actFiltr).isChecked());
}

TEST_F(SmallWindows, FiltersOfAnImageThatWasMirroredSinceThenStay)
{
    const IIsobr image = View().IsobrView();
    Action(actFiltr).trigger();
    Press(*Find<TfrmFiltr>(), "Диффер. 1");
    Area().ActivePanel()->MirrorImages(mrX);
    const auto mirrored = Pixels(*image);
    // The step back would bring pixels from before the mirroring into a mirrored image, so it must
    // do nothing here.
    Press(*Find<TfrmFiltr>(), "Возврат");
    EXPECT_EQ(Pixels(*image), mirrored);
    Area().ActivePanel()->MirrorImages(mrX);
    Press(*Find<TfrmFiltr>(), "Возврат");
    EXPECT_NE(Pixels(*image), mirrored);
}

TEST_F(SmallWindows, EachSelectedImageIsFilteredOnceWhateverPanelsShowIt)
{
    const IIsobr image = View().IsobrView();
    Action(actFiltr).trigger();
    Press(*Find<TfrmFiltr>(), "Сглаж. 2");
    // The reference result: one pass, with the image shown in one panel.
    const auto once = Pixels(*image);
    Press(*Find<TfrmFiltr>(), "Возврат");
    // Now both panels show the same series. Filtering panel by panel would smooth the image twice
    // and differ from the single pass.
    Area().ImagePanels()[1]->SetVisibleSerii(Frame().Images(), SlicesID());
    Area().SelectAllImages(true);
    Press(*Find<TfrmFiltr>(), "Сглаж. 2");
    EXPECT_EQ(Pixels(*image), once);
}

TEST_F(SmallWindows, AStoppedFilterLeavesAllImagesAsTheyWere)
{
    Action(actFiltr).trigger();
    Area().SelectAllImages(true);
    const std::vector<IIsobr> images = Area().GetListActiveImages()->Images();
    // Leaves at least one image on each side of the busy one.
    ASSERT_GT(images.size(), 2);
    std::vector<std::vector<std::uint8_t>> before;
    for (const IIsobr &image : images) {
        before.push_back(Pixels(*image));
        // Cleared so that a flag left behind by the stopped filter would show.
        image->SetModified(false);
    }
    // Keeps the filter from finishing, so that its progress window appears and can be stopped. By
    // then the first image may already have been filtered, and it must be restored too.
    const TBusyImage busy(*images[1]);
    bool stopped = false;
    WhenAsked([&stopped](QWidget &progress) {
        ClickStop(progress);
        stopped = true;
    });
    Press(*Find<TfrmFiltr>(), "Сглаж. 1");
    // Without this the test would also pass if the filter had never begun.
    EXPECT_TRUE(stopped);
    for (std::size_t i = 0; i < images.size(); ++i) {
        EXPECT_EQ(Pixels(*images[i]), before[i]);
        EXPECT_FALSE(images[i]->Modified());
    }
}

TEST_F(SmallWindows, MPRClosesTheFiltersAndOffersItsOwnLayouts)
{
    Action(actFiltr).trigger();
    Action(actMPR).trigger();
    ASSERT_TRUE(Area().HasMPR());
    EXPECT_FALSE(Find<TfrmFiltr>());
    const auto choose = [&](const std::function<void(QWidget &)> &answer) {
        // The trigger does not return while the popup is open, so the answer is queued first and
        // runs inside the popup's own loop.
        QTimer::singleShot(0, qApp, [answer] { answer(*QApplication::activePopupWidget()); });
        Action(actSetPanelsRowCol).trigger();
        return Area().SaveMPRViewMode();
    };
    const auto click = [](int mode) {
        return [mode](QWidget &popup) {
            // The popup is taken as six rows of equal height, and the click goes to the middle of
            // one: mode 4 at 9/12 of the height, mode 0 at 1/12.
            QTest::mouseClick(&popup, Qt::LeftButton, {}, {10, popup.height() * (2 * mode + 1) / 12});
        };
    };
    EXPECT_EQ(choose(click(4)), 4);
    // Escape keeps the layout chosen before.
    EXPECT_EQ(choose([](QWidget &popup) { QTest::keyClick(&popup, Qt::Key_Escape); }), 4);
    EXPECT_EQ(choose(click(0)), 0);
    Action(actMPR).trigger();
    EXPECT_TRUE(Action(actFiltr).isEnabled());
}

// Beside the buttons that a desktop puts into the title bar.
TEST_F(SmallWindows, HaveRoomForTheirTitles)
{
    const auto expectRoom = [](const QWidget &window) {
        EXPECT_GE(window.width(), MinimumCaptionedWidth(window)) << window.windowTitle().toStdString();
    };
    TfrmKalibr calibration(Window, {});
    TfrmCalcCalcinatSetup calcifications(Window, Area());
    TfrmOblIsobr regions(DataModule.LexemIMG(), 0);
    // The list's type is spelled out because the three pointers differ in type and none could be
    // deduced.
    for (QWidget *window : std::initializer_list<QWidget *>{&calibration, &calcifications, &regions}) {
        window->show();
        expectRoom(*window);
    }
    // This dialog is modal and cannot be shown like the others, so it is measured from its answer.
    WhenAsked([&](QWidget &dialog) {
        expectRoom(dialog);
        dialog.close();
    });
    SetUpDicomExport(*Window);
}

TEST_F(SmallWindows, MarkerIsStoredForTheDepartmentAndSetOnTheImage)
{
    TLexemImages &lexems = DataModule.LexemIMG();
    const IIsobr marked = View().IsobrView();
    // Markers are listed by department, so the list is read for the one that the study belongs to.
    const int department = marked->Protocol()->ProtocolData().StudyOtdelID;
    WhenAsked([&](QWidget &dialog) {
        QBuffer picture; // of another program
        QImage(30, 20, QImage::Format_RGB32).save(&picture, "BMP");
        const int before = Frame().Images().Count();
        // An image arrives while the dialog is open. It is added, but must not become the active
        // one, or the marker would go to the wrong image.
        ImportImageBMP(Frame(), {reinterpret_cast<const std::uint8_t *>(picture.data().constData()),
                                 static_cast<std::size_t>(picture.size())});
        EXPECT_EQ(Frame().Images().Count(), before + 1);
        EXPECT_EQ(View().IsobrView(), marked) << "it stays in front";
        auto &marker = *dialog.findChild<QComboBox *>();
        const auto tools = dialog.findChildren<QToolButton *>();
        // Blanks alone make no marker.
        marker.setEditText("   ");
        tools[0]->click();
        EXPECT_TRUE(lexems.GetLexemImgList(department, lgMarkers).empty());
        // Stored without the outer blanks, and once, although it is added twice.
        marker.setEditText(" очаг S6 ");
        tools[0]->click();
        tools[0]->click();
        EXPECT_EQ(marker.count(), 1);
        EXPECT_EQ(lexems.GetLexemImgList(department, lgMarkers).at(0).LexemText, "очаг S6");
        static_cast<QDialog &>(dialog).accept();
    });
    Action(actSetMarker).trigger();
    EXPECT_EQ(marked->DataID().Marker, "очаг S6");
    EXPECT_TRUE(marked->Modified());

    WhenAsked([&](QWidget &dialog) {
        // Removing asks first, so the answer is set up before the button is clicked.
        WhenAsked([](QWidget &question) { static_cast<TMessageForm &>(question).done(mrYes); });
        dialog.findChildren<QToolButton *>()[1]->click();
        EXPECT_EQ(dialog.findChild<QComboBox *>()->count(), 0);
        // Cancelling the dialog does not bring the removed entry back: the list changes at once,
        // while the marker on the image changes when the dialog is accepted.
        static_cast<QDialog &>(dialog).reject();
    });
    Action(actSetMarker).trigger();
    EXPECT_TRUE(lexems.GetLexemImgList(department, lgMarkers).empty());
    EXPECT_EQ(View().IsobrView()->DataID().Marker, "очаг S6");
}

TEST_F(SmallWindows, HeaderListNamesNobodyInAnonymousMode)
{
    const QString name = View().IsobrView()->DicomHeaderData().PacientName;
    // An empty name would be contained in any text and make the checks below worthless.
    ASSERT_FALSE(name.isEmpty());
    // Opens the header list through the menu item with this caption and returns its text.
    const auto header = [&] {
        QString text;
        WhenAsked([&text](QWidget &dialog) {
            text = dialog.findChild<QPlainTextEdit *>()->toPlainText();
            static_cast<QDialog &>(dialog).accept();
        });
        for (QAction *item : Frame().findChildren<QAction *>())
            if (item->text() == "DICOM заголовок")
                item->trigger();
        return text;
    };
    EXPECT_TRUE(header().contains(name));
    PatientAnonymization = true;
    const QString anonymous = header();
    // The switch is global, so it is put back before the checks.
    PatientAnonymization = false;
    EXPECT_FALSE(anonymous.contains(name));
    // The study's UID is still listed, so the text is not just empty: the name alone is withheld.
    EXPECT_TRUE(anonymous.contains("(0020,000D)", Qt::CaseInsensitive));
}
