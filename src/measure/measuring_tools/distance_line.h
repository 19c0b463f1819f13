/*
 * Declares a two-point line that shows its length, and an arrow built on it that shows a typed
 * text. The arrow reuses the line's points and mouse handling but replaces the end marks, the
 * label rules and the text, and appends its lines to the line's record.
 */
#pragma once

#include "measure/measuring_tools/multi_line.h"

// The distance between two points.
class ThxMeasuringLine : public ThxCustomMeasuringMultiLine {
public:
    static constexpr std::uint16_t ID = 2;

    ThxMeasuringLine() : ThxMeasuringLine(1) {}
    std::uint16_t ToolID() const override { return ID; }
    QStringList GetLabelText(int label, const TMeasuringScale &scale) override;

protected:
    // Both tools have two points; a subclass can only choose another stage for its label, as the
    // arrow does with 2.
    explicit ThxMeasuringLine(int stageCalcLabel) : ThxCustomMeasuringMultiLine(2, stageCalcLabel, 0) {}

    std::vector<TToolLine> Lines(int pointCount, const TMeasuringScale &scale) const override;
    void DrawPoints(const TToolCanvas &canvas, int pointCount) const override;
    void UpdateLabelAfterChange(TToolChange change, int index, TPointF delta,
                                const TImageViewArea &area) override;
    // Called for the line and the arrow alike from the line's UpdateLabelAfterChange, so an
    // override changes the standard place without repeating the rules for when it applies.
    virtual void PlaceLabel(const TImageViewArea &area);
};

// Points at the place where the user pressed the button, and has a text at its other end.
class ThxMeasuringArrow : public ThxMeasuringLine {
public:
    static constexpr std::uint16_t ID = 4;

    ThxMeasuringArrow() : ThxMeasuringLine(2) {}
    std::uint16_t ToolID() const override { return ID; }
    void StartDrawing(TPointF startPoint, TPoint mousePos) override;
    void MouseUp(IhxMeasuringOwner &sender, const TMeasuringMouse &mouse, const TImageViewArea &area,
                 TMouseUpResult &result) override;
    bool DblClick(IhxMeasuringOwner &sender, const TImageViewArea &area) override;
    QStringList GetLabelText(int, const TMeasuringScale &) override
    {
        return FEditing ? QStringList() : FText;
    }
    void LoadFromStream(TByteStream &stream) override;
    void SaveToStream(TByteStream &stream) const override;

protected:
    void DrawPoints(const TToolCanvas &canvas, int pointCount) const override;
    void UpdateLabelAfterChange(TToolChange change, int index, TPointF delta,
                                const TImageViewArea &area) override;
    void PlaceLabel(const TImageViewArea &area) override;

private:
    // The position is in canvas pixels. isNew decides whether a cancelled editor leaves the arrow
    // without text.
    void EditArrowText(IhxMeasuringOwner &sender, TPoint pos, bool isNew);

    // One entry a line; they are joined with line breaks for the editor and split again
    // afterwards.
    QStringList FText;
    // True from the opening of the editor until its callback runs. It is not saved, so a loaded
    // arrow shows its text.
    bool FEditing = false;
};
