#pragma once

#include "image_model/image/isobr.h"
#include "viewer/frame/actions/actions.h"

#include <QMenu>

#include <functional>

class TfrmPanelImageAll;
class TPanelImage;

// Multiplanar reconstruction: its button with the projections of thick slices, the choice of
// the plane for the active panel, and the way of its pictures into the study.
class TMPRActions : public QObject {
public:
    TMPRActions(const TViewerActions &actions, TfrmPanelImageAll &panels);

    // Called before the mode begins with false, and after it has ended, or could not begin,
    // with true.
    std::function<void(bool leaving)> OnSwitchViewMode;
    // Told to the user when not: the volume would lack the slices that are still to come.
    std::function<bool()> IsLoaded = [] { return true; };
    void Leave(); // for what needs the usual panels

    QMenu &SelectMenu() { return ppmSelectMPR; } // of the images, while the mode is on

private:
    void Switch(bool on);
    bool Enter();
    void SwitchViewMode(bool leaving);
    void SaveSeries();
    void SavePositions(TPanelImage &panel, std::vector<IIsobr> &saved);

    const TViewerActions &FActions;
    TfrmPanelImageAll &FPanels;
    QMenu ppmMPRMode, ppmSelectMPR;
    QActionGroup *const FModes;
};
