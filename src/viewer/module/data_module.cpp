/*
 * Passes the viewer's questions and requests on to the host program, and answers with an empty,
 * zero or null value where there is no host. Construction with a host also sets up state of the
 * whole process: the settings, which are read once, and the transliteration of patient names,
 * which the newest module takes over. Images are deleted through the host's own connection or
 * through another database opened by its name. Windows handed to AddWindow() are deleted before
 * the rest of the object, because they use it until their end.
 */
#include "viewer/module/data_module.h"

#include "archive/databases/database_ris.h"
#include "archive/delete_images.h"
#include "archive/local_images_cleanup.h"
#include "database/ib_utils.h"
#include "foundation/select_pacs_host.h"
#include "foundation/work_progress.h"
#include "image_model/formats/dicom_export.h"
#include "image_model/image/image_name.h"
#include "network/client/client.h"
#include "platform/errors.h"
#include "platform/files/paths.h"
#include "platform/main_thread.h"
#include "viewer/capture/capture_libraries.h"

#include <QFileInfo>
#include <QGuiApplication>
#include <QWindow>

#include <algorithm>
#include <mutex>

namespace {

// Not owned. The function put into TransliteratePatientName reads this pointer at each call, so
// setting it moves that function to the newer module's tables. The destructor compares it with its
// own tables to learn whether the function still belongs to it.
TReferenceTables *Transliterator = nullptr; // of the data module that came last

// The progress window lives as long as the deletion. A cancellation leaves here as an ordinary
// runtime_error with a text for the user; other exceptions pass through unchanged.
void DeleteImagesOf(const TProtocolLoadDB_ID &protocol, TIBDatabase &host, const QString &dicomArchive,
                    const QString &imageDBVolumes)
{
    try {
        const TWaitProgress progress("Удаление изображений");
        DeleteProtocolImages(host, dicomArchive, protocol, imageDBVolumes);
    } catch (const ECancelled &) { // the host must not take them for deleted
        throw std::runtime_error("Удаление прервано. Изображения исследования остались в базе данных.");
    }
}

// A host ends with its last window, which is none of the module's; but these may keep it running, to
// ask or to save. Then it ends with them.
bool LastWindowClosed = false;

// The static connection is made by the first call alone, so it does no harm that AddWindow() calls
// this for each window.
void WatchLastWindow()
{
    [[maybe_unused]] static const auto watch =
        QObject::connect(qApp, &QGuiApplication::lastWindowClosed, qApp, [] { LastWindowClosed = true; });
}

// Runs whenever a registered window has been destroyed. If the host's last window closes while a
// viewer window still asks whether to save, the flag is set then, and the quit follows here once
// that viewer window is gone. While another top-level window is visible nothing happens, and the
// next destroyed window asks again.
void EndWithoutWindows()
{
    if (LastWindowClosed && QGuiApplication::quitOnLastWindowClosed()
        && std::ranges::none_of(QGuiApplication::topLevelWindows(), &QWindow::isVisible))
        QCoreApplication::quit();
}

} // namespace

// Built at the first call, and left with its default values until a module with a host fills it.
TModuleSettings &TdtmAnalisIMG::Settings()
{
    static TModuleSettings settings;
    return settings;
}

// The initialisers of the two tables already call dtbIBKartProtocol(), which reads
// FImageModuleOwner, so the owner has to be initialised before them.
TdtmAnalisIMG::TdtmAnalisIMG(std::shared_ptr<IImagesModuleOwner> owner,
                             TChangeReferenceCountCallBackProc changeRefCount)
    : FImageModuleOwner(std::move(owner)),
      FChangeRefCountProc(changeRefCount),
      FLexemIMG(std::make_unique<TLexemImages>(dtbIBKartProtocol())),
      FReferenceTables(std::make_unique<TReferenceTables>(dtbIBKartProtocol()))
{
    // Set without a host too, since it stands before the test for one.
    TBrlDicomConnection::SelectHost = SelectPacsHost;
    if (FImageModuleOwner) {
        if (const TIBDatabase *database = dtbIBKartProtocol())
            TakeDefaultLogin(*database);
        // Later modules keep the settings that the first one read, even if their host names
        // another file. If the reading throws, the flag stays unset and the next module tries
        // again.
        static std::once_flag once;
        std::call_once(once, [this] { Settings() = ReadModuleSettings(ConfigFileName()); });
        FPacsDatabaseName = GetARMConfig("Модуль диагностики", "DicomDatabaseName", {});
        // Has to be set before the function below can be called, as that one dereferences it
        // unchecked.
        Transliterator = FReferenceTables.get();
        TransliteratePatientName = [](const QString &name) { return Transliterator->DecodeRusLat(name); };
        CheckLocalImagesDB(cmDate);
    }
    // Counted last: if anything above throws, the destructor does not run, and a count already
    // raised would never come down.
    if (FChangeRefCountProc)
        FChangeRefCountProc(1);
}

