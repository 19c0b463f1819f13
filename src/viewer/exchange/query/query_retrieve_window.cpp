/*
 * Shows a dialog that asks a DICOM archive for studies and lists the answers in a grid. Query()
 * turns the fields into a filter, clears away finished studies and starts a query thread; until
 * QueryDone() runs, the controls stay disabled, so a second query can't be started. The
 * constructor also sets up a thread that retrieves studies and a local server that receives them,
 * and both share one images folder with the window. They report back to this object, so the
 * destructor stops them before its members go.
 */
#include "viewer/exchange/query/query_retrieve_window.h"

#include "foundation/application.h"
#include "foundation/controls/checked_combo_box.h"
#include "foundation/controls/date_time_picker.h"
#include "foundation/controls/grid/db_grid.h"
#include "foundation/dialog_layout.h"
#include "foundation/message_dialog.h"
#include "foundation/theme.h"
#include "platform/files/folders.h"
#include "viewer/exchange/query/retrieve_thread.h"
#include "viewer/exchange/query/study_query.h"
#include "viewer/module/data_module.h"

#include <QCheckBox>
#include <QComboBox>
#include <QDir>
#include <QFormLayout>
#include <QGroupBox>
#include <QKeyEvent>
#include <QLabel>
#include <QLineEdit>
#include <QMenu>
#include <QPushButton>
#include <QScopeGuard>
#include <QScreen>
#include <QSpinBox>
#include <QToolButton>

namespace {

const QStringList Modalities = {"CR", "CT", "DX", "ES", "MG", "MR", "NM", "OT", "PT",
                                "PX", "RF", "RG", "SC", "SR", "US", "VL", "XA", "XC"};
constexpr int MaxTitleLength = 16;

} // namespace

// FServer takes the window and the images folder, so FImagesFolder has to stay declared before it.
TfrmAnalisIsobrQueryRetrieve::TfrmAnalisIsobrQueryRetrieve(const TdtmAnalisIMG &imageDM)
    : FImageDM(imageDM),
      FImagesFolder(OwnStudyImagesFolder()),
      dbgStudy(new ThxDBGrid),
      FServer(*this, FImagesFolder)
{
    setWindowTitle("Dicom Query/Retrieve");
    setWindowFlag(Qt::WindowMaximizeButtonHint);
    FControls = new QWidget;
    auto *const fields = new QHBoxLayout;
    FQueryFields = NewQueryFields();
    fields->addWidget(FQueryFields, 1);
    fields->addWidget(NewLocalServerFields());
    auto *const controls = new QVBoxLayout(FControls);
    controls->setContentsMargins({});
    controls->addWidget(dbgStudy, 1);
    controls->addLayout(fields);
    (new QVBoxLayout(this))->addWidget(FControls);
    CreateStudyList();
    // The size follows the font: with an average character of 7 pixels and a line of 16 it is 1225
    // by 576, cut down where the screen offers less.
    resize(QSize(175 * fontMetrics().averageCharWidth(), 36 * fontMetrics().height())
               .boundedTo(ActiveScreen()->availableSize()));

    const TQuerySettings settings = LoadQuerySettings();
    FAETitle->setText(settings.ServerAETitle);
    FPort->setValue(settings.ServerPort);
    FillServers(settings.RemoteServerNameDef);

    // The window is of use without it, and has the field for another port.
    QMetaObject::invokeMethod(this, TGuardedHandler(this, [this] { StartServer(); }), Qt::QueuedConnection);
    FSendThread = std::make_shared<TSendCmdMoveThread>(
        FImagesFolder, [this](const auto &receipt, TStudyStatus status) { RetrieveGoesOn(receipt, status); });
    FSendThread->Start();
}

TfrmAnalisIsobrQueryRetrieve::~TfrmAnalisIsobrQueryRetrieve()
{
    if (FQueryThread) {
        FQueryThread->Terminate();
        FQueryThread->WaitFor();
    }
    // Terminate() also interrupts the connection, so that WaitFor() need not sit through a running
    // transfer.
    FSendThread->Terminate();
    FSendThread->WaitFor();
    FServer.Stop();
}

// A new query and a closed window take away the studies that have come: a key that is meant for
// their list does neither.
void TfrmAnalisIsobrQueryRetrieve::keyPressEvent(QKeyEvent *event)
{
    const bool isEnter = event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter;
    // "Запрос" answers Enter itself; from the buttons beside it the dialog would press it, too.
    const bool asks =
        FQueryFields->isAncestorOf(focusWidget()) && !qobject_cast<QPushButton *>(focusWidget());
    // Enter in the patient name goes on to QDialog, which presses the default button; Enter that
    // comes from the grid stops here. Escape is swallowed wherever the focus is, since QDialog
    // would close on it.
    if (event->key() != Qt::Key_Escape && (!isEnter || asks))
        QDialog::keyPressEvent(event);
}

