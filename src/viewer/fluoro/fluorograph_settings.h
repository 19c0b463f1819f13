#pragma once

#include "viewer/panels/image_form.h"

class TIniFileKIV;

// What the user has chosen for the viewer of a fluorography workstation. All its frames share it.
struct TFluorographSettings {
    int SeriesColCount = 8; // images side by side in the row
    TShowInfoMode ShowInfoMode = imText | imIsmerVisible;
    int SeriesPanelHeight = 90;

    void Load(const QString &fileName);
    void Save(TIniFileKIV &file) const;
};

TFluorographSettings &FluorographSettings();
