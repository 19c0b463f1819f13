#include "viewer/exchange/query/query_retrieve_window.h"

#include "database/dicom_text.h"
#include "foundation/controls/grid/db_grid.h"
#include "foundation/dialog_layout.h"
#include "foundation/message_dialog.h"
#include "foundation/window_commands.h"
#include "platform/text/code_page.h"
#include "platform/window_hub.h"
#include "viewer/exchange/outside_imports.h"
#include "viewer/exchange/query/retrieve_thread.h"
#include "viewer/frame/analysis_window.h"

#include <QComboBox>
#include <QFile>
#include <QLineEdit>
#include <QScopedValueRollback>
#include <QWindow>

#include <algorithm>
#include <stdexcept>

namespace {

constexpr const char *StatusTexts[] = {"", "ожидание", "запрос", "идет загрузка", "загружены", "ошибка"};

TDateTime DateOf(const TDicomAttributes &study, std::uint16_t group, std::uint16_t element)
{
    const TDicomAttribute *const date = study.GetItem(group, element);
    return date ? date->GetAsDatetime() : 0;
}

QVariant DateOrNull(TDateTime date)
{
    return date == 0 ? QVariant() : QVariant(date);
}

QByteArray ToBytes(const std::string &text)
{
    return {text.data(), static_cast<qsizetype>(text.size())};
}

} // namespace

void TfrmAnalisIsobrQueryRetrieve::CreateStudyList()
{
    cdsStudy.SetFieldDefs({{"NumberPP", ftInteger, 0, fkCalculated},
                           {"StudyID", ftWideString, 20},
                           {"StudyDateTime", ftDateTime},
                           {"PatientID", ftWideString, 64},
                           {"PatientFIO", ftWideString, 60},
                           {"DateOfBirth", ftDateTime},
                           {"PatientSex", ftWideString, 1},
                           {"StudyUID", ftWideString, 80},
                           {"AccessionNumber", ftWideString, 20},
                           {"Status", ftInteger},
                           {"Folder", ftWideString, 160},
                           {"CharacterSet", ftBlob},     // as the archive has them, to name the
                           {"PatientIDBytes", ftBlob}}); // patient in its own words
    cdsStudy.OnCalcFields = [this] { cdsStudy.FieldByName("NumberPP").SetValue(cdsStudy.RecNo()); };
    cdsStudy.FieldByName("StudyDateTime").OnGetText = [](const TField &field) {
        return field.IsNull() ? QString() : ToQDateTime(field.AsDateTime()).toString("dd.MM.yyyy hh:mm");
    };
    cdsStudy.FieldByName("Status").OnGetText = [](const TField &field) {
        return QString(StatusTexts[field.AsInteger()]);
    };
    cdsStudy.CreateDataSet();
    dbgStudy->setObjectName("dbgStudy");
    dbgStudy->ReadOnly = dbgStudy->RowSelect = dbgStudy->MultiSelect = dbgStudy->AlwaysShowSelection = true;
    const int letter = fontMetrics().averageCharWidth();
    dbgStudy->SetColumns({{"NumberPP", "№ пп", 8 * letter},
                          {"PatientID", "№ пациента", 18 * letter},
                          {"PatientFIO", "Фамилия, имя, отчество пациента", 40 * letter},
                          {"DateOfBirth", "Дата рождения"},
                          {"PatientSex", "Пол", 6 * letter},
                          {"AccessionNumber", "№ исследов."},
                          {"StudyDateTime", "Дата исследов.", 20 * letter},
                          {"Status", "Статус загрузки изображений", 0, true, Qt::AlignLeft}});
    dbgStudy->SetDataSet(&cdsStudy);
}

