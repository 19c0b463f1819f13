#include "viewer/panels/panel_image.h"

#include "image_model/image/image_routines.h"
#include "viewer/panels/scroll_bar.h"

#include <algorithm>
#include <limits>

int TPanelImage::ScrollPos() const
{
    return FScrollBar->Position();
}

void TPanelImage::UpdateScrollBar(int scrollPos)
{
    FScrollBar->SetRange(std::max(0, FIsobrListPanel.Count() - ImageViewCount()),
                         std::max(1, ImageViewCount()));
    FScrollBar->SetPosition(scrollPos);
}

void TPanelImage::ScrollImages(int scrollPos, bool scrollSinchroDisabled)
{
    UpdateScrollBar(scrollPos);
    AssignViews(!FImageView.empty() && ScrollPos() < FImageView.front()->IsobrIndex());
    if (!FActive)
        return;
    FAnalisImageForm->ScrollBarChanged(this, FScrollBar->MaxActual(), ImageViewCount(), ScrollPos());
    if (!FActiveImage)
        return;
    FAnalisImageForm->ImageChanged(this, icfAll);
    const IIsobr image = FActiveImage->IsobrView();
    if (!scrollSinchroDisabled && FPanelImageOwner && image && HasImagePlacement(*image)
        && FAnalisImageForm->GetSinchroScroll())
        FPanelImageOwner->SynchroScrollPoint3D(this, GetImageCenterPoint(*image));
}

// Against the way that the images move: one that only changes its view is then always
// in use, and its pixels stay in memory.
void TPanelImage::AssignViews(bool fromLast)
{
    const int count = ImageViewCount();
    for (int i = 0; i < count; ++i) {
        const int view = fromLast ? count - 1 - i : i;
        const int item = ScrollPos() + view;
        FImageView[view]->SetIsobrIndex(item < FIsobrListPanel.Count() ? item : -1);
    }
}

void TPanelImage::StartScrollSincro(const ThxPoint3D &baseSlicePos)
{
    FDeltaBetweenSliceAndBaseSlice = {};
    if (const IIsobr image = FActiveImage ? FActiveImage->IsobrView() : nullptr) {
        const ThxPoint3D center = GetImageCenterPoint(*image);
        FDeltaBetweenSliceAndBaseSlice = {center.X - baseSlicePos.X, center.Y - baseSlicePos.Y,
                                          center.Z - baseSlicePos.Z};
    }
    ScrollToNearestSlice(baseSlicePos);
}

void TPanelImage::ScrollToNearestSlice(const ThxPoint3D &point)
{
    const ThxPoint3D &delta = FDeltaBetweenSliceAndBaseSlice;
    const ThxPoint3D wanted = {point.X + delta.X, point.Y + delta.Y, point.Z + delta.Z};
    int nearest = -1;
    float smallest = std::numeric_limits<float>::max();
    for (int i = 0; i < FIsobrListPanel.Count(); ++i) {
        const TIsobr &image = *FIsobrListPanel.Items(i)->Isobr;
        if (!HasImagePlacement(image))
            continue;
        const float distance = ThxPoint3D::GetDistance(wanted, GetImageCenterPoint(image));
        if (distance >= smallest)
            continue;
        smallest = distance;
        nearest = i;
    }
    if (nearest >= 0) // else the series has no place in the patient and stays
        ScrollImages(nearest, true);
}
