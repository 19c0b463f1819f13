/*
 * Grades how far one vertebra has slipped over another from five clicked points. Crossing
 * intersects the line through P1 and P2 with the one through P3 and P5, and its distance from P3,
 * as a share of the P3 P5 length, selects the grade. The same crossing is marked on the finished
 * drawing. The label belongs to P3: Draw places it anew each time until the user moves it, and
 * from then on its stored position counts.
 */
#include "measure/indices/vertebra_offset.h"

#include "measure/measuring_tools/tool_canvas.h"
#include "measure/measuring_tools/tool_records.h"
#include "platform/files/record_fields.h"

#include <numbers>

TVertebraOffset::TVertebraOffset() : TClickedTool(5, 1)
{
    Label().FramedLikeTool = true;
}

std::optional<TPointF> TVertebraOffset::Crossing() const
{
    TPointF crossing;
    // No value comes back when LinesIntersection finds no crossing, so both callers test for it.
    return LinesIntersection(FP[0], FP[1], FP[2], FP[4], crossing) ? std::optional(crossing) : std::nullopt;
}

QStringList TVertebraOffset::GetLabelText(int, const TMeasuringScale &)
{
    const auto crossing = Crossing();
    if (!crossing)
        return {"Спондилолистез не определен"};
    // Both distances lie on the same line through P3 and P5, so the pixel shape and the
    // calibration cancel out in their ratio and plain image pixels will do.
    const float plate = DistancePointF(FP[4], FP[2]), offset = DistancePointF(*crossing, FP[2]);
    // Tested from the largest share down, and a limit belongs to the higher grade. With a plate of
    // 40, offsets of 10 and 12 give II, 20 gives III, and anything up to 0.04 counts as no slip.
    const char *grade = offset >= plate           ? "V"
                        : offset >= 0.75f * plate ? "IV"
                        : offset >= 0.5f * plate  ? "III"
                        : offset >= 0.25f * plate ? "II"
                        : offset > 0.001f * plate ? "I"
                                                  : nullptr;
    return {grade ? QStringLiteral("Спондилолистез %1 степени").arg(grade) : "Спондилолистеза нет"};
}

std::vector<TToolLine> TVertebraOffset::Lines(int pointCount, const TMeasuringScale &scale) const
{
    std::vector<TToolLine> lines;
    const auto add = [&](int from, int to) {
        // The second point has the higher index in each call, so testing it covers both ends.
        if (pointCount > to)
            for (const TToolLine &line : ExtendedLine(FP[from], FP[to], scale))
                lines.push_back(line);
    };
    add(0, 1);
    add(2, 3);
    add(2, 4);
    return lines;
}

void TVertebraOffset::DrawPoints(const TToolCanvas &canvas, int pointCount) const
{
    TClickedTool::DrawPoints(canvas, pointCount);
    const auto crossing = Crossing();
    // Before the last click the points still to come are only placeholders, and a crossing found
    // from them would mean nothing.
    if (pointCount == static_cast<int>(FP.size()) && crossing)
        canvas.Mark(*crossing);
}

void TVertebraOffset::Draw(QPainter &canvas, const TMeasuringScale &scale, const TImageViewArea &area)
{
    // Its distance from the corner is one in the patient, so it changes with the calibration.
    constexpr double distance = 20 / std::numbers::sqrt2; // mm
    if (!Label().Moved) {
        Label().LabelLinkAngle = laLeftBottom;
        // Dividing by millimetres per pixel turns the distance into image pixels: at 0.2 mm a
        // pixel, 14.14 mm become about 70.7 pixels to the right and up.
        Label().LabelPos = MakePointF(FP[2].X + distance / scale.Mx, FP[2].Y - distance / scale.My);
    }
    TClickedTool::Draw(canvas, scale, area);
}

void TVertebraOffset::UpdateLabelAfterChange(TToolChange change, int, TPointF, const TImageViewArea &area)
{
    // A label that was not moved needs nothing here, as Draw places it. The span holds P3 alone,
    // so no other point can become the link.
    if (Label().Moved && (change == tcPointMoved || change == tcLabelMoved))
        Label().RelinkLabel({&FP[2], 1}, area);
}

void TVertebraOffset::LoadFromStream(TByteStream &stream)
{
    // The points come before the label here, the reverse of TClickedTool, so the base method
    // cannot read these records. SaveToStream must keep the same order.
    for (TPointF &point : FP)
        point = ReadPoint(stream);
    Label().LoadFromStream(stream);
    Label().Moved = ReadValue<std::uint8_t>(stream);
}

void TVertebraOffset::SaveToStream(TByteStream &stream) const
{
    for (const TPointF point : FP)
        WriteValue<TPointF>(stream, point);
    // Label() is not const, hence the direct access to the first label.
    FLabels.front().SaveToStream(stream);
    WriteValue<std::uint8_t>(stream, FLabels.front().Moved);
}
