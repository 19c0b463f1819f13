/*
 * Drives a viewer window with unsaved images through saving, deleting and closing, and compares
 * what the window holds with the rows in the database. Saving goes on behind the window, so a test
 * triggers it and then waits with SavingEnds() before it counts rows. Questions are modal: their
 * answers are set up before the action that raises them, and an answer that leads to a second
 * question sets up the next one before it clicks. Where a question may or may not come, a 1 ms
 * timer looks for a dialog instead. Closing hides the window first, and the Window pointer becomes
 * null when it is really gone.
 */
#include "archive/databases/image_volume_writer.h"
#include "measure/regions/ismer_lists.h"
#include "support/busy_image.h"
#include "support/dialog_answers.h"
#include "support/input.h"
#include "support/study_images.h"
#include "viewer/cine/kino_form.h"
#include "viewer/edited_study.h"
#include "viewer/exchange/image_export.h"
#include "viewer/exchange/import_menu.h"
#include "viewer/frame/frame_settings.h"

#include <QLabel>
#include <QPlainTextEdit>

namespace {

// With two images that were made here.
class SavingWindow : public StudyImages, protected TEditedStudy {
protected:
    // Each test starts with images 1/1 and 1/2, neither of them in the database yet.
    SavingWindow()
    {
        for (int i = 1; i <= 2; ++i)
            Import(i);
        Frame().ImageListChanged();
        QCoreApplication::processEvents();
    }

    void Import(int number) const
    {
        const IIsobr image = MakeImage(Study, *MakeSlice(number, 64, 64), Numbered(1, number));
        image->AddImgRef();
        Frame().ImportIsobr(image);
    }
    // The study that is open in the window. The messages of the host below must name 5 and 7 to
    // mean it.
    const TImagesProtocolIDList Protocols = {{-1, 5, 7, ptDiagnost}};
    // The full text of the question, compared literally; the series is always 1, as Import()
    // numbers it.
    static QString SaveQuestion(int number)
    {
        return QString("Изображение № 1/%1 не сохранено в базе данных. Сохранить?\n"
                       "\"Отказ\": не сохранять ни это изображение, ни следующие.")
            .arg(number);
    }
    // Counts rows in the database itself, so a test does not depend on what the window believes to
    // be saved.
    int SavedImages() { return Volume.RunSQL("select count(*) from IMAGES;").toInt(); }
};

} // namespace

TEST_F(SavingWindow, SavesAndDeletes)
{
    Action(actSave).trigger();
    // Looked at before any wait, while the save is still under way: neither action may touch the
    // images until it ends.
    EXPECT_FALSE(Action(actDelete).isEnabled() || Action(actRotate90).isEnabled());
    ASSERT_TRUE(SavingEnds());
    EXPECT_TRUE(Action(actDelete).isEnabled());
    EXPECT_EQ(SavedImages(), 2);
    Action(actSave).trigger(); // nothing has changed
    // Still enabled at once, without waiting, because no new save was started.
    EXPECT_TRUE(Action(actSave).isEnabled());

    QString question;
    WhenTold([&](QWidget &dialog) {
        question = dialog.findChild<QLabel *>("Message")->text();
        Click(dialog, "Yes");
    });
    Action(actDelete).trigger();
    EXPECT_EQ(question, "Удалить изображение № 1/1 из базы данных?");
    EXPECT_EQ(Frame().Images().Count(), 1);
    EXPECT_EQ(SavedImages(), 1);
    Window->close(); // asks nothing
    // close() returns before the window is destroyed, so the event loop has to run until the
    // pointer is cleared.
    EXPECT_TRUE(QTest::qWaitFor([&] { return !Window; }));
}

// As while it is saved or loaded: what a device delivers does not come twice.
TEST_F(SavingWindow, TakesPicturesWhileTheStudyIsInUse)
{
    const IProtocolItem elsewhere = MakeStudy(5);
    elsewhere->LocalDB().LockDatabase();
    // With no time to wait, whatever needs the database held by the other study gives up at once.
    // The value is shared by all users of the class, hence it is put back at the end.
    const auto timeout = std::exchange(TldbProtocolImages::BusyTimeout, std::chrono::milliseconds(0));
    const IIsobr made = MakeImage(Study, *MakeSlice(3, 64, 64));
    const std::vector<std::uint8_t> pixels = PixelsOf(*made);
    Frame().AddNewImage(made, NowDateTime());
    EXPECT_EQ(Frame().Images().Count(), 3);
    // Adding the picture while the database is locked must not alter its pixels.
    EXPECT_EQ(PixelsOf(*made), pixels);
    Action(actSeriiPhase).trigger(); // all lie in one place
    EXPECT_GT(Frame().Images().Count(), 3);
    TldbProtocolImages::BusyTimeout = timeout;
    elsewhere->LocalDB().UnLockDatabase();
}

