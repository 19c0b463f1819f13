/*
 * Runs the capture dialog: a timer polls the camera about 30 times a second, paintEvent draws the
 * last picture, and the buttons hand that picture or a recorded clip to the parent form. A
 * non-empty FClipName means that a clip is being recorded. Starting and ending one both restart
 * the camera, because the file is a branch of its pipeline. EndClip finishes a recording, whether
 * the button, a change of device or closing the window leads there. Slots run inside Guarded,
 * which shows what they throw.
 */
#include "capture_library/capture_window.h"

#include "platform/files/byte_stream.h"
#include "platform/text/exception_text.h"

#include <QComboBox>
#include <QDir>
#include <QFile>
#include <QHBoxLayout>
#include <QLabel>
#include <QMessageBox>
#include <QPainter>
#include <QPushButton>
#include <QStandardPaths>
#include <QUuid>
#include <QtEndian>

#include <cstdio>

namespace {

constexpr int FrameInterval = 33; // milliseconds

// As a Windows bitmap: rows from the bottom up, padded to 4 bytes.
struct TBitmap {
    // The height is positive, which in this format means bottom up, hence mirrored(). Its new
    // image has rows padded to 4 bytes: 5 pixels take 15 bytes and fill 16. Header bytes not
    // written here stay 0.
    explicit TBitmap(const QImage &picture)
        : Header(40, '\0'), Bits(picture.mirrored().convertToFormat(QImage::Format_BGR888))
    {
        // The type of the value decides how many bytes are written: 4 for int, 2 for int16_t. The
        // casts below are therefore part of the layout.
        const auto write = [this](int offset, auto value) { qToLittleEndian(value, Header.data() + offset); };
        write(0, 40);
        write(4, Bits.width());
        write(8, Bits.height());
        write(12, std::int16_t{1});
        write(14, std::int16_t{24});
        write(20, static_cast<std::int32_t>(Bits.sizeInBytes()));
    }
    // Passes pointers into Header and Bits, so this object has to outlive the use of the frame.
    TCapturedFrame Frame(const TEtalonData &etalon) const
    {
        return {{reinterpret_cast<const std::uint8_t *>(Header.constData()),
                 static_cast<std::size_t>(Header.size())},
                {Bits.constBits(), static_cast<std::size_t>(Bits.sizeInBytes())},
                NowDateTime(),
                etalon.ScaleX,
                etalon.ScaleY};
    }

    QByteArray Header;
    QImage Bits;
};

// A full disk can end it within its first picture, whose name and length stand behind the AVI header.
bool HasPicture(const QString &clip)
{
    constexpr int HeaderSize = 792, PictureBegin = HeaderSize + 8;
    QFile file(clip);
    // A file that exists but can't be opened counts as having a picture, or else EndClip would
    // delete it.
    if (!file.open(QIODevice::ReadOnly))
        return file.exists();
    const QByteArray begin = file.read(PictureBegin);
    // A file shorter than 800 bytes has no picture, and a chunk of another name is not judged.
    // Otherwise the first picture must be complete: with a length of 5000 the file needs at least
    // 5800 bytes.
    return begin.size() == PictureBegin
           && (begin.mid(HeaderSize, 4) != "00db"
               || file.size() - PictureBegin
                      >= qFromLittleEndian<std::uint32_t>(begin.constData() + HeaderSize + 4));
}

// What was examined can't be recorded again, and the temporary folder goes with the program. Says where the
// recording is.
QString KeepClip(const QString &clip)
{
    const QDir films(QStandardPaths::writableLocation(QStandardPaths::MoviesLocation));
    const QString kept =
        films.filePath(QDateTime::currentDateTime().toString("'Запись' yyyy-MM-dd HH-mm-ss'.avi'"));
    try {
        films.mkpath(".");
        // A rename can't cross file systems. The clip is then copied and removed only after the
        // copy has succeeded, so on failure it is still where the other message says.
        if (std::rename(QFile::encodeName(clip), QFile::encodeName(kept)) != 0) {
            CopyWholeFile(clip, kept); // to another disk, which may be full
            QFile::remove(clip);
        }
        return "Запись сохранена в файле \"" + kept + "\".";
    } catch (const std::exception &) {
        return "До закрытия программы запись остаётся в файле \"" + clip + "\".";
    }
}

} // namespace

