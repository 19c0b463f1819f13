/*
 * Feeds made-up scanner files to the viewer's import and checks which window takes them and which
 * are moved to a folder of their own. The import is started either directly with ImportImagesICR
 * or by a COPYDATA_IMPORT_ICR message, whose work goes on in the event loop, so those tests wait
 * for a state instead of reading it at once. Scan makes the files, Arrived counts what the
 * fixture's window gained, and ExpectSetAside reads the folder's name out of the message shown to
 * the user. Dialog answers are armed before the step that opens the dialog.
 */
#include "viewer/exchange/outside_program.h"
#include "viewer/exchange_window.h"

#include "support/dialog_answers.h"
#include "support/image_databases.h"
#include "support/test_host.h"
#include "viewer/exchange/outside_imports.h"
#include "viewer/exchange/outside_messages.h"
#include "viewer/frame/frame_settings.h"

#include <QtNetwork/QLocalServer>

#include <future>

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

namespace {

// The scanner deletes nothing itself, and its files name no patient.
class ScannerImport : public ExchangeWindow, protected TOutsideProgram {
protected:
    // The window goes first, while the settings still name the scan folder. The settings outlive
    // the test, so they are put back to their defaults for the next one.
    ~ScannerImport() override
    {
        delete Window;
        FrameSettings() = {};
    }

    // Opens patient 1 afresh and makes the window active, as a message goes to the window in use.
    // The count is taken last, after loading, so that Arrived starts from 0 with each call.
    void OpenStudy(TAnalisIsobrMode mode)
    {
        delete Window;
        Open(1, mode);
        WaitForImages();
        Window->activateWindow();
        ASSERT_TRUE(QTest::qWaitForWindowActive(Window));
        FrameSettings().PathImagesICR = Files.path();
        FBefore = Frame().Images().Count();
    }
    int Arrived() const { return Frame().Images().Count() - FBefore; }

    void Write(const QString &name, const QByteArray &bytes) const
    {
        QFile file(Files.filePath(name));
        ASSERT_TRUE(file.open(QIODevice::WriteOnly));
        file.write(bytes);
    }
    // A whole scan is 4 x 4 pixels of 8 bits, that is 16 bytes, after 8 bytes in front: 24 in all.
    // Fewer pixels give a file that is cut short or still being written. A second call with the
    // same name overwrites both files.
    void Scan(const QString &name, int pixels = 16) const
    {
        Write(name + ".INI",
              "[Raw Image Header]\nImage Width=4\nImage Height=4\n[Image Info]\nBits Allocated=8\n");
        Write(name + ".icr", QByteArray(8 + pixels, 'a'));
    }

    // QDir::System makes the list show named pipes too, which QDir::Files alone leaves out.
    // Sorting without regard to case puts "x.icr" before "x.INI", and the expected lists rely on
    // that.
    static QStringList FilesIn(const QString &folder)
    {
        return QDir(folder).entryList(QDir::Files | QDir::System, QDir::Name | QDir::IgnoreCase);
    }
    // The folder is the text between the first two quotation marks of the message. It must lie
    // directly in the scan folder and hold exactly these files, while no loose file is left beside
    // it. Folders do not count there, as FilesIn lists none.
    void ExpectSetAside(const QString &told, const QStringList &files) const
    {
        const QString folder = told.section('"', 1, 1);
        EXPECT_EQ(QFileInfo(folder).path(), Files.path()) << told.toStdString();
        EXPECT_EQ(FilesIn(folder), files);
        EXPECT_EQ(FilesIn(Files.path()), QStringList());
    }
    // Arms the answer to one message, so it must be called before that message can appear, and
    // again for the next.
    void ReadNextMessage()
    {
        WhenTold([this](QWidget &dialog) {
            Told = dialog.findChild<QLabel *>("Message")->text();
            Click(dialog, "OK");
        });
    }

    // Clear this before waiting for another message: the waits end as soon as it is not empty, and
    // an old text would end them at once.
    QString Told;

private:
    int FBefore = 0;
};

} // namespace

