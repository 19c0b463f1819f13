#pragma once

#include "foundation/protocol_id.h"
#include "platform/date_time.h"
#include "platform/geometry2d.h"
#include "platform/mail_account.h"
#include "platform/window_hub.h"

#include <QString>
#include <QStringList>
#include <QUuid>
#include <qwindowdefs.h>

#include <cstdint>
#include <memory>
#include <optional>
#include <string_view>
#include <vector>

class QTreeWidgetItem;
class QWidget;
class TIBDatabase;
class TIniFileKIV;

// The contract with a host program that owns the session, the patient records and
// the tree of reference books. Without a host the module takes the value that each
// operation names ("alone"). IID identifies an interface on both sides, dynamic_cast asks
// an object for another one; the order of the methods is part of the contract.
//
// Everything runs on the main thread. A host is built with the compiler, the Qt and the
// headers of the module, linked with its libraries `database` and `platform` and with
// `fbclient` (docs/example_host.cpp is a small one), and
// - sets QT_ENABLE_HIGHDPI_SCALING=0 and QT_QPA_PLATFORM=xcb before it makes its application, and
//   removes QT_SCALE_FACTOR and QT_SCREEN_SCALE_FACTORS, which would coarsen the images;
// - catches exceptions in the notify() of its application class, as Qt carries none, and
//   shows their texts, which are written for the user;
// - ends with QCoreApplication::quit(), which asks every window, not with exit();
// - opens the library (image_module) with dlopen and never needs to close it;
// - has the tables, procedures and settings of docs/databases/host.sql in its database, and beside it
//   the databases of images that the other scripts there make;
// - keeps the windows that it gets in a QPointer: they delete themselves when closed.
// The module sets the style, colours and letters of the whole application, and "." before the
// decimals in the C library; a host that wants its own looks sets them again afterwards.

// What a viewer window is opened for.
enum TAnalisIsobrMode : std::uint8_t {
    raSmotr,  // a protocol's images, to look at
    raRedakt, // and to change
    raNoLoad,
    raImageViewer,   // the program by itself
    raDicomQRViewer, // files from a DICOM archive
    raAtlas,
    raImageViewerARM,
    raWEBImageViewer
};

struct TProtocolID {
    int CardID = 0, ProtocolID = 0;
    bool operator==(const TProtocolID &) const = default;
};
using TProtocolIDList = std::vector<TProtocolID>;

struct TProtocolItemForSendDicom {
    QString PatientName;
    int CardID = 0, ProtocolID = 0;
    TProtocolType ProtocolType = ptProtUnknown;
};
using TProtocolListForSendDicom = std::vector<TProtocolItemForSendDicom>;

// What the windows of host and module tell each other with WM_MODULE_NOTIFY, and what it
// carries. A window answers other than 0 when it already shows what it is asked for.
enum TModuleEvent : int {
    // The host sends these.
    // All windows that only show images close; the one that edits this protocol, as the first of its
    // list, does so too. It asks nothing: unsaved images are lost, also those of its other protocols.
    meCloseProtocol = 10,       // TProtocolID
    meNextImage = 23,           // TProtocolID
    meEditProtocol = 32,        // TProtocolID: its window may change the images from now on
    meCloseSingleProtocol = 38, // TProtocolID: the window that shows nothing else closes, or asks
    // The host hears this one when a window has finished saving images of a protocol, also when
    // nothing had to be stored or something failed on the way.
    meImagesSaved = 48, // TMessageDataSetImageDBVolumes
    // The module's own.
    meShowProtocols = 25,        // TImagesProtocolIDList: the window that shows these comes to the front
    meOverlayDeleted = 35,       // IIsobr, from which it is gone
    meOverlayChanged = 36,       // IIsobr
    meAllOverlaysDeleted = 37,   // IIsobr
    meVolumeOverlayDeleted = 43, // IIsobr
    meShowStudies = 44,          // QStringList of study UIDs, as meShowProtocols
};

struct TMessageDataSetImageDBVolumes {
    TProtocolType ProtocolType = ptProtUnknown;
    int CardID = 0, ProtocolID = 0;
    QString ImageDBVolumes; // the numbers of all volumes that hold images of the protocol
};

// Each side may implement this beside its main object, to hear what the other's windows send.
class IModuleMessages {
public:
    virtual ~IModuleMessages() = default;
    virtual std::intptr_t ModuleMessage(const TFormMessage &message) = 0;
};

struct TPatientDataForProtocol {
    QString FullName;
    TDateTime DateOfBirth = 0;
    QChar Sex; // null: not known
    QString HomeAddress;
    QString Code;
};

