/*
 * Drives the whole viewer window on sample studies: opening, wheel and keys, the pixel value in
 * the labels, loading that is interrupted or goes wrong, and messages from the module. A typical
 * test opens a study, waits for its images, acts through Qt events or the frame's actions and
 * reads the result back from panels, views and labels. Tests about loading leave out the wait or
 * hold the loader up on purpose. Answers to dialogs are arranged before the step that raises them,
 * since a modal dialog would otherwise stop the test.
 */
#include "viewer/viewer_window.h"

#include "measure/measuring_tools/measuring_tool_list.h"
#include "measure/measuring_tools/text_label.h"
#include "measure/overlays/image_overlay.h"
#include "measure/regions/ismer_list.h"
#include "support/dialog_answers.h"
#include "viewer/measuring/ismer_dlg.h"
#include "viewer/panels/scroll_bar.h"

#include <QFile>
#include <QLabel>
#include <QProgressBar>
#include <QToolButton>

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

TEST_F(ViewerWindow, OpensTheStudiesOfThePackage)
{
    Open(5);
    WaitForImages();
    EXPECT_EQ(Frame().Images().Count(), 7);
    EXPECT_EQ(Frame().Images().ProtocolCount(), 2);
    // The strip has to list as many images as the image list holds.
    EXPECT_EQ(Panel().IsobrListPanel().Count(), 7);
    EXPECT_EQ(View().IsobrView()->DicomHeaderData().SeriesDescript, "Топограмма");
    // isHidden() asks for the bar's own state. A bar that is invisible merely because its parent
    // is hidden would not pass.
    for (const QProgressBar *bar : Window->findChildren<QProgressBar *>())
        EXPECT_TRUE(bar->isHidden());
    EXPECT_EQ(Notice(), "");
    EXPECT_FALSE(QFile::exists(DataModule.ConfigFileName())) << "leaves no settings";
}

TEST_F(ViewerWindow, WheelAndKeysReachTheImages)
{
    Open(5);
    WaitForImages();
    // A wheel notch is 120 units. The first -60 moves nothing, the second completes a notch
    // (position 1), -240 adds two more (position 3), and the ten notches of 1200 upwards stop at
    // 0.
    Wheel(-60);
    EXPECT_EQ(Panel().ScrollPos(), 0) << "half a notch";
    Wheel(-60);
    Wheel(-240);
    EXPECT_EQ(Panel().ScrollPos(), 3);
    Wheel(1200);
    EXPECT_EQ(Panel().ScrollPos(), 0);

    Panel().ScrollImages(2);
    const double zoom = View().IsobrData()->ImageViewArea.Zoom;
    // With the left button held the wheel zooms instead of scrolling: one notch multiplies the
    // zoom by 7/8, so 8 would become 7.
    Wheel(120, Qt::LeftButton);
    EXPECT_DOUBLE_EQ(View().IsobrData()->ImageViewArea.Zoom, zoom * 7 / 8);

    // Set far from 400/40 first, so that the key has something to change. It is sent to the scroll
    // bar, which may hold the focus in place of the view.
    Panel().SetWindowWidthCenterImages(1500, -600);
    QTest::keyClick(&Panel().ScrollBar(), Qt::Key_0);
    EXPECT_EQ(View().IsobrData()->WindowWidth, 400);
    EXPECT_EQ(View().IsobrData()->WindowCenter, 40);
}

TEST_F(ViewerWindow, HasTheMeasurementsByItself)
{
    Open(1);
    WaitForImages();
    auto *const button = Window->findChild<QToolButton *>("sbtIsmer");
    ASSERT_TRUE(button->isVisible());
    button->click();
    EXPECT_TRUE(std::ranges::any_of(QApplication::topLevelWidgets(), [](QWidget *window) {
        return dynamic_cast<TfrmIsmerDLG *>(window) && window->isVisible();
    }));
}

