/*
 * Keeps a free outline or an ellipse on an image and writes the statistics of the pixels within
 * into its label. Both shapes store their points in the frame they were last placed in, and
 * convert them to the view for drawing and hit-testing or to image pixels for measuring. CalcValue
 * asks the shape for its pixel spans and remembers the image's change counters, so an unchanged
 * region is not measured twice. Whatever alters a shape has to call ShapeChanged, or the old text
 * stays.
 */
#include "measure/overlays/region_overlays.h"

#include "image_model/geometry/plane_geometry.h"
#include "image_model/image/isobr.h"
#include "measure/areas/region_statistics.h"
#include "measure/measuring_tools/tool_records.h"
#include "measure/overlays/overlay_canvas.h"
#include "platform/files/record_fields.h"
#include "platform/rounding.h"
#include "platform/text/locale_text.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace {

constexpr double Pi = std::numbers::pi;
const TOverlayFrame PictureFrame; // canvas pixels are those of the image

double Distance(QPointF a, QPointF b)
{
    return std::hypot(b.x() - a.x(), b.y() - a.y());
}

QPointF Turned(QPointF direction)
{
    return {-direction.y(), direction.x()};
}

TPointF PointOf(QPointF point)
{
    return MakePointF(point.x(), point.y());
}

} // namespace

// The counters alone do not tell images apart: another image with equal ones would keep the text
// of the previous one.
void TkivCustomRegion::AssignIsobr(TIsobr *value)
{
    TkivImageOverlay::AssignIsobr(value);
    ShapeChanged();
}

void TkivCustomRegion::CalcValue()
{
    if (!Isobr() || !FLabel)
        return;
    TIsobr &image = *Isobr();
    const TChanges now{image.PixelChanges(), image.ScaleChanges()};
    if (FCalculated == now)
        return;
    // Taken before BitsPtr is asked, and held until the statistics are done.
    const TImgRef pixels(image);
    if (!image.BitsPtr())
        return;
    const TRegionStatistics values = CalcRegionStatistics(image, PixelSpans(image));
    // The scales are in mm per pixel, and 100 mm² make 1 cm²: 5000 pixels of 0.2 by 0.2 give 200 /
    // 100 = 2.
    const double area = static_cast<double>(values.ValueCount) * image.ScaleX() * image.ScaleY() / 100;
    FLabel->Text = QStringLiteral("Dn: %1 SD: %2 Sq: %3")
                       .arg(WholeDigitsToStr(values.Density, 1), WholeDigitsToStr(values.PlotnSKO, 1),
                            WholeDigitsToStr(area, 3));
    // Noted only once the text is written; after the early return for lacking pixels the next call
    // tries again.
    FCalculated = now;
}

std::shared_ptr<TkivImageOverlay> TkivRegion::CloneImageOverlay() const
{
    return std::make_shared<TkivRegion>(*this);
}

std::vector<TPolygonRows::TSpan> TkivRegion::PixelSpans(const TIsobr &image) const
{
    // Measured in image pixels, so the zoom of the view has no influence on the values.
    return PixelsInOutline(FOutline.In(PictureFrame), {0, 0, image.Width(), image.Height()});
}

void TkivRegion::DrawShape(const TOverlayCanvas &canvas) const
{
    const std::vector<QPointF> points = FOutline.In(canvas.View());
    canvas.Outline(QPolygonF(points.begin(), points.end()));
    if (const auto link = LabelLink(canvas.View()))
        canvas.Mark(link->From);
}

void TkivRegion::ConvertShape(const TPixelMapping &mapping)
{
    FOutline.Convert(mapping);
    ShapeChanged();
}

// Only the inside counts, on whole pixels. No single point of the outline is reported, which fits
// the empty DragPoint.
TOverlayHit TkivRegion::HitShape(QPointF pos, const TOverlayFrame &view) const
{
    std::vector<TPoint> outline;
    for (const QPointF point : FOutline.In(view))
        outline.push_back({RoundTo(point.x()), RoundTo(point.y())});
    return {PointInPolygon(outline, {RoundTo(pos.x()), RoundTo(pos.y())}) ? opBody : opNone};
}

// The outline stays as fine as it was drawn, however small the view shows it.
void TkivRegion::MoveShape(QPointF delta, const TOverlayFrame &view)
{
    FOutline.MoveBy(delta, view);
    ShapeChanged();
}

