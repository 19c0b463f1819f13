/*
 * Fills an image from one archive record. All loaders here end in ReadArchiveRecord, which locks
 * and empties the image and runs a TArchiveReader over the stream; the header word then leads to
 * the current layout or to an older one. A record has no tags between its parts, so each step must
 * take exactly the bytes that were written for it, in the same order. Pixels go straight into the
 * image or its film file, while window, scales, look-up table and DICOM header wait in the reader
 * until FinishImage hands them over.
 */
#include "image_model/formats/archive_reader.h"

#include "dicom/dataset.h"
#include "image_model/formats/bitmap_header.h"
#include "image_model/formats/dicom_text_record.h"
#include "image_model/formats/jpeg_pixels.h"
#include "image_model/formats/pixel_planes.h"
#include "image_model/formats/unpacker.h"
#include "image_model/image/palettes.h"
#include "imaging/film/play_video.h"
#include "platform/files/record_fields.h"
#include "platform/text/string_fields.h"

#include <QSize>

#include <algorithm>
#include <cstring>

namespace {

// A damaged size would take gigabytes and a minute. The oldest layouts have told none by now.
TJpegPixels DecodeOfSize(TByteSpan file, const TIsobr &image)
{
    // The size is compared before the pixels are decoded. The older JPEG layouts have no bitmap
    // header before the picture, so the image is still empty then and any size passes.
    if (!image.Empty() && JpegSize(file) != QSize(image.Width(), image.Height()))
        RaiseDamagedImage();
    return DecodeJpegPixels(file);
}

} // namespace

void TIsobr::LoadFromBufferArhiv(TByteSpan data)
{
    TViewStream stream(data);
    LoadFromStreamArc(stream);
}

void TIsobr::LoadFromStreamArc(TByteStream &stream, bool loadDicomHeaderOnly)
{
    ReadArchiveRecord(stream, loadDicomHeaderOnly, {});
}

void TIsobr::LoadKinoFromArhivStream(TByteStream &stream, const QString &kinoFileName)
{
    ReadArchiveRecord(stream, false, kinoFileName);
}

void TIsobr::ReadArchiveRecord(TByteStream &stream, bool headerOnly, const QString &kinoFileName)
{
    const std::scoped_lock lock(FLock);
    // Both values are taken before the image is emptied and filled anew. FKinoLoaded later gets
    // whether the image was a film before this call, not what the record turned out to hold.
    const TIsobrDataID id = FIsobrDataID; // the record has none
    const bool wasKino = FIsKino;
    FreeIsobr();
    FIsobrDataID = id;
    try {
        TArchiveReader(*this, stream, headerOnly, kinoFileName).Read();
    } catch (...) {
        // Whatever was read before the failure is thrown away, so that no half-filled image stays
        // behind; only the ID survives, and the caller gets the exception.
        FreeIsobr();
        FIsobrDataID = id;
        throw;
    }
    FKinoLoaded = wasKino;
    FModified = false;
}

std::string TIsobr::GetDICOMHeaderFromArhivStream(TByteStream &stream)
{
    // This replaces what the image held: afterwards it has the header of the record, but no pixels
    // from it.
    LoadFromStreamArc(stream, true);
    return GetDicomDatasetText();
}

TIsobr::TArchiveReader::TArchiveReader(TIsobr &image, TByteStream &stream, bool headerOnly,
                                       const QString &kinoFileName)
    : FImage(image),
      FStream(stream),
      FHeaderOnly(headerOnly),
      FKinoFileName(kinoFileName),
      FMeasurements(image)
{
}

// Stands here because deleting FDicomHeader needs the complete TDicomDataset from dicom/dataset.h.
TIsobr::TArchiveReader::~TArchiveReader() = default;

void TIsobr::TArchiveReader::Read()
{
    // When this returns false, the stream must still stand at the start of the record, as the
    // header is read from there next.
    if (FImage.ReadRecordWithoutPicture(FStream))
        return;
    FHeader = ReadValue<TArchiveHeader>(FStream);
    if (FHeader.Word >= FirstCurrentWord && FHeader.Word <= CurrentWord)
        ReadCurrent();
    else
        ReadOlder();
}

