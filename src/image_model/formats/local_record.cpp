#include "archive/images_file.h"
#include "dicom/dataset.h"
#include "image_model/formats/bitmap_header.h"
#include "image_model/formats/dicom_text_record.h"
#include "image_model/image/isobr.h"
#include "platform/data_stream.h"
#include "platform/record_fields.h"
#include "platform/string_fields.h"

#include <algorithm>
#include <stdexcept>
#include <string_view>

// The record of an image in the local image database of its study.

namespace {

// Images without a picture begin with this and the version digit "1".
constexpr std::string_view NoPictureMark = "DSRE";
constexpr std::uint16_t TomoSyntesisPlanes = 0x1000;
enum TKinoKind : std::uint8_t { kkStill, kkFrameFile };

void WriteNumbers(TByteStream &stream, const TIsobrDataID &id)
{
    WriteValue<std::int32_t>(stream, id.NumberSerii);
    WriteValue<std::int32_t>(stream, id.NumberIsobr);
    WriteValue<double>(stream, id.DateTime);
}

void ReadNumbers(TByteStream &stream, TIsobrDataID &id)
{
    id.NumberSerii = ReadValue<std::int32_t>(stream);
    id.NumberIsobr = ReadValue<std::int32_t>(stream);
    id.DateTime = ReadValue<double>(stream);
}

[[noreturn]] void RaiseDamaged()
{
    throw std::runtime_error("Запись изображения в локальной базе данных повреждена.");
}

} // namespace

std::string TIsobr::GetDicomDatasetText()
{
    const std::scoped_lock lock(FLock);
    if (!FDicomDataSet)
        return {};
    TStringStreamKIV stream;
    FDicomDataSet->SaveToStream(stream);
    return stream.DataString();
}

std::unique_ptr<TDicomDataset> ParseDicomDatasetText(std::string_view text)
{
    auto dataset = std::make_unique<TDicomDataset>();
    TDataReadStream stream(text.data(), text.size());
    try {
        dataset->LoadFromStream(stream, false);
    } catch (const std::exception &error) {
        throw std::runtime_error(std::string("Ошибка чтения Dicom заголовка:") + error.what());
    }
    dataset->Attributes().Remove(0x7FE0, 0x0010);
    return dataset;
}

void TIsobr::SetDicomDatasetText(std::string_view text)
{
    if (!text.empty())
        TakeDicomDataset(ParseDicomDatasetText(text));
}

void TIsobr::TakeDicomDataset(std::unique_ptr<TDicomDataset> dataset)
{
    const std::scoped_lock lock(FLock);
    FDicomDataSet = std::move(dataset);
    FillHeaderDataFromDicom();
}

TLocalRecordPlace TIsobr::SaveToLocalDBStream(const std::shared_ptr<TImagesFile> &file)
{
    const std::scoped_lock lock(FLock);
    TMemoryStream head;
    if (Empty())
        WriteRecordWithoutPicture(head);
    else
        WriteLocalRecord(head);
    const bool hasPixels = !Empty() && !FIsKino;
    const TImgRef pixels(*this);
    if (hasPixels && FDIB.Bits.Empty())
        throw std::runtime_error("Пиксели изображения не загружены.");
    TLocalRecordPlace place;
    place.Position = file->Append(head.Bytes(), hasPixels ? FDIB.Bits.Span() : TByteSpan(),
                                  hasPixels ? PixelSlotSize() : 0);
    FLocalDBFile = file;
    FLocalDBPosition = place.Position;
    place.Size = head.Size() + (hasPixels ? PixelSlotSize() : 0);
    if (hasPixels)
        FCurrPixels = {file, place.Position + head.Size()};
    return place;
}

void TIsobr::WriteRecordWithoutPicture(TByteStream &stream)
{
    stream.Write(NoPictureMark.data(), NoPictureMark.size());
    WriteValue<char>(stream, '1');
    WriteValue<TDicomImageDataType>(stream, FDicomImageDataType);
    StreamWriteAnsiStr(stream, GetDicomDatasetText());
    WriteNumbers(stream, FIsobrDataID);
    FIsobrDBID.SaveToStream(stream);
}