void TkivRegion::LoadFromStream(TByteStream &stream, bool older)
{
    constexpr int pointSize = 8;
    // The corner written by SaveToStream is read only to get past it; the outline itself tells the
    // place.
    ReadOverlayPoint(stream, older);
    ReadOverlayFrame(stream, older, FOutline.Frame);
    FOutline.Points.resize(static_cast<std::size_t>(ReadItemCount(stream, pointSize)));
    for (TPointF &point : FOutline.Points)
        point = ReadOverlayPoint(stream, older);
    ReadLabel(stream);
}

// The corner takes the smallest x and the smallest y separately, possibly from different points,
// and lies 3 further out: 10.4 and 20.7 give 7 and 18. An empty outline writes a default point and
// a count of 0.
void TkivRegion::SaveToStream(TByteStream &stream) const
{
    constexpr float margin = 3;
    TPointF corner;
    if (!FOutline.Points.empty())
        corner = {std::round(std::ranges::min(FOutline.Points, {}, &TPointF::X).X) - margin,
                  std::round(std::ranges::min(FOutline.Points, {}, &TPointF::Y).Y) - margin};
    WriteOverlayPoint(stream, corner);
    WriteOverlayFrame(stream, FOutline.Frame);
    WriteValue<std::int32_t>(stream, static_cast<std::int32_t>(FOutline.Points.size()));
    for (const TPointF point : FOutline.Points)
        WriteOverlayPoint(stream, point);
    WriteLabel(stream);
}

std::shared_ptr<TkivImageOverlay> TkivRegionEllipse::CloneImageOverlay() const
{
    return std::make_shared<TkivRegionEllipse>(*this);
}

// The order is relied upon elsewhere: HitShape reports the index, DragPoint takes it, and index ^
// 1 is the opposite end. Ends of A at (0, 0) and (10, 0) with a half B of 3 give (5, 3) and (5,
// -3). If the ends of A coincide there is no direction, and all four points fall together.
std::vector<QPointF> TkivRegionEllipse::LinkPoints(const TOverlayFrame &view) const
{
    std::vector<QPointF> ends = FAxisA.In(view);
    const double length = Distance(ends[0], ends[1]), half = FAxisB * view.Zoom / FAxisA.Frame.Zoom;
    const QPointF middle = (ends[0] + ends[1]) / 2;
    const QPointF across = length > 0 ? Turned(ends[1] - ends[0]) * (half / length) : QPointF();
    ends.push_back(middle + across);
    ends.push_back(middle - across);
    return ends;
}

// OfAxes puts the longer axis first, so AxisA of the result may well be the axis whose half length
// is FAxisB.
TEllipseData TkivRegionEllipse::Ellipse(const TOverlayFrame &view) const
{
    const std::vector<QPointF> ends = LinkPoints(view);
    return TEllipseData::OfAxes(ends[0], ends[1], ends[2], ends[3]);
}

std::vector<TPolygonRows::TSpan> TkivRegionEllipse::PixelSpans(const TIsobr &image) const
{
    return Ellipse(PictureFrame).Spans({0, 0, image.Width(), image.Height()}, true);
}

void TkivRegionEllipse::DrawShape(const TOverlayCanvas &canvas) const
{
    const TEllipseData ellipse = Ellipse(canvas.View());
    // Steps of about 2 pixels along the major radius, but at least one degree: a half axis of 20
    // gives 5.7 degrees. The lower bound of 6 keeps small ellipses round and the argument of asin
    // below 1.
    const double step = std::max(std::asin(2 / std::max(ellipse.AxisA, 6.0)), Pi / 180);
    QPolygonF outline;
    for (double t = 0; t <= 2 * Pi; t += step)
        outline << ellipse.At(t);
    canvas.Outline(outline);
    for (const QPointF end : LinkPoints(canvas.View()))
        canvas.Mark(end);
}

void TkivRegionEllipse::ConvertShape(const TPixelMapping &mapping)
{
    FAxisA.Convert(mapping);
    ShapeChanged();
}

TOverlayHit TkivRegionEllipse::HitShape(QPointF pos, const TOverlayFrame &view) const
{
    const TEllipseData ellipse = Ellipse(view);
    // A half minor axis of 40 gives a reach of 4. The ends are tested before the body, as they lie
    // on its border and could otherwise not be grabbed.
    const double reach = std::clamp(ellipse.AxisB / 10, 2.0, 6.0);
    const std::vector<QPointF> ends = LinkPoints(view);
    for (int i = 0; i < static_cast<int>(ends.size()); ++i)
        if (std::abs(pos.x() - ends[i].x()) <= reach && std::abs(pos.y() - ends[i].y()) <= reach)
            return {opPoint, i};
    // Beyond an end of the major axis the sum grows by 2 for each pixel, so there the body reaches
    // out by just under the reach: with a half axis of 50 and a reach of 4, a point 53 from the
    // centre has 106 < 108 and hits.
    return {ellipse.FociDistance(pos) - 2 * reach < 2 * ellipse.AxisA ? opBody : opNone};
}

