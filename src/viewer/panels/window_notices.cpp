#include "viewer/panels/window_notices.h"

#include "viewer/panels/panel_image.h"

void RepaintChanges(TPanelImage &panel, const TFormMessage &message)
{
    if (message.Msg != WM_MODULE_NOTIFY)
        return;
    if (const auto *const image = message.LParam<IIsobr>())
        panel.RepaintAllPanelWithImage(*image);
    else if (message.WParam == mePatientNames)
        panel.RepaintPanel();
}
