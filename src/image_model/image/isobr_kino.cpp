/*
 * Keeps the film of a cine image. Frames lie in an AVI file or one after another in a raw file,
 * SizeIsobr() bytes each, and the current one is read into the image's own pixel buffer. A film
 * can be built from still images, which are first brought to common grey units. A sum of frames
 * can be shown in place of a frame until the next move takes it back. Moving and deleting the file
 * is left to the image that owns it.
 */
#include "image_model/image/isobr.h"

#include "dicom/dataset.h"
#include "image_model/image/dicom_frame.h"
#include "image_model/image/isobr_list.h"
#include "imaging/film/play_video.h"
#include "platform/files/byte_stream.h"
#include "platform/files/temp_folder.h"
#include "platform/rounding.h"
#include "platform/system_error.h"
#include "platform/work_steps.h"

#include <QFile>

#include <algorithm>
#include <stdexcept>

namespace {

QString MakeTempKinoFileName(const char *extension)
{
    static std::atomic<int> number = 0;
    return TempFolder() + "/" + QString::number(++number) + extension;
}

// What a stored grey value stands for.
struct TGreyUnits {
    bool IsUnsigned;
    double Slope;
    int Intercept;
    bool operator==(const TGreyUnits &) const = default;
};

TGreyUnits UnitsOf(const TIsobr &image)
{
    const TDicomHeaderData &header = image.DicomHeaderData();
    return {header.PixelRepresentation, header.RescaleSlope, image.RescaleIntercept()};
}

// Slices of one series can have a scale each, as those of PET do. The coarsest takes all values.
TGreyUnits CommonUnits(const std::vector<IIsobr> &images)
{
    // The list must not be empty. Slopes 0.5 and 2 with intercepts 0 and -1000 give slope 2 and
    // intercept -1000, and one signed image makes the result signed.
    TGreyUnits units = UnitsOf(*images.front());
    for (const IIsobr &image : images) {
        const TGreyUnits own = UnitsOf(*image);
        units.IsUnsigned = units.IsUnsigned && own.IsUnsigned;
        units.Slope = std::max(units.Slope, own.Slope);
        units.Intercept = std::min(units.Intercept, own.Intercept);
    }
    return units;
}

template <class T>
void ConvertValues(std::span<T> values, const TGreyUnits &from, const TGreyUnits &to)
{
    const double lowest = to.IsUnsigned ? 0 : -32768, highest = lowest + 65535;
    // The real value is kept, not the stored number: 100 at slope 1 and intercept 0 becomes (100 +
    // 1000) / 2 = 550 at slope 2 and intercept -1000. Results outside the 16 bits of the target
    // are clamped, since a cast would wrap them.
    for (T &value : values)
        value = static_cast<T>(RoundTo(
            std::clamp((from.Slope * value + from.Intercept - to.Intercept) / to.Slope, lowest, highest)));
}

TByteBuffer PixelsInUnits(TIsobr &image, const TGreyUnits &units)
{
    TByteBuffer bits = TByteBuffer::CopyOf({image.BitsPtr(), static_cast<std::size_t>(image.SizeIsobr())});
    const TGreyUnits own = UnitsOf(image);
    // The stored words must be read with the image's own sign. A negative result written through
    // the unsigned type keeps its bit pattern, so it reads correctly as signed.
    if (own.IsUnsigned)
        ConvertValues(std::span(reinterpret_cast<std::uint16_t *>(bits.Data()), bits.Size() / 2), own, units);
    else
        ConvertValues(std::span(reinterpret_cast<std::int16_t *>(bits.Data()), bits.Size() / 2), own, units);
    return bits;
}

} // namespace

QString TIsobr::KinoFileName() const
{
    const std::scoped_lock lock(FLock);
    return FKinoFileName;
}

