#pragma once

#include "measure/measuring_tools/value_label.h"

class TToolCanvas;

// A line of a tool between image pixels. The user can take the tool there.
struct TToolLine {
    TPointF A, B;
    bool Dotted = false;
};

// What has just happened to a tool whose labels may have to follow.
enum TToolChange : std::uint8_t {
    tcDrawn,      // the label appears, or a right click ended the drawing
    tcPointMoved, // by hand
    tcDrawing,    // the point that is being placed follows the mouse
    tcLabelMoved, // or resized, by hand
    tcToolMoved   // with its labels
};

// A tool of some points, lines between them and labels with its values: how it is drawn,
// printed, dragged and turned. Subclasses say which lines, texts and places these are, and
// how a new one is drawn.
class TPointsTool : public ThxCustomMeasuringTool {
public:
    void Draw(QPainter &canvas, const TMeasuringScale &scale, const TImageViewArea &area) override;
    void Print(QPainter &canvas, const TMeasuringScale &scale, const TImageViewArea &area,
               const TMeasuringPrint &print) override;
    void MouseDown(IhxMeasuringOwner &sender, const TMeasuringMouse &mouse,
                   const TImageViewArea &area) override;
    void MouseMove(IhxMeasuringOwner &sender, const TMeasuringMouse &mouse,
                   const TImageViewArea &area) override;
    bool MouseMoveUnCaptured(IhxMeasuringOwner &sender, const TMeasuringMouse &mouse,
                             const TImageViewArea &area) override;
    bool PointInTool(TPoint point, const TImageViewArea &area) const override;
    void Convert(const TPixelMapping &mapping) override;

    const std::vector<TPointF> &Points() const { return FP; }
    virtual QStringList GetLabelText(int label, const TMeasuringScale &scale) = 0;

protected:
    TPointsTool(int pointCount, int labelCount) : FP(pointCount), FLabels(labelCount) {}

    // Those whose points are among the first ones.
    virtual std::vector<TToolLine> Lines(int pointCount, const TMeasuringScale &scale) const = 0;
    virtual std::vector<TToolLine> HitLines() const { return Lines(VisiblePoints(), {}); }
    virtual void DrawLines(const TToolCanvas &canvas, int pointCount, const TMeasuringScale &scale) const;
    virtual void DrawPoints(const TToolCanvas &canvas, int pointCount) const;
    // While the tool is drawn its label appears with that point.
    virtual int LabelStage(int label) const = 0;
    virtual std::optional<TPointF> LabelLinkPoint(int label) const = 0; // none: no line leads there
    virtual void UpdateLabelAfterChange(TToolChange change, int index, TPointF delta,
                                        const TImageViewArea &area) = 0;

    // Points that the user may grab; null behind the last one.
    virtual TPointF *GetPointForMove(int index);
    virtual bool PointDragAllowed(int) const { return true; }
    virtual void LabelDragged(int label, const TImageViewArea &area);

    int VisiblePoints() const; // with the one that is being placed
    bool PointNear(TPoint mouse, TPointF point, const TImageViewArea &area) const;
    void MovePoints(TPointF delta);

    std::vector<TPointF> FP; // image pixels
    std::vector<ThxMeasuringCustomLabel> FLabels;
    int FMeasuringStage = -1; // the point that is being placed

private:
    void DrawAll(const TToolCanvas &canvas, int pointCount, const TMeasuringScale &scale);

    int FMovePointIndex = -1, FMoveLabelIndex = -1;
};

TPointF CanvasToImage(TPoint mouse, const TImageViewArea &area);
