/*
 * Shows the letters waiting, under way or finished in a grid and owns the thread that sends them.
 * Push adds a row and hands the same letter to the thread under the same ID; the thread reports
 * back by that ID and ShowProgress updates the row. The free functions at the end work on the one
 * window of the process. Hiding the window leaves the thread running, while destroying it stops
 * the sending.
 */
#include "viewer/exchange/queues/email_queue_window.h"

#include "foundation/application.h"
#include "foundation/controls/grid/db_grid.h"
#include "image_model/study/study_item.h"
#include "viewer/exchange/queues/process_window.h"
#include "viewer/exchange/queues/queue_rows.h"

#include <QHBoxLayout>
#include <QLabel>
#include <QPushButton>
#include <QVBoxLayout>

namespace {

// The number in the Status field is the index here, so the order must follow TEmailStatus. A new
// status needs its text at the same place.
constexpr const char *StatusTexts[] = {"ожидание", "подготовка", "отправка",         "отправлено",
                                       "ошибка",   "прервано",   "отправлено не всё"};

QPointer<TfrmSendEMailQueue> &QueueWindow()
{
    // A QPointer becomes null by itself when the window is destroyed, so the functions below never
    // meet a dangling pointer.
    static QPointer<TfrmSendEMailQueue> window;
    return window;
}

} // namespace

TfrmSendEMailQueue::TfrmSendEMailQueue(const TdtmAnalisIMG &dataModule, const QString &certificateFile)
    : kivDBGrid1(new ThxDBGrid)
{
    setWindowTitle("Очередь протоколов исследований на отправку");
    cdsProtocols.SetFieldDefs({{"ID", ftInteger},
                               {"PatientName", ftWideString, 60},
                               {"PatientdateOfBirth", ftDate},
                               {"StudyType", ftString, 40},
                               {"StudyDateTime", ftDate},
                               {"EmailTo", ftWideString, 255},
                               {"Status", ftByte},
                               {"PercentCompletion", ftFloat}});
    cdsProtocols.CreateDataSet();
    cdsProtocols.SetIndexFieldNames("ID");

    kivDBGrid1->ReadOnly = kivDBGrid1->RowSelect = true;
    const int letter = fontMetrics().averageCharWidth();
    kivDBGrid1->SetColumns({{"Status", "Состояние", 22 * letter, true, Qt::AlignLeft},
                            {"PercentCompletion", "Выполнено, %"},
                            {"PatientName", "ФИО пациента", 32 * letter},
                            {"PatientdateOfBirth", "Дата рождения"},
                            {"StudyDateTime", "Дата иссл."},
                            {"StudyType", "Вид исследования"},
                            {"EmailTo", "Почтовый адрес", 32 * letter}});
    // The dataset keeps numbers and only the shown text changes: a status becomes its word, and
    // 41.6 percent is shown as "42".
    kivDBGrid1->OnGetCellText = [](const TField &field, QString &text) {
        if (field.Name() == "Status")
            text = StatusTexts[field.AsInteger()];
        else if (field.Name() == "PercentCompletion")
            text = QString::number(std::lround(field.AsFloat()));
    };
    kivDBGrid1->SetDataSet(&cdsProtocols);

    auto *const stop = new QPushButton("Прервать"), *const hideButton = new QPushButton("Скрыть");
    ConnectHandler(stop, &QPushButton::clicked, this, [this] { SendTerminate(); });
    ConnectHandler(hideButton, &QPushButton::clicked, this, &QWidget::hide);
    auto *const buttons = new QHBoxLayout;
    buttons->addStretch(1);
    buttons->addWidget(stop);
    buttons->addWidget(hideButton);
    auto *const layout = new QVBoxLayout(this);
    layout->addWidget(new QLabel("Список протоколов исследований"));
    layout->addWidget(kivDBGrid1, 1);
    layout->addLayout(buttons);
    resize(165 * letter, 24 * fontMetrics().height());

    // The callback uses this window and its dataset. The thread calls it through Synchronize, so
    // the grid is touched on the main thread only.
    FSendThread =
        std::make_shared<TEmailSendThread>(dataModule, [this](int id, TEmailStatus status, double percent) {
            ShowProgress(id, status, percent);
        });
    // Set before Start, because the thread reads it without a lock when it sends a letter.
    FSendThread->CertificateFile = certificateFile;
    FSendThread->Start();
}

TfrmSendEMailQueue::~TfrmSendEMailQueue()
{
    FSendThread->Terminate();
    // The wait is essential: the thread's callback refers to this window, and the members are
    // destroyed only after this body has ended.
    FSendThread->WaitFor();
}

void TfrmSendEMailQueue::Push(TSendEmailData data, const TSendEmailMainData &account)
{
    data.PatientName = ShownPatientName(data.PatientName);
    // A date of 0 means unknown and is stored as null, so that it is not taken for a real day.
    const auto known = [](TDateTime date) { return date == 0 ? QVariant() : QVariant(date); };
    // The row comes before the push, since the thread may report progress at once and ShowProgress
    // looks the row up by its ID. The first letter has ID 0 in the row and in the job; only then
    // does FNextID become 1.
    cdsProtocols.TakeStoredRecord(0, {{"ID", FNextID},
                                      {"PatientName", data.PatientName},
                                      {"PatientdateOfBirth", known(data.PatientDateOfBirth)},
                                      {"StudyType", data.StudyType},
                                      {"StudyDateTime", known(data.StudyDateTime)},
                                      {"EmailTo", data.EmailTo},
                                      {"Status", esWaiting}});
    // The anonymization setting is copied into the job, so changing it later does not affect
    // letters already queued.
    FSendThread->Push({FNextID++, std::move(data), account, PatientAnonymization});
}

void TfrmSendEMailQueue::ShowProgress(int id, TEmailStatus status, double percent)
{
    cdsProtocols.TakeStoredRecord(RowWithID(cdsProtocols, id),
                                  {{"Status", status}, {"PercentCompletion", percent}});
}

// Returns true when no letter is under way or the user agrees to break it off, and false only when
// the user declines. It does not wait for the sending to end, and it leaves the waiting letters in
// the queue.
bool TfrmSendEMailQueue::SendTerminate()
{
    // The ID is taken before the question. If the next letter has begun by the time the user
    // answers, it is not the one cancelled.
    const std::optional<int> id = FSendThread->CurrentID();
    if (!id)
        return true;
    if (ShowMessageDlg("Прервать отправку письма?", mtConfirmation, {mbYes, mbNo}) != mrYes)
        return false;
    FSendThread->Cancel(*id); // nothing when it is over meanwhile
    return true;
}

void SendEMail(const TdtmAnalisIMG &dataModule, const TSendEmailData &data, const TSendEmailMainData &account)
{
    TfrmSendEMailQueue &queue = ProcessWindow(QueueWindow(), dataModule);
    // Data and account are copied into the queue, so the caller need not keep them until the
    // letter is sent.
    queue.Push(data, account);
    BringToFront(queue);
}

bool IsEMailQueueActive()
{
    // True as long as the window exists, even when it is hidden or all letters are done.
    return QueueWindow();
}

void ShowEMailQueue()
{
    // Does nothing when there is no window; it never creates one.
    if (QueueWindow())
        BringToFront(*QueueWindow());
}