// Tells the host how many of the module's objects came or went.
using TChangeReferenceCountCallBackProc = void (*)(std::int32_t deltaRefCount);

class IPatientCardClick {
public:
    static constexpr std::string_view IID = "{12500DEF-A384-480E-9829-0866D31B9655}";
    virtual ~IPatientCardClick() = default;

    virtual void ShowPatientCard(std::int32_t cardNumber) = 0;
    virtual void Reserved2() {}
    virtual void Reserved3() {}
};

class IkivModuleOwner {
public:
    static constexpr std::string_view IID = "{5BAD84F6-3A62-4398-B42B-3EA51A79D914}";
    virtual ~IkivModuleOwner() = default;

    virtual WId GetApplicationHandle() = 0;
    virtual std::int32_t GetUserID() = 0;    // alone: 0
    virtual QString GetUserName() = 0;       // alone: empty
    virtual QString GetConfigFileName() = 0; // alone: the program's path with the extension ".ini"
};

class IkivModuleOwner2 : public IkivModuleOwner {
public:
    static constexpr std::string_view IID = "{C2930D80-1266-42E9-AD25-0D41416D106C}";

    // The open connection to patient cards and protocols, which stays the host's. It may use any
    // character set. The module opens it again, with its own Params, when the server has dropped it.
    // Connections of the module's own, to this database and to those of images, log in with the
    // "user_name" and "password" of its Params. The module reads these when it is created and stores
    // them nowhere. Where they are missing the client library looks for ISC_USER and ISC_PASSWORD in
    // the environment.
    // Alone: null, and the module works on its local image database.
    virtual TIBDatabase *GetdtbIBKartProtocol() = 0;
};

// The host's tree of reference books.
class IReference {
public:
    static constexpr std::string_view IID = "{08213084-2CAD-40B7-8B2E-8D79486738BB}";
    virtual ~IReference() = default;

    virtual void Reserved1() {}
    virtual void Reserved2() {}
    virtual void Reserved3() {}
    virtual void Reserved4() {}
    virtual std::int32_t GetNodeID(const QTreeWidgetItem *node) = 0;
    virtual std::uint8_t GetNodeKind(const QTreeWidgetItem *node) = 0; // the low 7 bits count
};

// Where the host collects the entries of that tree.
class IReferenceItemList {
public:
    virtual ~IReferenceItemList() = default;
    virtual void Add(QTreeWidgetItem *parent, int kind, const QString &caption, int reserved1,
                     int reserved2) = 0;
};

// The module's side of the host's reference editor.
class IReferenceModuleEdit {
public:
    static constexpr std::string_view IID = "{63946A71-AE12-4A96-93A4-C10C95B0DBCF}";
    virtual ~IReferenceModuleEdit() = default;

    virtual void SetReference(std::shared_ptr<IReference> reference) = 0;
    // Null for a kind of node that the module does not edit; else the frame belongs to `parent`.
    // Any number of frames may be open at once.
    virtual QWidget *CreateEditFrame(const QTreeWidgetItem *node, QWidget *parent) = 0;
    virtual void RegisterReferenceItems(QTreeWidgetItem *parent, IReferenceItemList &items) = 0;
    virtual QString GetInfoText() = 0;
    virtual QString GetInfoTextEx(int reserved) = 0;
    virtual void ClearReference() = 0;
};

// A protocol as the host prints it beside the images.
struct TProtocolDataPrintImages {
    QString Protocol; // the text
    QString FontName;
    int FontSize = 0;
    TPoint MarginLeftTopMM;
    double LineInterval = 0;
    int CardID = 0, ProtocolID = 0;
    TProtocolType ProtocolType = ptProtUnknown;
};

// One study to send by e-mail.
struct TSendEmailData {
    int DatabaseID = -1, NumberKart = 0, NumberIssl = 0;
    QString PatientName;
    TDateTime PatientDateOfBirth = 0;
    QString PatientSex, StudyType;
    TDateTime StudyDateTime = 0;
    QByteArray ProtocolStream; // the protocol as PDF; empty: none
    QString EmailTo;           // one address or several
    QString EmailSubject;
    QStringList EmailContent;
};

struct TConsultant {
    std::int32_t ID = 0;
    QString Name;
};

struct TConsultantAddress {
    QString HostName, Description;
    int Port = 0;
};

using TDiagnostProtocolType = int; // the host's code for the studies of a workstation

// A protocol's data for a consultant: the host makes it and the module hands it on.
class ISendKonsultData {
public:
    virtual ~ISendKonsultData() = default;
    virtual void Reserved1() {}
    virtual void Reserved2() {}
    virtual void Reserved3() {}
    virtual void Reserved4() {}
};

