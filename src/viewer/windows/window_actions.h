/*
 * Ties the checkable and one-shot actions of the viewer's small windows to the code that opens
 * them, and serves the filter window as its owner.
 */
#pragma once

#include "viewer/frame/actions/actions.h"
#include "viewer/windows/filter_window.h"
#include "viewer/windows/magnifier.h"

class TfrmPanelImageAll;
class TLexemImages;

// The buttons of the small windows: the magnifier, the filters and the marker.
class TWindowActions : public QObject, public IFilterDLGOwner {
public:
    TWindowActions(const TViewerActions &actions, TfrmPanelImageAll &panels, TLexemImages &lexems);
    // The pointer is null while no filter window is open, and then this does nothing.
    ~TWindowActions() override { delete FiltrForm; }

    std::unique_ptr<TIsobrItemList> GetListActiveImages() override;
    void RestorePrimaryImage() override { FActions[actPrimaryImage].trigger(); }
    void FilterFormClosed() override;

private:
    void OpenFilters();
    void SetMarker();

    // Held by reference, like the panels and lexemes, so all three must outlive this object.
    const TViewerActions &FActions;
    TfrmPanelImageAll &FPanels;
    TLexemImages &FLexems;
    TMagnifier FMagnifier;
    TfrmFiltr *FiltrForm = nullptr;
};
