#pragma once

#include "network/server/tcp_session.h"

enum TWhichProtocol : std::uint8_t { wpUDPOnly, wpTCPOnly };

class TQWServerCore;

// Accepts the connections of a server and gives each a thread.
class TQWServerCoreThread : public TThreadBase {
public:
    explicit TQWServerCoreThread(TQWServerCore &server) : FServer(server) {}

    bool StartListening();
    TQWSock &MainSocket() const { return *FSocket; }
    TQWServerCore &Server() const { return FServer; }
    TQWSessionTracker &SessionTracker() { return FSessionTracker; }
    int ActiveConnections() const { return FActiveConnections; }
    void Terminate() override;
    void SessionEnded();

private:
    enum TIdleState : std::uint8_t { isBusy, isIdle, isAsleep };

    void Execute() override;
    void AcceptConnections();
    void ReceiveDatagrams();
    bool HasRoom();
    bool WaitForPeer();
    void AnnounceIdle();
    void AnnounceWork();
    std::shared_ptr<TQWClientThread> StartSession(std::shared_ptr<TQWSock> socket);

    TQWServerCore &FServer;
    const std::shared_ptr<TQWSock> FSocket = std::make_shared<TQWSock>();
    TQWSessionTracker FSessionTracker;
    std::atomic<int> FActiveConnections = 0;
    std::int64_t FConnectionsCount = 1;
    TIdleState FIdleState = isBusy;
};

// A server that gives each connection a thread of its own. Settings and events are for
// the time before Start; the events come on the server's threads. Descendants call Stop
// in their destructor: until then its threads use them.
class TQWServerCore {
public:
    using TServerEvent = std::function<void(TQWServerCoreThread &)>;
    using TNotifyEvent = std::function<void()>;

    TQWServerCore();
    virtual ~TQWServerCore();
    TQWServerCore(const TQWServerCore &) = delete;
    TQWServerCore &operator=(const TQWServerCore &) = delete;

    virtual void Start(); // raises when it cannot listen
    // Ends all connections and waits for their threads, so it is not for their handlers.
    virtual void Stop();
    void Open() { Start(); }
    void Close() { Stop(); }
    bool IsActive() const { return FListener != nullptr; }
    // Until Resume nothing new is accepted; only with a thread pool and for datagrams.
    void Pause() { Suspend(true); }
    void Resume() { Suspend(false); }
    bool Suspended() const { return FSuspended; }

    int LocalPort() const; // where it listens; 0 when it doesn't
    int ActiveNumberOfConnections() const { return FListener ? FListener->ActiveConnections() : 0; }
    TQWSessionTracker *InternalSessionTracker() const;

    int ServerPort = 0;        // 0: the system chooses
    std::string BindTo;        // one of the local addresses; empty: all of them
    int ThreadCacheSize = 500; // connections at a time; a pool holds one less
    bool UseThreadPool = true; // threads wait for further connections instead of ending
    bool UseNagle = true;
    TQWBlockSizeFlags SocketOutputBufferSize = bsfHUGE;
    int SocketQueueSize = 200;
    TWhichProtocol ProtocolToBind = wpTCPOnly;
    std::function<std::shared_ptr<TQWClientThread>()> ClientThreadClass;

    std::function<void(TQWClientThread &)> OnNewConnect;
    TServerEvent OnMaxConnects;
    TServerEvent OnGoingIdle, OnAsleep, OnWakeUp; // only with a thread pool and for datagrams
    std::function<void(int errorCode)> OnListenerFailed;
    TNotifyEvent OnListenerStarted, OnListenerStopped;
    // Without it each datagram starts a session, which reads it from the listener's socket.
    std::function<void(TByteSpan data, const std::string &peerIP, int peerPort)> OnUDPDataNoPool;

protected:
    friend class TQWClientThread;
    virtual void DoNewConnection(TQWClientThread &thread); // on that thread, before its session

private:
    void Suspend(bool value);

    std::shared_ptr<TQWServerCoreThread> FListener;
    std::atomic<bool> FSuspended = false;
};
