#pragma once

#include "viewer/frame/actions/actions.h"

#include <QMenu>

#include <functional>

class TfrmPanelImageAll;
class TLexemImages;
class TPanelImage;

// The menus of windows, zooms, palettes and gamma curves for the active images. The windows are
// those of the image, and the ones that the department has stored; their keys are the digits.
class TDisplayMenus : public QObject {
public:
    TDisplayMenus(const TViewerActions &actions, TfrmPanelImageAll &panels, TLexemImages &presets);

    bool SetWindowByKey(int digit); // false: no window has it

private:
    void Add(QMenu &menu, const QString &caption, const std::function<void(TPanelImage &)> &command);
    void CreateWindowMenu();
    void InitWindowWidthLevel();
    void CreateZoomMenu();
    void CreatePaletteMenu();
    void CreateGammaMenu();

    TfrmPanelImageAll &FPanels;
    TLexemImages &FPresets;
    QMenu ppmSetWindow, ppmZoom, ppmSetPalette, ppmGammaCorr;
};
