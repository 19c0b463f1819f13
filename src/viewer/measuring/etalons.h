#pragma once

#include "viewer/module/lexem_images.h"

class QMenu;
class TIsobr;

// The calibration references of a department, for the user to choose one.
void FillEtalonMenu(QMenu &menu, const TLexImgList &etalons,
                    const std::function<void(const TLexImgData &)> &chosen);
void ApplyEtalon(TIsobr &image, const TLexImgData &etalon);
