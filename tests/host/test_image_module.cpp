/*
 * Loads the image module as a shared library, the way a host program does, and drives it through
 * its interface and its visible windows. The first test to run makes the databases, the host and
 * the module, and the later ones share them, so rows and images left by one test are seen by the
 * next. Windows are closed between tests, but the module stays. The last test quits the
 * application and gives the module up, so it has to stay at the end.
 */
#include "support/dialog_answers.h"
#include "support/image_databases.h"
#include "support/programs.h"
#include "support/test_host.h"

#include <QAction>
#include <QApplication>
#include <QCloseEvent>
#include <QFileDialog>
#include <QImage>
#include <QLabel>
#include <QPointer>
#include <QScopeGuard>
#include <QTest>
#include <QTimer>
#include <QToolButton>
#include <QTreeWidget>
#include <QWidget>

#include <gtest/gtest.h>

#include <dlfcn.h>

namespace {

// The running sum of what the module reports to the callback given at its creation: 1 once the
// module exists, and 0 again after the application has quit.
std::int32_t Objects = 0;

// Hears what the module's windows send.
class TListeningHost : public TTestHost, public IModuleMessages {
public:
    using TTestHost::TTestHost;
    std::intptr_t ModuleMessage(const TFormMessage &message) override
    {
        // Keeps the event code alone; tests compare it with the me... constants and clear the list
        // before the step they watch.
        Heard.push_back(message.WParam);
        return 0;
    }
    std::vector<int> Heard;
};

class THostWindow : public QWidget {
public:
    // While set, the window ignores its close event, which is how a host's window vetoes quitting.
    bool Refuses = false;

protected:
    void closeEvent(QCloseEvent *event) override { event->setAccepted(!Refuses); }
};

// The host has no more than the windows and what stands in them.
QAction &Action(const QWidget &window, const QString &text)
{
    // Searches all descendants and takes the first with exactly this text. Throwing when there is
    // none ends the test with the missing name instead of a null reference.
    for (QAction *const found : window.findChildren<QAction *>())
        if (found->text() == text)
            return *found;
    throw std::runtime_error("no action " + text.toStdString());
}

void ImportPicture(const QWidget &viewer)
{
    // The folder is deleted at the end of this function, so the import has to have read the file
    // by the time trigger() returns.
    const QTemporaryDir folder;
    const QString file = folder.filePath("picture.bmp");
    QImage picture(40, 30, QImage::Format_RGB32);
    picture.fill(Qt::gray);
    ASSERT_TRUE(picture.save(file));
    // The answer is registered before the action is triggered, because the dialog opens inside
    // trigger(). A dialog of another kind makes the cast to a reference throw.
    WhenAsked([&](QWidget &dialog) {
        dynamic_cast<QFileDialog &>(dialog).selectFile(file);
        dynamic_cast<QDialog &>(dialog).accept();
    });
    Action(viewer, "Импорт файлов").trigger();
}

// As a scanner writes it: the patient's name, and the number by which the picture is found again.
void WriteScan(const QTemporaryDir &folder, const QString &name, const QString &patient, int number)
{
    const QString text = folder.filePath(name + ".txt");
    QFile file(text);
    ASSERT_TRUE(file.open(QIODevice::WriteOnly));
    file.write(QString(R"((0008,0005) CS [ISO_IR 192]
(0008,0016) UI [1.2.840.10008.5.1.4.1.1.7]
(0008,0018) UI [1.2.3.%2]
(0010,0010) PN [%1]
(0020,0011) IS [1]
(0020,0013) IS [%2]
(0028,0002) US 1
(0028,0004) CS [MONOCHROME2]
(0028,0010) US 3
(0028,0011) US 4
(0028,0100) US 16
(0028,0101) US 16
(0028,0102) US 15
(0028,0103) US 0
(7fe0,0010) OW 0\1\2\3\4\5\6\7\8\9\a\b
)")
                   .arg(patient)
                   .arg(number)
                   .toUtf8());
    // Closing flushes the text to disk before the other program reads it.
    file.close();
    RunProgram("dump2dcm", {text, folder.filePath(name)});
    // The folder is imported as a whole later, so just the DICOM file may remain in it.
    QFile::remove(text);
}

class ImageModule : public testing::Test {
protected:
    void SetUp() override
    {
        // The members are static and survive the single test, so the library is loaded and the
        // module made once.
        if (Module)
            return;
        // Both databases come before the host, because their file names are written into its
        // tables: DISK_IMG leads to the volume, ARM_CONFIG to the image properties.
        Volume = std::make_unique<TTestDatabase>(VolumeTables(1));
        Properties = std::make_unique<TTestDatabase>(ImagePropertiesTables);
        Host = std::make_shared<TListeningHost>(
            QString("insert into DISK_IMG values ('1', '%1', 1, 1, null);"
                    "insert into ARM_CONFIG values ('Модуль диагностики', 'ImageDatabaseProp', '%2');"
                    "insert into KART (NUMBERKART, FAM, IM, OTCH) values (5, 'Иванова', 'Анна', '');"
                    "insert into PROTOCOL (ID, NUMBERKART, NUMBERISSL) values (1, 5, 7);")
                .arg(Volume->FileName(), Properties->FileName()));
        const QString name = QDir().relativeFilePath(IMAGE_MODULE); // as a host may call it
        // RTLD_NOW makes an unresolved symbol fail here rather than at its first call, and
        // RTLD_LOCAL keeps the module's symbols from serving libraries loaded later. The handle is
        // not closed, so the code stays mapped until the process ends.
        void *library = dlopen(QFile::encodeName(name), RTLD_NOW | RTLD_LOCAL);
        ASSERT_TRUE(library) << dlerror();
        auto *create =
            reinterpret_cast<TCreateAnalisImagesModule *>(dlsym(library, kCreateAnalisImagesModule));
        ASSERT_TRUE(create);
        // The factory hands the module back through its first argument. The lambda captures
        // nothing and therefore counts in a global.
        create(Module, Host, [](std::int32_t delta) { Objects += delta; });
        ASSERT_TRUE(Module);
        EXPECT_EQ(Objects, 1);
    }