TEST_F(SavingWindow, LeavesCopiesOfPhasesToTheirSources)
{
    // Turned before the copies are made, so the copies start from an image that already differs
    // from its first state.
    Frame().Images().Items(0)->Rotate90(rtmRight);
    Action(actSeriiPhase).trigger(); // all lie in one place
    ASSERT_EQ(Frame().Images().Count(), 4);
    // Copies of phases are left out here while they equal their sources: four images in the
    // window, two for the disc.
    const auto imagesOnDisc = [this] { return ImagesForDisc(*Frame().ImagesPanel().ActivePanel()).size(); };
    EXPECT_EQ(imagesOnDisc(), 2);
    Action(actSave).trigger();
    ASSERT_TRUE(SavingEnds());
    EXPECT_EQ(SavedImages(), 2);

    // Tells whether closing would ask about unsaved images. It polls, since no dialog at all is a
    // valid outcome here. The answer is Cancel, so QueryClose() must return false exactly when a
    // question came.
    const auto isAsked = [this] {
        bool result = false;
        QTimer user;
        QObject::connect(&user, &QTimer::timeout, [&result] {
            if (QWidget *const dialog = QApplication::activeModalWidget()) {
                result = true;
                Click(*dialog, "Cancel");
            }
        });
        user.start(1);
        EXPECT_NE(Frame().QueryClose(false), result);
        return result;
    };
    EXPECT_FALSE(isAsked());
    const std::vector<IIsobr> images = Frame().Images().Images();
    // Finds the first image of phase 1, which is one of the copies.
    const auto copy = std::ranges::find(images, 1, [](const IIsobr &i) { return i->DataID().NumberPhase; });
    ASSERT_NE(copy, images.end());
    // Each of these changes alone must turn a copy into an image worth saving. The flag is cleared
    // after each one, so that the next has to raise the question by itself.
    const std::pair<const char *, std::function<void(TIsobr &)>> changes[] = {
        {"measured",
         [](TIsobr &image) {
             image.AddNewIsmerLine(std::make_shared<TIsmerLine>(TPoint{1, 2}, TPoint{30, 4}, 1));
         }},
        {"calibrated", [](TIsobr &image) { image.SetScaleX(0.25); }},
        {"turned", [](TIsobr &image) { image.Rotate90(rtmRight); }},
        {"with another window", [](TIsobr &image) { image.SetWindowWidth(77); }}};
    for (const auto &[name, change] : changes) {
        change(**copy);
        EXPECT_TRUE(isAsked()) << name;
        // The two sources and the changed copy.
        EXPECT_EQ(imagesOnDisc(), 3) << name;
        (*copy)->SetModified(false);
    }
    EXPECT_FALSE(isAsked());
    // No pixel changes here; a new series number is enough to make the copy an image of its own.
    Frame().Images().RenumberIsobr(*copy, 8, 1);
    EXPECT_TRUE(isAsked()) << "in another series";
}

TEST_F(SavingWindow, KeepsTheCopyOfAPhaseWhoseSourceIsDeletedOrThatIsChosen)
{
    Action(actSeriiPhase).trigger();
    Action(actSave).trigger();
    ASSERT_TRUE(SavingEnds());
    ASSERT_EQ(SavedImages(), 2);
    WhenAsked([](QWidget &dialog) { Click(dialog, "Yes"); });
    // Deletes a source whose copy stays in the window. That copy can no longer be derived from
    // anything stored, so the next save has to write it: 2 - 1 + 1 = 2 rows.
    Action(actDelete).trigger();
    ASSERT_EQ(SavedImages(), 1);
    Action(actSave).trigger();
    ASSERT_TRUE(SavingEnds());
    EXPECT_EQ(SavedImages(), 2) << "the copy of the deleted one";

    // Selecting a copy asks for it explicitly, so the one whose source still exists is written
    // too, which makes 3.
    Frame().ImagesPanel().SelectAllImages(true);
    Action(actSave).trigger();
    ASSERT_TRUE(SavingEnds());
    EXPECT_EQ(SavedImages(), 3) << "that of the other";
    Frame().ImagesPanel().SelectAllImages(false);
    EXPECT_EQ(ImagesForDisc(*Frame().ImagesPanel().ActivePanel()).size(), 3) << "as they were saved";
}