void TIsobr::TArchiveReader::ReadCurrent()
{
    const auto length = ReadValue<std::int32_t>(FStream);
    TBitmapHeader bitmap;
    bitmap.LoadFromStream(FStream);
    // TakeBitmapHeader has to come first, since SizeIsobr is compared after the image has taken
    // its new dimensions. The length covers the bitmap header and 4 bytes per colour, so 256
    // colours add 1024.
    if (!FImage.TakeBitmapHeader(bitmap) || FHeader.ImageSize != FImage.SizeIsobr()
        || length != TBitmapHeader::Length + 4 * bitmap.ColorsUsed)
        RaiseDamagedImage();
    FImage.FDIB.Colors.resize(static_cast<std::size_t>(bitmap.ColorsUsed));
    TRawUnpacker raw(FStream);
    ReadColors(raw);
    FData = ReadValue<TIsobrData>(FStream);
    ReadScales();
    ReadDicomText();
    // The stream is left in the middle of the record here, behind the DICOM text.
    if (FHeaderOnly) {
        FImage.ReleaseImgRef();
        FinishImage();
        return;
    }
    // The writer leaves the table out under the same condition. If the two differed, everything
    // behind it would be read 256 bytes off.
    if (bitmap.ColorsUsed > 0)
        ReadLut();
    FMeasurements.LoadMeasurements(FStream);
    // The frame count among the film fields limits the loop that unpacks the frames, so these
    // fields are needed before the pixels.
    FImage.FIsKino = FHeader.PackKind == apkKino || FHeader.PackKind == apkAVI;
    if (FImage.FIsKino)
        FImage.ReadKinoFields(FStream);
    // Word 19872 has neither overlays nor tools, 19873 and 19874 have overlays only, and 19875 has
    // both.
    if (FHeader.Word >= WordWithOverlays)
        FMeasurements.LoadOverlays(FStream);
    if (FHeader.Word >= WordWithTools)
        FMeasurements.LoadTools(FStream);

    switch (FHeader.PackKind) {
    case apkRaw:
        ReadPixels(raw, false);
        break;
    case apkZlib: {
        TZlibUnpacker unpacker(FStream);
        ReadPixels(unpacker, FImage.IsGrey16());
        break;
    }
    case apkJpeg:
        ReadJpeg();
        break;
    case apkKino:
        ReadFrames(FHeader.KinoPack);
        break;
    case apkAVI:
        ReadAVI();
        break;
    // The kind is a plain byte from the stream and can have values outside the enumeration.
    default:
        RaiseDamagedImage();
    }
    FinishImage();
}

void TIsobr::TArchiveReader::ReadColors(TUnpacker &unpacker)
{
    // Reads as many entries as the table has at this moment, so its size must be set before.
    TRGBPalette &colors = FImage.FDIB.Colors;
    unpacker.ReadExactly(colors.data(), colors.size() * sizeof(TRGBQuad));
}

// Pixels that the packed data do not have are 0.
void TIsobr::TArchiveReader::ReadPixels(TUnpacker &unpacker, bool inPlanes)
{
    std::span<std::uint8_t> bits = FImage.FDIB.Bits.Span();
    TByteBuffer planes(inPlanes ? bits.size() : 0);
    const std::span<std::uint8_t> target = inPlanes ? planes.Span() : bits;
    // Read tells how many bytes it delivered, and only the part of the target behind them is
    // cleared. With planes this happens before they are joined.
    std::ranges::fill(target.subspan(unpacker.Read(target.data(), target.size())), std::uint8_t{0});
    unpacker.CheckEnd();
    if (inPlanes)
        JoinBytePlanes(planes.Span(), bits.data());
}

