#pragma once

#include "measure/measuring_tools/points_tool.h"

// A tool that is drawn with one click a point, whatever the button; the release counts.
class TClickedTool : public TPointsTool {
public:
    void StartDrawing(TPointF startPoint, TPoint mousePos) override;
    void MouseUp(IhxMeasuringOwner &sender, const TMeasuringMouse &mouse, const TImageViewArea &area,
                 TMouseUpResult &result) override;
    bool PointInTool(TPoint point, const TImageViewArea &area) const override;
    void LoadFromStream(TByteStream &stream) override;
    void SaveToStream(TByteStream &stream) const override;

protected:
    using TPointsTool::TPointsTool;

    virtual TMouseUpResult EndResult() const { return murNewToolEndProcMSReset; }
    // Two clicks closer to each other end the drawing without a tool; canvas pixels.
    virtual float LeastClickDistance() const { return 0; }
    // The user can take the tool anywhere between its points.
    virtual bool SurroundsPoint(TPointF point) const;
    std::optional<TPointF> LabelLinkPoint(int) const override { return {}; }
    void UpdateLabelAfterChange(TToolChange, int, TPointF, const TImageViewArea &) override {}

    ThxMeasuringCustomLabel &Label() { return FLabels.front(); }
    TRectF PointsBox() const;
};

// The line through both points, as drawn: 20 mm longer at each end.
std::vector<TToolLine> ExtendedLine(TPointF a, TPointF b, const TMeasuringScale &scale);