TdtmAnalisIMG::~TdtmAnalisIMG()
{
    // First of all, while the tables and the host that the windows use are still there. For a
    // TAnalisImagesModule the list has already been emptied by its own destructor.
    DeleteWindows();
    CaptureLibraries().FreeVideoCaptureLibraries();
    // Only if no newer module has taken the function over; otherwise that one would lose its
    // transliteration when an older module goes.
    if (Transliterator == FReferenceTables.get())
        TransliteratePatientName = nullptr;
    // The host is told only after the windows are gone and the capture libraries are released.
    if (FChangeRefCountProc)
        FChangeRefCountProc(-1);
}

int TdtmAnalisIMG::UserID() const
{
    return HasHost() ? FImageModuleOwner->GetUserID() : 0;
}

QString TdtmAnalisIMG::UserName() const
{
    return HasHost() ? FImageModuleOwner->GetUserName() : QString();
}

// Without a host the file is named after the program and lies in the data folder. Only the last
// suffix is dropped: viewer.exe gives viewer.ini, and my.viewer.exe gives my.viewer.ini.
QString TdtmAnalisIMG::ConfigFileName() const
{
    if (HasHost())
        return FImageModuleOwner->GetConfigFileName();
    return DataFolder() + '/' + QFileInfo(QCoreApplication::applicationFilePath()).completeBaseName()
           + ".ini";
}

QUuid TdtmAnalisIMG::DatabaseGUID() const
{
    return HasHost() ? FImageModuleOwner->GetDatabaseGUID() : QUuid();
}

TIBDatabase *TdtmAnalisIMG::dtbIBKartProtocol() const
{
    return HasHost() ? FImageModuleOwner->GetdtbIBKartProtocol() : nullptr;
}

QString TdtmAnalisIMG::GetKlinikaName() const
{
    return HasHost() ? FImageModuleOwner->GetKlinikaName() : QString();
}

QString TdtmAnalisIMG::GetARMConfig(const QString &section, const QString &key,
                                    const QString &defaultText) const
{
    return HasHost() ? FImageModuleOwner->GetARMConfig(section, key, defaultText) : QString();
}

// The lambda fills a local variable by reference, so this relies on RunOnMainThread() returning
// only when the lambda is done. The host's own database is named from its open connection, other
// numbers are looked up by the host. The result is empty without a host.
QString TdtmAnalisIMG::GetRISDatabaseNameByID(int databaseID) const
{
    QString name;
    if (HasHost())
        RunOnMainThread([&] {
            name = databaseID == HostDatabaseID ? dtbIBKartProtocol()->DatabaseName
                                                : FImageModuleOwner->GetRISDatabaseNameByID(databaseID);
        });
    return name;
}

TDiagnostProtocolType TdtmAnalisIMG::GetDiagnostProtocolType(int workstationID) const
{
    return HasHost() ? FImageModuleOwner->GetDiagnostProtocolType(workstationID) : 0;
}

void TdtmAnalisIMG::ShowProtocol(int cardNumber, int protocolNumber, const TPatientDataForProtocol &patient,
                                 TProtocolType type) const
{
    if (HasHost())
        FImageModuleOwner->ShowProtocol(cardNumber, protocolNumber, patient, type);
}

// Without a host data, report and isReport stay as the caller set them, so they need starting
// values.
void TdtmAnalisIMG::GetProtocolPrintData(int cardNumber, int protocolNumber, TProtocolType type,
                                         const TPatientDataForProtocol &patient,
                                         TProtocolDataPrintImages &data, QByteArray &report,
                                         bool &isReport) const
{
    if (HasHost())
        FImageModuleOwner->GetProtocolPrintData(cardNumber, protocolNumber, type, patient, data, report,
                                                isReport);
}

void TdtmAnalisIMG::ProtocolPrintered(int cardNumber, int protocolNumber, TProtocolType type) const
{
    if (HasHost())
        FImageModuleOwner->ProtocolPrintered(cardNumber, protocolNumber, type);
}

QByteArray TdtmAnalisIMG::GetProtocolExportWord(const TImagesProtocolID &protocol,
                                                const TPatientDataForProtocol &patient) const
{
    return HasHost() ? FImageModuleOwner->GetProtocolExportWord(protocol, patient) : QByteArray();
}

std::shared_ptr<IAtlasImagesSaveModule> TdtmAnalisIMG::AtlasImagesSaveModule() const
{
    return HasHost() ? FImageModuleOwner->GetAtlasImagesSaveModule() : nullptr;
}

