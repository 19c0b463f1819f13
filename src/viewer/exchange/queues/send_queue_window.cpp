#include "viewer/exchange/queues/send_queue_window.h"

#include "database/ib_database.h"
#include "foundation/application.h"
#include "foundation/controls/grid/db_grid.h"
#include "image_model/study/study_item.h"
#include "viewer/exchange/queues/process_window.h"
#include "viewer/exchange/queues/queue_rows.h"
#include "viewer/module/data_module.h"

#include <QHBoxLayout>
#include <QPushButton>
#include <QVBoxLayout>

namespace {

constexpr const char *StatusTexts[] = {"ожидание", "идет передача", "передано", "прервано", "ошибка"};

bool Confirmed(const QString &question, TMsgDlgType type)
{
    return ShowMessageDlg(question, type, {mbYes, mbNo}) == mrYes;
}

} // namespace

TfrmSendDICOMServerControl::TfrmSendDICOMServerControl(const TdtmAnalisIMG &dataModule, TMode mode)
    : FImageDataModule(dataModule),
      FMode(mode),
      FMyAETitle(::MyAETitle(dataModule)),
      kivDBGrid1(new ThxDBGrid)
{
    setWindowTitle(mode == DICOM ? "Передача изображений на удаленный DICOM сервер"
                                 : "Передача исследований на консультацию");
    cdsSend.SetFieldDefs({{"ID", ftInteger},
                          {"NumberPP", ftInteger, 0, fkCalculated},
                          {"FIO", ftWideString, 60},
                          {"DICOMSRV", ftWideString, 255},
                          {"Status", ftString, 20},
                          {"ImageCount", ftInteger},
                          {"ImageSend", ftInteger},
                          {"TimeBeginSend", ftDateTime},
                          {"TimeEndSend", ftDateTime}});
    cdsSend.OnCalcFields = [this] { cdsSend.FieldByName("NumberPP").SetValue(cdsSend.RecNo()); };
    cdsSend.CreateDataSet();
    cdsSend.SetIndexFieldNames("ID");

    kivDBGrid1->ReadOnly = kivDBGrid1->RowSelect = kivDBGrid1->MultiSelect = true;
    const int letter = fontMetrics().averageCharWidth();
    kivDBGrid1->SetColumns({{"NumberPP", "№ п/п"},
                            {"Status", "Состояние"},
                            {"FIO", "ФИО пациента", 32 * letter},
                            {"DICOMSRV", "Имя DICOM сервера", 24 * letter},
                            {"ImageCount", "Количество изображений"},
                            {"ImageSend", "Передано изображений"},
                            {"TimeBeginSend", "Дата, время начала передачи"},
                            {"TimeEndSend", "Дата, время окончания передачи"}});
    kivDBGrid1->SetDataSet(&cdsSend);

    auto *const buttons = new QHBoxLayout;
    buttons->addStretch(1);
    const auto addButton = [&](const QString &caption, auto handler) {
        auto *const button = new QPushButton(caption);
        ConnectHandler(button, &QPushButton::clicked, this, handler);
        buttons->addWidget(button);
    };
    addButton("OK", [this] { hide(); });
    addButton("Очистить", [this] { Clear(); });
    addButton("Очистить все", [this] { ClearAll(); });
    addButton("Выход", [this] { Exit(); });
    auto *const layout = new QVBoxLayout(this);
    layout->addWidget(kivDBGrid1, 1);
    layout->addLayout(buttons);
    resize(175 * letter, 24 * fontMetrics().height());

    FSendThread =
        std::make_shared<TSendThread>(static_cast<ISendThreadOwner &>(*this), FMyAETitle,
                                      mode == DICOM ? "Ошибка передачи изображений на DICOM сервер."
                                                    : "Ошибка передачи изображений на сервер консультанта.");
    FSendThread->Start();
}

TfrmSendDICOMServerControl::~TfrmSendDICOMServerControl()
{
    if (FLoadImagesThread)
        FLoadImagesThread->Terminate();
    FSendThread->Terminate();
    if (FLoadImagesThread)
        FLoadImagesThread->WaitFor();
    FSendThread->WaitFor();
}

int TfrmSendDICOMServerControl::AddRow(const QString &patientName, const TSendServer &server,
                                       qsizetype imageCount)
{
    cdsSend.TakeStoredRecord(0, {{"ID", FID},
                                 {"FIO", ShownPatientName(patientName)},
                                 {"DICOMSRV", server.Caption},
                                 {"Status", StatusTexts[ssWaiting]},
                                 {"ImageCount", imageCount},
                                 {"ImageSend", 0},
                                 {"TimeBeginSend", NowDateTime()}});
    return FID++;
}

void TfrmSendDICOMServerControl::ADDInDICOMSendQueue(const TSendServer &server,
                                                     const TPatImagesList &patients)
{
    for (const TPatImages &patient : patients)
        FSendThread->Push({AddRow(patient.FIO, server, patient.ImageCount()), server, patient});
}

