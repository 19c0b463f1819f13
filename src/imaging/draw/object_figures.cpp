/*
 * Draws a draw object in the shape that belongs to its kind, made up of straight lines and texts
 * except for ldmiVitexObject, which draws itself on the painter. DrawFigure first handles the
 * kinds whose number of points varies, then lets the others pass only with exactly two. Helpers
 * such as DrawArrow and DrawHeightMarker read points 0 and 1 unchecked and rely on that. Sizes,
 * pens and labels differ between paper and screen, and some shapes are left out on certain
 * targets.
 */
#include "imaging/draw/object_painter.h"

#include "imaging/dicom_image.h"
#include "imaging/draw/vitex_object.h"
#include "imaging/geometry/plane_geometry.h"
#include "platform/canvas.h"
#include "platform/rounding.h"
#include "platform/text/code_page.h"

#include <cmath>
#include <numbers>

// With a tick across each end.
void TObjectPainter::DrawRuler(int from, int to) const
{
    constexpr int tickLength = 9;
    const TPoint a = At(from), b = At(to);
    Line(a, b);
    const double dx = b.X - a.X, dy = b.Y - a.Y, length = std::hypot(dx, dy);
    // Ends on the same pixel give no direction for the ticks, and the division below would be by
    // zero.
    if (length == 0)
        return;
    // The ruler's direction, turned by a quarter and made nine pixels long: from (0, 0) to (30,
    // 40) this is (-7, 5), and each tick reaches that far to both sides of its end.
    const int x = TruncTo(-dy / length * tickLength), y = TruncTo(dx / length * tickLength);
    for (const TPoint end : {a, b})
        Line(Moved(end, -x, -y), Moved(end, x, y));
}

void TObjectPainter::DrawHeightMarker() const
{
    const QPen pen = FIsCanvas ? QPen(Qt::blue) : FPen;
    // Starting 10 pixels right of the box keeps the marker clear of the ruler, whichever way that
    // slants.
    const int x = Box().Right;
    for (const int y : {At(0).Y, At(1).Y}) {
        Line({x + 10, y}, {x + 20, y}, pen);
        Line({x + 11, y - 4}, {x + 19, y + 4}, pen);
    }
    Line({x + 15, At(0).Y}, {x + 15, At(1).Y}, pen);
}

void TObjectPainter::DrawWidthMarker() const
{
    const QPen pen = FIsCanvas ? QPen(Qt::blue) : FPen;
    // The same marker laid flat below the box: an end at x = 100 gets a short upright line there
    // and a slanted stroke from 96 to 104.
    const int y = Box().Bottom;
    for (const int x : {At(0).X, At(1).X}) {
        Line({x, y + 10}, {x, y + 20}, pen);
        Line({x - 4, y + 11}, {x + 4, y + 19}, pen);
    }
    Line({At(0).X, y + 15}, {At(1).X, y + 15}, pen);
}

void TObjectPainter::Cross(TPoint at) const
{
    Line(Moved(at, -HandleSize, 0), Moved(at, HandleSize, 0));
    Line(Moved(at, 0, -HandleSize), Moved(at, 0, HandleSize));
}

void TObjectPainter::DrawAngle() const
{
    // With two points only the first arm exists, drawn in red; the third point makes the second
    // one the corner.
    if (FObject.GetCount() == 2)
        Line(At(0), At(1), QPen(Qt::red));
    if (FObject.GetCount() != 3)
        return;
    Polyline(0, 2);
    const TPoint corner = At(1);
    const auto near = [&](TPoint end) {
        // A tenth of the way along each arm, so the mark grows with the angle's arms. Whole
        // numbers are cut: from a corner at 100 towards 195 it is 109.
        return TPoint{corner.X + (end.X - corner.X) / 10, corner.Y + (end.Y - corner.Y) / 10};
    };
    Line(near(At(0)), near(At(2)));
}

void TObjectPainter::DrawCross() const
{
    if (FObject.GetCount() < 2)
        return;
    DrawRuler(0, 1);
    Text(At(FIsCanvas ? 0 : 1), "L1");
    // The second ruler needs both its ends; with three points only the first is shown.
    if (FObject.GetCount() == 4) {
        DrawRuler(2, 3);
        Text(At(2), "L2");
    }
}

void TObjectPainter::DrawArrow() const
{
    const TPoint tail = At(0), head = At(1);
    Line(tail, head);
    // Seen from the head towards the tail, so that the two strokes lean back along the shaft. If
    // both ends coincide the angle is 0 and they point to the right.
    const double along = std::atan2(tail.Y - head.Y, tail.X - head.X);
    // Length and spread together put the strokes' ends 20 pixels back and 5 aside on paper (20² +
    // 5² = 425), and 33 back and 5.5 aside elsewhere (33² + 5.5² = 1119.25).
    const double length = std::sqrt(FIsCanvas ? 425 : 1119.25),
                 spread = std::atan(FIsCanvas ? 0.25 : 1 / 6.0);
    for (const double angle : {along - spread, along + spread})
        Line(head, Moved(head, TruncTo(length * std::cos(angle)), TruncTo(length * std::sin(angle))));
    Cross(tail);
    Label(tail, FromAnsi(FObject.UserText));
}

