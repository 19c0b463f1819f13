#include "viewer/exchange/outside_messages.h"

#include "foundation/application.h"
#include "foundation/message_dialog.h"
#include "platform/text/code_page.h"
#include "viewer/exchange/outside_imports.h"
#include "viewer/frame/viewer_frame.h"

#include <QDir>
#include <QFile>
#include <QStandardPaths>
#include <QTimer>
#include <QWindow>
#include <QtEndian>
#include <QtNetwork/QLocalSocket>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <map>

#include <sys/socket.h>
#include <sys/time.h>
#include <unistd.h>

using namespace std::chrono_literals;

namespace {

constexpr int HeaderSize = 8;
constexpr char HostEnding[] = ".host"; // of the sockets of viewers with a host
constexpr std::uint32_t LargestData = 1 << 30;
constexpr auto ScannerWritesFor = 1s; // after it has told of its files, or changed one

bool IsOfThisUser(const QLocalSocket &sender)
{
    ucred peer = {};
    socklen_t size = sizeof(peer);
    return getsockopt(static_cast<int>(sender.socketDescriptor()), SOL_SOCKET, SO_PEERCRED, &peer, &size) == 0
           && peer.uid == getuid();
}

// Hidden, it closes as soon as its images are saved.
bool IsOpen(const TframeAnalisIsobr &frame)
{
    return frame.window()->isVisible();
}

// Files that the scanner still wrote when their turn came, for whatever window.
QStringList LateScans;

// What waited when the scanner's last message for a window came.
std::map<const TframeAnalisIsobr *, TScans> AnnouncedScans;

int ImportsToCome = 0;

// Left in the scanner's folder, their pictures would come into the next patient's study.
void WatchProgramsEnd()
{
    [[maybe_unused]] static const auto watch =
        QObject::connect(qApp, &QCoreApplication::aboutToQuit, qApp, TGuardedHandler(qApp, [] {
                             if (ImportsToCome > 0)
                                 SetAsideImagesICR(WaitingScans());
                         }));
}

// The window may be gone by then, and what was meant for it is for no other. What the scanner began after
// its message can be for another window that the user has turned to, and then goes to none. `late`: these
// alone, which it has waited for already.
void ImportScansLater(const QPointer<TframeAnalisIsobr> &frame, const QStringList &late = {})
{
    const auto import = [frame, late, before = WaitingScans()] {
        --ImportsToCome;
        if (AreScansImported())
            return ImportScansLater(frame, late);
        TScans scans = WaitingScans();
        std::erase_if(scans, [&late](const TScan &scan) {
            return late.isEmpty() ? LateScans.contains(scan.FileName) : !late.contains(scan.FileName);
        });
        LateScans.removeIf([&late](const QString &file) { return late.contains(file); });
        const bool isOpen = frame && IsOpen(*frame);
        const bool hasTurned = isOpen && !TOutsideMessages::Instance()->IsInUse(*frame);
        const TScans &announced = AnnouncedScans[frame];
        QStringList changing, doubtful;
        std::erase_if(scans, [&](const TScan &scan) {
            const bool isDoubtful =
                hasTurned && std::ranges::find(announced, scan.FileName, &TScan::FileName) == announced.end();
            // The clock of the scanner's folder may be another one.
            const bool isChanging = std::ranges::find(before, scan) == before.end();
            if (isDoubtful || isChanging)
                (isDoubtful ? doubtful : changing) += scan.FileName;
            return isDoubtful || isChanging;
        });
        LateScans += changing + doubtful;
        if (!changing.isEmpty())
            ImportScansLater(frame, changing);
        if (!doubtful.isEmpty())
            ImportScansLater({}, doubtful);
        if (!isOpen)
            return SetAsideImagesICR(scans);
        const TWindowCommand command(frame);
        ImportImagesICR(*frame, scans);
    };
    WatchProgramsEnd();
    ++ImportsToCome;
    QTimer::singleShot(ScannerWritesFor, qApp, TGuardedHandler(qApp, import));
}

QString Utf16Text(const QByteArray &data)
{
    QString text(data.size() / 2, Qt::Uninitialized);
    qFromLittleEndian<char16_t>(data.constData(), text.size(), text.data());
    return text.section(QChar(0), 0, 0); // some count the zero behind it
}

} // namespace

std::shared_ptr<TOutsideMessages> TOutsideMessages::Instance()
{
    static std::weak_ptr<TOutsideMessages> running;
    std::shared_ptr<TOutsideMessages> messages = running.lock();
    if (!messages)
        running = messages = std::make_shared<TOutsideMessages>();
    return messages;
}

