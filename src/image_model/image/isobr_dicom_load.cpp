#include "image_model/image/isobr.h"

#include "dicom/dataset.h"
#include "dicom/functional_groups.h"
#include "dicom/pixel_data.h"
#include "image_model/image/dicom_frame.h"
#include "image_model/image/dicom_overlay.h"
#include "image_model/image/palettes.h"
#include "imaging/dicom_image.h"

#include <algorithm>
#include <new>
#include <stdexcept>

namespace {

constexpr std::string_view EncapsulatedPDF = "1.2.840.10008.5.1.4.1.1.104.1";

// The data set describes a picture whose pixels are missing: the file was cut off.
bool HasLostItsPixels(const TDicomAttributes &attributes)
{
    const TDicomAttribute *pixels = attributes.GetItem(0x7FE0, 0x0010);
    return pixels && pixels->Frames().empty() && attributes.getInteger(0x0028, 0x0010) > 0
           && attributes.getInteger(0x0028, 0x0011) > 0;
}

// Colour of any depth is decoded to 8-bit samples.
bool HasUsableImage(TDicomAttributes &attributes)
{
    const TDicomAttribute *pixels = attributes.GetItem(0x7FE0, 0x0010);
    if (!pixels || pixels->Frames().empty() || attributes.getInteger(0x0028, 0x0010) <= 0
        || attributes.getInteger(0x0028, 0x0011) <= 0 || !attributes.GetItem(0x0028, 0x0100))
        return false;
    constexpr int greyDepths[] = {8, 12, 16, 24};
    return attributes.ImageData()->SamplePerPixel() == 3
           || std::ranges::find(greyDepths, attributes.getInteger(0x0028, 0x0100)) != std::end(greyDepths);
}

int BufferBitCount(const TDicomImage &frames)
{
    if (frames.SamplePerPixel() == 3)
        return 24;
    return frames.Bits() == 12 ? 16 : frames.Bits();
}

// The data set goes on to describe the pixels that the image has, which are no longer
// indices into a palette and have whole bytes.
void DescribePixels(TDicomAttributes &attributes, int bitCount)
{
    const int bits = bitCount == 24 ? 8 : bitCount;
    if (attributes.GetString(0x0028, 0x0004) != "PALETTE COLOR"
        && attributes.getInteger(0x0028, 0x0100) == bits)
        return;
    if (bitCount == 24)
        DescribeAsRGB(attributes);
    else
        attributes.AddVariant(0x0028, 0x0100, bits);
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
        ReadDicomImage(dataset.Attributes(), onlyFirstFrame);
        CopyDicomDatasetWithoutPixels(dataset);
        if (!Empty())
            DescribePixels(FDicomDataSet->Attributes(), BitCount());
        FillHeaderDataFromDicom();
        FExportedPixels = FPixelChanges;
    } catch (...) {
        FreeIsobr();
        throw;
    }
}

void TIsobr::ReadDicomImage(TDicomAttributes &source, bool onlyFirstFrame)
{
    const std::string modality = source.GetString(0x0008, 0x0060);
    if (modality == "SEG" || source.GetString(0x0008, 0x0016) == EncapsulatedPDF) {
        FDicomImageDataType = modality == "SEG" ? ditSegmentationData : ditPDFData;
        return;
    }
    if (HasLostItsPixels(source))
        throw std::runtime_error("Файл обрывается до конца изображения.");
    ReadDicomWindow(source);
    if (!HasUsableImage(source)) {
        FDicomImageDataType = ditOther;
        return;
    }
    FDicomImageDataType = modality == "SR" ? ditStructuredReportWithImage : ditImage;

    TDicomImage &frames = *source.ImageData();
    CreateDicomBuffer(frames.Width(), frames.Height(), BufferBitCount(frames));
    FDicomHeaderData.PixelRepresentation = frames.PixelRepresentation();
    const double frameTime = source.GetFloat(0x0018, 0x1063); // milliseconds
    FKinoFrameRate = frameTime > 0 ? 1000 / frameTime : 25;
    ReadDicomFrames(frames, onlyFirstFrame);
    if (HasPalette()) {
        FIsobrData.TipPalette = frames.PhotometricInterpretation() == "MONOCHROME1" ? tpInvers : tpGray;
        WriteColorTable(MakeTypePalette(FIsobrData.TipPalette));
    }
}

void TIsobr::ReadDicomWindow(const TDicomAttributes &source)
{
    const auto read = [&source](std::uint16_t own, std::uint16_t standard) {
        const int value = source.getInteger(0x2809, own);
        return value ? value : source.getInteger(0x0028, standard);
    };
    FIsobrData.WCenter = read(0x2000, 0x1050);
    FIsobrData.WWidth = read(0x2001, 0x1051);
    FIsobrData.RescaleIntercept = ReadRescale(source).Intercept;
}

void TIsobr::CreateDicomBuffer(int width, int height, int bitCount)
{
    try {
        if (CreateIsobrBuffer(width, height, bitCount))
            return;
    } catch (const std::bad_alloc &) {
    }
    throw std::runtime_error("Недостаточно памяти для открытия изображения (требуется "
                             + std::to_string(ScanLineBytes(width, bitCount) * height) + " байт).");
}

// One frame at a time: all frames of a long film would not fit into memory.
void TIsobr::ReadDicomFrames(TDicomImage &frames, bool onlyFirstFrame)
{
    FKinoFrameCount = frames.GetFrameCount();
    const bool isFilm = FKinoFrameCount > 1 && !onlyFirstFrame;
    if (isFilm)
        CreateKinoFile();
    for (int i = 0, count = isFilm ? FKinoFrameCount : 1; i < count; ++i) {
        if (!frames.DecompressData(i))
            throw std::runtime_error("There is no data of frame " + std::to_string(i + 1));
        TDicomImageData &frame = *frames.GetImagedata(i);
        CopyDicomFrame(frame.Span(), BitsPtr(), Width(), Height(), BitCount());
        frame.ResetToStream();
        if (i == 0) {
            const TValueRange range = PixelRange({BitsPtr(), PixelFormat(), Width(), Height()});
            FIsobrData.Pmin = range.Min;
            FIsobrData.Pmax = range.Max;
        }
        if (isFilm)
            FKinoArhiveStream->Write(BitsPtr(), FDIB.Bits.Size());
    }
    if (!isFilm)
        return;
    FKinoArhiveStream->Flush();
    MoveImageFrameFromKino(0);
}
