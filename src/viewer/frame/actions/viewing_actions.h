#pragma once

#include "viewer/frame/actions/actions.h"
#include "viewer/panels/image_form.h"

#include <QMenu>

class TfrmPanelImageAll;

// What the buttons for looking at images do: the layout, what links the panels, sector viewing,
// and how the active images look.
class TViewingActions : public QObject {
public:
    TViewingActions(TViewerActions &actions, TfrmPanelImageAll &panels);

    void ActiveImageChanged(const IIsobr &image); // null: none
    // Before the panels are cleared or filled with another study.
    void LeaveViewModes();
    // A view mode that takes the place of the user's panels switches off what links them, and
    // disables what would disturb it.
    void ViewModeChanged(bool entered);
    // A view mode hides it for a while.
    bool WantsSeriesPanel() const { return FSeriesPanelHidden || FActions[actSelectSerii].isChecked(); }

private:
    void CreateMenu(QMenu &menu, TViewerAction action,
                    std::initializer_list<std::pair<const char *, std::function<void(TPanelImage &)>>> items);
    void OnActivePanel(TViewerAction action, const std::function<void(TPanelImage &)> &command);
    void SetPanelsRowCol();
    void SetImagesRowCol();
    void SinchroScroll(bool checked);
    void StopSinchroScroll();
    void SectorViewing(bool checked);
    void CreateSectorMenu();

    TViewerActions &FActions;
    TfrmPanelImageAll &FPanels;
    QMenu ppmSectorViewingMode, ppmRotate90, ppmMirror;
    bool FSeriesCombined = false;    // the next press starts synchronous scrolling
    bool FSeriesPanelHidden = false; // by a view mode
};
