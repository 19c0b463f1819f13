/*
 * Appends an image to its study's images file as a head followed by the pixels, and reads it back
 * from a position there. Reading takes the head at once but only notes in FCurrPixels where the
 * pixels begin. An image without a picture gets a shorter record, told apart by its mark; a film's
 * record ends with its film fields and holds no pixels. Writer and reader must keep the same order
 * of fields, as nothing in the record names them.
 */
#include "archive/images_file.h"
#include "dicom/dataset.h"
#include "image_model/formats/bitmap_header.h"
#include "image_model/formats/unpacker.h"
#include "image_model/image/isobr.h"
#include "platform/files/data_stream.h"
#include "platform/files/record_fields.h"
#include "platform/text/string_fields.h"

#include <algorithm>
#include <stdexcept>
#include <string_view>

// The record of an image in the local image database of its study.

namespace {

// Shares the Planes field of the bitmap header, which is otherwise 1: a marked record holds
// 0x1001.
constexpr std::uint16_t TomoSyntesisPlanes = 0x1000;
enum TKinoKind : std::uint8_t { kkStill, kkFrameFile, kkAVIFile };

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

} // namespace

// The lock is held from collecting the properties until the record is written, so both describe
// the same state. The overload locks FLock again, which therefore has to be recursive.
TLocalRecordPlace TIsobr::SaveToLocalDBStream(const std::shared_ptr<TImagesFile> &file)
{
    const std::scoped_lock lock(FLock);
    return SaveToLocalDBStream(file, Empty() ? std::string() : GetImagePropertiesLocalDB());
}

TLocalRecordPlace TIsobr::SaveToLocalDBStream(const std::shared_ptr<TImagesFile> &file,
                                              const std::string &propertiesLocalDB)
{
    const std::scoped_lock lock(FLock);
    TMemoryStream head;
    if (Empty()) {
        WriteRecordWithoutPicture(head);
        WriteNumbers(head, FIsobrDataID);
        FIsobrDBID.SaveToStream(head);
    } else {
        WriteLocalRecord(head, propertiesLocalDB);
    }
    const bool hasPixels = !Empty() && !FIsKino;
    const TImgRef pixels(*this);
    // Checked before Append, so a failure here leaves nothing in the file and the image's old
    // place unchanged.
    if (hasPixels && FDIB.Bits.Empty())
        throw std::runtime_error("Пиксели изображения не загружены.");
    TLocalRecordPlace place;
    place.Position = file->Append(head.Bytes(), hasPixels ? FDIB.Bits.Span() : TByteSpan(),
                                  hasPixels ? PixelSlotSize() : 0);
    FLocalDBFile = file;
    FLocalDBPosition = place.Position;
    // With a head of 500 bytes and a slot of 1000 the record takes 1500, and its pixels start 500
    // behind its position.
    place.Size = head.Size() + (hasPixels ? PixelSlotSize() : 0);
    if (hasPixels)
        FCurrPixels = {file, place.Position + head.Size()};
    return place;
}

// The two sizes in front let ReadLocalRecord check the header against them. With 256 colours the
// first is TBitmapHeader::Length + 1024.
void TIsobr::WriteLocalRecord(TByteStream &stream, const std::string &properties)
{
    WriteValue<std::int32_t>(stream, BitmapHeaderSize());
    WriteValue<std::int32_t>(stream, static_cast<std::int32_t>(SizeIsobr()));
    WriteBitmapHeader(stream, FTomoSyntesis ? TomoSyntesisPlanes : 0);
    WriteNumbers(stream, FIsobrDataID);
    StreamWriteAnsiStr(stream, properties);
    StreamWriteAnsiStr(stream, RecordObjectText());
    WriteValue<std::int32_t>(stream, static_cast<std::int32_t>(FLut.size()));
    stream.Write(FLut.data(), FLut.size());
    FIsobrDBID.SaveToStream(stream);
    WriteValue<TKinoKind>(stream, IsKinoAVI() ? kkAVIFile : FIsKino ? kkFrameFile : kkStill);
    if (FIsKino)
        WriteKinoFields(stream);
}

void TIsobr::LoadFromLocalDBStream(const std::shared_ptr<TImagesFile> &file, std::int64_t position,
                                   const QString &kinoFileName)
{
    const std::scoped_lock lock(FLock);
    FreeIsobr();
    FLocalDBFile = file;
    FLocalDBPosition = position;
    TImagesFileReader stream(*file, position);
    // Without the mark the stream is back at the start of the record, where ReadLocalRecord has to
    // begin.
    if (ReadRecordWithoutPicture(stream)) {
        ReadNumbers(stream, FIsobrDataID);
        FIsobrDBID.LoadFromStream(stream);
        return;
    }
    try {
        ReadLocalRecord(stream, kinoFileName);
    } catch (...) {
        // A record that fails halfway must not leave an image with some of its fields filled.
        FreeIsobr();
        throw;
    }
    if (!FIsKino) // the pixels are read when somebody needs them
        FCurrPixels = {file, stream.Position()};
}

// Header, table and properties are stored one by one, but the header brings a table, a
// window and scales of its own: so it comes first.
void TIsobr::ReadLocalRecord(TByteStream &stream, const QString &kinoFileName)
{
    const auto length = ReadValue<std::int32_t>(stream), size = ReadValue<std::int32_t>(stream);
    TBitmapHeader header;
    header.LoadFromStream(stream);
    FTomoSyntesis = header.Planes & TomoSyntesisPlanes;
    // TakeBitmapHeader refuses any Planes but 1, so the flag has to go first: 0x1001 becomes 1.
    header.Planes &= ~TomoSyntesisPlanes;
    // The layout is taken first because SizeIsobr and BitmapHeaderSize are computed from it. It
    // also gives Colors the length that the next read fills.
    if (!TakeBitmapHeader(header, false) || size != SizeIsobr() || length != BitmapHeaderSize())
        RaiseDamagedImage();
    stream.ReadExactly(FDIB.Colors.data(), FDIB.Colors.size() * sizeof(TRGBQuad));
    ReadNumbers(stream, FIsobrDataID);
    const std::string properties = StreamReadAnsiStr(stream);
    if (const std::string text = StreamReadAnsiStr(stream); !text.empty())
        TakeDicomDataset(ParseRecordObject(text));
    if (FDicomHeaderData.Modality == "SR")
        FDicomImageDataType = ditStructuredReportWithImage;
    // A negative length counts as 0, which leaves the table empty.
    const TByteBuffer lut =
        stream.ReadBuffer(static_cast<std::uint64_t>(std::max(ReadValue<std::int32_t>(stream), 0)));
    FLut.assign(lut.Data(), lut.Data() + lut.Size());
    // Marks the pixels as those the header's UID stands for; FindIdentity has nothing to do until
    // FPixelChanges moves on.
    FExportedPixels = FPixelChanges;
    SetImageProperties(properties);
    FIsobrDBID.LoadFromStream(stream);
    const auto kind = ReadValue<TKinoKind>(stream);
    FIsKino = kind != kkStill;
    if (!FIsKino)
        return;
    ReadKinoFields(stream);
    AssignKinoFile(kinoFileName, kind == kkAVIFile);
}