// The picture that comes out may have another depth than the one that went in.
void TIsobr::TArchiveReader::ReadJpeg()
{
    // A single picture has no length in the record. It takes all that is left of the stream, so
    // nothing may follow it.
    const TByteBuffer file = FStream.ReadBuffer(static_cast<std::uint64_t>(FStream.BytesLeft()));
    TJpegPixels pixels = DecodeOfSize(file.Span(), FImage);
    // The buffer is made anew with the depth of the decoded picture. The colour table follows
    // because it belongs to that new buffer, and it needs FData to be read already.
    if (!FImage.CreateIsobrBuffer(pixels.Width, pixels.Height, pixels.BitCount))
        RaiseDamagedImage();
    FImage.WriteColorTable(MakeTypePalette(FData.TipPalette));
    FImage.ReplaceBits(std::move(pixels.Bits));
    FIsLossy = true;
}

void TIsobr::TArchiveReader::ReadFrames(TArchiveKinoPack pack)
{
    TFileStream &film = FImage.CreateKinoFile(FKinoFileName);
    std::size_t count = 0;
    FIsLossy = pack == akpJpeg;
    if (FIsLossy) {
        // Every JPEG frame has its length before it. A negative one counts as 0 instead of turning
        // into a huge unsigned size.
        for (; count < static_cast<std::size_t>(std::max(FImage.FKinoFrameCount, 0)); ++count) {
            const auto length = ReadValue<std::int32_t>(FStream);
            const TByteBuffer file = FStream.ReadBuffer(static_cast<std::uint64_t>(std::max(length, 0)));
            const TJpegPixels frame = DecodeOfSize(file.Span(), FImage);
            // Only the first frame may change the depth. The film file has raw frames one after
            // another, so all of them must have the same size, and a later frame that differs is
            // refused.
            if (count == 0 && frame.BitCount != FImage.BitCount())
                TakeKinoDepth(frame.BitCount);
            if (frame.Width != FImage.Width() || frame.Height != FImage.Height()
                || frame.BitCount != FImage.BitCount())
                RaiseDamagedImage();
            film.Write(frame.Bits.Data(), frame.Bits.Size());
        }
    } else if (pack == akpZlib) {
        TZlibUnpacker unpacker(FStream);
        count = UnpackFrames(unpacker, FImage.IsGrey16(), film);
    } else if (pack == akpLZW) {
        TLZWUnpacker unpacker(FStream);
        count = UnpackFrames(unpacker, false, film);
    } else {
        TRawUnpacker unpacker(FStream);
        count = UnpackFrames(unpacker, false, film);
    }
    if (count == 0)
        RaiseDamagedImage();
    // The number of frames that were really unpacked replaces the one from the record.
    FImage.FKinoFrameCount = static_cast<int>(count);
    // Buffered bytes must be in the file before its first frame is fetched as the picture of the
    // image.
    film.Flush();
    FImage.MoveImageFrameFromKino(0);
}

// Older films were packed as they looked on the screen, whatever depth their header names.
void TIsobr::TArchiveReader::TakeKinoDepth(int bitCount)
{
    // The new range is that of 8-bit levels, 0 to 255, with a window over all of it. With the
    // intercept at 0, FinishImage leaves the centre at 127.
    if (FImage.IsGrey16()) { // their window is in the pixels already
        FData.Pmin = FData.RescaleIntercept = 0;
        FData.Pmax = FData.WWidth = 255;
        FData.WCenter = 127;
    }
    if (!FImage.CreateIsobrBuffer(FImage.Width(), FImage.Height(), bitCount))
        RaiseDamagedImage();
    FImage.WriteColorTable(MakeTypePalette(FData.TipPalette));
}

// Only whole frames count.
std::size_t TIsobr::TArchiveReader::UnpackFrames(TUnpacker &unpacker, bool inPlanes, TFileStream &film)
{
    // The size of a frame is that of the image's pixel buffer, which must therefore exist by now.
    TByteBuffer frame(FImage.FDIB.Bits.Size()), packed(inPlanes ? frame.Size() : 0);
    std::uint8_t *target = inPlanes ? packed.Data() : frame.Data();
    std::size_t count = 0;
    // The count is tested before Read, so nothing behind the last expected frame is consumed. If
    // 100 frames are expected and the data run short within the 60th, the loop ends with 59.
    while (count < static_cast<std::size_t>(std::max(FImage.FKinoFrameCount, 0))
           && unpacker.Read(target, frame.Size()) == frame.Size()) {
        if (inPlanes)
            JoinBytePlanes(packed.Span(), frame.Data());
        film.Write(frame.Data(), frame.Size());
        ++count;
    }
    unpacker.CheckEnd();
    return count;
}

