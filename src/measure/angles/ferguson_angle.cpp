/*
 * Reduces each of three four-cornered outlines to its centre and measures the angle between the
 * two lines that join the centres. Centers() works them out from the twelve points in FP on each
 * call, and the label text, the lines, the marks and the label's place all start from its result,
 * so moving a corner needs no further update.
 */
#include "measure/angles/ferguson_angle.h"

#include "measure/measuring_tools/tool_canvas.h"
#include "measure/measuring_tools/tool_records.h"
#include "platform/files/record_fields.h"
#include "platform/text/locale_text.h"

namespace {

constexpr int Corners = 4;
constexpr int UnusedCorners = 4; // of a fourth vertebra in records

} // namespace

std::array<TPointF, 3> TFergussonAngle::Centers() const
{
    std::array<TPointF, 3> centers;
    for (std::size_t i = 0; i < centers.size(); ++i) {
        // The corners run round the outline, so 0-2 and 1-3 are its diagonals. The third centre, i
        // = 2, comes from FP[8] to FP[11].
        const TPointF *const c = &FP[i * Corners];
        // Corners that were clicked crosswise can have parallel diagonals.
        if (!LinesIntersection(c[0], c[2], c[1], c[3], centers[i]))
            centers[i] = MiddlePointF(MiddlePointF(c[0], c[2]), MiddlePointF(c[1], c[3]));
    }
    return centers;
}

QStringList TFergussonAngle::GetLabelText(int, const TMeasuringScale &)
{
    const auto c = Centers();
    return {FloatToStrFixed(AngleBetweenSegments(c[0], c[1], c[1], c[2], PixelAspect()), 3, 1) + "°"};
}

std::vector<TToolLine> TFergussonAngle::Lines(int pointCount, const TMeasuringScale &) const
{
    std::vector<TToolLine> lines;
    for (int i = 0; i < pointCount; ++i) {
        // Six points give the sides 0-1, 1-2, 2-3, the closing 3-0, then 4-5; nothing joins 3 to
        // 4, which belong to different outlines.
        if (i % Corners != 0)
            lines.push_back({FP[i - 1], FP[i]});
        if (i % Corners == Corners - 1)
            lines.push_back({FP[i], FP[i + 1 - Corners]});
    }
    // Centers() reads all twelve points, so its lines wait until the last corner is placed.
    if (!Drawing()) {
        const auto c = Centers();
        lines.push_back({c[0], c[1]});
        lines.push_back({c[1], c[2]});
    }
    return lines;
}

void TFergussonAngle::DrawPoints(const TToolCanvas &canvas, int pointCount) const
{
    TClickedTool::DrawPoints(canvas, pointCount);
    if (!Drawing())
        for (const TPointF center : Centers())
            canvas.Mark(center);
}

void TFergussonAngle::UpdateLabelAfterChange(TToolChange change, int, TPointF, const TImageViewArea &area)
{
    const TPointF center = Centers()[1];
    // Dividing by the zoom keeps the distance the same on the screen: at zoom 2 it is 5 image
    // pixels.
    if (change == tcDrawn)
        Label().LabelPos = ExtendLinePoint(center, FP[Corners + 1], 10 / area.Zoom);
    else if (change == tcLabelMoved)
        Label().RelinkLabel({&center, 1}, area);
}

void TFergussonAngle::LoadFromStream(TByteStream &stream)
{
    TClickedTool::LoadFromStream(stream);
    // The values are dropped, but reading them leaves the stream at the end of this record.
    for (int i = 0; i < UnusedCorners; ++i)
        ReadValue<TPointF>(stream);
}

void TFergussonAngle::SaveToStream(TByteStream &stream) const
{
    TClickedTool::SaveToStream(stream);
    for (int i = 0; i < UnusedCorners; ++i)
        WriteValue<TPointF>(stream, {});
}
