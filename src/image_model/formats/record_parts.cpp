#include "dicom/dataset.h"
#include "dicom/pixel_data.h"
#include "image_model/formats/archive_format.h"
#include "image_model/formats/bitmap_header.h"
#include "image_model/formats/dicom_text_record.h"
#include "image_model/formats/unpacker.h"
#include "image_model/image/isobr.h"
#include "imaging/dicom_image.h"
#include "platform/files/data_stream.h"
#include "platform/files/record_fields.h"
#include "platform/text/string_fields.h"

#include <cmath>
#include <stdexcept>

// What the archive's records of an image and those of the local database have in common.

namespace {

std::unique_ptr<TDicomDataset> ParseWholeObject(std::string_view text)
{
    auto dataset = std::make_unique<TDicomDataset>();
    TDataReadStream stream(text.data(), text.size());
    try {
        dataset->LoadFromStream(stream, false);
    } catch (const std::exception &error) {
        throw std::runtime_error(std::string("Ошибка чтения Dicom заголовка:") + error.what());
    }
    return dataset;
}

bool HasUnreadablePixels(const TDicomAttributes &item)
try {
    const TDicomAttribute *pixels = item.GetItem(0x7FE0, 0x0010);
    if (!pixels || pixels->Frames().empty() || IsNativeSyntax(pixels->Frames().front()->TransferSyntax()))
        return false;
    TDicomAttributes copy; // decoding replaces the stored bytes
    copy.Assign(item);
    AssignStoredPixels(*copy.GetItem(0x7FE0, 0x0010), *pixels);
    for (int i = 0; i < pixels->GetCount(); ++i)
        copy.ImageData()->PrepareFrameData(i);
    return false;
} catch (const std::exception &) {
    return true;
}

} // namespace

void RemoveUnreadableIcons(TDicomAttributes &attributes)
{
    for (int i = attributes.GetCount() - 1; i >= 0; --i) {
        const TDicomAttribute &element = *attributes.GetItemByIndex(i);
        bool isUnreadable = false;
        for (int k = 0; TDicomAttributes *item = element.GetAttributes(k); ++k) {
            RemoveUnreadableIcons(*item);
            if (TDicomAttribute *pixels = item->GetItem(0x7FE0, 0x0010)) // reading joins only the image's own
                MergeFragments(*pixels);
            isUnreadable = isUnreadable || HasUnreadablePixels(*item);
        }
        if (isUnreadable)
            attributes.Remove(element.Group(), element.Element());
    }
}

std::string TextOf(TDicomDataset &dataset)
{
    TStringStreamKIV stream;
    dataset.SaveToStream(stream, {.TransferSyntax = dataset.StoredSyntax()});
    return stream.DataString();
}

std::string TIsobr::GetDicomDatasetText()
{
    const std::scoped_lock lock(FLock);
    return FDicomDataSet ? TextOf(*FDicomDataSet) : std::string();
}

std::unique_ptr<TDicomDataset> ParseDicomDatasetText(std::string_view text)
{
    auto dataset = ParseWholeObject(text);
    dataset->Attributes().Remove(0x7FE0, 0x0010);
    return dataset;
}

void TIsobr::SetDicomDatasetText(std::string_view text)
{
    if (!text.empty())
        TakeDicomDataset(ParseDicomDatasetText(text));
}

// For images whose display state is known already: the header brings a window, a look-up
// table and scales of its own. Its table alone stays where there was none.
void TIsobr::TakeDicomHeader(std::unique_ptr<TDicomDataset> dataset)
{
    const std::scoped_lock lock(FLock);
    const TIsobrData data = FIsobrData;
    const double scaleX = FScaleX, scaleY = FScaleY;
    TLUTData lut = FLut;
    const bool lutChanged = FLUTTableChanged;
    TakeDicomDataset(std::move(dataset));
    FIsobrData = data;
    FScaleX = scaleX;
    FScaleY = scaleY;
    FLUTTableChanged = lutChanged;
    if (!lut.empty())
        FLut = std::move(lut);
}

void TIsobr::TakeDicomDataset(std::unique_ptr<TDicomDataset> dataset)
{
    const std::scoped_lock lock(FLock);
    FDicomDataSet = std::move(dataset);
    ReadDicomWindow(FDicomDataSet->Attributes());
    FillHeaderDataFromDicom();
}

// Pixels that are stored changed stay another object than the original.
std::unique_ptr<TDicomDataset> TIsobr::CopyHeader()
{
    const std::scoped_lock lock(FLock);
    auto header =
        FDicomDataSet ? ParseDicomDatasetText(GetDicomDatasetText()) : CreateDicomDatasetFromProtocol();
    AddMissingUIDs(header->Attributes());
    NamePixels(header->Attributes());
    return header;
}

