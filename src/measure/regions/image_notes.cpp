/*
 * Measures, draws and stores notes on an image: a line with its length, an angle and an arrow with
 * a caption. Points are kept as whole numbers at the zoom they were set with; the canvas places
 * them by that zoom, and Length divides it out again. Each Draw collects its strokes in one path
 * and then adds the text. Saving and loading have to keep the same order of fields.
 */
#include "measure/regions/image_notes.h"

#include "image_model/image/isobr.h"
#include "measure/measuring_tools/measuring_tool.h"
#include "measure/regions/ismer_canvas.h"
#include "platform/files/record_fields.h"
#include "platform/rounding.h"
#include "platform/text/locale_text.h"
#include "platform/text/string_fields.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace {

constexpr double Pi = std::numbers::pi;

void AddLine(QPainterPath &path, QPointF a, QPointF b)
{
    path.moveTo(a);
    path.lineTo(b);
}

// Width and height are the arms on either side, so the cross is twice as wide and as high.
void AddCross(QPainterPath &path, QPointF center, double width, double height)
{
    AddLine(path, center - QPointF(width, 0), center + QPointF(width, 0));
    AddLine(path, center - QPointF(0, height), center + QPointF(0, height));
}

// Clockwise, as y grows downwards.
double Direction(QPointF from, QPointF to)
{
    return std::atan2(to.y() - from.y(), to.x() - from.x());
}

// The arc within the angle at the vertex.
void AddArc(QPainterPath &path, QPointF vertex, QPointF end1, QPointF end2, double radius)
{
    constexpr double degrees = 180 / Pi;
    const double start = Direction(vertex, end1);
    // Brought to within half a turn either way, so the arc takes the short side: from 170 to -170
    // degrees the difference of -340 becomes 20.
    const double sweep = std::remainder(Direction(vertex, end2) - start, 2 * Pi);
    const QRectF circle(vertex - QPointF(radius, radius), QSizeF(2 * radius, 2 * radius));
    // Qt counts degrees anticlockwise, while Direction runs clockwise on the screen, hence the
    // minus signs.
    path.arcMoveTo(circle, -start * degrees);
    path.arcTo(circle, -start * degrees, -sweep * degrees);
}

} // namespace

double TIsmerLine::Length() const
{
    // The factor 1.0 makes the subtraction one of doubles, which cannot overflow like that of
    // integers.
    const double dx = 1.0 * FT2.X - FT1.X, dy = 1.0 * FT2.Y - FT1.Y;
    // Each direction has its own scale, so they are applied before the root: 30 and 40 at a scale
    // of 0.5 and a zoom of 2 give 25 / 2 = 12.5. Without an image the length is 0.
    return FIsobr ? std::hypot(FIsobr->ScaleX() * dx, FIsobr->ScaleY() * dy) / FUvelith : 0;
}

void TIsmerLine::Draw(const TIsmerCanvas &canvas) const
{
    const QPoint end1 = canvas.Place(FT1, FUvelith), end2 = canvas.Place(FT2, FUvelith);
    QPainterPath path;
    AddCross(path, end1, canvas.CrossWidth(), canvas.CrossHeight());
    AddCross(path, end2, canvas.CrossWidth(), canvas.CrossHeight());
    AddLine(path, end1, end2);
    canvas.DrawPath(path, Qt::green);
    canvas.DrawTextAtEnd(end1, end2,
                         WholeDigitsToStr(Length(), 3) + (FIsobr && !FIsobr->Calibrated() ? "pix" : ""));
}

void TStoredPoints::Convert(const TPixelMapping &mapping)
{
    const TStoredMove moved(mapping, FUvelith);
    for (TPoint *point : {&FT1, &FT2})
        *point = moved(*point);
}

void TStoredPoints::LoadFromStream(TByteStream &stream)
{
    FT1 = ReadStoredPoint(stream);
    FT2 = ReadStoredPoint(stream);
    FUvelith = ReadStoredZoom(stream);
}

void TStoredPoints::SaveToStream(TByteStream &stream) const
{
    WriteStoredPoint(stream, FT1);
    WriteStoredPoint(stream, FT2);
    WriteValue<double>(stream, FUvelith);
}

