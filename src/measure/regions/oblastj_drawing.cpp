/*
 * Draws a measured region in three ways: on the canvas together with its text, as a yellow outline
 * shifted by an offset, and fitted into a rectangle of a given size. Outline builds the shape for
 * all three; the caller hands it a mapping from region coordinates to target pixels. A polygon is
 * taken from FDataObl and an ellipse from FEllipseData, but an empty FDataObl means an empty path
 * for both. TextPos keeps its result in FTextPos, while a path is built anew on each call.
 */
#include "measure/regions/oblastj.h"

#include "image_model/study/study_item.h"
#include "measure/regions/ismer_canvas.h"
#include "platform/rounding.h"

#include <QPainter>

#include <algorithm>
#include <cmath>
#include <numbers>

namespace {

constexpr double Pi = std::numbers::pi, Degree = Pi / 180;

QPointF Rounded(QPointF point)
{
    return {RoundEven(point.x()), RoundEven(point.y())};
}

} // namespace

// The chords of an ellipse are some 2 pixels long.
QPainterPath TOblastj::Outline(const std::function<QPointF(QPointF)> &place, double stepRadius,
                               double smallestStep) const
{
    QPainterPath path;
    if (FDataObl.empty())
        return path;
    if (FTypeOblastj == toPieLine) {
        path.moveTo(Rounded(place(QPointF(FDataObl[0].X, FDataObl[0].Y))));
        for (const TPoint point : FDataObl)
            path.lineTo(Rounded(place(QPointF(point.X, point.Y))));
        path.closeSubpath();
        return path;
    }
    const auto at = [&](double t) { return Rounded(place(FEllipseData.At(t))); };
    // A chord of 2 pixels spans about asin(2 / stepRadius): 19.5 degrees for a radius of 6. The
    // radius must be at least 2, or asin has no result; the callers here pass no less than 4.
    const double step = std::max(std::asin(2 / stepRadius), smallestStep);
    path.moveTo(at(0));
    for (double t = step; t <= 2 * Pi; t += step)
        path.lineTo(at(t));
    path.closeSubpath();
    return path;
}

// The right end of the uppermost row inside, where the text stands. A polygon has it at its top
// in any case.
TPoint TOblastj::TextPos() const
{
    if (FTextPos)
        return *FTextPos;
    const TRect bounds = Bounds();
    TPoint pos{bounds.Left, bounds.Top};
    if (FTypeOblastj == toPieLine) {
        bool found = false;
        int row = 0;
        // The walk cannot be stopped from inside, so spans below the first row found are ignored.
        // Within that row the last span wins, which relies on spans coming from left to right.
        TPolygonRows(FDataObl).ForEachSpan({bounds.Left, bounds.Top, bounds.Right, bounds.Bottom},
                                           [&](const TPolygonRows::TSpan &span) {
                                               if (found && span.Y != row)
                                                   return;
                                               found = true;
                                               row = span.Y;
                                               pos.X = span.Right - 1;
                                           });
    } else {
        for (int y = bounds.Top; y < bounds.Bottom; ++y) {
            const TEllipseData::TChord chord = FEllipseData.Chord(y, false);
            if (!chord.Empty()) {
                // Right is exclusive: a chord from 10 to 15 has its last pixel at 14.
                pos = {chord.Right - 1, y};
                break;
            }
        }
    }
    FTextPos = std::make_unique<const TPoint>(pos);
    return pos;
}

void TOblastj::Draw(const TIsmerCanvas &canvas) const
{
    if (!FIsobr || FDataObl.empty())
        return;
    const auto place = [&](QPointF point) { return canvas.Place(point, FUvelith); };
    // The radius is measured in canvas pixels, so a zoomed ellipse gets more chords, until the
    // step reaches its lower limit of one degree at a radius of about 115.
    const double radius = FEllipseData.AxisA * canvas.Scale(FUvelith).width();
    canvas.DrawPath(Outline(place, std::max(radius, 6.0), Degree), ToQColor(FColor));

    constexpr int densitometry = 3; // the kind of study whose densities have a unit
    const IProtocolItem study = canvas.Printing() ? FIsobr->Protocol() : nullptr;
    // On the screen region 2 with a mean of 40 reads "2: 40". The study is asked for only when
    // printing, and may be null.
    const QString mean = QString::number(PlotnostjSredn());
    canvas.DrawTextAbove(canvas.Place(TextPos(), FUvelith),
                         study && study->ProtocolData().StudyType == densitometry
                             ? mean + QStringLiteral(" едH")
                             : QString::number(FNumberObl) + QStringLiteral(": ") + mean);
}

void TOblastj::DrawMoveObl(QPainter &painter, const TIsmerCanvas &canvas, int dtx, int dty) const
{
    const auto place = [&](QPointF point) { return canvas.Place(point, FUvelith) + QPointF(dtx, dty); };
    const double radius = FEllipseData.AxisB * canvas.Scale(FUvelith).width();
    painter.setPen(Qt::yellow);
    painter.setBrush(Qt::NoBrush);
    // With a smallest step of 0 the radius alone sets the number of chords. The minimum of 4
    // limits the step to 30 degrees.
    painter.drawPath(Outline(place, std::max(radius, 4.0), 0));
}

void TOblastj::StretchDraw(QPainter &canvas, int width, int height) const
{
    constexpr int margin = 3;
    const TRect bounds = Bounds();
    const double dx = 1.0 * bounds.Right - bounds.Left, dy = 1.0 * bounds.Bottom - bounds.Top;
    const int roomX = width - 2 * margin, roomY = height - 2 * margin;
    // An extent of 0 would divide by zero, so it counts as scale 1.
    const double scaleX = dx == 0 ? 1 : roomX / dx, scaleY = dy == 0 ? 1 : roomY / dy;
    const double scale = std::min(scaleX, scaleY);
    QPoint offset(margin, margin);
    // The axis with room to spare is centred. A region of 200 x 50 in a room of 100 x 50 has the
    // scales 0.5 and 1, is drawn 100 x 25 and moves down by (50 - 25) / 2 = 12.
    if (scaleX > scaleY)
        offset.rx() += (roomX - RoundTo(dx * scale)) / 2;
    else
        offset.ry() += (roomY - RoundTo(dy * scale)) / 2;
    const auto place = [&](QPointF point) {
        return Rounded((point - QPointF(bounds.Left, bounds.Top)) * scale) + offset;
    };
    canvas.setPen(ToQColor(FColor));
    canvas.setBrush(Qt::NoBrush);
    canvas.drawPath(Outline(place, std::max(FEllipseData.AxisB, 4.0), Degree));
}
