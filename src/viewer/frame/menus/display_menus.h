#pragma once

#include "viewer/frame/actions/actions.h"

#include <QMenu>

#include <functional>

class TfrmPanelImageAll;
class TLexemImages;
class TPanelImage;

using TPanelCommand = std::function<void(TPanelImage &)>;
using TAddPanelCommand = std::function<void(const QString &caption, const TPanelCommand &command)>;
void AddZoomCommands(QMenu &menu, const TAddPanelCommand &add); // of the active view
void AddPaletteCommands(const TAddPanelCommand &add);

// The menus of windows, zooms, palettes and gamma curves for the active images. The windows are
// those of the image, and the ones that the department has stored; their keys are the digits.
class TDisplayMenus : public QObject {
public:
    TDisplayMenus(const TViewerActions &actions, TfrmPanelImageAll &panels, TLexemImages &presets);

    bool SetWindowByKey(int digit); // false: no window has it

private:
    void Add(QMenu &menu, const QString &caption, const TPanelCommand &command);
    TAddPanelCommand AddTo(QMenu &menu);
    void CreateWindowMenu();
    void InitWindowWidthLevel();
    void CreateGammaMenu();

    TfrmPanelImageAll &FPanels;
    TLexemImages &FPresets;
    QMenu ppmSetWindow, ppmZoom, ppmSetPalette, ppmGammaCorr;
};
