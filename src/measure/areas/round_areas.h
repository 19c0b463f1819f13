#pragma once

#include "measure/areas/custom_area.h"

// Half axes along and across a direction, in pixels.
struct TEllipse {
    TPointF Center;
    double Along = 0, Across = 0, Angle = 0; // Angle: radians, downward on the screen

    TPointF At(double angle) const;
    std::vector<TPointF> Outline() const;
    QSizeF Extent() const;
    // Pixels whose place is inside or on the outline.
    void ForEachSpan(const TRect &clip, const std::function<void(const TPolygonRows::TSpan &)> &visit) const;
};

// P0 and P1 are the ends of its first axis, P2 and P3 those of the second one.
class TAreaEllipse : public TCustomArea {
public:
    static constexpr std::uint16_t ID = 6;

    TAreaEllipse() : TCustomArea(4, 4, 0) {}
    std::uint16_t ToolID() const override { return ID; }
    double Volume() override;
    bool PointInTool(TPoint point, const TImageViewArea &area) const override;

protected:
    void ForEachSpan(const TRect &clip, const TSpanVisitor &visit) const override;
    QSizeF Extent() const override;
    double CalcPerimeter() const override;
    void DrawLines(const TToolCanvas &canvas, int pointCount, const TMeasuringScale &scale) const override;
    void UpdateLabelAfterChange(TToolChange change, int index, TPointF delta,
                                const TImageViewArea &area) override;

private:
    TEllipse Ellipse() const;
    void ReplaceAxis(int first); // across the middle of the other one, as long as it was
    int UpperRightEnd() const;
};

// P0 is the centre, P1 lies on the rim.
class ThxAreaCircle : public TCustomArea {
public:
    static constexpr std::uint16_t ID = 36;

    ThxAreaCircle() : TCustomArea(2, 1, 1) {}
    std::uint16_t ToolID() const override { return ID; }
    void StartDrawing(TPointF startPoint, TPoint mousePos) override;
    double Volume() override;
    bool PointInTool(TPoint point, const TImageViewArea &area) const override;

protected:
    void ForEachSpan(const TRect &clip, const TSpanVisitor &visit) const override;
    QSizeF Extent() const override;
    double CalcPerimeter() const override;
    void DrawLines(const TToolCanvas &canvas, int pointCount, const TMeasuringScale &scale) const override;
    std::vector<TPointF> MarkedPoints(int) const override { return {FP[1]}; }
    void UpdateLabelAfterChange(TToolChange change, int index, TPointF delta,
                                const TImageViewArea &area) override;
    bool PointDragAllowed(int index) const override { return index == 1; }

private:
    TEllipse Circle() const;
};
