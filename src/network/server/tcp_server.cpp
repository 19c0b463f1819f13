#include "network/server/tcp_server.h"

#include "network/socket/socket_errors.h"
#include "platform/files/open_files.h"

#include <stdexcept>

namespace {

constexpr std::chrono::hours UntilWoken(1);
constexpr int IdleStep = 500; // ms without a peer until the server is idle, and again until it sleeps
constexpr std::size_t LargestDatagram = 0xFFFF;
constexpr int ThreadFailed = 9999;
constexpr int FilesPerConnection = 3, FilesOfTheProgram = 512; // a socket and up to two temporary files

} // namespace

bool TQWServerCoreThread::StartListening()
{
    const bool datagrams = FServer.ProtocolToBind == wpUDPOnly;
    FSocket->BindTo = FServer.BindTo;
    return FSocket->Listen({.Port = FServer.ServerPort,
                            .WinsockQueue = FServer.SocketQueueSize,
                            .UseNAGLE = FServer.UseNagle,
                            .UseUDP = datagrams,
                            .ConnectionLess = datagrams});
}

void TQWServerCoreThread::Terminate()
{
    TThreadBase::Terminate();
    FSocket->Interrupt();
}

void TQWServerCoreThread::SessionEnded()
{
    --FActiveConnections;
    Wake();
}

void TQWServerCoreThread::Execute()
{
    if (FServer.OnListenerStarted)
        FServer.OnListenerStarted();
    if (FServer.ProtocolToBind == wpUDPOnly)
        ReceiveDatagrams();
    else
        AcceptConnections();
    if (!Terminated() && FServer.OnListenerFailed)
        FServer.OnListenerFailed(FSocket->LastCommandStatus());
    FSocket->CloseNow();
    if (FServer.OnListenerStopped)
        FServer.OnListenerStopped();
}

void TQWServerCoreThread::AcceptConnections()
{
    while (HasRoom() && WaitForPeer()) {
        std::unique_ptr<TQWSock> socket;
        if (!FSocket->Accept(socket))
            continue; // the peer has given up
        StartSession(std::move(socket));
        AnnounceWork();
    }
}

bool TQWServerCoreThread::HasRoom()
{
    const int limit =
        FServer.UseThreadPool ? std::max(FServer.ThreadCacheSize - 1, 1) : FServer.ThreadCacheSize;
    while (!Terminated() && FActiveConnections >= limit) {
        if (FServer.OnMaxConnects)
            FServer.OnMaxConnects(*this);
        WaitForWake(UntilWoken);
    }
    return !Terminated();
}

// False when the listener ends.
bool TQWServerCoreThread::WaitForPeer()
{
    const bool pausable = FServer.UseThreadPool || FServer.ProtocolToBind == wpUDPOnly;
    while (!Terminated() && FSocket->ValidSocket()) {
        const bool announces = pausable && FIdleState != isAsleep;
        if (!FSocket->WaitReadable(announces ? IdleStep : -1)) {
            if (announces)
                AnnounceIdle();
            continue;
        }
        if (!pausable || !FServer.Suspended())
            return !Terminated();
        WaitForWake(UntilWoken);
    }
    return false;
}

void TQWServerCoreThread::AnnounceIdle()
{
    FIdleState = FIdleState == isBusy ? isIdle : isAsleep;
    const auto &event = FIdleState == isIdle ? FServer.OnGoingIdle : FServer.OnAsleep;
    if (event && !Terminated())
        event(*this);
}

void TQWServerCoreThread::AnnounceWork()
{
    if (std::exchange(FIdleState, isBusy) != isBusy && FServer.OnWakeUp)
        FServer.OnWakeUp(*this);
}

std::shared_ptr<TQWClientThread> TQWServerCoreThread::StartSession(std::shared_ptr<TQWSock> socket)
{
    const bool pooled = FServer.UseThreadPool && !socket->IsUDPMode();
    socket->SetOutputBufferSize(FServer.SocketOutputBufferSize);
    auto session = pooled ? FSessionTracker.IdleSession() : nullptr;
    const bool isNew = !session;
    if (isNew) {
        session = FServer.ClientThreadClass();
        session->FListener = std::static_pointer_cast<TQWServerCoreThread>(shared_from_this());
        session->FReused = pooled;
        FSessionTracker.RegisterSession(session);
    }
    session->FConnectionID = FConnectionsCount++;
    session->SetSocketLater(std::move(socket));
    session->FBusy = true;
    ++FActiveConnections;
    if (!isNew) {
        session->Wake();
        return session;
    }
    try {
        session->Start();
    } catch (const std::exception &) { // the system has no thread left
        --FActiveConnections;
        FSessionTracker.UnregisterSession(*session);
        if (FServer.OnListenerFailed)
            FServer.OnListenerFailed(ThreadFailed);
    }
    return session;
}

void TQWServerCoreThread::ReceiveDatagrams()
{
    TByteBuffer buffer(LargestDatagram);
    while (WaitForPeer()) {
        if (FServer.OnUDPDataNoPool) {
            const int count = FSocket->Read(buffer.Data(), static_cast<int>(buffer.Size()), 0);
            if (count >= 0)
                FServer.OnUDPDataNoPool({buffer.Data(), static_cast<std::size_t>(count)},
                                        FSocket->PeerIPAddress(), FSocket->PeerPort());
        } else {
            StartSession(FSocket)->WaitFor(); // both read from one socket
        }
        AnnounceWork();
    }
}

TQWServerCore::TQWServerCore() : ClientThreadClass([] { return std::make_shared<TQWClientThread>(); }) {}

TQWServerCore::~TQWServerCore()
{
    TQWServerCore::Stop();
}

void TQWServerCore::Start()
{
    if (IsActive())
        return;
    FSuspended = false;
    AllowOpenFiles(FilesPerConnection * static_cast<std::uint64_t>(ThreadCacheSize) + FilesOfTheProgram);
    const auto listener = std::make_shared<TQWServerCoreThread>(*this);
    if (!listener->StartListening())
        throw std::runtime_error("Listener on port " + std::to_string(ServerPort)
                                 + " Error: " + GetErrorDesc(listener->MainSocket().LastCommandStatus()));
    FListener = listener;
    listener->Start();
}

void TQWServerCore::Stop()
{
    if (!FListener)
        return;
    FListener->Terminate();
    FListener->WaitFor();
    FListener->SessionTracker().CloseAllSessions();
    FListener.reset();
}

void TQWServerCore::Suspend(bool value)
{
    FSuspended = value;
    if (FListener)
        FListener->Wake();
}

int TQWServerCore::LocalPort() const
{
    return FListener ? FListener->MainSocket().LocalPort() : 0;
}

TQWSessionTracker *TQWServerCore::InternalSessionTracker() const
{
    return FListener ? &FListener->SessionTracker() : nullptr;
}

void TQWServerCore::DoNewConnection(TQWClientThread &thread)
{
    if (OnNewConnect)
        OnNewConnect(thread);
}
