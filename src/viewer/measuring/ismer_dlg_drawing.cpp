/*
 * Turns presses and finished gestures into lines, angles, labels and regions. MouseDown picks a
 * region, refuses the press or starts FGesture; Drawn later receives the points and acts by mode.
 * Points are in image coordinates, while Stored gives them on the scale that is kept with the
 * shape, so a stored point belongs together with its zoom. New regions pass through
 * AppendNewOblastj, which gives each image a copy of its own.
 */
#include "viewer/measuring/ismer_dlg.h"

#include "foundation/application.h"
#include "measure/regions/image_notes.h"
#include "measure/regions/ismer_canvas.h"
#include "measure/regions/ismer_list.h"
#include "measure/regions/oblastj.h"
#include "platform/rounding.h"
#include "viewer/measuring/region_values.h"

#include <QMouseEvent>

#include <algorithm>
#include <cmath>

// What becomes of the shapes that the user draws.

namespace {

// Ties the painter to the position and zoom of the panel's image, so that shapes are drawn where
// that image is shown.
TIsmerCanvas CanvasOf(const TIsobrListPanelItem &item, QPainter &canvas)
{
    const TImageViewArea &area = item.IsobrPanelData.ImageViewArea;
    return {canvas, TImageView::GetImageCanvasPos(area.ImageViewPos, area.Zoom), area.Zoom};
}

} // namespace

void TfrmIsmerDLG::MouseDown(TImageView &view, QMouseEvent &event)
{
    const bool startsWithRegion =
        FModeIsmer == miCopyObl || FModeIsmer == miMoveObl || FModeIsmer == miSerkObl;
    if (startsWithRegion && event.button() == Qt::LeftButton && !FGesture.Drawing()) {
        const bool hasRegion = SaveObl != nullptr;
        // Mirroring takes two presses. The first finds SaveObl null, picks a region and returns
        // below; the second finds it set, skips the pick and starts the line. Moving and copying
        // pick afresh on each press.
        if (!hasRegion || FModeIsmer != miSerkObl)
            SaveObl = PickRegion(view, event.pos());
        if (!SaveObl)
            return;
        // Copying needs no gesture: the press itself adds the copy, in the current colour, to the
        // target images.
        if (FModeIsmer == miCopyObl) {
            const auto copy = std::make_shared<TOblastj>(SaveObl->Type(), SaveObl->Uvelith(), CurrentColor());
            SaveObl->CopyToObl(*copy);
            return AppendNewOblastj(copy);
        }
        if (FModeIsmer == miSerkObl && !hasRegion)
            return; // the next press begins the line to mirror it in
    }
    if (FModeIsmer == miSaveEtalon && !CalibrationReady())
        return;
    // An outline is drawn in the colour that its region will get; other gestures are yellow.
    if (FModeIsmer == miOblProisv || FModeIsmer == miOblPieLine)
        FGesture.Color = ToQColor(CurrentColor());
    else
        FGesture.Color = Qt::yellow;
    FGesture.MouseDown(view, event);
}

void TfrmIsmerDLG::MouseMove(TImageView &view, QMouseEvent &event)
{
    FGesture.MouseMove(view, event);
    if (const IIsobrPanelItem item = FAnalisIsobrForm.GetViewPanelItem(view))
        FRegionValues->ShowCurrentPixel(*item, event.pos());
}

std::shared_ptr<TOblastj> TfrmIsmerDLG::PickRegion(const TImageView &view, QPoint pos)
{
    const IIsobrPanelItem item = FAnalisIsobrForm.GetViewPanelItem(view);
    if (!item)
        return nullptr;
    // A drawn shape of one point, so that the hit test uses the same conversion to stored
    // coordinates as real shapes do.
    const TDrawnPoints point{item, {CanvasToImage(*item, pos)}};
    const std::shared_ptr<TOblastj> region =
        item->Isobr->GetOblastjWithPoint(point.Stored(0), point.StoredZoom());
    // Picking also makes the region current in the value panel.
    if (region)
        FRegionValues->Select(*region);
    return region;
}

// Shows the region at its new place without changing it; RegionMoved does that when the drag ends.
// The offset is in image units, so the view's zoom turns it into canvas pixels: 5 units at zoom 2
// are drawn 10 pixels away. SaveObl must be set.
void TfrmIsmerDLG::PaintMovedRegion(QPainter &canvas, const TDrawnPoints &drawn) const
{
    const QPointF offset =
        (drawn.Points.back() - drawn.Points.front()) * drawn.Item->IsobrPanelData.ImageViewArea.Zoom;
    SaveObl->DrawMoveObl(canvas, CanvasOf(*drawn.Item, canvas), RoundTo(offset.x()), RoundTo(offset.y()));
}

void TfrmIsmerDLG::Drawn(TImageView &view, const TDrawnPoints &drawn)
{
    const auto at = [&drawn](std::size_t index) { return drawn.Stored(index); };
    switch (FModeIsmer) {
    case miLine:
        return ChangeImages(TargetImages(), [&](TIsobr &image) {
            // Made inside the loop, so that no two images share a line object.
            image.AddNewIsmerLine(std::make_shared<TIsmerLine>(at(0), at(1), drawn.StoredZoom()));
        });
    case miUgol:
        // The middle point is the vertex. If either arm has no length there is no angle, and the
        // gesture is dropped without a message.
        if (at(0) != at(1) && at(2) != at(1))
            ChangeImages(TargetImages(), [&](TIsobr &image) {
                image.AddNewIsmerUgol(std::make_shared<TIsmerUgol>(at(1), at(0), at(2), drawn.StoredZoom()));
            });
        return;
    case miSetLabel:
        return LabelDrawn(view, drawn);
    case miOblProisv:
    case miOblPieLine:
        return OutlineDrawn(drawn);
    case miOblEllipse:
        return EllipseDrawn(drawn);
    case miMoveObl:
        return RegionMoved(drawn);
    case miSerkObl: {
        // Moving the pointer out leaves SaveObl null, so the next press picks a region again
        // instead of starting another line.
        const std::shared_ptr<TOblastj> source = std::move(SaveObl);
        const double zoom = source->Uvelith();
        const auto copy = std::make_shared<TOblastj>(source->Type(), zoom, CurrentColor());
        // The copy keeps the scale of its source, so the ends of the line are converted to that
        // scale and not to the one of the view.
        source->CopySerkToObl(*copy, drawn.Stored(0, zoom), drawn.Stored(1, zoom));
        return AppendNewOblastj(copy);
    }
    case miSaveEtalon:
        return SegmentMarked(drawn);
    default:
        break;
    }
}