void TIsobr::MoveImageFrameFromKino(int frame)
{
    const std::scoped_lock lock(FLock);
    FKinoCurrentFrame = frame;
    if (FIsKinoAVI && !FDIB.Bits.Empty() && frame >= 0)
        ReadKinoAVIFrame(frame);
    // Must run before the flag is cleared, as DataWithoutSum looks at it to bring back the film's
    // range and window.
    FIsobrData = DataWithoutSum();
    FSummaKadrKino = false;
    if (!FKinoArhiveStream || FDIB.Bits.Empty() || frame < 0)
        return;
    const std::unique_lock bitsLock(FBitsLock);
    FKinoArhiveStream->SetPosition(frame * SizeIsobr());
    const std::size_t read = FKinoArhiveStream->Read(FDIB.Bits.Data(), FDIB.Bits.Size());
    std::ranges::fill(FDIB.Bits.Span().subspan(read), std::uint8_t{0}); // not the frame before
    PixelsChanged();
}

void TIsobr::ShowKinoSum(TByteBuffer bits)
{
    const std::scoped_lock lock(FLock);
    const bool modified = FModified;
    SetBits(std::move(bits));
    // A second sum shown over the first must not replace the saved film data with that of a sum.
    // FModified is put back below because showing a sum is no change to the image.
    if (!FSummaKadrKino)
        FFilmData = FIsobrData;
    FSummaKadrKino = true;
    CalculateMinMax();
    FModified = modified;
}

TIsobrData TIsobr::DataWithoutSum() const
{
    TIsobrData data = FIsobrData;
    if (FSummaKadrKino) {
        data.Pmin = FFilmData.Pmin;
        data.Pmax = FFilmData.Pmax;
        data.WWidth = FFilmData.WWidth;
        data.WCenter = FFilmData.WCenter;
    }
    return data;
}

TFrameTimes TIsobr::KinoFrameTimes() const
{
    const std::scoped_lock lock(FLock);
    if (FDicomDataSet) {
        TFrameTimes times = ReadFrameTimes(FDicomDataSet->Attributes(), FKinoFrameCount);
        // Times from the data set come first. If it has none and the rate is just the default, the
        // result is empty; another rate gives even steps, 0.04 apart for a rate of 25.
        if (!times.empty() || FKinoFrameRate == DefaultKinoRate)
            return times;
    }
    return FKinoFrameRate > 0 ? EvenFrameTimes(1 / FKinoFrameRate, FKinoFrameCount) : TFrameTimes();
}

// Passes the frames from first to last, both included, to the callback; an end beyond the film is
// cut to its last frame. FLock is released during the callback, so the caller must not hold it, or
// others stay locked out. The span is valid during that call only, as the buffer is used again.
void TIsobr::ForEachKinoFrame(const std::function<void(TByteSpan)> &use, int first, int last)
{
    std::unique_lock lock(FLock);
    last = std::min(last, FKinoFrameCount - 1);
    std::unique_ptr<TFileStream> own; // copies know the file, but have not opened it
    if (!FIsKinoAVI && !FKinoArhiveStream)
        own = std::make_unique<TFileStream>(FKinoFileName, TFileMode::OpenRead);
    TByteBuffer frame(FIsKinoAVI ? 0 : static_cast<std::size_t>(SizeIsobr()));
    for (int i = first; i <= last; ++i) {
        TellWorkDone(static_cast<double>(i - first) / (last - first + 1));
        if (FIsKinoAVI) {
            frame = KinoVideo().ReadFrame(i);
        } else {
            // Stream and position are set anew for each frame: while the lock was open,
            // MoveKinoFile may have replaced the stream, or a view may have moved its position.
            TFileStream &file = own ? *own : *FKinoArhiveStream;
            file.SetPosition(i * SizeIsobr());
            file.ReadExactly(frame.Data(), frame.Size());
        }
        lock.unlock(); // views may show the film meanwhile
        use(frame.Span());
        lock.lock();
    }
}

void TIsobr::CreateKinoFile(const QString &fileName)
{
    FKinoFileName = fileName.isEmpty() ? MakeTempKinoFileName(".raw") : fileName;
    FKinoArhiveStream = std::make_unique<TFileStream>(FKinoFileName, TFileMode::Create);
    FIsKino = true;
    FNumberMinFrame = 0;
}

