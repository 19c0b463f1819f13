#pragma once

#include "network/server/dicom_session.h"
#include "network/server/server_database.h"
#include "network/server/tcp_server.h"

// The DICOM server. It negotiates associations and answers C-ECHO; everything else goes
// to its events, which are set before Start.
class TDicomServerCore : public TQWServerCore, public TDicomServerEvents, public TDicomServerDatabase {
public:
    TDicomServerCore();
    ~TDicomServerCore() override { Stop(); }

    int AssociationCount() const { return FAssociationCount; } // since the server was made

protected:
    void DoNewConnection(TQWClientThread &thread) override;
    void LogTableCheck(const QString &message) override;

private:
    std::atomic<int> FAssociationCount = 0;
};
