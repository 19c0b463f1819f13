#include "archive/databases/image_volume_writer.h"
#include "support/busy_image.h"
#include "support/dialog_answers.h"
#include "support/image_databases.h"
#include "support/study_images.h"
#include "support/test_host.h"
#include "viewer/cine/kino_form.h"
#include "viewer/exchange/import_menu.h"
#include "viewer/frame/analysis_window.h"
#include "viewer/frame/frame_settings.h"

#include <QLabel>
#include <QPointer>
#include <QTest>

namespace {

// A window of a host in which the user edits a study, with two images that were made here.
class SavingWindow : public StudyImages {
protected:
    SavingWindow()
    {
        const QString rows =
            QString("insert into DISK_IMG values ('1', '%1', 1, 1, null);"
                    "insert into ARM_CONFIG values ('Модуль диагностики', 'ImageDatabaseProp', '%2');"
                    "insert into PROTOCOL (NUMBERKART, NUMBERISSL) values (5, 7);")
                .arg(Volume.FileName(), Properties.FileName());
        Host = std::make_shared<TTestHost>(rows);
        DataModule = std::make_unique<TdtmAnalisIMG>(Host);
        Window = new TfrmAnalisIsobr(*DataModule, raRedakt, {{-1, 5, 7, ptDiagnost}}, ptDiagnost);
        Window->resize(900, 700);
        Window->show();
        EXPECT_TRUE(QTest::qWaitFor([this] { return !Frame().IsLoading(); }, 60000));
        TProtocolDataImageLoad data;
        data.NumberKartImg = 5;
        data.NumberIsslImg = 7;
        const IProtocolItem study =
            Frame().Images().FindAddProtocol(TImagesProtocolID{-1, 5, 7, ptDiagnost}, data, 1);
        for (int i = 1; i <= 2; ++i) {
            const IIsobr image = MakeImage(study, *MakeSlice(i, 64, 64), Numbered(1, i));
            image->AddImgRef();
            Frame().ImportIsobr(image);
        }
        Frame().ImageListChanged();
        QCoreApplication::processEvents();
    }
    ~SavingWindow() override { delete Window; }

    TframeAnalisIsobr &Frame() const { return Window->Frame(); }
    QAction &Action(TViewerAction action) const { return Frame().Actions()[action]; }
    bool SavingEnds() const
    {
        return QTest::qWaitFor([&] { return !Window || Action(actSave).isEnabled(); }, 60000);
    }
    int SavedImages() { return Volume.RunSQL("select count(*) from IMAGES;").toInt(); }

    const TTestDatabase Volume{VolumeTables(1)}, Properties{ImagePropertiesTables};
    std::shared_ptr<TTestHost> Host;
    std::unique_ptr<TdtmAnalisIMG> DataModule;
    QPointer<TfrmAnalisIsobr> Window;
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
    const IIsobr made = MakeImage(Frame().Images().ProtocolCurr(), *MakeSlice(3, 64, 64));
    const std::vector<std::uint8_t> pixels = PixelsOf(*made);
    Frame().AddNewImage(made, NowDateTime());
    EXPECT_EQ(Frame().Images().Count(), 3);
    EXPECT_EQ(PixelsOf(*made), pixels);
    Action(actSeriiPhase).trigger(); // all lie in one place
    EXPECT_EQ(Frame().Images().Count(), 5);
    TldbProtocolImages::BusyTimeout = timeout;
    elsewhere->LocalDB().UnLockDatabase();
}

TEST_F(SavingWindow, StopsDeletingWhereTheUserSays)
{
    for (int number = 3; number <= 20; ++number)
        Frame().ImportIsobr(
            MakeImage(Frame().Images().ProtocolCurr(), *MakeSlice(number, 64, 64), Numbered(1, number)));
    Frame().ImageListChanged();
    Action(actSave).trigger();
    ASSERT_TRUE(SavingEnds());
    Frame().ImagesPanel().SelectAllImages(true);
    const TBusyImage busy(*Frame().Images().Items(10));
    WhenAsked([](QWidget &question) {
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
