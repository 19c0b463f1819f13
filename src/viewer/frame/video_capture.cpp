/*
 * Turns captured frames, films and DICOM data into images and hands them to the viewer frame.
 * Plain frames go through MakeImage, which checks and copies the raw bytes, then get their window
 * or density values, and end in Import, which stamps the time and has the frame number them. Films
 * skip MakeImage but share Import. DICOM data takes neither way: its numbers come from the caller
 * and its time from its own header. Failures leave as exceptions, before the image is handed over
 * when the input itself is refused.
 */
#include "viewer/frame/video_capture.h"

#include "image_model/formats/bitmap_header.h"
#include "platform/files/temp_folder.h"
#include "platform/rounding.h"
#include "viewer/exchange/study_of_import.h"
#include "viewer/frame/viewer_frame.h"

#include <algorithm>
#include <cmath>
#include <cstring>

namespace {

[[noreturn]] void RaiseDamagedFrame()
{
    throw std::runtime_error("Получен повреждённый кадр видеозахвата.");
}

// Those that lie behind the header.
TRGBPalette ReadColors(TByteSpan bitmapInfo, int count)
{
    const auto size = static_cast<std::size_t>(count) * sizeof(TRGBQuad);
    // Both tests must precede the copy: the count comes from the captured header, and the bytes
    // must reach past the header by the full table.
    if (count > 256 || bitmapInfo.size() < TBitmapHeader::Length + size)
        RaiseDamagedFrame();
    TRGBPalette colors(static_cast<std::size_t>(count));
    std::memcpy(colors.data(), bitmapInfo.data() + TBitmapHeader::Length, size);
    return colors;
}

// Zero means not given. The order of the list is the order of preference, and the fallback serves
// when every entry is zero.
TDateTime FirstKnown(std::initializer_list<TDateTime> values, TDateTime otherwise)
{
    const auto *const found = std::ranges::find_if(values, [](TDateTime value) { return value != 0; });
    return found == values.end() ? otherwise : *found;
}

} // namespace

TVideoCaptureParent::TVideoCaptureParent(TframeAnalisIsobr &frame, const TdtmAnalisIMG &dataModule,
                                         const TPaletteData &palette)
    : FFrame(frame), FDataModule(dataModule), FPalette(palette)
{
}

IIsobr TVideoCaptureParent::MakeImage(const TCapturedFrame &frame, const TPaletteData *palette)
{
    if (frame.BitmapInfo.size() < TBitmapHeader::Length)
        RaiseDamagedFrame();
    TBitmapHeader header;
    header.LoadFromBytes(frame.BitmapInfo.data());
    auto image = std::make_shared<TIsobr>();
    // The buffer has to exist before the second test, since SizeIsobr tells how many bytes of the
    // frame are needed. Longer data is accepted and its tail ignored.
    if (!image->CreateIsobrBuffer(header.Width, header.Height, header.BitCount, header.Grey16)
        || frame.Bits.size() < static_cast<std::size_t>(image->SizeIsobr()))
        RaiseDamagedFrame();
    // A frame without a colour table keeps the palette of the new image. With one, a null argument
    // means that the palette data the image already has goes along with the colours.
    if (image->HasPalette() && header.ColorsUsed > 0)
        image->ChangePaletteIsobr(ReadColors(frame.BitmapInfo, header.ColorsUsed),
                                  palette ? *palette : PaletteOf(image->IsobrData()));
    std::copy_n(frame.Bits.data(), image->SizeIsobr(), image->BitsPtr());
    // Reads the pixels, so it must follow the copy.
    image->CalculateMinMax();
    image->SetScaleX(frame.ScaleX);
    image->SetScaleY(frame.ScaleY);
    return image;
}

void TVideoCaptureParent::Import(const IIsobr &image, TDateTime dateTime)
{
    // The identity is changed in a local copy and set back, which leaves its other parts as they
    // were.
    TIsobrDataID id = image->DataID();
    id.DateTime = dateTime;
    image->SetDataID(id);
    FFrame.SetNewImageNumbers(*image);
    FFrame.ImportIsobr(image);
}

void TVideoCaptureParent::AddCapturedImage(const TCapturedFrame &frame)
{
    Import(MakeImage(frame, &FPalette), frame.DateTime);
}

