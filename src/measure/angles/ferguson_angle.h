/*
 * Declares a tool of twelve clicked points whose angle, lines and label all derive from the
 * centres of three groups of four points. The centres are calculated on demand and are not part of
 * the record.
 */
#pragma once

#include "measure/measuring_tools/clicked_tool.h"

#include <array>

// Scoliosis, from the centres of three vertebrae that the user outlines by four corners each.
class TFergussonAngle : public TClickedTool {
public:
    static constexpr std::uint16_t ID = 24;

    TFergussonAngle() : TClickedTool(12, 1) {}
    std::uint16_t ToolID() const override { return ID; }
    QStringList GetLabelText(int label, const TMeasuringScale &scale) override;
    // Reads four points more than the tool keeps, so it must change together with SaveToStream.
    void LoadFromStream(TByteStream &stream) override;
    void SaveToStream(TByteStream &stream) const override;

protected:
    std::vector<TToolLine> Lines(int pointCount, const TMeasuringScale &scale) const override;
    void DrawPoints(const TToolCanvas &canvas, int pointCount) const override;
    bool SurroundsPoint(TPointF) const override { return false; }
    int LabelStage(int) const override { return 12; }
    // The label belongs to the middle centre, where the two measured lines meet.
    std::optional<TPointF> LabelLinkPoint(int) const override { return Centers()[1]; }
    void UpdateLabelAfterChange(TToolChange change, int index, TPointF delta,
                                const TImageViewArea &area) override;
    TMouseUpResult EndResult() const override { return murNewToolEndProc; }

private:
    std::array<TPointF, 3> Centers() const;
};
