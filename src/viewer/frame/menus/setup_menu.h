#pragma once

#include "viewer/panels/image_form.h"

#include <QMenu>

#include <array>

class TfrmPanelImageAll;

// What the panels show beside the pictures, and what is set up seldom. A choice counts for the active panel
// and for new ones.
class TSetupMenu : public QMenu {
public:
    TSetupMenu(TfrmPanelImageAll &panels, QWidget *parent);

    void SetEditing(bool value); // of the study
    void ShowMeasurements();     // in the active panel, for who begins to measure

private:
    void ShowActivePanel();
    void TextDICOMClick();
    void SetShowInfoMode(TShowInfoMode mode);

    TfrmPanelImageAll &FPanels;
    std::array<std::pair<TShowInfoModeItem, QAction *>, 4> FItems;
    QAction *mnuChangeNumberSeriiImage = nullptr;
    bool FEditing = false;
};
