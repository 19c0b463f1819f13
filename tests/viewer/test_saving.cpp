#include "archive/databases/image_volume_writer.h"
#include "support/busy_image.h"
#include "support/dialog_answers.h"
#include "support/study_images.h"
#include "viewer/cine/kino_form.h"
#include "viewer/edited_study.h"
#include "viewer/exchange/import_menu.h"
#include "viewer/frame/frame_settings.h"

#include <QLabel>

namespace {

// With two images that were made here.
class SavingWindow : public StudyImages, protected TEditedStudy {
protected:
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
    int SavedImages() { return Volume.RunSQL("select count(*) from IMAGES;").toInt(); }
};

} // namespace

TEST_F(SavingWindow, SavesAndDeletes)
{
    Action(actSave).trigger();
    EXPECT_FALSE(Action(actDelete).isEnabled() || Action(actRotate90).isEnabled());
    ASSERT_TRUE(SavingEnds());
    EXPECT_TRUE(Action(actDelete).isEnabled());
    EXPECT_EQ(SavedImages(), 2);
    Action(actSave).trigger(); // nothing has changed
    EXPECT_TRUE(Action(actSave).isEnabled());

    QString question;
    WhenAsked([&](QWidget &dialog) {
        question = dialog.findChild<QLabel *>("Message")->text();
        Click(dialog, "Yes");
    });
    Action(actDelete).trigger();
    EXPECT_EQ(question, "Удалить изображение № 1/1 из базы данных?");
    EXPECT_EQ(Frame().Images().Count(), 1);
    EXPECT_EQ(SavedImages(), 1);
    Window->close(); // asks nothing
    EXPECT_TRUE(QTest::qWaitFor([&] { return !Window; }));
}

// As while it is saved or loaded: what a device delivers does not come twice.
TEST_F(SavingWindow, TakesPicturesWhileTheStudyIsInUse)
{
    const IProtocolItem elsewhere = MakeStudy(5);
    elsewhere->LocalDB().LockDatabase();
    const auto timeout = std::exchange(TldbProtocolImages::BusyTimeout, std::chrono::milliseconds(0));
    const IIsobr made = MakeImage(Study, *MakeSlice(3, 64, 64));
    const std::vector<std::uint8_t> pixels = PixelsOf(*made);
    Frame().AddNewImage(made, NowDateTime());
    EXPECT_EQ(Frame().Images().Count(), 3);
    EXPECT_EQ(PixelsOf(*made), pixels);
    Action(actSeriiPhase).trigger(); // all lie in one place
    EXPECT_GT(Frame().Images().Count(), 3);
    TldbProtocolImages::BusyTimeout = timeout;
    elsewhere->LocalDB().UnLockDatabase();
}

TEST_F(SavingWindow, StopsDeletingWhereTheUserSays)
{
    for (int number = 3; number <= 20; ++number)
        Import(number);
    Frame().ImageListChanged();
    Action(actSave).trigger();
    ASSERT_TRUE(SavingEnds());
    Frame().ImagesPanel().SelectAllImages(true);
    std::optional<TBusyImage> busy;
    WhenAsked([&](QWidget &question) {
        busy.emplace(*Frame().Images().Items(10));
        WhenAsked([](QWidget &progress) { ClickStop(progress); });
        Click(question, "Yes");
    });
    Action(actDelete).trigger();
    EXPECT_GT(Frame().Images().Count(), 0);
    EXPECT_LT(Frame().Images().Count(), 20);
    EXPECT_EQ(SavedImages(), Frame().Images().Count());
}

TEST_F(SavingWindow, StopsAFilmOfWhatIsDeleted)
{
    const auto isPlaying = [this] {
        return std::ranges::any_of(Frame().findChildren<QWidget *>(),
                                   [](QWidget *child) { return dynamic_cast<TfrmKino *>(child) != nullptr; });
    };
    Action(actKino).trigger();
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
    FrameSettings() = {};
    EXPECT_EQ(Frame().Images().Count(), 3);
    EXPECT_TRUE(QFile::exists(file));
    Action(actSave).trigger();
    ASSERT_TRUE(SavingEnds());
    EXPECT_EQ(SavedImages(), 3);
    EXPECT_FALSE(QFile::exists(file));
}

TEST_F(SavingWindow, ClosesWhenAllIsSaved)
{
    QString question;
    WhenAsked([&](QWidget &dialog) {
        question = dialog.findChild<QLabel *>("Message")->text();
        Click(dialog, "Cancel");
    });
    Window->close();
    EXPECT_EQ(question, "Изображение № 1/1 не сохранено в базе данных. Сохранить?");
    EXPECT_TRUE(Window->isVisible());

    WhenAsked([](QWidget &first) {
        WhenAsked([](QWidget &dialog) { Click(dialog, "All"); });
        Click(first, "No"); // holds for this image
    });
    Window->close();
    EXPECT_FALSE(Window->isVisible());
    EXPECT_TRUE(QTest::qWaitFor([&] { return !Window; }, 60000));
    EXPECT_EQ(Volume.RunSQL("select IMAGE_NUMBER from IMAGES;").trimmed(), "2");
}

TEST_F(SavingWindow, GoesUnaskedWhenTheHostIsDoneWithTheStudy)
{
    BroadcastToForms(WM_MODULE_NOTIFY, meCloseProtocol, TProtocolID{5, 8});
    EXPECT_TRUE(Window->isVisible());
    BroadcastToForms(WM_MODULE_NOTIFY, meCloseProtocol, TProtocolID{5, 7});
    EXPECT_FALSE(Window->isVisible());
    EXPECT_EQ(SavedImages(), 0);
}

TEST_F(SavingWindow, ComesBackWithItsImagesWhenSavingFails)
{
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
    EXPECT_FALSE(PixelsOf(*Frame().Images().Items(0)).empty());
}
