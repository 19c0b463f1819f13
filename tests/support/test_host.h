/*
 * Stands in for the host program in tests of the module. Requests are answered from the database
 * connection, from constants or from public fields that a test may change at any time, since they
 * are read at each call. Notifications go through Tell, which adds a line to Told for the test to
 * compare. The small private structs serve the interfaces that the module asks the host for.
 */
#pragma once

#include "foundation/host_interfaces.h"
#include "support/host_database.h"

#include <QFile>

#include <map>

// A host program that answers from its database, with a settings file of its own. What the
// module tells it is in Told, one line a call.
class TTestHost : public IImagesModuleOwner, public IAtlasImagesOwner, public IPatientCardClick {
public:
    // rows: as THostDatabase
    explicit TTestHost(const QString &rows = {}) : Database(rows)
    {
        // Local images go on to be needed by whatever runs after this host.
        static const QTemporaryDir images;
        // Closed, and so fully written, when it goes out of scope at the end of the constructor,
        // before anyone can ask the finished host for its settings.
        QFile settings(GetConfigFileName());
        settings.open(QIODevice::WriteOnly);
        settings.write("[Модуль изображений]\nPathLocalDBImages=" + images.path().toUtf8() + '\n');
    }

    WId GetApplicationHandle() override { return 0; }
    std::int32_t GetUserID() override { return UserID; }
    QString GetUserName() override { return "Врач"; }
    QString GetConfigFileName() override { return FFolder.filePath("host.ini"); }
    // The connection stays the host's own. Database.RunSQL closes and reopens this same object, so
    // the pointer remains good, but queries cannot run on it meanwhile.
    TIBDatabase *GetdtbIBKartProtocol() override { return &Database.Connection; }

    // The workstation's ID serves as the type itself: workstation 4 has type 4.
    TDiagnostProtocolType GetDiagnostProtocolType(int workstationID) override { return workstationID; }
    std::shared_ptr<ISendKonsultData> CreateCardProtocolDataForSendKonsult(int, int, TProtocolType) override
    {
        return std::make_shared<ISendKonsultData>();
    }
    void ProtocolListForConsultationSended(const TProtocolIDList &protocols, TProtocolType,
                                           int consultantID) override
    {
        // One line for each protocol, consultant first: card 5, protocol 9 for consultant 7 gives
        // "consulted 7 5 9". An empty list leaves no trace.
        for (const TProtocolID &id : protocols)
            Tell("consulted", {consultantID, id.CardID, id.ProtocolID});
    }
    // Looks in the ARMConfig map, not in the database's ARM_CONFIG table. The first argument is
    // ignored, so a key has one value wherever it is asked for. An entry that is present but empty
    // wins over the default.
    QString GetARMConfig(const QString &, const QString &key, const QString &defaultText) override
    {
        const auto found = ARMConfig.find(key);
        return found == ARMConfig.end() ? defaultText : found->second;
    }
    QUuid GetDatabaseGUID() override { return QUuid("{00112233-4455-6677-8899-aabbccddeeff}"); }
    std::vector<TConsultant> GetConsultantList() override { return {{7, "Консультант"}}; }
    std::optional<TConsultantAddress> GetConsultantHostPort(int consultantID) override
    {
        // The same ID as in GetConsultantList; any other has no address.
        if (consultantID != 7)
            return {};
        return TConsultantAddress{"localhost", "Консультант", 104};
    }
    void ShowProtocol(int cardNumber, int protocolNumber, const TPatientDataForProtocol &patient,
                      TProtocolType) override
    {
        // The name stands before the numbers: "protocol NAME 5 7" for card 5, protocol 7.
        Tell("protocol " + patient.FullName, {cardNumber, protocolNumber});
    }
    void GetProtocolPrintData(int cardNumber, int protocolNumber, TProtocolType type,
                              const TPatientDataForProtocol &, TProtocolDataPrintImages &data,
                              QByteArray &report, bool &isReport) override
    {
        data = {"Протокол", "DejaVu Sans", 12, {20, 20}, 1, cardNumber, protocolNumber, type};
        report = Report;
        // Follows from Report alone: a test that fills Report switches to the PDF, and one that
        // leaves it empty gets false here.
        isReport = !report.isEmpty();
    }
    QByteArray GetProtocolExportWord(const TImagesProtocolID &, const TPatientDataForProtocol &) override
    {
        return "document";
    }
    QString GetKlinikaName() override { return "Клиника"; }
    std::shared_ptr<IAtlasImagesSaveModule> GetAtlasImagesSaveModule() override
    {
        // Keeps a reference to this host, so the result must not be used after the host is gone.
        return std::make_shared<TAtlas>(*this);
    }
    void ProtocolPrintered(int cardNumber, int protocolNumber, TProtocolType) override
    {
        Tell("printed", {cardNumber, protocolNumber});
    }
    // An unknown ID gets an empty name, and the lookup leaves an entry for it in the map.
    QString GetRISDatabaseNameByID(int databaseID) override { return RISDatabases[databaseID]; }
    void SendConsultation(const TImagesProtocolIDList &protocols) override
    {
        // Differs from "consulted" above: no consultant is given, so the line holds just card and
        // protocol.
        for (const TImagesProtocolID &id : protocols)
            Tell("consultation", {id.PatientCardID, id.ProtocolID});
    }