TEST_F(ViewerWindow, ShowsTheValueUnderTheMouse)
{
    Open(1);
    WaitForImages();
    Panel().ScrollImages(1);
    const IIsobr image = View().IsobrView();
    // A reference into the view's own data, so the assignment below places the picture at an
    // offset of (-40, 10) with zoom 8.
    TImageViewArea &area = View().IsobrData()->ImageViewArea;
    area = {{-40, 10}, 8, zmPrevSet};
    // With the handler emptied, a stray movement of the real pointer cannot replace the value that
    // the calls below ask for.
    View().OnMouseMove = {};
    for (const QPoint pixel : {QPoint(7, 0), QPoint(31, 20), QPoint(63, 63)}) {
        // Turns a pixel into a point of the view one step inside its 8 by 8 square: pixel (7, 0)
        // gives 7 * 8 - 40 + 1 = 17 and 0 * 8 + 10 + 1 = 11.
        Frame().ShowPixelValue(pixel.x() * 8 - 40 + 1, pixel.y() * 8 + 10 + 1, &View());
        QStringList texts;
        for (const QLabel *label : Window->findChildren<QLabel *>())
            texts += label->text();
        // One label must consist of the value alone; a longer text that happens to contain the
        // digits does not count.
        EXPECT_TRUE(texts.contains(QString::number(image->GetPixels(pixel.x(), pixel.y()))))
            << texts.join(' ').toStdString();
    }
}

TEST_F(ViewerWindow, TheValueFollowsAPan)
{
    Open(1);
    WaitForImages();
    Panel().ScrollImages(1);
    const auto shown = [this] {
        QStringList texts;
        for (const QLabel *label : Window->findChildren<QLabel *>())
            texts += label->text();
        return texts;
    };
    const QPoint from = View().rect().center(), to = from + QPoint(60, 35);
    const int height = Frame().ImagesPanel().height();
    QTest::mousePress(&View(), Qt::RightButton, {}, from);
    // Built by hand so that it reports the right button as held, which makes the move a drag. The
    // button that caused the event is none, as is usual for moves.
    QMouseEvent move(QEvent::MouseMove, to, View().mapToGlobal(QPointF(to)), Qt::NoButton, Qt::RightButton,
                     {});
    QApplication::sendEvent(&View(), &move);
    // Read before the explicit query below, which would otherwise supply the value that the drag
    // itself has to bring.
    const QStringList followed = shown();
    // Asks for the value at the point where the drag has ended; the texts must already say the
    // same.
    Frame().ShowPixelValue(to.x(), to.y(), &View());
    EXPECT_EQ(followed, shown());
    QTest::mouseRelease(&View(), Qt::RightButton, {}, to);
    QCoreApplication::processEvents();
    EXPECT_EQ(Frame().ImagesPanel().height(), height) << "the picture must not jump";
}

TEST_F(ViewerWindow, TheValueFollowsAPictureThatTurnsBelowTheMouse)
{
    Open(1);
    WaitForImages();
    Panel().ScrollImages(1);
    const auto shown = [this] {
        // Lets pending repaints and the updates they bring take place before the labels are read.
        QCoreApplication::processEvents();
        QStringList texts;
        for (const QLabel *label : Window->findChildren<QLabel *>())
            texts += label->text();
        return texts;
    };
    const QPoint mouse = View().rect().center() + QPoint(50, 20);
    Frame().ShowPixelValue(mouse.x(), mouse.y(), &View());
    const QStringList before = shown();
    // No mouse event follows the turn, so the new value can come from nothing but the change of
    // the picture.
    Panel().RotateImages90(rtmLeft);
    const QStringList followed = shown();
    // Makes sure the turn brings another value under the mouse; otherwise the comparison below
    // would hold even if nothing were updated.
    EXPECT_NE(followed, before);
    Frame().ShowPixelValue(mouse.x(), mouse.y(), &View());
    EXPECT_EQ(followed, shown());
}