// In a window for viewing, the images are shown and their files are still kept. Scanning the same
// name twice must give two folders, each with its own pair.
TEST_F(ScannerImport, WhatAWindowOnlyShowsIsNotTheNextPatients)
{
    OpenStudy(raSmotr);
    QStringList told;
    for (const int count : {1, 2}) {
        Scan("x[1]");
        ImportImagesICR(Frame());
        EXPECT_EQ(Arrived(), count);
        told += Notice();
    }
    EXPECT_NE(told[0], told[1]) << "a name that comes again replaces nothing";
    for (const QString &text : told)
        ExpectSetAside(text, {"x[1].icr", "x[1].INI"});

    OpenStudy(raRedakt);
    Scan("y");
    ImportImagesICR(Frame());
    EXPECT_EQ(Arrived(), 1);
    EXPECT_EQ(Notice(), "");
    EXPECT_EQ(FilesIn(Files.path()), QStringList());
    // Both folders are from the viewing window above. The import into the editing window has used
    // up its files and added no folder.
    EXPECT_EQ(QDir(Files.path()).entryList(QDir::Dirs | QDir::NoDotAndDotDot).size(), 2);
}

// Here x has 15 of its 16 pixel bytes, so it fails while y still arrives. The check inside the
// dialog shows that the files have left the scan folder before the user answers.
TEST_F(ScannerImport, WhatIsNotWholeIsKeptAside)
{
    OpenStudy(raRedakt);
    Scan("x", 15);
    Scan("y");
    WhenTold([this](QWidget &error) {
        EXPECT_EQ(FilesIn(Files.path()), QStringList()) << "the next scan may come now";
        Click(error, "OK");
    });
    ImportImagesICR(Frame());
    EXPECT_EQ(Arrived(), 1);
    ExpectSetAside(Notice(), {"x.icr", "x.INI"});
}

TEST_F(ScannerImport, AStopKeepsAllAside)
{
    OpenStudy(raRedakt);
    Scan("a");
    Write("b.icr", {});
    Scan("c");
    const QByteArray slow = QFile::encodeName(Files.filePath("b.ini")); // nobody writes into it
    // Opening a named pipe for reading blocks until someone opens it for writing. That holds the
    // import at b, after a and before c, for as long as the test needs.
    ASSERT_EQ(mkfifo(slow.constData(), 0600), 0);
    // The stop is clicked before the reader is let go, so the import cannot finish first.
    // O_NONBLOCK makes the opening fail at once if no reader is there, where it would otherwise
    // hang the test.
    WhenAsked([&](QWidget &progress) {
        ReadNextMessage();
        ClickStop(progress);
        close(open(slow.constData(), O_WRONLY | O_NONBLOCK)); // lets the reader go
    });
    ImportImagesICR(Frame());
    EXPECT_EQ(Arrived(), 0);
    ExpectSetAside(Told, {"a.icr", "a.INI", "b.icr", "b.ini", "c.icr", "c.INI"});
}

TEST_F(ScannerImport, WaitsForWhatTheScannerStillWrites)
{
    OpenStudy(raRedakt);
    Scan("a");
    Scan("b", 0);
    QTimer scanner;
    // The file b.icr starts with its first 8 bytes and grows by one each 100 ms, so it is whole
    // after about 1.6 seconds, well after the message was sent.
    int missing = 16;
    QObject::connect(&scanner, &QTimer::timeout, [&] {
        QFile file(Files.filePath("b.icr"));
        ASSERT_TRUE(file.open(QIODevice::Append));
        file.write("a");
        if (--missing == 0)
            scanner.stop();
    });
    scanner.start(100);
    EXPECT_EQ(Send(COPYDATA_IMPORT_ICR, {}), 0);
    EXPECT_TRUE(QTest::qWaitFor([this] { return Arrived() == 2; }, 20000));
    EXPECT_EQ(Notice(), "");
    EXPECT_TRUE(QTest::qWaitFor([this] { return FilesIn(Files.path()).isEmpty(); }));
}

