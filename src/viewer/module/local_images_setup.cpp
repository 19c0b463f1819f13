#include "viewer/module/local_images_setup.h"

#include "archive/images_file.h"
#include "archive/local_images.h"
#include "archive/local_images_cleanup.h"
#include "foundation/application.h"
#include "foundation/controls/grid/db_grid.h"
#include "foundation/message_dialog.h"
#include "foundation/settings_file.h"
#include "foundation/theme.h"
#include "image_model/study/isobr_list.h"
#include "image_model/study/study_item.h"
#include "platform/files/paths.h"
#include "platform/text/russian_order.h"
#include "viewer/panels/image_form.h"

#include <QApplication>
#include <QDir>
#include <QFileInfo>
#include <QFormLayout>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QScopeGuard>
#include <QToolButton>

#include <algorithm>
#include <map>
#include <stdexcept>

namespace {

QToolButton *NewButton(const char *name, const char *icon, const QString &hint)
{
    auto *const button = new QToolButton;
    button->setObjectName(name);
    button->setIcon(ThemeIcon(icon));
    button->setIconSize({BarIconSize(), BarIconSize()});
    button->setToolTip(hint);
    return button;
}

int WholeNumber(const QLineEdit &edit)
{
    bool isNumber = false;
    const int value = edit.text().trimmed().toInt(&isNumber);
    if (!isNumber || value < 0)
        throw std::runtime_error(QString("\"%1\" не является целым числом.").arg(edit.text()).toStdString());
    return value;
}

// With the patient where a window of this program has the study. Other programs tell numbers alone.
QStringList OpenStudies()
{
    const auto numbers = [](int card, int study) {
        return QString("карта %1, исследование %2").arg(card).arg(study);
    };
    std::map<QString, QString> open; // by folder
    for (const TStoredProtocol &stored : EnumLocalDBProtocols()) {
        const QString folder = QFileInfo(stored.FileName).path();
        if (!TImagesFile(folder + "/images.dat").TakeAlone())
            open[folder] = numbers(stored.Record.Protocol.CardID, stored.Record.Protocol.ProtocolID);
    }
    for (QWidget *widget : QApplication::allWidgets()) {
        auto *const panels = dynamic_cast<IPanelImageOwner *>(widget);
        const TIsobrList *const images = panels ? panels->GetIsobrList() : nullptr;
        for (int i = 0; images && i < images->ProtocolCount(); ++i) {
            const IProtocolItem item = images->GetProtocolItem(i);
            const TImagesProtocolData2 &study = item->ProtocolData();
            open[GetLocalDBProtocolPath(
                {study.DatabaseID, study.NumberKartProt, study.NumberIsslProt, study.ProtocolType, 0})] =
                ShownPatientName(item) + ": " + numbers(study.NumberKartProt, study.NumberIsslProt);
        }
    }
    QStringList lines;
    for (const auto &[folder, line] : open)
        lines += line;
    std::ranges::sort(lines, [](const QString &a, const QString &b) { return CompareRussian(a, b) < 0; });
    return lines;
}

bool Confirmed(const QString &question)
{
    return ShowMessageDlg(question, mtConfirmation, {mbYes, mbCancel}) == mrYes;
}

} // namespace

TfrmLocalDBImageSetup::TfrmLocalDBImageSetup(const QString &configFileName)
    : FConfigFileName(configFileName),
      Edit1(new QLineEdit(LocalDBImagesRoot())),
      Edit2(new QLineEdit(QString::number(MinDiskSizeImageDBLocalMB))),
      Edit3(new QLineEdit(QString::number(LocalDBImagesSaveDays))),
      kivDBGrid1(new ThxDBGrid),
      BitBtn1(new QPushButton("Применить"))
{
    setWindowTitle("Локальная БД изображений");
    auto *const values = new QFormLayout;
    values->addRow("Папка локальной БД изображений", Edit1);
    values->addRow("Минимальный размер диска, МБ", Edit2);
    values->addRow("Количество дней хранения", Edit3);
    for (QLineEdit *edit : {Edit2, Edit3})
        edit->setMaximumWidth(12 * fontMetrics().averageCharWidth());
    BitBtn1->setEnabled(false);
    for (QLineEdit *edit : {Edit1, Edit2, Edit3})
        ConnectHandler(edit, &QLineEdit::textChanged, this, [this] { BitBtn1->setEnabled(true); });

    auto *const deleteOne = NewButton("SpeedButton1", "study_delete", "Удаление исследований");
    auto *const deleteAll = NewButton("SpeedButton2", "studies_clear", "Очистка локальной БД изображений");
    auto *const title = new QHBoxLayout;
    title->addWidget(new QLabel("Список исследований"), 1);
    title->addWidget(deleteOne);
    title->addWidget(deleteAll);

    auto *const ok = new QPushButton("OK");
    auto *const cancel = new QPushButton("Отмена");
    ok->setDefault(true);
    auto *const buttons = new QHBoxLayout;
    buttons->addWidget(BitBtn1);
    buttons->addStretch(1);
    buttons->addWidget(ok);
    buttons->addWidget(cancel);

    auto *const layout = new QVBoxLayout(this);
    layout->addLayout(values);
    layout->addLayout(title);
    layout->addWidget(kivDBGrid1, 1);
    layout->addLayout(buttons);
    resize(80 * fontMetrics().averageCharWidth(), 28 * fontMetrics().height());

    cdsProtocolList.SetFieldDefs({{"ProtocolType", ftInteger},
                                  {"NumberKart", ftInteger},
                                  {"NumberIssl", ftInteger},
                                  {"DateTimeLoaded", ftDateTime},
                                  {"DateTimeUpdate", ftDateTime},
                                  {"NameFile", ftWideString, 260},
                                  {"ID", ftInteger},
                                  {"DatabaseID", ftInteger}});
    cdsProtocolList.CreateDataSet();
    cdsProtocolList.SetIndexFieldNames("DateTimeLoaded");
    kivDBGrid1->setObjectName("kivDBGrid1");
    kivDBGrid1->ReadOnly = kivDBGrid1->RowSelect = true;
    const int dateAndTime = 23 * fontMetrics().averageCharWidth();
    kivDBGrid1->SetColumns({{"NumberKart", "Карта"},
                            {"NumberIssl", "Исследование"},
                            {"DateTimeLoaded", "Открывалось", dateAndTime},
                            {"DateTimeUpdate", "Изображения от", dateAndTime}});
    kivDBGrid1->SetDataSet(&cdsProtocolList);
    FillList();

    ConnectHandler(BitBtn1, &QPushButton::clicked, this, [this] { Apply(); });
    ConnectHandler(ok, &QPushButton::clicked, this, &TfrmLocalDBImageSetup::OKBtnClick);
    ConnectHandler(cancel, &QPushButton::clicked, this, &QDialog::reject);
    ConnectHandler(deleteOne, &QToolButton::clicked, this, &TfrmLocalDBImageSetup::DeleteProtocol);
    ConnectHandler(deleteAll, &QToolButton::clicked, this, [this] {
        if (Confirmed("Очистить локальную БД изображений?"))
            ClearStore();
    });
}

