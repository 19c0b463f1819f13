/*
 * Lets the user draw a tool point by point, and leaves it to TPointsTool once it is finished.
 * FMeasuringStage drives the drawing: it is the index of the point that follows the mouse, rises
 * with each placed point and becomes -1 at the end. StartDrawing must come first, as it places the
 * first point. MouseUp then decides whether the drawing goes on and reports that in its result.
 */
#include "measure/measuring_tools/multi_line.h"

#include "measure/measuring_tools/tool_records.h"
#include "platform/files/record_fields.h"

#include <numbers>

void ThxCustomMeasuringMultiLine::StartDrawing(TPointF startPoint, TPoint mousePos)
{
    ThxCustomMeasuringTool::StartDrawing(startPoint, mousePos);
    FMouseProcessingProc = mmNewTool;
    // The press that starts the drawing already places point 0, so point 1 is the next to follow
    // the mouse.
    FMeasuringStage = FP.empty() ? 0 : 1;
    // Points not yet placed lie on the first one, so each has a usable position if the drawing
    // ends early.
    std::ranges::fill(FP, startPoint);
    FLabelLinkPointIndex = 0;
    for (ThxMeasuringCustomLabel &label : FLabels) {
        label.LabelLinkAngle = laLeftBottom;
        label.LabelPos = PolarPoint(startPoint, 10, std::numbers::pi / 4);
    }
}

void ThxCustomMeasuringMultiLine::PlacePoint(const TMeasuringMouse &mouse, const TImageViewArea &area)
{
    // The test keeps the index inside FP. At stage 1 of three points this writes FP[1] and moves
    // on to stage 2.
    if (!AllPlaced())
        FP[FMeasuringStage++] = CanvasToImage(mouse.Pos, area);
}

// Released where it was pressed. That ends no line: the next point follows the mouse.
bool ThxCustomMeasuringMultiLine::IsClick(const TMeasuringMouse &mouse, const TImageViewArea &area) const
{
    constexpr float shortestLine = 3; // canvas pixels
    // Index FMeasuringStage - 1 is the point placed last, so the stage must be at least 1. The
    // distance is taken on the canvas, which keeps the limit the same at every zoom.
    return DrawsAngle() && !AllPlaced()
           && DistancePointF(PointToPointF(mouse.Pos),
                             ImageToCanvasPoint(FP[FMeasuringStage - 1], area, static_cast<float>(area.Zoom)))
                  < shortestLine;
}

void ThxCustomMeasuringMultiLine::MouseDown(IhxMeasuringOwner &sender, const TMeasuringMouse &mouse,
                                            const TImageViewArea &area)
{
    if (!Drawing())
        TPointsTool::MouseDown(sender, mouse, area);
    else if (mouse.Button == Qt::LeftButton)
        PlacePoint(mouse, area);
}

void ThxCustomMeasuringMultiLine::MouseUp(IhxMeasuringOwner &sender, const TMeasuringMouse &mouse,
                                          const TImageViewArea &area, TMouseUpResult &result)
{
    if (!Drawing()) {
        TPointsTool::MouseUp(sender, mouse, area, result);
        return;
    }
    // Set beforehand, so that the early returns below report a drawing that goes on.
    result = murNewToolInProcessing;
    if (mouse.Button == Qt::RightButton && RightButtonEndsDrawing()) {
        // The point under way is fixed where the mouse is, but the stage does not advance. Later
        // points keep the start position.
        if (!AllPlaced())
            FP[FMeasuringStage] = CanvasToImage(mouse.Pos, area);
        UpdateLabelAfterChange(tcDrawn, FMeasuringStage, {}, area);
    } else if (mouse.Button == Qt::LeftButton) {
        // For a tool of two points that draws no angle, the press placed point 0 and this release
        // places point 1. The stage is then 2, all are placed and the drawing ends.
        if (!IsClick(mouse, area))
            PlacePoint(mouse, area);
        // The next point jumps to the mouse at once; otherwise it would lie at the start point
        // until the mouse moves.
        if (!AllPlaced())
            FP[FMeasuringStage] = CanvasToImage(mouse.Pos, area);
        if (FMeasuringStage == FStageCalcLabel)
            UpdateLabelAfterChange(tcDrawn, FMeasuringStage, {}, area);
        if (!AllPlaced())
            return;
    } else {
        return;
    }
    EndDrawing();
    result = murNewToolEndProcMSReset;
}

void ThxCustomMeasuringMultiLine::EndDrawing()
{
    FMeasuringStage = -1;
    FMouseProcessingProc = mmNone;
    // Lets the list draw and print the tool again.
    MouseCaptured = false;
}

std::optional<TPointF> ThxCustomMeasuringMultiLine::LabelLinkPoint(int) const
{
    const bool exists = FLabelLinkPointIndex >= 0 && FLabelLinkPointIndex < static_cast<int>(FP.size());
    return exists ? FP[FLabelLinkPointIndex] : TPointF();
}

void ThxCustomMeasuringMultiLine::LabelDragged(int label, const TImageViewArea &area)
{
    FLabels[label].Moved = false; // a resized label is placed anew with the next change
    TPointsTool::LabelDragged(label, area);
}

void ThxCustomMeasuringMultiLine::PlaceLabelBeside(TPointF point, const TImageViewArea &area)
{
    Label().PlaceAt(point, laLeftBottom, std::numbers::pi / 4, ToolLabelDistanceCanvasDef(), area);
}

void ThxCustomMeasuringMultiLine::MoveLabelWithPoint(int pointIndex, TPointF delta)
{
    // Dragging another point leaves the label where it is.
    if (pointIndex == FLabelLinkPointIndex)
        Label().Convert(ShiftMapping(delta));
}

void ThxCustomMeasuringMultiLine::LoadFromStream(TByteStream &stream)
{
    // The order must match SaveToStream. The numbers of labels and points are not stored; they
    // come from the constructor, so changing them for a tool breaks its old records.
    for (ThxMeasuringCustomLabel &label : FLabels)
        label.LoadFromStream(stream);
    for (TPointF &point : FP)
        point = ReadPoint(stream);
    FLabelLinkPointIndex = ReadValue<std::int32_t>(stream);
    const bool moved = ReadValue<std::uint8_t>(stream);
    for (ThxMeasuringCustomLabel &label : FLabels)
        label.Moved = moved;
    UpdateLabelLink();
}

void ThxCustomMeasuringMultiLine::SaveToStream(TByteStream &stream) const
{
    for (const ThxMeasuringCustomLabel &label : FLabels)
        label.SaveToStream(stream);
    for (const TPointF point : FP)
        WriteValue<TPointF>(stream, point);
    WriteValue<std::int32_t>(stream, FLabelLinkPointIndex);
    // A tool without a label writes 0 here, so that the byte the loader expects is there.
    WriteValue<std::uint8_t>(stream, !FLabels.empty() && FLabels.front().Moved);
}
