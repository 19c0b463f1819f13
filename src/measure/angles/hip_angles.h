#pragma once

#include "measure/measuring_tools/clicked_tool.h"

// What the old foot tool and the hip angles share: P2 is a point over the base P1, with a
// label that keeps diagonally away from the base until the user moves it.
class TPointOverBase : public TClickedTool {
public:
    void LoadFromStream(TByteStream &stream) override;
    void SaveToStream(TByteStream &stream) const override;

protected:
    TPointOverBase(int pointCount, int labelCount);

    static int LabelPoint(int label) { return 2 * label + 1; } // P2 and P4
    std::optional<TPointF> LabelLinkPoint(int label) const override { return FP[LabelPoint(label)]; }
    int LabelStage(int label) const override { return label + 2; }
    float LeastClickDistance() const override { return 5; }
    void UpdateLabelAfterChange(TToolChange change, int index, TPointF delta,
                                const TImageViewArea &area) override;

private:
    void UpdateLabelLink(int label, const TImageViewArea &area);
    void ReadLabel(TByteStream &stream, int label);
    void WriteLabel(TByteStream &stream, int label) const;
};

// The arch of a foot as older records have it.
class ThxMeasuringFootOLD : public TPointOverBase {
public:
    static constexpr std::uint16_t ID = 7;

    ThxMeasuringFootOLD() : TPointOverBase(3, 1) {}
    std::uint16_t ToolID() const override { return ID; }
    QStringList GetLabelText(int label, const TMeasuringScale &scale) override;

protected:
    std::vector<TToolLine> Lines(int pointCount, const TMeasuringScale &scale) const override;
    std::vector<TToolLine> HitLines() const override { return {}; }
    bool SurroundsPoint(TPointF point) const override;
};

// Both hips: the angles between the base line P1 P3 and the roof lines P1 P2 and P3 P4.
class TAcetabularAngle : public TPointOverBase {
public:
    static constexpr std::uint16_t ID = 8;

    TAcetabularAngle() : TPointOverBase(4, 2) {}
    std::uint16_t ToolID() const override { return ID; }
    QStringList GetLabelText(int label, const TMeasuringScale &scale) override;

protected:
    std::vector<TToolLine> Lines(int pointCount, const TMeasuringScale &scale) const override;
    bool SurroundsPoint(TPointF) const override { return false; }
};

class TSharpAngle : public TAcetabularAngle {
public:
    static constexpr std::uint16_t ID = 32;
    std::uint16_t ToolID() const override { return ID; }
};