// Pictures made here may have no header yet, but nothing else in a record says that their
// values have a sign or a slope, or keeps the notes of older devices.
std::string TIsobr::RecordHeaderText()
{
    const TDicomHeaderData &header = FDicomHeaderData;
    const bool hasNotes = !header.InstitutName.isEmpty() || !header.ImageComment.isEmpty()
                          || !header.PatientOrientation.isEmpty();
    const bool needsHeader =
        !FDicomDataSet && IsGrey16() && (!header.PixelRepresentation || header.RescaleSlope != 1 || hasNotes);
    if (ChangedObject().UID.empty() && !needsHeader)
        return GetDicomDatasetText();
    const std::unique_ptr<TDicomDataset> copy = CopyHeader();
    // Others of its kind have no header: a made UID would take it out of their series.
    if (FDicomDataSet ? FDicomDataSet->SeriesUID().empty() : !needsHeader)
        copy->Attributes().Remove(0x0020, 0x000E);
    return TextOf(*copy);
}

std::string TIsobr::RecordObjectText()
{
    return LeavesAsItCame() ? TextOf(*CopyStoredObject()) : RecordHeaderText();
}

std::unique_ptr<TDicomDataset> TIsobr::ParseRecordObject(std::string_view text)
{
    std::unique_ptr<TDicomDataset> object = ParseWholeObject(text);
    KeepStoredPixels(object->Attributes());
    object->Attributes().Remove(0x7FE0, 0x0010);
    RemoveUnreadableIcons(object->Attributes()); // beside packed pixels they were stored as they came
    return object;
}

void TIsobr::WriteRecordWithoutPicture(TByteStream &stream)
{
    stream.Write(NoPictureMark.data(), NoPictureMark.size());
    WriteValue<char>(stream, '1');
    WriteValue<TDicomImageDataType>(stream, FDicomImageDataType);
    StreamWriteAnsiStr(stream, FDicomDataSet ? TextOf(*CopyStoredObject()) : std::string());
}

// False, and nothing read, for records of pictures.
bool TIsobr::ReadRecordWithoutPicture(TByteStream &stream)
{
    const std::int64_t start = stream.Position();
    char mark[NoPictureMark.size()];
    stream.ReadExactly(mark, sizeof mark);
    if (std::string_view(mark, sizeof mark) != NoPictureMark) {
        stream.SetPosition(start);
        return false;
    }
    const char version = ReadValue<char>(stream); // the oldest have a letter, and no type
    const auto type =
        version >= '0' && version <= '9' ? ReadValue<TDicomImageDataType>(stream) : ditStructuredReport;
    if (const std::string text = StreamReadAnsiStr(stream); !text.empty())
        TakeDicomDataset(ParseRecordObject(text));
    FDicomImageDataType = type;
    return true;
}

std::int32_t TIsobr::BitmapHeaderSize() const
{
    return TBitmapHeader::Length + 4 * static_cast<std::int32_t>(FDIB.Colors.size());
}

void TIsobr::WriteBitmapHeader(TByteStream &stream, std::uint16_t planeFlags) const
{
    TBitmapHeader header{.Width = Width(),
                         .Height = Height(),
                         .BitCount = static_cast<std::uint16_t>(BitCount()),
                         .Grey16 = IsGrey16(),
                         .SizeImage = static_cast<std::int32_t>(SizeIsobr()),
                         .ColorsUsed = static_cast<std::int32_t>(FDIB.Colors.size())};
    header.Planes |= planeFlags;
    header.SaveToStream(stream);
    stream.Write(FDIB.Colors.data(), FDIB.Colors.size() * sizeof(TRGBQuad));
}

// With as many colours as the record has. False when no picture can be like that.
bool TIsobr::TakeBitmapHeader(const TBitmapHeader &header, bool withPixels)
{
    constexpr int mostColors = 256;
    if (header.Planes != 1 || header.ColorsUsed < 0 || header.ColorsUsed > mostColors
        || !TakeLayout(header.Width, header.Height, header.BitCount, header.Grey16, withPixels))
        return false;
    if (header.ColorsUsed > 0)
        FDIB.Colors.resize(static_cast<std::size_t>(header.ColorsUsed));
    return true;
}

void TIsobr::WriteKinoFields(TByteStream &stream) const
{
    WriteValue<std::int32_t>(stream, FKinoFrameCount);
    WriteValue<double>(stream, FKinoFrameRate);
    WriteValue<std::int32_t>(stream, FNumberMinFrame);
}

void TIsobr::ReadKinoFields(TByteStream &stream)
{
    FKinoFrameCount = ReadValue<std::int32_t>(stream);
    FKinoFrameRate = ReadValue<double>(stream);
    if (!std::isfinite(FKinoFrameRate))
        FKinoFrameRate = 0;
    FNumberMinFrame = ReadValue<std::int32_t>(stream);
}