TEST_F(SavingWindow, DeletesNothingAtAHastyEnter)
{
    Action(actSave).trigger();
    ASSERT_TRUE(SavingEnds());
    // Return must not count as Yes, or a key pressed too early would delete stored images.
    WhenAsked([](QWidget &dialog) { PressKey(dialog, Qt::Key_Return); });
    Action(actDelete).trigger();
    EXPECT_EQ(Frame().Images().Count(), 2);
    EXPECT_EQ(SavedImages(), 2);
}

TEST_F(SavingWindow, StopsDeletingWhereTheUserSays)
{
    // Together with the two of the fixture this makes 20 images.
    for (int number = 3; number <= 20; ++number)
        Import(number);
    Frame().ImageListChanged();
    Action(actSave).trigger();
    ASSERT_TRUE(SavingEnds());
    Frame().ImagesPanel().SelectAllImages(true);
    std::optional<TBusyImage> busy;
    WhenAsked([&](QWidget &question) {
        // Image 10 becomes busy once the question is up and stays so to the end of the test, so
        // that the deletion is still running when Stop is clicked.
        busy.emplace(*Frame().Images().Items(10));
        WhenAsked([](QWidget &progress) { ClickStop(progress); });
        Click(question, "Yes");
    });
    Action(actDelete).trigger();
    EXPECT_GT(Frame().Images().Count(), 0);
    EXPECT_LT(Frame().Images().Count(), 20);
    // However far it came, the window and the database must have lost the same number of images.
    EXPECT_EQ(SavedImages(), Frame().Images().Count());
}

TEST_F(SavingWindow, StopsAFilmOfWhatIsDeleted)
{
    const auto isPlaying = [this] {
        return std::ranges::any_of(Frame().findChildren<QWidget *>(),
                                   [](QWidget *child) { return dynamic_cast<TfrmKino *>(child) != nullptr; });
    };
    Action(actKino).trigger();
    // A refused deletion leaves the film running; the confirmed one has to close it, as its images
    // go away.
    WhenAsked([](QWidget &dialog) { Click(dialog, "Cancel"); });
    Action(actDelete).trigger();
    EXPECT_TRUE(isPlaying());
    WhenAsked([](QWidget &dialog) { Click(dialog, "Yes"); });
    Action(actDelete).trigger();
    EXPECT_FALSE(isPlaying());
}

TEST_F(SavingWindow, EmptiesTheImportFolderBehindTheSave)
{
    const QTemporaryDir folder;
    const QString file = folder.filePath("a");
    MakeSlice(3)->SaveToFile(file);
    FrameSettings().ImportFolderDefault = folder.path();
    FrameSettings().DeleteFolderAfterImport = true;
    Frame().ImportMenu().ImportFolder(folder.path());
    // Reset before the save: the folder is still emptied afterwards, so what to delete was settled
    // at the import and not read from the settings later.
    FrameSettings() = {};
    EXPECT_EQ(Frame().Images().Count(), 3);
    // The file must outlive the import, since until the save ends it is the stored copy of that
    // image.
    EXPECT_TRUE(QFile::exists(file));
    Action(actSave).trigger();
    ASSERT_TRUE(SavingEnds());
    EXPECT_EQ(SavedImages(), 3);
    EXPECT_FALSE(QFile::exists(file));
}

TEST_F(SavingWindow, ClosesWhenAllIsSaved)
{
    QString question;
    WhenTold([&](QWidget &dialog) {
        question = dialog.findChild<QLabel *>("Message")->text();
        Click(dialog, "Cancel");
    });
    Window->close();
    EXPECT_EQ(question, SaveQuestion(1));
    EXPECT_TRUE(Window->isVisible());

    WhenAsked([](QWidget &first) {
        // Set up before No is clicked, because the question about the second image follows from
        // that click.
        WhenAsked([](QWidget &dialog) { Click(dialog, "All"); });
        Click(first, "No"); // holds for this image
    });
    Window->close();
    // Hidden at once, while image 2 is still being written; the wait below lasts until the window
    // is destroyed.
    EXPECT_FALSE(Window->isVisible());
    EXPECT_TRUE(QTest::qWaitFor([&] { return !Window; }, 60000));
    EXPECT_EQ(Volume.RunSQL("select IMAGE_NUMBER from IMAGES;").trimmed(), "2");
}

