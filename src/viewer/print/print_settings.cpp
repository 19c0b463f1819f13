/*
 * Keeps the choices for the two kinds of print window and moves them between memory and a settings
 * file. PrintSettings owns one object for each kind, and the other functions change or save that
 * object in place, so its users see the new values at once. ForEachSetting is the one list of keys
 * that loading and saving share. The panel layouts go through ReadLayout and WriteLayout as binary
 * records, whose format must be kept the same in both.
 */
#include "viewer/print/print_settings.h"

#include "foundation/settings_file.h"
#include "platform/files/byte_stream.h"
#include "platform/files/record_fields.h"

#include <algorithm>
#include <type_traits>

namespace {

constexpr int MaxImages = 100, MaxPanels = 10; // across and down
// Two 4-byte counts, two 8-byte scales, one byte for the mode and 7 bytes of room: 8 + 16 + 1 + 7
// = 32.
constexpr std::int64_t LayoutRecordSize = 32;
constexpr TShowInfoMode FullText = imText | imDICOMText | imIsmerVisible;

// Every setting in the order of the file.
template <class TVisit>
void ForEachSetting(TPrintSettings &settings, bool printNew, const TVisit &visit)
{
    visit("Width", settings.Width);
    visit("Height", settings.Height);
    visit("WindowPosX", settings.WindowPosX);
    visit("WindowPosY", settings.WindowPosY);
    visit("WidthPanelView", settings.WidthPanelView);
    visit("ShowInfoModeSel", settings.ShowInfoModeSel);
    visit("OtstLeftMM", settings.OtstLeftMM);
    visit("OtstRightMM", settings.OtstRightMM);
    visit("OtstTopMM", settings.OtstTopMM);
    visit("OtstBottomMM", settings.OtstBottomMM);
    visit("IntervalMM", settings.IntervalMM);
    visit("ProtocolVisible", settings.ProtocolVisible);
    visit("PanelColCount", settings.PanelColCount);
    visit("PanelRowCount", settings.PanelRowCount);
    visit("ImagesColCountSel", settings.ImagesColCountSel);
    visit("ImagesRowCountSel", settings.ImagesRowCountSel);
    visit("DICOMPrinter", settings.DICOMPrinter);
    visit("DICOMPrinterID", settings.DICOMPrinterID);
    visit("DICOMPageFormat", settings.DICOMPageFormat);
    visit("DICOMPageOrientation", settings.DICOMPageOrientation);
    visit("DicomMediumType", settings.DicomMediumType);
    visit("ZoomRealProc", settings.ZoomRealProc);
    // These settings concern one kind of window each, so the other kind's section does not get
    // them.
    if (printNew) {
        visit("FormStyleOnTopDCM", settings.FormStyleOnTopDCM);
        visit("NewPageAuto", settings.NewPageAuto);
    } else {
        visit("ProtocolSeparately", settings.ProtocolSeparately);
    }
}

// Both kinds can use the same file, since each has its own section. These names belong to the file
// format as well.
QString Section(bool printNew)
{
    return printNew ? "Печать DICOM изображений" : "Печать изображений";
}

TImagesColRowCount ReadLayout(TIniFileKIV &file, const QString &section)
{
    TMemoryStream stream;
    file.ReadBinaryStream(section, "ImagesColRowCount", stream);
    // Reading has to begin at the start, wherever filling the stream has left the position.
    stream.SetPosition(0);
    TImagesColRowCount layout;
    // Asks for a whole record, so a cut-off rest is ignored: 70 bytes give two records and 6
    // unused bytes. The second limit, 10 * 10 = 100 records, is the largest grid of panels.
    while (stream.BytesLeft() >= LayoutRecordSize && layout.size() < MaxPanels * MaxPanels) {
        TColRowCount item;
        // A damaged file must not lead to an empty or huge grid: 0 becomes 1, and 5000 becomes
        // 100.
        item.ColCount = std::clamp(ReadValue<std::int32_t>(stream), 1, MaxImages);
        item.RowCount = std::clamp(ReadValue<std::int32_t>(stream), 1, MaxImages);
        item.ScaleX = ReadValue<double>(stream);
        item.ScaleY = ReadValue<double>(stream);
        item.ShowInfoMode = ReadValue<std::uint8_t>(stream);
        // Skips the room behind the mode, so that the next record starts at a multiple of 32.
        stream.SetPosition(stream.Position() + 7);
        layout.push_back(item);
    }
    return layout;
}

void WriteLayout(TIniFileKIV &file, const QString &section, const TImagesColRowCount &layout)
{
    TMemoryStream stream;
    // Order and width of the fields must match ReadLayout. The mode is written with 8 bytes to
    // fill the record.
    for (const TColRowCount &item : layout) {
        WriteValue<std::int32_t>(stream, item.ColCount);
        WriteValue<std::int32_t>(stream, item.RowCount);
        WriteValue<double>(stream, item.ScaleX);
        WriteValue<double>(stream, item.ScaleY);
        WriteValue<std::uint64_t>(stream, item.ShowInfoMode); // one byte and room behind it
    }
    file.WriteBinaryStream(section, "ImagesColRowCount", stream);
}

} // namespace

