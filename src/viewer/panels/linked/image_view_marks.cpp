/*
 * Draws and moves what links a view to the other panels: the slice line of another image and the
 * 3D cursor. The cursor is kept in image coordinates, so it stays on its spot when the picture is
 * zoomed or moved; it is converted to the canvas for drawing and to a point in the patient for the
 * other panels. paintEvent calls DrawOver on top of the finished buffer, so the setters here need
 * only update() and no new rendering. Mouse3DCursor turns mouse events into cursor moves and tells
 * the owner at the end of a drag.
 */
#include "image_model/geometry/vector3d.h"
#include "image_model/image/image_routines.h"
#include "image_model/study/patient.h"
#include "platform/canvas.h"
#include "viewer/panels/panel_image.h"

#include <QPainter>

#include <algorithm>

// What ties a view to the other panels: the line where another image's plane cuts this one,
// and the 3D cursor.

namespace {

constexpr int CursorGap = 3, CursorRadius = 12; // the anatomy at the point itself stays free

void DrawCross(QPainter &canvas, QPointF center, const QPen &pen)
{
    canvas.setPen(pen);
    for (const QPointF arm : {QPointF(1, 0), QPointF(-1, 0), QPointF(0, 1), QPointF(0, -1)})
        canvas.drawLine(center + arm * CursorGap, center + arm * CursorRadius);
}

} // namespace

void TImageView::SetShowSliceLine(const IIsobr &image)
{
    // The reference is weak, so the view does not keep the other image alive. Once that is gone,
    // lock() gives null and the line disappears with the next painting.
    if (FSliceLineImage.lock() == image)
        return;
    FSliceLineImage = image;
    update();
}

void TImageView::DrawOver(QPainter &canvas) const
{
    if (!FItem)
        return;
    canvas.save();
    // Keeps the lines within the image area; restore() below takes the clip and the pens back for
    // what paintEvent draws next.
    canvas.setClipRect(ToQRect(RectFToRect(GetImageAreaRect())));
    DrawSliceLine(canvas);
    if (OnPaintOver)
        OnPaintOver(canvas);
    if (Shows3DCursor()) {
        canvas.setRenderHint(QPainter::Antialiasing);
        // The black cross, 4 wide, shows one pixel on either side of the yellow one, which keeps
        // it visible on bright and dark tissue.
        DrawCross(canvas, Cursor3DCanvasPoint(), QPen(Qt::black, 4));
        DrawCross(canvas, Cursor3DCanvasPoint(), QPen(Qt::yellow, 2));
    }
    canvas.restore();
}

void TImageView::DrawSliceLine(QPainter &canvas) const
{
    const IIsobr other = FSliceLineImage.lock(), image = FItem->Isobr;
    // Images without a place in the patient, with the same orientation or of different patients
    // have no line to show.
    if (!other || other->Empty() || image->Empty() || !HasImagePlacement(*other) || !HasImagePlacement(*image)
        || SameImageOrientation(*other, *image) || ComparePatients(*other, *image) == spOther)
        return;
    // The line comes in the coordinates of the second image, here the one in this view.
    const ThxLine2D line = ImagesCrossingLine(GetImagePlacement(*other), GetImagePlacement(*image));
    if (line == ThxLine2D())
        return; // the planes don't cross
    const TImageViewArea &area = FItem->IsobrPanelData.ImageViewArea;
    const auto toCanvas = [&area](TPointF point) {
        return ToQPoint(PointFToPoint(ImageToCanvasPoint(point, area, static_cast<float>(area.Zoom))));
    };
    canvas.setPen(QPen(Qt::yellow, 1, Qt::DotLine));
    canvas.drawLine(toCanvas(line.P1()), toCanvas(line.P2()));
}

void TImageView::Show3DCursor()
{
    if (!FItem)
        return;
    // The middle of the widget is converted with the current zoom and position, so the cursor
    // appears where the user is looking.
    const TImageViewArea &area = FItem->IsobrPanelData.ImageViewArea;
    Set3DCursorImagePoint(
        CanvasToImagePoint(MakePointF(width() / 2.0, height() / 2.0), area, static_cast<float>(area.Zoom)));
}

