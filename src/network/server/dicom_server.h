#pragma once

#include "network/server/dicom_session.h"
#include "network/server/server_database.h"
#include "network/server/tcp_server.h"
#include "network/services/client_applications.h"
#include "network/services/server_object.h"

// The DICOM server. It negotiates associations and answers C-ECHO; everything else goes
// to its events, which are set before Start.
class TDicomServerCore : public TQWServerCore, public TDicomServerEvents, public TDicomServerDatabase {
public:
    TDicomServerCore();
    ~TDicomServerCore() override { Stop(); }

    // What trusted peers of this family can ask for; more can be added before Start.
    TServerFunctions Services;
    TClientApplications ClientApplications;
    void ExecuteServices(const std::string &address, const TDicomAttributes &command,
                         const TDatasets &requests, TDatasets &responses);

    int AssociationCount() const { return FAssociationCount; } // since the server was made

protected:
    void DoNewConnection(TQWClientThread &thread) override;
    void LogTableCheck(const QString &message) override;

private:
    std::atomic<int> FAssociationCount = 0;
};