void TfrmAnalisIsobrQueryRetrieve::AddStudyRow(const TDicomAttributes &study)
{
    const std::string characterSet = study.GetString(0x0008, 0x0005);
    const auto text = [&](std::uint16_t group, std::uint16_t element) {
        return FromAnsi(DecodeDicomString(study.GetString(group, element), characterSet));
    };
    const QString uid = text(0x0020, 0x000D), patientID = text(0x0010, 0x0020);
    const QString folder = StudyFolderName(uid, patientID);
    const TDateTime date = DateOf(study, 0x0008, 0x0020);
    const auto known = FStudies.find(folder);
    cdsStudy.TakeStoredRecord(
        0, {{"StudyID", text(0x0020, 0x0010)},
            {"StudyDateTime", date == 0 ? QVariant() : JoinDateAndTime(date, DateOf(study, 0x0008, 0x0030))},
            {"PatientID", patientID},
            {"PatientFIO", FromAnsi(DecodeDicomPersonName(study.GetString(0x0010, 0x0010), characterSet))},
            {"DateOfBirth", DateOrNull(DateOf(study, 0x0010, 0x0030))},
            {"PatientSex", text(0x0010, 0x0040)},
            {"StudyUID", uid},
            {"AccessionNumber", text(0x0008, 0x0050)},
            {"Status", known == FStudies.end() ? QVariant() : QVariant(int(known->second.Status))},
            {"Folder", folder},
            {"CharacterSet", ToBytes(characterSet)},
            {"PatientIDBytes", ToBytes(study.GetString(0x0010, 0x0020))}});
}

// Without a study's UID an archive would send all that it has.
void TfrmAnalisIsobrQueryRetrieve::Retrieve()
{
    const QString study = cdsStudy.FieldByName("Folder").AsString();
    const auto server = FImageDM.ReferenceTables().GetDicomServerData(FDicomServer->currentData().toInt());
    if (study.isEmpty() && !cdsStudy.IsEmpty())
        throw std::runtime_error("Исследование нельзя получить: в архиве у него недопустимый UID.");
    if (study.isEmpty() || !server || IsUnfinished(study))
        return;
    auto identifier = std::make_unique<TDicomAttributes>();
    const auto bytes = [this](const char *field) {
        return cdsStudy.FieldByName(field).AsBytes().toStdString();
    };
    if (const std::string characterSet = bytes("CharacterSet"); !characterSet.empty())
        identifier->AddVariant(0x0008, 0x0005, characterSet);
    identifier->AddVariant(0x0008, 0x0052, "STUDY");
    identifier->AddVariant(0x0020, 0x000D, bytes("StudyUID"));
    identifier->AddVariant(0x0010, 0x0020, bytes("PatientIDBytes"));
    // No empty Accession Number: some archives search by it, and send any study that has none.
    for (const std::uint16_t element : {0x0020, 0x0030})
        identifier->Add(0x0008, element);
    identifier->Add(0x0010, 0x0010);
    identifier->Add(0x0020, 0x0010);
    FRetrieves += study;
    SetStudyStatus(study, ssWaiting);
    FSendThread->Push({study, cdsStudy.FieldByName("PatientID").AsString(), server->HostName.toStdString(),
                       server->AETitle.toStdString(), server->Port, FAETitle->text().toStdString(),
                       std::move(identifier), server->SendMode});
}

void TfrmAnalisIsobrQueryRetrieve::SetStudyStatus(const QString &study, TStudyStatus status)
{
    FStudies[study].Status = status;
    FStudies[study].Opened = false;
    std::vector<TkivClientDataSet::TBookmark> rows;
    cdsStudy.WithEachRecord([&] {
        if (cdsStudy.FieldByName("Folder").AsString() == study)
            rows.push_back(cdsStudy.Bookmark());
    });
    for (const auto row : rows)
        cdsStudy.TakeStoredRecord(row, {{"Status", int(status)}});
}

void TfrmAnalisIsobrQueryRetrieve::RetrieveGoesOn(const std::shared_ptr<TStudyReceipt> &receipt,
                                                  TStudyStatus status)
{
    const QString &study = receipt->Study();
    FServer.Expect(status == ssQuery ? receipt : nullptr);
    if (status == ssLoaded || status == ssError)
        FRetrieves.removeOne(study);
    TStudyState &state = FStudies[study];
    state.Receipt = receipt;
    state.Incomplete = status != ssLoaded;
    if (status == ssLoaded)
        DeleteRemovedImages(state);
    state.Retrieved.merge(receipt->Files());
    SetStudyStatus(study, status);
}

