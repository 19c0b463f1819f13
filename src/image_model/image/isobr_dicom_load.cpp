/*
 * Turns a DICOM object into the picture that a TIsobr holds. File, buffer and stream loading all
 * end in LoadDicomImage, which holds FLock, empties the image, reads the pixels and then corrects
 * the copied header until it fits them. ReadDicomImage sorts out the kind of object first, and for
 * a usable picture it sets window, buffer and frame rate before ReadDicomFrames decodes. A single
 * picture stays in the buffer, while a film goes frame by frame into a kino file or, for long
 * camera recordings, is copied as JPEG without decoding to pixels. Any exception leaves the image
 * empty.
 */
#include "image_model/image/isobr.h"

#include "dicom/dataset.h"
#include "dicom/functional_groups.h"
#include "dicom/pixel_data.h"
#include "dicom/transfer_syntax.h"
#include "dicom/uid_registry.h"
#include "image_model/formats/dicom_text_record.h"
#include "image_model/image/dicom_frame.h"
#include "image_model/image/dicom_overlay.h"
#include "image_model/image/palettes.h"
#include "image_model/image/stored_pixels.h"
#include "imaging/dicom_image.h"
#include "imaging/film/jpeg_film.h"
#include "imaging/film/jpeg_film_writer.h"
#include "imaging/film/play_video.h"
#include "platform/errors.h"
#include "platform/text/byte_text.h"
#include "platform/work_steps.h"

#include <algorithm>
#include <new>
#include <optional>
#include <stdexcept>