QWidget *TfrmAnalisIsobrQueryRetrieve::NewQueryFields()
{
    auto *const group = new QGroupBox("Запрос исследований");
    chbSetDate = new QCheckBox("Дата исследования");
    chbSetDate->setChecked(true);
    FDateFrom = new ThxDateTimePicker;
    FDateTo = new ThxDateTimePicker;
    auto *const dates = new QHBoxLayout;
    dates->addWidget(new QLabel("с"));
    dates->addWidget(FDateFrom, 1);
    dates->addWidget(new QLabel("по"));
    dates->addWidget(FDateTo, 1);
    for (ThxDateTimePicker *date : {FDateFrom, FDateTo})
        connect(chbSetDate, &QCheckBox::toggled, date, &QWidget::setEnabled);

    FPatientFIO = new QLineEdit;
    FPatientFIO->setObjectName("PatientFIO");
    FAccessionNumber = new QLineEdit;
    FPatientID = new QLineEdit;
    FModality = new TkivCheckedComboBox;
    std::vector<TCheckItem> items;
    for (const QString &modality : Modalities)
        items.push_back({modality, {}});
    FModality->SetItems(std::move(items));
    FDicomServer = new QComboBox;

    auto *const query = new QPushButton("Запрос");
    auto *const retrieve = new QPushButton("Получение\r\nизображений");
    auto *const open = new QPushButton("Изображения");
    // Push buttons in a dialog are auto-default, so a focused one would take Enter over from the
    // query button. Turning that off for the other two leaves Enter to the query.
    query->setDefault(true);
    for (QPushButton *button : {retrieve, open})
        button->setAutoDefault(false);
    ConnectHandler(query, &QPushButton::clicked, this, [this] { Query(); });
    ConnectHandler(retrieve, &QPushButton::clicked, this, [this] { Retrieve(); });
    ConnectHandler(open, &QPushButton::clicked, this, [this] { OpenImages(); });

    auto *const study = new QFormLayout;
    study->addRow(chbSetDate, dates);
    study->addRow("№ исследов.", FAccessionNumber);
    study->addRow("Модальность", FModality);
    auto *const patient = new QFormLayout;
    patient->addRow("Фамилия, имя, отчество", FPatientFIO);
    patient->addRow("№ пациента", FPatientID);
    patient->addRow("Dicom сервер", FDicomServer);
    auto *const buttons = new QVBoxLayout;
    for (QPushButton *button : {query, retrieve, open})
        buttons->addWidget(button);
    auto *const layout = new QHBoxLayout(group);
    layout->addLayout(study, 2);
    layout->addLayout(patient, 3);
    layout->addLayout(buttons);
    return group;
}

// The title and the port take effect at different times: Query() reads the title anew for each
// request, while the port counts only when the server starts, so a change needs the restart
// button.
QWidget *TfrmAnalisIsobrQueryRetrieve::NewLocalServerFields()
{
    auto *const group = new QGroupBox("Локальный сервер");
    FAETitle = new QLineEdit;
    FAETitle->setObjectName("AETitle");
    FAETitle->setMaxLength(MaxTitleLength);
    FAETitle->setMinimumWidth((MaxTitleLength + 6) * fontMetrics().averageCharWidth());
    FPort = new QSpinBox;
    // Leaves out 0, with which the system would pick a free port by itself. The spin box also
    // clamps a stored port to this range: 70000 becomes 65535.
    FPort->setRange(1, 65535);
    auto *const restart = new QPushButton("Перезапуск");
    restart->setAutoDefault(false);
    ConnectHandler(restart, &QPushButton::clicked, this, [this] {
        FServer.Stop();
        StartServer();
    });
    auto *const menu = new QMenu(this);
    ConnectHandler(menu->addAction("Настройки сохранить"), &QAction::triggered, this,
                   [this] { SaveSettings(); });
    auto *const settings = new QToolButton;
    settings->setIcon(ThemeIcon("settings"));
    settings->setToolTip("Настройки");
    settings->setPopupMode(QToolButton::InstantPopup);
    settings->setMenu(menu);
    auto *const buttons = new QHBoxLayout;
    buttons->addWidget(restart, 1);
    buttons->addWidget(settings);
    auto *const layout = new QFormLayout(group);
    layout->addRow("AE Title", FAETitle);
    layout->addRow("Порт", FPort);
    layout->addRow(buttons);
    return group;
}

