#pragma once

#include <QCursor>

// The program's own cursors, under the numbers that windows know them by.
enum TImageCursor : int {
    crJarkKontr = 156, // brightness and contrast
    crZoom = 157,
    crCross = 158,
    crPencil = 159,
    crRotate = 160,
};

// Main thread only.
const QCursor &ImageCursor(TImageCursor cursor);
