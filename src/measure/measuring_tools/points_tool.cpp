/*
 * Draws tools made of points, lines and labels, and lets the user drag them. MouseDown decides
 * what is held, a label before a point and a point before the whole tool, and notes it in
 * FMouseProcessingProc. MouseMove acts on that note and then calls UpdateLabelAfterChange, where a
 * subclass can bring its labels up to date. Points are stored in image pixels, while distances to
 * the mouse are judged on the canvas.
 */
#include "measure/measuring_tools/points_tool.h"

#include "image_model/image/cursors.h"
#include "measure/measuring_tools/tool_canvas.h"

#include <algorithm>

namespace {

constexpr float PointReach = 5, DragStart = 3; // canvas pixels

TPointF Moved(TPointF point, TPointF delta)
{
    return {point.X + delta.X, point.Y + delta.Y};
}

} // namespace

TPointF CanvasToImage(TPoint mouse, const TImageViewArea &area)
{
    return CanvasToImagePoint(PointToPointF(mouse), area, static_cast<float>(area.Zoom));
}

int TPointsTool::VisiblePoints() const
{
    const int count = static_cast<int>(FP.size());
    // At stage 1 of three points, two are visible. The minimum matters once the stage has passed
    // the last point: stage 3 would otherwise give four.
    return Drawing() ? std::min(count, FMeasuringStage + 1) : count;
}

void TPointsTool::DrawAll(const TToolCanvas &canvas, int pointCount, const TMeasuringScale &scale)
{
    DrawLines(canvas, pointCount, scale);
    if (canvas.Printing()) // a large mark would hide a digit
        DrawPoints(canvas, pointCount);
    for (int i = 0; i < static_cast<int>(FLabels.size()); ++i) {
        // The label of a tool under way stays hidden until its stage is reached, as its value may
        // need points that are not there yet.
        if (Drawing() && FMeasuringStage < LabelStage(i))
            continue;
        if (const QStringList text = GetLabelText(i, scale); !text.isEmpty())
            FLabels[i].DrawLabel(canvas, text, LabelLinkPoint(i));
    }
    // On the screen the marks go on last, so a label does not cover the points that the user can
    // grab.
    if (!canvas.Printing())
        DrawPoints(canvas, pointCount);
}

void TPointsTool::Draw(QPainter &canvas, const TMeasuringScale &scale, const TImageViewArea &area)
{
    DrawAll(TToolCanvas(canvas, area, Active), VisiblePoints(), scale);
}

void TPointsTool::Print(QPainter &canvas, const TMeasuringScale &scale, const TImageViewArea &area,
                        const TMeasuringPrint &print)
{
    DrawAll(TToolCanvas(canvas, area, print, Active), VisiblePoints(), scale);
}

void TPointsTool::DrawLines(const TToolCanvas &canvas, int pointCount, const TMeasuringScale &scale) const
{
    for (const TToolLine &line : Lines(pointCount, scale)) {
        if (line.Dotted)
            canvas.DottedLine(line.A, line.B);
        else
            canvas.Line(line.A, line.B);
    }
}

void TPointsTool::DrawPoints(const TToolCanvas &canvas, int pointCount) const
{
    for (int i = 0; i < pointCount; ++i)
        canvas.Mark(FP[i]);
}

TPointF *TPointsTool::GetPointForMove(int index)
{
    // Null is what ends the search in MouseDown, so an override must also return it behind its
    // last point.
    return index >= 0 && index < static_cast<int>(FP.size()) ? &FP[index] : nullptr;
}

bool TPointsTool::PointNear(TPoint mouse, TPointF point, const TImageViewArea &area) const
{
    // Measured on the canvas, so a point is equally easy to hit at every zoom. A distance of
    // exactly PointReach still counts.
    return DistancePointF(PointToPointF(mouse),
                          ImageToCanvasPoint(point, area, static_cast<float>(area.Zoom)))
           <= PointReach;
}