void TVideoCaptureParent::AddCapturedImageWL(const TCapturedFrame &frame, int windowWidth, int windowCenter)
{
    const IIsobr image = MakeImage(frame, nullptr);
    image->SetWindowWidth(windowWidth);
    image->SetWindowCenter(windowCenter);
    Import(image, frame.DateTime);
}

void TVideoCaptureParent::AddCapturedImageDensity(const TCapturedFrame &frame, int windowWidth,
                                                  int windowCenter, int rescaleIntercept, int plotnMax,
                                                  int plotnMin)
{
    const IIsobr image = MakeImage(frame, nullptr);
    image->SetWindowWidth(windowWidth);
    image->SetWindowCenter(windowCenter);
    image->SetRescaleIntercept(rescaleIntercept);
    image->SetPlotnMax(plotnMax);
    image->SetPlotnMin(plotnMin);
    Import(image, frame.DateTime);
}

void TVideoCaptureParent::AddCapturedImageGamma(const TCapturedFrame &frame, int gammaIndex,
                                                double windowWidthFactor, int windowCenterShift)
{
    const IIsobr image = MakeImage(frame, &FPalette);
    int width = 0, center = 0;
    image->SetGammaCorrData(gammaIndex, width, center);
    // Width and centre start from what the gamma correction put into the two variables: 200 and
    // 100 with a factor of 1.5 and a shift of -20 become 300 and 80.
    image->SetWindowWidth(RoundTo(width * windowWidthFactor));
    image->SetWindowCenter(center + windowCenterShift);
    Import(image, frame.DateTime);
}

void TVideoCaptureParent::AddCapturedVideoFile(const QString &fileName, TDateTime dateTime, double scaleX,
                                               double scaleY)
{
    const auto film = std::make_shared<TIsobr>();
    try {
        film->ImportFromFileAVI(fileName);
        film->SetScaleX(scaleX);
        film->SetScaleY(scaleY);
        Import(film, dateTime);
    } catch (...) {
        film->SetIsSavedLocalDBOnly(true); // else the file would go with it
        throw;
    }
}

void TVideoCaptureParent::AddCapturedDicomData(TByteSpan data, int numberSerii, int numberIsobr)
{
    const auto image = std::make_shared<TIsobr>();
    image->LoadFromBufferDicom(data);
    // Where the frame does not open studies of files itself and already shows one, the image must
    // find its place among the studies asked for. Otherwise it is refused before anything reaches
    // the frame.
    if (!FFrame.OpensStudiesOfFiles() && FFrame.Images().ProtocolCurr()) {
        image->SetProtocol(TAskedStudies(FFrame.Images()).StudyOf(*image));
        if (!image->Protocol())
            throw std::runtime_error("Изображение другого пациента не принято.");
    }
    const TDicomHeaderData &header = image->DicomHeaderData();
    // The whole part of a time is the day and the fraction the time of day: 45000.75 splits into
    // day 45000 and 0.75, which is 18:00.
    const TDateTime now = NowDateTime(), today = std::floor(now);
    TIsobrDataID id = image->DataID();
    id.NumberSerii = numberSerii;
    id.NumberIsobr = numberIsobr;
    // Date and time are looked up separately, so an image may take its date from the study and its
    // time from the acquisition.
    id.DateTime = JoinDateAndTime(
        FirstKnown({header.DateImage, header.AcquisitionDate, header.StudyDate}, today),
        FirstKnown({header.TimeImage, header.AcquisitionTime, header.StudyTime}, now - today));
    image->SetDataID(id);
    FFrame.ImportIsobr(image);
}

TEtalonList TVideoCaptureParent::GetEtalonList()
{
    TEtalonList list;
    const IProtocolItem study = FFrame.Images().ProtocolCurr();
    if (!study)
        return list;
    // Entries without a first number are left out; a missing second number is replaced by the
    // first.
    for (const TLexImgData &etalon :
         FDataModule.LexemIMG().GetLexemImgList(study->ProtocolData().StudyOtdelID, lgEtalons))
        if (etalon.Float1)
            list.push_back({etalon.LexemText, *etalon.Float1, etalon.Float2.value_or(*etalon.Float1)});
    return list;
}

QString TVideoCaptureParent::GetPatientName()
{
    return FFrame.Images().PatientNameCurr();
}

QString TVideoCaptureParent::GetKinoTempFolder()
{
    return TempFolder();
}
