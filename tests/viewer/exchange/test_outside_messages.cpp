/*
 * Tests the messages by which other programs hand images to a running viewer through a local
 * socket. A message is a number, the length of its data and the data; the tests send it, check the
 * answer and then look at the window that should have taken the image. Which window that is
 * depends on the one last active, so a test has to wait for activation before it sends. Sockets
 * and links live in the Runtime folder, which must be empty once the window is gone.
 */
#include "viewer/exchange/outside_program.h"
#include "viewer/exchange_window.h"

#include "support/dialog_answers.h"
#include "viewer/exchange/outside_messages.h"
#include "viewer/windows/filter_window.h"

#include <QBuffer>
#include <QDataStream>
#include <QtNetwork/QLocalSocket>

#include <array>
#include <chrono>
#include <filesystem>

#include <malloc.h>

namespace {

class OutsideMessages : public ExchangeWindow, protected TOutsideProgram {
protected:
    ~OutsideMessages() override
    {
        delete Window;
        // QDir::System is needed to list sockets and broken links; without it leftovers would go
        // unseen.
        EXPECT_TRUE(QDir(Runtime.path()).isEmpty(QDir::AllEntries | QDir::System | QDir::NoDotAndDotDot));
    }

    void OpenStudy(TAnalisIsobrMode mode)
    {
        Open(1, mode);
        WaitForImages();
        Window->activateWindow();
        // Messages go to the viewer in use, so the window must really be active before a test
        // sends one.
        ASSERT_TRUE(QTest::qWaitForWindowActive(Window));
    }

    // Two frames of a camera.
    QString MakeFilm() const
    {
        const QString name = Files.filePath("Кадры.raw");
        QFile file(name);
        EXPECT_TRUE(file.open(QIODevice::WriteOnly));
        QDataStream stream(&file);
        stream.setByteOrder(QDataStream::LittleEndian);
        // By default QDataStream writes a float as 8 bytes; this makes 12.5f take 4.
        stream.setFloatingPointPrecision(QDataStream::SinglePrecision);
        stream << std::uint16_t{1} << 4 << 3 << std::uint8_t{3} << 700 << 300 << 2 << 12.5f;
        // Two frames of 4 by 3 values make 4 * 3 * 2 = 24 numbers of 16 bits.
        for (std::uint16_t i = 0; i < 24; ++i)
            stream << i;
        return name;
    }
    static QByteArray Utf16(const QString &text)
    {
        // The size counts the closing zero as well, at two bytes a character: "ab" gives 6 bytes.
        return {reinterpret_cast<const char *>(text.utf16()), 2 * (text.size() + 1)};
    }
};

} // namespace

TEST_F(OutsideMessages, BringImagesIntoTheWindowThatEdits)
{
    OpenStudy(raRedakt);
    const int before = Frame().Images().Count();
    QBuffer bitmap;
    QImage picture(30, 20, QImage::Format_RGB32);
    picture.fill(Qt::red);
    ASSERT_TRUE(picture.save(&bitmap, "BMP"));
    EXPECT_EQ(Send(COPYDATA_IMPORT_BMP, bitmap.data()), 0);
    EXPECT_EQ(Frame().Images().Count(), before + 1) << "before the answer";

    const QString film = MakeFilm();
    EXPECT_EQ(Send(COPYDATA_IMPORT_GIGE_VISION, Utf16(film)), 1);
    // The film is read after the answer, so the test waits until its file is removed, which marks
    // the end of the import. Its two frames count as one image.
    EXPECT_TRUE(QTest::qWaitFor([&] { return !QFile::exists(film); }));
    EXPECT_EQ(Frame().Images().Count(), before + 2);
    EXPECT_EQ(Send(COPYDATA_IMPORT_BMP + 1, {}), 0);
    EXPECT_EQ(Frame().Images().Count(), before + 2);
}

// Each viewer with the patient whose pictures the user makes in it.
TEST_F(OutsideMessages, ReachTheViewerInUse)
{
    OpenStudy(raRedakt);
    const QPointer other = new TfrmAnalisIsobr(DataModule, raRedakt);
    other->show();
    ASSERT_TRUE(QTest::qWaitFor([&] { return !other->Frame().IsLoading(); }));
    QBuffer bitmap;
    ASSERT_TRUE(QImage(30, 20, QImage::Format_RGB32).save(&bitmap, "BMP"));
    // Counts anew at each call, so the steps below don't depend on how many images earlier ones
    // brought.
    const auto expectAt = [&](TfrmAnalisIsobr &window, const char *when) {
        const int before = window.Frame().Images().Count();
        EXPECT_EQ(Send(COPYDATA_IMPORT_BMP, bitmap.data()), 0);
        EXPECT_EQ(window.Frame().Images().Count(), before + 1) << when;
    };
    const auto activate = [](QWidget &window) {
        window.activateWindow();
        ASSERT_TRUE(QTest::qWaitForWindowActive(&window));
    };
    activate(*other);
    expectAt(*other, "clicked");
    // Opens the filter window of the first viewer. Activating it must count as using that viewer,
    // although the other one was clicked last.
    Frame().Actions()[actFiltr].setChecked(true);
    for (QWidget *const tool : QApplication::topLevelWidgets())
        if (dynamic_cast<TfrmFiltr *>(tool))
            activate(*tool);
    expectAt(*Window, "a tool window of the first one");
    // Makes the other viewer the last one used and then deletes it, so the message has to fall
    // back to the remaining one.
    activate(*other);
    delete other;
    expectAt(*Window, "the only one left");

    Window->hide(); // as it does while it saves
    QString told;
    // With no visible viewer left the image is refused, and the user has to be told, since the
    // sender gets the same 0 as for success.
    WhenTold([&](QWidget &message) {
        told = message.findChild<QLabel *>("Message")->text();
        Click(message, "OK");
    });
    EXPECT_EQ(Send(COPYDATA_IMPORT_BMP, bitmap.data()), 0);
    EXPECT_TRUE(told.contains("не принято")) << told.toStdString();
}

