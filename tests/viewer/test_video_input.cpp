/*
 * Drives the capture library and the remote video window from both ends. For the library,
 * TCaptured plays the viewer and records what it is given, while callbacks set with WhenAsked
 * press the buttons of the capture window; they are set before CreateVideoCaptureWindow, which
 * returns only when that window has closed. For remote video, a local server sends JPEG pictures,
 * each behind its length, and the tests watch what the window shows or reports.
 */
#include "viewer/viewer_window.h"

#include "imaging/film/play_video.h"
#include "platform/files/temp_folder.h"
#include "support/dialog_answers.h"
#include "support/errors.h"
#include "support/full_disk.h"
#include "support/test_host.h"
#include "viewer/capture/capture_libraries.h"
#include "viewer/tools/remote_video.h"

#include <QBuffer>
#include <QLabel>
#include <QMessageBox>
#include <QScopeGuard>
#include <QtEndian>
#include <QtNetwork/QTcpServer>

#include <cstring>

namespace {

// The viewer, as a capture library sees it.
class TCaptured : public IVideoCaptureParentForm, public IVideoCaptureParentForm5 {
public:
    void AddCapturedImage(const TCapturedFrame &frame) override
    {
        ScaleX = frame.ScaleX;
        // In a BITMAPINFOHEADER the width and height are two 32-bit numbers after the 4-byte size
        // field.
        std::memcpy(Size, frame.BitmapInfo.data() + 4, sizeof Size);
        // Three bytes a pixel without padding: a row of 320 pixels has 960 bytes, already a
        // multiple of 4.
        EXPECT_EQ(frame.Bits.size(), static_cast<std::size_t>(Size[0] * 3 * Size[1]));
        FirstBytes = {frame.Bits.begin(), frame.Bits.begin() + 3};
        LastRow = {frame.Bits.end() - Size[0] * 3, frame.Bits.end() - Size[0] * 3 + 3};
    }
    // Takes over the file when it succeeds: the frames are counted and the file is removed. A
    // refusal throws before the file is touched, so it is still there for the library to keep.
    void AddCapturedVideoFile(const QString &fileName, TDateTime dateTime, double, double) override
    {
        FilmTime = dateTime;
        if (Refuses)
            throw std::runtime_error("Мало места.");
        ThxPlayVideo film;
        film.RenderFile(fileName);
        FrameCount = film.FrameCount();
        QFile::remove(fileName);
    }
    TEtalonList GetEtalonList() override { return {{"линейка", 0.5, 0.5}}; }
    void AddCapturedDicomData(TByteSpan, int, int) override {}
    QString GetPatientName() override { return "Иванов"; }
    QString GetKinoTempFolder() override { return TempFolder(); }