// In each round a new image arrives during the first question: 1/3, 1/4 and 1/5. Whatever the
// earlier answer was, even Abort or All, the newcomer must get a question of its own, which is
// answered with Cancel and so keeps the window open for the next round.
TEST_F(SavingWindow, AsksAboutWhatArrivesWhileItAsks)
{
    QStringList questions;
    const char *answer = nullptr;
    int number = 2;
    QTimer user;
    QObject::connect(&user, &QTimer::timeout, [&] {
        QWidget *const dialog = QApplication::activeModalWidget();
        if (!dialog)
            return;
        const QString question = dialog->findChild<QLabel *>("Message")->text();
        // Once a round, and before the click, so that the image arrives while the question is
        // still open.
        if (questions.isEmpty())
            Import(++number);
        questions += question;
        Click(*dialog, question.contains(QString("1/%1").arg(number)) ? "Cancel" : answer);
    });
    user.start(1);
    for (const char *const first : {"No", "Abort", "All"}) {
        answer = first;
        questions.clear();
        Window->close();
        ASSERT_TRUE(Window->isVisible()) << first;
        EXPECT_EQ(questions.last(), SaveQuestion(number));
    }
    ASSERT_TRUE(SavingEnds());
    // Five images exist by now. All in the last round covered 1 to 4; image 5 came after that
    // question was raised and was cancelled.
    EXPECT_EQ(SavedImages(), 4) << "all that there were at that question";
}

TEST_F(SavingWindow, ComesBackToAskAboutWhatArrivesBehindItsLastSave)
{
    WhenAsked([](QWidget &first) {
        WhenAsked([](QWidget &dialog) { Click(dialog, "Yes"); });
        Click(first, "No");
    });
    Window->close();
    // Arrives after the last answer, while image 2 is being saved. The hidden window has to show
    // itself again and ask about this one image, not about image 1, which was already declined.
    Import(3);
    QStringList questions;
    QTimer user;
    QObject::connect(&user, &QTimer::timeout, [&] {
        if (QWidget *const dialog = QApplication::activeModalWidget()) {
            EXPECT_TRUE(Window->isVisible());
            questions += dialog->findChild<QLabel *>("Message")->text();
            Click(*dialog, "Yes");
        }
    });
    user.start(1);
    ASSERT_TRUE(QTest::qWaitFor([&] { return !Window; }, 60000));
    EXPECT_EQ(questions, QStringList{SaveQuestion(3)});
    EXPECT_EQ(Volume.RunSQL("select IMAGE_NUMBER from IMAGES order by 1;"), "2 3");
}

TEST_F(SavingWindow, GoesUnaskedWhenTheHostIsDoneWithTheStudy)
{
    // Another study's number must leave the window alone. Its own closes it without a question,
    // and the unsaved images are dropped.
    BroadcastToForms(WM_MODULE_NOTIFY, meCloseProtocol, TProtocolID{5, 8});
    EXPECT_TRUE(Window->isVisible());
    BroadcastToForms(WM_MODULE_NOTIFY, meCloseProtocol, TProtocolID{5, 7});
    EXPECT_FALSE(Window->isVisible());
    EXPECT_EQ(SavedImages(), 0);
}