TEST_F(ViewerWindow, ClosesWhileItLoads)
{
    Open(60); // the loader waits for the main thread before the first image
    // The first question is answered with Cancel, and the window has to stay open.
    WhenAsked([](QWidget &dialog) { Click(dialog, "Cancel"); });
    Window->close();
    EXPECT_TRUE(Window->isVisible());
    // If loading has finished meanwhile there is nothing left to interrupt, so the rest would test
    // something else.
    if (!Frame().IsLoading())
        GTEST_SKIP() << "too quick to be interrupted";
    WhenAsked([](QWidget &dialog) { Click(dialog, "Yes"); });
    Window->close();
    EXPECT_FALSE(Frame().IsLoading());
    // Window becomes null once the viewer is deleted, which may take further turns of the event
    // loop, hence the wait.
    EXPECT_TRUE(QTest::qWaitFor([&] { return !Window; }));
}

// They would lack what is still to come.
TEST_F(ViewerWindow, NeitherReconstructsNorPrintsWhileItLoads)
{
    WriteSampleStudy(Package.path(), {6, 64});
    const QByteArray last =
        QFile::encodeName(LocalPath(ReadPackageImages(Package.filePath("Images.cds"))[6].FileName));
    // The last image file gives way to a named pipe. Opening a pipe for reading blocks until
    // somebody opens it for writing, so the loader stops after six of the seven images for as long
    // as the test needs.
    QFile::remove(QFile::decodeName(last));
    ASSERT_EQ(mkfifo(last.constData(), 0600), 0); // the loader waits for who writes into it
    Window = new TfrmAnalisIsobr(DataModule, raSmotr);
    Window->show();
    // Six entries mean that the loader has come to the pipe; before that it would still be working
    // through ordinary files.
    ASSERT_TRUE(QTest::qWaitFor([&] { return Panel().IsobrListPanel().Count() == 6; }, 30000));
    Panel().ScrollImages(3);
    const TViewerActions &actions = Frame().Actions();
    for (const TViewerAction action : {actMPR, actPrint}) {
        QString message;
        WhenAsked([&](QWidget &dialog) {
            if (const auto *const text = dialog.findChild<QLabel *>("Message"))
                message = text->text();
            dialog.close();
        });
        actions[action].trigger();
        // The handler closes the dialog, and the next action must not be triggered while a modal
        // window is still up.
        EXPECT_TRUE(QTest::qWaitFor([&] { return !QApplication::activeModalWidget(); }));
        EXPECT_EQ(message, "Загрузка изображений не завершена. Подождите.");
        // A refused action must leave no trace: reconstruction is neither marked as on nor is its
        // save command offered. This is checked after the refused printing too.
        EXPECT_FALSE(actions[actMPR].isChecked() || actions[actMPRSave].isVisible());
    }
    WhenAsked([](QWidget &error) { Click(error, "Ignore"); });
    // Opening the writing end releases the loader, and closing it at once gives it an empty file.
    // The resulting error is answered by the handler arranged just before.
    close(open(last.constData(), O_WRONLY));
    WaitForImages();
    // The same action that was refused above has to work now that loading is over.
    actions[actMPR].trigger();
    EXPECT_TRUE(actions[actMPR].isChecked() && Frame().ImagesPanel().HasMPR());
}

TEST_F(ViewerWindow, StaysAsNarrowAsItIsWhileItLoads)
{
    Open(1);
    Window->resize(500, 400);
    // Progress bars count towards the minimum width of their layout once they are visible, and so
    // could push the window wider than 500. They are shown by hand because loading itself may pass
    // too quickly.
    for (QProgressBar *bar : Window->findChildren<QProgressBar *>())
        bar->show();
    QCoreApplication::processEvents();
    EXPECT_EQ(Window->width(), 500);
}

TEST_F(ViewerWindow, ReportsADamagedFileAndShowsTheRest)
{
    WriteSampleStudy(Package.path(), {3, 64});
    QFile slice(LocalPath(ReadPackageImages(Package.filePath("Images.cds"))[2].FileName));
    // One byte less makes the third file of the package shorter than its contents require. Index 2
    // is the image whose name carries 00000003 in the message.
    slice.resize(slice.size() - 1);
    Window = new TfrmAnalisIsobr(DataModule, raImageViewer);
    QString message;
    WhenTold([&](QWidget &dialog) {
        message = dialog.findChild<QLabel *>("Message")->text();
        Click(dialog, "Ignore");
    });
    WaitForImages();
    EXPECT_TRUE(message.contains("00000003")) << message.toStdString();
    // The damaged image keeps its entry: four are listed although the notice counts three as
    // loaded.
    EXPECT_EQ(Panel().IsobrListPanel().Count(), 4);
    EXPECT_TRUE(Notice().contains("загружено изображений 3 из 4")) << Notice().toStdString();
}

