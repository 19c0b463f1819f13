/*
 * Converts between sector numbers and pixels of the image and draws the grid over the image.
 * SectorRect and SectorAt are each other's inverse, and both tolerate a grid that Init hasn't set
 * up.
 */
#include "viewer/panels/sectors/sector_grid.h"

#include <QPainter>

void TSectorViewingGrid::Init(int colCount, int rowCount, int colSize, int rowSize)
{
    *this = {};
    // The reset above also makes sector 0 current again.
    FColCount = colCount;
    FRowCount = rowCount;
    FColSize = colSize;
    FRowSize = rowSize;
}

TRect TSectorViewingGrid::SectorRect(int sector) const
{
    if (FColCount == 0)
        return {};
    // With 3 columns of 100 x 80 pixels, sector 7 is column 1 of row 2, so it starts at 100, 160.
    const int left = sector % FColCount * FColSize, top = sector / FColCount * FRowSize;
    return {left, top, left + FColSize, top + FRowSize};
}

int TSectorViewingGrid::SectorAt(TPoint pixel) const
{
    // The pixel must lie within the grid: an X past the last column would count into the next row.
    return FColCount == 0 ? 0 : pixel.Y / FRowSize * FColCount + pixel.X / FColSize;
}

void TSectorViewingGrid::Draw(QPainter &canvas, const TImageViewArea &area) const
{
    const auto toCanvas = [&area](int x, int y) {
        return ToQPoint(
            PointFToPoint(ImageToCanvasPoint(PointToPointF({x, y}), area, static_cast<float>(area.Zoom))));
    };
    const int width = FColCount * FColSize, height = FRowCount * FRowSize;
    canvas.setPen(Qt::yellow);
    for (int col = 0; col <= FColCount; ++col)
        canvas.drawLine(toCanvas(col * FColSize, 0), toCanvas(col * FColSize, height));
    for (int row = 0; row <= FRowCount; ++row)
        canvas.drawLine(toCanvas(0, row * FRowSize), toCanvas(width, row * FRowSize));
    const TRect current = SectorRect(FSector);
    canvas.setPen(Qt::red);
    // QRect includes both corners and drawRect reaches one pixel further, so one is taken off for
    // the red frame to fall on the grid lines.
    canvas.drawRect(QRect(toCanvas(current.Left, current.Top), toCanvas(current.Right, current.Bottom))
                        .adjusted(0, 0, -1, -1));
}
