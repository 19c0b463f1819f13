/*
 * Carries the viewer's settings between one object that the process shares and its file.
 * ForEachSetting holds the list of keys and members; loading, saving and resetting walk it with
 * different visitors, and the overloads of Read and Write choose the form in the file by the type
 * of the member. Loading converts the older keys first, then reads the list, then brings some
 * values into range. ButtonsVisible and CalcinatSettings are not in the list and are handled
 * beside it.
 */
#include "viewer/frame/frame_settings.h"

#include "foundation/settings_file.h"
#include "image_model/formats/dicom_export.h"
#include "platform/files/byte_stream.h"
#include "viewer/tools/calc_calcinat.h"

#include <QApplication>
#include <QFontInfo>

#include <algorithm>
#include <type_traits>

namespace {

const QString Section = "Анализ изображений", ButtonsSection = "Анализ изображений - видимость кнопок";

// Kept settings are read from the file but not written by SaveFrameSettings. Saved ones are
// written too, yet keep their value when the defaults are restored.
enum TUse { Kept, Saved, SavedAndReset }; // by the commands that save and that restore the defaults

// Every setting in the order of the file.
template <class TVisit>
void ForEachSetting(const TVisit &visit)
{
    // The visitor gets a pointer to the member, not a value, so that one walk can use two objects,
    // as the reset does with the defaults. The members differ in type, so a visitor has to be
    // generic.
    visit("Width", &TFrameSettings::Width, SavedAndReset);
    visit("Height", &TFrameSettings::Height, SavedAndReset);
    visit("WindowPosX", &TFrameSettings::WindowPosX, SavedAndReset);
    visit("WindowPosY", &TFrameSettings::WindowPosY, SavedAndReset);
    visit("SaveFilterIndexExport", &TFrameSettings::SaveFilterIndexExport, SavedAndReset);
    visit("VideoDecoderInst", &TFrameSettings::VideoDecoderInst, Kept);
    visit("PanelButtonsWidthHeight", &TFrameSettings::PanelButtonsWidthHeight, SavedAndReset);
    visit("SeriesPanelSize", &TFrameSettings::SeriesPanelSize, Saved);
    visit("SeriesPanelVisible", &TFrameSettings::SeriesPanelVisible, Saved);
    visit("ShowInfoMode", &TFrameSettings::ShowInfoMode, SavedAndReset);
    visit("ScrollBarOrientation", &TFrameSettings::ScrollBarOrientation, Kept);
    visit("ButtonPanelAlign", &TFrameSettings::ButtonPanelAlign, SavedAndReset);
    visit("MyrianPilotFileName", &TFrameSettings::MyrianPilotFileName, Kept);
    visit("TomTec3DFileName", &TFrameSettings::TomTec3DFileName, Kept);
    visit("TomTecWindowMonitorNumber", &TFrameSettings::TomTecWindowMonitorNumber, Kept);
    visit("DicomServerLocalPort", &TFrameSettings::DicomServerLocalPort, Kept);
    visit("Proc3DDefault", &TFrameSettings::Proc3DDefault, SavedAndReset);
    visit("PathImagesICR", &TFrameSettings::PathImagesICR, Kept);
    visit("WindowWidthOptimalScale", &TFrameSettings::WindowWidthOptimalScale, Kept);
    visit("WindowCenterOptimalScale", &TFrameSettings::WindowCenterOptimalScale, Kept);
    visit("GammaCorrIndexOptimal", &TFrameSettings::GammaCorrIndexOptimal, Kept);
    visit("FilterOptimal", &TFrameSettings::FilterOptimal, Kept);
    visit("GrayGlyphButton", &TFrameSettings::GrayGlyphButton, Kept);
    visit("LupaSize", &TFrameSettings::LupaSize, SavedAndReset);
    visit("LupaZoom", &TFrameSettings::LupaZoom, SavedAndReset);
    visit("PanelsConfig", &TFrameSettings::PanelsConfig, SavedAndReset);
    visit("PanelsMPRConfig", &TFrameSettings::PanelsMPRConfig, SavedAndReset);
    visit("SeriesPanelAlign", &TFrameSettings::SeriesPanelAlign, SavedAndReset);
    visit("FormatExportDicomFiles", &TFrameSettings::FormatExportDicomFiles, SavedAndReset);
    visit("DeleteFolderAfterImport", &TFrameSettings::DeleteFolderAfterImport, SavedAndReset);
    visit("ImportFolderDefault", &TFrameSettings::ImportFolderDefault, SavedAndReset);
    visit("SectorViewingMode", &TFrameSettings::SectorViewingMode, SavedAndReset);
    visit("MeasureAngleKind", &TFrameSettings::MeasureAngleKind, SavedAndReset);
    visit("MeasureAreaKind", &TFrameSettings::MeasureAreaKind, SavedAndReset);
}

// Class types other than QString go through SaveToStream and LoadFromStream, so a new setting of
// such a type needs both.
template <class T>
concept TLayout = std::is_class_v<T> && !std::is_same_v<T, QString>;

template <std::integral T>
void Write(TIniFileKIV &file, const char *key, T value)
{
    // bool is an integral type as well and would otherwise be stored as a number.
    if constexpr (std::is_same_v<T, bool>)
        file.WriteBool(Section, key, value);
    else
        file.WriteInteger(Section, key, value);
}

void Write(TIniFileKIV &file, const char *key, double value)
{
    file.WriteFloat(Section, key, value);
}

void Write(TIniFileKIV &file, const char *key, const QString &value)
{
    file.WriteString(Section, key, value);
}

template <TLayout T>
void Write(TIniFileKIV &file, const char *key, const T &value)
{
    TMemoryStream stream;
    value.SaveToStream(stream);
    file.WriteBinaryStream(Section, key, stream);
}

template <std::integral T>
void Read(TIniFileKIV &file, const char *key, T &value)
{
    // The value that the member already has is passed as the default, so a key that is absent
    // leaves it as it was.
    if constexpr (std::is_same_v<T, bool>)
        value = file.ReadBool(Section, key, value);
    else
        value = static_cast<T>(file.ReadInteger(Section, key, value));
}

void Read(TIniFileKIV &file, const char *key, double &value)
{
    value = file.ReadFloat(Section, key, value);
}

void Read(TIniFileKIV &file, const char *key, QString &value)
{
    value = file.ReadString(Section, key, value);
}

template <TLayout T>
void Read(TIniFileKIV &file, const char *key, T &value)
{
    // A layout that the file lacks is written there at once with its present value, and
    // LoadFromStream is not called. Loading can therefore change the file.
    if (!file.ValueExists(Section, key))
        return Write(file, key, value);
    TMemoryStream stream;
    file.ReadBinaryStream(Section, key, stream);
    // The layout begins at the start of the stream, wherever filling it has left the position.
    stream.SetPosition(0);
    value.LoadFromStream(stream);
}

// Settings of older versions become those of today and leave the file.
void TakeOlderKeys(TIniFileKIV &file, TFrameSettings &settings)
{
    // The key is deleted after its use, so a conversion happens once and cannot override a later
    // choice.
    const auto take = [&file](const char *key, const auto &use) {
        if (!file.ValueExists(Section, key))
            return;
        use();
        file.DeleteKey(Section, key);
    };
    take("ButtonWidthHeightNew", [&] {
        // The older number is half of today's: 42 in the file gives 84. The fallback is halved
        // first for the same reason.
        settings.PanelButtonsWidthHeight =
            2 * file.ReadInteger(Section, "ButtonWidthHeightNew", settings.PanelButtonsWidthHeight / 2);
    });
    static constexpr std::pair<const char *, TShowInfoModeItem> infoKeys[] = {
        {"ShowImageLabel", imText}, {"ShowIsmer", imIsmerVisible}, {"ShowScanPlan", imShowRefImage}};
    for (const auto &[key, item] : infoKeys)
        take(key, [&, key = key, item = item] {
            const bool shown = file.ReadBool(Section, key, true);
            // Sets or clears the one bit of this key and leaves the others alone: a false
            // ShowIsmer takes away imIsmerVisible, while imText stays.
            settings.ShowInfoMode = static_cast<TShowInfoMode>(shown ? settings.ShowInfoMode | item
                                                                     : settings.ShowInfoMode & ~item);
        });
}

} // namespace