void TfrmLocalDBImageSetup::FillList()
{
    cdsProtocolList.DisableControls();
    const auto show = qScopeGuard([this, order = cdsProtocolList.Order()] {
        cdsProtocolList.SetOrder(order);
        cdsProtocolList.First();
        cdsProtocolList.EnableControls();
    });
    cdsProtocolList.EmptyDataSet();
    cdsProtocolList.SetOrder({}); // kept up, each row would sort them all
    for (int id = 0; const TStoredProtocol &stored : EnumLocalDBProtocols()) {
        const TldbProtocolRecord &record = stored.Record;
        cdsProtocolList.TakeStoredRecord(0, {{"ProtocolType", int(record.Protocol.ProtocolType)},
                                             {"NumberKart", record.Protocol.CardID},
                                             {"NumberIssl", record.Protocol.ProtocolID},
                                             {"DateTimeLoaded", record.LastUse},
                                             {"DateTimeUpdate", record.Updated},
                                             {"NameFile", stored.FileName},
                                             {"ID", ++id},
                                             {"DatabaseID", record.Protocol.DatabaseID}});
    }
}

void TfrmLocalDBImageSetup::Apply()
{
    const int diskSize = WholeNumber(*Edit2), days = WholeNumber(*Edit3);
    if (Edit1->text() != LocalDBImagesRoot()) {
        if (const QStringList open = OpenStudies(); !open.isEmpty()) // they would stay in the old one
            throw std::runtime_error(
                ("Чтобы изменить папку локальной БД изображений, закройте исследования:\r\n"
                 + open.join("\r\n"))
                    .toStdString());
        if (!Confirmed("Изменить папку локальной БД изображений?"))
            return;
        const QString root = QDir::cleanPath(LocalPath(Edit1->text().trimmed()));
        if (root.isEmpty() || !QDir().mkpath(root))
            throw std::runtime_error(QString("Ошибка создания папки локальной БД изображений \"%1\".")
                                         .arg(Edit1->text())
                                         .toStdString());
        ClearStore();
        SetLocalDBImagesRoot(root);
        Edit1->setText(root);
        FillList();
    }
    MinDiskSizeImageDBLocalMB = diskSize;
    LocalDBImagesSaveDays = days;
    TIniFileKIV settings(FConfigFileName);
    const QString section = "Модуль изображений";
    settings.WriteString(section, "PathLocalDBImages", LocalDBImagesRoot());
    settings.WriteInteger(section, "MinDiskSizeImageDBLocalMB", diskSize);
    settings.WriteInteger(section, "LocalDBImagesSaveDays", days);
    settings.Save();
    BitBtn1->setEnabled(false);
}

void TfrmLocalDBImageSetup::OKBtnClick()
{
    if (BitBtn1->isEnabled())
        Apply();
    if (!BitBtn1->isEnabled())
        accept();
}

void TfrmLocalDBImageSetup::ClearStore()
{
    QGuiApplication::setOverrideCursor(Qt::WaitCursor);
    const auto restore = qScopeGuard([] { QGuiApplication::restoreOverrideCursor(); });
    CheckLocalImagesDB(cmDeleteAll);
    FillList();
}

void TfrmLocalDBImageSetup::DeleteProtocol()
{
    const auto value = [this](const char *field) { return cdsProtocolList.FieldByName(field).AsInteger(); };
    if (cdsProtocolList.IsEmpty())
        return;
    DeleteLocalDBProtocol({value("DatabaseID"), value("NumberKart"), value("NumberIssl"),
                           static_cast<TProtocolType>(value("ProtocolType")), 0});
    cdsProtocolList.Delete();
}
