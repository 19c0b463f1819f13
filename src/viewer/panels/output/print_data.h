#pragma once

#include "viewer/panels/over_text.h"

class TImageView;
class TWorkProgress;

// What one view shows, captured for a file, paper or film. Views are drawn to scale: a point of
// the view lies at PositionInParent + (Mx, My) x point on the canvas. Once filled, it needs
// neither the view nor its window, and can be drawn on another thread.
struct TPrintDataItem {
    // Left and top say where the panel lies on the sheet, in screen pixels; mx and my are canvas
    // pixels per screen pixel, scaleX and scaleY screen pixels per millimetre of the sheet.
    // Nothing is captured of a view without a picture.
    void FillPrintData(TImageView &view, int left, int top, double mx, double my, double scaleX,
                       double scaleY, TPrintDest dest);
    bool Empty() const { return !IsobrView; }
    // On paper a picture takes seconds, in which the progress lives.
    void Draw(QPainter &canvas, TWorkProgress *progress = nullptr) const;

    TPointF PositionInParent;
    IIsobr IsobrView, RefImage; // the second one may be null
    TImagingParams ImagingParamsPrn;
    TOverlayViewParams OverlayParamsPrn; // of the image's DICOM overlay plane
    TImageViewArea ImageViewArea;
    double Mx = 1, My = 1, ScaleX = 1, ScaleY = 1;
    TRectF DestRect, DestRectClient, DestRectRefImage; // the view, within its frame, and the scout
    int FontHeight = 1, PenWidth = 1;
    TPrintDest PrintDest = pdScreen;
    TShowInfoMode ShowInfoMode = 0;
    TImageViewOverText ImageViewOverText;

private:
    void CalcPrintRects();
    TOverlayViewParams PlaceOnCanvas(const TRectF &pixels) const;
    void PrintImageOverlay(QPainter &canvas) const; // all but the picture
    void PrintRefImage(QPainter &canvas) const;
    void PrintMeasurements(QPainter &canvas, const TRectF &limits) const;
};
