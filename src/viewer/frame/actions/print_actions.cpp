/*
 * Opens the print window for the images of the study and hands images over to the film printing.
 * Print() replaces its earlier window and gives the new one what PrintedProtocol() gets from the
 * data module. The film actions work through TDICOMPrintData::Instance() instead and keep no state
 * here.
 */
#include "viewer/frame/actions/print_actions.h"

#include "foundation/application.h"
#include "viewer/frame/actions/protocol_action.h"
#include "viewer/panels/viewing_area.h"
#include "viewer/print/film/dicom_print_data.h"

TPrintActions::TPrintActions(TViewerActions &actions, TfrmPanelImageAll &panels,
                             const TdtmAnalisIMG &dataModule, const QString &settingsFile,
                             const TImagesProtocolIDList &protocols, TProtocolType type)
    : QObject(&panels),
      FActions(actions),
      FPanels(panels),
      FDataModule(dataModule),
      FSettingsFile(settingsFile),
      FProtocols(protocols),
      FProtocolType(type)
{
    FActions[actDICOM_PRN_ADD].setShortcut(Qt::CTRL | Qt::Key_P);
    panels.addAction(&FActions[actDICOM_PRN_ADD]); // the key works without the button
    ConnectHandler(&FActions[actPrint], &QAction::triggered, this, &TPrintActions::Print);
    ConnectHandler(&FActions[actDICOMPrint], &QAction::triggered, this,
                   [this] { TDICOMPrintData::Instance(FDataModule, FSettingsFile).ShowDICOMPrintForm(); });
    ConnectHandler(&FActions[actDICOM_PRN_ADD], &QAction::triggered, this, [this] {
        if (TPanelImage *const panel = FPanels.ActivePanel())
            TDICOMPrintData::Instance(FDataModule, FSettingsFile)
                .AddImagesToDICOMPrint(*panel, FPanels.GetImageRefMPR());
    });
}

TPrintActions::~TPrintActions()
{
    // FPrintForm is a QPointer, so it is null if the window has already gone, and deleting null
    // does nothing.
    delete FPrintForm; // it shows the images of this window
}

// Printing and adding to a film need an image with content. actDICOMPrint is not switched here, as
// its window opens without an active image.
void TPrintActions::ActiveImageChanged(const IIsobr &image)
{
    for (const TViewerAction action : {actPrint, actDICOM_PRN_ADD})
        FActions.SetDisabled(action, drNoImage, !image || image->Empty());
}

TPrintedProtocol TPrintActions::PrintedProtocol() const
{
    TPrintedProtocol protocol;
    // Only a single protocol from the host's own database is printed. With none, with two or with
    // one of another database the result stays as constructed, and the images are printed without
    // a protocol.
    if (FProtocols.size() != 1 || FProtocols.front().DatabaseID != HostDatabaseID)
        return protocol; // the host would print another patient's
    // Both numbers are copied before the data module is called, because FProtocols refers to a
    // list that the frame owns and that can change.
    const int card = FProtocols.front().PatientCardID, number = FProtocols.front().ProtocolID;
    const TPatientDataForProtocol patient = PatientDataOf(StudyInFront(FPanels));
    QByteArray report;
    bool isReport = false;
    FDataModule.GetProtocolPrintData(card, number, FProtocolType, patient, protocol.Data, report, isReport);
    if (isReport)
        protocol.Report = report;
    // The identity is written after the call, so these values hold whatever the call has put into
    // Data.
    protocol.Data.CardID = card;
    protocol.Data.ProtocolID = number;
    protocol.Data.ProtocolType = FProtocolType;
    return protocol;
}

void TPrintActions::Print()
{
    if (!IsLoaded())
        return;
    // The earlier window goes first, so this object has at most one print window at a time.
    DeleteWindow(FPrintForm);
    FPrintForm =
        OpenPrintForm(FPanels, FDataModule, *FPanels.GetIsobrList(), PrintedProtocol(), FSettingsFile);
}