void TfrmSendDICOMServerControl::ADDInDICOMSendQueue(const TSendServer &server,
                                                     const TProtocolListForSendDicom &protocols)
{
    if (!FLoadImagesThread) {
        const TIBDatabase *const database = FImageDataModule.dtbIBKartProtocol();
        FLoadImagesThread = std::make_shared<TLoadImagesThreadSend>(
            static_cast<ILoadImagesThreadSendOwner &>(*this), database ? database->DatabaseName : QString());
        FLoadImagesThread->Start();
    }
    for (const TProtocolItemForSendDicom &protocol : protocols)
        FLoadImagesThread->Push({AddRow(protocol.PatientName, server, 0),
                                 {0, protocol.CardID, protocol.ProtocolID, protocol.ProtocolType, 0},
                                 server,
                                 PatientAnonymization});
}

void TfrmSendDICOMServerControl::StudyPrepared(const TProtocolLoadItem &item, const TPatImages &images)
{
    const TkivClientDataSet::TBookmark row = RowWithID(cdsSend, item.ID);
    if (!row)
        return;
    cdsSend.TakeStoredRecord(row, {{"ImageCount", images.ImageCount()}, {"TimeBeginSend", NowDateTime()}});
    FSendThread->Push({item.ID, item.Server, images});
}

void TfrmSendDICOMServerControl::StudyFailed(int id)
{
    MarkProgress(id, ssError, 0);
}

void TfrmSendDICOMServerControl::MarkProgress(int id, TSendStatus status, int imagesSent)
{
    const TkivClientDataSet::TBookmark row = RowWithID(cdsSend, id);
    if (!row)
        return;
    QVariantMap values{{"Status", StatusTexts[status]}, {"ImageSend", imagesSent}};
    if (status != ssSending)
        values["TimeEndSend"] = NowDateTime();
    cdsSend.TakeStoredRecord(row, values);
}

void TfrmSendDICOMServerControl::CancelAll()
{
    std::vector<int> waiting;
    cdsSend.WithEachRecord([&] {
        if (cdsSend.FieldByName("Status").AsString() == StatusTexts[ssWaiting])
            waiting.push_back(cdsSend.FieldByName("ID").AsInteger());
    });
    for (const int id : waiting) {
        Cancel(id);
        MarkProgress(id, ssBroken, 0);
    }
}

void TfrmSendDICOMServerControl::Cancel(int id)
{
    if (FLoadImagesThread)
        FLoadImagesThread->Cancel(id);
    FSendThread->Cancel(id);
}

bool TfrmSendDICOMServerControl::IsSending(int id)
{
    bool isSending = false;
    cdsSend.WithEachRecord([&] {
        if (cdsSend.FieldByName("ID").AsInteger() == id)
            isSending = cdsSend.FieldByName("Status").AsString() == StatusTexts[ssSending];
    });
    return isSending;
}

// The sending goes on while the user is asked.
void TfrmSendDICOMServerControl::ClearRows(const std::vector<int> &ids)
{
    for (const int id : ids) {
        if (IsSending(id)
            && (!Confirmed("Остановить текущую передачу изображений?", mtConfirmation)
                || !IsSending(id))) // it is over, and the row says how
            continue;
        Cancel(id);
        cdsSend.DropStoredRecord(RowWithID(cdsSend, id));
    }
}

void TfrmSendDICOMServerControl::Clear()
{
    std::vector<TkivClientDataSet::TBookmark> rows = kivDBGrid1->SelectedRows();
    if (rows.empty())
        rows = {cdsSend.Bookmark()};
    std::vector<int> ids;
    cdsSend.WithEachRecord([&] {
        if (std::ranges::find(rows, cdsSend.Bookmark()) != rows.end())
            ids.push_back(cdsSend.FieldByName("ID").AsInteger());
    });
    ClearRows(ids);
}

void TfrmSendDICOMServerControl::ClearAll()
{
    std::vector<int> ids;
    cdsSend.WithEachRecord([&] { ids.push_back(cdsSend.FieldByName("ID").AsInteger()); });
    ClearRows(ids);
}

void TfrmSendDICOMServerControl::Exit()
{
    const QString sending = FMode == DICOM ? "Идет передача изображений на DICOM сервер."
                                           : "Идет передача изображений на сервер консультанта.";
    if (FSendThread->HasWork() && !Confirmed(sending + "\r\nПрервать?", mtInformation))
        return;
    if (FLoadImagesThread && FLoadImagesThread->HasWork()
        && !Confirmed("Идет загрузка изображений из БД для передачи на  DICOM сервер.\r\nПрервать?",
                      mtInformation))
        return;
    hide();
    deleteLater();
}

QString MyAETitle(const TdtmAnalisIMG &dataModule)
{
    const QString title = dataModule.GetARMConfig("DICOM_CONFIG", "ARM_AE_TITLE", "VELMARIN");
    return title.isEmpty() ? "VELMARIN" : title; // servers refuse who has none
}

TfrmSendDICOMServerControl &GetDICOMSendQueueWindow(const TdtmAnalisIMG &dataModule)
{
    static QPointer<TfrmSendDICOMServerControl> window;
    return ProcessWindow(window, dataModule, TfrmSendDICOMServerControl::DICOM);
}

TfrmSendDICOMServerControl &GetConsultantSendQueueWindow(const TdtmAnalisIMG &dataModule)
{
    static QPointer<TfrmSendDICOMServerControl> window;
    return ProcessWindow(window, dataModule, TfrmSendDICOMServerControl::Consultant);
}
