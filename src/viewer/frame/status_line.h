#pragma once

#include "image_model/image/isobr.h"

#include <QWidget>

class QLabel;
class QProgressBar;

// The strip below the images: progress of a load, the pixel under the mouse, and the
// colours of the palette from the darkest value to the brightest.
class TStatusLine : public QWidget {
public:
    explicit TStatusLine(QWidget *parent);

    void ShowPixel(TIsobr &image, TPoint pixel); // of the image
    void ClearPixel();
    void ShowPalette(TPaletteType palette); // tpCustom: plain grey

    QProgressBar *const StudyProgress, *const ImageProgress;

private:
    class TPaletteStrip;

    QLabel *const FX, *const FY, *const FValue;
    TPaletteStrip *const FPalette;
};
