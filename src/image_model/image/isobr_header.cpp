/*
 * Fills an image's header fields from its DICOM data set and handles the table of grey levels (VOI
 * LUT) that the data set may carry. FillHeaderDataFromDicom resets the header, reads texts, dates
 * and geometry through the helpers, then sets window, scale and overlay. ReadVoiLut alone parses
 * the table; the window, the 8-bit display table and the lasting conversion of the pixels build on
 * its result. It depends on the sign of the pixels and on the rescale intercept, so both must be
 * set before it runs. The methods call each other while holding FLock, which therefore has to be
 * recursive.
 */
#include "image_model/image/isobr.h"

#include "database/dicom_text.h"
#include "dicom/dataset.h"
#include "dicom/functional_groups.h"
#include "image_model/image/dicom_overlay.h"
#include "image_model/image/image_routines.h"
#include "imaging/palette_lookup.h"
#include "platform/text/byte_text.h"
#include "platform/text/code_page.h"

#include <algorithm>

// The header fields of an image, filled from its data set.

namespace {

std::string Bytes(const TDicomAttributes &attributes, std::uint16_t group, std::uint16_t element)
{
    return std::string(TrimControlChars(attributes.GetString(group, element)));
}

QString Text(const TDicomAttributes &attributes, std::uint16_t group, std::uint16_t element)
{
    return FromAnsi(Bytes(attributes, group, element));
}

// Texts for people, in the character set that the object names.
class TDecodedTexts {
public:
    explicit TDecodedTexts(const TDicomAttributes &attributes)
        : FAttributes(attributes), FCharSet(attributes.GetString(0x0008, 0x0005))
    {
    }
    QString operator()(std::uint16_t group, std::uint16_t element) const
    {
        return FromAnsi(DecodeDicomString(Bytes(FAttributes, group, element), FCharSet));
    }
    QString PersonName(std::uint16_t group, std::uint16_t element) const
    {
        return FromAnsi(DecodeDicomPersonName(Bytes(FAttributes, group, element), FCharSet));
    }

private:
    const TDicomAttributes &FAttributes;
    const std::string FCharSet;
};

float Value(const TDicomAttribute &item, int index)
{
    return static_cast<float>(item.GetAsFloat(index));
}

// Names, descriptions and comments are decoded with the object's character set, while UIDs, codes
// and the study ID go through the plain ANSI conversion. The header must come in freshly reset,
// because the reference UIDs are written only when a referenced item exists.
void ReadTexts(const TDicomAttributes &attributes, TDicomHeaderData &header)
{
    const TDecodedTexts decoded(attributes);
    header.SOPClassUID = Text(attributes, 0x0008, 0x0016);
    header.SOPInstanceUID = Text(attributes, 0x0008, 0x0018);
    header.PatientID = decoded(0x0010, 0x0020);
    header.PacientName = decoded.PersonName(0x0010, 0x0010);
    header.PatientOrientation = Text(attributes, 0x0020, 0x0020);
    header.StudyID = Text(attributes, 0x0020, 0x0010);
    header.SeriesUID = Text(attributes, 0x0020, 0x000E);
    header.SeriesDescript = decoded(0x0008, 0x103E);
    header.Modality = Text(attributes, 0x0008, 0x0060);
    header.Contrast = Text(attributes, 0x0018, 0x0010);
    header.IsKontrast = header.Contrast.toUpper() == "APPLIED";
    header.InstitutName = decoded(0x0008, 0x0080);
    header.ImageComment = decoded(0x0020, 0x4000);
    header.ImageLaterality = decoded(0x0020, 0x0062);
    header.PhotometricInterpretation = StrToPhotometricInterpretation(Bytes(attributes, 0x0028, 0x0004));

    const TDicomAttribute *references = attributes.GetItem(0x0008, 0x1140);
    if (const TDicomAttributes *reference = references ? references->GetAttributes(0) : nullptr) {
        header.RefSOPClassUID = Text(*reference, 0x0008, 0x1150);
        header.RefSOPInstanceUID = Text(*reference, 0x0008, 0x1155);
    }
}

void ReadDates(const TDicomDataset &dataset, TDicomHeaderData &header)
{
    header.PatientDateOfBirth = dataset.PatientDateOfBirth();
    header.StudyDate = dataset.StudyDate();
    header.StudyTime = dataset.StudyTime();
    header.AcquisitionDate = dataset.AcquisitionDate();
    header.AcquisitionTime = dataset.AcquisitionTime();
    header.DateImage = dataset.ImageDate();
    header.TimeImage = dataset.ImageTime();
}

void ReadGeometry(const TDicomAttributes &attributes, TDicomHeaderData &header)
{
    if (const TDicomAttribute *item = attributes.GetItem(0x0020, 0x0032))
        header.ImagePosition = {Value(*item, 0), Value(*item, 1), Value(*item, 2)};
    if (const TDicomAttribute *item = attributes.GetItem(0x0020, 0x0037))
        header.ImageOrientation = {Value(*item, 0), Value(*item, 1), Value(*item, 2),
                                   Value(*item, 3), Value(*item, 4), Value(*item, 5)};
    header.SliceLocation = attributes.GetFloat(0x0020, 0x1041);
    header.SliceThickness = attributes.GetFloat(0x0018, 0x0050);
}

// That goes before the one of a look-up table, too.
bool HasUserWindow(const TDicomAttributes &attributes)
{
    return attributes.getInteger(0x2809, 0x2001) != 0;
}

// Empty for a table that tells nothing apart.
TLUTData LevelsOf(const std::vector<std::uint16_t> &values)
{
    if (values.empty())
        return {};
    const auto [smallest, largest] = std::ranges::minmax(values);
    if (smallest >= largest)
        return {};
    TLUTData lut(values.size());
    // Stretches the table to the full 8 bits: values 100, 200 and 300 give 0, 127 and 255, as the
    // division drops the fraction. The check above keeps the divisor from being 0.
    for (std::size_t i = 0; i < lut.size(); ++i)
        lut[i] = static_cast<std::uint8_t>((values[i] - smallest) * 255 / (largest - smallest));
    return lut;
}

} // namespace