    // Viewers that still load would ask the next test whether to stop.
    void TearDown() override
    {
        const QWidgetList all = QApplication::topLevelWidgets();
        // A QPointer turns null when its window is destroyed together with its owner, so no window
        // is deleted twice. Hidden windows are left alone.
        for (const auto &window : QList<QPointer<QWidget>>(all.begin(), all.end())) // some own others
            if (window && window->isVisible())
                delete window;
    }

    // The result is null when the module opens no window, as for a protocol that is open already.
    // Being a QPointer, it also turns null once the viewer is destroyed, which tests use to see
    // that it closed.
    QPointer<QWidget> Open(const TImagesProtocolIDList &protocols) const
    {
        return Module->ShowAnalisImagesForm(raNoLoad, protocols, ptDiagnost, 0);
    }

    void Tell(int event, const TProtocolID &protocol) const
    {
        // The messages interface is reached by a cast across from the module's main interface; if
        // the module lacked it, the cast would throw.
        dynamic_cast<IModuleMessages &>(*Module).ModuleMessage({WM_MODULE_NOTIFY, event, protocol});
        // Objects given to deleteLater() wait for an event loop, and most tests run none. Sending
        // these events by hand destroys a closed viewer before the test looks at its pointer.
        QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
    }

    // They live until the application quits.
    static inline std::unique_ptr<TTestDatabase> Volume, Properties;
    // Shared with the module, which must have let go of it by the end: the last test expects a use
    // count of 1.
    static inline std::shared_ptr<TListeningHost> Host;
    // A plain pointer that is not deleted here; it is set to null after the application has quit.
    static inline IAnalisImagesModule *Module = nullptr;
};

} // namespace

// What else it showed would be exchanged for a host's function of the same name.
TEST_F(ImageModule, ExportsItsFactoryAlone)
{
    // A line of nm has an address, a type letter and a name. Splitting at spaces gives three
    // parts, and a capital letter marks a global symbol, so "T" counts and "t" does not.
    QByteArray shown;
    for (const QByteArray &line : RunProgram("nm", {"-D", "--defined-only", IMAGE_MODULE}).split('\n'))
        if (const QList<QByteArray> symbol = line.split(' '); symbol.size() == 3 && symbol[1].isUpper())
            shown += symbol[2] + ' ';
    EXPECT_EQ(shown, QByteArray(kCreateAnalisImagesModule) + ' ');
}

