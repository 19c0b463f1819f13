#pragma once

#include "network/socket/socket.h"
#include "platform/thread_base.h"

#include <any>
#include <atomic>
#include <functional>
#include <memory>
#include <mutex>
#include <string_view>
#include <vector>

class TQWServerCoreThread;

// Serves one connection of a server at a time. Descendants talk to the peer in
// ProcessSession; the connection ends when it returns or raises.
class TQWClientThread : public TThreadBase {
public:
    TQWSock &Socket() const { return *FSocket; }
    std::int64_t ConnectionID() const { return FConnectionID; } // counts from 1
    bool SetReply(int code, std::string_view text);             // "code text" and a line end
    void Terminate() override;                                  // and the connection with it

    // What a handler keeps for the time of the connection. The event comes when the
    // connection has ended, still on this thread, if there is such data.
    std::any SessionData;
    std::function<void(TQWClientThread &, std::any &)> OnDestroySessionData;

protected:
    virtual void ProcessSession() {}

private:
    friend class TQWServerCoreThread;
    friend class TQWSessionTracker;

    void SetSocketLater(std::shared_ptr<TQWSock> socket);
    void Execute() final;
    void RunSession();
    void DestroySessionData();

    std::shared_ptr<TQWServerCoreThread> FListener;
    std::shared_ptr<TQWSock> FSocket;
    std::mutex FSocketLock; // against Terminate, which comes from other threads
    std::int64_t FConnectionID = 0;
    bool FReused = false; // belongs to a pool and waits for its next connection
    std::atomic<bool> FBusy = false;
};

// The threads of a server that serve connections, or wait for one in the pool.
class TQWSessionTracker {
public:
    using TSession = std::shared_ptr<TQWClientThread>;

    void RegisterSession(TSession session);
    void UnregisterSession(const TQWClientThread &session);
    void CloseAllSessions(); // and waits until they have ended
    std::vector<TSession> SessionArray() const;
    TSession IdleSession() const; // null when all are busy

private:
    mutable std::mutex FLock;
    std::vector<TSession> FSessionArray;
};
