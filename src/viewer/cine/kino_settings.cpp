/*
 * Holds the cine window settings in one object for the whole process and moves them to and from a
 * section of an ini file. Loading and saving walk the same table of integer fields, so a new one
 * needs a single entry there, while AutoPlayShow is handled separately in both.
 */
#include "viewer/cine/kino_settings.h"

#include "foundation/settings_file.h"

namespace {

const QString Section = "Кино";

constexpr std::pair<const char *, int TKinoSettings::*> Numbers[] = {
    {"Width", &TKinoSettings::Width},
    {"Height", &TKinoSettings::Height},
    {"WindowPosX", &TKinoSettings::WindowPosX},
    {"WindowPosY", &TKinoSettings::WindowPosY},
};

} // namespace

TKinoSettings &KinoSettings()
{
    static TKinoSettings settings;
    return settings;
}

void TKinoSettings::Load(const QString &fileName)
{
    // A second read would overwrite values changed since the first.
    if (FLoaded)
        return;
    TIniFileKIV file(fileName);
    // The present value is passed as the default for a key that the file lacks.
    for (const auto &[key, value] : Numbers)
        this->*value = file.ReadInteger(Section, key, this->*value);
    AutoPlayShow = file.ReadBool(Section, "AutoPlayShow", AutoPlayShow);
    FLoaded = true;
}

void TKinoSettings::Save(const QString &fileName) const
{
    TIniFileKIV file(fileName);
    for (const auto &[key, value] : Numbers)
        file.WriteInteger(Section, key, this->*value);
    file.WriteBool(Section, "AutoPlayShow", AutoPlayShow);
}