namespace {

constexpr std::string_view EncapsulatedPDF = "1.2.840.10008.5.1.4.1.1.104.1";
constexpr std::string_view Segmentation = "1.2.840.10008.5.1.4.1.1.66.4";
constexpr std::string_view SecondaryCapture = "1.2.840.10008.5.1.4.1.1.7";

// Pixels stored as floating point numbers have elements of their own. An object with them may lack
// 7FE0,0010 without being cut off, and HasUsableImage turns it away.
bool HasFractions(const TDicomAttributes &attributes)
{
    return attributes.GetItem(0x7FE0, 0x0008) || attributes.GetItem(0x7FE0, 0x0009);
}

// The object is one with a picture, and its pixels are missing: the file was cut off.
bool HasLostItsPixels(const TDicomDataset &dataset)
{
    const TDicomAttributes &attributes = dataset.Attributes();
    if (HasFractions(attributes) || attributes.GetItem(0x5600, 0x0020)) // spectra have rows and columns, too
        return false;
    const TDicomAttribute *const pixels = attributes.GetItem(0x7FE0, 0x0010);
    const bool hasRows = attributes.getInteger(0x0028, 0x0010) > 0;
    // Older versions wrote segmentations without any.
    if (pixels ? !pixels->Frames().empty() : hasRows && attributes.GetString(0x0008, 0x0060) == "SEG")
        return false;
    std::string sopClass = attributes.GetString(0x0008, 0x0016);
    if (sopClass.empty()) // the cut lies before it
        sopClass = dataset.InfoAttributes().GetString(0x0002, 0x0002);
    // UIDs are padded to an even length, so the padding has to go before the lookup.
    const TUIDEntry *const kind = DicomUIDRegistry().FindByValue(TrimControlChars(sopClass));
    // Blanks are removed from the name, so "CT Image Storage" contains "ImageStorage". An object
    // of another class still counts as a picture when it has both rows and columns.
    return (kind && QString::fromStdString(kind->Name).remove(' ').contains("ImageStorage"))
           || sopClass == Segmentation || (hasRows && attributes.getInteger(0x0028, 0x0011) > 0);
}

// Of a film that was cut off the frames that are left can be seen. What nobody sees is whole or damaged.
bool LacksFrames(const TDicomAttributes &attributes)
{
    const TDicomAttribute *pixels = attributes.GetItem(0x7FE0, 0x0010);
    // Being cut off is not enough: 40 frames of 100 announced give true, but with all 100 present
    // the result is false.
    return pixels && pixels->IsCutOff && std::ssize(pixels->Frames()) < attributes.getInteger(0x0028, 0x0008);
}

// Floating point pixels count here although they cannot be shown. That lets ReadDicomImage raise
// an error for them instead of taking the object for one without a picture.
bool HasPicture(const TDicomAttributes &attributes)
{
    const TDicomAttribute *const pixels = attributes.GetItem(0x7FE0, 0x0010);
    return ((pixels && !pixels->Frames().empty()) || HasFractions(attributes))
           && attributes.getInteger(0x0028, 0x0010) > 0 && attributes.getInteger(0x0028, 0x0011) > 0
           && attributes.GetItem(0x0028, 0x0100);
}

// Colour of any depth is decoded to 8-bit samples.
bool HasUsableImage(TDicomAttributes &attributes)
{
    // This check comes first, so ImageData() is asked only when pixels, rows, columns and bit
    // depth are there.
    if (!HasPicture(attributes) || HasFractions(attributes))
        return false;
    constexpr int greyDepths[] = {8, 12, 16, 24};
    return attributes.ImageData()->SamplePerPixel() == 3
           || std::ranges::find(greyDepths, attributes.getInteger(0x0028, 0x0100)) != std::end(greyDepths);
}

// Grey of 12 bits gets a buffer of 16, so that each pixel takes whole bytes. Other grey depths
// keep their own count.
int BufferBitCount(const TDicomImage &frames)
{
    if (frames.SamplePerPixel() == 3)
        return 24;
    return frames.Bits() == 12 ? 16 : frames.Bits();
}

// Values that fill the picture where the device saw nothing. Their sign is that of the pixels,
// whatever the elements say.
std::optional<TValueRange> ReadPadding(const TDicomAttributes &attributes, bool isSigned)
{
    const auto read = [&](std::uint16_t element) {
        const int value = attributes.getInteger(0x0028, element);
        // The same 16 bits give different numbers: 0xF830 is -2000 for signed pixels and 63536 for
        // unsigned ones. Compared with the wrong sign, padding would match no pixel.
        return isSigned ? static_cast<std::int16_t>(value) : static_cast<std::uint16_t>(value);
    };
    if (!attributes.GetItem(0x0028, 0x0120))
        return {};
    // Without a limit the range is the single padding value. The limit may lie on either side of
    // the value, hence the ordering below.
    const int value = read(0x0120), limit = attributes.GetItem(0x0028, 0x0121) ? read(0x0121) : value;
    return TValueRange{std::min(value, limit), std::max(value, limit)};
}

// Pictures have 8 bits of red, green and blue.
bool HasOtherColours(const TDicomAttributes &attributes)
{
    return attributes.GetString(0x0028, 0x0004) == "PALETTE COLOR"
           || attributes.getInteger(0x0028, 0x0100) != 8;
}

// Whether they would leave as other samples than those that came. Records have them in memory: of
// longer films they keep the picture alone.
bool AreToBeKept(const TDicomAttributes &attributes, const TDicomImage &frames)
{
    // This is 268435456 bytes. The length of the first frame stands for all: at 1 MiB each, 256
    // frames are kept and 257 are not.
    constexpr std::int64_t most = 1 << 28;
    const int syntax = frames.GetImagedata(0)->TransferSyntax();
    const bool isOther = HasOtherColours(attributes) || IsLossySyntax(syntax)
                         || (IsNativeSyntax(syntax) && frames.PhotometricInterpretation() != "RGB");
    return frames.SamplePerPixel() == 3 && isOther
           && frames.GetImagedata(0)->Len() * frames.GetFrameCount() <= most;
}

// As cameras are recorded here. Devices' own films show the colours that their decoder gives.
bool IsRecording(const TDicomAttributes &attributes, const TDicomImage &frames)
{
    return attributes.GetString(0x0008, 0x0016) == SecondaryCapture && frames.SamplePerPixel() == 3
           && StoredPlanarConfiguration(attributes) != 2
           && frames.GetImagedata(0)->TransferSyntax() == tsJpegBaseline;
}

// Null when they would look otherwise in a film.
std::unique_ptr<ThxPlayVideo> CopyPictures(TDicomImage &frames, const TJpegFilmFormat &format,
                                           const QString &fileName)
{
    const auto readPicture = [&](int number) {
        TDicomImageData &frame = *frames.GetImagedata(number);
        TByteBuffer holder;
        const TByteSpan stored = frame.StoredBytes(holder);
        // A filled holder already owns the bytes and is handed over. Otherwise they are copied, so
        // that the result owns its memory in both cases.
        TByteBuffer picture = holder.Empty() ? TByteBuffer::CopyOf(stored) : std::move(holder);
        // Films show damaged pictures, too. This raises for one.
        if (!IsWholeJpeg(picture.Span(), format.Width, format.Height) && frames.DecompressData(number))
            frame.ResetToStream();
        return picture;
    };
    {
        const TWorkPart copying(0, 0.9);
        if (!WriteJpegFilm(fileName, format, readPicture))
            return nullptr;
    }
    const TWorkPart reading(0.9, 1);
    auto film = std::make_unique<ThxPlayVideo>();
    if (!film->RenderJpegFilm(fileName) || film->FrameCount() != format.FrameCount)
        return nullptr;
    const std::string_view colors = film->JpegFilm()->ColorModel();
    const bool isSame =
        colors.starts_with("YBR") || (colors == "RGB" && frames.PhotometricInterpretation() == "RGB");
    // When null is returned the film object is destroyed here, before the caller empties the file
    // and writes to it again.
    return isSame ? std::move(film) : nullptr;
}

} // namespace

