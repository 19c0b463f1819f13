#pragma once

#include "foundation/host_interfaces.h"
#include "viewer/frame/actions/actions.h"
#include "viewer/panels/image_form.h"

#include <QPointer>

class TdtmAnalisIMG;
class TfrmPanelImageAll;
class TfrmPrintIsobr;
struct TPrintedProtocol;

// Opens the window that prints the study's images, and collects images for films.
class TPrintActions : public QObject {
public:
    // Without a settings file the print windows keep no settings. A single protocol is printed
    // with the images.
    TPrintActions(TViewerActions &actions, TfrmPanelImageAll &panels, const TdtmAnalisIMG &dataModule,
                  const QString &settingsFile, const TImagesProtocolIDList &protocols, TProtocolType type);
    ~TPrintActions() override;

    void ActiveImageChanged(const IIsobr &image); // null: none
    // Told to the user when not: the print window would lack the images that are still to come.
    std::function<bool()> IsLoaded = [] { return true; };

private:
    void Print();
    TPrintedProtocol PrintedProtocol() const;

    TViewerActions &FActions;
    TfrmPanelImageAll &FPanels;
    const TdtmAnalisIMG &FDataModule;
    const QString FSettingsFile;
    const TImagesProtocolIDList &FProtocols; // the frame's, which the atlas changes
    const TProtocolType FProtocolType;
    QPointer<TfrmPrintIsobr> FPrintForm;
};