TFrameSettings &FrameSettings()
{
    // Built at the first call, so its members do not depend on the order in which the globals of
    // other files are set up.
    static TFrameSettings settings;
    return settings;
}

int ByLetters(int size)
{
    constexpr int smallest = 12;
    // Multiplies before the integer division, so fractions of the ratio count: 160 becomes 240
    // with letters of 18 pixels and 173 with 13. Below 12 pixels the size stays as it is.
    return std::max(size, size * QFontInfo(QApplication::font()).pixelSize() / smallest);
}

void TFrameSettings::LoadFrameSettings(const QString &fileName)
{
    // Later calls do nothing, even with another file name, so values changed in memory are not
    // overwritten.
    if (FLoaded)
        return;
    TIniFileKIV file(fileName);
    TakeOlderKeys(file, *this);
    // Before the reading, so that it enlarges the built-in size; a size from the file then
    // replaces it unscaled.
    SeriesPanelSize = ByLetters(SeriesPanelSize);
    ForEachSetting([&](const char *key, auto setting, TUse) { Read(file, key, this->*setting); });
    ButtonsVisible = file.ReadSectionValues(ButtonsSection);
    // Needs Width and Height from the file, so it comes after the loop. In a window of 800 by 600
    // a stored 500 becomes 300 and a stored 10 becomes 40. The halves win over the lower limit: a
    // height of 60 gives 30.
    SeriesPanelSize = std::min({std::max(SeriesPanelSize, 40), Width / 2, Height / 2});
    // The loop has set the member alone; this checks the number and passes it to the global as
    // well.
    SetFormatExportDicomFiles(FormatExportDicomFiles);
    CalcinatSettings().LoadConfig(file);
    FLoaded = true;
}