// Copies of a cine image know its file but have not opened it: it is not theirs to delete.
void TIsobr::FreeKinoFile()
{
    FhxAVIFile.reset();
    if (FKinoArhiveStream || FOwnsKinoAVI) {
        FKinoArhiveStream.reset();
        // A file that was saved, as either flag tells, is closed but stays on disk.
        if (!FIsSavedBD && !FIsSavedLocalDBOnly)
            QFile::remove(FKinoFileName);
    }
    FKinoFileName.clear();
    FIsKinoAVI = FOwnsKinoAVI = false;
    FKinoCurrentFrame = FNumberMinFrame = FKinoFrameCount = 0;
    FKinoFrameRate = 0;
}

void TIsobr::CreateImageKinoFromImageList(const TIsobrItemList &images)
{
    const std::scoped_lock lock(FLock);
    FreeIsobr();
    if (images.Count() == 0)
        return;
    TIsobr &first = *images.Items(0);
    std::vector<IIsobr> frames = images.Images();
    // Frames in the file share one size and format, so images that differ from the first are left
    // out. The first matches itself, so at least one remains for CommonUnits.
    std::erase_if(frames, [&first](const IIsobr &image) {
        return image->Width() != first.Width() || image->Height() != first.Height()
               || image->BitCount() != first.BitCount();
    });
    if (!CreateIsobrBuffer(first.Width(), first.Height(), first.BitCount(), first.FDIB.Grey16))
        return;
    FDIB.Colors = first.FDIB.Colors;
    const TGreyUnits units = IsGrey16() ? CommonUnits(frames) : UnitsOf(first);
    FDicomHeaderData.PixelRepresentation = units.IsUnsigned;
    FDicomHeaderData.RescaleSlope = units.Slope;
    FIsobrData.RescaleIntercept = units.Intercept;
    FIsobrData.TipPalette = first.FIsobrData.TipPalette;
    FIsobrData.WWidth = first.FIsobrData.WWidth;
    FIsobrData.WCenter = first.FIsobrData.WCenter;
    FIsobrData.Pmax = first.FIsobrData.Pmax;
    FIsobrData.Pmin = first.FIsobrData.Pmin;

    CreateKinoFile();
    FKinoFrameRate = 12;
    for (const IIsobr &image : frames) {
        const TImgRef reference(*image);
        if (!image->BitsPtr())
            continue;
        if (IsGrey16() && UnitsOf(*image) != units)
            FKinoArhiveStream->Write(PixelsInUnits(*image, units).Data(), FDIB.Bits.Size());
        else
            FKinoArhiveStream->Write(image->BitsPtr(), FDIB.Bits.Size());
        ++FKinoFrameCount;
    }
    // Copies open the file by its name, so the frames must have left the stream's buffer.
    FKinoArhiveStream->Flush();
    MoveImageFrameFromKino(0);
    // The range copied from the first image holds for its own units alone. It is measured again on
    // frame 0, which the move above has just loaded.
    if (units != UnitsOf(first)) {
        const TValueRange range = PixelRange({BitsPtr(), PixelFormat(), Width(), Height()});
        FIsobrData.Pmin = range.Min;
        FIsobrData.Pmax = range.Max;
    }
}

void TIsobr::MoveKinoFile(const QString &fileName)
{
    const std::scoped_lock lock(FLock);
    if ((!FKinoArhiveStream && !FOwnsKinoAVI) || fileName == FKinoFileName)
        return;
    FhxAVIFile.reset();
    if (FKinoArhiveStream)
        FKinoArhiveStream->Flush();
    // QFile::rename does not overwrite, so an existing target goes first. If the move fails,
    // FKinoFileName still names the old file.
    QFile::remove(fileName);
    QFile file(FKinoFileName); // copies across volumes
    if (!file.rename(fileName))
        throw std::runtime_error(QString("Не удалось переместить кадры в файл \"%1\". %2")
                                     .arg(fileName, SystemErrorForPeople(file.errorString()))
                                     .toStdString());
    if (FKinoArhiveStream)
        FKinoArhiveStream = std::make_unique<TFileStream>(fileName, TFileMode::OpenReadWrite);
    FKinoFileName = fileName;
}