void TIsobr::FillHeaderDataFromDicom()
{
    const std::scoped_lock lock(FLock);
    // Nothing of an earlier data set may survive, since the readers below skip fields whose
    // elements are missing.
    FDicomHeaderData = {};
    if (!FDicomDataSet) {
        LoadDicomOverlay();
        return;
    }
    const TDicomAttributes &attributes = FDicomDataSet->Attributes();
    ReadTexts(attributes, FDicomHeaderData);
    ReadDates(*FDicomDataSet, FDicomHeaderData);
    ReadGeometry(attributes, FDicomHeaderData);
    FDicomHeaderData.NumberSerii = FDicomDataSet->SeriesNumber();
    FDicomHeaderData.NumberImage = FDicomDataSet->ImageNumber();
    // The flag is the reverse of the element: 0 in the data set means unsigned and becomes true
    // here. It has to be set before ApplyVoiLutFromDicom, where ReadVoiLut uses it to choose the
    // sign of the table's first value.
    FDicomHeaderData.PixelRepresentation = attributes.getInteger(0x0028, 0x0103) == 0;
    FDicomHeaderData.RescaleSlope = ReadRescale(attributes).Slope;
    FDicomHeaderData.RepetitionTime = attributes.GetFloat(0x0018, 0x0080);
    FDicomHeaderData.EchoTime = attributes.GetFloat(0x0018, 0x0081);

    // With no usable table the window stays as it was in FIsobrData. A user window then replaces
    // the numbers of the table's window, but the table itself stays set.
    ApplyVoiLutFromDicom(FIsobrData.WWidth, FIsobrData.WCenter);
    if (HasUserWindow(attributes)) {
        const TStoredWindow window = ReadWindowToShow(attributes);
        FIsobrData.WCenter = window.Center;
        FIsobrData.WWidth = window.Width;
    }
    if (FIsobrData.WWidth == 0)
        SetWindowOfRange(FIsobrData.Pmin, FIsobrData.Pmax);

    double scaleX = 0, scaleY = 0;
    FDicomDataSet->GetScaleXY(scaleX, scaleY);
    if (scaleX > 0 && scaleY > 0) {
        FScaleX = scaleX;
        FScaleY = scaleY;
    }
    LoadDicomOverlay();
}

void TIsobr::LoadDicomOverlay()
{
    const std::scoped_lock lock(FLock);
    // The overlay is loaded before FBitsLock is taken, so that readers of the pixels wait just for
    // the swap. FLock comes first and FBitsLock second, as in MoveImageFrameFromKino.
    auto overlay = FDicomDataSet ? ThxDicomOverlay::Load(FDicomDataSet->Attributes()) : nullptr;
    const std::unique_lock bitsLock(FBitsLock);
    FDicomOverlay = std::move(overlay);
}

// The window covers the whole input range of the table: 4096 entries from -1024 on give width 4096
// and centre 1024. Both arguments stay untouched when there is no usable table, but the earlier
// table is cleared in any case.
void TIsobr::ApplyVoiLutFromDicom(int &windowWidth, int &windowCenter)
{
    const std::scoped_lock lock(FLock);
    FLut.clear();
    const TVoiLut table = ReadVoiLut();
    TLUTData lut = LevelsOf(table.Values);
    if (lut.empty())
        return;
    windowWidth = table.Entries;
    windowCenter = table.First + table.Entries / 2;
    SetLut(std::move(lut));
}

// Finds the window that the data set asks for, without changing the image. The table is chosen
// first unless there is a user window, then the stored window, then the pixel range. Without a
// data set the current window is returned.
TStoredWindow TIsobr::SourceWindow() const
{
    const std::scoped_lock lock(FLock);
    if (!FDicomDataSet)
        return {FIsobrData.WCenter, FIsobrData.WWidth};
    if (const TVoiLut table = ReadVoiLut();
        !LevelsOf(table.Values).empty() && !HasUserWindow(FDicomDataSet->Attributes()))
        return {table.First + table.Entries / 2, table.Entries};
    if (const TStoredWindow window = ReadWindowToShow(FDicomDataSet->Attributes()); window.Width != 0)
        return window;
    const std::int64_t low = FIsobrData.Pmin, high = FIsobrData.Pmax;
    return ModalityWindow(high - low, (high + low) / 2);
}

