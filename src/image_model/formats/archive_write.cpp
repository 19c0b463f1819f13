/*
 * Writes an image as one record of the current layout. GetArchiveHead gathers the small parts as
 * bytes, and the overload that takes this head writes the header, Look, the DICOM text, Drawn and
 * then the pixels. That order, and the conditions under which parts are left out, must match
 * TArchiveReader::ReadCurrent. Locks are held no longer than the pixels or the film file need,
 * because packing is slow.
 */
#include "image_model/formats/archive_format.h"
#include "image_model/formats/bitmap_header.h"
#include "image_model/formats/dicom_text_record.h"
#include "image_model/formats/jpeg_pixels.h"
#include "image_model/formats/measurements.h"
#include "image_model/formats/pixel_planes.h"
#include "image_model/formats/unpacker.h"
#include "image_model/image/isobr.h"
#include "image_model/image/stored_pixels.h"
#include "platform/files/data_stream.h"
#include "platform/files/record_fields.h"
#include "platform/text/string_fields.h"

#include <QByteArray>

#include <algorithm>

// An image with all that belongs to it as one record: in archive files and in the image
// fields of databases.

namespace {

constexpr std::int64_t RoomForHead = 102400;

// ReadFrames needs the length to tell one JPEG frame from the next.
void WriteSized(TByteStream &stream, const QByteArray &bytes)
{
    WriteValue<std::int32_t>(stream, static_cast<std::int32_t>(bytes.size()));
    stream.Write(bytes.constData(), static_cast<std::size_t>(bytes.size()));
}

// Finer tables are thinned out.
TLUTData StoredLut(const TLUTData &lut, const TLUTData &ofHeader)
{
    TLUTData stored = StraightArchiveLut();
    // A straight table tells the reader that the image has none of its own, so the one from the
    // DICOM header comes back.
    if (lut == ofHeader)
        return stored;
    if (lut.size() > 1)
        for (std::uint8_t &level : stored)
            level = lut[level * (lut.size() - 1) / (ArchiveLutSize - 1)];
    // If the result is straight although the header has a table, the user's choice must survive:
    // the variant with level 1 at 0 says that the header's table is off.
    return stored == StraightArchiveLut() ? StraightArchiveLut(!ofHeader.empty()) : stored;
}

} // namespace

void TIsobr::SaveImageToArhiveFile(const QString &fileName)
{
    TFileStream file(fileName, TFileMode::Replace);
    SaveImageToArhiveStream(file);
    file.Commit();
}

void TIsobr::SaveImageToArhiveStream(TByteStream &stream)
{
    // Keeps the image from changing between the making of the head and the writing. Both calls
    // lock again, so FLock has to be recursive, and the unlock in the other overload gives back
    // only its own hold: by this way the image stays locked until the record is written.
    const std::scoped_lock lock(FLock);
    SaveImageToArhiveStream(stream, GetArchiveHead());
}

TIsobr::TArchiveHead TIsobr::GetArchiveHead()
{
    const std::scoped_lock lock(FLock);
    TArchiveHead head;
    if (Empty())
        return head;
    TStringStreamKIV look, drawn;
    const auto colors = static_cast<std::int32_t>(FDIB.Colors.size());
    WriteValue<std::int32_t>(look, TBitmapHeader::Length + 4 * colors);
    WriteBitmapHeader(look);
    TIsobrData data = DataWithoutSum();
    // The centre is stored without the intercept, which the reader adds: 40 with an intercept of
    // -1024 is written as 1064.
    data.WCenter = AddLevels(data.WCenter, -std::int64_t{data.RescaleIntercept});
    WriteValue<TIsobrData>(look, data);
    WriteValue<double>(look, FScaleX);
    WriteValue<double>(look, FScaleY);
    head.Look = look.DataString();
    // Either the object or the header text is filled. Both end up in the same field of the record.
    if (LeavesAsItCame())
        head.Object = CopyStoredObject();
    else
        head.Header = RecordHeaderText();
    // The reader expects the table only where the bitmap has colours.
    if (colors > 0)
        drawn.Write(StoredLut(FLut, HeaderLut()).data(), ArchiveLutSize);
    SaveMeasurements(drawn, *this);
    if (FIsKino)
        WriteKinoFields(drawn);
    SaveOverlays(drawn, *this);
    MeasuringToolList().SaveToStream(drawn);
    head.Drawn = drawn.DataString();
    return head;
}