void TFrameSettings::SaveFrameSettings(const QString &fileName)
{
    TIniFileKIV file(fileName);
    ForEachSetting([&](const char *key, auto setting, TUse use) {
        if (use != Kept)
            Write(file, key, this->*setting);
    });
    // Splits at the first equals sign: "Name=1" is written as key Name with value 1, and further
    // equals signs stay in the value.
    for (const QString &button : std::as_const(ButtonsVisible))
        file.WriteString(ButtonsSection, button.section('=', 0, 0), button.section('=', 1));
    CalcinatSettings().SaveConfig(file);
}

void TFrameSettings::SaveImportFolder(const QString &fileName) const
{
    // Writes these two keys alone, so other changes that the user has not saved stay out of the
    // file.
    TIniFileKIV file(fileName);
    Write(file, "ImportFolderDefault", ImportFolderDefault);
    Write(file, "DeleteFolderAfterImport", DeleteFolderAfterImport);
}

void TFrameSettings::SetFrameSettingsDefault(const QString &fileName)
{
    // A fresh object holds the initial values of the class, without anything from the file or the
    // scaling by ByLetters.
    const TFrameSettings defaults;
    ForEachSetting([&](const char *, auto setting, TUse use) {
        if (use == SavedAndReset)
            this->*setting = defaults.*setting;
    });
    CalcinatSettings() = {};
    // The global must follow the member, which the loop has just reset.
    SetFormatExportDicomFiles(FormatExportDicomFiles);
    SaveFrameSettings(fileName);
}

void TFrameSettings::SetFormatExportDicomFiles(int value)
{
    // Any number but dffImplicit and dffPacked, such as a stray one from the file, becomes
    // dffExplicit.
    const TFormatExportDicomFiles format =
        value == dffImplicit || value == dffPacked ? TFormatExportDicomFiles(value) : dffExplicit;
    // The member hides the global of the same name, hence the colons in the second assignment.
    FormatExportDicomFiles = format;
    ::FormatExportDicomFiles = format;
}
