#include "viewer/panels/overlays/overlay_notices.h"

#include "foundation/host_interfaces.h"
#include "platform/window_hub.h"

void OverlayChanged(const IIsobr &image)
{
    BroadcastToForms(WM_MODULE_NOTIFY, meOverlayChanged, image);
}

void DeleteImageOverlay(const IIsobr &image, const TkivImageOverlay *overlay)
{
    image->DeleteOverlay(overlay);
    BroadcastToForms(WM_MODULE_NOTIFY, meOverlayDeleted, image);
}

void DeleteAllImageOverlays(const IIsobr &image)
{
    image->DeleteAllOverlays();
    BroadcastToForms(WM_MODULE_NOTIFY, meAllOverlaysDeleted, image);
}