void TObjectPainter::DrawCircle() const
{
    constexpr double step = 0.2;
    const TPoint center = Center();
    // The longer side decides, so in a box of 40 by 20 the radius is 20 and the circle leaves the
    // box above and below.
    const int radius = std::max(Box().Width() / 2, Box().Height() / 2);
    const auto at = [&](double angle) {
        return Moved(center, TruncTo(radius * std::cos(angle)), TruncTo(radius * std::sin(angle)));
    };
    TPoint last = at(-std::numbers::pi);
    for (double angle = step - std::numbers::pi; angle < std::numbers::pi; angle += step) {
        Line(last, at(angle));
        last = at(angle);
    }
    // A full turn is no multiple of 0.2: after 31 strokes a small gap is left, which this shorter
    // one closes.
    Line(last, at(-std::numbers::pi));
}

// Through the ends of its axes, which may lie at any angle.
void TObjectPainter::DrawEllipse() const
{
    constexpr int corners = 72;
    // Points 0 and 1 end one axis, 2 and 3 the other. All four are needed, so DrawFigure asks
    // IsEllipse first.
    const TPoint a = At(0), b = At(1), c = At(2), d = At(3);
    const auto at = [&](int corner) {
        const double angle = 2 * std::numbers::pi * corner / corners;
        // Halved because they multiply whole axes: at corner 0 the middle plus half of a to b is b
        // itself.
        const double along = std::cos(angle) / 2, across = std::sin(angle) / 2;
        return TPoint{RoundTo((a.X + b.X) / 2.0 + along * (b.X - a.X) + across * (d.X - c.X)),
                      RoundTo((a.Y + b.Y) / 2.0 + along * (b.Y - a.Y) + across * (d.Y - c.Y))};
    };
    for (int i = 0; i < corners; ++i)
        Line(at(i), at(i + 1));
}

// The letters are as high as the box allows; only other programs write several lines.
void TObjectPainter::DrawTextBox() const
{
    constexpr int border = 4;
    const QStringList lines = LinesOf(FObject.UserText);
    const int height = Box().Height() / std::max(1, static_cast<int>(lines.size()));
    // A box of 100 with two lines leaves 50 for each and letters of 46. Lower boxes keep the
    // current font, and the target's height bounds the letters when the box is much larger than
    // the picture.
    if (!FIsCanvas && height > border)
        FTarget.SetFont(FontByCellHeight(OverlayFontOfSize(FObject.Font, 1).family(),
                                         std::min(height, FTarget.Height) - border));
    TPoint place{Box().Left, Box().Top};
    for (const QString &line : lines) {
        if (FIsCanvas) {
            Label(place, line);
        } else {
            FTarget.Text(place.X, place.Y, line, FObject.Font.Color);
            if (FTarget.Kind != dtBitmap16)
                FTarget.Text(place.X + 1, place.Y + 1, line, Qt::white);
        }
        place.Y += std::max(height, FTarget.TextHeight());
    }
    // The font belongs to the target, so the usual one is put back for whatever is drawn next.
    FTarget.SetFont(OverlayFontOfSize(FObject.Font, FFontSize));
}

void TObjectPainter::DrawRectLabel() const
{
    // Taken from the object's own points, not from the screen, so zooming leaves the numbers
    // alone. On paper 30 by 20 reads "W30,H20,W/H1.50"; elsewhere the sides are multiplied by the
    // pixel spacing.
    const double width = std::abs(double{FObject.Point(0).X} - FObject.Point(1).X);
    const double height = std::abs(double{FObject.Point(0).Y} - FObject.Point(1).Y);
    QString text =
        FIsCanvas ? QString("W%1,H%2").arg(QString::number(RoundTo(width)), QString::number(RoundTo(height)))
                  : QString("W %1,H %2")
                        .arg(QString::number(width * FImage.PixelSpacingX(), 'f', 6),
                             QString::number(height * FImage.PixelSpacingY(), 'f', 6));
    // A flat rectangle has no ratio, as its height would be the divisor.
    if (height > 0)
        text += ",W/H" + QString::number(width / height, 'f', 2);
    Text({Box().Left, Box().Top}, text);
}

void TObjectPainter::DrawPerpendicular() const
{
    constexpr int reach = 20;
    if (FTarget.Kind != dtBitmap32 || FObject.GetCount() != 1)
        return;
    const QPen pen(Qt::red);
    const TPoint p = At(0);
    for (const int y : {p.Y - 1, p.Y})
        Line({0, y}, {FTarget.Width, y}, pen);
    Line({p.X, 0}, {p.X, FTarget.Height}, pen);
    Rectangle({p.X - reach, p.Y - reach, p.X + reach, p.Y + reach}, pen);
}