    double ScaleX = 0;
    std::int32_t Size[2] = {};
    std::vector<std::uint8_t> FirstBytes, LastRow;
    int FrameCount = 0;
    TDateTime FilmTime = 0;
    bool Refuses = false;
};

// Reads the next message of a window that is modal itself, and closes it.
void WhenTold(const std::function<void(QMessageBox &)> &read)
{
    WhenAsked([read](QWidget &dialog) {
        auto *const message = dynamic_cast<QMessageBox *>(&dialog);
        // The capture window is modal too and may be found first; the wait then starts anew with
        // the same reader.
        if (!message)
            return WhenTold(read);
        read(*message);
        message->close();
    });
}

void LoadWithTestPicture(TCaptureLibrary &library)
{
    // The folder variable is set only for the time of Load, so that later tests don't inherit it.
    qputenv(kProgramFolderVariable, CAPTURE_LIBRARY_FOLDER);
    qputenv("VIDEO_TEST_PICTURE", "1");
    library.Load();
    qunsetenv(kProgramFolderVariable);
    ASSERT_TRUE(library.CreateVideoCaptureWindow);
}

// Puts the length in front as four big-endian bytes that don't count themselves: "first" becomes
// 0, 0, 0, 5 and then its five letters.
QByteArray Framed(const QByteArray &bytes)
{
    QByteArray result(4, '\0');
    qToBigEndian(static_cast<std::int32_t>(bytes.size()), result.data());
    return result + bytes;
}

QByteArray Jpeg(QSize size)
{
    QImage picture(size, QImage::Format_RGB32);
    picture.fill(Qt::red);
    QByteArray bytes;
    QBuffer buffer(&bytes);
    picture.save(&buffer, "JPG");
    return bytes;
}

// A source in the network, and the window that shows it.
class RemoteVideo : public testing::Test {
protected:
    void SetUp() override
    {
        // Without a port given the system picks a free one, which serverPort then tells the
        // window.
        ASSERT_TRUE(Server.listen(QHostAddress::LocalHost));
        Window.show();
        Window.Connect("Кабинет 5", "127.0.0.1", Server.serverPort());
        // Waiting runs the event loop, which both ends of the connection need. The socket belongs
        // to Server, so nobody deletes Source.
        ASSERT_TRUE(QTest::qWaitFor([this] { return (Source = Server.nextPendingConnection()) != nullptr; }));
    }
    QColor Middle() { return Window.grab().toImage().pixelColor(Window.height() / 2, Window.height() / 2); }
    bool ShowsRed()
    {
        // JPEG does not keep colours exactly, hence limits instead of pure red.
        return QTest::qWaitFor([this] { return Middle().red() > 200 && Middle().green() < 60; });
    }
    // Waits for the message, closes it and checks that the title no longer names the source.
    void ExpectError()
    {
        bool asked = false;
        WhenAsked([&](QWidget &message) {
            asked = true;
            message.close();
        });
        EXPECT_TRUE(QTest::qWaitFor([&] { return asked; }));
        EXPECT_EQ(Window.windowTitle(), "Видео");
    }

    QTcpServer Server;
    // Declared before Window, which is constructed with it and so is destroyed first.
    const TdtmAnalisIMG DataModule{};
    TfrmRemoteVideo Window{DataModule};
    QTcpSocket *Source = nullptr;
};

} // namespace

TEST(CaptureLibrary, GivesPicturesAndFilms)
{
    TCaptureLibrary library("vvod_vid");
    LoadWithTestPicture(library);
    TCaptured captured;
    TDateTime begun = 0, shown = 0;
    WhenAsked([&](QWidget &window) {
        const auto press = [&window](const char *name) {
            auto *const button = window.findChild<QPushButton *>(name);
            // The buttons are not enabled at once, so each press waits up to 20 seconds for its
            // own.
            EXPECT_TRUE(QTest::qWaitFor([button] { return button->isEnabled(); }, 20000));
            button->click();
        };
        const auto picture = [&window] { return window.grab({0, 0, 640, 480}).toImage(); };
        press("btnPicture");
        // begun and shown enclose the start of the film. Since shown is taken before the further
        // 700 ms of recording, a film dated by its end would fail.
        begun = NowDateTime();
        press("btnClip");
        const QImage before = picture();
        EXPECT_TRUE(QTest::qWaitFor([&] { return picture() != before; }, 20000)); // it has noise
        shown = NowDateTime();
        QTest::qWait(700);
        press("btnClip");
        press("btnClose");
    });
    library.CreateVideoCaptureWindow(nullptr, &captured);
    EXPECT_EQ(captured.Size[0], 320);
    EXPECT_EQ(captured.Size[1], 240);
    EXPECT_EQ(captured.ScaleX, 1);
    EXPECT_GT(captured.FrameCount, 0);
    EXPECT_GE(captured.FilmTime, begun);
    EXPECT_LE(captured.FilmTime, shown) << "when it began";
    // Colour bars: white at the top left, which is the last row; blue or black below.
    ASSERT_EQ(captured.LastRow.size(), 3);
    // Byte 1 of a pixel is green, which is high in white and low in both blue and black. The
    // limits leave room for the noise.
    EXPECT_GT(captured.LastRow[1], 150);
    EXPECT_LT(captured.FirstBytes[1], 100);
    library.Free();
    EXPECT_FALSE(library.CreateVideoCaptureWindow);
}

