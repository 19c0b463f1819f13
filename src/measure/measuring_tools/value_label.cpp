/*
 * Places, draws, drags and stores the text box of a tool. LabelPos is a point of the image and
 * LabelLinkAngle names the corner of the box that lies there; the rectangle on the canvas is
 * worked out from both. DrawLabel has to run on the screen before the mouse methods are of use,
 * because it records the sizes they work with. A drag starts in MouseDown, and each MouseMove then
 * carries the saved mouse position along. PlaceBox undoes ScreenCorner as long as no edge of the
 * canvas shifts the box.
 */
#include "measure/measuring_tools/value_label.h"

#include "measure/measuring_tools/pixel_mapping.h"
#include "measure/measuring_tools/tool_canvas.h"
#include "measure/measuring_tools/tool_records.h"
#include "platform/canvas.h"
#include "platform/files/record_fields.h"
#include "platform/rounding.h"

#include <QPainter>

#include <algorithm>
#include <cmath>
#include <numbers>

namespace {

// Counts to both sides of an edge, so the band that can be gripped is 7 rows high.
constexpr int EdgeReach = 3;      // canvas pixels
constexpr int SmallestLetter = 5; // that a drag leaves
const QColor LabelFrame(191, 111, 108);

bool IsRight(TLabelLinkAngle corner)
{
    return corner == laRightTop || corner == laRightBottom;
}

bool IsBottom(TLabelLinkAngle corner)
{
    return corner == laLeftBottom || corner == laRightBottom;
}

bool NearEdge(int y, int edge)
{
    return std::abs(y - edge) <= EdgeReach;
}

int WidestLine(const QFontMetrics &metrics, const QStringList &lines)
{
    int width = 0;
    for (const QString &line : lines)
        width = std::max(width, metrics.horizontalAdvance(line));
    return width;
}

} // namespace

// Finds the left upper corner from the linked one. With the anchor at (100,50), a box of 40 by 20
// and laRightBottom it starts from (60,30), which WholeIn then fits to the visible area.
TPoint ThxMeasuringCustomLabel::BoxCorner(TPointF anchor, QSizeF size, const QRectF &visible, double penWidth,
                                          double scale) const
{
    const QPointF corner(anchor.X - (IsRight(LabelLinkAngle) ? size.width() : 0),
                         anchor.Y - (IsBottom(LabelLinkAngle) ? size.height() : 0));
    const QPointF whole =
        WholeIn(visible, {corner, size}, penWidth, scale * ToolLabelDistanceCanvasDef(), PaintBackground);
    return {RoundTo(whole.x()), RoundTo(whole.y())};
}

TPoint ThxMeasuringCustomLabel::ScreenCorner(TPointF anchor) const
{
    return BoxCorner(anchor, FBoxSize, QRectF({}, FCanvasSize), 1, 1);
}

void ThxMeasuringCustomLabel::PlaceBox(TPoint corner, const TImageViewArea &area)
{
    // Adds what BoxCorner takes away: for the same box, (60,30) leads back to (100,50). LabelPos
    // is kept in image pixels, so the result is converted back.
    const TPoint linked = {corner.X + (IsRight(LabelLinkAngle) ? FBoxSize.width() : 0),
                           corner.Y + (IsBottom(LabelLinkAngle) ? FBoxSize.height() : 0)};
    LabelPos = CanvasToImagePoint(PointToPointF(linked), area, static_cast<float>(area.Zoom));
}

TRect ThxMeasuringCustomLabel::LabelRect(const TImageViewArea &area) const
{
    const TPoint corner = ScreenCorner(ImageToCanvasPoint(LabelPos, area, static_cast<float>(area.Zoom)));
    return {corner.X, corner.Y, corner.X + FBoxSize.width(), corner.Y + FBoxSize.height()};
}

