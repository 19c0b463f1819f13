#pragma once

#include "image_model/image/isobr.h"

// Why two pictures cannot become one: another patient's, taken from the other side, or
// other kinds of values. Empty when they can.
QString ReasonAgainstMerging(const TIsobr &image1, const TIsobr &image2);

// Two pictures of 16-bit grey on one canvas: the first at the top, the second wherever it is
// moved, mixed with what lies there already.
class TImageMerging {
public:
    TImageMerging(const IIsobr &image1, const IIsobr &image2);

    const IIsobr &Canvas() const { return FCanvas; }
    TPoint StartPosition() const; // centred below the first one
    // Of the second picture's top left corner. Percents: at 100 it hides the first one.
    void Place(TPoint position, int transparency);
    // The canvas down to the last row with a picture; null for less than two rows.
    IIsobr GetImageMerge() const;

private:
    template <class T>
    void FillRows(int y1, int y2);
    template <class T>
    void MixRow(T *canvas, const T *row) const;

    const IIsobr FImage1, FImage2;
    const TImgRef FPixels1, FPixels2;
    const IIsobr FCanvas;
    int FBackground = 0;
    TPoint FPosition;
    int FWeight = 0; // of the second picture, in 1/256
    bool FFilled = false;
};
