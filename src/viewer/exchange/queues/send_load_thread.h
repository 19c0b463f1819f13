#pragma once

#include "archive/databases/stored_images.h"
#include "viewer/exchange/queues/job_thread.h"
#include "viewer/exchange/queues/send_job.h"

class TDatabaseRIS;
class TProtocolItem;

// A protocol of the host's whose images are to be sent.
struct TProtocolLoadItem {
    int ID = 0; // of its row in the queue
    TProtocolLoadDB_ID ProtocolID;
    TSendServer Server;
    bool IsAnonymous = false;
};

// Hears on the main thread what became of each protocol.
class ILoadImagesThreadSendOwner {
public:
    virtual ~ILoadImagesThreadSendOwner() = default;
    virtual void StudyPrepared(const TProtocolLoadItem &item, const TPatImages &images) = 0;
    virtual void StudyFailed(int id) = 0; // the user knows why
};

// Turns what the image databases hold of protocols into DICOM files. A study of which anything
// cannot be read is not sent: nobody would miss the rest.
class TLoadImagesThreadSend : public TJobThread<TProtocolLoadItem>, private ILoadImagesDBFBOwner {
public:
    TLoadImagesThreadSend(ILoadImagesThreadSendOwner &owner, const QString &databaseName)
        : FOwner(owner), FRISDatabaseName(databaseName)
    {
    }

private:
    void DoJob(TProtocolLoadItem &item) override;
    TPatImages ExportStudy(const TProtocolLoadDB_ID &id, bool isAnonymous);
    void ShowDBLoadError(const QString &text) override;

    ILoadImagesThreadSendOwner &FOwner;
    const QString FRISDatabaseName;
};
