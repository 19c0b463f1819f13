#pragma once

#include "foundation/host_interfaces.h"
#include "image_model/study/study_item.h"
#include "viewer/frame/actions/actions.h"

class TdtmAnalisIMG;
class TfrmPanelImageAll;

IProtocolItem StudyInFront(TfrmPanelImageAll &panels); // of the active image, else the first one
TPatientDataForProtocol PatientDataOf(const IProtocolItem &study);

// The host's protocol of the study in front: shown in a window of the host, or as a document.
class TProtocolAction : public QObject {
public:
    TProtocolAction(TViewerActions &actions, TfrmPanelImageAll &panels, const TdtmAnalisIMG &dataModule,
                    const TImagesProtocolIDList &protocols, TProtocolType type);

    QByteArray Document() const; // empty unless the window is for one protocol alone

private:
    void Show();

    TfrmPanelImageAll &FPanels;
    const TdtmAnalisIMG &FDataModule;
    const TImagesProtocolIDList &FProtocols; // the frame's, which the atlas changes
    const TProtocolType FProtocolType;
};