TEST(CaptureLibrary, LeavesTheUserAFilmThatTheViewerRefuses)
{
    TCaptureLibrary library("vvod_vid");
    LoadWithTestPicture(library);
    TCaptured captured;
    captured.Refuses = true;
    const QTemporaryDir folder;
    // The old HOME is read when the guard is made and put back however the test ends.
    const auto restore = qScopeGuard([before = qgetenv("HOME")] { qputenv("HOME", before); });
    // With a real folder the film must be kept under it; nothing can be created under /dev/null,
    // so there it must stay in the temporary folder.
    for (const QString &home : {folder.path(), QString("/dev/null")}) { // where no film can be put
        SCOPED_TRACE(home.toStdString());
        QString told;
        WhenAsked([&](QWidget &window) {
            auto *const clip = window.findChild<QPushButton *>("btnClip");
            EXPECT_TRUE(QTest::qWaitFor([clip] { return clip->isEnabled(); }, 20000));
            clip->click();
            QTest::qWait(700);
            // The reader has to be waiting before close, because closing during a recording is
            // what brings up the message. HOME is changed only now, with the film already begun,
            // so it decides just where the film is kept.
            WhenTold([&](QMessageBox &message) { told = message.text(); });
            qputenv("HOME", home.toUtf8());
            window.close();
        });
        library.CreateVideoCaptureWindow(nullptr, &captured);
        EXPECT_TRUE(told.startsWith("Мало места.\r\n")) << told.toStdString();
        // The message quotes the path; section 1 between quotation marks is the text inside the
        // first pair.
        const QString kept = told.section('"', 1, 1);
        EXPECT_TRUE(kept.startsWith(home == folder.path() ? home : TempFolder())) << kept.toStdString();
        ThxPlayVideo film;
        EXPECT_EQ(ErrorOf([&] { film.RenderFile(kept); }), "");
        EXPECT_GT(film.FrameCount(), 0);
    }
}

TEST(CaptureLibrary, TakesNoPictureOfACameraThatHasStopped)
{
    TCaptureLibrary library("vvod_vid");
    LoadWithTestPicture(library);
    TCaptured captured;
    const QTemporaryDir home;
    const auto restore = qScopeGuard([before = qgetenv("HOME")] { qputenv("HOME", before); });
    qputenv("HOME", home.path().toUtf8());
    WhenAsked([&](QWidget &window) {
        auto *const clip = window.findChild<QPushButton *>("btnClip");
        auto *const picture = window.findChild<QPushButton *>("btnPicture");
        // Starts a recording that runs out of room and returns once the reason has been shown. The
        // wait at its start also proves, from the second round on, that the camera runs again
        // after the last failure. The limit ends with the call, so what the caller does next has
        // room.
        const auto recordWithRoomFor = [&](rlim_t size) {
            EXPECT_TRUE(QTest::qWaitFor([picture] { return picture->isEnabled(); }, 20000));
            QString reason;
            WhenTold([&](QMessageBox &message) {
                reason = message.text();
                EXPECT_FALSE(picture->isEnabled());
            });
            const TFullDisk disk(size);
            clip->click();
            EXPECT_TRUE(QTest::qWaitFor([&] { return !reason.isEmpty(); }, 20000));
            EXPECT_TRUE(reason.contains("на диске нет места")) << reason.toStdString();
        };
        for (const rlim_t size : {0, 800, 4096}) { // nothing, the header, a part of a picture
            SCOPED_TRACE(size);
            recordWithRoomFor(size);
            QString result;
            // The second click ends the failed recording. Its message is read and closed within
            // click, so result can be compared straight away.
            WhenTold([&](QMessageBox &message) { result = message.text(); });
            clip->click();
            EXPECT_EQ(result.toStdString(), "В записи нет ни одного кадра.");
            // A film without frames must not leave its file behind.
            EXPECT_TRUE(QDir(home.path()).isEmpty());
        }
        // Enough for whole pictures, so this time the second click hands over a film instead of a
        // message.
        recordWithRoomFor(50000);
        clip->click();
        EXPECT_GT(captured.FrameCount, 0) << "what had come by then is the film";
        EXPECT_TRUE(QTest::qWaitFor([picture] { return picture->isEnabled(); }, 20000));
        window.close();
    });
    library.CreateVideoCaptureWindow(nullptr, &captured);
}

