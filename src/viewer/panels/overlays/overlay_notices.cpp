/*
 * Announces changes of overlays to the forms and carries out deletions. Each deletion is done
 * before its notice goes out, so receivers find the image already changed.
 */
#include "viewer/panels/overlays/overlay_notices.h"

#include "foundation/host_interfaces.h"
#include "measure/measuring_tools/measuring_tool_list.h"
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

void DeleteMeasurements(const std::vector<IIsobr> &images)
{
    for (const IIsobr &image : images) {
        image->DeleteAllOverlays();
        // Only images that had measuring tools are marked as modified here.
        if (ThxMeasuringToolList &tools = image->MeasuringToolList(); tools.Count() > 0) {
            tools.Clear();
            image->SetModified(true);
        }
        // Sent for each image, even one that had nothing to delete.
        BroadcastToForms(WM_MODULE_NOTIFY, meAllOverlaysDeleted, image);
    }
}