// The archive no longer has what an earlier retrieve has brought, and this one has not.
void TfrmAnalisIsobrQueryRetrieve::DeleteRemovedImages(TStudyState &state)
{
    const std::set<QString> current = state.Receipt->Files();
    std::erase_if(state.Retrieved, [&](const QString &file) {
        return !current.contains(file) && QFile::remove(FImagesFolder + '/' + file);
    });
}

bool TfrmAnalisIsobrQueryRetrieve::IsUnfinished(const QString &study) const
{
    return !RetrievedWith(study).isEmpty() || IsArriving(study);
}

// Its images may turn out to be filed under another ID of the patient.
QString TfrmAnalisIsobrQueryRetrieve::RetrievedWith(const QString &study) const
{
    const auto found =
        std::ranges::find_if(FRetrieves, [&](const QString &other) { return AreOfOneStudy(other, study); });
    return found == FRetrieves.end() ? QString() : *found;
}

bool TfrmAnalisIsobrQueryRetrieve::IsArriving(const QString &study) const
{
    return std::ranges::any_of(FArrivals, [&](const TStudyArrival *arrival) {
        return std::ranges::any_of(arrival->Studies,
                                   [&](const QString &other) { return AreOfOneStudy(other, study); });
    });
}

// A retrieve under way says itself what becomes of its study.
void TfrmAnalisIsobrQueryRetrieve::StudyArrives(const TStudyArrival &arrival)
{
    if (arrival.Studies.size() > 1)
        return;
    const QString &study = arrival.Studies.front();
    if (const QString retrieved = RetrievedWith(study); !retrieved.isEmpty()) {
        SetStudyStatus(retrieved, ssLoading);
        return;
    }
    FArrivals.push_back(&arrival);
    SetStudyStatus(study, ssLoading);
}

void TfrmAnalisIsobrQueryRetrieve::StudyReceived(const TStudyArrival &arrival)
{
    const bool isShown = std::erase(FArrivals, &arrival) > 0;
    for (const auto &[study, patientID] : arrival.PatientIDs)
        FStudies[study].PatientID = patientID;
    for (const QString &study : arrival.Studies) {
        const bool isWhole = arrival.IsWhole(study);
        if ((arrival.Asked && AreOfOneStudy(study, arrival.Asked->Study()))
            || (isWhole && !(isShown && study == arrival.Studies.front())))
            continue;
        bool &isIncomplete = FStudies[study].Incomplete;
        isIncomplete |= !isWhole; // also when each image has its own association
        SetStudyStatus(study, IsArriving(study) ? ssLoading : isIncomplete ? ssError : ssLoaded);
    }
    if (arrival.Asked)
        CheckRetrieved(arrival.Asked);
    if (!arrival.Failures.IsEmpty())
        FNotice.Add(arrival.Failures);
}

// An archive may have called a study complete before its last image has broken off here.
void TfrmAnalisIsobrQueryRetrieve::CheckRetrieved(const std::shared_ptr<TStudyReceipt> &receipt)
{
    TStudyState &state = FStudies[receipt->Study()];
    if (state.Receipt != receipt || state.Status != ssLoaded || receipt->Failures().IsEmpty())
        return;
    state.Incomplete = true;
    SetStudyStatus(receipt->Study(), ssError);
}

QStringList TfrmAnalisIsobrQueryRetrieve::SelectedStudies()
{
    auto rows = dbgStudy->SelectedRows();
    if (rows.empty())
        rows = {cdsStudy.Bookmark()};
    QStringList studies;
    cdsStudy.WithEachRecord([&] {
        if (std::ranges::find(rows, cdsStudy.Bookmark()) != rows.end())
            studies += cdsStudy.FieldByName("Folder").AsString();
    });
    studies.removeDuplicates();
    return studies;
}

