#pragma once

#include "archive/images_loader.h"
#include "foundation/host_interfaces.h"
#include "viewer/exchange/queues/job_folder.h"
#include "viewer/exchange/queues/job_thread.h"

class TdtmAnalisIMG;
class TMailSender;
class TStudyPackageExport;

enum TEmailStatus : std::uint8_t { esWaiting, esPreparing, esSending, esSent, esError, esBroken, esPartly };

struct TEmailJob {
    int ID = 0; // of its row in the queue
    TSendEmailData Data;
    TSendEmailMainData Account;
    bool IsAnonymous = false;
};

// Mails studies: the protocol as "protocol.pdf", the images with a program to look at them as
// "Images.zip".
class TEmailSendThread : public TJobThread<TEmailJob>, private ILoadImagesOwner {
public:
    using TReport = std::function<void(int id, TEmailStatus status, double percent)>;

    // The report is called on the main thread.
    TEmailSendThread(const TdtmAnalisIMG &dataModule, TReport report);
    ~TEmailSendThread() override;
    void Cancel(int id) override;
    void Terminate() override;

    QString CertificateFile; // see TMailSender; set before the start

private:
    void DoJob(TEmailJob &job) override;
    void Report(TEmailStatus status, double percent = 0);
    void SendEMailJob(const TEmailJob &job, TMailSender &sender);
    QString BuildImagesPackage(const TSendEmailData &data); // empty: no images
    void SetSender(TMailSender *sender, int id);
    void CheckCancelled() const; // raises

    void StudyStarted(const std::shared_ptr<TProtocolItem> &, int) override {}
    void StudyLoaded(const std::shared_ptr<TProtocolItem> &) override {}
    void ShowLoadError(const QString &text) override;
    void AddImage(const std::shared_ptr<TIsobr> &image) override;
    void ResetLoadedImages() override;
    QString GetRISDatabaseNameByID(int databaseID) override;

    const TdtmAnalisIMG &FDataModule;
    const TReport FReport;
    std::mutex FSenderLock;
    // Of the job under way.
    TMailSender *FSender = nullptr;
    int FSendID = 0;
    bool FIsAnonymous = false;
    TJobFolder FFolder;
    bool FLacksImages = false;
    QStringList FWithoutData;                      // names of the images that can't be sent
    std::unique_ptr<TStudyPackageExport> FPackage; // null before the first image
};
