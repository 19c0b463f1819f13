/*
 * Joins the data module with the interfaces through which a host opens windows and exchanges
 * messages. The data module is the first base because the reference editor is built upon it. The
 * broadcast base is private, so a host reaches the forms through ModuleMessage() alone.
 */
#pragma once

#include "viewer/module/data_module.h"
#include "viewer/reference/reference_editor.h"

// The module as its host has it: opens the windows, and carries their messages across.
class TAnalisImagesModule final : public TdtmAnalisIMG,
                                  public TReferenceEditor,
                                  public IAnalisImagesModule,
                                  public IAtlasModuleOwner,
                                  public IModuleMessages,
                                  private TBroadcastForm {
public:
    // Either argument may be null, but unlike in the base both have to be given.
    TAnalisImagesModule(std::shared_ptr<IImagesModuleOwner> owner,
                        TChangeReferenceCountCallBackProc changeRefCount);
    ~TAnalisImagesModule() override; // with the windows that are still there

    // Returns null if a form already open took the protocols over.
    QWidget *ShowAnalisImagesForm(TAnalisIsobrMode mode, const TImagesProtocolIDList &protocols,
                                  TProtocolType type, int workstationID) override;
    // Hides the const method of the same name in the data module, and does its work by calling it.
    void DeleteProtocolImages(int databaseID, const QString &imageDBVolumes, TProtocolType type, int cardID,
                              int protocolID) override;
    void ShowAtlas(std::shared_ptr<IPatientCardClick> cardClick,
                   std::shared_ptr<IAtlasImagesOwner> owner) override;
    int ShowRemoteVideo() override;
    void SendImagesToConsultant() override;
    void CloseDataSets() override;
    // The implementation makes the same frame whatever isElectron says.
    IFrameFluorograph *CreateFluorographFrame(QWidget *parent, const TImagesProtocolIDList &protocols,
                                              IFrameFluorographOwner &owner, bool isElectron) override;
    void ShowDICOMPrint() override;
    void ShowLocalDBImageSetup() override;
    // The frame comes back not yet shown. If it still exists when the module ends, the module
    // deletes it.
    QWidget *CreateViewerFrame(int cardID, int protocolID) override;
    void ShowQueryRetrieve() override;
    void SendEMail(const TSendEmailData &data, const TSendEmailMainData &account) override;
    bool IsEMailQueueActive() override;
    void ShowEMailQueue() override;
    bool SendProtocolsToDICOMServer(const TProtocolListForSendDicom &protocols) override;

    // Gives 0 without a host.
    WId GetApplicationHandle() override;
    // This getter and the three after it only lend the data module's answers to the interface, so
    // without a host they give the same substitutes: 0, an empty name, the program's own ini file
    // and a null database.
    std::int32_t GetUserID() override { return UserID(); }
    QString GetUserName() override { return UserName(); }
    QString GetConfigFileName() override { return ConfigFileName(); }
    TIBDatabase *GetdtbIBKartProtocol() override { return dtbIBKartProtocol(); }

    // The way from the host to the forms; HandleFormMessage() is the way back.
    std::intptr_t ModuleMessage(const TFormMessage &message) override;

private:
    std::intptr_t HandleFormMessage(const TFormMessage &message) override;
    // A window of the module's own, which goes when it is closed. It does not keep the host running.
    QWidget *Show(QWidget *window);
};