// Works on the host's open database, so a host must have one by the time this is called.
void TdtmAnalisIMG::DeleteProtocolFromAtlas(int cardID, int protocolID, TProtocolType type,
                                            int atlasSectionID) const
{
    if (HasHost())
        TDatabaseRIS(*dtbIBKartProtocol()).DeleteProtocolFromAtlas(cardID, protocolID, type, atlasSectionID);
}

std::vector<TConsultant> TdtmAnalisIMG::GetConsultantList() const
{
    return HasHost() ? FImageModuleOwner->GetConsultantList() : std::vector<TConsultant>();
}

std::optional<TConsultantAddress> TdtmAnalisIMG::GetConsultantHostPort(int consultantID) const
{
    return HasHost() ? FImageModuleOwner->GetConsultantHostPort(consultantID) : std::nullopt;
}

std::shared_ptr<ISendKonsultData>
TdtmAnalisIMG::CreateCardProtocolDataForSendKonsult(int cardNumber, int studyNumber, TProtocolType type) const
{
    return HasHost() ? FImageModuleOwner->CreateCardProtocolDataForSendKonsult(cardNumber, studyNumber, type)
                     : nullptr;
}

void TdtmAnalisIMG::ProtocolListForConsultationSended(const TProtocolIDList &protocols, TProtocolType type,
                                                      int consultantID) const
{
    if (HasHost())
        FImageModuleOwner->ProtocolListForConsultationSended(protocols, type, consultantID);
}

// An empty list does not reach the host.
void TdtmAnalisIMG::SendConsultation(const TImagesProtocolIDList &protocols) const
{
    if (HasHost() && !protocols.empty())
        FImageModuleOwner->SendConsultation(protocols);
}

void TdtmAnalisIMG::UpDateProtocolStatusConsultation(int cardID, int protocolID, TProtocolType type,
                                                     int status) const
{
    if (HasHost())
        TDatabaseRIS(*dtbIBKartProtocol())
            .UpDateProtocolStatusConsultationDB(cardID, protocolID, type, status);
}

void TdtmAnalisIMG::DeleteProtocolImages(int databaseID, const QString &imageDBVolumes, TProtocolType type,
                                         int cardID, int protocolID) const
{
    if (!HasHost())
        return;
    const TProtocolLoadDB_ID protocol{databaseID, cardID, protocolID, type};
    if (databaseID == HostDatabaseID) {
        DeleteImagesOf(protocol, *dtbIBKartProtocol(), FPacsDatabaseName, imageDBVolumes);
        return;
    }
    // Its numbers mean another patient in the host's own.
    const QString name = GetRISDatabaseNameByID(databaseID);
    if (name.isEmpty())
        throw std::runtime_error(
            QString("База данных с номером %1 неизвестна.").arg(databaseID).toStdString());
    // Has to live until the deletion is over, because the database passed on belongs to it. The
    // archive name comes from this database as well, not from FPacsDatabaseName.
    TDatabaseRIS other(name);
    DeleteImagesOf(protocol, other.Database(), other.GetPACSDatabaseName(), imageDBVolumes);
}

void TdtmAnalisIMG::DeleteIsobrFromBD(const std::vector<IIsobr> &images,
                                      const std::function<void(const IIsobr &)> &deleted) const
{
    if (!HasHost())
        return;
    const QString title = "Удаление изображений";
    const TWaitProgress waits(title);
    TWorkProgress progress(title, static_cast<int>(images.size()));
    ::DeleteIsobrFromBD(*dtbIBKartProtocol(), FPacsDatabaseName, images, [&](const IIsobr &image) {
        // The caller hears of the image before the step that may cancel. The other way round, a
        // cancellation would hide from it an image that is already gone.
        deleted(image);
        progress.StepOrCancel(ImageName(*image));
    });
}

// Pointers of windows destroyed since the last call are dropped first, so the list does not grow
// with each window opened and closed. Only with a host is the end of the program watched.
void TdtmAnalisIMG::AddWindow(QObject *window) const
{
    std::erase_if(FWindows, [](const QPointer<QObject> &deleted) { return deleted.isNull(); });
    FWindows.emplace_back(window);
    if (HasHost()) {
        WatchLastWindow();
        QObject::connect(window, &QObject::destroyed, qApp, EndWithoutWindows);
    }
}

// The list is emptied before the first deletion, so code run by a dying window does not meet a
// half-deleted list. A window that went together with an earlier one leaves a null pointer here,
// and deleting null does nothing.
void TdtmAnalisIMG::DeleteWindows()
{
    for (const QPointer<QObject> &window : std::exchange(FWindows, {}))
        delete window;
}