TCaptureWindow::TCaptureWindow(QWidget *owner, IVideoCaptureParentForm &parent)
    : QDialog(owner),
      FParent(parent),
      FDevices(TCamera::Devices()),
      FEtalons(parent.GetEtalonList()),
      FView(new QWidget),
      FDevice(new QComboBox),
      FEtalon(new QComboBox)
{
    setWindowTitle("Ввод видео: " + parent.GetPatientName());
    for (const auto &device : FDevices)
        FDevice->addItem(TCamera::Name(*device));
    if (FDevices.empty())
        FDevice->setPlaceholderText("Источники видео не найдены");
    // Entry 0 means none, which shifts the others: entry 3 is FEtalons[2], see Etalon.
    FEtalon->addItem("Без эталона");
    for (const TEtalonData &etalon : FEtalons)
        FEtalon->addItem(etalon.Caption);

    auto *const layout = new QVBoxLayout(this);
    FView->setMinimumSize(640, 480);
    layout->addWidget(FView, 1);
    auto *const bar = new QHBoxLayout;
    layout->addLayout(bar);
    bar->addWidget(new QLabel("Источник"));
    bar->addWidget(FDevice, 1);
    bar->addWidget(new QLabel("Эталон"));
    bar->addWidget(FEtalon);
    FPictureButton = AddButton(*bar, "btnPicture", "Снимок", &TCaptureWindow::TakePicture);
    FClipButton = AddButton(*bar, "btnClip", "Запись", &TCaptureWindow::SwitchClip);
    AddButton(*bar, "btnClose", "Закрыть", nullptr);
    FPictureButton->setEnabled(false);
    FClipButton->setEnabled(false);

    // Connected after the list is filled, since adding the first item selects it and would start
    // the camera right here.
    connect(FDevice, &QComboBox::currentIndexChanged, this, [this] { Guarded([this] { StartCamera(); }); });
    connect(&FTimer, &QTimer::timeout, this, [this] { Guarded([this] { ShowFrame(); }); });
    connect(this, &QDialog::finished, this, [this] { Guarded([this] { EndClip(); }); });
    // Waits for the event loop, so that a failure is shown over a visible window.
    QTimer::singleShot(0, this, [this] { Guarded([this] { StartCamera(); }); });
}

TCaptureWindow::~TCaptureWindow() = default;

QPushButton *TCaptureWindow::AddButton(QLayout &layout, const char *name, const char *caption,
                                       void (TCaptureWindow::*handler)())
{
    auto *const button = new QPushButton(caption);
    button->setObjectName(name);
    // Otherwise Enter could press one of these buttons.
    button->setAutoDefault(false);
    layout.addWidget(button);
    connect(button, &QPushButton::clicked, this, [this, handler] {
        if (handler)
            Guarded([this, handler] { (this->*handler)(); });
        else
            close();
    });
    return button;
}

void TCaptureWindow::Guarded(const std::function<void()> &action)
{
    try {
        action();
    } catch (const std::exception &error) {
        // The message runs its own event loop, in which the timer would go on and could open
        // further messages.
        FTimer.stop();
        QMessageBox message(QMessageBox::Critical, windowTitle(), QString::fromUtf8(error.what()),
                            QMessageBox::Ok, this);
        message.setTextFormat(Qt::PlainText);
        message.exec();
        // After closing, when EndClip may still fail, the timer stays off.
        if (isVisible())
            FTimer.start(FrameInterval);
    }
}

