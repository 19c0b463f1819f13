/*
 * Turns a scroll position into what the views show: view i gets item ScrollPos() + i, or none past
 * the end of the list. ScrollImages is the centre of it. In the active panel it reports to the
 * form and lets the other panels follow, by the 3D cursor or else by the centre of the active
 * image; in another panel it only fetches the active panel's cursor again. Panels that follow
 * scroll with synchronising disabled, so that the movement does not come back.
 */
#include "viewer/panels/panel_image.h"

#include "image_model/image/image_routines.h"
#include "image_model/study/patient.h"
#include "viewer/panels/scroll_bar.h"

#include <algorithm>
#include <limits>

int TPanelImage::ScrollPos() const
{
    return FScrollBar->Position();
}

// Behind the images there are always as many free cells as one more screen can show, but for
// the last image.
void TPanelImage::PadPrintItems()
{
    if (!FOptions.EmptyImage)
        return;
    TIsobrListPanel &items = FIsobrListPanel;
    int filled = items.Count();
    // Only free cells at the end are counted off; those between images stay where the user left
    // them.
    while (filled > 0 && items.Items(filled - 1)->Isobr->Empty())
        --filled;
    // With 4 views and 3 images this gives 6 items, so the last scroll position is 2 and shows the
    // third image with three free cells. Without images it gives just one screen of 4.
    const int wanted = filled + ImageViewCount() - (filled > 0 ? 1 : 0);
    while (items.Count() > wanted)
        items.Delete(items.Count() - 1);
    while (items.Count() < wanted)
        items.AddIsobr(FOptions.EmptyImage);
}

void TPanelImage::UpdateScrollBar(int scrollPos)
{
    PadPrintItems();
    // The range comes first, since the position has to fit the new length of the list. A list
    // shorter than the screen has only position 0.
    FScrollBar->SetRange(std::max(0, FIsobrListPanel.Count() - ImageViewCount()),
                         std::max(1, ImageViewCount()));
    FScrollBar->SetPosition(scrollPos);
}

void TPanelImage::ScrollImages(int scrollPos, bool scrollSinchroDisabled)
{
    UpdateScrollBar(scrollPos);
    // The first view still has its old index here, which tells the direction of the scrolling.
    AssignViews(!FImageView.empty() && ScrollPos() < FImageView.front()->IsobrIndex());
    if (!FActive) {
        // Show3DCursorAt scrolls with the flag set. Without this check it and Follow3DCursor would
        // call each other without end.
        if (!scrollSinchroDisabled)
            Follow3DCursor();
        return;
    }
    FAnalisImageForm->ScrollBarChanged(this, FScrollBar->MaxActual(), ImageViewCount(), ScrollPos());
    if (!FActiveImage)
        return;
    FAnalisImageForm->ImageChanged(this, icfAll);
    // It can have left these images for those of another patient.
    if (FPanelImageOwner && !View3DCursor()
        && std::ranges::any_of(FPanelImageOwner->ImagePanels(), &TPanelImage::View3DCursor))
        FActiveImage->Show3DCursor();
    // The cursor goes before synchronised scrolling: the others are told of it even if
    // scrollSinchroDisabled is set, and the step below is left out.
    if (TImageView *const view = View3DCursor(); view && FPanelImageOwner) {
        FPanelImageOwner->Cursor3DMoved(*view);
        return;
    }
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
        // When views showing 4, 5, 6 go on to 5, 6, 7, view 0 takes 5 while view 1 still has it.
        // Going back from 5, 6, 7, view 2 must begin, taking 6 before view 1 drops it.
        const int view = fromLast ? count - 1 - i : i;
        const int item = ScrollPos() + view;
        FImageView[view]->SetIsobrIndex(item < FIsobrListPanel.Count() ? item : -1);
    }
}

void TPanelImage::ScrollToImage(const IIsobr &image)
{
    for (int i = 0; i < FIsobrListPanel.Count(); ++i)
        if (FIsobrListPanel.Items(i)->Isobr == image)
            return ScrollImages(i, true);
}

void TPanelImage::ActivateImage(const IIsobr &image)
{
    // Searched anew on each call, because scrolling changes what the views show. If the image is
    // not in this panel, the second search fails too and the active view stays.
    const auto find = [&] { return std::ranges::find(FImageView, image, &TImageView::IsobrView); };
    if (find() == FImageView.end())
        ScrollToImage(image);
    if (const auto view = find(); view != FImageView.end())
        SetActiveImage(*view);
}