void TObjectPainter::DrawReferenceLine() const
{
    const TPoint from = At(0), to = At(1);
    QPen pen = FPen;
    pen.setColor(Qt::black);
    // The solid black line goes first and the coloured dashes over it, so the gaps show black; in
    // the other order the dashes would be hidden.
    FTarget.Line(from, to, pen);
    pen.setColor(FPen.color());
    pen.setDashPattern({2, 4});
    FTarget.Line(from, to, pen);

    constexpr int distance = 10;
    const QString label = FromAnsi(FObject.UserText);
    // Odd numbers stand at the first end and even ones at the second, as does a text that is no
    // number, since toInt then gives 0.
    const TPoint end = label.trimmed().toInt() % 2 != 0 ? from : to;
    const bool isFlat = to.X - from.X >= to.Y - from.Y;
    FTarget.Text(end.X - (isFlat ? 0 : distance), end.Y - (isFlat ? distance : 0), label, Qt::red);
}

void TObjectPainter::DrawContours() const
{
    // PloyID is the index of the last point of the first contour; below zero there is only one
    // contour.
    const int count = FObject.GetCount(), last = FObject.PloyID;
    if (FTarget.Kind != dtBitmap32)
        return;
    if (last < 0) {
        Polyline(0, count - 1);
        return;
    }
    Polyline(0, last);
    // The second contour needs three points or more: with last = 6 it takes a count of 10 to go
    // on, and its points are 7, 8 and 9.
    if (last + 3 >= count)
        return;
    Polyline(last + 1, count - 1);
    for (int i = 0; i < count; ++i) {
        const TVec2D point{double(At(i).X), double(At(i).Y)};
        const bool isFirst = i <= last;
        // Starting with the point itself gives a line without length if the other contour has no
        // segment.
        TVec2D nearest = point;
        double best = HUGE_VAL;
        // Runs over the segments of the other contour only, each from k to k + 1. With last = 6
        // and a count of 10, point 3 is measured against 7-8 and 8-9, point 8 against 0-1 up to
        // 5-6.
        for (int k = isFirst ? last + 1 : 0; k < (isFirst ? count - 1 : last); ++k) {
            const TPoint a = At(k), b = At(k + 1);
            TVec2D found;
            double place;
            const double distance = DistancePointToSegment2D(
                point, {{double(a.X), double(a.Y)}, {double(b.X), double(b.Y)}}, found, place);
            if (distance < best) {
                best = distance;
                nearest = found;
            }
        }
        Line(At(i), {TruncTo(nearest.x), TruncTo(nearest.y)}, QPen(Qt::red));
    }
}

void TObjectPainter::DrawFigure()
{
    const int count = FObject.GetCount();
    const TLeaderMouserInspect kind = FObject.Kind();
    switch (kind) {
    case ldmiPoly:
        Polyline(0, count - 1);
        if (count == 1)
            Cross(At(0));
        return;
    case ldmiCycle:
        if (FObject.IsEllipse())
            DrawEllipse();
        return;
    case ldmiPolyonA:
    case ldmiPolyonV:
        if (count < 2)
            return;
        Polyline(0, count - 1);
        Line(At(count - 1), At(0));
        Text(At(0), "A");
        Text(At(count - 1), "B");
        return;
    case ldmiAngle:
        DrawAngle();
        return;
    case ldmiCross:
        DrawCross();
        return;
    case ldmiPerpendicularityLine:
        DrawPerpendicular();
        return;
    case ldmiCAPoly:
        DrawContours();
        return;
    case ldmiVitexObject:
        // Needs a real painter, so nothing appears on a target whose Canvas() is null.
        if (FObject.VitexObject && FTarget.Canvas())
            FObject.VitexObject->DrawTo(*FTarget.Canvas());
        return;
    default:
        break;
    }

    // Half-finished objects stop here; every figure below may count on points 0 and 1.
    if (count != 2)
        return;
    switch (kind) {
    case ldmiRulerCalc:
        DrawRuler(0, 1);
        if (!FObject.UserText.empty())
            Text(Moved(At(0), 0, FTarget.TextHeight()), "=" + FromAnsi(FObject.UserText));
        break;
    case ldmiRuler:
    case ldmiRulerVer:
    case ldmiRulerHiz:
    case ldmiRulerVerHiz:
        DrawRuler(0, 1);
        if (kind == ldmiRulerVer || kind == ldmiRulerVerHiz)
            DrawHeightMarker();
        if (kind == ldmiRulerHiz || kind == ldmiRulerVerHiz)
            DrawWidthMarker();
        break;
    case ldmiArrow:
        DrawArrow();
        break;
    case ldmiROI_Cycle:
        if (FTarget.Kind != dtBitmap16)
            DrawCircle();
        break;
    case ldmiROI_Rect:
        Rectangle(Box(), FPen);
        break;
    case ldmiText:
        DrawTextBox();
        break;
    case ldmiRect:
    case ldmiSelectRect:
        Rectangle(Box(), FPen);
        DrawRectLabel();
        break;
    case ldmiReferenceLine:
        if (FIsCanvas)
            Rectangle(Box(), FPen);
        else
            DrawReferenceLine();
        break;
    default:
        break;
    }
}
