#pragma once

#include "imaging/draw/information_label.h"

#include <QString>

#include <vector>

class TDicomImage;

enum TDisplayArea : std::uint8_t {
    daLeftTop,
    daLeftBottom,
    daRightTop,
    daRightBottom,
    daCenterTop,
    daCenterBottom
};

struct TCornerText {
    TDisplayArea Area;
    int Row; // from 1, counted from the edge
    QString Text;
};

// What stands in the corners of an image of its modality and maker; on paper it differs.
std::vector<TCornerText> CornerTexts(const TDicomImage &image, bool isPaper, bool withWindow);

// The same as labels, which users can change.
enum TInformationLabelSet : std::uint8_t { ilsCommon, ilsGE, ilsGEMR, ilsSI, ilsSIMR };
std::vector<TDicomInformationLabel> PredefineInformationLabels(const TDicomImage &image,
                                                               TInformationLabelSet set);
std::vector<TDicomInformationLabel> DefaultInformationLabels(const TDicomImage &image);

QString WindowText(const TDicomImage &image);