void TIsobr::TArchiveReader::ReadAVI()
{
    TFileStream &film = FImage.CreateKinoFile(FKinoFileName);
    CopyRest(FStream, film);
    // RenderFile opens the film by its name, so the copied bytes have to be written out first.
    film.Flush();
    auto video = std::make_unique<ThxPlayVideo>();
    // Older records leave it to the film how many frames it has.
    video->RenderFile(film.FileName(), FImage.FKinoFrameCount > 1 && FImage.FKinoFrameRate > 0);
    FImage.TakeKinoAVI(FImage.KinoFileName(), std::move(video));
}

void TIsobr::TArchiveReader::ReadScales()
{
    const auto scaleX = ReadValue<double>(FStream), scaleY = ReadValue<double>(FStream);
    // Both scales count or neither does: 0.5 and 0 leave both at 1.
    if (scaleX > 0 && scaleY > 0) {
        FScaleX = scaleX;
        FScaleY = scaleY;
    }
}

void TIsobr::TArchiveReader::ReadDicomText()
{
    // The writer puts either a whole stored object or just header text here, and a full read lets
    // the image parse it as an object. Empty text leaves FDicomHeader null, which later steps test
    // for.
    if (const std::string text = StreamReadAnsiStr(FStream); !text.empty())
        FDicomHeader = FHeaderOnly ? ParseDicomDatasetText(text) : FImage.ParseRecordObject(text);
}

// Images without a table have a straight one, or zeros, in their record.
void TIsobr::TArchiveReader::ReadLut()
{
    FLut.resize(ArchiveLutSize);
    FStream.ReadExactly(FLut.data(), FLut.size());
    // An empty FLut means that the image has no table of its own. The variant with level 1 at 0 is
    // remembered as well, so that FinishImage can remove the table that the DICOM header brings.
    FIsHeaderLutOff = FLut == StraightArchiveLut(true);
    if (FIsHeaderLutOff || FLut == StraightArchiveLut() || std::ranges::count(FLut, 0) == ArchiveLutSize)
        FLut.clear();
}

void TIsobr::TArchiveReader::ComputeWindow()
{
    if (FDicomHeader) { // says whether the values have a sign
        FImage.TakeDicomHeader(std::move(FDicomHeader));
        // FinishImage overwrites the image's table with FLut, so the one that came with the header
        // has to be kept here.
        if (FLut.empty())
            FLut = FImage.FLut;
    }
    FImage.FIsobrData = FData;
    FImage.CalculateMinMax();
    FData = FImage.FIsobrData;
    // FinishImage adds the intercept again. A computed centre of 40 with an intercept of -1024
    // waits as 1064 and ends as 40.
    FData.WCenter = AddLevels(FData.WCenter, -std::int64_t{FData.RescaleIntercept});
}

void TIsobr::TArchiveReader::FinishImage()
{
    FImage.FIsobrData = FData;
    FImage.FIsobrData.WCenter = AddLevels(FData.WCenter, FData.RescaleIntercept);
    FImage.FScaleX = FScaleX;
    FImage.FScaleY = FScaleY;
    ++FImage.FScaleChanges;
    FImage.FLut = std::move(FLut);
    // Comes after FLut is assigned, as that would otherwise wipe out the table from the header.
    // Clearing a switched-off table must in turn come after this.
    if (FDicomHeader)
        FImage.TakeDicomHeader(std::move(FDicomHeader));
    if (FIsHeaderLutOff)
        FImage.FLut.clear();
    if (FImage.FDicomHeaderData.Modality == "SR")
        FImage.FDicomImageDataType = ditStructuredReportWithImage;
    FMeasurements.MoveToImage();
    if (FIsLossy && !FImage.FStoredPixels)
        FImage.NameConvertedPixels();
    FImage.FExportedPixels = FImage.FPixelChanges;
}
