#pragma once

#include "measure/measuring_tools/measuring_tool.h"

#include <QSize>
#include <QStringList>

#include <optional>

class TToolCanvas;

// The box beside a tool that shows its values. One corner lies at a point of the image; the
// user drags the box, and its text by the upper or lower edge. The tool draws it and passes
// the mouse on.
class ThxMeasuringCustomLabel : public ThxCustomMeasuringTool {
public:
    // A line, dotted, leads from the box to the link point.
    void DrawLabel(const TToolCanvas &canvas, const QStringList &lines,
                   std::optional<TPointF> linkPoint = {});

    TRect LabelRect(const TImageViewArea &area) const; // in canvas pixels, as large as last drawn
    bool PointInTool(TPoint point, const TImageViewArea &area) const override;
    void MouseDown(IhxMeasuringOwner &sender, const TMeasuringMouse &mouse,
                   const TImageViewArea &area) override;
    void MouseMove(IhxMeasuringOwner &sender, const TMeasuringMouse &mouse,
                   const TImageViewArea &area) override;
    bool MouseMoveUnCaptured(IhxMeasuringOwner &sender, const TMeasuringMouse &mouse,
                             const TImageViewArea &area) override;
    void Convert(const TPixelMapping &mapping) override;
    void LoadFromStream(TByteStream &stream) override;
    void SaveToStream(TByteStream &stream) const override;

    bool Resizing() const { return FMouseProcessingProc != mmMoveLabel; }
    // Beside a point, that many canvas pixels away at that angle.
    void PlaceAt(TPointF point, TLabelLinkAngle corner, double angle, double distance,
                 const TImageViewArea &area);
    // On the side of the link point that lies away from a direction of the screen.
    void PlaceLabel(TPointF linkPoint, double direction, double distance, const TImageViewArea &area);
    // Links the box, where it is, by the corner that is nearest to one of the points; returns which.
    int RelinkLabel(std::span<const TPointF> points, const TImageViewArea &area);

    TPointF LabelPos;
    float LabelZoom = 1; // of the font
    TLabelLinkAngle LabelLinkAngle = laLeftTop;
    bool Moved = false; // by hand: the tool no longer places it
    bool PaintBackground = true;
    // Has a frame in the tool's colour, grows half as fast under the mouse, and is printed
    // in the size of the other texts.
    bool FramedLikeTool = false;

private:
    // On a canvas of which that is visible, with screen pixels of that size.
    TPoint BoxCorner(TPointF anchor, QSizeF size, const QRectF &visible, double penWidth, double scale) const;
    TPoint ScreenCorner(TPointF anchor) const;
    void PlaceBox(TPoint corner, const TImageViewArea &area); // with its left upper corner there

    int FSaveFontHeight = 1; // of the canvas when last drawn, before scaling
    int FLineCount = 1;
    QSize FBoxSize, FCanvasSize;
};
