/*
 * Gives the viewer's windows one object to ask for the host's data, the stored lexemes, the
 * reference tables and the printing switches. Requests go to the host interface, which is held for
 * the object's whole life, while the archive name is read at construction and kept. The settings
 * are shared by the objects of the process; the tables belong to each object. Windows are kept as
 * weak pointers, so they may close by themselves, and those that remain are deleted with the
 * object.
 */
#pragma once

#include "foundation/host_interfaces.h"
#include "image_model/image/isobr.h"
#include "viewer/module/lexem_images.h"
#include "viewer/module/module_settings.h"
#include "viewer/module/reference_tables.h"

#include <QPointer>
#include <QWidget>

// What the windows know of the program around them. They ask the host through it; without one
// it answers as the host's interfaces say. Outlives all windows.
class TdtmAnalisIMG {
public:
    // Both arguments may be left out: the viewer then runs without a host, and nobody is told of
    // the object's coming and going.
    explicit TdtmAnalisIMG(std::shared_ptr<IImagesModuleOwner> owner = {},
                           TChangeReferenceCountCallBackProc changeRefCount = nullptr);
    ~TdtmAnalisIMG();
    // A copy would delete the same windows and lower the host's count a second time.
    TdtmAnalisIMG(const TdtmAnalisIMG &) = delete;
    TdtmAnalisIMG &operator=(const TdtmAnalisIMG &) = delete;

    // The owner is const, so the answer does not change during the object's life and may be tested
    // once.
    bool HasHost() const { return FImageModuleOwner != nullptr; }
    int UserID() const;
    QString UserName() const;
    QString ConfigFileName() const;
    QUuid DatabaseGUID() const;
    TIBDatabase *dtbIBKartProtocol() const; // null without a host
    // Read once by the constructor: a later change in the host's configuration is not seen. Empty
    // without a host.
    QString PacsDBName() const { return FPacsDatabaseName; }
    QString GetKlinikaName() const;
    // The host gives the default for a missing key; without a host it is always empty.
    QString GetARMConfig(const QString &section, const QString &key, const QString &defaultText) const;
    QString GetRISDatabaseNameByID(int databaseID) const; // from any thread
    TDiagnostProtocolType GetDiagnostProtocolType(int workstationID) const;

    void ShowProtocol(int cardNumber, int protocolNumber, const TPatientDataForProtocol &patient,
                      TProtocolType type) const;
    void GetProtocolPrintData(int cardNumber, int protocolNumber, TProtocolType type,
                              const TPatientDataForProtocol &patient, TProtocolDataPrintImages &data,
                              QByteArray &report, bool &isReport) const;
    void ProtocolPrintered(int cardNumber, int protocolNumber, TProtocolType type) const;
    QByteArray GetProtocolExportWord(const TImagesProtocolID &protocol,
                                     const TPatientDataForProtocol &patient) const;
    std::shared_ptr<IAtlasImagesSaveModule> AtlasImagesSaveModule() const;
    void DeleteProtocolFromAtlas(int cardID, int protocolID, TProtocolType type, int atlasSectionID) const;

    std::vector<TConsultant> GetConsultantList() const;
    std::optional<TConsultantAddress> GetConsultantHostPort(int consultantID) const;
    std::shared_ptr<ISendKonsultData> CreateCardProtocolDataForSendKonsult(int cardNumber, int studyNumber,
                                                                           TProtocolType type) const;
    void ProtocolListForConsultationSended(const TProtocolIDList &protocols, TProtocolType type,
                                           int consultantID) const;
    void SendConsultation(const TImagesProtocolIDList &protocols) const;
    void UpDateProtocolStatusConsultation(int cardID, int protocolID, TProtocolType type, int status) const;

    // See archive/delete_images.h. Nothing without a host.
    void DeleteProtocolImages(int databaseID, const QString &imageDBVolumes, TProtocolType type, int cardID,
                              int protocolID) const;
    void DeleteIsobrFromBD(const std::vector<IIsobr> &images,
                           const std::function<void(const IIsobr &)> &deleted) const;

    bool ImageSizeZoomWindowLevelPrintered() const { return Settings().ImageSizeZoomWLPrintered; }
    bool ArhNumberPrintered() const { return Settings().ArhNumberPrintered; }
    bool ImageOrientationPrintered() const { return Settings().ImageOrientationPrintered; }
    bool PatientIDPrintered() const { return Settings().PatientIDPrintered; }

    // A const module still hands out tables that can be changed, so windows holding it by const
    // reference can edit them. The references are valid as long as this object.
    TLexemImages &LexemIMG() const { return *FLexemIMG; }
    TReferenceTables &ReferenceTables() const { return *FReferenceTables; }

    // The window uses this object, and goes with it.
    void AddWindow(QObject *window) const;

protected:
    // For a derived class, whose destructor must remove the windows while its own part still
    // exists.
    void DeleteWindows();
    // Null without a host. Ownership stays here, so the pointer is not to be deleted or kept
    // longer than the object.
    IImagesModuleOwner *Host() const { return FImageModuleOwner.get(); }

private:
    static TModuleSettings &Settings(); // of the process: the first host's

    // Has to stay above the two tables. Members are built in the order of declaration, and the
    // tables are built from the database this owner gives; on the way out they go before it.
    const std::shared_ptr<IImagesModuleOwner> FImageModuleOwner;
    const TChangeReferenceCountCallBackProc FChangeRefCountProc;
    QString FPacsDatabaseName;
    const std::unique_ptr<TLexemImages> FLexemIMG;
    const std::unique_ptr<TReferenceTables> FReferenceTables;
    // Mutable because AddWindow() is const. Each pointer turns null when its window is destroyed
    // elsewhere, for example on closing.
    mutable std::vector<QPointer<QObject>> FWindows;
};