TOutsideMessages::TOutsideMessages()
    : FName(QDir::cleanPath(QStandardPaths::writableLocation(QStandardPaths::RuntimeLocation)
                            + "/image_analysis")) // as Qt tells where a link leads
{
    ConnectHandler(qApp, &QGuiApplication::focusWindowChanged, this, &TOutsideMessages::WindowActivated);
    ConnectHandler(&FServer, &QLocalServer::newConnection, this, &TOutsideMessages::Connected);
    FServer.setSocketOptions(QLocalServer::UserAccessOption);
}

TOutsideMessages::~TOutsideMessages()
{
    QLocalSocket host;
    // Not from one host to another: scans that are still to come can be of this one's patient.
    const bool isFound = !FHasHost && ConnectToHost(host);
    if (!HasName()) // asked last: the next viewer may just take it
        return;
    if (isFound)
        GiveName(host.fullServerName()); // the user need not turn to it first
    else
        QFile::remove(FName);
}

void TOutsideMessages::AddFrame(TframeAnalisIsobr &frame)
{
    std::erase(FFrames, nullptr);
    if (frame.Mode() == raAtlas) // its patients are none that the user examines
        return;
    FFrames.emplace(FFrames.begin(), &frame);
}

void TOutsideMessages::WindowActivated()
{
    const QWidget *window = QApplication::activeWindow();
    while (window) {
        const auto frame = std::ranges::find_if(
            FFrames, [window](const auto &known) { return known && known->window() == window; });
        if (frame != FFrames.end()) {
            std::rotate(frame, frame + 1, FFrames.end());
            TakeName();
            return;
        }
        window = window->parentWidget() ? window->parentWidget()->window() : nullptr;
    }
}

TframeAnalisIsobr *TOutsideMessages::FrameInUse() const
{
    const auto open = std::find_if(FFrames.rbegin(), FFrames.rend(),
                                   [](const auto &frame) { return frame && IsOpen(*frame); });
    return open == FFrames.rend() ? nullptr : *open;
}

bool TOutsideMessages::IsInUse(const TframeAnalisIsobr &frame) const
{
    return FrameInUse() == &frame && (HasName() || TakesScansOfViewerInUse());
}

bool TOutsideMessages::TakesScansOfViewerInUse() const
{
    const QString viewer = QFile::symLinkTarget(FName); // without a host it takes no scans
    return FHasHost && !viewer.isEmpty() && !viewer.endsWith(HostEnding)
           && Hosts().value(0).filePath() == FServer.fullServerName();
}

bool TOutsideMessages::HasName() const
{
    return FServer.isListening() && QFile::symLinkTarget(FName) == FServer.fullServerName();
}

// Without a socket the viewer works as well, so that failures are nothing to report.
void TOutsideMessages::TakeName()
{
    if (!FServer.isListening()) {
        FHasHost = FFrames.back()->DataModule().HasHost();
        const QString own = FName + '.' + QString::number(getpid()) + (FHasHost ? HostEnding : "");
        QLocalServer::removeServer(own); // of a process that crashed
        if (!FServer.listen(own))
            return;
    }
    utimes(QFile::encodeName(FServer.fullServerName()), nullptr); // for Hosts
    if (!HasName())
        GiveName(FServer.fullServerName());
    // By this connection a viewer with a host hears of a crash. A new one each time would fill the queue of
    // one that hangs.
    if (!FHasHost
        && (FHost.state() != QLocalSocket::ConnectedState
            || FHost.fullServerName() != Hosts().value(0).filePath())) {
        FHost.abort();
        ConnectToHost(FHost);
    }
}

// A viewer without a host has gone, or turned to another one. Crashed, it has left the name to nobody.
void TOutsideMessages::SenderLeft()
{
    if (!TakesScansOfViewerInUse())
        return;
    QLocalSocket viewer;
    viewer.connectToServer(FName);
    if (viewer.state() == QLocalSocket::UnconnectedState)
        GiveName(FServer.fullServerName());
}

// In one step: nobody finds the name missing.
void TOutsideMessages::GiveName(const QString &server) const
{
    const QString link = FServer.fullServerName() + ".link";
    QFile::remove(link);
    if (QFile::link(server, link))
        std::rename(QFile::encodeName(link), QFile::encodeName(FName));
}

QFileInfoList TOutsideMessages::Hosts() const
{
    const QFileInfo servers(FName + ".*" + HostEnding);
    return servers.dir().entryInfoList({servers.fileName()}, QDir::System, QDir::Time);
}

