#pragma once

#include "viewer/panels/panel_image.h"

#include <optional>

class TdtmAnalisIMG;

struct TSeriesChoice {
    TImageSerFilterList Filter; // series IDs
    bool All = false;           // and then the filter is empty
};

// Shows the first image of every series, in a window with its corner there, and lets the user select
// some or take all. Without a value when the user cancels.
std::optional<TSeriesChoice> SelectSeriiImages(TIsobrList &images, const TdtmAnalisIMG &dataModule,
                                               QPoint leftTop);