void TfrmAnalisIsobrQueryRetrieve::FillServers(const QString &selected)
{
    for (const TReferenceItem &server : FImageDM.ReferenceTables().GetDicomServers())
        FDicomServer->addItem(server.Text, server.ID);
    // A combo box makes its first item current, so that one stays selected when no name was saved
    // or the saved one is gone from the table.
    if (const int index = FDicomServer->findText(selected); !selected.isEmpty() && index >= 0)
        FDicomServer->setCurrentIndex(index);
}

void TfrmAnalisIsobrQueryRetrieve::SaveSettings()
{
    // The braces fill the settings by position: port, own title, server name. The server is kept
    // by name, so after a rename it is no longer preselected.
    SaveQuerySettings({FPort->value(), FAETitle->text(), FDicomServer->currentText()});
}

void TfrmAnalisIsobrQueryRetrieve::StartServer()
{
    FServer.Start(FPort->value());
}

void TfrmAnalisIsobrQueryRetrieve::Query()
{
    const auto server = FImageDM.ReferenceTables().GetDicomServerData(FDicomServer->currentData().toInt());
    if (!server)
        return;
    // Waits until the server is known, so a query that can't start leaves the old list and its
    // files alone.
    ClearImagesFolder();
    cdsStudy.EmptyDataSet();

    TStudyFilter filter;
    if (chbSetDate->isChecked())
        filter.Dates = {FDateFrom->Date(), FDateTo->Date()};
    filter.PatientFIO = FPatientFIO->text();
    filter.AccessionNumber = FAccessionNumber->text();
    filter.PatientID = FPatientID->text();
    // With CT and MR checked the filter gets these two texts; with nothing checked its list stays
    // as it was made.
    for (const TCheckItem &item : FModality->Items())
        if (item.Checked)
            filter.Modalities += item.Text;

    FQueryThread = std::make_shared<TStudyQueryThread>(
        BuildStudyQuery(filter),
        [this](const TAssociation::TDatasets &studies, const QString &error) { QueryDone(studies, error); });
    FQueryThread->Connection.Host = server->HostName.toStdString();
    FQueryThread->Connection.Port = server->Port;
    FQueryThread->Connection.CalledTitle = server->AETitle.toStdString();
    FQueryThread->Connection.CallingTitle = FAETitle->text().toStdString();
    // Remembered first, because disabling the controls takes the focus away from the widget that
    // has it.
    FFocused = focusWidget();
    FControls->setEnabled(false);
    setCursor(Qt::WaitCursor);
    FQueryThread->Start();
}

// Studies and an error can come together: the rows are added in either case and the message
// follows.
void TfrmAnalisIsobrQueryRetrieve::QueryDone(const TAssociation::TDatasets &studies, const QString &error)
{
    FQueryThread.reset();
    // Has to come before setFocus(), which does not focus a disabled widget. FFocused is null if
    // the widget has been deleted meanwhile.
    FControls->setEnabled(true);
    if (FFocused)
        FFocused->setFocus();
    unsetCursor();
    {
        const TControlsDisabler frozen(cdsStudy);
        // The old order is copied before it is cleared below. Locals end in reverse order, so the
        // sorting and the jump to the first row happen while the controls are still frozen, also
        // when a row throws.
        const auto sort = qScopeGuard([this, order = cdsStudy.Order()] {
            cdsStudy.SetOrder(order);
            cdsStudy.First();
        });
        cdsStudy.SetOrder({}); // kept up, each row would sort them all
        for (const auto &study : studies)
            AddStudyRow(*study);
    }
    if (!error.isEmpty()) // behind the thread, which could not end meanwhile
        QMetaObject::invokeMethod(
            this, [error] { ShowMessageDlg(error, mtError, {mbOK}); }, Qt::QueuedConnection);
}

// Studies that are still on their way keep their folders.
void TfrmAnalisIsobrQueryRetrieve::ClearImagesFolder()
{
    const QDir images(FImagesFolder);
    for (const QString &study : images.entryList(QDir::Dirs | QDir::NoDotAndDotDot | QDir::NoSymLinks))
        if (!IsUnfinished(study)) {
            // rmdir() removes only an empty folder, so the files go first; a folder that still
            // holds something stays.
            ClearFolderFiles(images.filePath(study), "*.*");
            images.rmdir(study);
        }
    // The same test as for the folders, so that a study under way keeps its state as well.
    std::erase_if(FStudies, [this](const auto &study) { return !IsUnfinished(study.first); });
}
