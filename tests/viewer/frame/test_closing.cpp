/*
 * Triggers the commands of a viewer window one after another and, as soon as one opens a dialog or
 * popup, lets something else happen underneath it. One fixture closes the window, quits the
 * application or has the protocols shown again; the other adds images and saves the same study
 * from a second window. Execute runs the event loop for both and reports whether the command asked
 * anything. After a closing the window must go away or stay as the host was answered, and after a
 * change it must still be visible with the new images in it.
 */
#include "platform/window_hub.h"
#include "support/busy_image.h"
#include "support/disc_writer.h"
#include "support/study_images.h"
#include "viewer/edited_study.h"
#include "viewer/exchange/outside_messages.h"
#include "viewer/exchange/outside_program.h"
#include "viewer/viewer_window.h"

#include <QAction>
#include <QBuffer>
#include <QMenu>
#include <QTimer>

namespace {

enum TMeanwhile { mwClosed, mwQuit, mwShownAgain };

QList<QAction *> CommandsOf(const QWidget &window)
{
    QList<QAction *> commands = window.findChildren<QAction *>();
    erase_if(commands, [](const QAction *action) { return action->isSeparator() || action->menu(); });
    return commands;
}

// Commands that work on all images show their progress when another thread uses one.
std::unique_ptr<TBusyImage> MakeLong(const QAction &command, TframeAnalisIsobr &frame)
{
    // Only these commands need a busy image to stay open long enough to be interrupted; for the
    // rest the result is null.
    constexpr std::array longOnes = {actCalcOptimWL, actPrimaryImage, actExportDICOMServer};
    if (std::ranges::none_of(longOnes,
                             [&](TViewerAction action) { return &command == &frame.Actions()[action]; }))
        return nullptr;
    // With everything selected the command is bound to reach the second image, which is the busy
    // one. The caller has to keep the result alive while the command runs.
    frame.ImagesPanel().SelectAllImages(true);
    return std::make_unique<TBusyImage>(*frame.Images().Items(1));
}

// Whether the user was asked or shown something, which was cancelled after the interference.
bool Execute(QAction &command, const std::function<void()> &interfere, bool quits = false)
{
    // Separates the first dialog, which triggers the interference, from later ones, which are just
    // closed so that the command can finish.
    bool interfered = false;
    QTimer host;
    QObject::connect(&host, &QTimer::timeout, [&] {
        // A menu is closed at each tick without counting as a question, whereas a popup of another
        // kind does count.
        if (QWidget *const menu = qobject_cast<QMenu *>(QApplication::activePopupWidget()))
            menu->close(); // nobody waits for it
        QWidget *const modal = QApplication::activeModalWidget();
        if (interfered && modal)
            modal->close(); // the command has more to say
        else if (modal || QApplication::activePopupWidget()) {
            interfered = true;
            interfere();
        }
    });
    host.start(0);
    // The command is triggered from inside the loop. A dialog that it opens runs a nested loop,
    // where the host timer goes on ticking although trigger has not returned.
    QTimer::singleShot(0, &command, [&] {
        command.trigger();
        QCoreApplication::processEvents();
        QCoreApplication::processEvents(); // errors are told from the event loop
        // If the interference has already quit the application, exec is left to end by that quit
        // and not by this call.
        if (!interfered || !quits)
            QCoreApplication::exit();
    });
    QCoreApplication::exec();
    return interfered;
}

// What the user is at gets in the way of a host that goes on by itself.
class Closing : public ViewerWindow, public testing::WithParamInterface<TMeanwhile> {
protected:
    void OpenIfGone()
    {
        // Window becomes null when the window is deleted, so a window that survived the previous
        // command is used again.
        if (Window)
            return;
        Open(2, raImageViewer, Protocols);
        WaitForImages();
    }
    void Interfere()
    {
        Frame().ImageListChanged();
        if (GetParam() == mwQuit)
            QCoreApplication::quit();
        else
            Window->close();
        // The broadcast comes after close, and a nonzero answer means that a window took the
        // protocols. The test then expects this window to stay.
        IsShownAgain =
            GetParam() == mwShownAgain && BroadcastToForms(WM_MODULE_NOTIFY, meShowProtocols, Protocols) != 0;
        EXPECT_TRUE(Window) << "its command goes on";
    }

