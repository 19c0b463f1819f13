#pragma once

#include "viewer/exchange/queues/job_thread.h"
#include "viewer/exchange/queues/send_job.h"

class TBrlDicomConnection;

enum TSendStatus : std::uint8_t { ssWaiting, ssSending, ssSent, ssBroken, ssError };

// The files of one row of the queue. They go when it is over.
struct TSendDicomData {
    int ID = 0;
    TSendServer Server;
    TPatImages Images;
};

// Hears on the main thread how the sending goes on.
class ISendThreadOwner {
public:
    virtual ~ISendThreadOwner() = default;
    virtual void MarkProgress(int id, TSendStatus status, int imagesSent) = 0;
    virtual void CancelAll() = 0; // the user has had enough of errors
};

// Sends studies to DICOM servers. One counts as sent when the server has taken every file; what it
// refuses does not hold up the others.
class TSendThread : public TJobThread<TSendDicomData> {
public:
    // errorTitle: what its errors are of.
    TSendThread(ISendThreadOwner &owner, const QString &myAETitle, const QString &errorTitle)
        : FOwner(owner), FMyAETitle(myAETitle), FErrorTitle(errorTitle)
    {
    }
    void Terminate() override; // also in the middle of a file

private:
    void DoJob(TSendDicomData &data) override;
    void SendItem(const TSendDicomData &data);
    void SendFiles(TBrlDicomConnection &connection, const TSendDicomData &data);
    void SendFile(TBrlDicomConnection &connection, const QString &fileName);
    void NoteRefusal(); // for a catch block
    bool WantsNoMore(const TSendDicomData &data);
    void Report(int id, TSendStatus status);

    ISendThreadOwner &FOwner;
    const QString FMyAETitle, FErrorTitle;
    int FImagesSent = 0;  // of the item under way
    QStringList FReasons; // why not all: the first refusal, and what has ended the sending
    std::mutex FConnectionLock;
    TBrlDicomConnection *FConnection = nullptr;
};

// A connection that neither asks the user nor waits for ever.
std::unique_ptr<TBrlDicomConnection> NewConnection(const TSendServer &server, const QString &myAETitle);
