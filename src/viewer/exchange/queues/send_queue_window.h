#pragma once

#include "database/client_dataset.h"
#include "foundation/host_interfaces.h"
#include "viewer/exchange/queues/send_load_thread.h"
#include "viewer/exchange/queues/send_thread.h"

#include <QWidget>

class TdtmAnalisIMG;
class ThxDBGrid;

// The studies on their way to other servers. Hidden it goes on sending; "Выход" ends it.
class TfrmSendDICOMServerControl : public QWidget,
                                   private ISendThreadOwner,
                                   private ILoadImagesThreadSendOwner {
public:
    enum TMode : std::uint8_t { DICOM, Consultant };

    TfrmSendDICOMServerControl(const TdtmAnalisIMG &dataModule, TMode mode);
    ~TfrmSendDICOMServerControl() override;

    void ADDInDICOMSendQueue(const TSendServer &server, const TPatImagesList &patients);
    // The images are still in the host's databases.
    void ADDInDICOMSendQueue(const TSendServer &server, const TProtocolListForSendDicom &protocols);

private:
    int AddRow(const QString &patientName, const TSendServer &server, qsizetype imageCount);
    void Cancel(int id);
    bool IsSending(int id);
    void ClearRows(const std::vector<int> &ids);
    void Clear();
    void ClearAll();
    void Exit();

    void MarkProgress(int id, TSendStatus status, int imagesSent) override;
    void CancelAll() override;
    void StudyPrepared(const TProtocolLoadItem &item, const TPatImages &images) override;
    void StudyFailed(int id) override;

    const TdtmAnalisIMG &FImageDataModule;
    const TMode FMode;
    const QString FMyAETitle;
    int FID = 0; // of the next row
    TkivClientDataSet cdsSend;
    ThxDBGrid *const kivDBGrid1;
    std::shared_ptr<TSendThread> FSendThread;
    std::shared_ptr<TLoadImagesThreadSend> FLoadImagesThread; // null until a host's studies are sent
};

// The process has one of each; they are made when first needed.
TfrmSendDICOMServerControl &GetDICOMSendQueueWindow(const TdtmAnalisIMG &dataModule);
TfrmSendDICOMServerControl &GetConsultantSendQueueWindow(const TdtmAnalisIMG &dataModule);

// By which other servers know this workstation.
QString MyAETitle(const TdtmAnalisIMG &dataModule);