TEST_F(ScannerImport, WhatIsStillWrittenIsNotForTheNextWindow)
{
    OpenStudy(raRedakt);
    Scan("a");
    QTimer scanner;
    // Rewriting goes on for about 2.2 seconds. The second window is opened after 1.5, while a is
    // still changing, and yet a belongs to the first window, which was in use when the message
    // came.
    int left = 22;
    QObject::connect(&scanner, &QTimer::timeout, [&] {
        Scan("a");
        if (--left == 0)
            scanner.stop();
    });
    scanner.start(100);
    EXPECT_EQ(Send(COPYDATA_IMPORT_ICR, {}), 0);
    QTest::qWait(1500);
    TfrmAnalisIsobr next(DataModule, raRedakt);
    next.show();
    next.activateWindow();
    ASSERT_TRUE(QTest::qWaitForWindowActive(&next)
                && QTest::qWaitFor([&] { return !next.Frame().IsLoading(); }));
    const int before = next.Frame().Images().Count();
    Scan("b");
    EXPECT_EQ(Send(COPYDATA_IMPORT_ICR, {}), 0);
    EXPECT_TRUE(QTest::qWaitFor([this] { return FilesIn(Files.path()).isEmpty(); }, 20000));
    EXPECT_TRUE(QTest::qWaitFor([this] { return Arrived() == 1; }));
    EXPECT_EQ(next.Frame().Images().Count(), before + 1);
}

TEST_F(ScannerImport, WhatIsBegunAfterTheMessageIsOnlyForAWindowThatStaysInUse)
{
    OpenStudy(raRedakt);
    TfrmAnalisIsobr next(DataModule, raRedakt);
    next.show();
    ASSERT_TRUE(QTest::qWaitFor([&] { return !next.Frame().IsLoading(); }));
    const int before = next.Frame().Images().Count();
    const auto activate = [](QWidget &window) {
        window.activateWindow();
        ASSERT_TRUE(QTest::qWaitForWindowActive(&window));
    };
    // Makes the fixture's window the one used last, then sends the message between scans a and b.
    // The timer keeps rewriting b until this function returns, so b is still unfinished when a has
    // arrived and turn runs.
    const auto scanTwo = [&](const std::function<void()> &turn) {
        activate(next);
        activate(*Window);
        const int arrived = Arrived();
        Scan("a");
        EXPECT_EQ(Send(COPYDATA_IMPORT_ICR, {}), 0);
        Scan("b");
        QTimer scanner;
        QObject::connect(&scanner, &QTimer::timeout, [this] { Scan("b"); });
        scanner.start(100);
        EXPECT_TRUE(QTest::qWaitFor([&] { return Arrived() > arrived; }, 20000));
        turn();
    };
    scanTwo([] {});
    EXPECT_TRUE(QTest::qWaitFor([this] { return Arrived() == 2; }, 20000));
    // A second message comes while the first window is still in use, so b belongs to it although
    // the other window is active by the time b is finished.
    scanTwo([&] {
        EXPECT_EQ(Send(COPYDATA_IMPORT_ICR, {}), 0);
        activate(next);
    });
    EXPECT_TRUE(QTest::qWaitFor([this] { return Arrived() == 4; }, 20000)) << "told of in time";

    // The same two steps the other way round: now the message is for the other window, and b has
    // no clear owner.
    const auto turnToNext = [&] {
        activate(next);
        EXPECT_EQ(Send(COPYDATA_IMPORT_ICR, {}), 0);
    };
    // The link names the socket of the viewer in use. Pointing it elsewhere looks as if another
    // process had taken over.
    const auto turnToAnotherProcess = [this] {
        const QString name = Runtime.filePath("image_analysis");
        EXPECT_TRUE(QFile::remove(name) && QFile::link(name + ".1", name));
    };
    for (const std::function<void()> &turn : {std::function<void()>(turnToNext), {turnToAnotherProcess}}) {
        Told.clear();
        ReadNextMessage();
        scanTwo(turn);
        ASSERT_TRUE(QTest::qWaitFor([this] { return !Told.isEmpty(); }, 20000));
        ExpectSetAside(Told, {"b.icr", "b.INI"});
    }
    // The first two rounds brought both images, 4 in all, and the last two brought a alone: 4 + 1
    // + 1.
    EXPECT_EQ(Arrived(), 6);
    EXPECT_EQ(next.Frame().Images().Count(), before);
}