void TkivRegionEllipse::MoveShape(QPointF delta, const TOverlayFrame &view)
{
    // Has to precede MoveTo, as the factor needs the zoom of the frame the axis has until then.
    FAxisB *= view.Zoom / FAxisA.Frame.Zoom;
    FAxisA.MoveTo(view);
    FAxisA.MoveBy(delta, view);
    ShapeChanged();
}

// The opposite end stays, and the other axis keeps its length.
void TkivRegionEllipse::DragPoint(int point, QPointF from, QPointF to, const TOverlayFrame &view)
{
    std::vector<QPointF> ends = LinkPoints(view);
    ends[point] += to - from;
    // Measured after the end has moved: the dragged axis has its new length, the other one still
    // its old.
    const double halfA = Distance(ends[0], ends[1]) / 2, halfB = Distance(ends[2], ends[3]) / 2;
    FAxisB = halfB;
    // A is laid anew across the middle of the dragged B. With B from (0, 5) to (0, -5) and a half
    // A of 10 its ends become (-10, 0) and (10, 0), from which LinkPoints gets B in the same
    // order, so the index under the mouse stays valid. A B without length has no direction, and A
    // is laid level.
    if (point >= 2) {
        const QPointF middle = (ends[2] + ends[3]) / 2;
        const QPointF across =
            halfB > 0 ? Turned(ends[2] - ends[3]) * (halfA / (2 * halfB)) : QPointF(halfA, 0);
        ends[0] = middle + across;
        ends[1] = middle - across;
    }
    FAxisA = {view, {PointOf(ends[0]), PointOf(ends[1])}};
    ShapeChanged();
    // The text must be up to date before the label is placed, since its width enters into the
    // position.
    CalcValue();
    if (FLabel && !FLabelMoved)
        PlaceLabel(view);
}

// Above the topmost end, on its outer side.
void TkivRegionEllipse::PlaceLabel(const TOverlayFrame &view)
{
    constexpr double distance = 3;
    const std::vector<QPointF> ends = LinkPoints(view);
    const auto top = std::ranges::min_element(ends, {}, [](QPointF end) { return end.y(); }) - ends.begin();
    // Flipping the lowest bit pairs 0 with 1 and 2 with 3, the two ends of one axis.
    const QPointF anchor = ends[top], other = ends[top ^ 1];
    const QRectF label = FLabel->Rect(view);
    FLabel->PlaceAt({anchor.x() < other.x() ? anchor.x() - label.width() - distance : anchor.x() + distance,
                     anchor.y() - label.height() - distance},
                    view);
}

void TkivRegionEllipse::LoadFromStream(TByteStream &stream, bool older)
{
    ReadOverlayPoint(stream, older);
    ReadOverlayFrame(stream, older, FAxisA.Frame);
    for (TPointF &end : FAxisA.Points)
        end = ReadOverlayPoint(stream, older);
    FAxisB = ReadValue<double>(stream);
    // Written as a negated range so that NaN, which fails each comparison, is refused too. Zero is
    // accepted.
    if (!(FAxisB >= 0 && FAxisB < 1e7))
        RaiseDamagedTool();
    ReadLabel(stream);
}

void TkivRegionEllipse::SaveToStream(TByteStream &stream) const
{
    constexpr double margin = 10;
    const TEllipseData e = Ellipse(FAxisA.Frame);
    // Half the extents of the tilted ellipse. Level half axes of 10 and 5 around (100, 50) give 10
    // and 5, and with the margin the corner (80, 35).
    const double width = std::hypot(e.AxisA * e.CosAngleAxisA, e.AxisB * e.SinAngleAxisA);
    const double height = std::hypot(e.AxisA * e.SinAngleAxisA, e.AxisB * e.CosAngleAxisA);
    WriteOverlayPoint(
        stream, PointOf({std::round(e.CenterX - width - margin), std::round(e.CenterY - height - margin)}));
    WriteOverlayFrame(stream, FAxisA.Frame);
    for (const TPointF end : FAxisA.Points)
        WriteOverlayPoint(stream, end);
    WriteValue<double>(stream, FAxisB);
    WriteLabel(stream);
}
