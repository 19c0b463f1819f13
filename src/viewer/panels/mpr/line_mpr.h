#pragma once

#include "image_model/derived/slice_mpr.h"
#include "image_model/geometry/view_area.h"

#include <QCursor>
#include <QPointF>

class QPainter;

// What a drag does, by the place on the line where it starts.
enum TLineMPRMode : std::uint8_t {
    lmNone,
    lmMoveNormal, // the line's body: the plane moves along its normal
    lmMove1,      // the diamonds: it follows the mouse
    lmMove2,
    lmResize1, // the ends
    lmResize2,
    lmRotate1, // the circles: it turns about the middle of the line
    lmRotate2
};

// The line where a plane crosses the plane of another view, which draws it and lets the user
// drag it. Number 1 is the start of the line, number 2 its end.
class ThxLineMPR {
public:
    ThxLineMPR(TSliceMPR &slice, const TSliceMPR &parent);

    const TSliceMPR &Slice() const { return FSlice; }
    const ThxLine2D &Line() const { return FLine; }          // in pixels of the view's picture
    bool Exists() const { return FLine.P1() != FLine.P2(); } // planes need not cross
    void SetLineLocation();                                  // after one of the planes has changed

    TLineMPRMode GetProcessingMode(QPointF pos, const TImageViewArea &area) const;
    QCursor GetModeCursor(TLineMPRMode mode) const;
    // A step of a drag from one mouse position to the next. False when the plane stays.
    bool MouseProcessing(TLineMPRMode mode, QPointF from, QPointF to, const TImageViewArea &area);
    void Paint(QPainter &canvas, const TImageViewArea &area) const;

private:
    bool ChangePlane(TLineMPRMode mode, const ThxLine2D &line, double turn);

    TSliceMPR &FSlice;
    const TSliceMPR &FParent;
    ThxLine2D FLine;
};
