#include "measure/measuring_tools/measuring_tool.h"

#include "image_model/image/isobr.h"
#include "measure/measuring_tools/measuring_tool_list.h"

void ThxCustomMeasuringTool::StartDrawing(TPointF, TPoint mousePos)
{
    FSaveMousePos = mousePos;
}

void ThxCustomMeasuringTool::MouseUp(IhxMeasuringOwner &, const TMeasuringMouse &, const TImageViewArea &,
                                     TMouseUpResult &result)
{
    result = Changed ? murToolChanged : murToolNotChanged;
    FMouseProcessingProc = mmNone;
    MouseCaptured = false;
}

TIsobr &ThxCustomMeasuringTool::Image() const
{
    return FOwner->Image();
}

TMeasureUnit ThxCustomMeasuringTool::MeasureUnit() const
{
    const TIsobr &image = Image();
    return image.ScaleX() != 1 || image.ScaleY() != 1 ? muMM : muPixel;
}

QString ThxCustomMeasuringTool::MeasureUnitCaption() const
{
    return MeasureUnit() == muMM ? QStringLiteral("мм") : QStringLiteral("pix");
}

TLabelLinkAngle NearestRectCorner(TPointF point, const TRect &rect, float &distance)
{
    const auto corners = LabelCorners(rect);
    TLabelLinkAngle nearest = laLeftTop;
    distance = DistancePointF(point, PointToPointF(corners[0].Pos));
    for (const auto &[corner, angle] : corners) {
        const float d = DistancePointF(point, PointToPointF(corner));
        if (d < distance) {
            distance = d;
            nearest = angle;
        }
    }
    return nearest;
}

bool PointNearLine(TPointF point, TPointF a, TPointF b)
{
    return a == b || PointNearSegment(PointFToPoint(point), a, b);
}
