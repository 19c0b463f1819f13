/*
 * Turns mouse events on a view into the points of a shape. Begin takes hold of one view and hooks
 * Paint into it; from then on other views add nothing, until Finish hands the points to OnDrawn or
 * Cancel drops them. Points are kept in image pixels and converted to the canvas at each paint, so
 * a change of zoom in between does not shift them on the picture.
 */
#include "viewer/measuring/view_gesture.h"

#include "platform/rounding.h"

#include <QMouseEvent>
#include <QPainter>

#include <utility>

namespace {

TImageCanvasPos CanvasPos(const TIsobrListPanelItem &item)
{
    const TImageViewArea &area = item.IsobrPanelData.ImageViewArea;
    return TImageView::GetImageCanvasPos(area.ImageViewPos, area.Zoom);
}

QPointF ToQPointF(TPointF point)
{
    return {point.X, point.Y};
}

} // namespace

// With source position 5 shown at canvas position 10 and a zoom of 2, canvas 30 is (30 - 10) / 2 +
// 5 = 15; ImageToCanvas leads back to 30.
QPointF CanvasToImage(const TIsobrListPanelItem &item, QPointF pos)
{
    const TImageCanvasPos canvas = CanvasPos(item);
    return (pos - ToQPointF(canvas.ImageDestPos)) / item.IsobrPanelData.ImageViewArea.Zoom
           + ToQPointF(canvas.ImageSourcePos);
}

QPointF ImageToCanvas(const TIsobrListPanelItem &item, QPointF point)
{
    const TImageCanvasPos canvas = CanvasPos(item);
    return (point - ToQPointF(canvas.ImageSourcePos)) * item.IsobrPanelData.ImageViewArea.Zoom
           + ToQPointF(canvas.ImageDestPos);
}

// Scales before rounding: at zoom 2 an x of 3.3 is kept as 7, in half pixels, instead of 3.
TPoint TDrawnPoints::Stored(std::size_t index, double zoom) const
{
    return {RoundTo(Points[index].x() * zoom), RoundTo(Points[index].y() * zoom)};
}

void TViewGesture::SetShape(TGestureShape shape)
{
    Cancel();
    FShape = shape;
}

void TViewGesture::Cancel()
{
    FDrawn = {};
    // Null when the view was destroyed meanwhile. Otherwise the hook has to go, since it holds a
    // pointer to this object.
    if (FView) {
        FView->OnPaintDrawing = nullptr;
        FView->update();
    }
    FView = nullptr;
}

bool TViewGesture::Begin(TImageView &view, QPoint pos)
{
    const IIsobrPanelItem item = FindItem(view);
    if (!item)
        return false;
    const QPointF point = CanvasToImage(*item, pos);
    FView = &view;
    // The first point stays put, its double follows the mouse.
    FDrawn = {item, {point, point}};
    view.OnPaintDrawing = [this](QPainter &canvas) { Paint(canvas); };
    view.update();
    return true;
}

void TViewGesture::AddPoint(QPointF point)
{
    FDrawn.Points.back() = point;
    FDrawn.Points.push_back(point);
}

void TViewGesture::MouseDown(TImageView &view, const QMouseEvent &event)
{
    if (event.button() != Qt::LeftButton || FShape == gsAngle)
        return;
    if (!Drawing())
        FFirstPress = Begin(view, event.pos());
    else if (FShape == gsTwoSegments && FView == &view) {
        const QPointF point = CanvasToImage(*FDrawn.Item, event.pos());
        FDrawn.Points.insert(FDrawn.Points.end(), {point, point});
    }
}

void TViewGesture::MouseMove(const TImageView &view, const QMouseEvent &event)
{
    if (!Drawing() || FView != &view)
        return;
    const QPointF point = CanvasToImage(*FDrawn.Item, event.pos());
    if (FShape == gsFreeForm)
        FDrawn.Points.push_back(point);
    else if (FShape != gsTwoSegments || event.buttons() & Qt::LeftButton) // between the drags nothing moves
        FDrawn.Points.back() = point;
    FView->update();
}

void TViewGesture::MouseUp(TImageView &view, const QMouseEvent &event)
{
    const bool isLeft = event.button() == Qt::LeftButton;
    if (!Drawing()) {
        if (FShape == gsAngle && isLeft)
            Begin(view, event.pos());
        return;
    }
    if (FView != &view)
        return;
    const QPointF point = CanvasToImage(*FDrawn.Item, event.pos());
    auto &points = FDrawn.Points;
    switch (FShape) {
    case gsPolygon:
        // The release of the press that began the polygon; its point is already there.
        if (std::exchange(FFirstPress, false))
            break;
        if (isLeft)
            AddPoint(point);
        else if (event.button() == Qt::RightButton)
            points.back() = point;
        if (event.button() == Qt::RightButton)
            return Finish(view);
        break;
    case gsAngle:
        if (!isLeft)
            break;
        // Begin left two points and the second click added one, so the third click finds three.
        if (points.size() == 3) {
            points.back() = point;
            return Finish(view);
        }
        AddPoint(point);
        break;
    case gsTwoSegments:
        if (!isLeft)
            break;
        points.back() = point;
        // A drag that ends at its start is no segment and drops the whole gesture, the first
        // segment included.
        if (points[points.size() - 2] == point)
            return Cancel();
        if (points.size() == 4)
            return Finish(view);
        break;
    case gsSegment:
        points.back() = point;
        if (points.front() == point)
            return Cancel();
        return Finish(view);
    default:
        return Finish(view);
    }
    FView->update();
}

void TViewGesture::Finish(TImageView &view)
{
    // Taken out before Cancel empties FDrawn. Cancel in turn comes before the handler, so that
    // OnDrawn finds the gesture ended and can set another shape.
    const TDrawnPoints drawn = std::move(FDrawn);
    Cancel();
    OnDrawn(view, drawn);
}

void TViewGesture::Paint(QPainter &canvas) const
{
    if (OnPaint)
        return OnPaint(canvas, FDrawn);
    canvas.setPen(Color);
    std::vector<QPointF> points;
    for (const QPointF point : FDrawn.Points)
        points.push_back(ImageToCanvas(*FDrawn.Item, point));
    // Takes the points in pairs; a polyline would also join the two segments.
    if (FShape == gsTwoSegments)
        canvas.drawLines(points.data(), static_cast<int>(points.size()) / 2);
    else
        canvas.drawPolyline(points.data(), static_cast<int>(points.size()));
}