// Two ways lead to a hidden window that is still saving: the user's close and the host's. Opening
// the study again must cancel the pending close in both.
TEST_F(SavingWindow, StaysWhenItsStudyIsOpenedAgainBehindTheSave)
{
    for (const bool isHostDone : {false, true}) {
        // Gives the second round something to save again.
        Frame().Images().Items(0)->SetModified(true);
        if (isHostDone) {
            Action(actSave).trigger();
            BroadcastToForms(WM_MODULE_NOTIFY, meCloseProtocol, TProtocolID{5, 7});
        } else {
            WhenAsked([](QWidget &dialog) { Click(dialog, "All"); });
            Window->close();
        }
        EXPECT_FALSE(Window->isVisible());
        // Sent before the save ends; a result other than 0 means that a window took the message.
        EXPECT_NE(BroadcastToForms(WM_MODULE_NOTIFY, meShowProtocols, Protocols), 0);
        ASSERT_TRUE(SavingEnds());
        // Carries out any deletion already scheduled. Without it a doomed window would still look
        // alive in the next check.
        QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
        ASSERT_TRUE(Window && Window->isVisible());
        // A window that came back must ask again, and not go by the answer given to the earlier
        // close.
        Frame().Images().Items(0)->SetModified(true); // drawn meanwhile
        bool isAsked = false;
        WhenAsked([&](QWidget &dialog) {
            isAsked = true;
            Click(dialog, "Cancel");
        });
        Window->close();
        EXPECT_TRUE(isAsked);
        ASSERT_TRUE(Window->isVisible());
    }
}

// The host needs no answer of the user, who is just being asked.
TEST_F(SavingWindow, AHostsCloseTakesTheQuestionBack)
{
    // The handler clicks nothing: the host's message alone has to end the question, and the window
    // must go without saving.
    WhenAsked([](QWidget &) { BroadcastToForms(WM_MODULE_NOTIFY, meCloseProtocol, TProtocolID{5, 7}); });
    Window->close();
    EXPECT_TRUE(QTest::qWaitFor([&] { return !Window; }));
    EXPECT_EQ(SavedImages(), 0);
}

TEST_F(SavingWindow, ATextThatIsBeingTypedIsNotLost)
{
    // Saved first, so that the typed text is the one thing left to ask about.
    Action(actSave).trigger();
    ASSERT_TRUE(SavingEnds());
    Window->activateWindow();
    ASSERT_TRUE(QTest::qWaitForWindowActive(Window));
    TImageView &view = *Frame().ImagesPanel().ActiveImage();
    Action(actIsmerLabel).trigger();
    ClickMouse(view, {100, 100});
    auto *const editor = view.findChild<QPlainTextEdit *>();
    ASSERT_TRUE(editor);
    TypeText(*editor, "очаг");
    bool isAsked = false;
    WhenAsked([&](QWidget &dialog) {
        isAsked = true;
        Click(dialog, "Cancel");
    });
    // Closes from the event loop while the editor is still open, as a user would. The text must
    // become a label on the image before the check for changes, otherwise no question comes.
    QTimer::singleShot(0, Window, [this] { Window->close(); });
    QTest::qWait(20);
    EXPECT_TRUE(isAsked);
    ASSERT_TRUE(Window);
    EXPECT_EQ(view.IsobrView()->MeasuringToolList().Count(), 1);
}

// Any dialog is a failure here. It is cancelled all the same, so that the test does not hang in
// it.
TEST_F(SavingWindow, AHostsCloseBehindASaveAsksNothing)
{
    QTimer user;
    QObject::connect(&user, &QTimer::timeout, [] {
        if (QWidget *const question = QApplication::activeModalWidget()) {
            ADD_FAILURE() << question->windowTitle().toStdString();
            Click(*question, "Cancel");
        }
    });
    user.start(1);
    Action(actSave).trigger();
    BroadcastToForms(WM_MODULE_NOTIFY, meCloseProtocol, TProtocolID{5, 7});
    EXPECT_FALSE(Window->isVisible());
    // Comes too late: the host is done with the study, so this image is neither asked about nor
    // saved.
    Import(3);
    EXPECT_TRUE(QTest::qWaitFor([&] { return !Window; }, 60000));
    EXPECT_EQ(SavedImages(), 2);
}

TEST_F(SavingWindow, ComesBackWithItsImagesWhenSavingFails)
{
    // Makes the save fail, which raises an error dialog after All is clicked.
    Volume.RunSQL("update N_DISK set ID = 9;");
    WhenAsked([this](QWidget &dialog) {
        WhenAsked([](QWidget &error) { Click(error, "Cancel"); });
        Click(dialog, "All");
    });
    Window->close();
    EXPECT_FALSE(Window->isVisible());
    ASSERT_TRUE(SavingEnds());
    ASSERT_TRUE(Window && Window->isVisible());
    EXPECT_EQ(Frame().Images().Count(), 2);
    // The pixels must still be there as well, or the user could not try to save again.
    EXPECT_FALSE(PixelsOf(*Frame().Images().Items(0)).empty());
}
