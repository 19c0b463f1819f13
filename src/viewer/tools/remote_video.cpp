/*
 * Receives JPEG pictures over a TCP connection and shows the newest one in a dialog. Bytes go from
 * the socket through ReadFrames into FFrames, which cuts out whole pictures; ShowFrame decodes the
 * newest into ImgD, and the view paints ImgD whenever Qt asks. The user picks a source from a menu
 * filled from the database. Errors, timeouts, closing and a new choice of source all pass through
 * Disconnect, which puts the socket, timer and buffer back to their idle state.
 */
#include "viewer/tools/remote_video.h"

#include "foundation/application.h"
#include "foundation/message_dialog.h"
#include "image_model/image/image_routines.h"
#include "platform/files/byte_stream.h"
#include "viewer/module/data_module.h"

#include <QHBoxLayout>
#include <QPainter>
#include <QPushButton>
#include <QtEndian>

#include <cstring>

namespace {

// Limits the wait for the connection itself; a source that connects and then stays silent is not
// timed.
constexpr int LongestConnecting = 15000; // milliseconds
constexpr auto WindowName = "Видео";

} // namespace

// Walks over the whole pictures in the buffer and keeps the last, so a slow viewer skips pictures
// instead of falling behind. With a prefix of 3, its 3 bytes and 2 bytes of the next prefix, pos
// ends at 7, the 3 bytes are returned and the 2 stay for the next call.
QByteArray TRemoteFrames::TakeLatest()
{
    constexpr qsizetype prefix = 4;
    QByteArray latest;
    qsizetype pos = 0;
    while (FBytes.size() - pos >= prefix) {
        const auto length = qFromBigEndian<std::int32_t>(FBytes.constData() + pos);
        // Checked before waiting for the bytes, since a wrong length would leave the buffer
        // growing for data that never completes. The type is signed, so a prefix with its top bit
        // set is negative and fails too.
        if (length < 1 || length > LargestFrame)
            throw std::runtime_error("Источник видео передаёт неизвестные данные.");
        // The picture is still arriving. pos stands before its prefix, so the length is read again
        // on the next call.
        if (FBytes.size() - pos - prefix < length)
            break;
        latest = FBytes.mid(pos + prefix, length);
        pos += prefix + length;
    }
    FBytes.remove(0, pos);
    return latest;
}

class TfrmRemoteVideo::TView : public QWidget {
public:
    explicit TView(TIsobr &image) : FImage(image) {}

protected:
    void paintEvent(QPaintEvent *) override
    {
        QPainter canvas(this);
        canvas.fillRect(rect(), QColor(0x80, 0x80, 0x80));
        if (FImage.Empty())
            return;
        // Fits the picture and centres it: 640 x 960 in a view of 800 x 600 becomes 400 x 600 with
        // its left side at 200.
        QRectF place({}, QSizeF(FImage.Width(), FImage.Height()).scaled(size(), Qt::KeepAspectRatio));
        place.moveCenter(QRectF(rect()).center());
        FImage.StretchDraw(canvas, {static_cast<float>(place.left()), static_cast<float>(place.top()),
                                    static_cast<float>(place.right()), static_cast<float>(place.bottom())});
    }

private:
    TIsobr &FImage;
};

TfrmRemoteVideo::TfrmRemoteVideo(const TdtmAnalisIMG &dataModule) : pbxIsobr(new TView(ImgD))
{
    setWindowTitle(WindowName);
    cdsRemoteVideoConfig.Database = dataModule.dtbIBKartProtocol();
    cdsRemoteVideoConfig.SetFieldDefs(
        {{"NAME_VIDEO_ARM", ftWideString, 40}, {"HOST_NAME", ftWideString, 40}, {"PORT", ftInteger}});
    cdsRemoteVideoConfig.SetIndexFieldNames("NAME_VIDEO_ARM");

    auto *const layout = new QHBoxLayout(this);
    layout->addWidget(pbxIsobr, 1);
    auto *const buttons = new QVBoxLayout;
    layout->addLayout(buttons);
    const auto add = [&](const char *name, const char *caption, auto handler) {
        auto *const button = new QPushButton(caption);
        button->setObjectName(name);
        button->setAutoDefault(false);
        ConnectHandler(button, &QPushButton::clicked, this, [handler, button] { handler(*button); });
        buttons->addWidget(button);
    };
    add("BitBtn1", "Подключение", [this](const QWidget &button) { ShowSources(button); });
    add("BitBtn2", "Отключение", [this](const QWidget &) { Disconnect(); });
    add("BitBtn3", "Выход", [this](const QWidget &) { close(); });
    buttons->addStretch();
    resize(849, 605);

    // Bounds what the socket itself holds; a picture may take several reads, because its parts are
    // collected in FFrames.
    IdTCPClient1.setReadBufferSize(TRemoteFrames::LargestFrame);
    FConnecting.setSingleShot(true);
    FConnecting.setInterval(LongestConnecting);
    ConnectHandler(&IdTCPClient1, &QTcpSocket::connected, &FConnecting, &QTimer::stop);
    ConnectHandler(&IdTCPClient1, &QTcpSocket::readyRead, this, &TfrmRemoteVideo::ReadFrames);
    // The text is put together before Fail runs, so aborting the socket there cannot change the
    // reported error.
    ConnectHandler(&IdTCPClient1, &QTcpSocket::errorOccurred, this,
                   [this] { Fail("Связь с источником видео прервана.\r\n" + IdTCPClient1.errorString()); });
    ConnectHandler(&FConnecting, &QTimer::timeout, this, [this] { Fail("Источник видео не отвечает."); });
}