TEST_F(ImageModule, OpensAndClosesProtocolsForItsHost)
{
    // The first number of a protocol tells its database. With -1 the study 5, 7 may open once,
    // while the same 5, 7 in database 2 gets a window of its own.
    const QPointer first = Open({{-1, 5, 7, ptDiagnost}});
    ASSERT_TRUE(first);
    EXPECT_TRUE(first->isVisible());
    EXPECT_FALSE(Open({{-1, 5, 7, ptDiagnost}})) << "it is open already";
    EXPECT_TRUE(Host->Heard.empty() || Host->Heard.back() == meShowProtocols);
    const QPointer elsewhere = Open({{2, 5, 7, ptDiagnost}});
    EXPECT_TRUE(elsewhere) << "the same numbers in another database are another patient";

    // Cleared so that whatever is heard afterwards can come just from the closing message.
    Host->Heard.clear();
    Tell(meCloseProtocol, {5, 7});
    EXPECT_FALSE(first);
    EXPECT_TRUE(Host->Heard.empty()) << "its own message came back";
}

TEST_F(ImageModule, FindsTheCaptureLibraryBesideItself)
{
    // A precondition of the test: were both in one folder, a search beside the program would find
    // the library as well and prove nothing.
    ASSERT_NE(QFileInfo(IMAGE_MODULE).absolutePath(), QCoreApplication::applicationDirPath());
    const QPointer<QWidget> viewer =
        Module->ShowAnalisImagesForm(raRedakt, {{-1, 5, 7, ptDiagnost}}, ptDiagnost, 0);
    ASSERT_TRUE(viewer);
    EXPECT_TRUE(Action(*viewer, "Ввод видео").isVisible());
}

TEST_F(ImageModule, ShowsAnAtlasWhoseStudiesOpenInViewers)
{
    // The section 1 gets one study, 5 and 7, which is the patient and study already in the host's
    // PROTOCOL table.
    Host->Database.RunSQL(R"(
        insert into ATLAS_STRUCT values (1, 0, 'Лёгкие', 0);
        insert into ATLAS_PROTOCOL values (1, 5, 7, null, null);)");
    // The module returns no pointer to the atlas, so windows are found by title among the visible
    // top-level ones.
    const auto window = [](const char *title) -> QWidget * {
        for (QWidget *widget : QApplication::topLevelWidgets())
            if (widget->isVisible() && widget->windowTitle() == title)
                return widget;
        return nullptr;
    };
    Module->ShowAtlas(Host, Host);
    QWidget *const atlas = window("Атлас диагностических изображений");
    ASSERT_TRUE(atlas);
    auto &sections = *atlas->findChild<QTreeWidget *>();
    sections.setCurrentItem(sections.topLevelItem(0));
    // Choosing a section must not open a viewer yet; the button does that.
    EXPECT_FALSE(window("Анализ изображений"));
    atlas->findChild<QToolButton *>("sbtIsobr")->click();
    EXPECT_TRUE(window("Анализ изображений"));
    atlas->findChild<QToolButton *>("sbtKart")->click();
    // The 5 is the patient's number from the atlas row, passed to the host as a request for the
    // card.
    EXPECT_EQ(Host->Told.join(';'), "card 5");
}

TEST_F(ImageModule, PutsAFluorographyViewerIntoAHostsWindow)
{
    // The frame gets this object by reference. It is declared before the window, so it is
    // destroyed after the window and the frame within it.
    struct TOwner : IFrameFluorographOwner {
        void ActiveProtocolChanged(int, int) override {}
        void GetProtocolPrintData(int, int, const TPatientDataForProtocol &, TProtocolDataPrintImages &,
                                  QByteArray &, bool &) override
        {
        }
    } owner;
    QWidget window;
    window.resize(800, 600);
    IFrameFluorograph *const frame = Module->CreateFluorographFrame(&window, {{-1, 5, 7}}, owner, false);
    window.show();
    // The frame has to be a single child widget, and the widget under the point 1, 1 must belong
    // to the host's window instead of floating as a window of its own.
    ASSERT_EQ(window.findChildren<QWidget *>(QString(), Qt::FindDirectChildrenOnly).size(), 1);
    EXPECT_EQ(window.childAt(1, 1)->window(), &window);
    frame->ShowProtocolImages(5, 7);
    EXPECT_TRUE(frame->CanCloseFrame());
}