void ThxMeasuringCustomLabel::DrawLabel(const TToolCanvas &canvas, const QStringList &lines,
                                        std::optional<TPointF> linkPoint)
{
    QPainter &painter = canvas.Painter();
    painter.save();
    if (linkPoint)
        canvas.DottedLine(*linkPoint, LabelPos);

    const double scale = canvas.Printing() && FramedLikeTool ? 1 : LabelZoom;
    // The inner max keeps the upper bound at 1 or more, since std::clamp needs bounds in order.
    const int height =
        std::clamp(RoundTo(canvas.FontHeight() * scale), 1, std::max(painter.device()->height(), 1));
    painter.setFont(FontByCellHeight(painter.font().family(), height));
    const QFontMetrics metrics = painter.fontMetrics();
    const int lineHeight = metrics.height(), letter = metrics.horizontalAdvance('A');
    const int lineCount = std::max(static_cast<int>(lines.size()), 1);
    const int margin = PaintBackground ? RoundTo(2 * canvas.PenWidth()) : 0;
    // Two letters are the least width, so that a short or empty text still leaves a box to grip.
    const QSize box(std::max(WidestLine(metrics, lines), 2 * letter) + 2 * margin,
                    lineCount * lineHeight + 2 * margin);
    // Only the screen's sizes are kept. The mouse methods work in screen pixels, and the sizes of
    // a printout would make them miss the box.
    if (!canvas.Printing()) {
        FSaveFontHeight = RoundTo(canvas.FontHeight());
        FLineCount = lineCount;
        FBoxSize = box;
        FCanvasSize = {painter.device()->width(), painter.device()->height()};
    }
    const QPointF place = canvas.Place(LabelPos);
    const TPointF anchor = MakePointF(place.x(), place.y());
    const TPoint corner =
        canvas.Printing() ? BoxCorner(anchor, box, VisibleRect(painter), canvas.PenWidth(), canvas.Scale())
                          : ScreenCorner(anchor);

    // A list without lines counts as blank too. On the screen a blank label gets its box painted
    // so that it can be found; on paper it gets one only with PaintBackground.
    const bool blank =
        std::ranges::all_of(lines, [](const QString &line) { return line.trimmed().isEmpty(); });
    if (PaintBackground || (blank && !canvas.Printing())) {
        const QColor frame = canvas.Monochrome() ? Qt::gray : FramedLikeTool ? canvas.PenColor() : LabelFrame;
        painter.setPen(QPen(frame, canvas.PenWidth()));
        painter.setBrush(canvas.Monochrome() ? Qt::white : InfoBackground);
        // With a pen Qt draws a rectangle one pixel past its right and lower side, hence the -1.
        painter.drawRect(QRect(ToQPoint(corner), box).adjusted(0, 0, -1, -1));
    }
    painter.setPen(Qt::black);
    const auto drawText = canvas.Printing() ? DrawOutlinedText : DrawShadowedText;
    // On the screen the shadow grows with the letters: an A 24 pixels wide gives 3, and small ones
    // still get 1.
    const int edge = canvas.Printing() ? RoundTo(canvas.PenWidth()) : std::max(letter / 8, 1);
    for (int i = 0; i < lines.size(); ++i) {
        const int x = corner.X + margin, y = corner.Y + margin + i * lineHeight;
        if (PaintBackground)
            DrawTextAt(painter, x, y, lines[i]);
        else
            drawText(painter, x, y, edge, lines[i]);
    }
    painter.restore();
}

bool ThxMeasuringCustomLabel::PointInTool(TPoint point, const TImageViewArea &area) const
{
    // Until the first drawing on the screen the box has no size and cannot be hit. Afterwards it
    // is widened up and down, so that an edge can also be gripped from just outside.
    TRect rect = LabelRect(area);
    if (rect.Empty())
        return false;
    rect.Top -= EdgeReach;
    rect.Bottom += EdgeReach;
    return rect.Contains(point);
}

void ThxMeasuringCustomLabel::MouseDown(IhxMeasuringOwner &sender, const TMeasuringMouse &mouse,
                                        const TImageViewArea &area)
{
    if (Drawing())
        return;
    Changed = false;
    FSaveMousePos = mouse.Pos;
    const TRect rect = LabelRect(area);
    // The upper edge is tested first, so it wins where a low box has both edges within reach.
    if (NearEdge(mouse.Pos.Y, rect.Top)) {
        FMouseProcessingProc = mmSizeLabelTop;
    } else if (NearEdge(mouse.Pos.Y, rect.Bottom)) {
        FMouseProcessingProc = mmSizeLabelBottom;
    } else {
        FMouseProcessingProc = mmMoveLabel;
        sender.SetMeasuringCursor(Qt::DragMoveCursor);
    }
}

void ThxMeasuringCustomLabel::MouseMove(IhxMeasuringOwner &, const TMeasuringMouse &mouse,
                                        const TImageViewArea &area)
{
    const TRect rect = LabelRect(area); // where an edge may keep it
    TPoint grip = mouse.Pos;
    if (FMouseProcessingProc == mmMoveLabel) {
        const QPointF whole = DragWithin(QRectF({}, FCanvasSize), {QPointF(rect.Left, rect.Top), FBoxSize},
                                         ToQPoint(FSaveMousePos), ToQPoint(mouse.Pos), PaintBackground);
        const TPoint corner = {RoundTo(whole.x()), RoundTo(whole.y())};
        // If the mouse goes 50 pixels and the box can follow for only 20, the saved position
        // advances by 20.
        PlaceBox(corner, area);
        // An edge can hold it back: it waits there until the mouse is back where it took it.
        grip = {FSaveMousePos.X + corner.X - rect.Left, FSaveMousePos.Y + corner.Y - rect.Top};
    } else if (FMouseProcessingProc == mmSizeLabelTop || FMouseProcessingProc == mmSizeLabelBottom) {
        // An edge of the canvas may show the box away from LabelPos. The first step of a resize
        // takes over the shown place, so that the box grows from where the user sees it.
        if (!Changed)
            PlaceBox({rect.Left, rect.Top}, area);
        const bool top = FMouseProcessingProc == mmSizeLabelTop;
        const int growth = top ? FSaveMousePos.Y - mouse.Pos.Y : mouse.Pos.Y - FSaveMousePos.Y;
        // Pulling outwards by 10 pixels with a font height of 20 adds 0.5 to the zoom, or 0.25 for
        // a box framed like its tool.
        const int unit = FSaveFontHeight * (FramedLikeTool ? 2 : 1);
        const float before = LabelZoom;
        // With a font height of 20 the zoom stops at 5 / 20 = 0.25. The min lets a label that is
        // already smaller keep its zoom instead of jumping up to that limit.
        LabelZoom = std::max(
            before + static_cast<float>(growth) / static_cast<float>(unit),
            std::min(before, static_cast<float>(SmallestLetter) / static_cast<float>(FSaveFontHeight)));
        // The other edge stays where it is.
        if (top != IsBottom(LabelLinkAngle)) {
            // Needed when the dragged edge is the one that holds the linked corner. A zoom change
            // of 0.5 with font height 20, two lines and a view zoom of 2 moves LabelPos by 10
            // image pixels.
            const double moved = (LabelZoom - before) * FSaveFontHeight * FLineCount / area.Zoom;
            LabelPos.Y += static_cast<float>(top ? -moved : moved);
        }
    } else {
        return;
    }
    FSaveMousePos = grip;
    Changed = true;
}

