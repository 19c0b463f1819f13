/*
 * Keeps the atlas settings in one object for the whole process, read from the configuration file
 * at the first request and written back by Save. Windows change that object directly through the
 * reference from AtlasSettings.
 */
#include "viewer/reference/atlas_settings.h"

#include "foundation/settings_file.h"

namespace {

const QString Section = "Атлас изображений";
constexpr int LandscapeOrientation = 2;

TAtlasSettings ReadSettings(const QString &configFileName)
{
    TIniFileKIV file(configFileName);
    TAtlasSettings settings;
    // The value already in the struct serves as the default, so without a Width key the width
    // stays 800.
    const auto read = [&file](const char *key, int &value) { value = file.ReadInteger(Section, key, value); };
    read("Width", settings.Width);
    read("Height", settings.Height);
    read("PanelAtlasWidth", settings.PanelAtlasWidth);
    read("PanelProtocolHeight", settings.PanelProtocolHeight);
    settings.SortFields = file.ReadString(Section, "SortFields", {});
    settings.SortFieldsCaption = file.ReadString(Section, "SortFieldsCaption", {});
    TAtlasSettings::TPrint &print = settings.Print;
    print.FontName = file.ReadString(Section, "FontNamePrn", print.FontName);
    read("FontSizePrn", print.FontSize);
    read("OtstTopPrn", print.Top);
    read("OtstLeftPrn", print.Left);
    read("OtstRightPrn", print.Right);
    read("OtstBottomPrn", print.Bottom);
    // A missing key counts as 2 and gives landscape, as the struct does; any other number gives
    // portrait.
    print.Landscape =
        file.ReadInteger(Section, "PageOrientation", LandscapeOrientation) == LandscapeOrientation;
    settings.AutoLoadImages = file.ReadBool(Section, "AutoLoadImages", settings.AutoLoadImages);
    return settings;
}

} // namespace

// The keys have to be the same as in ReadSettings, or a value would be stored and not found again.
void TAtlasSettings::Save(const QString &configFileName) const
{
    TIniFileKIV file(configFileName);
    file.WriteInteger(Section, "Width", Width);
    file.WriteInteger(Section, "Height", Height);
    file.WriteInteger(Section, "PanelAtlasWidth", PanelAtlasWidth);
    file.WriteInteger(Section, "PanelProtocolHeight", PanelProtocolHeight);
    file.WriteString(Section, "SortFields", SortFields);
    file.WriteString(Section, "SortFieldsCaption", SortFieldsCaption);
    file.WriteBool(Section, "AutoLoadImages", AutoLoadImages);
    file.Save();
}

TAtlasSettings &AtlasSettings(const QString &configFileName)
{
    // Initialized once: a later call with another file name gets the same object, and the changes
    // that one window makes are seen by the others.
    static TAtlasSettings settings = ReadSettings(configFileName);
    return settings;
}
