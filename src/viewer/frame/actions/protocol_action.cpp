/*
 * Finds the study that the user is looking at and asks the host for its protocol, either as a
 * window or as an exported document. StudyInFront() and PatientDataOf() supply the study and the
 * patient's data, and the print action uses them too.
 */
#include "viewer/frame/actions/protocol_action.h"

#include "foundation/application.h"
#include "viewer/module/data_module.h"
#include "viewer/panels/viewing_area.h"

IProtocolItem StudyInFront(TfrmPanelImageAll &panels)
{
    // An image counts only if it has content and a study; otherwise the current study of the image
    // list is taken. That one may be null, so callers test the result or pass it to
    // PatientDataOf(), which accepts null.
    const IIsobr image = panels.ActiveImage() ? panels.ActiveImage()->IsobrView() : nullptr;
    return image && !image->Empty() && image->Protocol() ? image->Protocol()
                                                         : panels.GetIsobrList()->ProtocolCurr();
}

TPatientDataForProtocol PatientDataOf(const IProtocolItem &study)
{
    if (!study)
        return {};
    const TImagesProtocolData2 &data = study->ProtocolData();
    // The last field is left empty, since the study data fills only the first four.
    return {data.PatientName, data.PatientDateOfBirth, data.PatientSex, data.PatientHomeAddress, {}};
}

TProtocolAction::TProtocolAction(TViewerActions &actions, TfrmPanelImageAll &panels,
                                 const TdtmAnalisIMG &dataModule, const TImagesProtocolIDList &protocols,
                                 TProtocolType type)
    : QObject(&panels), FPanels(panels), FDataModule(dataModule), FProtocols(protocols), FProtocolType(type)
{
    ConnectHandler(&actions[actProtocol], &QAction::triggered, this, &TProtocolAction::Show);
}

void TProtocolAction::Show()
{
    if (const IProtocolItem study = StudyInFront(FPanels)) {
        study->CheckIsOfHost("Открыть его протокол нельзя.");
        // The numbers come from the study itself and not from FProtocols, so this also works in a
        // window with several protocols.
        const TImagesProtocolData2 &data = study->ProtocolData();
        FDataModule.ShowProtocol(data.NumberKartProt, data.NumberIsslProt, PatientDataOf(study),
                                 FProtocolType);
    }
}

QByteArray TProtocolAction::Document() const
{
    if (FProtocols.size() != 1)
        return {};
    const TImagesProtocolID protocol = FProtocols.front(); // the list can change while the host asks
    return FDataModule.GetProtocolExportWord(protocol, PatientDataOf(StudyInFront(FPanels)));
}
