/*
 * The film side of an image: shows single frames or a sum of them, walks through all frames, and
 * builds a film from a list of images. TKinoFile holds the frames, while this code keeps the pixel
 * buffer, the window and the frame count in step with it under FLock. Slow work, such as unpacking
 * a video or using a frame, is done with the lock released, so the state is checked again
 * afterwards. Films built from images share one grey scale, to which slices with another are
 * converted.
 */
#include "image_model/image/isobr.h"

#include "dicom/dataset.h"
#include "image_model/formats/unpacker.h"
#include "image_model/image/dicom_frame.h"
#include "image_model/study/isobr_list.h"
#include "imaging/film/play_video.h"
#include "platform/files/byte_stream.h"
#include "platform/rounding.h"
#include "platform/work_steps.h"

#include <algorithm>

namespace {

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
    // Signed as soon as one image is signed, with the largest slope and the lowest intercept:
    // slopes 0.5 and 2 with intercepts -10 and -20 give 2 and -20.
    TGreyUnits units = UnitsOf(*images.front());
    for (const IIsobr &image : images) {
        const TGreyUnits own = UnitsOf(*image);
        units.IsUnsigned = units.IsUnsigned && own.IsUnsigned;
        units.Slope = std::max(units.Slope, own.Slope);
        units.Intercept = std::min(units.Intercept, own.Intercept);
    }
    return units;
}

// Goes through the real value: 100 at slope 0.5 and intercept -10 is 40, which at slope 2 and
// intercept -20 is stored as 30. What does not fit is clamped to the 16-bit range of the target.
// The cast keeps the bits, so -5 written through an unsigned type is 65531 and reads as -5 in a
// signed film.
template <class T>
void ConvertValues(std::span<T> values, const TGreyUnits &from, const TGreyUnits &to)
{
    const double lowest = to.IsUnsigned ? 0 : -32768, highest = lowest + 65535;
    for (T &value : values)
        value = static_cast<T>(RoundTo(
            std::clamp((from.Slope * value + from.Intercept - to.Intercept) / to.Slope, lowest, highest)));
}

TByteBuffer PixelsInUnits(TIsobr &image, const TGreyUnits &units)
{
    // Works on a copy; the image in the list keeps its own pixels.
    TByteBuffer bits = TByteBuffer::CopyOf({image.BitsPtr(), static_cast<std::size_t>(image.SizeIsobr())});
    const TGreyUnits own = UnitsOf(image);
    // The type follows the source, since the same 16 bits mean different values when signed.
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
    return FKinoFile.FileName();
}

void TIsobr::MoveImageFrameFromKino(int frame)
{
    const std::scoped_lock lock(FLock);
    FKinoCurrentFrame = frame;
    if (FKinoFile.CanShowFrames() && !FDIB.Bits.Empty() && frame >= 0) {
        OpenKinoFile(frame == 0); // which is all that thumbnails need
        FKinoFile.ShowFrame(frame, FDIB.Bits, FBitsLock);
        PixelsChanged();
    }
    // Leaving a sum brings back the film's window. DataWithoutSum looks at FSummaKadrKino, so the
    // flag is cleared after it.
    FIsobrData = DataWithoutSum();
    FSummaKadrKino = false;
}

bool TIsobr::IsKinoPacked() const
{
    const std::scoped_lock lock(FLock);
    return FKinoFile.PackedFilm() != nullptr;
}

// Without the lock, for which those who look at the picture would wait.
void TIsobr::UnpackKino()
{
    std::unique_lock lock(FLock);
    // While the lock was released the image may have got another film. TakeVideo drops a video
    // that belongs to an earlier one, and the loop then unpacks the present one.
    while (const auto film = FKinoFile.PackedFilm()) {
        lock.unlock();
        auto video = TKinoFile::OpenVideo(*film);
        lock.lock();
        FKinoFile.TakeVideo(film, std::move(video));
    }
    // Now that the whole video is there, this checks its size and takes over its frame count.
    if (IsKinoAVI())
        OpenKinoFile();
}

void TIsobr::ShowKinoSum(TByteBuffer bits)
{
    const std::scoped_lock lock(FLock);
    // Showing a sum is no change to the image, so the flag is put back at the end.
    const bool modified = FModified;
    SetBits(std::move(bits));
    // Saved only when coming from a plain frame. For a second sum in a row FIsobrData already
    // holds the window of the first, which would overwrite the film's.
    if (!FSummaKadrKino)
        FFilmData = FIsobrData;
    FSummaKadrKino = true;
    CalculateMinMax();
    FModified = modified;
}

