#pragma once

#include "image_model/geometry/view_area.h"

class QPainter;

// An image cut into sectors of one size, numbered row by row. The last ones reach beyond its
// right and bottom edge.
class TSectorViewingGrid {
public:
    void Init(int colCount, int rowCount, int colSize, int rowSize);
    int Count() const { return FColCount * FRowCount; }
    void SetCurrentSector(int sector) { FSector = sector; }
    TRect SectorRect(int sector) const; // in pixels of the image
    int SectorAt(TPoint pixel) const;   // of the image
    // With the current sector in red.
    void Draw(QPainter &canvas, const TImageViewArea &area) const;

private:
    int FColCount = 0, FRowCount = 0;
    int FColSize = 0, FRowSize = 0;
    int FSector = 0;
};