bool ThxMeasuringCustomLabel::MouseMoveUnCaptured(IhxMeasuringOwner &sender, const TMeasuringMouse &mouse,
                                                  const TImageViewArea &area)
{
    // Only the cursor is set here; MouseDown decides anew which edge is taken.
    const TRect rect = LabelRect(area);
    if (rect.Empty() || mouse.Pos.X < rect.Left || mouse.Pos.X > rect.Right
        || (!NearEdge(mouse.Pos.Y, rect.Top) && !NearEdge(mouse.Pos.Y, rect.Bottom)))
        return false;
    sender.SetMeasuringCursor(Qt::SizeVerCursor);
    return true;
}

void ThxMeasuringCustomLabel::Convert(const TPixelMapping &mapping)
{
    LabelPos = mapping(LabelPos);
    // The corner has to follow as well: after mirroring, the box would otherwise hang on the wrong
    // side of its point.
    LabelLinkAngle = mapping(LabelLinkAngle);
}

void ThxMeasuringCustomLabel::LoadFromStream(TByteStream &stream)
{
    // The order must match SaveToStream. A reader that throws leaves the fields before it already
    // replaced.
    LabelPos = ReadPoint(stream);
    LabelZoom = ReadFinite(stream);
    LabelLinkAngle = ReadLabelCorner(stream);
}

void ThxMeasuringCustomLabel::SaveToStream(TByteStream &stream) const
{
    WriteValue<TPointF>(stream, LabelPos);
    WriteValue<float>(stream, LabelZoom);
    WriteValue<TLabelLinkAngle>(stream, LabelLinkAngle);
}

void ThxMeasuringCustomLabel::PlaceAt(TPointF point, TLabelLinkAngle corner, double angle, double distance,
                                      const TImageViewArea &area)
{
    LabelLinkAngle = corner;
    // The distance is in canvas pixels: 20 of them at zoom 2 are 10 image pixels.
    LabelPos = PolarPoint(point, distance / area.Zoom, angle);
}

void ThxMeasuringCustomLabel::PlaceLabel(TPointF linkPoint, double direction, double distance,
                                         const TImageViewArea &area)
{
    constexpr double pi = std::numbers::pi;
    // Each quarter of the circle has its own corner. A direction of 1 falls into the first, so the
    // box is linked by its right lower corner and extends up and to the left from there.
    // Directions from -pi to pi work as well as those from 0 to 2 pi, because the last two
    // quarters accept both forms.
    if (direction >= 0 && direction < pi / 2)
        PlaceAt(linkPoint, laRightBottom, 3 * pi / 4, distance, area);
    else if (direction >= pi / 2 && direction < pi)
        PlaceAt(linkPoint, laLeftBottom, pi / 4, distance, area);
    else if (direction <= -pi / 2 || (direction >= pi && direction < 3 * pi / 2))
        PlaceAt(linkPoint, laLeftTop, -pi / 4, distance, area);
    else
        PlaceAt(linkPoint, laRightTop, -3 * pi / 4, distance, area);
}

int ThxMeasuringCustomLabel::RelinkLabel(std::span<const TPointF> points, const TImageViewArea &area)
{
    // The rectangle must be taken before LabelLinkAngle changes, as it depends on it. PlaceBox
    // then moves LabelPos to the new corner, and the box stays where it is on the screen.
    const TRect rect = LabelRect(area);
    int nearest = 0;
    const TLabelLinkAngle angle = FindLabelLinkCorner(points, rect, nearest, area);
    if (angle != LabelLinkAngle) {
        LabelLinkAngle = angle;
        PlaceBox({rect.Left, rect.Top}, area);
    }
    return nearest;
}