TEST(RemoteFrames, AreCutOutOfAStreamInPieces)
{
    // The last piece is a whole length and only "th" of "third", so it must never be taken.
    const QByteArray stream = Framed("first") + Framed("second") + Framed("third").left(6);
    TRemoteFrames frames;
    QByteArrayList taken;
    // Single bytes put a break at every possible place, inside lengths as well as inside contents.
    // TakeLatest has to return nothing until a frame is complete.
    for (const char byte : stream) {
        frames.Append(QByteArray(1, byte));
        if (const QByteArray frame = frames.TakeLatest(); !frame.isEmpty())
            taken.append(frame);
    }
    EXPECT_EQ(taken, (QByteArrayList{"first", "second"}));
    // As signed numbers these are 2147483647, -1 and 0.
    for (const char *length : {"\x7F\xFF\xFF\xFF", "\xFF\xFF\xFF\xFF", "\0\0\0\0"}) {
        // Without this the new length would be read behind bytes left from before.
        frames.Clear();
        // The size is given because the last text consists of zero bytes and would otherwise count
        // as empty.
        frames.Append(QByteArray(length, 4));
        EXPECT_THROW(frames.TakeLatest(), std::runtime_error);
    }
}

TEST_F(RemoteVideo, ShowsPicturesUntilTheSourceStops)
{
    EXPECT_EQ(Window.windowTitle(), "Кабинет 5");
    Source->write(Framed(Jpeg({320, 120})));
    EXPECT_TRUE(ShowsRed());
    // The length and 96 bytes of the picture: the connection ends in the middle of a frame, which
    // is an error.
    Source->write(Framed(Jpeg({320, 120})).left(100));
    Source->disconnectFromHost();
    ExpectError();
    EXPECT_TRUE(ShowsRed()) << "the last picture stays";
}

TEST(RemoteVideoSources, AreListedByName)
{
    // The order expected is neither that of insertion nor that of character codes, which would put
    // the capital of "Кабинет 2" before "кабинет 1".
    const TdtmAnalisIMG dataModule(std::make_shared<TTestHost>(R"(
        insert into VIDEO_REMOTE_CONFIG values ('Кабинет 2', 'b', 1);
        insert into VIDEO_REMOTE_CONFIG values ('кабинет 1', 'a', 1);
        insert into VIDEO_REMOTE_CONFIG values ('Ёлкин', 'c', 1);)"));
    TfrmRemoteVideo window(dataModule);
    window.show();
    QStringList names;
    WhenDroppedDown([&](QWidget &menu) {
        for (const QAction *source : menu.actions())
            names += source->text();
        menu.close();
    });
    window.findChild<QPushButton *>("BitBtn1")->click();
    EXPECT_TRUE(QTest::qWaitFor([&] { return !names.isEmpty(); }));
    EXPECT_EQ(names.join(", ").toStdString(), "Ёлкин, кабинет 1, Кабинет 2");
}

TEST_F(RemoteVideo, RefusesImpossibleLengths)
{
    // Only the length is sent, so the window must refuse it at once and not wait for the contents.
    Source->write("\x7F\xFF\xFF\xFF");
    ExpectError();
}

TEST_F(RemoteVideo, ClosesWhileTheSourceIsSilent)
{
    // The window is left waiting for the rest of a frame; closing it must still end the
    // connection, as seen from the server's end.
    Source->write(Framed(Jpeg({320, 120})).left(50));
    QTest::qWait(50);
    Window.close();
    EXPECT_FALSE(Window.isVisible());
    EXPECT_TRUE(QTest::qWaitFor([this] { return Source->state() == QAbstractSocket::UnconnectedState; }));
}