void TCaptureWindow::StartCamera()
{
    // A clip that can't be handed over must not keep the camera from starting, so its failure is
    // held back until the end.
    std::exception_ptr lostClip;
    try {
        EndClip();
    } catch (...) {
        lostClip = std::current_exception();
    }
    FCamera.Stop();
    // The old picture may be another device's. Without it the buttons stay disabled until a new
    // one arrives.
    SetFrame({});
    if (FDevice->currentIndex() >= 0) {
        FCamera.Start(*FDevices[static_cast<std::size_t>(FDevice->currentIndex())]);
        FTimer.start(FrameInterval);
    }
    if (lostClip)
        std::rethrow_exception(lostClip);
}

void TCaptureWindow::ShowFrame()
try {
    if (const QImage frame = FCamera.TakeFrame(); !frame.isNull()) {
        // Also set while nothing is recorded; SwitchClip puts it back to 0, so that it then
        // becomes the time of the clip's first picture.
        if (FClipBegin == 0)
            FClipBegin = NowDateTime();
        SetFrame(frame);
    }
} catch (...) {
    SetFrame({}); // nobody shall take it for what is there now
    throw;
}

void TCaptureWindow::SetFrame(const QImage &frame)
{
    FFrame = frame;
    FPictureButton->setEnabled(!frame.isNull());
    // Stays enabled during a recording even without a picture, so that it can be ended after the
    // camera has failed.
    FClipButton->setEnabled(!frame.isNull() || !FClipName.isEmpty());
    update();
}

void TCaptureWindow::paintEvent(QPaintEvent *event)
{
    QDialog::paintEvent(event);
    QPainter canvas(this);
    canvas.fillRect(FView->geometry(), Qt::black);
    // Fits the picture in whole: 1920x1080 in a view of 640x480 becomes 640x360, with 60 black
    // rows above and below.
    QRect place({}, FFrame.size().scaled(FView->size(), Qt::KeepAspectRatio));
    place.moveCenter(FView->geometry().center());
    if (!FFrame.isNull())
        canvas.drawImage(place, FFrame);
}

TEtalonData TCaptureWindow::Etalon() const
{
    const int index = FEtalon->currentIndex() - 1;
    return index < 0 ? TEtalonData() : FEtalons[static_cast<std::size_t>(index)];
}

void TCaptureWindow::TakePicture()
{
    const TBitmap bitmap(FFrame);
    FParent.AddCapturedImage(bitmap.Frame(Etalon()));
}

void TCaptureWindow::SwitchClip()
{
    // StartCamera ends the clip through EndClip and then starts the camera again without a file.
    if (!FClipName.isEmpty()) {
        StartCamera();
        return;
    }
    const auto *const folders = dynamic_cast<IVideoCaptureParentForm5 *>(&FParent);
    if (!folders)
        throw std::runtime_error("Запись видео не поддерживается.");
    const QString name = dynamic_cast<IVideoCaptureParentForm5 &>(FParent).GetKinoTempFolder() + "/capture-"
                         + QUuid::createUuid().toString(QUuid::WithoutBraces) + ".avi";
    FCamera.Start(*FDevices[static_cast<std::size_t>(FDevice->currentIndex())], name);
    // Set only when Start has succeeded; after a failure there is no clip for EndClip to hand
    // over.
    FClipName = name;
    FClipBegin = 0;
    FClipButton->setText("Стоп");
}

void TCaptureWindow::EndClip()
{
    if (FClipName.isEmpty())
        return;
    // Cleared before anything can throw, so that the same clip is not handed over twice.
    const QString name = std::exchange(FClipName, {});
    FClipButton->setText("Запись");
    const TDateTime begin = FClipBegin != 0 ? FClipBegin : NowDateTime();
    // Completes the file, which HasPicture and the parent then read.
    FCamera.Stop();
    if (!HasPicture(name)) {
        QFile::remove(name);
        throw std::runtime_error("В записи нет ни одного кадра.");
    }
    const TEtalonData etalon = Etalon();
    try {
        FParent.AddCapturedVideoFile(name, begin, etalon.ScaleX, etalon.ScaleY);
    } catch (...) {
        const QString reason = CurrentExceptionText();
        throw std::runtime_error((reason + "\r\n" + KeepClip(name)).trimmed().toStdString());
    }
}