void TfrmIsmerDLG::OutlineDrawn(const TDrawnPoints &drawn)
{
    // Both outline modes end here and give the same type of region.
    const auto region = std::make_shared<TOblastj>(toPieLine, drawn.StoredZoom(), CurrentColor());
    for (std::size_t i = 0; i < drawn.Points.size(); ++i)
        region->ADD(drawn.Stored(i));
    AppendNewOblastj(region);
}

void TfrmIsmerDLG::EllipseDrawn(const TDrawnPoints &drawn)
{
    // The first two points are the ends of one axis, the last two those of the other.
    const auto ellipse = std::make_shared<TOblastj>(drawn.StoredZoom(), CurrentColor(),
                                                    TOblastjAxis{drawn.Stored(0), drawn.Stored(1)},
                                                    TOblastjAxis{drawn.Stored(2), drawn.Stored(3)}, 0);
    AppendNewOblastj(ellipse);
}

void TfrmIsmerDLG::RegionMoved(const TDrawnPoints &drawn)
{
    const std::shared_ptr<TOblastj> region = std::move(SaveObl);
    // Scaled by the region's own zoom, since its points are stored on that scale: 5 image units in
    // a region stored at 2 move it by 10. Only the image drawn on changes, because the other
    // images hold copies of their own.
    const QPointF offset = (drawn.Points.back() - drawn.Points.front()) * region->Uvelith();
    region->MoveObl(RoundTo(offset.x()), RoundTo(offset.y()));
    FRegionValues->ShowCurrentOblastj();
    ImagesPanelList().RepaintImage(drawn.Item->Isobr);
}

// The images are those of now: the user can turn to others before the text is typed.
void TfrmIsmerDLG::LabelDrawn(TImageView &view, const TDrawnPoints &drawn)
{
    // Copied out, because the text arrives after this call has ended and drawn may be gone by
    // then.
    const TPoint tip = drawn.Stored(0), textPos = drawn.Stored(1);
    const double zoom = drawn.StoredZoom();
    // Until there is a text the arrow is not on any image.
    view.OnPaintDrawing = [=, item = drawn.Item](QPainter &canvas) {
        TInfoLabel(tip, textPos, zoom, {}).Draw(CanvasOf(*item, canvas));
    };
    TMeasuringText text;
    // Converts the second point back to the canvas, so that the editor opens where the text will
    // stand.
    text.Pos = ToPoint(ImageToCanvas(*drawn.Item, drawn.Points[1]).toPoint());
    text.FontHeight = view.MeasuringFontSize();
    view.OpenTextEditor(text, [=, this, &view, guard = QPointer(this),
                               images = TargetImages()](const QString &caption, bool) {
        // The provisional arrow goes first, or it would be painted on top of the finished label.
        view.OnPaintDrawing = nullptr;
        view.update();
        // The window can be destroyed while the editor is open. The view is still cleaned up then,
        // but no label is added.
        if (guard)
            ChangeImages(images, [&](TIsobr &image) {
                image.AddNewInfoLabel(std::make_shared<TInfoLabel>(tip, textPos, zoom, caption));
            });
    });
}

TfrmIsmerDLG::TImages TfrmIsmerDLG::SelectedImages()
{
    return FAnalisIsobrForm.GetListActiveImages()->Images();
}

// The result can be empty, in which case ChangeImages does nothing.
TfrmIsmerDLG::TImages TfrmIsmerDLG::TargetImages()
{
    TImages images = SelectedImages();
    std::erase_if(images, [](const IIsobr &image) { return image->DicomImageDataType() != ditImage; });
    return images;
}

void TfrmIsmerDLG::AppendNewOblastj(const std::shared_ptr<TOblastj> &region, const TImages &images)
{
    // Two points enclose no area, so a region that small is dropped silently, and the colour does
    // not advance.
    if (region->Data().size() <= 2)
        return;
    ChangeImages(images, [&](TIsobr &image) {
        // The region passed in serves only as a pattern. With separate copies, moving the region
        // in one image leaves the others alone.
        auto own = std::make_shared<TOblastj>(region->Type(), region->Uvelith(), region->Color());
        own->Assign(*region);
        image.AddNewOblastj(own);
        // Must follow AddNewOblastj, because the depth can be taken only once the region belongs
        // to an image.
        if (region->HasOwnDepth()) // which depends on the image's spacing
            own->TakeOwnDepth();
    });
    const IIsobr active = FAnalisIsobrForm.GetActiveIsobr();
    // If the active image got no region, or there is none, the colour and the selection stay as
    // they are.
    if (std::ranges::find(images, active) == images.end())
        return;
    if (FDefaultColor->isChecked())
        SetColorIndex(FColorIndex + 1);
    // The region just added is the last in the list.
    FRegionValues->SelectIndex(active->OblastjList().Count() - 1);
}
