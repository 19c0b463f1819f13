#include "network/server/dicom_server.h"

#include <stdexcept>

TDicomServerCore::TDicomServerCore()
{
    ServerPort = 104;
    ThreadCacheSize = 2000;
    UseThreadPool = false;
    ClientThreadClass = [] { return std::make_shared<TDicomClientThread>(); };
}

void TDicomServerCore::DoNewConnection(TQWClientThread &thread)
{
    TQWServerCore::DoNewConnection(thread);
    auto *session = dynamic_cast<TDicomClientThread *>(&thread);
    if (!session)
        throw std::runtime_error("Not OK");
    session->AssociationID = FAssociationCount++;
    static_cast<TDicomServerEvents &>(*session) = *this;
}

void TDicomServerCore::LogTableCheck(const QString &message)
{
    if (OnDicomLogit)
        OnDicomLogit(nullptr, "CheckTable", message.toStdString());
}
