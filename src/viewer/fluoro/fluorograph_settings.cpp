/*
 * Reads and writes the settings section of the fluorography viewer and holds the one object that
 * its frames share. Each frame loads it from the file when it is built, which overwrites what was
 * there.
 */
#include "viewer/fluoro/fluorograph_settings.h"

#include "foundation/settings_file.h"
#include "image_model/processing/image_filters.h"

#include <algorithm>

namespace {

const QString Section = "АРМ флюорограф";
constexpr int ShownItems = imText | imDICOMText | imIsmerVisible;

} // namespace

void TFluorographSettings::Load(const QString &fileName)
{
    // A fresh object supplies the defaults, since this one may still hold values from an earlier
    // load.
    const TFluorographSettings defaults;
    TIniFileKIV file(fileName);
    // Out of range values move to the nearest bound: 0 columns become 1, and 500 become 100.
    SeriesColCount = std::clamp(file.ReadInteger(Section, "SeriesColCount", defaults.SeriesColCount), 1, 100);
    ShowInfoMode = static_cast<TShowInfoMode>(file.ReadInteger(Section, "ShowInfoMode", defaults.ShowInfoMode)
                                              & ShownItems);
    Filtr10Level = std::clamp(file.ReadInteger(Section, "Filtr10Level", 50), 0, 100);
    SeriesPanelHeight =
        std::clamp(file.ReadInteger(Section, "SeriesPanelHeight", defaults.SeriesPanelHeight), 20, 2000);
    // Nothing uses these; the file lists them for older workstations.
    file.ReadString(Section, "FilterIDList", "6,2");
    file.ReadBool(Section, "AutoFilter", true);
}

void TFluorographSettings::Save(TIniFileKIV &file) const
{
    // The column count is only ever read from the file, so it is not written back.
    file.WriteInteger(Section, "SeriesPanelHeight", SeriesPanelHeight);
    file.WriteInteger(Section, "ShowInfoMode", ShowInfoMode);
}

TFluorographSettings &FluorographSettings()
{
    static TFluorographSettings settings;
    return settings;
}