bool TOutsideMessages::ConnectToHost(QLocalSocket &socket) const
{
    return std::ranges::any_of(Hosts(), [&](const QFileInfo &server) {
        if (server.filePath() == FServer.fullServerName())
            return false;
        socket.connectToServer(server.filePath());
        return socket.state() != QLocalSocket::UnconnectedState; // else its process has crashed
    });
}

void TOutsideMessages::Connected()
{
    while (QLocalSocket *const sender = FServer.nextPendingConnection()) {
        connect(sender, &QLocalSocket::disconnected, sender, &QObject::deleteLater);
        if (!IsOfThisUser(*sender)) {
            sender->abort();
            continue;
        }
        ConnectHandler(sender, &QLocalSocket::disconnected, this, [this] {
            // A process that ends closes its sockets one after the other.
            QTimer::singleShot(200ms, this, TGuardedHandler(this, [this] { SenderLeft(); }));
        });
        ConnectHandler(sender, &QLocalSocket::readyRead, this, [this, sender] { Read(*sender); });
        Read(*sender); // what came before
    }
}

void TOutsideMessages::Read(QLocalSocket &sender)
{
    const QByteArray header = sender.peek(HeaderSize);
    if (header.size() < HeaderSize)
        return;
    const auto message = qFromLittleEndian<std::uint32_t>(header.constData());
    const auto size = qFromLittleEndian<std::uint32_t>(header.constData() + 4);
    if (size > LargestData) {
        sender.abort();
        return;
    }
    if (sender.bytesAvailable() < HeaderSize + qint64{size})
        return;
    sender.disconnect(this);
    sender.skip(HeaderSize);
    // Not within the socket's own signal: it can go while the user reads of a failure.
    const auto execute = [this, message, data = sender.read(size), waiting = QPointer(&sender)] {
        const std::uint32_t answer = qToLittleEndian(Execute(message, data));
        if (!waiting || !waiting->isOpen())
            return;
        waiting->write(reinterpret_cast<const char *>(&answer), sizeof(answer));
        waiting->disconnectFromServer();
    };
    QTimer::singleShot(0ms, this, TGuardedHandler(this, execute));
}

std::uint32_t TOutsideMessages::Execute(std::uint32_t message, const QByteArray &data) const
{
    TframeAnalisIsobr *const inUse = FrameInUse();
    if (message == COPYDATA_IMPORT_ICR) {
        if (QLocalSocket host; !FHasHost && ConnectToHost(host)) {
            const std::uint32_t header[] = {qToLittleEndian(message), 0};
            host.write(reinterpret_cast<const char *>(header), HeaderSize);
            host.flush();
            return 0;
        }
        AnnouncedScans[inUse] = WaitingScans();
        ImportScansLater(inUse);
        return 0;
    }
    if (!inUse) {
        if (message == COPYDATA_IMPORT_BMP) // the picture is nowhere else
            ShowMessageDlg(
                "Изображение от другой программы не принято: нет открытого окна с исследованием.\r\n"
                "Откройте исследование и передайте изображение ещё раз.",
                mtError, {mbOK});
        return 0;
    }
    TframeAnalisIsobr &frame = *inUse;
    const TWindowCommand command(&frame);
    const bool showsHostStudies = frame.Mode() == raSmotr || frame.Mode() == raRedakt;
    const auto importNext = [&](auto import, const QString &fileName) {
        QTimer::singleShot(0ms, &frame, TGuardedHandler(&frame, [&frame, import, fileName] {
                               if (IsOpen(frame))
                                   import(frame, fileName);
                           }));
        return 1;
    };
    switch (message) {
    case COPYDATA_IMPORT_BMP:
        ImportImageBMP(frame, {reinterpret_cast<const std::uint8_t *>(data.constData()),
                               static_cast<std::size_t>(data.size())});
        break;
    case COPYDATA_IMPORT_XRAY_VIDEO:
        if (showsHostStudies)
            ImportImageXRayVideo(frame,
                                 FromAnsi(data.chopped(std::min<qsizetype>(data.size(), 1)).toStdString()));
        break;
    case COPYDATA_IMPORT_GIGE_VISION:
        return showsHostStudies ? importNext(&ImportImageXRayGigEVision, Utf16Text(data)) : 0;
    case COPYDATA_IMPORT_AVI:
        return showsHostStudies ? importNext(&ImportAVI, Utf16Text(data)) : 0;
    default:
        break;
    }
    return 0;
}