TEST_F(ViewerWindow, SaysWhenThereIsNothingToShow)
{
    // No study is written into the package folder beforehand, and the notice has to name the
    // folder that was searched.
    Window = new TfrmAnalisIsobr(DataModule, raImageViewer);
    Window->show();
    WaitForImages();
    EXPECT_TRUE(Notice().contains(Package.path())) << Notice().toStdString();
}

TEST_F(ViewerWindow, AnswersWhatTheModuleTells)
{
    Open(3, raSmotr, {{-1, 127, 1, ptDiagnost}});
    WaitForImages();
    // The two lists differ in their first number alone, so the window must compare that as well
    // and not just the protocol.
    const TImagesProtocolIDList same{{-1, 127, 1, ptDiagnost}}, elsewhere{{5, 127, 1, ptDiagnost}};
    // A nonzero answer means that a window has taken the request; zero leaves it to the sender.
    EXPECT_NE(BroadcastToForms(WM_MODULE_NOTIFY, meShowProtocols, same), 0);
    EXPECT_EQ(BroadcastToForms(WM_MODULE_NOTIFY, meShowProtocols, elsewhere), 0);

    BroadcastToForms(WM_MODULE_NOTIFY, meNextImage, TProtocolID{127, 1});
    // Names a protocol that this window does not show and must not scroll it: two messages end at
    // position 1, not 2.
    BroadcastToForms(WM_MODULE_NOTIFY, meNextImage, TProtocolID{127, 2});
    EXPECT_EQ(Panel().ScrollPos(), 1);

    const QAction &import = Frame().Actions()[actImport];
    // The command is looked up by its caption among the frame's actions, and counts as disabled if
    // there is none.
    const auto canRenumber = [&] {
        for (const QAction *item : Frame().findChildren<QAction *>())
            if (item->text() == "Изменение № серии/изображения")
                return item->isEnabled();
        return false;
    };
    // Editing another protocol locks the commands that change images, and editing the window's own
    // unlocks them. This order makes the second message prove a change.
    BroadcastToForms(WM_MODULE_NOTIFY, meEditProtocol, TProtocolID{127, 2});
    EXPECT_FALSE(import.isEnabled() || canRenumber());
    BroadcastToForms(WM_MODULE_NOTIFY, meEditProtocol, TProtocolID{127, 1});
    EXPECT_TRUE(import.isEnabled() && canRenumber());

    // The other protocol comes first, while the window is still open to show that it ignores the
    // message.
    BroadcastToForms(WM_MODULE_NOTIFY, meCloseSingleProtocol, TProtocolID{127, 2});
    EXPECT_TRUE(Window->isVisible());
    BroadcastToForms(WM_MODULE_NOTIFY, meCloseSingleProtocol, TProtocolID{127, 1});
    EXPECT_FALSE(Window->isVisible());
}

TEST_F(ViewerWindow, DeleteTakesTheNewestOverlayBeforeTheNewestTool)
{
    Open(2);
    WaitForImages();
    const IIsobr image = View().IsobrView();
    image->ADDOverlay(std::make_shared<TkivImageLabel>());
    // The tool is added after the overlay, yet the first Delete takes the overlay: the kind
    // decides before the age. The tool goes with the second press.
    image->MeasuringToolList().Add(std::make_unique<ThxMeasuringLabel>());
    QTest::keyClick(&Frame(), Qt::Key_Delete);
    EXPECT_EQ(image->OverlayList().Count(), 0);
    EXPECT_EQ(image->MeasuringToolList().Count(), 1);
    QTest::keyClick(&Frame(), Qt::Key_Delete);
    EXPECT_EQ(image->MeasuringToolList().Count(), 0);
}