// A viewer without a host shows the disc that a patient has brought. Her study is open in another one.
TEST_F(OutsideMessages, OfScansGoToTheViewerWithAHostThatWasInUseLast)
{
    const QString name = Runtime.filePath("image_analysis");
    const auto now = std::filesystem::file_time_type::clock::now();
    std::array<QLocalServer, 3> hosts;
    for (std::size_t i = 0; i < hosts.size(); ++i) {
        ASSERT_TRUE(hosts[i].listen(name + QString(".%1.host").arg(i)));
        // The times of the sockets stand for their last use: 3, 2 and 1 minutes ago, so hosts[2]
        // is the latest.
        std::filesystem::last_write_time(hosts[i].fullServerName().toStdString(),
                                         now - std::chrono::minutes(3 - i));
    }
    const QString crashed = name + ".3.host";
    // Renamed before close, which would remove the socket under its own name. What remains looks
    // like the latest host but has nobody listening, so hosts[1] is the one to be found.
    ASSERT_TRUE(QFile::rename(hosts[2].fullServerName(), crashed));
    hosts[2].close();

    OpenStudy(raImageViewer);
    ASSERT_TRUE(hosts[1].waitForNewConnection(1000) && hosts[1].nextPendingConnection())
        << "by which it hears of a crash";
    for (const bool isHidden : {false, true}) { // as it is while it closes
        Window->setHidden(isHidden);
        EXPECT_EQ(Send(COPYDATA_IMPORT_ICR, {}), 0);
        ASSERT_TRUE(hosts[1].waitForNewConnection(1000));
        QLocalSocket &sender = *hosts[1].nextPendingConnection();
        // waitForReadyRead waits for new data and would time out if the 8 bytes had already
        // arrived. They are a number and a zero length, with no data after them.
        EXPECT_TRUE(sender.bytesAvailable() == 8 || sender.waitForReadyRead(1000));
        EXPECT_EQ(sender.readAll(), QByteArray::fromHex("bcf72f0100000000"));
    }
    delete Window;
    EXPECT_EQ(QFile::symLinkTarget(name), hosts[1].fullServerName()) << "also before the user turns to it";
    EXPECT_FALSE(hosts[0].hasPendingConnections());
    // The link and the dead socket belong to no server any more and would fail the check for an
    // empty folder.
    EXPECT_TRUE(QFile::remove(name) && QFile::remove(crashed));
}

TEST_F(OutsideMessages, OutliveASenderThatLeavesWhileTheUserReads)
{
    OpenStudy(raRedakt);
    QLocalSocket sender;
    sender.connectToServer(Runtime.filePath("image_analysis"));
    QTest::qWait(50); // the data come by themselves
    QDataStream stream(&sender);
    stream.setByteOrder(QDataStream::LittleEndian);
    // A length of 4 and then four zero bytes: a complete message whose data are no bitmap, so an
    // error is shown.
    stream << std::uint32_t{COPYDATA_IMPORT_BMP} << 4 << 0; // no picture
    QEventLoop program; // nothing is deleted later without one
    WhenTold([&](QWidget &error) {
        sender.abort();
        // The delay lets the viewer notice the broken connection while the error is still open.
        // After that the dialog returns into code that had been serving this sender.
        QTimer::singleShot(200, &error, [&] {
            Click(error, "OK");
            program.quit();
        });
    });
    mallopt(M_PERTURB, 0xA5); // freed memory doesn't look sound by chance
    program.exec();
    mallopt(M_PERTURB, 0);
    // An answer shows that the viewer still serves new senders.
    EXPECT_EQ(Send(COPYDATA_IMPORT_BMP + 1, {}), 0);
}

TEST_F(OutsideMessages, NameNoFilesToAWindowThatOnlyShows)
{
    OpenStudy(raImageViewer);
    const int before = Frame().Images().Count();
    const QString film = MakeFilm();
    for (const auto message : {COPYDATA_IMPORT_GIGE_VISION, COPYDATA_IMPORT_AVI, COPYDATA_IMPORT_XRAY_VIDEO})
        EXPECT_EQ(Send(message, Utf16(film)), 0);
    // Gives a delayed import the chance to run; without this the checks below could pass too
    // early. The film must also still exist, as an editing window removes it after the import.
    QCoreApplication::processEvents();
    EXPECT_EQ(Frame().Images().Count(), before);
    EXPECT_TRUE(QFile::exists(film));

    QBuffer bitmap;
    ASSERT_TRUE(QImage(30, 20, QImage::Format_RGB32).save(&bitmap, "BMP"));
    EXPECT_EQ(Notice(), "");
    // A bitmap travels in the message itself, so unlike a file name it is not ignored here, but
    // the notice has to say that it is not saved.
    EXPECT_EQ(Send(COPYDATA_IMPORT_BMP, bitmap.data()), 0);
    EXPECT_TRUE(Notice().contains("не сохранено")) << "nobody has another copy";
}
