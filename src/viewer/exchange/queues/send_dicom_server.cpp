#include "viewer/exchange/queues/send_dicom_server.h"

#include "foundation/application.h"
#include "foundation/controls/grid/db_grid.h"
#include "foundation/dialog_layout.h"
#include "foundation/message_dialog.h"
#include "viewer/exchange/queues/process_window.h"
#include "viewer/exchange/queues/send_queue_window.h"
#include "viewer/exchange/queues/server_check.h"
#include "viewer/module/data_module.h"

#include <QDialog>
#include <QHBoxLayout>
#include <QPushButton>
#include <QVBoxLayout>

namespace {

class TfrmSendDICOMServer : public QDialog {
public:
    explicit TfrmSendDICOMServer(const TdtmAnalisIMG &dataModule);
    ~TfrmSendDICOMServer() override { StopCheck(); }

    std::optional<TSendServer> Server(); // the chosen one

protected:
    void resizeEvent(QResizeEvent *event) override;

private:
    void FillList();
    void Verify();
    void StopCheck();

    const TdtmAnalisIMG &FDataModule;
    // The list's own: who edits the host's table may be in the middle of a row.
    TkivClientDataSet cdsServers;
    ThxDBGrid *const kivDBGrid1;
    QPushButton *const btnCheck;
    std::shared_ptr<TServerCheck> FCheck;
};

TfrmSendDICOMServer::TfrmSendDICOMServer(const TdtmAnalisIMG &dataModule)
    : FDataModule(dataModule), kivDBGrid1(new ThxDBGrid), btnCheck(new QPushButton("Проверить"))
{
    setWindowTitle("Передача изображений DICOM серверу");
    AttachToActiveWindow(*this);
    cdsServers.SetFieldDefs({{"ID", ftInteger}, {"DESCRIPTION", ftWideString, 40}});
    cdsServers.CreateDataSet();
    FillList();
    kivDBGrid1->ReadOnly = kivDBGrid1->RowSelect = kivDBGrid1->AlwaysShowSelection = true;
    kivDBGrid1->SetColumns({{"DESCRIPTION", "Описание"}});
    kivDBGrid1->SetDataSet(&cdsServers);

    auto *const send = new QPushButton("Передать"), *const exit = new QPushButton("Выход");
    send->setDefault(true);
    for (QPushButton *const button : {send, btnCheck})
        button->setEnabled(!cdsServers.IsEmpty());
    ConnectHandler(send, &QPushButton::clicked, this, &QDialog::accept);
    ConnectHandler(btnCheck, &QPushButton::clicked, this, &TfrmSendDICOMServer::Verify);
    ConnectHandler(exit, &QPushButton::clicked, this, &QDialog::reject);
    auto *const buttons = new QHBoxLayout;
    buttons->addWidget(btnCheck);
    buttons->addStretch(1);
    buttons->addWidget(send);
    buttons->addWidget(exit);
    auto *const layout = new QVBoxLayout(this);
    layout->addWidget(kivDBGrid1, 1);
    layout->addLayout(buttons);
    resize(60 * fontMetrics().averageCharWidth(), 18 * fontMetrics().height());
}

void TfrmSendDICOMServer::FillList()
{
    for (const TReferenceItem &server : FDataModule.ReferenceTables().GetDicomServers())
        cdsServers.TakeStoredRecord(0, {{"ID", server.ID}, {"DESCRIPTION", server.Text}});
    cdsServers.First();
}

std::optional<TSendServer> TfrmSendDICOMServer::Server()
{
    if (cdsServers.IsEmpty())
        return {};
    const auto data =
        FDataModule.ReferenceTables().GetDicomServerData(cdsServers.FieldByName("ID").AsInteger());
    if (!data)
        return {};
    return TSendServer{cdsServers.FieldByName("DESCRIPTION").AsString(), data->HostName, data->AETitle,
                       data->Port};
}

void TfrmSendDICOMServer::resizeEvent(QResizeEvent *event)
{
    QDialog::resizeEvent(event);
    FitGridColumns(*kivDBGrid1);
}

void TfrmSendDICOMServer::Verify()
{
    const auto server = Server();
    if (!server)
        return;
    StopCheck();
    btnCheck->setEnabled(false);
    FCheck = std::make_shared<TServerCheck>(*server, MyAETitle(FDataModule), [this](const QString &error) {
        btnCheck->setEnabled(true);
        if (error.isEmpty())
            ShowMessageDlg("Проверка сервера проведена успешно.", mtInformation, {mbOK});
        else
            ShowMessageDlg(error, mtError, {mbOK});
    });
    FCheck->Start();
}

void TfrmSendDICOMServer::StopCheck()
{
    if (!FCheck)
        return;
    FCheck->Terminate();
    FCheck->WaitFor();
}

template <class TImages>
bool Execute(const TdtmAnalisIMG &dataModule, const TImages &images)
{
    if (images.empty())
        return false;
    std::optional<TSendServer> server;
    {
        TfrmSendDICOMServer dialog(dataModule);
        if (dialog.exec() == QDialog::Accepted)
            server = dialog.Server();
    }
    if (!server)
        return false;
    TfrmSendDICOMServerControl &queue = GetDICOMSendQueueWindow(dataModule);
    queue.ADDInDICOMSendQueue(*server, images);
    BringToFront(queue);
    return true;
}

} // namespace

bool ExecuteSendDICOMServer(const TdtmAnalisIMG &dataModule, const TPatImagesList &patients)
{
    return Execute(dataModule, patients);
}

bool ExecuteSendDICOMServer(const TdtmAnalisIMG &dataModule, const TProtocolListForSendDicom &protocols)
{
    return Execute(dataModule, protocols);
}