void TPointsTool::MouseDown(IhxMeasuringOwner &sender, const TMeasuringMouse &mouse,
                            const TImageViewArea &area)
{
    if (Drawing())
        return;
    // Makes the next drag of the whole tool pass the DragStart threshold again.
    Changed = false;
    FMoveLabelIndex = -1;
    FSaveMousePos = mouse.Pos;
    // Labels are tried first, so one that lies over a point or a line gets the press.
    for (int i = 0; i < static_cast<int>(FLabels.size()); ++i) {
        if (!FLabels[i].PointInTool(mouse.Pos, area))
            continue;
        FMouseProcessingProc = mmMoveLabel;
        FMoveLabelIndex = i;
        FLabels[i].MouseDown(sender, mouse, area);
        return;
    }
    int index = 0;
    // Stops at the first point that is near and may be dragged. A near point that may not be
    // dragged is passed over, and if none is left the index ends behind the last point.
    for (; const TPointF *point = GetPointForMove(index); ++index)
        if (PointNear(mouse.Pos, *point, area) && PointDragAllowed(index))
            break;
    // Null here means the search found no point, so the press takes the whole tool.
    if (GetPointForMove(index)) {
        FMouseProcessingProc = mmMovePoint;
        FMovePointIndex = index;
        sender.SetMeasuringCursor(ImageCursor(crPencil));
    } else {
        FMouseProcessingProc = mmMoveTool;
        sender.SetMeasuringCursor(Qt::DragMoveCursor);
    }
}

void TPointsTool::MouseMove(IhxMeasuringOwner &sender, const TMeasuringMouse &mouse,
                            const TImageViewArea &area)
{
    const TPointF delta = CanvasDelta(FSaveMousePos, mouse.Pos, area);
    switch (FMouseProcessingProc) {
    case mmNewTool:
        // The qualified call skips overrides, which may offer other points for grabbing than those
        // being placed. It gives null once all points are placed.
        if (TPointF *const point = TPointsTool::GetPointForMove(FMeasuringStage)) {
            *point = CanvasToImage(mouse.Pos, area);
            UpdateLabelAfterChange(tcDrawing, FMeasuringStage, {}, area);
        }
        return;
    case mmMoveLabel:
        FLabels[FMoveLabelIndex].MouseMove(sender, mouse, area);
        LabelDragged(FMoveLabelIndex, area);
        break;
    case mmMoveTool:
        // Keeps a shaky click from moving the tool. The return leaves FSaveMousePos alone, so
        // small moves add up: pressed at x = 100, a move to 102 does nothing, and one to 103
        // shifts the tool by all three pixels. After that Changed is set and every move counts.
        if (!Changed && DistancePointF(PointToPointF(FSaveMousePos), PointToPointF(mouse.Pos)) < DragStart)
            return;
        MovePoints(delta);
        UpdateLabelAfterChange(tcToolMoved, -1, delta, area);
        break;
    case mmMovePoint:
        *GetPointForMove(FMovePointIndex) = CanvasToImage(mouse.Pos, area);
        // The point itself was set straight to the mouse; the delta only tells the subclass how
        // far to take a label along.
        UpdateLabelAfterChange(tcPointMoved, FMovePointIndex, delta, area);
        break;
    default:
        return;
    }
    // The next delta counts from here. Without this the tool would be shifted again by the
    // distance already covered and run ahead of the mouse.
    FSaveMousePos = mouse.Pos;
    Changed = true;
}

void TPointsTool::LabelDragged(int label, const TImageViewArea &area)
{
    // Resizing alone does not mark the label as moved by hand.
    if (!FLabels[label].Resizing())
        FLabels[label].Moved = true;
    UpdateLabelAfterChange(tcLabelMoved, label, {}, area);
}

void TPointsTool::MovePoints(TPointF delta)
{
    for (TPointF &point : FP)
        point = Moved(point, delta);
    // Labels are shifted together with the points, so the tcToolMoved update that follows must not
    // add the delta a second time.
    for (ThxMeasuringCustomLabel &label : FLabels)
        label.LabelPos = Moved(label.LabelPos, delta);
}

bool TPointsTool::MouseMoveUnCaptured(IhxMeasuringOwner &sender, const TMeasuringMouse &mouse,
                                      const TImageViewArea &area)
{
    // False tells the list that no label took the move, so it asks the next tool.
    return std::ranges::any_of(FLabels,
                               [&](auto &label) { return label.MouseMoveUnCaptured(sender, mouse, area); });
}

bool TPointsTool::PointInTool(TPoint point, const TImageViewArea &area) const
{
    // Lines are held in image pixels but the mouse is on the canvas, so both ends are converted
    // before the distance is judged.
    const auto place = [&](TPointF p) { return ImageToCanvasPoint(p, area, static_cast<float>(area.Zoom)); };
    return std::ranges::any_of(FLabels, [&](const auto &label) { return label.PointInTool(point, area); })
           || std::ranges::any_of(HitLines(), [&](const TToolLine &line) {
                  return PointNearSegment(point, place(line.A), place(line.B));
              });
}

void TPointsTool::Convert(const TPixelMapping &mapping)
{
    // The mapping serves as the function itself; its overload for points is the one chosen here.
    std::ranges::transform(FP, FP.begin(), mapping);
    for (ThxMeasuringCustomLabel &label : FLabels)
        label.Convert(mapping);
}