TLUTData TIsobr::HeaderLut() const
{
    return LevelsOf(ReadVoiLut().Values);
}

// Reads the first item of the sequence, and only for 16-bit grey images. Empty Values mean that
// there is no usable table, and callers have to test for that.
TIsobr::TVoiLut TIsobr::ReadVoiLut() const
{
    const TDicomAttribute *sequence =
        IsGrey16() && FDicomDataSet ? FDicomDataSet->Attributes().GetItem(0x0028, 0x3010) : nullptr;
    const TDicomAttributes *item = sequence ? sequence->GetAttributes(0) : nullptr;
    const TDicomAttribute *descriptor = item ? item->GetItem(0x0028, 0x3002) : nullptr;
    const TDicomAttribute *data = item ? item->GetItem(0x0028, 0x3006) : nullptr;
    if (!descriptor || descriptor->GetCount() < 3 || !data)
        return {};

    // 65536 entries do not fit into the descriptor's words and are written as 0. Its first
    // value is signed where values can be negative, whatever the element says.
    TVoiLut table;
    table.Entries = descriptor->GetAsInteger(0) ? descriptor->GetAsInteger(0) : 65536;
    table.First = descriptor->GetAsInteger(1);
    // Read as a signed word, 64512 becomes -1024. A negative intercept counts as well, because it
    // can make values negative even when the stored pixels are unsigned.
    if (!FDicomHeaderData.PixelRepresentation || FIsobrData.RescaleIntercept < 0)
        table.First = static_cast<std::int16_t>(table.First);

    const auto count = static_cast<std::size_t>(std::max(table.Entries, 0));
    table.Values = LookupWords(*data, count);
    // Cuts words beyond the declared count. A shorter table keeps its size while Entries keeps the
    // declared number, so lookups must be limited by Values.size() and not by Entries.
    table.Values.resize(std::min(table.Values.size(), count));
    if (table.Values.size() < 2)
        return {};
    return table;
}

void TIsobr::ConvertImageForLUTTable()
{
    const TImgRef pixels(*this);
    const std::scoped_lock lock(FLock);
    if (FDIB.Bits.Empty() || !IsGrey16() || !FDicomDataSet)
        return;
    TDicomAttributes &attributes = FDicomDataSet->Attributes();
    const TDicomAttribute *sequence = attributes.GetItem(0x0028, 0x3010);
    if (!sequence)
        return;
    const TVoiLut table = ReadVoiLut();
    if (table.Values.empty()) {
        if (!sequence->GetAttributes(0))
            attributes.Remove(0x0028, 0x3010);
        return;
    }
    TByteBuffer bits = TByteBuffer::CopyOf(FDIB.Bits.Span());
    const int last = static_cast<int>(table.Values.size()) - 1;
    auto *values = reinterpret_cast<std::uint16_t *>(bits.Data());
    for (std::size_t i = 0; i < bits.Size() / 2; ++i) {
        const int value =
            FDicomHeaderData.PixelRepresentation ? values[i] : static_cast<std::int16_t>(values[i]);
        // Values outside the table take its nearest end. With First -1024 and 4096 values, 500
        // takes entry 1524, -2000 entry 0 and 5000 entry 4095.
        values[i] = table.Values[static_cast<std::size_t>(std::clamp(value - table.First, 0, last))];
    }
    SetBits(std::move(bits));
    SavePixelsToTempStream();

    // What the table gives are grey levels: unsigned, and in no unit.
    FDicomHeaderData.PixelRepresentation = true;
    FDicomHeaderData.RescaleSlope = 1;
    FIsobrData.RescaleIntercept = 0;
    const auto [smallest, largest] = std::ranges::minmax(table.Values);
    FIsobrData.WWidth = largest - smallest;
    FIsobrData.WCenter = smallest + FIsobrData.WWidth / 2;
    SetLut({});
    // Without the sequence a second call returns early and does not put converted pixels through
    // the table again. The elements written below describe the new pixels, so that a later filling
    // of the header agrees with them.
    attributes.Remove(0x0028, 0x3010);
    attributes.AddVariant(0x0028, 0x0103, 0);
    attributes.AddVariant(0x0028, 0x1050, FIsobrData.WCenter);
    attributes.AddVariant(0x0028, 0x1051, FIsobrData.WWidth);
    attributes.AddVariant(0x0028, 0x1052, 0);
    attributes.AddVariant(0x0028, 0x1053, 1);
}

void TIsobr::CopyDicomDatasetWithoutPixels(const TDicomDataset &source)
{
    auto copy = std::make_unique<TDicomDataset>();
    copy->InfoAttributes().Assign(source.InfoAttributes());
    // The copy is complete before it replaces the data set, so the source may even be this image's
    // own. The header fields are not refilled here.
    copy->Attributes().Assign(source.Attributes());
    copy->Attributes().Remove(0x7FE0, 0x0010);
    const std::scoped_lock lock(FLock);
    FDicomDataSet = std::move(copy);
}
