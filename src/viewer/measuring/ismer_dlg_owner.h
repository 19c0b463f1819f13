#pragma once

#include "viewer/panels/panel_image.h"

class TOblastj;

// A viewer, as the measurement dialog sees it. The active image is in the panel where the user works.
class IIsmerDLGOwner {
public:
    virtual ~IIsmerDLGOwner() = default;
    virtual IIsobr GetActiveIsobr() = 0; // may be null
    // The selected images of the active panel, or the active one.
    virtual std::unique_ptr<TIsobrItemList> GetListActiveImages() = 0;
    virtual void IsmerFormClosed() = 0;
    // Null where there is nothing to measure: in an empty view, on a document.
    virtual IIsobrPanelItem GetViewPanelItem(const TImageView &view) = 0;
    virtual std::vector<std::shared_ptr<TOblastj>> GetOblastjListAllImages() = 0;
    virtual void UncheckViewerTools() = 0;                 // the dialog takes the mouse
    virtual void AddImageToStudy(const IIsobr &image) = 0; // a new one, made now
    virtual TPanelImage *GetActivePanelImage() = 0;
};
