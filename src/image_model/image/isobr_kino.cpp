#include "image_model/image/isobr.h"

#include "image_model/image/isobr_list.h"
#include "imaging/film/play_video.h"
#include "platform/files/byte_stream.h"
#include "platform/files/temp_folder.h"
#include "platform/system_error.h"

#include <QFile>

#include <algorithm>
#include <stdexcept>

namespace {

QString MakeTempKinoFileName(const char *extension)
{
    static std::atomic<int> number = 0;
    return TempFolder() + "/" + QString::number(++number) + extension;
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
    FSummaKadrKino = false;
    if (!FKinoArhiveStream || FDIB.Bits.Empty() || frame < 0)
        return;
    const std::unique_lock bitsLock(FBitsLock);
    FKinoArhiveStream->SetPosition(frame * SizeIsobr());
    const std::size_t read = FKinoArhiveStream->Read(FDIB.Bits.Data(), FDIB.Bits.Size());
    std::ranges::fill(FDIB.Bits.Span().subspan(read), std::uint8_t{0}); // not the frame before
    PixelsChanged();
}

void TIsobr::ForEachKinoFrame(const std::function<void(TByteSpan)> &use)
{
    if (FIsKinoAVI) {
        for (int i = 0; i < FKinoFrameCount; ++i)
            use(KinoVideo().ReadFrame(i).Span());
        return;
    }
    std::unique_ptr<TFileStream> own; // copies know the file, but have not opened it
    if (!FKinoArhiveStream)
        own = std::make_unique<TFileStream>(FKinoFileName, TFileMode::OpenRead);
    TFileStream &file = own ? *own : *FKinoArhiveStream;
    TByteBuffer frame(static_cast<std::size_t>(SizeIsobr()));
    for (int i = 0; i < FKinoFrameCount; ++i) {
        file.SetPosition(i * SizeIsobr());
        file.ReadExactly(frame.Data(), frame.Size());
        use(frame.Span());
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
    if (!CreateIsobrBuffer(first.Width(), first.Height(), first.BitCount(), first.FDIB.Grey16))
        return;
    FDIB.Colors = first.FDIB.Colors;
    FDicomHeaderData.PixelRepresentation = first.FDicomHeaderData.PixelRepresentation;
    FDicomHeaderData.RescaleSlope = first.FDicomHeaderData.RescaleSlope;
    FIsobrData.RescaleIntercept = first.FIsobrData.RescaleIntercept;
    FIsobrData.TipPalette = first.FIsobrData.TipPalette;
    FIsobrData.WWidth = first.FIsobrData.WWidth;
    FIsobrData.WCenter = first.FIsobrData.WCenter;
    FIsobrData.Pmax = first.FIsobrData.Pmax;
    FIsobrData.Pmin = first.FIsobrData.Pmin;

    CreateKinoFile();
    FKinoFrameRate = 12;
    for (int i = 0; i < images.Count(); ++i) {
        TIsobr &image = *images.Items(i);
        const TImgRef reference(image);
        if (image.Width() != Width() || image.Height() != Height() || image.BitCount() != BitCount()
            || !image.BitsPtr())
            continue;
        FKinoArhiveStream->Write(image.BitsPtr(), static_cast<std::size_t>(SizeIsobr()));
        ++FKinoFrameCount;
    }
    FKinoArhiveStream->Flush();
    MoveImageFrameFromKino(0);
}

void TIsobr::MoveKinoFile(const QString &fileName)
{
    const std::scoped_lock lock(FLock);
    if ((!FKinoArhiveStream && !FOwnsKinoAVI) || fileName == FKinoFileName)
        return;
    FhxAVIFile.reset();
    if (FKinoArhiveStream)
        FKinoArhiveStream->Flush();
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
