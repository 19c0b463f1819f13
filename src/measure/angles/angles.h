#pragma once

#include "measure/measuring_tools/multi_line.h"

#include <limits>

// The angle at P1.
class TSimpleAngle : public ThxCustomMeasuringMultiLine {
public:
    static constexpr std::uint16_t ID = 20;

    TSimpleAngle() : ThxCustomMeasuringMultiLine(3, 2, 1) {}
    std::uint16_t ToolID() const override { return ID; }
    virtual double GetAngle() const; // degrees
    QStringList GetLabelText(int label, const TMeasuringScale &scale) override;

protected:
    using ThxCustomMeasuringMultiLine::ThxCustomMeasuringMultiLine;
    bool DrawsAngle() const override { return true; }

    std::vector<TToolLine> Lines(int pointCount, const TMeasuringScale &scale) const override;
    void UpdateLabelAfterChange(TToolChange change, int index, TPointF delta,
                                const TImageViewArea &area) override;
    // Outside the angle between the arms to both ends.
    void PlaceLabelOutside(TPointF vertex, TPointF end1, TPointF end2, const TImageViewArea &area);
};

// The angle between the lines P0 P1 and P2 P3. The label hangs at the upper one of the two
// ends that face each other.
class TDoubleAngle : public TSimpleAngle {
public:
    static constexpr std::uint16_t ID = 3;

    TDoubleAngle() : TSimpleAngle(4, 3, 1) {}
    std::uint16_t ToolID() const override { return ID; }
    double GetAngle() const override;

protected:
    std::vector<TToolLine> Lines(int pointCount, const TMeasuringScale &scale) const override;
    void UpdateLabelAfterChange(TToolChange change, int index, TPointF delta,
                                const TImageViewArea &area) override;
    void UpdateLabelLink() override { FindNearestEnds(); }

private:
    void FindNearestEnds();
    void PlaceLabel(const TImageViewArea &area);

    int FAngleLinkPointIndex = 1; // the other one of the facing ends
};

// Scoliosis, from the lines along two end plates. The user can take it at its centre too.
class TCobAngle : public TDoubleAngle {
public:
    static constexpr std::uint16_t ID = 22;

    std::uint16_t ToolID() const override { return ID; }
    double GetAngle() const override;
    bool PointInTool(TPoint point, const TImageViewArea &area) const override;

protected:
    std::vector<TToolLine> Lines(int pointCount, const TMeasuringScale &scale) const override;
    std::vector<TToolLine> HitLines() const override { return {{FP[0], FP[1]}, {FP[2], FP[3]}}; }
    void DrawPoints(const TToolCanvas &canvas, int pointCount) const override;
    std::optional<TPointF> LabelLinkPoint(int) const override { return Construction().Center; }
    void UpdateLabelAfterChange(TToolChange change, int index, TPointF delta,
                                const TImageViewArea &area) override;
    void UpdateLabelLink() override {}
    TPointF *GetPointForMove(int index) override;

private:
    static constexpr int CenterIndex = 4;
    // The perpendicular to the first line from its middle, and the one to the second line
    // through the centre of the first perpendicular.
    struct TConstruction {
        TPointF PC11, PC12, PC21, PC22, Center;
    };
    TConstruction Construction() const;
    void PlaceLabelAtCenter(const TImageViewArea &area);

    TPointF FGrabbedCenter; // before the points change
};

class TChaklinAngle : public TCobAngle {
public:
    static constexpr std::uint16_t ID = 23;

    std::uint16_t ToolID() const override { return ID; }
    double GetAngle() const override { return 180 - TCobAngle::GetAngle(); }
};

// A line and the perpendicular to it from P2, without a value.
class ThxAngle90 : public ThxCustomMeasuringMultiLine {
public:
    static constexpr std::uint16_t ID = 38;

    ThxAngle90() : ThxCustomMeasuringMultiLine(3, std::numeric_limits<int>::max(), -1, WithoutLabel) {}
    std::uint16_t ToolID() const override { return ID; }
    QStringList GetLabelText(int, const TMeasuringScale &) override { return {}; }

protected:
    bool DrawsAngle() const override { return true; }
    std::vector<TToolLine> Lines(int pointCount, const TMeasuringScale &scale) const override;
    void DrawPoints(const TToolCanvas &canvas, int pointCount) const override;
    void UpdateLabelAfterChange(TToolChange, int, TPointF, const TImageViewArea &) override {}
};

// The arch of a foot over its base P0 P1: the angle at the apex P2 and its height.
class ThxMeasuringFoot : public ThxCustomMeasuringMultiLine {
public:
    static constexpr std::uint16_t ID = 25;

    ThxMeasuringFoot() : ThxCustomMeasuringMultiLine(3, 2, 0) {}
    std::uint16_t ToolID() const override { return ID; }
    QStringList GetLabelText(int label, const TMeasuringScale &scale) override;

protected:
    bool DrawsAngle() const override { return true; }
    std::vector<TToolLine> Lines(int pointCount, const TMeasuringScale &scale) const override;
    void UpdateLabelAfterChange(TToolChange change, int index, TPointF delta,
                                const TImageViewArea &area) override;
};