// Puts images into the host's atlas.
class IAtlasImagesSaveModule {
public:
    virtual ~IAtlasImagesSaveModule() = default;
    // images: "series/image", for a film "K/series", separated by commas.
    virtual void SaveImages(std::int32_t cardNumber, std::int32_t studyNumber, TProtocolType type,
                            const QString &images) = 0;
};

// What the image module asks of its host.
class IImagesModuleOwner : public IkivModuleOwner2 {
public:
    static constexpr std::string_view IID = "{205A9B11-2CEE-4953-A51B-8FCE53E6224E}";

    virtual TDiagnostProtocolType GetDiagnostProtocolType(int workstationID) = 0; // alone: 0
    // Alone: null.
    virtual std::shared_ptr<ISendKonsultData>
    CreateCardProtocolDataForSendKonsult(int cardNumber, int studyNumber, TProtocolType type) = 0;
    virtual void ProtocolListForConsultationSended(const TProtocolIDList &protocols, TProtocolType type,
                                                   int consultantID) = 0;
    virtual void Reserved11() {}
    // A setting of this workstation in the host's database. Alone: empty, whatever the default.
    virtual QString GetARMConfig(const QString &section, const QString &key, const QString &defaultText) = 0;
    virtual QUuid GetDatabaseGUID() = 0;                      // alone: all zero
    virtual std::vector<TConsultant> GetConsultantList() = 0; // alone: empty
    // Nothing for an unknown one. Alone: nothing.
    virtual std::optional<TConsultantAddress> GetConsultantHostPort(int consultantID) = 0;
    virtual void ShowProtocol(int cardNumber, int protocolNumber, const TPatientDataForProtocol &patient,
                              TProtocolType type) = 0;
    // Fills either the record or, setting the flag, `report` with finished pages as PDF. Alone:
    // both stay as they are.
    virtual void GetProtocolPrintData(int cardNumber, int protocolNumber, TProtocolType type,
                                      const TPatientDataForProtocol &patient, TProtocolDataPrintImages &data,
                                      QByteArray &report, bool &isReport) = 0;
    // The protocol as a document for a disc with the images. Alone: empty.
    virtual QByteArray GetProtocolExportWord(const TImagesProtocolID &protocol,
                                             const TPatientDataForProtocol &patient) = 0;
    virtual QString GetKlinikaName() = 0; // alone: empty
    virtual void Reserved20() {}
    virtual void Reserved21() {}
    virtual void Reserved22() {}
    virtual std::shared_ptr<IAtlasImagesSaveModule> GetAtlasImagesSaveModule() = 0; // alone: null
    virtual void ProtocolPrintered(int cardNumber, int protocolNumber, TProtocolType type) = 0;
    virtual QString GetRISDatabaseNameByID(int databaseID) = 0; // alone: empty
    virtual void SendConsultation(const TImagesProtocolIDList &protocols) = 0;
};

// The module answers these itself, for an atlas.
class IAtlasModuleOwner : public IkivModuleOwner2 {
public:
    static constexpr std::string_view IID = "{7E09A5CA-9B80-48CA-B6E6-56FFCA46BE0C}";
};

// The names of the host's table of patient cards and of its columns.
class IKartTableInfo {
public:
    virtual ~IKartTableInfo() = default;
    virtual QString TableName() = 0;
    virtual QString KeyFieldName() = 0;
    virtual void Reserved3() {}
    virtual QString SurnameFieldName() = 0;
    virtual QString GivenNameFieldName() = 0;
    virtual QString PatronymicFieldName() = 0;
    virtual QString BirthDateFieldName() = 0;
    virtual QString SexFieldName() = 0;
    virtual QString AddressFieldName() = 0;
};

class IProtocolTableInfo {
public:
    virtual ~IProtocolTableInfo() = default;
    virtual QString TableName() = 0;
    virtual QString AreaTableName() = 0;
};

// What the image atlas asks of the host.
class IAtlasImagesOwner {
public:
    virtual ~IAtlasImagesOwner() = default;
    virtual QString GetVidIsslName(int numberVidIssl) = 0; // of a kind of study
    virtual void ShowProtocol(int cardNumber, int protocolNumber, TProtocolType type,
                              const TPatientDataForProtocol &patient) = 0;
    virtual std::shared_ptr<IKartTableInfo> GetKartTableInfo() = 0;
    virtual std::shared_ptr<IProtocolTableInfo> GetProtocolTableInfo() = 0;
    virtual void Reserved5() {}
    virtual std::uint8_t GetAtlasEditRight() = 0; // 1 or 2: the sections may be changed
    // The low 7 bits say whose protocols the user may open. 1: anybody's, 2: the user's own and
    // nobody's, 3: nobody's; else none.
    virtual int GetProtocolAccess(TProtocolType type, int numberVidIssl) = 0;
    virtual void Reserved8() {}
    virtual void Reserved9() {}
};

