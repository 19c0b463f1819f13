/*
 * Shows a plane through one image that is sampled again in place at each move. Scrolling runs from
 * the bar to the shared plane, then to the crossing lines and the picture; UpdateSlice runs the
 * other way and takes the position from the plane. AssignImageMPR has to come first, since until
 * then both leave the picture alone.
 */
#include "viewer/panels/mpr/panel_image_mpr.h"

#include "viewer/panels/mpr/image_view_mpr.h"
#include "viewer/panels/scroll_bar.h"

#include <algorithm>

TPanelImageMPR::TPanelImageMPR(QWidget *parent, IPanelImageOwner *owner, IAnalisImageForm *form,
                               const TPanelOptions &options, TPanelTypeMPR type)
    : TPanelImage(parent, owner, form, options), FPanelTypeMPR(type)
{
}

TImageView *TPanelImageMPR::CreateImageView()
{
    return new TImageViewMPR(this);
}

void TPanelImageMPR::AssignImageMPR(const std::shared_ptr<ThxImageMPR> &image,
                                    const std::shared_ptr<TMPRPlanes> &planes)
{
    ClearPanel(false);
    FImage = image;
    FPlanes = planes;
    static_cast<TImageViewMPR *>(ImageView(0))->SetPlanes(planes, FPanelTypeMPR);
    IsobrListPanel().AddIsobr(image);
    ImageView(0)->SetIsobrIndex(0);
}

void TPanelImageMPR::SetScrollMax(int value)
{
    ScrollBar().SetRange(std::max(value, 0), 1);
}

void TPanelImageMPR::UpdateScrollBar(int scrollPos)
{
    ScrollBar().SetPosition(std::clamp(scrollPos, 0, ScrollBar().MaxActual()));
}

void TPanelImageMPR::ScrollImages(int scrollPos, bool)
{
    UpdateScrollBar(scrollPos);
    if (!FImage)
        return;
    // UpdateScrollBar has clamped the request, so the plane takes the bar's position and not the
    // argument: 120 with a maximum of 99 ends at 99.
    FPlanes->Slice(FPanelTypeMPR).SetPosition(ScrollPos());
    FPlanes->SetLineLocations();
    ShowSlice(ScrollPos());
    if (!Active())
        return;
    AnalisImageForm().ScrollBarChanged(this, ScrollBar().MaxActual(), 1, ScrollPos());
    AnalisImageForm().ImageChanged(this, icfAll);
}

void TPanelImageMPR::UpdateSlice()
{
    if (!FImage)
        return;
    const int position = FPlanes->Slice(FPanelTypeMPR).Position();
    UpdateScrollBar(position);
    ShowSlice(position);
}

void TPanelImageMPR::ShowSlice(int position)
{
    TImageView &view = *ImageView(0);
    view.LetGoOfMeasuringTool();
    // The size is kept from before the sampling, because a turned plane can have another one. The
    // picture is fitted anew only then, so plain scrolling leaves zoom and shift as they were.
    const int width = FImage->Width(), height = FImage->Height();
    FImage->CreateSlice(FPlanes->Slice(FPanelTypeMPR).SlicePlane(), position + 1);
    if (width != FImage->Width() || height != FImage->Height())
        TImageView::FitImageViewArea(*view.IsobrPanelItem(), view, view.width(), view.height());
    view.RepaintImage();
}
