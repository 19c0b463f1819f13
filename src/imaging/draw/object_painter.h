/*
 * Declares the painter that puts one draw object on one target, with helpers for shifting points
 * and splitting text. The public methods build on the private ones, which take points in screen
 * coordinates from At and draw through Line, Text and Label.
 */
#pragma once

#include "imaging/draw/draw_objects.h"
#include "imaging/draw/draw_target.h"

#include <QPen>

#include <algorithm>

inline TPoint Moved(TPoint p, int dx, int dy)
{
    return {p.X + dx, p.Y + dy};
}

QStringList LinesOf(const std::string &text);

// Draws one object: its text, then its figure.
class TObjectPainter {
public:
    // Keeps references only, so object, image and target must outlive the painter.
    TObjectPainter(const TDicomDrawObject &object, const TDicomImage &image, TDrawTarget &target);

    void DrawTextBlock();
    void DrawFigure();
    void DrawHandles();

private:
    TPoint At(int index) const { return FObject.ScreenPoint(index); }
    // Sorted, so Left is never above Right whichever way the points were set; needs two points.
    TRect Box() const // of the first two points
    {
        const TPoint a = At(0), b = At(1);
        return {std::min(a.X, b.X), std::min(a.Y, b.Y), std::max(a.X, b.X), std::max(a.Y, b.Y)};
    }
    TPoint Center() const { return {(Box().Left + Box().Right) / 2, (Box().Top + Box().Bottom) / 2}; }

    // The pen is a copy because its colour is changed for the shadow.
    void Line(TPoint from, TPoint to, QPen pen) const;
    void Line(TPoint from, TPoint to) const { Line(from, to, FPen); }
    void Polyline(int first, int last) const;
    void Rectangle(const TRect &rect, const QPen &pen) const;
    void Text(TPoint at, const QString &text) const;  // in the object's colours
    void Label(TPoint at, const QString &text) const; // legible everywhere
    // Despite being const it may draw on the target.
    TPoint TextPlace() const;
    void DrawLegend() const;

    // Half the side: a handle at (100, 50) spans (96, 46) to (104, 54).
    static constexpr int HandleSize = 4;
    void Cross(TPoint at) const;
    void DrawRuler(int from, int to) const;
    void DrawHeightMarker() const;
    void DrawWidthMarker() const;
    void DrawAngle() const;
    void DrawCross() const;
    void DrawArrow() const;
    void DrawCircle() const;
    void DrawEllipse() const;
    void DrawTextBox() const;
    void DrawRectLabel() const;
    void DrawPerpendicular() const;
    void DrawReferenceLine() const;
    void DrawContours() const;

    const TDicomDrawObject &FObject;
    const TDicomImage &FImage;
    TDrawTarget &FTarget;
    // Must stay before FPen, whose initializer reads it.
    const bool FIsCanvas;
    const int FFontSize;
    QPen FPen;
};