// The viewer inside a window of a fluorography workstation, and what it tells its host.
class IFrameFluorograph {
public:
    virtual ~IFrameFluorograph() = default;
    virtual void ShowProtocolImages(int numberKartImg, int numberIsslImg) = 0;
    virtual void SetProtocolList(const TImagesProtocolIDList &protocols) = 0;
    virtual void SetGammaCorrScales(int grayScale, int inversScale) = 0;
    virtual void SaveSettings(TIniFileKIV &settings) = 0;
    virtual bool CanCloseFrame() = 0;
};

class IFrameFluorographOwner {
public:
    virtual ~IFrameFluorographOwner() = default;
    virtual void ActiveProtocolChanged(int numberKartProt, int numberIsslProt) = 0;
    // As IImagesModuleOwner::GetProtocolPrintData.
    virtual void GetProtocolPrintData(int numberKartProt, int numberIsslProt,
                                      const TPatientDataForProtocol &patient, TProtocolDataPrintImages &data,
                                      QByteArray &report, bool &isReport) = 0;
};

// What the module does for its host. The object lives until the application quits.
class IAnalisImagesModule {
public:
    static constexpr std::string_view IID = "{1B9973F2-D46E-46C8-8E2A-0B493BAEEE9C}";
    virtual ~IAnalisImagesModule() = default;

    // Null when a window shows these protocols already: it comes to the front.
    virtual QWidget *ShowAnalisImagesForm(TAnalisIsobrMode mode, const TImagesProtocolIDList &protocols,
                                          TProtocolType type, int workstationID) = 0;
    // imageDBVolumes: the numbers of the volumes that hold the images, separated by ";". Changes the
    // protocol's row, which no transaction of the host may hold meanwhile, unless the host has deleted
    // it already. Raises when the images stay, as while some of them are being saved here.
    virtual void DeleteProtocolImages(int databaseID, const QString &imageDBVolumes, TProtocolType type,
                                      int cardID, int protocolID) = 0;
    virtual void ShowAtlas(std::shared_ptr<IPatientCardClick> cardClick,
                           std::shared_ptr<IAtlasImagesOwner> owner) = 0;
    virtual void Reserved1() {}
    virtual void Reserved2() {}
    virtual int ShowRemoteVideo() = 0; // how the window was closed
    virtual int Reserved3() { return 0; }
    virtual void SendImagesToConsultant() = 0;
    virtual void CloseDataSets() = 0; // the tables of printers, servers and transliteration are read anew
    // The frame belongs to `parent` and goes with it.
    virtual IFrameFluorograph *CreateFluorographFrame(QWidget *parent, const TImagesProtocolIDList &protocols,
                                                      IFrameFluorographOwner &owner, bool isElectron) = 0;
    virtual void ShowDICOMPrint() = 0;
    virtual void ShowLocalDBImageSetup() = 0;
    virtual QWidget *CreateViewerFrame(int cardID, int protocolID) = 0; // without a parent
    virtual void ShowQueryRetrieve() = 0;
    virtual void SendEMail(const TSendEmailData &data, const TSendEmailMainData &account) = 0;
    virtual bool IsEMailQueueActive() = 0;
    virtual void ShowEMailQueue() = 0;
    virtual bool SendProtocolsToDICOMServer(const TProtocolListForSendDicom &protocols) = 0; // closed with OK
};

// The one function that the library exports, under the name below. Both the owner and the
// callback may be null. Raises when the application is not ready for the module.
using TCreateAnalisImagesModule = void(IAnalisImagesModule *&module,
                                       const std::shared_ptr<IImagesModuleOwner> &owner,
                                       TChangeReferenceCountCallBackProc changeRefCount);
inline constexpr char kCreateAnalisImagesModule[] = "CreateAnalisImagesModule";

// The caption of a kind of reference book that the module registers; empty for any other.
inline QString ModuleKindCaptions(int kind)
{
    switch (kind) {
    case 5:
        return QStringLiteral("Архивация изображений");
    case 6:
        return QStringLiteral("Протоколы операций");
    case 11:
        return QStringLiteral("Протокол осмотра специалиста");
    case 16:
        return QStringLiteral("Бухгалтерия медцентра");
    default:
        return {};
    }
}
