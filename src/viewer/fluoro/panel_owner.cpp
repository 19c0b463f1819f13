/*
 * Shows the images of one study in a row and reports the one the user picks through OnImageClick.
 * EnableChangeSer is down while code fills the row or marks an image, so only the user's choice is
 * passed on.
 */
#include "viewer/fluoro/panel_owner.h"

#include <QScopedValueRollback>

namespace {

TPanelOptions RowOptions(TShowInfoMode showInfoMode)
{
    TPanelOptions options;
    options.ShowInfoMode = showInfoMode;
    return options;
}

} // namespace

TPanelOwner::TPanelOwner(QWidget *parent, int colCount, TShowInfoMode showInfoMode)
    : FSeriesPanel(parent, *this, nullptr, RowOptions(showInfoMode))
{
    FSeriesPanel.SetColRowCount(1, 1, colCount, 1, aldNone);
    Panel().SetActive(true);
    EnableChangeSer = true;
}

// An equal list in the same order returns early, which spares the row a rebuild whenever the user
// moves within one study.
void TPanelOwner::ShowImages(const std::vector<IIsobr> &images)
{
    const TIsobrListPanel &shown = Panel().IsobrListPanel();
    bool same = static_cast<std::size_t>(shown.Count()) == images.size();
    for (int i = 0; same && i < shown.Count(); ++i)
        same = shown.Items(i)->Isobr == images[static_cast<std::size_t>(i)];
    if (same)
        return;
    const QScopedValueRollback silent(EnableChangeSer, false);
    TIsobrItemList list;
    for (const IIsobr &image : images)
        list.Add(image);
    Panel().ImageView(0)->SetActive(true);
    Panel().AssignImageListAll(list, 0);
}

void TPanelOwner::SetActiveImage(const IIsobr &image)
{
    // Without this the mark would come back as a click and make the window show the image again.
    const QScopedValueRollback silent(EnableChangeSer, false);
    Panel().ActivateImage(image);
}

void TPanelOwner::ImageChanged(TPanelImage *panel, std::uint8_t flags)
{
    const IIsobr image = panel->ActiveImage() ? panel->ActiveImage()->IsobrView() : nullptr;
    if (EnableChangeSer && flags & icfImage && image)
        OnImageClick(image);
}