void TImageView::Hide3DCursor()
{
    FCursor3D.reset();
    // Otherwise the next mouse move would bring the cursor back through Mouse3DCursor.
    FCursor3DDragged = false;
    update();
}

void TImageView::Set3DCursorImagePoint(TPointF point)
{
    FCursor3D = point;
    update();
}

bool TImageView::Shows3DCursor() const
{
    return FCursor3D && FItem && HasImagePlacement(*FItem->Isobr);
}

// Call only while Shows3DCursor() is true: FItem and FCursor3D are used unchecked.
QPointF TImageView::Cursor3DCanvasPoint() const
{
    const TImageViewArea &area = FItem->IsobrPanelData.ImageViewArea;
    const TPointF point = ImageToCanvasPoint(*FCursor3D, area, static_cast<float>(area.Zoom));
    return {point.X, point.Y};
}

std::optional<ThxPoint3D> TImageView::Cursor3DPatientPoint() const
{
    if (!Shows3DCursor())
        return std::nullopt;
    const TImagePlacement image = GetImagePlacement(*FItem->Isobr);
    // A cursor at (0.5, 0.5) thus gives ImagePosition itself.
    constexpr float half = 0.5F; // its position is the centre of the first pixel
    return PixelToPatientPoint(image.ImagePosition, image.ImageOrientation, FCursor3D->X - half,
                               FCursor3D->Y - half, image.ScaleX, image.ScaleY);
}

void TImageView::Set3DCursorPatientPoint(const ThxPoint3D &point)
{
    const TImagePlacement image = GetImagePlacement(*FItem->Isobr);
    const TVector3D way = TVector3D(point) - TVector3D(image.ImagePosition);
    constexpr double half = 0.5;
    // The inverse of Cursor3DPatientPoint: 10 along the row at a scale of 0.5 gives x = 20.5. A
    // point off the plane lands at its foot on it, as the part along the normal drops out. The
    // image must have a placement.
    Set3DCursorImagePoint(MakePointF(Dot(way, RowVector(image.ImageOrientation)) / image.ScaleX + half,
                                     Dot(way, ColVector(image.ImageOrientation)) / image.ScaleY + half));
}

// The other panels follow when the cursor is let go.
bool TImageView::Mouse3DCursor(const QMouseEvent &event)
{
    if (event.type() == QEvent::MouseButtonPress && event.buttons() == Qt::LeftButton && !MeasuringTool()
        && Shows3DCursor()) {
        const QPointF distance = event.position() - Cursor3DCanvasPoint();
        // The hold is a square around the point: 12 pixels away along both axes still counts, 13
        // along one does not.
        FCursor3DDragged = std::max(std::abs(distance.x()), std::abs(distance.y())) <= CursorRadius;
        if (FCursor3DDragged)
            SetActive(true);
        return FCursor3DDragged;
    }
    if (!FCursor3DDragged || !FItem)
        return false;
    const TRectF room = GetImageAreaRect();
    const TImageViewArea &area = FItem->IsobrPanelData.ImageViewArea;
    // The mouse is held to the image area, so the cursor can't be dragged out of sight. std::clamp
    // needs ordered bounds, hence the test for an empty area.
    if (!room.Empty())
        Set3DCursorImagePoint(
            CanvasToImagePoint(MakePointF(std::clamp<double>(event.position().x(), room.Left, room.Right),
                                          std::clamp<double>(event.position().y(), room.Top, room.Bottom)),
                               area, static_cast<float>(area.Zoom)));
    if (event.type() == QEvent::MouseButtonRelease) {
        FCursor3DDragged = false;
        if (IPanelImageOwner *const owner = FParentPanel->PanelImageOwner())
            owner->Cursor3DMoved(*this);
    }
    return true;
}
