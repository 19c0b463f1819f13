#include "network/server/tcp_session.h"

#include "network/server/tcp_server.h"
#include "platform/text/exception_text.h"

#include <QtDebug>

#include <algorithm>

bool TQWClientThread::SetReply(int code, std::string_view text)
{
    return FSocket->WriteResultCode(code, text) > 0;
}

void TQWClientThread::SetSocketLater(std::shared_ptr<TQWSock> socket)
{
    const std::lock_guard lock(FSocketLock);
    FSocket = std::move(socket);
    if (Terminated())
        FSocket->Interrupt();
}

void TQWClientThread::Terminate()
{
    TThreadBase::Terminate();
    const std::lock_guard lock(FSocketLock);
    if (FSocket)
        FSocket->Interrupt();
}

void TQWClientThread::Execute()
{
    do {
        if (FBusy)
            RunSession();
    } while (FReused && !Terminated() && WaitForWake(std::chrono::hours(1)));
    // From here on the server may be gone.
    FListener->SessionTracker().UnregisterSession(*this);
}

void TQWClientThread::RunSession()
{
    try {
        FListener->Server().DoNewConnection(*this);
        ProcessSession();
    } catch (...) {
        qWarning().noquote() << "A connection ended by an error:" << CurrentExceptionText();
    }
    if (!FSocket->IsUDPMode()) // datagrams come through the listener's own socket
        FSocket->CloseGracefully();
    DestroySessionData();
    FBusy = false;
    FListener->SessionEnded();
}

void TQWClientThread::DestroySessionData()
{
    try {
        if (OnDestroySessionData && SessionData.has_value())
            OnDestroySessionData(*this, SessionData);
    } catch (...) {
        qWarning().noquote() << "A connection's data was not released:" << CurrentExceptionText();
    }
    SessionData.reset();
    OnDestroySessionData = nullptr;
}

void TQWSessionTracker::RegisterSession(TSession session)
{
    const std::lock_guard lock(FLock);
    FSessionArray.push_back(std::move(session));
}

void TQWSessionTracker::UnregisterSession(const TQWClientThread &session)
{
    const std::lock_guard lock(FLock);
    std::erase_if(FSessionArray, [&](const TSession &entry) { return entry.get() == &session; });
}

void TQWSessionTracker::CloseAllSessions()
{
    const auto sessions = SessionArray();
    for (const TSession &session : sessions)
        session->Terminate();
    for (const TSession &session : sessions)
        session->WaitFor();
}

std::vector<TQWSessionTracker::TSession> TQWSessionTracker::SessionArray() const
{
    const std::lock_guard lock(FLock);
    return FSessionArray;
}

TQWSessionTracker::TSession TQWSessionTracker::IdleSession() const
{
    const std::lock_guard lock(FLock);
    const auto idle =
        std::ranges::find_if(FSessionArray, [](const TSession &session) { return !session->FBusy; });
    return idle != FSessionArray.end() ? *idle : nullptr;
}
