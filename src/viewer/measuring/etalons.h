#pragma once

#include "viewer/measuring/calibration.h"
#include "viewer/module/lexem_images.h"

class QMenu;
class TIsobr;

// The calibration references of a department, for the user to choose one.
void FillEtalonMenu(QMenu &menu, const TLexImgList &etalons,
                    const std::function<void(const TLexImgData &)> &chosen);

// Their spacing is that of the picture as the device gave it, however it is turned on the screen.
TLexImgData MakeEtalon(const QString &name, TPixelSpacing spacing, const TIsobr &image);
void ApplyEtalon(TIsobr &image, const TLexImgData &etalon);
