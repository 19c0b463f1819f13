#pragma once

class QWidget;

// For TPanelImage::SelectImagesAfterN: asks how many images lie between two selected ones, how many
// are selected at most (0: any number), and whether the first one is the current image.
bool SelectImagesDialog(QWidget *opener, int &skip, int &maxCount, bool &fromCurrent);
