#pragma once

#include "measure/measuring_tools/clicked_tool.h"

// Spondylolisthesis: how far the line P1 P2 along the slipped vertebra crosses the end plate
// P3 P5 of the one below, in quarters of its length. P4 is only there for orientation.
class TVertebraOffset : public TClickedTool {
public:
    static constexpr std::uint16_t ID = 11;

    TVertebraOffset();
    std::uint16_t ToolID() const override { return ID; }
    void Draw(QPainter &canvas, const TMeasuringScale &scale, const TImageViewArea &area) override;
    void Print(QPainter &, const TMeasuringScale &, const TImageViewArea &, const TMeasuringPrint &) override
    {
    }
    QStringList GetLabelText(int label, const TMeasuringScale &scale) override;
    void LoadFromStream(TByteStream &stream) override;
    void SaveToStream(TByteStream &stream) const override;

protected:
    std::vector<TToolLine> Lines(int pointCount, const TMeasuringScale &scale) const override;
    std::vector<TToolLine> HitLines() const override { return {}; }
    void DrawPoints(const TToolCanvas &canvas, int pointCount) const override;
    int LabelStage(int) const override { return 5; }
    std::optional<TPointF> LabelLinkPoint(int) const override { return FP[2]; }
    void UpdateLabelAfterChange(TToolChange change, int index, TPointF delta,
                                const TImageViewArea &area) override;

private:
    std::optional<TPointF> Crossing() const;
};
