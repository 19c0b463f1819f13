/*
 * Declares areas whose border is a rectangle or a chain of points, both built on TCustomArea. Each
 * shape supplies its pixels through ForEachSpan() and its own extent, perimeter and lines. The
 * free form inherits all of that from the polygon and changes how points arrive from the mouse,
 * which of them are marked and whether they can be dragged. The old free form differs from it only
 * in loading.
 */
#pragma once

#include "measure/areas/custom_area.h"

#include <array>
#include <limits>

// P0 and P1 are opposite corners.
class ThxAreaRectAngle : public TCustomArea {
public:
    static constexpr std::uint16_t ID = 33;

    ThxAreaRectAngle() : TCustomArea(2, 1, 2) {}
    std::uint16_t ToolID() const override { return ID; }
    double Volume() override;
    bool PointInTool(TPoint point, const TImageViewArea &area) const override;

protected:
    void ForEachSpan(const TRect &clip, const TSpanVisitor &visit) const override;
    QSizeF Extent() const override;
    double CalcPerimeter() const override;
    // The polygon and the free form have no such override and keep the area of the base.
    double CalcArea(std::int64_t pixelCount) const override;
    void DrawLines(const TToolCanvas &canvas, int pointCount, const TMeasuringScale &scale) const override;
    std::vector<TPointF> MarkedPoints(int pointCount) const override;
    std::optional<TPointF> LabelLinkPoint(int label) const override;
    void UpdateLabelAfterChange(TToolChange change, int index, TPointF delta,
                                const TImageViewArea &area) override;
    TPointF *GetPointForMove(int index) override;

private:
    using TCorners = std::array<TPointF, 4>; // P0, P1 and the two between them
    TCorners Corners() const;
    double WidthMM() const;
    double HeightMM() const;

    // A member, as Corners() returns its points by value and a pointer to one of those would not
    // outlive the call.
    TCorners FGrabbed; // where the user takes the corners
};

// Clicked point by point; the right button ends it.
class ThxAreaPoligon : public TCustomArea {
public:
    static constexpr std::uint16_t ID = 34;

    // MaxPoints has to be static: it is passed on before the object has any members of its own.
    ThxAreaPoligon() : TCustomArea(0, MaxPoints, -1) {}
    std::uint16_t ToolID() const override { return ID; }
    void StartDrawing(TPointF startPoint, TPoint mousePos) override;
    double Volume() override;
    bool PointInTool(TPoint point, const TImageViewArea &area) const override;
    void LoadFromStream(TByteStream &stream) override;
    // Has to write what LoadFromStream() reads; the free form inherits both.
    void SaveToStream(TByteStream &stream) const override;

protected:
    static constexpr int MaxPoints = 1024; // that can be clicked

    void ForEachSpan(const TRect &clip, const TSpanVisitor &visit) const override;
    QSizeF Extent() const override;
    double CalcPerimeter() const override;
    void DrawLines(const TToolCanvas &canvas, int pointCount, const TMeasuringScale &scale) const override;
    void UpdateLabelAfterChange(TToolChange change, int index, TPointF delta,
                                const TImageViewArea &area) override;
    bool RightButtonEndsDrawing() const override { return true; }

private:
    void PlaceLabelAtTop(const TImageViewArea &area);
};

// Follows the mouse.
class ThxAreaFreeForm : public ThxAreaPoligon {
public:
    // Only hides the polygon's ID. The inherited ToolID() would still return 34, so it is
    // overridden along with it.
    static constexpr std::uint16_t ID = 37;

    std::uint16_t ToolID() const override { return ID; }
    void StartDrawing(TPointF startPoint, TPoint mousePos) override;
    void MouseMove(IhxMeasuringOwner &sender, const TMeasuringMouse &mouse,
                   const TImageViewArea &area) override;
    void MouseUp(IhxMeasuringOwner &sender, const TMeasuringMouse &mouse, const TImageViewArea &area,
                 TMouseUpResult &result) override;

protected:
    int LabelStage(int) const override { return std::numeric_limits<int>::max(); } // not while it is drawn
    std::vector<TPointF> MarkedPoints(int pointCount) const override;
    // Whatever the index, so the first and the last point are no exception.
    bool PointDragAllowed(int) const override { return false; }
};

// As older records have it; written back as any other free form.
class TOldFreeForm : public ThxAreaFreeForm {
public:
    // Kept apart from ID: ToolID() is inherited, so an object read from such a record reports 37.
    static constexpr std::uint16_t StoredID = 5;
    void LoadFromStream(TByteStream &stream) override;
};
