/*
 * Maps points between image, canvas, print and zoomed-image coordinates, and picks the label
 * corner for a link line. The functions hold no state; each is a scale with an offset before or
 * after it, and they differ in the order of the two. Those that divide by a zoom or scale need it
 * to be non-zero. Integer results are rounded once, at the end.
 */
#include "image_model/geometry/view_area.h"

#include "platform/rounding.h"

#include <cstdlib>

namespace {

double Square(double value)
{
    return value * value;
}

} // namespace

TPointF ImageToCanvasPoint(TPointF point, const TImageViewArea &area, float zoom)
{
    return {point.X * zoom + area.ImageViewPos.X, point.Y * zoom + area.ImageViewPos.Y};
}

TPointF CanvasToImagePoint(TPointF point, const TImageViewArea &area, float zoom)
{
    return {(point.X - area.ImageViewPos.X) / zoom, (point.Y - area.ImageViewPos.Y) / zoom};
}

TPointF ImageToPrintPoint(TPointF point, const TImageViewArea &area, float zoom, float ofsX, float ofsY,
                          float mxprn, float myprn)
{
    // The printer scale also applies to ImageViewPos, while ofsX and ofsY are added unscaled in
    // printer units.
    const TPointF canvas = ImageToCanvasPoint(point, area, zoom);
    return {canvas.X * mxprn + ofsX, canvas.Y * myprn + ofsY};
}

TPointF CanvasToImagePosF(TPointF point, const TImageCanvasPos &pos, double zoom)
{
    // The mapping runs backwards here, so ImageDestPos is the origin to subtract and
    // ImageSourcePos the offset to add.
    return UnscalePointFromOrigin(point, pos.ImageDestPos, pos.ImageSourcePos, zoom);
}

TPoint ShiftZoomPointPos(TPoint point, const TImageCanvasPos &pos, double zoom)
{
    return ShiftZoomPoint(point, pos.ImageSourcePos, pos.ImageDestPos, zoom);
}

TPoint ShiftZoomPoint(TPoint point, TPointF origin, TPointF offset, double zoom)
{
    // This equals the image point times zoom. With source 10, destination 5 and zoom 2, canvas 25
    // shows image point 20, and 10 x 2 + 25 - 5 = 40.
    return {RoundTo<int>(origin.X * zoom + point.X - offset.X),
            RoundTo<int>(origin.Y * zoom + point.Y - offset.Y)};
}

TPointF ZoomPointInRect(TPointF origin, TPointF point, const TRectF &rect, double zoom)
{
    return MakePointF(point.X * zoom + origin.X - rect.Left, point.Y * zoom + origin.Y - rect.Top);
}

TPointF RescalePoint(TPoint point, TPointF offset1, TPointF offset2, double scale, double zoom)
{
    // Undoes zoom, subtracts offset1, then applies scale and offset2: 30 at zoom 2 with offset1 5,
    // scale 4 and offset2 1 gives (15 - 5) x 4 + 1 = 41.
    return MakePointF(point.X * scale / zoom - offset1.X * scale + offset2.X,
                      point.Y * scale / zoom - offset1.Y * scale + offset2.Y);
}

// UnscalePointFromOrigin undoes this when given the same arguments in the same places: its origin
// is the offset here and its offset the origin. Keep both parameter orders in step, since the
// types would not reveal a swap.
TPointF ScalePointFromOrigin(TPointF point, TPointF offset, TPointF origin, double scale)
{
    return MakePointF((double{point.X} - origin.X) * scale + offset.X,
                      (double{point.Y} - origin.Y) * scale + offset.Y);
}

TPointF UnscalePointFromOrigin(TPointF point, TPointF origin, TPointF offset, double scale)
{
    return MakePointF((double{point.X} - origin.X) / scale + offset.X,
                      (double{point.Y} - origin.Y) / scale + offset.Y);
}

ThxLine2D ScaleLineFromOrigin(const ThxLine2D &line, TPointF offset, TPointF origin, double scale)
{
    return MakeLine2D(ScalePointFromOrigin(line.P1(), offset, origin, scale),
                      ScalePointFromOrigin(line.P2(), offset, origin, scale));
}

ThxLine2D UnscaleLineFromOrigin(const ThxLine2D &line, TPointF origin, TPointF offset, double scale)
{
    return MakeLine2D(UnscalePointFromOrigin(line.P1(), origin, offset, scale),
                      UnscalePointFromOrigin(line.P2(), origin, offset, scale));
}

TPointF PointToPointF(TPoint point)
{
    return MakePointF(point.X, point.Y);
}

TPoint PointFToPoint(TPointF point)
{
    return {RoundTo<int>(point.X), RoundTo<int>(point.Y)};
}

TRect RectFToRect(const TRectF &rect)
{
    // Each edge is rounded by itself, so the size can change: 0.4 to 1.6 becomes 0 to 2.
    return {RoundTo(rect.Left), RoundTo(rect.Top), RoundTo(rect.Right), RoundTo(rect.Bottom)};
}

TPointF OffsetPointF(TPoint point, TPointF delta)
{
    return {point.X + delta.X, point.Y + delta.Y};
}

std::array<TLabelCorner, 4> LabelCorners(const TRect &label)
{
    // Each corner carries its angle because this order differs from that of the enumeration; an
    // index must not be cast to TLabelLinkAngle.
    return {{{{label.Left, label.Top}, laLeftTop},
             {{label.Right, label.Top}, laRightTop},
             {{label.Right, label.Bottom}, laRightBottom},
             {{label.Left, label.Bottom}, laLeftBottom}}};
}

TLabelLinkAngle FindLabelLinkCorner(std::span<const TPointF> points, const TRect &label, int &pointIndex,
                                    const TImageViewArea &area)
{
    const auto corners = LabelCorners(label);
    TLabelLinkAngle nearest = laLeftBottom;
    // This is 2^31 as a squared distance, so pairs more than about 46340 canvas pixels apart do
    // not count.
    double best = 2147483648.0;
    for (std::size_t i = 0; i < points.size(); ++i) {
        const TPointF canvas = ImageToCanvasPoint(points[i], area, static_cast<float>(area.Zoom));
        for (const auto &[corner, angle] : corners) {
            const double distance = Square(double{canvas.X} - corner.X) + Square(double{canvas.Y} - corner.Y);
            // On a tie the earlier point, and within a point the earlier corner, stays.
            if (distance >= best)
                continue;
            best = distance;
            pointIndex = static_cast<int>(i);
            nearest = angle;
        }
    }
    return nearest;
}

int ScaleByThousands(int value, int delta)
{
    // 2500 with delta 3 gives 6 and -3200 gives 9. Below 1000 the quotient is 0, and the lower
    // limit of 1 keeps the drag moving.
    return delta * std::max(1, std::abs(value / 1000));
}