// One without a host takes none.
TEST_F(ScannerImport, WhatIsBegunAfterTheMessageCanOnlyBeForAnotherViewerWithAHost)
{
    const TTestDatabase properties(ImagePropertiesTables);
    const TdtmAnalisIMG module(std::make_shared<TTestHost>(
        QString("insert into ARM_CONFIG values ('Модуль диагностики', 'ImageDatabaseProp', '%1');"
                "insert into PROTOCOL (NUMBERKART, NUMBERISSL) values (5, 7);")
            .arg(properties.FileName())));
    auto window =
        std::make_unique<TfrmAnalisIsobr>(module, raRedakt, TImagesProtocolIDList{{-1, 5, 7, ptDiagnost}});
    window->show();
    ASSERT_TRUE(QTest::qWaitForWindowActive(window.get())
                && QTest::qWaitFor([&] { return !window->Frame().IsLoading(); }));
    FrameSettings().PathImagesICR = Files.path();
    const QString name = Runtime.filePath("image_analysis"), own = QFile::symLinkTarget(name);
    // Sends the message for a, points the link at another viewer's socket, and only then scans b.
    // With thatCloses the other viewer also ends and takes the link with it. The own link is put
    // back at the end, and an existing one has to be removed first, as QFile::link does not
    // overwrite.
    const auto scanTwoAndTurnTo = [&](const QString &viewer, bool thatCloses = false) {
        Scan("a");
        EXPECT_EQ(Send(COPYDATA_IMPORT_ICR, {}), 0);
        QLocalServer other;
        EXPECT_TRUE(other.listen(name + viewer));
        EXPECT_TRUE(QFile::remove(name) && QFile::link(other.fullServerName(), name));
        Scan("b");
        if (thatCloses) {
            other.close();
            EXPECT_TRUE(QFile::remove(name));
        }
        EXPECT_TRUE(QTest::qWaitFor([this] { return FilesIn(Files.path()).isEmpty(); }, 20000));
        EXPECT_TRUE((thatCloses || QFile::remove(name)) && QFile::link(own, name));
    };
    ReadNextMessage();
    scanTwoAndTurnTo(".1");
    EXPECT_EQ(window->Frame().Images().Count(), 2);
    ASSERT_EQ(Told, "");

    // What nobody hears of would wait for the next patient. A crashed host's was for one of its own.
    for (const auto &[viewer, hasCrashed, isTakenOver] :
         {std::tuple(".1", false, false), {".1", true, true}, {".1.host", true, false}}) {
        QLocalServer inUse;
        ASSERT_TRUE(inUse.listen(name + viewer) && QFile::remove(name)
                    && QFile::link(inUse.fullServerName(), name));
        // A connection that drops without a word is how the end of another viewer looks from here.
        // The link may be taken over only when the viewer it names is gone and was not one with a
        // host.
        QLocalSocket link;
        link.connectToServer(own);
        QTest::qWait(50);
        link.abort();
        QTest::qWait(50); // its process closes one socket after the other
        if (hasCrashed)
            inUse.close();
        // Two of the three cases expect that nothing happens, which cannot be waited for, so the
        // time is fixed.
        QTest::qWait(400);
        EXPECT_EQ(QFile::symLinkTarget(name) == own, isTakenOver) << viewer;
    }
    EXPECT_TRUE(QFile::remove(name) && QFile::link(own, name));

    QLocalServer other; // crashed, and was in use before the clock was set back
    const QString crashed = name + ".2.host";
    ASSERT_TRUE(other.listen(name + ".2") && QFile::rename(other.fullServerName(), crashed));
    Scan("a");
    EXPECT_EQ(Send(COPYDATA_IMPORT_ICR, {}), 0);
    Scan("b");
    EXPECT_TRUE(QTest::qWaitFor([this] { return FilesIn(Files.path()).isEmpty(); }, 20000));
    EXPECT_EQ(window->Frame().Images().Count(), 4);
    ASSERT_EQ(Told, "");
    EXPECT_TRUE(QFile::remove(crashed));

    // The viewer that takes over has a host, so b could be for its patient: a arrives and b is
    // kept aside, whether or not that viewer has closed since. The message for the first round was
    // armed before the first scans and not used up there.
    for (const bool closes : {false, true}) {
        const int before = window->Frame().Images().Count();
        scanTwoAndTurnTo(".1.host", closes);
        ASSERT_TRUE(QTest::qWaitFor([this] { return !Told.isEmpty(); }, 20000));
        ExpectSetAside(std::exchange(Told, {}), {"b.icr", "b.INI"});
        EXPECT_EQ(window->Frame().Images().Count(), before + 1);
        ReadNextMessage();
    }

    other.close();
    ASSERT_TRUE(other.listen(name + ".1.host"));
    window.reset();
    EXPECT_EQ(QFile::symLinkTarget(name), "") << "its late scans are for no other host's patient";
}

