/*
 * Handles the line along which the plane of FSlice cuts the picture of FParent. FLine is kept in
 * the pixels of that picture. GetProcessingMode says which part of the line lies under the mouse,
 * and MouseProcessing takes that mode, works out the new line and has ChangePlane apply it to
 * FSlice in volume coordinates. FLine is replaced only if that succeeds, so line and slice stay in
 * step. Paint and the hit test both take their marks from TLineEnd, so what is seen is what can be
 * held.
 */
#include "viewer/panels/mpr/line_mpr.h"

#include "image_model/geometry/vector3d.h"
#include "image_model/image/cursors.h"

#include <QLineF>
#include <QPainter>
#include <QPolygonF>

#include <cmath>
#include <numbers>

namespace {

constexpr double BorderSize = 8;  // half the width of what can be taken hold of, in canvas pixels
constexpr double HalfPixel = 0.5; // a plane's point lies in the middle of its pixel

// At zoom 4 and view position 0, point 0 lands at 2, the middle of the four canvas pixels it
// covers. ToImage goes the other way: 2 / 4 - 0.5 = 0.
QPointF ToCanvas(TPointF point, const TImageViewArea &area)
{
    return {area.ImageViewPos.X + (point.X + HalfPixel) * area.Zoom,
            area.ImageViewPos.Y + (point.Y + HalfPixel) * area.Zoom};
}

TPointF ToImage(QPointF pos, const TImageViewArea &area)
{
    return MakePointF((pos.x() - area.ImageViewPos.X) / area.Zoom - HalfPixel,
                      (pos.y() - area.ImageViewPos.Y) / area.Zoom - HalfPixel);
}

ThxLine2D Shifted(const ThxLine2D &line, double dx, double dy)
{
    return MakeLine2D(MakePointF(line.X1 + dx, line.Y1 + dy), MakePointF(line.X2 + dx, line.Y2 + dy));
}

double AngleOf(TPointF from, TPointF to)
{
    return std::atan2(double{to.Y} - from.Y, double{to.X} - from.X);
}

// The marks at one end of the line on the canvas, seen from there towards the other end.
struct TLineEnd {
    TLineEnd(QPointF end, QPointF other)
    {
        const double length = std::hypot(other.x() - end.x(), other.y() - end.y());
        // A line of no length has no direction; the fallback avoids a division by zero.
        Dir = length > 0 ? (other - end) / length : QPointF(1, 0);
        End = end;
        // On a line of 400 canvas pixels the marks lie 40 and 72 from the end.
        Rotate = end + Dir * (length / 10);
        Move = end + Dir * (length / 5 - BorderSize);
    }
    // Paint unpacks these by position, so their order must match the names there.
    QPointF End, Dir, Rotate, Move;
};

bool IsNear(QPointF a, QPointF b)
{
    return std::hypot(a.x() - b.x(), a.y() - b.y()) <= BorderSize;
}

} // namespace

ThxLineMPR::ThxLineMPR(TSliceMPR &slice, const TSliceMPR &parent) : FSlice(slice), FParent(parent)
{
    SetLineLocation();
}

void ThxLineMPR::SetLineLocation()
{
    FLine = FParent.SlicePlane().GetLine2DCrossingPlane(FSlice.SlicePlane());
}

TLineMPRMode ThxLineMPR::GetProcessingMode(QPointF pos, const TImageViewArea &area) const
{
    if (!Exists())
        return lmNone;
    const QPointF p1 = ToCanvas(FLine.P1(), area), p2 = ToCanvas(FLine.P2(), area);
    const TLineEnd end1(p1, p2), end2(p2, p1);
    // On short lines the marks lie upon each other.
    const std::pair<QPointF, TLineMPRMode> marks[] = {{end1.Move, lmMove1},
                                                      {end2.Move, lmMove2},
                                                      {end1.End + end1.Dir * (BorderSize / 2), lmResize1},
                                                      {end2.End + end2.Dir * (BorderSize / 2), lmResize2},
                                                      {end1.Rotate, lmRotate1},
                                                      {end2.Rotate, lmRotate2}};
    // The first hit wins, so the order of the array is the priority. On a line of 80 pixels the
    // marks for rotating and moving both lie 8 from the end, and moving is chosen.
    for (const auto &[place, mode] : marks)
        if (IsNear(pos, place))
            return mode;
    const QPointF way = pos - p1;
    const double along = QPointF::dotProduct(way, end1.Dir);
    // The cross product with a unit vector is the distance from the line, with a sign for the
    // side; the dot product above is the way along it from p1.
    const double across = way.y() * end1.Dir.x() - way.x() * end1.Dir.y();
    const bool onBody = std::abs(across) <= BorderSize && along >= -BorderSize
                        && along <= QLineF(p1, p2).length() + BorderSize;
    return onBody ? lmMoveNormal : lmNone;
}

QCursor ThxLineMPR::GetModeCursor(TLineMPRMode mode) const
{
    switch (mode) {
    case lmNone:
        return Qt::ArrowCursor;
    case lmMove1:
    case lmMove2:
        return Qt::SizeAllCursor;
    case lmRotate1:
    case lmRotate2:
        return ImageCursor(crRotate);
    default:
        break;
    }
    double angle = AngleOf(FLine.P1(), FLine.P2()) * 180 / std::numbers::pi;
    if (mode == lmMoveNormal)
        angle += 90;
    constexpr Qt::CursorShape shapes[] = {Qt::SizeHorCursor, Qt::SizeFDiagCursor, Qt::SizeVerCursor,
                                          Qt::SizeBDiagCursor};
    // Rounds to the nearest 45 degrees. Opposite directions share a shape, hence the remainder of
    // 4, made positive for negative angles: -45 gives -1, then 3, the other diagonal. A level line
    // gives 0 for resizing and, with the 90 added, 2 for moving, the vertical arrows.
    const int eighths = static_cast<int>(std::floor((angle + 22.5) / 45));
    return shapes[(eighths % 4 + 4) % 4];
}