void TIsobr::SaveImageToArhiveStream(TByteStream &stream, const TArchiveHead &head)
{
    // Made before the lock is taken, as it needs only the head.
    const std::string object = head.Object ? TextOf(*head.Object) : head.Header;
    std::unique_lock lock(FLock);
    if (Empty()) {
        WriteRecordWithoutPicture(stream);
        return;
    }
    const TImgRef reference(*this);
    if (FDIB.Bits.Empty())
        throw std::runtime_error("Пиксели изображения не загружены.");
    // Room for the unpacked pixels of all frames and the head, reserved at once. A frame count
    // below 1 counts as one picture.
    if (auto *target = dynamic_cast<TStringStreamKIV *>(&stream))
        target->SetCapacity(target->Size() + SizeIsobr() * (FIsKino ? std::max(FKinoFrameCount, 1) : 1)
                            + RoomForHead);
    // Copied because packing goes on after the lock is released.
    const int width = Width(), height = Height(), bitCount = BitCount();
    const bool isGrey16 = IsGrey16();
    TArchiveHeader header{.Word = CurrentWord, .ImageSize = static_cast<std::int32_t>(SizeIsobr())};
    // A picture that leaves in place of its pixel data, or under a UID of its own, must come back as it is.
    const bool withLoss =
        bitCount > 16 && (object.empty() || (head.Object && ArePixelsFitFor(*head.Object, tsExplicitLittle)));
    // An AVI film is also a cine image, so it must be tested first. JPEG is left to colour
    // pictures of more than 16 bits; grey ones are packed without loss.
    header.PackKind = IsKinoAVI() ? apkAVI : FIsKino ? apkKino : withLoss ? apkJpeg : apkZlib;
    if (header.PackKind == apkKino)
        header.KinoPack = withLoss ? akpJpeg : akpZlib;
    WriteValue<TArchiveHeader>(stream, header);
    stream.Write(head.Look.data(), head.Look.size());
    StreamWriteAnsiStr(stream, object);
    stream.Write(head.Drawn.data(), head.Drawn.size());
    if (header.PackKind == apkAVI) {
        // Opened while the image is still locked, so that its film cannot change between asking
        // for the name and opening. The copying itself needs no lock.
        TFileStream film(FKinoFile.FileName(), TFileMode::OpenRead);
        lock.unlock();
        CopyRest(film, stream);
        return;
    }

    // Packing takes long, and views go on showing the picture.
    std::shared_lock bits(FBitsLock, std::defer_lock);
    // Taken before FLock is released, so there is no moment in which the pixels could change.
    // Frames of a film do not come from this buffer and need no such lock.
    if (!FIsKino)
        bits.lock();
    const TByteSpan picture = FDIB.Bits.Span();
    lock.unlock();
    const auto encode = [&](TByteSpan frame) {
        return EncodeJpegPixels(frame.data(), width, height, bitCount);
    };
    if (header.PackKind == apkJpeg) {
        const QByteArray file = encode(picture);
        stream.Write(file.constData(), static_cast<std::size_t>(file.size()));
    } else if (header.KinoPack == akpJpeg) {
        // A single picture above goes without a length, as it runs to the end of the record;
        // frames need one each.
        ForEachKinoFrame([&](TByteSpan frame) { WriteSized(stream, encode(frame)); });
    } else {
        // One packed stream holds all frames, but the planes are split frame by frame, just as
        // UnpackFrames joins them.
        TZlibPacker packer(stream);
        const auto write = [&](TByteSpan frame) {
            if (isGrey16)
                SplitBytePlanes(frame, [&](TByteSpan piece) { packer.Write(piece); });
            else
                packer.Write(frame);
        };
        if (header.PackKind == apkKino)
            ForEachKinoFrame(write);
        else
            write(picture);
        packer.Finish();
    }
}