TPrintSettings &PrintSettings(bool printNew)
{
    // Both objects are made at the first call and live until the process ends, so a reference to
    // them may be kept. Nothing here guards them against use from several threads.
    static TPrintSettings ordinary, collection;
    return printNew ? collection : ordinary;
}

void LoadPrintSettings(bool printNew, const QString &fileName)
{
    TPrintSettings &settings = PrintSettings(printNew);
    const QString section = Section(printNew);
    TIniFileKIV file(fileName);
    // Each current value is passed as the default, so a key that the file lacks leaves the setting
    // as it is.
    ForEachSetting(settings, printNew, [&]<class T>(const char *key, T &value) {
        if constexpr (std::is_same_v<T, bool>)
            value = file.ReadBool(section, key, value);
        else if constexpr (std::is_same_v<T, int>)
            value = file.ReadInteger(section, key, value);
        else if constexpr (std::is_same_v<T, double>)
            value = file.ReadFloat(section, key, value);
        else
            value = file.ReadString(section, key, value);
    });
    // Read outside the common list because SavePrintSettings does not write it.
    settings.GrayGlyphButton = file.ReadBool(section, "GrayGlyphButton", settings.GrayGlyphButton);
    // Replaces the old layouts entirely; the list is empty if the file holds no complete record.
    settings.ImagesColRowCount = ReadLayout(file, section);
    // The counts come from the file unchecked and are limited only after reading: 0 becomes 1 and
    // 25 panels become 10. The other values are taken as they are.
    for (int *count : {&settings.PanelColCount, &settings.PanelRowCount})
        *count = std::clamp(*count, 1, MaxPanels);
    for (int *count : {&settings.ImagesColCountSel, &settings.ImagesRowCountSel})
        *count = std::clamp(*count, 1, MaxImages);
}

void SavePrintSettings(bool printNew, const QString &fileName)
{
    const QString section = Section(printNew);
    TIniFileKIV file(fileName);
    // Visits the keys in the same order as loading. A type other than bool, int and double falls
    // into the last branch and is written as a string.
    ForEachSetting(PrintSettings(printNew), printNew, [&]<class T>(const char *key, const T &value) {
        if constexpr (std::is_same_v<T, bool>)
            file.WriteBool(section, key, value);
        else if constexpr (std::is_same_v<T, int>)
            file.WriteInteger(section, key, value);
        else if constexpr (std::is_same_v<T, double>)
            file.WriteFloat(section, key, value);
        else
            file.WriteString(section, key, value);
    });
    WriteLayout(file, section, PrintSettings(printNew).ImagesColRowCount);
    // Comes last, so that the layouts are part of what is saved.
    file.Save();
}

void ResetPrintSettings(bool printNew, const QString &fileName)
{
    TPrintSettings &settings = PrintSettings(printNew);
    // Saved over the reset, because assigning {} would return it to its default as well.
    const bool gray = settings.GrayGlyphButton;
    settings = {};
    settings.GrayGlyphButton = gray;
    // One entry for the one panel of the default grid: 2 columns, 2 rows, both scales 1.
    settings.ImagesColRowCount = {{2, 2, 1, 1, FullText}};
    SavePrintSettings(printNew, fileName);
}

void SetStandalonePrintSettings(bool printNew)
{
    TPrintSettings &settings = PrintSettings(printNew);
    // Unlike a reset, this keeps nothing of the old values and writes no file.
    settings = {};
    // The collecting window is content with the defaults of TPrintSettings and an empty list of
    // layouts.
    if (printNew)
        return;
    settings.Width = 990;
    settings.Height = 750;
    settings.WidthPanelView = 270;
    settings.OtstLeftMM = settings.OtstRightMM = settings.OtstTopMM = settings.OtstBottomMM = 10;
    // The single panel gets 2 columns and 3 rows.
    settings.ImagesColRowCount = {{2, 3, 1, 1, FullText}};
}
