/*
 * Lays images out on a page as a grid of equal cells, filled row by row, and draws each one
 * centred in its cell with its proportions kept. PrintImages finds the cell; PrintImage fetches
 * the bitmap and fits it. The caller's index counts cells, not images, and goes on from call to
 * call, so several lists can share one page.
 */
#include "dicom/object_list/datasets.h"
#include "imaging/dicom_image.h"
#include "imaging/draw/draw_target.h"
#include "platform/rounding.h"

#include <QPainter>

void TDicomDatasets::PrintImages(QPainter &canvas, const TRect &area, int &index, int columns, int rows,
                                 bool isSelected) const
{
    const int count = isSelected ? GetSelectedCountForPrint() : GetCount();
    if (columns <= 0 || rows <= 0 || index < 0)
        return;
    const int width = area.Width() / columns, height = area.Height() / rows;
    // A full page ends the loop. With 3 columns, index 5 gives column 2 of row 1, both counted
    // from 0.
    for (int image = 0; image < count && index < columns * rows; ++image, ++index) {
        const int left = area.Left + index % columns * width, top = area.Top + index / columns * height;
        PrintImage(canvas, {left, top, left + width, top + height}, image, isSelected);
    }
}

void TDicomDatasets::PrintImage(QPainter &canvas, const TRect &cell, int index, bool isSelected) const
{
    TDicomDataset *shown = isSelected ? nullptr : GetItemByIndex(index);
    TDicomAttributes *attributes = isSelected ? GetSelectedForPrint(index)
                                   : shown    ? &shown->Attributes()
                                              : nullptr;
    TDicomImage *image = attributes ? attributes->ImageData() : nullptr;
    QImage bitmap;
    // An image that cannot be had leaves its cell empty, as PrintImages counts the cell all the
    // same.
    if (!image || !image->AssignToBitmap24(bitmap) || bitmap.isNull())
        return;
    constexpr int mostPixels = 1024; // what a cell of a film shows
    if (bitmap.width() > mostPixels || bitmap.height() > mostPixels)
        bitmap = bitmap.scaled(
            mostPixels, std::max(1, TruncTo(double{1} * bitmap.height() / bitmap.width() * mostPixels)));

    constexpr int gap = 2;
    const int width = cell.Width() - gap, height = cell.Height() - gap;
    if (width <= 0 || height <= 0)
        return;
    const double ratio = double{1} * bitmap.height() / bitmap.width();
    // A bitmap of 400 by 200 has the ratio 0.5; in a cell of 102 by 102, less the gap, it becomes
    // 100 by 50 and starts 25 below the cell's top.
    const bool isFlat = ratio < double{1} * height / width;
    const int fitWidth = isFlat ? width : TruncTo(height / ratio);
    const int fitHeight = isFlat ? TruncTo(width * ratio) : height;
    const int left = cell.Left + (width - fitWidth) / 2, top = cell.Top + (height - fitHeight) / 2;
    StretchDrawBitmapDIB(canvas, {left, top, left + fitWidth, top + fitHeight}, bitmap);
}
