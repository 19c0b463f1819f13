/*
 * Implements the distance line and the arrow with a text, which is a line with another look and
 * another label. Both keep two points in FP; the line shows their distance, while the arrow shows
 * what the user typed. UpdateLabelAfterChange decides for each kind of change whether the label is
 * placed anew, carried along or linked again. When the release that completes an arrow has been
 * handled, MouseUp opens a text editor, whose answer arrives later through a callback that stores
 * the lines and reports whether they changed.
 */
#include "measure/measuring_tools/distance_line.h"

#include "measure/measuring_tools/tool_canvas.h"
#include "measure/measuring_tools/tool_records.h"
#include "platform/files/record_fields.h"
#include "platform/rounding.h"
#include "platform/text/locale_text.h"
#include "platform/text/string_fields.h"

#include <QPainter>

#include <algorithm>
#include <cmath>

namespace {

// The angle is in radians with Y downwards, and is taken as seen on the screen, so the pixel
// aspect is left out. Coinciding points give 0.
double ScreenDirection(TPointF from, TPointF to)
{
    return std::atan2(double{to.Y} - from.Y, double{to.X} - from.X);
}

void DrawEndCross(const TToolCanvas &canvas, QPointF end, QPointF along)
{
    // Takes a unit vector, so the size depends on the font alone: a height of 14 gives arms of 4
    // pixels to each side. The second arm is the first turned by a right angle.
    const QPointF arm = along * (canvas.FontHeight() / 3.5), across(-arm.y(), arm.x());
    canvas.CanvasLine(end - arm, end + arm);
    canvas.CanvasLine(end - across, end + across);
}

// The unit vector from a to b; none when they coincide.
std::optional<QPointF> UnitVector(QPointF a, QPointF b)
{
    const QPointF d = b - a;
    const double length = std::hypot(d.x(), d.y());
    return length > 0 ? std::optional(d / length) : std::nullopt;
}

} // namespace

QStringList ThxMeasuringLine::GetLabelText(int, const TMeasuringScale &scale)
{
    const double length = MeasuredLength(FP[0], FP[1], scale);
    // Points in one place give an empty list and so no text, not a length of zero.
    return length > 0 ? QStringList(FloatToStrFixed(length, 4, 0) + MeasureUnitCaption()) : QStringList();
}

std::vector<TToolLine> ThxMeasuringLine::Lines(int, const TMeasuringScale &) const
{
    // The count is ignored, as a line has just these two points.
    return {{FP[0], FP[1]}};
}

void ThxMeasuringLine::DrawPoints(const TToolCanvas &canvas, int) const
{
    const QPointF a = canvas.Place(FP[0]), b = canvas.Place(FP[1]);
    // The direction is taken after the points are placed on the canvas, so the crosses lie along
    // the line as it is drawn.
    if (const auto along = UnitVector(a, b)) {
        DrawEndCross(canvas, a, *along);
        DrawEndCross(canvas, b, *along);
    } else {
        // Without a direction the crosses cannot be turned, so a single mark shows the place.
        canvas.Mark(FP[0]);
    }
}

void ThxMeasuringLine::PlaceLabel(const TImageViewArea &area)
{
    // The link point is used without a test: a subclass must provide one for label 0.
    Label().PlaceLabel(*LabelLinkPoint(0), ScreenDirection(FP[0], FP[1]), ToolLabelDistanceCanvasDef(), area);
}

void ThxMeasuringLine::UpdateLabelAfterChange(TToolChange change, int index, TPointF delta,
                                              const TImageViewArea &area)
{
    switch (change) {
    case tcDrawn:
        // A finished line gets its label beside the first point, replacing the place that it had
        // during drawing.
        PlaceLabelBeside(FP[0], area);
        break;
    case tcPointMoved:
        MoveLabelWithPoint(index, delta);
        // A label that the user has moved keeps the place given by the step above; any other is
        // put back at its standard place.
        if (!Label().Moved)
            PlaceLabel(area);
        break;
    case tcDrawing:
        PlaceLabel(area);
        break;
    case tcLabelMoved:
        // The returned index is kept so that the label stays tied to that end of the line.
        FLabelLinkPointIndex = Label().RelinkLabel(FP, area);
        break;
    case tcToolMoved:
        break;
    }
}

void ThxMeasuringArrow::StartDrawing(TPointF startPoint, TPoint mousePos)
{
    ThxMeasuringLine::StartDrawing(startPoint, mousePos);
    // FP[0] is the tip, so the text is linked to FP[1]. Set after the base call, so that nothing
    // done there replaces it.
    FLabelLinkPointIndex = 1;
}