void TIsobr::WriteLocalRecord(TByteStream &stream)
{
    const auto colors = static_cast<std::int32_t>(FDIB.Colors.size());
    const auto size = static_cast<std::int32_t>(SizeIsobr());
    WriteValue<std::int32_t>(stream, TBitmapHeader::Length + 4 * colors);
    WriteValue<std::int32_t>(stream, size);
    TBitmapHeader header{.Width = Width(),
                         .Height = Height(),
                         .BitCount = static_cast<std::uint16_t>(BitCount()),
                         .Grey16 = IsGrey16(),
                         .SizeImage = size,
                         .ColorsUsed = colors};
    if (FTomoSyntesis)
        header.Planes |= TomoSyntesisPlanes;
    header.SaveToStream(stream);
    stream.Write(FDIB.Colors.data(), FDIB.Colors.size() * sizeof(TRGBQuad));
    WriteNumbers(stream, FIsobrDataID);
    StreamWriteAnsiStr(stream, GetImagePropertiesLocalDB());
    StreamWriteAnsiStr(stream, GetDicomDatasetText());
    WriteValue<std::int32_t>(stream, static_cast<std::int32_t>(FLut.size()));
    stream.Write(FLut.data(), FLut.size());
    FIsobrDBID.SaveToStream(stream);
    WriteValue<TKinoKind>(stream, FIsKino ? kkFrameFile : kkStill);
    if (FIsKino) {
        WriteValue<std::int32_t>(stream, FKinoFrameCount);
        WriteValue<double>(stream, FKinoFrameRate);
        WriteValue<std::int32_t>(stream, FNumberMinFrame);
    }
}

void TIsobr::LoadFromLocalDBStream(const std::shared_ptr<TImagesFile> &file, std::int64_t position,
                                   const QString &kinoFileName)
{
    const std::scoped_lock lock(FLock);
    FreeIsobr();
    FLocalDBFile = file;
    FLocalDBPosition = position;
    TImagesFileReader stream(*file, position);
    char mark[NoPictureMark.size()];
    stream.ReadExactly(mark, sizeof mark);
    if (std::string_view(mark, sizeof mark) == NoPictureMark) {
        ReadRecordWithoutPicture(stream);
        return;
    }
    stream.SetPosition(position);
    try {
        ReadLocalRecord(stream, kinoFileName);
    } catch (...) {
        FreeIsobr();
        throw;
    }
    ReleaseImgRef(); // the pixels are read when somebody needs them
    if (!FIsKino)
        FCurrPixels = {file, stream.Position()};
}

void TIsobr::ReadRecordWithoutPicture(TByteStream &stream)
{
    ReadValue<char>(stream); // the version
    const auto type = ReadValue<TDicomImageDataType>(stream);
    SetDicomDatasetText(StreamReadAnsiStr(stream));
    FDicomImageDataType = type;
    ReadNumbers(stream, FIsobrDataID);
    FIsobrDBID.LoadFromStream(stream);
}

void TIsobr::ReadBitmapHeader(TByteStream &stream)
{
    const auto length = ReadValue<std::int32_t>(stream), size = ReadValue<std::int32_t>(stream);
    TBitmapHeader header;
    header.LoadFromStream(stream);
    if (!CreateIsobrBuffer(header.Width, header.Height, header.BitCount, header.Grey16) || size != SizeIsobr()
        || length != TBitmapHeader::Length + 4 * static_cast<std::int64_t>(FDIB.Colors.size()))
        RaiseDamaged();
    FTomoSyntesis = header.Planes & TomoSyntesisPlanes;
    stream.ReadExactly(FDIB.Colors.data(), FDIB.Colors.size() * sizeof(TRGBQuad));
}

// Header, table and properties are stored one by one, but the header brings a table, a
// window and scales of its own: so it comes first.
void TIsobr::ReadLocalRecord(TByteStream &stream, const QString &kinoFileName)
{
    ReadBitmapHeader(stream);
    ReadNumbers(stream, FIsobrDataID);
    const std::string properties = StreamReadAnsiStr(stream);
    SetDicomDatasetText(StreamReadAnsiStr(stream));
    if (FDicomHeaderData.Modality == "SR")
        FDicomImageDataType = ditStructuredReportWithImage;
    const TByteBuffer lut =
        stream.ReadBuffer(static_cast<std::uint64_t>(std::max(ReadValue<std::int32_t>(stream), 0)));
    FLut.assign(lut.Data(), lut.Data() + lut.Size());
    SetImageProperties(properties);
    FIsobrDBID.LoadFromStream(stream);
    FIsKino = ReadValue<TKinoKind>(stream) != kkStill;
    if (!FIsKino)
        return;
    FKinoFrameCount = ReadValue<std::int32_t>(stream);
    FKinoFrameRate = ReadValue<double>(stream);
    FNumberMinFrame = ReadValue<std::int32_t>(stream);
    FKinoArhiveStream = std::make_unique<TFileStream>(kinoFileName, TFileMode::OpenReadWrite);
    FKinoFileName = kinoFileName;
}