double TIsmerUgol::Ugol() const
{
    // Pixels need not be square, so heights are brought to the unit of the widths. With an aspect
    // of 2 the sides (10, 0) and (10, 10) enclose 63.4 degrees instead of 45. The zoom cancels out
    // in the quotient.
    const double aspect = PixelAspect(FIsobr);
    const double x1 = 1.0 * FT1.X - FT0.X, y1 = (1.0 * FT1.Y - FT0.Y) * aspect;
    const double x2 = 1.0 * FT2.X - FT0.X, y2 = (1.0 * FT2.Y - FT0.Y) * aspect;
    const double lengths = std::hypot(x1, y1) * std::hypot(x2, y2);
    // Rounding can push the cosine slightly past 1, where acos gives NaN. A side without length
    // has no direction, and the angle is 0.
    return lengths > 0 ? std::acos(std::clamp((x1 * x2 + y1 * y2) / lengths, -1.0, 1.0)) * 180 / Pi : 0;
}

void TIsmerUgol::Draw(const TIsmerCanvas &canvas) const
{
    const QPoint vertex = canvas.Place(FT0, FUvelith);
    const QPoint end1 = canvas.Place(FT1, FUvelith), end2 = canvas.Place(FT2, FUvelith);
    const double width = RoundEven(canvas.CrossWidth()), height = RoundEven(canvas.CrossHeight());
    QPainterPath path;
    AddCross(path, end1, width, height);
    AddCross(path, end2, width, height);
    AddLine(path, end1, vertex);
    // Continues from the vertex, where the line before ended, so both sides form one connected
    // stroke.
    path.lineTo(end2);
    // The radius is 10 pixels on the screen but follows the size of the crosses in print.
    AddArc(path, vertex, end1, end2, canvas.Printing() ? 8 * width : 10);
    canvas.DrawPath(path, Qt::cyan);
    canvas.DrawTextAtEnd(end1, end2, QString::number(RoundEven(Ugol()), 'f', 0) + u'°');
}

void TIsmerUgol::Convert(const TPixelMapping &mapping)
{
    const TStoredMove moved(mapping, FUvelith);
    for (TPoint *point : {&FT0, &FT1, &FT2})
        *point = moved(*point);
}

void TIsmerUgol::LoadFromStream(TByteStream &stream)
{
    // The vertex stands between the two ends in the record, unlike in the order of the names.
    FT1 = ReadStoredPoint(stream);
    FT0 = ReadStoredPoint(stream);
    FT2 = ReadStoredPoint(stream);
    FUvelith = ReadStoredZoom(stream);
}

void TIsmerUgol::SaveToStream(TByteStream &stream) const
{
    WriteStoredPoint(stream, FT1);
    WriteStoredPoint(stream, FT0);
    WriteStoredPoint(stream, FT2);
    WriteValue<double>(stream, FUvelith);
}

void TInfoLabel::Draw(const TIsmerCanvas &canvas) const
{
    const QPoint tip = canvas.Place(FT1, FUvelith), tail = canvas.Place(FT2, FUvelith);
    const double direction = Direction(tip, tail), length = canvas.ArrowLength();
    QPainterPath path;
    // Direction runs from the tip to the tail, so both barbs lean back along the shaft, 30 degrees
    // to either side of it.
    for (const double barb : {direction + Pi / 6, direction - Pi / 6})
        AddLine(path, tip, (tip + length * QPointF(std::cos(barb), std::sin(barb))).toPoint());
    AddLine(path, tip, tail);
    canvas.DrawPath(path, Qt::cyan);
    canvas.DrawText(tail, FCaption);
}

void TInfoLabel::LoadFromStream(TByteStream &stream)
{
    // The points come first in the record; the caption can only be read after them.
    TStoredPoints::LoadFromStream(stream);
    FCaption = StreamReadStrAnsi(stream);
}

void TInfoLabel::SaveToStream(TByteStream &stream) const
{
    TStoredPoints::SaveToStream(stream);
    StreamWriteStrAnsi(stream, FCaption);
}