    QString GetVidIsslName(int numberVidIssl) override { return "Вид " + QString::number(numberVidIssl); }
    // The other interface's form of the call, with the last two parameters swapped. It forwards,
    // so Told reads the same whichever way the module came.
    void ShowProtocol(int cardNumber, int protocolNumber, TProtocolType type,
                      const TPatientDataForProtocol &patient) override
    {
        ShowProtocol(cardNumber, protocolNumber, patient, type);
    }
    std::shared_ptr<IKartTableInfo> GetKartTableInfo() override { return std::make_shared<TKart>(); }
    std::shared_ptr<IProtocolTableInfo> GetProtocolTableInfo() override
    {
        return std::make_shared<TProtocols>();
    }
    std::uint8_t GetAtlasEditRight() override { return AtlasEditRight; }
    int GetProtocolAccess(TProtocolType, int) override { return ProtocolAccess; }

    void ShowPatientCard(std::int32_t cardNumber) override { Tell("card", {cardNumber}); }

    THostDatabase Database;
    std::int32_t UserID = 3;
    std::map<QString, QString> ARMConfig; // by key
    std::map<int, QString> RISDatabases;  // further databases
    QByteArray Report;                    // PDF, in place of the protocol's text
    std::uint8_t AtlasEditRight = 1;
    int ProtocolAccess = 1;
    // In the order of the calls. Nothing here empties it, so a test that checks a later step
    // clears it first or expects the earlier lines too.
    QStringList Told;

private:
    struct TAtlas : IAtlasImagesSaveModule {
        explicit TAtlas(TTestHost &host) : Host(host) {}
        void SaveImages(std::int32_t card, std::int32_t study, TProtocolType, const QString &images) override
        {
            Host.Tell("atlas " + images, {card, study});
        }
        TTestHost &Host;
    };
    // Names of the table and columns in which the module finds patients; they have to agree with
    // the tables that HostTables creates.
    struct TKart : IKartTableInfo {
        QString TableName() override { return "KART"; }
        QString KeyFieldName() override { return "NUMBERKART"; }
        QString SurnameFieldName() override { return "FAM"; }
        QString GivenNameFieldName() override { return "IM"; }
        QString PatronymicFieldName() override { return "OTCH"; }
        QString BirthDateFieldName() override { return "DATEROSHD"; }
        QString SexFieldName() override { return "POL"; }
        QString AddressFieldName() override { return "ADRES"; }
    };
    struct TProtocols : IProtocolTableInfo {
        QString TableName() override { return "PROTOCOL"; }
        QString AreaTableName() override { return "OBL_ISSL"; }
    };

    // Joins the words and numbers with single spaces: "printed" with 5 and 7 becomes "printed 5
    // 7". Tests compare these lines as text, so a change of format or order reaches them all.
    void Tell(const QString &what, std::initializer_list<int> numbers)
    {
        QString line = what;
        for (const int number : numbers)
            line += ' ' + QString::number(number);
        Told += line;
    }

    const QTemporaryDir FFolder;
};