bool ThxLineMPR::MouseProcessing(TLineMPRMode mode, QPointF from, QPointF to, const TImageViewArea &area)
{
    if (mode == lmNone || !Exists())
        return false;
    const TPointF mouse = ToImage(to, area), foot = ProjectPointOnLine2D(FLine, mouse);
    const TPointF center = GetLine2DCenter(FLine);
    double turn = 0;
    ThxLine2D line = FLine;
    switch (mode) {
    case lmMoveNormal:
        // The way from the foot to the mouse is at right angles to the line, so the line moves
        // along its normal until it runs through the mouse.
        line = Shifted(FLine, double{mouse.X} - foot.X, double{mouse.Y} - foot.Y);
        break;
    case lmMove1:
    case lmMove2:
        // Follows the mouse in any direction: 30 canvas pixels at zoom 2 are 15 in the image.
        line = Shifted(FLine, (to.x() - from.x()) / area.Zoom, (to.y() - from.y()) / area.Zoom);
        break;
    case lmResize1:
        // The end goes to the foot, not to the mouse, so the line keeps its direction.
        line = MakeLine2D(foot, FLine.P2());
        break;
    case lmResize2:
        line = MakeLine2D(FLine.P1(), foot);
        break;
    default:
        // The turn that brings the held end into the direction of the mouse, seen from the centre.
        // For a level line from (0, 0) to (10, 0) held at end 1, a mouse at (5, -5) gives 90
        // degrees.
        turn = (mode == lmRotate1 ? AngleOf(mouse, center) : AngleOf(center, mouse))
               - AngleOf(FLine.P1(), FLine.P2());
        line = TransformLine2D(FLine, center, {std::cos(turn), std::sin(turn)});
    }
    const ThxPlane3D &picture = FParent.SlicePlane();
    // The picture is tested first, so a line that would leave it altogether does not touch the
    // slice.
    if (!LineIntersectsRect(line, {0, 0, picture.Width, picture.Height}) || !ChangePlane(mode, line, turn))
        return false;
    FLine = line;
    return true;
}

bool ThxLineMPR::ChangePlane(TLineMPRMode mode, const ThxLine2D &line, double turn)
{
    const ThxPlane3D &picture = FParent.SlicePlane();
    const auto toVolume = [&](TPointF point) { return PlanePointTo3D(picture, point); };
    // FLine is still the old line here, and the new one comes as an argument; the changes below
    // are worked out from the two.
    const ThxPoint3D center = toVolume(GetLine2DCenter(FLine));
    switch (mode) {
    case lmResize1:
        return FSlice.ResizePlane(center, toVolume(FLine.P1()), toVolume(line.P1()));
    case lmResize2:
        return FSlice.ResizePlane(center, toVolume(FLine.P2()), toVolume(line.P2()));
    case lmRotate1:
    case lmRotate2:
        FSlice.RotatePlane(center, turn, picture);
        return true;
    default:
        // Moving shifts all points alike, so the way of one end stands for the whole plane.
        FSlice.Move((TVector3D(toVolume(line.P1())) - TVector3D(toVolume(FLine.P1()))).ToPoint3D());
        return true;
    }
}

void ThxLineMPR::Paint(QPainter &canvas, const TImageViewArea &area) const
{
    if (!Exists())
        return;
    constexpr QColor color(255, 140, 0);
    const QPen solid(color, 1);
    QPen dashed(color, 1);
    // The pattern counts in pen widths, here 1: 8 pixels drawn, 4 left out.
    dashed.setDashPattern({8, 4});
    // Leaves the solid pen set, on which the ellipse and the polygons after it rely.
    const auto dash = [&](QPointF from, QPointF to) {
        canvas.setPen(dashed);
        canvas.drawLine(from, to);
        canvas.setPen(solid);
    };
    canvas.save();
    canvas.setRenderHint(QPainter::Antialiasing);
    canvas.setBrush(Qt::NoBrush);

    constexpr double half = BorderSize / 2;
    const QPointF p1 = ToCanvas(FLine.P1(), area), p2 = ToCanvas(FLine.P2(), area);
    const TLineEnd ends[] = {{p1, p2}, {p2, p1}};
    for (const auto &[end, dir, rotate, move] : {ends[0], ends[1]}) {
        const QPointF across(-dir.y(), dir.x());
        // The arrow points outwards: its tip is 1 pixel from the end and its base 13.
        const QPointF apex = end + dir, base = apex + dir * (3 * half);
        canvas.setPen(solid);
        canvas.drawLine(end - across * half, end + across * half);
        canvas.drawPolygon(QPolygonF({apex, base - across * half, base + across * half}));
        // The dashes fill the gaps between the marks and stop at their outlines: with the circle
        // 40 from the end, this one runs from 36 to 13.
        dash(rotate - dir * half, base);
        canvas.drawEllipse(rotate, half, half);
        dash(rotate + dir * half, move - dir * (half + 1));
        const QPointF along = dir * (half + 1), beside = across * (half + 1);
        canvas.drawPolygon(QPolygonF({move - along, move + beside, move + along, move - beside}));
    }
    // Joins the inner corners of the two diamonds: from 77 to 323 on a line of 400.
    dash(ends[0].Move + ends[0].Dir * (half + 1), ends[1].Move + ends[1].Dir * (half + 1));
    canvas.restore();
}