void TIsobr::LoadFromFileDicom(const QString &fileName, bool onlyFirstFrame)
{
    TFileStream file(fileName, TFileMode::OpenRead);
    LoadFromStreamDicom(file, onlyFirstFrame);
}

void TIsobr::LoadFromBufferDicom(TByteSpan data, bool onlyFirstFrame)
{
    TViewStream stream(data);
    LoadFromStreamDicom(stream, onlyFirstFrame);
}

// The dataset ends with this call, so whatever the image needs later has to be taken over within
// LoadDicomImage.
void TIsobr::LoadFromStreamDicom(TByteStream &stream, bool onlyFirstFrame)
{
    TDicomDataset dataset;
    dataset.LoadFromStream(stream, true);
    LoadDicomImage(dataset, onlyFirstFrame);
}

void TIsobr::LoadDicomImage(TDicomDataset &dataset, bool onlyFirstFrame)
{
    const std::scoped_lock lock(FLock);
    FreeIsobr();
    try {
        // Checked before anything is read, so that a cut file gives an error and does not pass for
        // an object without a picture.
        if (HasLostItsPixels(dataset))
            throw EDataError("Файл обрывается до конца изображения.");
        // This has to precede the header corrections below, because they depend on Empty(),
        // BitCount() and FStoredPixels, which it settles.
        ReadDicomImage(dataset.Attributes(), onlyFirstFrame);
        CopyDicomDatasetWithoutPixels(dataset);
        RemoveUnreadableIcons(FDicomDataSet->Attributes());
        // Nothing was decoded, as with segmentations and PDF documents, so the pixel element is
        // kept as it came, if there is one.
        if (Empty()) {
            KeepStoredPixels(dataset.Attributes());
        } else if (BitCount() != 24) { // whole bytes with the value in the lowest bits
            // The header has to describe the buffer and not the source: 12 bits allocated become
            // 16.
            FDicomDataSet->Attributes().AddVariant(0x0028, 0x0100, BitCount());
            DescribeLowestBits(FDicomDataSet->Attributes());
        } else if (!FStoredPixels && HasOtherColours(FDicomDataSet->Attributes())) {
            NameConvertedPixels();
        }
        // Under its UID an archive would put what is left of a film in place of the whole one.
        if (!Empty() && !FStoredPixels && LacksFrames(dataset.Attributes()))
            NameConvertedPixels();
        FillHeaderDataFromDicom();
        // Taken after all the steps above, so that changes counted while loading leave no
        // difference between the two.
        FExportedPixels = FPixelChanges;
    } catch (...) {
        // A failure halfway would otherwise leave a buffer, header and window that do not belong
        // together.
        FreeIsobr();
        throw;
    }
}

// Sets the data type in each case that does not raise. Segmentations and PDF documents return
// before any window or buffer is made, and so do objects without a usable picture. The rest get a
// buffer and their frames.
void TIsobr::ReadDicomImage(TDicomAttributes &source, bool onlyFirstFrame)
{
    const std::string modality = source.GetString(0x0008, 0x0060);
    // A film with missing frames is still shown, but a segmentation in that state is refused.
    if (modality == "SEG" && LacksFrames(source))
        throw EDataError("Файл обрывается до конца изображения.");
    if (modality == "SEG" || source.GetString(0x0008, 0x0016) == EncapsulatedPDF) {
        FDicomImageDataType = modality == "SEG" ? ditSegmentationData : ditPDFData;
        return;
    }
    ReadDicomWindow(source);
    if (!HasUsableImage(source)) {
        // A report whose picture cannot be shown still opens as a report. For other objects this
        // is an error, for example with grey samples of 32 bits, while an object without a picture
        // becomes ditOther.
        if (modality != "SR" && HasPicture(source))
            throw EUnsupportedError(PictureFailure + ("Grey samples of " + source.GetString(0x0028, 0x0100))
                                    + " bits are not supported");
        FDicomImageDataType = modality == "SR" ? ditStructuredReport : ditOther;
        return;
    }
    FDicomImageDataType = modality == "SR" ? ditStructuredReportWithImage : ditImage;

    TDicomImage &frames = *source.ImageData();
    if (AreToBeKept(source, frames)) // as long as nobody has asked for a frame
        KeepStoredPixels(source);
    CreateDicomBuffer(frames.Width(), frames.Height(), BufferBitCount(frames));
    // Has to be set before ReadDicomFrames, where PixelFormat() decides by it whether 16-bit
    // pixels are signed.
    FDicomHeaderData.PixelRepresentation = frames.PixelRepresentation();
    const double rate = ReadCineRate(source, frames.GetFrameCount());
    // Set before the frames are read, because CopyPictures writes the rate into the film.
    FKinoFrameRate = rate > 0 ? rate : DefaultKinoRate;
    ReadDicomFrames(source, frames, onlyFirstFrame);
    if (HasPalette()) {
        // In MONOCHROME1 the lowest value is white, so the palette runs the other way.
        FIsobrData.TipPalette = frames.PhotometricInterpretation() == "MONOCHROME1" ? tpInvers : tpGray;
        WriteColorTable(MakeTypePalette(FIsobrData.TipPalette));
    }
}

