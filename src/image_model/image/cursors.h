#pragma once

#include <QCursor>

// The program's own cursors, under the numbers that windows know them by.
enum TImageCursor : int {
    crJarkKontr = 156, // brightness and contrast
    crZoom = 157,
    crCross = 158,
    crPencil = 159,
    crRotate = 160,
    crDcmZoomMeno = 1778,
    crDcmZoomPiu,
    crDcmWindow,
    crDcmPenna,
    crDcmRoi,
    crDcmHand,
    crDcmHWrite,
    crDcmMove2,
    crDcmMoveY,
    crDcmMove1,
    crDcmMoveX,
    crDcmMove,
    crDcmResize,
};

// Main thread only.
const QCursor &ImageCursor(TImageCursor cursor);
