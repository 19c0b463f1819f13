/*
 * Supplies the default mouse handling of a tool and the conversions between canvas pixels, image
 * pixels and millimetres. The calibration is read from the image of the owning list, so a tool
 * needs an owner before its unit can be asked for.
 */
#include "measure/measuring_tools/measuring_tool.h"

#include "image_model/image/isobr.h"
#include "measure/measuring_tools/measuring_tool_list.h"

#include <cmath>

void ThxCustomMeasuringTool::StartDrawing(TPointF, TPoint mousePos)
{
    FSaveMousePos = mousePos;
}

void ThxCustomMeasuringTool::MouseUp(IhxMeasuringOwner &, const TMeasuringMouse &, const TImageViewArea &,
                                     TMouseUpResult &result)
{
    // Reports the edit as the caller left it in Changed, then ends whatever mode was active and
    // lets the mouse go.
    result = Changed ? murToolChanged : murToolNotChanged;
    FMouseProcessingProc = mmNone;
    MouseCaptured = false;
}

TIsobr &ThxCustomMeasuringTool::Image() const
{
    // The owner must be set: unlike PixelAspect, this does not test for a missing one.
    return FOwner->Image();
}

TMeasureUnit ThxCustomMeasuringTool::MeasureUnit() const
{
    return Image().Calibrated() ? muMM : muPixel;
}

QString ThxCustomMeasuringTool::MeasureUnitCaption() const
{
    return MeasureUnit() == muMM ? QStringLiteral("мм") : QStringLiteral("pix");
}

double ThxCustomMeasuringTool::PixelAspect() const
{
    // The leading colons reach the free function, which this method's name hides. Without an owner
    // the result is 1.
    return ::PixelAspect(FOwner ? &FOwner->Image() : nullptr);
}

TPointF CanvasDelta(TPoint from, TPoint to, const TImageViewArea &area)
{
    // At a zoom of 2, a mouse path of 30 canvas pixels is 15 image pixels.
    return MakePointF((to.X - from.X) / area.Zoom, (to.Y - from.Y) / area.Zoom);
}

float MeasuredLength(TPointF a, TPointF b, const TMeasuringScale &scale)
{
    // Each axis is scaled before the two are combined, so pixels need not be square: 30 by 40
    // pixels at 0.1 mm give 3 by 4 mm, a length of 5.
    return static_cast<float>(std::hypot((double{b.X} - a.X) * scale.Mx, (double{b.Y} - a.Y) * scale.My));
}

double PixelAspect(const TIsobr *image)
{
    // Both scales must be positive, which also rules out a division by zero; otherwise pixels
    // count as square. Scales of 0.2 for Y and 0.1 for X give 2.
    return image && image->ScaleX() > 0 && image->ScaleY() > 0 ? image->ScaleY() / image->ScaleX() : 1;
}
