#pragma once

#include "imaging/draw/corner_texts.h"
#include "imaging/draw/draw_target.h"

class TDicomImage;

// Writes and draws over a picture of an image.
class TImageOverlay {
public:
    TImageOverlay(TDicomImage &image, TDrawTarget &target);

    // The image's labels or, when it has none, the texts for its modality.
    void OverlayLabels(bool displayWLLabel);
    void myTextOut(TDisplayArea area, int row, const QString &text);
    void DisplayCommonListForVR();                // what was examined, on images that ask for it
    void DrawImageScale(bool right, bool bottom); // rulers; paper also names the sides
    void DrawImagePosition();                     // letters of the patient's sides
    void LoadUserDrawObjectToBitmap(int left, int top, double zoom);
    // The image's measured values, a line each: the names end where the values begin.
    void DrawMeasureReport(double top, double left);

private:
    void DrawInformationLabels(bool displayWLLabel);
    void DrawScale(bool isUpright, double step) const;
    void DrawSideNames();
    void DrawMarkedRegions();
    TPoint Place(TDisplayArea area, int row, const QString &text) const;

    TDicomImage &FImage;
    TDrawTarget &FTarget;
    const int FFontSpacing; // points
};

// Names as people read them: without the signs between their parts.
QString CleanOverlayText(const QString &text);