TIsobrData TIsobr::DataWithoutSum() const
{
    // Only range and window come from the film; other changes made while the sum was shown are
    // kept.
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
        // The default rate tells nothing about the recording, so no times are made up from it and
        // the empty list is returned. Any other positive rate gives even steps, such as 0.04 for
        // 25 frames a second.
        if (!times.empty() || FKinoFrameRate == DefaultKinoRate)
            return times;
    }
    return FKinoFrameRate > 0 ? EvenFrameTimes(1 / FKinoFrameRate, FKinoFrameCount) : TFrameTimes();
}

void TIsobr::ForEachKinoFrame(const std::function<void(TByteSpan)> &use, int first, int last)
{
    UnpackKino();
    std::unique_lock lock(FLock);
    OpenKinoFile();
    // Only after OpenKinoFile, which may correct the frame count.
    last = std::min(last, FKinoFrameCount - 1);
    // A buffer of its own, so the picture on show does not change during the walk.
    TByteBuffer frame(static_cast<std::size_t>(SizeIsobr()));
    for (int i = first; i <= last; ++i) {
        TellWorkDone(i - first, last - first + 1);
        FKinoFile.ReadFrame(i, frame);
        lock.unlock(); // views may show the film meanwhile
        use(frame.Span());
        lock.lock();
    }
}

TFileStream &TIsobr::CreateKinoFile(const QString &fileName)
{
    TFileStream &file = FKinoFile.Create(fileName);
    FIsKino = true;
    FNumberMinFrame = 0;
    return file;
}

// An AVI file knows best how many frames it has.
void TIsobr::OpenKinoFile(bool firstFrame)
{
    // Null for films of raw frames, which have nothing to check here.
    const ThxPlayVideo *video = FKinoFile.Open(firstFrame);
    if (!video)
        return;
    // Frames are put into the existing buffer, so they must match it in size and depth.
    if (video->Width() != Width() || video->Height() != Height() || BitCount() != 24)
        RaiseDamagedImage();
    // A video opened for its first frame only cannot give the count for the film.
    if (video->IsWhole())
        FKinoFrameCount = video->FrameCount();
}

void TIsobr::FreeKinoFile()
{
    // The file of an image that is saved stays on disk; that of an unsaved one is deleted if the
    // film owns it.
    FKinoFile.Free(FIsSavedBD || FIsSavedLocalDBOnly);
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
    // Frames lie in the file at multiples of one size, so images of another size or depth than the
    // first are left out.
    std::erase_if(frames, [&first](const IIsobr &image) {
        return image->Width() != first.Width() || image->Height() != first.Height()
               || image->BitCount() != first.BitCount();
    });
    if (!CreateIsobrBuffer(first.Width(), first.Height(), first.BitCount(), first.FDIB.Grey16))
        return;
    FDIB.Colors = first.FDIB.Colors;
    // The scale is settled before any frame is written, since it has to hold for all of them.
    const TGreyUnits units = IsGrey16() ? CommonUnits(frames) : UnitsOf(first);
    FDicomHeaderData.PixelRepresentation = units.IsUnsigned;
    FDicomHeaderData.RescaleSlope = units.Slope;
    FIsobrData.RescaleIntercept = units.Intercept;
    FLut = first.FLut;
    FIsobrData.TipPalette = first.FIsobrData.TipPalette;
    FIsobrData.WWidth = first.FIsobrData.WWidth;
    FIsobrData.WCenter = first.FIsobrData.WCenter;
    FIsobrData.Pmax = first.FIsobrData.Pmax;
    FIsobrData.Pmin = first.FIsobrData.Pmin;

    TFileStream &file = CreateKinoFile();
    FKinoFrameRate = 12;
    for (const IIsobr &image : frames) {
        TellWorkDone(&image - frames.data(), std::ssize(frames));
        const TImgRef reference(*image);
        if (!image->BitsPtr())
            continue;
        // Images already in the common scale are written as they are.
        if (IsGrey16() && UnitsOf(*image) != units)
            file.Write(PixelsInUnits(*image, units).Data(), FDIB.Bits.Size());
        else
            file.Write(image->BitsPtr(), FDIB.Bits.Size());
        // Counts frames actually written; images without pixels are skipped and leave no gap.
        ++FKinoFrameCount;
    }
    file.Flush();
    MoveImageFrameFromKino(0);
    // The range copied from the first image is in its old stored values, so it is measured again
    // on the converted frame.
    if (units != UnitsOf(first)) {
        const TValueRange range = PixelRange({BitsPtr(), PixelFormat(), Width(), Height()});
        FIsobrData.Pmin = range.Min;
        FIsobrData.Pmax = range.Max;
    }
}

void TIsobr::MoveKinoFile(const QString &fileName)
{
    const std::scoped_lock lock(FLock);
    FKinoFile.Move(fileName);
}