TLeftOutLine TfrmAnalisIsobrQueryRetrieve::PatientOf(const QString &study)
{
    TLeftOutLine patient;
    cdsStudy.WithEachRecord([&] {
        if (cdsStudy.FieldByName("Folder").AsString() == study)
            patient = {cdsStudy.FieldByName("PatientFIO").AsString(),
                       ", " + cdsStudy.FieldByName("StudyDateTime").DisplayText()};
    });
    return patient;
}

QStringList TfrmAnalisIsobrQueryRetrieve::UnlistedFoldersOf(const QString &study)
{
    QStringList folders;
    for (const auto &[folder, state] : FStudies)
        if (folder != study && state.PatientID && AreOfOneStudy(folder, study))
            folders += folder;
    cdsStudy.WithEachRecord([&] { folders.removeOne(cdsStudy.FieldByName("Folder").AsString()); });
    return folders;
}

QStringList TfrmAnalisIsobrQueryRetrieve::FoldersOf(const QStringList &studies)
{
    QStringList folders = studies;
    for (const QString &study : studies) {
        folders += UnlistedFoldersOf(study);
        if (const auto known = FStudies.find(study); known != FStudies.end() && known->second.Receipt)
            folders += known->second.Receipt->Folders();
    }
    folders.removeDuplicates();
    folders.removeIf([this](const QString &folder) { return !HasStudyImages(FImagesFolder, folder); });
    return folders;
}

void TfrmAnalisIsobrQueryRetrieve::TellOtherPatients(const QStringList &studies)
{
    QStringList texts;
    for (const QString &study : studies) {
        QStringList others;
        for (const QString &folder : UnlistedFoldersOf(study))
            others += *FStudies[folder].PatientID;
        QString listed;
        cdsStudy.WithEachRecord([&] {
            if (cdsStudy.FieldByName("Folder").AsString() == study)
                listed = cdsStudy.FieldByName("PatientID").AsString();
        });
        if (!others.isEmpty())
            texts += OtherPatientText(listed, others);
    }
    if (!texts.isEmpty())
        ShowMessageDlg(texts.join("\r\n\r\n"), mtWarning, {mbOK});
}

void TfrmAnalisIsobrQueryRetrieve::OpenImages()
{
    const QStringList selected = SelectedStudies();
    if (std::ranges::any_of(selected, [this](const QString &study) { return IsUnfinished(study); })) {
        ShowMessageDlg("Загрузка изображений не завершена. Подождите.", mtInformation, {mbOK});
        return;
    }
    const QStringList studies = FoldersOf(selected);
    if (studies.isEmpty()) {
        ShowMessageDlg("Нет изображений для просмотра.", mtInformation, {mbOK});
        return;
    }
    // A window from before the last retrieve may lack images.
    const bool areOpen =
        std::ranges::all_of(studies, [this](const QString &study) { return FStudies[study].Opened; });
    if (areOpen && BroadcastToForms(WM_MODULE_NOTIFY, meShowStudies, studies))
        return;

    TellOtherPatients(selected);
    auto *const viewer = new TfrmAnalisIsobr(FImageDM, raDicomQRViewer, {}, ptDiagnost, 0);
    FImageDM.AddWindow(viewer);
    viewer->setAttribute(Qt::WA_QuitOnClose, false);
    // This window is modal, and only those that belong to it can be used beside it.
    viewer->winId();
    viewer->windowHandle()->setTransientParent(windowHandle());
    viewer->show();
    const TWindowCommand command(viewer); // the host can close it meanwhile
    {
        const QScopedValueRollback<const QWidget *> opened(OpenedWindow, viewer);
        ImportImagesFromDicomFiles(viewer->Frame(), FImagesFolder, studies);
    }
    for (const QString &study : studies)
        FStudies[study].Opened = true;
    TLeftOutLines incomplete;
    for (const QString &study : selected)
        if (std::ranges::any_of(UnlistedFoldersOf(study) << study,
                                [this](const QString &folder) { return FStudies[folder].Status == ssError; }))
            incomplete.push_back(PatientOf(study));
    viewer->Frame().ShowLeftOut("Получены не все изображения исследований:", incomplete);
}
