#pragma once

#include "measure/measuring_tools/points_tool.h"

// A tool with at most one label that hangs at one of its points. The user draws it with
// the left button: each press and each release places a point.
class ThxCustomMeasuringMultiLine : public TPointsTool {
public:
    void StartDrawing(TPointF startPoint, TPoint mousePos) override;
    void MouseDown(IhxMeasuringOwner &sender, const TMeasuringMouse &mouse,
                   const TImageViewArea &area) override;
    void MouseUp(IhxMeasuringOwner &sender, const TMeasuringMouse &mouse, const TImageViewArea &area,
                 TMouseUpResult &result) override;
    void LoadFromStream(TByteStream &stream) override;
    void SaveToStream(TByteStream &stream) const override;

protected:
    enum TLabelKind : std::uint8_t { WithoutLabel, WithLabel };
    explicit ThxCustomMeasuringMultiLine(int pointCount, int stageCalcLabel, int labelLinkPoint,
                                         TLabelKind label = WithLabel)
        : TPointsTool(pointCount, label),
          FLabelLinkPointIndex(labelLinkPoint),
          FStageCalcLabel(stageCalcLabel)
    {
    }

    int LabelStage(int) const override { return FStageCalcLabel; }
    std::optional<TPointF> LabelLinkPoint(int label) const override;
    void LabelDragged(int label, const TImageViewArea &area) override;
    virtual bool RightButtonEndsDrawing() const { return false; }
    virtual bool DrawsAngle() const { return false; } // of lines that need a length
    virtual void UpdateLabelLink() {}                 // after loading

    ThxMeasuringCustomLabel &Label() { return FLabels.front(); }
    void PlaceLabelBeside(TPointF point, const TImageViewArea &area); // above, to the right
    // When the link point was dragged.
    void MoveLabelWithPoint(int pointIndex, TPointF delta);
    void EndDrawing();

    int FLabelLinkPointIndex;

private:
    bool IsClick(const TMeasuringMouse &mouse, const TImageViewArea &area) const;
    void PlacePoint(const TMeasuringMouse &mouse, const TImageViewArea &area);
    bool AllPlaced() const { return FMeasuringStage >= static_cast<int>(FP.size()); }

    int FStageCalcLabel;
};