TEST_F(ImageModule, StoresImportedImagesWithTheirOwnPatients)
{
    Host->Database.RunSQL(R"(
        insert into KART (NUMBERKART, FAM, IM, OTCH) values (11, 'Иванов', 'Иван', '');
        insert into KART (NUMBERKART, FAM, IM, OTCH) values (12, 'Петрова', 'Анна', '');
        insert into KART (NUMBERKART, FAM, IM, OTCH) values (13, 'Сидоров', 'Пётр', 'Ильич');
        insert into PROTOCOL (ID, NUMBERKART, NUMBERISSL) values (11, 11, 1);
        insert into PROTOCOL (ID, NUMBERKART, NUMBERISSL) values (12, 12, 2);
        insert into PROTOCOL (ID, NUMBERKART, NUMBERISSL) values (13, 13, 3);)");
    const QTemporaryDir scans;
    int number = 0;
    // The numbers follow this order. Scans 1 and 6 belong to patient 12, 3 and 7 to 13, 4 and 8 to
    // 11, though they differ in case, trailing carets or a space for a caret. Scans 2 and 5 fit
    // none of the three.
    for (const char *patient : {"ПЕТРОВА^АННА", "Кузнецов^Лев", "Сидоров^Пётр^Ильич", "Иванов^Иван^^",
                                "Кузнецов^Лев", "Петрова^Анна", "Сидоров^Пётр^Ильич", "Иванов Иван"}) {
        ++number;
        WriteScan(scans, QString::number(number), patient, number);
    }

    const QPointer<QWidget> viewer = Module->ShowAnalisImagesForm(
        raRedakt, {{-1, 11, 1, ptDiagnost}, {-1, 12, 2, ptDiagnost}, {-1, 13, 3, ptDiagnost}}, ptDiagnost, 0);
    // The import starts only after all three studies have their entry in the viewer, with up to 30
    // seconds for loading.
    ASSERT_TRUE(
        QTest::qWaitFor([&] { return viewer->findChildren<QWidget *>("FLoadStudy").size() == 3; }, 30000));
    QString question;
    // The answers are nested: the one for the question is registered before the folder is
    // accepted, since accepting lets the import go on and ask.
    WhenAsked([&](QWidget &chooser) {
        WhenTold([&](QWidget &dialog) {
            question = dialog.findChild<QLabel *>("Message")->text();
            Click(dialog, "No");
        });
        dynamic_cast<QFileDialog &>(chooser).setDirectory(scans.path());
        dynamic_cast<QDialog &>(chooser).accept();
    });
    Action(*viewer, "Импорт папки").trigger();
    EXPECT_TRUE(question.contains("Кузнецов Лев")) << question.toStdString();
    const auto *notice = viewer->findChild<QLabel *>("LeftOut");
    EXPECT_TRUE(notice->text().contains("Кузнецов Лев")) << notice->text().toStdString();

    QAction &save = Action(*viewer, "Запись изображений в базу данных");
    save.trigger();
    // The action's being enabled again serves as the sign that writing has ended.
    EXPECT_TRUE(QTest::qWaitFor([&] { return save.isEnabled(); }, 30000));
    // A protocol is written as database, patient and study, so "1.12.2 6" is scan 6 under patient
    // 12. Scans 2 and 5 are absent because the question was answered with No.
    EXPECT_EQ(Volume->RunSQL("select PROTOCOL_ID, IMAGE_NUMBER from IMAGES order by 1, 2;"),
              "1.11.1 4 1.11.1 8 1.12.2 1 1.12.2 6 1.13.3 3 1.13.3 7");
    viewer->close();
    // The volume is shared, and the last test counts the rows of IMAGES.
    Volume->RunSQL("delete from IMAGES;");
}