// Without a pixel element FStoredPixels stays as it was.
void TIsobr::KeepStoredPixels(const TDicomAttributes &source)
{
    if (source.GetItem(0x7FE0, 0x0010))
        FStoredPixels = std::make_shared<TStoredPixels>(source);
}

void TIsobr::ReadDicomWindow(const TDicomAttributes &source)
{
    const TStoredWindow window = ReadWindowToShow(source);
    FIsobrData.WCenter = window.Center;
    FIsobrData.WWidth = window.Width;
    FIsobrData.RescaleIntercept = ReadRescale(source).Intercept;
}

// A false result and a bad_alloc end in the same error, which tells how many bytes were needed.
void TIsobr::CreateDicomBuffer(int width, int height, int bitCount)
{
    try {
        if (CreateIsobrBuffer(width, height, bitCount))
            return;
    } catch (const std::bad_alloc &) {
    }
    throw std::runtime_error(
        "Недостаточно памяти для открытия изображения (требуется "
        + QString::number(double{1} * ScanLineBytes(width, bitCount) * height, 'f', 0).toStdString()
        + " байт).");
}

// One frame at a time: all frames of a long film would not fit into memory.
void TIsobr::ReadDicomFrames(const TDicomAttributes &source, TDicomImage &frames, bool onlyFirstFrame)
{
    // The count is that of the source even when only the first frame is read.
    FKinoFrameCount = frames.GetFrameCount();
    const bool isFilm = FKinoFrameCount > 1 && !onlyFirstFrame;
    const std::optional<TValueRange> padding = ReadPadding(source, PixelFormat() == hpf16bitS);
    TFileStream *const film = isFilm ? &CreateKinoFile() : nullptr;
    if (film && AreFramesTooLong() && IsRecording(source, frames)) { // minutes would fill the disk
        const QString name = film->FileName();
        if (auto video = CopyPictures(frames, {Width(), Height(), FKinoFrameCount, FKinoFrameRate}, name)) {
            // The frames were copied without measuring them, so the full range of 8-bit samples is
            // taken.
            FIsobrData.Pmin = 0;
            FIsobrData.Pmax = 255;
            TakeKinoAVI(name, std::move(video));
            FStoredPixels.reset(); // the film has them
            return;
        }
        // Removes what CopyPictures may have left in the file before raw frames are written to it.
        film->SetSize(0);
    }
    for (int i = 0, count = isFilm ? FKinoFrameCount : 1; i < count; ++i) {
        TellWorkDone(i, count);
        if (!frames.DecompressData(i))
            throw EDataError("В файле нет кадра " + std::to_string(i + 1) + ".");
        TDicomImageData &frame = *frames.GetImagedata(i);
        CopyDicomFrame(frame.Span(), BitsPtr(), Width(), Height(), BitCount());
        // Drops the decoded pixels before the next frame, so that they do not pile up over a long
        // film.
        frame.ResetToStream();
        // One window shows all frames, and those of a contrast or tracer begin nearly empty.
        const TValueRange range = PixelRange({BitsPtr(), PixelFormat(), Width(), Height()}, padding);
        // Frames with the ranges 0 to 0, 5 to 90 and 3 to 60 give 0 to 0, then 5 to 90, then 3 to
        // 90. The empty first frame is replaced and not merged, and a later frame of one value
        // changes nothing.
        const bool wasEmpty = i == 0 || FIsobrData.Pmin == FIsobrData.Pmax;
        if (wasEmpty || range.Min != range.Max) {
            FIsobrData.Pmin = wasEmpty ? range.Min : std::min(FIsobrData.Pmin, range.Min);
            FIsobrData.Pmax = wasEmpty ? range.Max : std::max(FIsobrData.Pmax, range.Max);
        }
        if (film)
            film->Write(BitsPtr(), FDIB.Bits.Size());
    }
    if (!film)
        return;
    film->Flush();
    // After the loop the buffer holds the last frame, and the film has to open at its first.
    MoveImageFrameFromKino(0);
}