TfrmRemoteVideo::~TfrmRemoteVideo()
{
    // The socket is destroyed after FFrames and FConnecting. With its signals cut, closing it
    // cannot run handlers that use them.
    IdTCPClient1.disconnect();
}

// Closing the dialog in any of QDialog's usual ways comes through here, so a hidden window does
// not go on receiving.
void TfrmRemoteVideo::done(int result)
{
    Disconnect();
    QDialog::done(result);
}

void TfrmRemoteVideo::ShowSources(const QWidget &button)
{
    // The sources are read once and the menu is kept for later presses. Without a database the
    // dataset stays closed, so the next press tries again.
    if (!cdsRemoteVideoConfig.Active()) {
        if (!cdsRemoteVideoConfig.Database)
            throw std::runtime_error("Нет соединения с базой данных.");
        cdsRemoteVideoConfig.Open("SELECT * FROM VIDEO_REMOTE_CONFIG");
        for (cdsRemoteVideoConfig.First(); !cdsRemoteVideoConfig.Eof(); cdsRemoteVideoConfig.Next()) {
            const auto text = [this](const char *field) {
                return cdsRemoteVideoConfig.FieldByName(field).AsString();
            };
            const QString name = text("NAME_VIDEO_ARM"), host = text("HOST_NAME");
            const int port = cdsRemoteVideoConfig.FieldByName("PORT").AsInteger();
            // A single ampersand in a menu text marks a shortcut letter; doubled, "A&B" is shown
            // as it is written.
            ConnectHandler(PopupMenu1.addAction(QString(name).replace('&', "&&")), &QAction::triggered, this,
                           [this, name, host, port] { Connect(name, host, port); });
        }
    }
    PopupMenu1.popup(button.mapToGlobal(QPoint(0, button.height())));
}

void TfrmRemoteVideo::Connect(const QString &name, const QString &host, int port)
{
    // The old connection ends even if the new port is then refused.
    Disconnect();
    if (port < 1 || port > 0xFFFF)
        throw std::runtime_error("Неверный порт источника видео.");
    setWindowTitle(name);
    FConnecting.start();
    IdTCPClient1.connectToHost(host, static_cast<quint16>(port), QIODevice::ReadOnly);
}

void TfrmRemoteVideo::Disconnect()
{
    FConnecting.stop();
    // Keeps abort from running this window's own socket handlers.
    const QSignalBlocker quiet(IdTCPClient1);
    IdTCPClient1.abort();
    // The start of a picture left from the old connection would otherwise be joined to the first
    // bytes of the next one.
    FFrames.Clear();
    setWindowTitle(WindowName);
}

void TfrmRemoteVideo::Fail(const QString &text)
{
    // Comes first, so the socket and timer are quiet by the time the message is shown.
    Disconnect();
    ShowMessageDlg(text, mtError, {mbOK});
}

void TfrmRemoteVideo::ReadFrames()
{
    try {
        FFrames.Append(IdTCPClient1.readAll());
        if (const QByteArray frame = FFrames.TakeLatest(); !frame.isEmpty())
            ShowFrame(frame);
    } catch (const std::exception &error) {
        Fail(QString::fromUtf8(error.what()));
    }
}

void TfrmRemoteVideo::ShowFrame(const QByteArray &jpeg)
{
    TViewStream stream(
        {reinterpret_cast<const std::uint8_t *>(jpeg.constData()), static_cast<std::size_t>(jpeg.size())});
    TIsobr received;
    received.LoadFromStreamJPG(stream);
    const int height = received.Height();
    // The header is set anew only when the format changes; pictures of the same size and depth
    // reuse ImgD.
    if (ImgD.Width() != received.Width() || ImgD.Height() != 2 * height
        || ImgD.BitCount() != received.BitCount())
        ImgD.AssignHeader(received, received.Width(), 2 * height);
    const auto rowSize = static_cast<std::size_t>(received.WidthByte());
    // Received row r fills rows 2r and 2r + 1, so row 5 goes to rows 10 and 11. This relies on
    // equal width and bit depth, which the test above ensures.
    for (int row = 0; row < 2 * height; ++row)
        std::memcpy(ImgD.BitsPtr() + static_cast<std::size_t>(row) * rowSize,
                    received.BitsPtr() + static_cast<std::size_t>(row / 2) * rowSize, rowSize);
    InterpolateOddRows(ImgD.BitsPtr(), ImgD.Width(), ImgD.Height(), ImgD.BitCount());
    ImgD.PixelsChanged();
    pbxIsobr->update();
}