TEST_F(ImageModule, EndsWithItsHostWhenNobodyRefuses)
{
    bool ended = false;
    QPointer<QWidget> viewer;
    THostWindow hostWindow;
    // The steps run from a timer inside exec(), because quit() has no effect before the event loop
    // has started.
    QTimer::singleShot(0, qApp, [&] {
        // A failed ASSERT merely returns from this lambda. The guard then ends the loop, which
        // would otherwise run until the 60-second timer.
        const auto end = qScopeGuard([] {
            if (HasFatalFailure())
                QCoreApplication::exit(); // asks nobody
        });
        QObject::connect(qApp, &QCoreApplication::aboutToQuit, [&] { ended = true; });
        // Asks to quit, gives the loop 50 ms to act on it, and tells whether aboutToQuit was sent,
        // that is, whether nobody refused.
        const auto quits = [&] {
            QCoreApplication::quit();
            QTest::qWait(50);
            return ended;
        };
        hostWindow.Refuses = true;
        hostWindow.show();
        EXPECT_FALSE(quits()) << "a window of the host refused";
        hostWindow.Refuses = false;
        hostWindow.hide();
        // With the host's window hidden, this viewer is the last visible window, the case in which
        // Qt would by default end the application.
        Open({{-1, 5, 9, ptDiagnost}})->close();
        QTest::qWait(50);
        EXPECT_FALSE(ended) << "closing a viewer ended the host";

        viewer = Module->ShowAnalisImagesForm(raRedakt, {{-1, 5, 7, ptDiagnost}}, ptDiagnost, 0);
        // The name of the study stands in the window before it has any images.
        ASSERT_TRUE(QTest::qWaitFor([&] { return viewer->findChild<QWidget *>("FLoadStudy"); }, 30000));
        ImportPicture(*viewer);
        QString question;
        WhenTold([&](QWidget &dialog) {
            question = dialog.findChild<QLabel *>("Message")->text();
            Click(dialog, "Cancel");
        });
        // Cancel must stop the quitting and leave the viewer open with its unsaved picture, which
        // is then saved below.
        EXPECT_FALSE(quits()) << "an image is not saved";
        EXPECT_EQ(question, "Изображение № 1/1 не сохранено в базе данных. Сохранить?\n"
                            "\"Отказ\": не сохранять ни это изображение, ни следующие.");
        ASSERT_TRUE(viewer && viewer->isVisible());

        Host->Heard.clear();
        QAction &save = Action(*viewer, "Запись изображений в базу данных");
        save.trigger();
        ASSERT_TRUE(QTest::qWaitFor([&] { return save.isEnabled(); }, 30000));
        EXPECT_EQ(Host->Heard, std::vector<int>{meImagesSaved});
        EXPECT_EQ(Volume->RunSQL("select PROTOCOL_ID, SERIES_NUMBER, IMAGE_NUMBER from IMAGES;"),
                  "1.5.7 1 1");
        // Saving also notes the disk in the host's own table: 1 is the number of the volume in
        // DISK_IMG.
        EXPECT_EQ(Host->Database.RunSQL(
                      "select NUMBERDISKISOBR from PROTOCOL where NUMBERKART = 5 and NUMBERISSL = 7;"),
                  "1");
        EXPECT_EQ(Objects, 1);

        // A second unsaved picture makes the viewer ask once more. Yes saves it, which gives the
        // count of 2 after the loop, and closing the host's window then ends the application.
        ImportPicture(*viewer);
        hostWindow.show();
        WhenAsked([](QWidget &dialog) { Click(dialog, "Yes"); });
        hostWindow.close();
    });
    constexpr int stuck = 1;
    // Ends a hanging run with exit code 1, so that the comparison with 0 fails instead of waiting
    // forever.
    QTimer::singleShot(60000, qApp, [] { QCoreApplication::exit(stuck); });
    EXPECT_EQ(QCoreApplication::exec(), 0) << "the host has no window, and goes on";
    Module = nullptr;
    EXPECT_TRUE(ended);
    EXPECT_EQ(Volume->RunSQL("select count(*) from IMAGES;"), "2");
    EXPECT_EQ(Objects, 0);
    EXPECT_FALSE(viewer);
    EXPECT_EQ(Host.use_count(), 1);
}