TEST_F(ScannerImport, ASecondImportWaitsForTheFirst)
{
    OpenStudy(raRedakt);
    Scan("a");
    Write("b.icr", {});
    const QByteArray slow = QFile::encodeName(Files.filePath("b.ini")); // nobody writes into it
    ASSERT_EQ(mkfifo(slow.constData(), 0600), 0);
    EXPECT_EQ(Send(COPYDATA_IMPORT_ICR, {}), 0);
    // Declared outside the answer because the future of std::async waits for its thread when
    // destroyed, which would block the dialog. It is declared after slow, so it is destroyed
    // first, while the thread's reference still holds.
    std::future<void> reader;
    WhenAsked([&](QWidget &) {
        EXPECT_EQ(Send(COPYDATA_IMPORT_ICR, {}), 0);
        QTest::qWait(1500); // its turn would be now
        ReadNextMessage();
        // Lets the reader go, which may not be there yet.
        reader = std::async(std::launch::async, [&slow] { close(open(slow.constData(), O_WRONLY)); });
    });
    EXPECT_TRUE(QTest::qWaitFor([this] { return !Told.isEmpty(); }, 20000));
    EXPECT_EQ(Arrived(), 1);
}

TEST_F(ScannerImport, WhatComesForAWindowThatGoesIsKeptAside)
{
    // One round hides the window before the message, as a window that is saving would be, and the
    // other leaves it visible. Either way it is deleted before the import has had its turn.
    for (const bool isSaving : {true, false}) {
        OpenStudy(raRedakt);
        Scan("x");
        Window->setHidden(isSaving);
        EXPECT_EQ(Send(COPYDATA_IMPORT_ICR, {}), 0);
        delete Window;
        Told.clear();
        ReadNextMessage();
        ASSERT_TRUE(QTest::qWaitFor([this] { return !Told.isEmpty(); }, 10000));
        ExpectSetAside(Told, {"x.icr", "x.INI"});
    }
}

TEST_F(ScannerImport, WhatWaitsWhenTheProgramEndsIsKeptAside)
{
    OpenStudy(raRedakt);
    Scan("x");
    EXPECT_EQ(Send(COPYDATA_IMPORT_ICR, {}), 0);
    delete Window;
    ReadNextMessage();
    // The quit is queued because it would do nothing before exec has started the loop. The files
    // must be set aside and told of by the time exec returns, as nothing runs the loop afterwards.
    QTimer::singleShot(0, qApp, &QCoreApplication::quit);
    QCoreApplication::exec();
    ExpectSetAside(Told, {"x.icr", "x.INI"});
}
