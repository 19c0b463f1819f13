#pragma once

#include "database/client_dataset.h"
#include "viewer/exchange/queues/email_thread.h"

#include <QWidget>

class ThxDBGrid;

// The letters with studies that are on their way. Hidden it goes on sending.
class TfrmSendEMailQueue : public QWidget {
public:
    explicit TfrmSendEMailQueue(const TdtmAnalisIMG &dataModule, const QString &certificateFile = {});
    ~TfrmSendEMailQueue() override;

    void Push(TSendEmailData data, const TSendEmailMainData &account);
    bool SendTerminate(); // false: the user goes on with the letter

private:
    void ShowProgress(int id, TEmailStatus status, double percent);

    int FNextID = 0;
    TkivClientDataSet cdsProtocols;
    ThxDBGrid *const kivDBGrid1;
    std::shared_ptr<TEmailSendThread> FSendThread;
};

// The process has one, from the first letter on.
void SendEMail(const TdtmAnalisIMG &dataModule, const TSendEmailData &data,
               const TSendEmailMainData &account);
bool IsEMailQueueActive();
void ShowEMailQueue();