void ThxMeasuringArrow::DrawPoints(const TToolCanvas &canvas, int) const
{
    canvas.Mark(FP[1]);
    const QPointF tip = canvas.Place(FP[0]);
    // Runs from the tip to the other end. While both are in one place a level direction stands in,
    // so the head can still be drawn.
    const QPointF u = UnitVector(tip, canvas.Place(FP[1])).value_or(QPointF(1, 0));
    constexpr double wingAngle = 0.34906584; // 20 degrees
    // On paper the head grows with the font but is at least 10 long: a height of 30 gives 20, a
    // height of 12 gives 10 and not 8.
    const double length = canvas.Printing() ? std::max(canvas.FontHeight() / 1.5, 10.0) : 11;
    const QPointF along = u * (length * std::cos(wingAngle)),
                  across = QPointF(-u.y(), u.x()) * (length * std::sin(wingAngle));
    // The four corners are the tip, one wing, the notch and the other wing. With a length of 11
    // the wings end about 11.3 from the tip and the notch lies at 10, which dents the back edge.
    const QPointF head[] = {tip + u, tip + u + along + across, tip + u * (length - 1),
                            tip + u + along - across};
    canvas.Painter().drawPolygon(head, 4);
}

void ThxMeasuringArrow::PlaceLabel(const TImageViewArea &area)
{
    // The direction is the reverse of the line's, because the label stands at FP[1] and is to be
    // placed as seen from there.
    Label().PlaceLabel(*LabelLinkPoint(0), ScreenDirection(FP[1], FP[0]), ToolLabelDistanceCanvasDef(), area);
}

void ThxMeasuringArrow::UpdateLabelAfterChange(TToolChange change, int index, TPointF delta,
                                               const TImageViewArea &area)
{
    // Only FP[1] is offered as a link, so FLabelLinkPointIndex stays 1. The finished drawing is
    // passed over because the line would put the label beside FP[0], the tip.
    if (change == tcLabelMoved)
        Label().RelinkLabel({&FP[1], 1}, area);
    else if (change != tcDrawn)
        ThxMeasuringLine::UpdateLabelAfterChange(change, index, delta, area);
}

void ThxMeasuringArrow::MouseUp(IhxMeasuringOwner &sender, const TMeasuringMouse &mouse,
                                const TImageViewArea &area, TMouseUpResult &result)
{
    // Must be read first, since the base call can end the drawing mode. The editor then opens only
    // for the release that completes the arrow, not after later moves.
    const bool wasNew = Drawing();
    ThxMeasuringLine::MouseUp(sender, mouse, area, result);
    if (!wasNew || Drawing())
        return;
    // Where the box will be: it has no size before it has a text.
    TPoint pos = PointFToPoint(ImageToCanvasPoint(Label().LabelPos, area, static_cast<float>(area.Zoom)));
    const int letter = sender.MeasuringFontSize();
    const TLabelLinkAngle corner = Label().LabelLinkAngle;
    // The corner is the one by which the label hangs on its position, so a right corner puts the
    // box to the left and a bottom corner puts it above. With letters of 14 pixels, laRightBottom
    // shifts the editor by 70 left and 18 up.
    if (corner == laRightTop || corner == laRightBottom)
        pos.X -= 5 * letter;
    if (corner == laLeftBottom || corner == laRightBottom)
        pos.Y -= letter + 4;
    EditArrowText(sender, pos, true);
}

bool ThxMeasuringArrow::DblClick(IhxMeasuringOwner &sender, const TImageViewArea &area)
{
    // Here the label has been laid out already, so its real rectangle gives the place of the
    // editor.
    const TRect rect = Label().LabelRect(area);
    EditArrowText(sender, {rect.Left, rect.Top}, false);
    return true;
}

void ThxMeasuringArrow::EditArrowText(IhxMeasuringOwner &sender, TPoint pos, bool isNew)
{
    // Set before the editor opens, so that GetLabelText returns nothing and the old text does not
    // show beneath it.
    FEditing = true;
    // EditText returns at once and the callback runs later with this tool captured by pointer. It
    // relies on the owner not to call back once the tool is gone.
    sender.EditText(*this, {.Pos = pos,
                            .FontHeight = RoundTo(sender.MeasuringFontSize() * Label().LabelZoom),
                            .Text = FText.join('\n'),
                            .ManyLines = true,
                            .Edited = [this, isNew](const QString &text, bool accepted) {
                                FEditing = false;
                                QStringList lines;
                                // Empty input clears the text. A new arrow whose editor was
                                // cancelled gets none, while an existing one takes the typed text
                                // in either case.
                                if (!text.isEmpty() && (accepted || !isNew))
                                    lines = text.split('\n');
                                // exchange copies the new lines into FText and returns the old
                                // ones, so this compares before with after. Typing the same text
                                // again reports no change.
                                return std::exchange(FText, lines) != lines ? murToolChanged
                                                                            : murToolNotChanged;
                            }});
}

void ThxMeasuringArrow::LoadFromStream(TByteStream &stream)
{
    ThxMeasuringLine::LoadFromStream(stream);
    // Loading replaces the text; without this the lines read would be added to those already
    // there.
    FText.clear();
    for (int count = ReadItemCount(stream, sizeof(std::int32_t)); count > 0; --count)
        FText << StreamReadUnicodeStr(stream);
}

void ThxMeasuringArrow::SaveToStream(TByteStream &stream) const
{
    ThxMeasuringLine::SaveToStream(stream);
    // The count goes first because the number of lines varies. LoadFromStream reads the line's own
    // data, the count and the strings in this same order.
    WriteValue<std::int32_t>(stream, static_cast<std::int32_t>(FText.size()));
    for (const QString &line : FText)
        StreamWriteUnicodeStr(stream, line);
}
