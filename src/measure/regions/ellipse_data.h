#pragma once

#include "image_model/geometry/polygon.h"

// The major axis has the place and direction; of the other one the length alone counts.
struct TEllipseData {
    double AxisA = 0, AxisB = 0; // half their lengths, AxisA >= AxisB
    double CenterX = 0, CenterY = 0;
    double AngleAxisA = 0, SinAngleAxisA = 0, CosAngleAxisA = 0;

    static TEllipseData OfAxes(QPointF start1, QPointF end1, QPointF start2, QPointF end2);

    QPointF At(double angle) const;           // seen from the major axis
    double FociDistance(QPointF point) const; // to both of them; 2 AxisA on the border

    // The whole numbers of a row within the ellipse.
    struct TChord {
        int Left = 0, Right = 0; // Right is exclusive
        bool Empty() const { return Left >= Right; }
    };
    TChord Chord(int y, bool withBorder) const;
    std::vector<TPolygonRows::TSpan> Spans(const TRect &clip, bool withBorder) const; // row by row
};