    const TImagesProtocolIDList Protocols = {{0, 1, 1, ptDiagnost}};
    bool IsShownAgain = false; // as the host was answered
};

// The study that the user is at a command of goes on changing, here and elsewhere.
class ChangingStudy : public StudyImages, protected TOutsideProgram, protected TEditedStudy {
protected:
    ChangingStudy()
    {
        // The slices are saved before the second window opens, and SavingEnds is awaited in
        // between.
        for (int number = 1; number <= 3; ++number)
            Arrive(number);
        Action(actSave).trigger();
        EXPECT_TRUE(SavingEnds());
        Elsewhere.reset(Open());
        Window->activateWindow();
        EXPECT_TRUE(QTest::qWaitForWindowActive(Window));
        EXPECT_TRUE(QImage(30, 20, QImage::Format_RGB32).save(&Picture, "BMP"));
    }

    void Arrive(int number) const
    {
        Frame().AddNewImage(MakeImage(Study, *MakeSlice(number, 64, 64)), NowDateTime());
    }
    void Change()
    {
        // Two images are added here, one handed to the frame directly and one sent as a bitmap
        // message, hence before + 2.
        const int before = Frame().Images().Count();
        Arrive(++Arrived);
        EXPECT_EQ(Send(COPYDATA_IMPORT_BMP, Picture.data()), 0);
        EXPECT_EQ(Frame().Images().Count(), before + 2);
        const IIsobr saved = Elsewhere->Frame().Images().Items(0);
        // Marking the image as modified gives the second window something to save; the flag must
        // be cleared once saving is over.
        saved->SetModified(true);
        QAction &save = Elsewhere->Frame().Actions()[actSave];
        save.trigger();
        EXPECT_TRUE(QTest::qWaitFor([&] { return save.isEnabled(); }, 60000));
        EXPECT_FALSE(saved->Modified());
    }

    std::unique_ptr<TfrmAnalisIsobr> Elsewhere;
    QBuffer Picture;
    // Counts on from 10, so the first change brings number 11 and does not collide with slices 1
    // to 3.
    int Arrived = 10;
};

} // namespace

TEST_P(Closing, WaitsForTheCommandThatItCancels)
{
    const TDiscWriter writer; // one of the commands starts it
    int asking = 0;
    OpenIfGone();
    const auto count = CommandsOf(*Window).size();
    for (qsizetype i = 0; i < count; ++i) {
        OpenIfGone();
        WaitForImages(); // some load them anew
        // The list is fetched anew because the window may have been reopened since, and the index
        // is what identifies the command across windows.
        QAction &command = *CommandsOf(*Window)[i];
        // Copied now, since the command may be deleted along with its window before a failure is
        // reported.
        const std::string name = command.text().toStdString();
        const auto busy = MakeLong(command, Frame());
        if (!Execute(
                command, [this] { Interfere(); }, GetParam() == mwQuit))
            continue;
        ++asking;
        // The wait must succeed within 5000 ms when the window was closed for good, and must run
        // out after 20 ms when it was shown again.
        EXPECT_NE(QTest::qWaitFor([&] { return !Window; }, IsShownAgain ? 20 : 5000), IsShownAgain) << name;
    }
    // Keeps the test from passing emptily if commands stop opening dialogs.
    EXPECT_GT(asking, 12);
}

INSTANTIATE_TEST_SUITE_P(Meanwhile, Closing, testing::Values(mwClosed, mwQuit, mwShownAgain));

TEST_F(ChangingStudy, LetsTheCommandGoOn)
{
    const TDiscWriter writer; // one of the commands starts it
    int asking = 0;
    for (QAction *const command : CommandsOf(*Window)) {
        const std::string name = command->text().toStdString();
        // A save begun by the previous command or change has to end first, or it would overlap
        // with this one.
        ASSERT_TRUE(SavingEnds()) << name;
        const int before = Frame().Images().Count();
        const auto busy = MakeLong(*command, Frame());
        const bool wasChecked = command->isChecked();
        const bool asked = Execute(*command, [this] { Change(); });
        if (command->isChecked() != wasChecked)
            command->trigger(); // a mode keeps others from being used
        if (!asked)
            continue;
        ++asking;
        ASSERT_TRUE(Window && Window->isVisible()) << name;
        // The two images of Change are the least to expect; a command that adds some of its own
        // passes too.
        EXPECT_GE(Frame().Images().Count(), before + 2) << name;
    }
    EXPECT_GT(asking, 12);
}