void TPanelImage::CombineScrollSincro(const ThxPoint3D &baseSlicePos)
{
    FDeltaBetweenSliceAndBaseSlice = {};
    if (!FActive)
        ScrollToNearestSlice(baseSlicePos);
}

void TPanelImage::StartScrollSincro(const ThxPoint3D &baseSlicePos)
{
    // Reset first, so that a panel without a placed active image starts with no distance instead
    // of an old one.
    FDeltaBetweenSliceAndBaseSlice = {};
    const IIsobr image = FActiveImage ? FActiveImage->IsobrView() : nullptr;
    if (!image || !HasImagePlacement(*image))
        return;
    const ThxPoint3D center = GetImageCenterPoint(*image);
    // If the active slice lies at Z 40 and the leading one at 30, the distance is 10; when the
    // leader reaches 35, ScrollToNearestSlice looks for 45.
    FDeltaBetweenSliceAndBaseSlice = {center.X - baseSlicePos.X, center.Y - baseSlicePos.Y,
                                      center.Z - baseSlicePos.Z};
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
        // Of slices equally near, the first in the list is kept.
        if (distance >= smallest)
            continue;
        smallest = distance;
        nearest = i;
    }
    if (nearest >= 0) // else the series has no place in the patient and stays
        ScrollToItem(nearest, FActiveImage);
}

void TPanelImage::ScrollToItem(int index, const TImageView *view)
{
    const auto found = std::ranges::find(FImageView, view);
    const auto viewIndex = found == FImageView.end() ? 0 : found - FImageView.begin();
    // Item 12 for view 2 means position 10. Item 1 for view 2 would mean -1, so the panel stays at
    // 0 and view 1 shows it. A view that is null or not of this panel counts as the first.
    ScrollImages(std::max(0, index - static_cast<int>(viewIndex)), true);
}

TImageView *TPanelImage::View3DCursor() const
{
    const auto found = std::ranges::find_if(FImageView, &TImageView::Has3DCursor);
    return found == FImageView.end() ? nullptr : *found;
}

// Other images have come here, and a cross would stay where it was on the old ones.
void TPanelImage::Follow3DCursor()
{
    TPanelImage *const leader = FPanelImageOwner ? FPanelImageOwner->GetActivePanel() : nullptr;
    const TImageView *const view = leader ? leader->View3DCursor() : nullptr;
    // The point is handed over in patient coordinates, as pixels of the leader's image mean
    // nothing on the slices here.
    if (const auto point = view ? view->Cursor3DPatientPoint() : std::nullopt)
        Show3DCursorAt(*point, *view->IsobrView());
}

void TPanelImage::Show3DCursorAt(const ThxPoint3D &point, const TIsobr &source)
{
    int nearest = -1;
    TNearestPixel pixel;
    for (int i = 0; i < FIsobrListPanel.Count(); ++i) {
        const TIsobr &image = *FIsobrListPanel.Items(i)->Isobr;
        if (!HasImagePlacement(image) || ComparePatients(image, source) == spOther)
            continue;
        // Measured to the nearest pixel of each image and not to its centre as in
        // ScrollToNearestSlice, so a point far from the middle of a slice still finds it.
        const TNearestPixel found = PatientPointToPixel(point, GetImagePlacement(image));
        if (nearest >= 0 && found.SquaredDistance >= pixel.SquaredDistance)
            continue;
        nearest = i;
        pixel = found;
    }
    // No image here could be matched. Only views with another patient's image lose their cross;
    // one on an image without placement stays.
    if (nearest < 0) {
        for (TImageView *view : FImageView)
            if (const IIsobr image = view->IsobrView(); image && ComparePatients(*image, source) == spOther)
                view->Hide3DCursor();
        return;
    }
    ScrollToItem(nearest, View3DCursor());
    // Half a pixel is added to reach the middle of the pixel: column 10 becomes 10.5.
    for (TImageView *view : FImageView) // near the list's end another view shows the slice
        if (view->IsobrIndex() == nearest)
            view->Set3DCursorImagePoint(MakePointF(pixel.Column + 0.5, pixel.Row + 0.5));
        else
            view->Hide3DCursor();
}
