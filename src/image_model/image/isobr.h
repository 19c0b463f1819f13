#pragma once

#include "image_model/geometry/pixel_buffer.h"
#include "image_model/image/image_types.h"

#include <atomic>
#include <memory>
#include <mutex>
#include <span>

class QPainter;
class TDicomDataset;
class ThxDicomOverlay;
class ThxMeasuringToolList;
class TProtocolItem;
class TSeriesItem;
class TIsobr;

// Images, studies and series are shared by counted reference.
using IIsobr = std::shared_ptr<TIsobr>;
using IProtocolItem = std::shared_ptr<TProtocolItem>;
using ISeriesItem = std::shared_ptr<TSeriesItem>;

// One image in memory: pixels, display state, DICOM header, measurements, and
// its place in a study and series. A second count, the image references, decides
// whether the pixels are in memory: at 0 they are dropped, and read back from the
// study's store when somebody needs them again.
class TIsobr : public std::enable_shared_from_this<TIsobr> {
public:
    TIsobr();
    virtual ~TIsobr();
    TIsobr(const TIsobr &) = delete;
    TIsobr &operator=(const TIsobr &) = delete;

    // Pixels: rows bottom-up, padded to 4 bytes; 8-bit grey, 16-bit grey, 24- and 32-bit B, G, R.
    bool CreateIsobrBuffer(int width, int height, int bitCount, bool grey16 = true);
    virtual void FreeIsobr();
    bool Empty() const;
    int Width() const;
    int Height() const;
    int WidthByte() const;
    int BitCount() const;
    std::int64_t SizeIsobr() const;
    bool HasPalette() const;
    std::uint8_t *BitsPtr();  // null while the pixels are not in memory
    std::uint8_t *GetLines(int x, int y); // y from the top; null outside
    int GetPixels(int x, int y);          // modality value, or 0xRRGGBB
    void SetPixels(int x, int y, int value);
    int AddImgRef();
    int ReleaseImgRef();
    void SavePixelsToTempStream();
    void Lock() const { FLock.lock(); }
    void UnLock() const { FLock.unlock(); }

    // Links and identity
    IProtocolItem Protocol() const;
    void SetProtocol(const IProtocolItem &value);
    ISeriesItem Series() const;
    void SetSeries(const ISeriesItem &value);
    int SeriesID() const; // -1 without a series
    TIsobrDataID &DataID();
    const TIsobrDBID &IsobrDBID() const;
    void SetIsobrDBID(const TIsobrDBID &value);
    const TDicomHeaderData &DicomHeaderData() const;
    QString SOPInstanceUID() const;
    QString SeriesUID() const;
    QString StudyUIDDicom() const;
    TDicomImageDataType DicomImageDataType() const;
    TDicomDataset *DicomDataset() const;
    bool CT_MRI_Modality() const;
    bool MRI_Modality() const;
    bool TomoSyntesis() const;
    void SetTomoSyntesis(bool value);
    double SliceLocationCalc() const;
    bool Modified() const;
    void SetModified(bool value);
    bool IsSavedBD() const;
    void SetIsSavedBD(bool value);
    bool IsSavedLocalDBOnly() const;
    void SetIsSavedLocalDBOnly(bool value);
    IIsobr RefImage() const;
    void SetRefImage(const IIsobr &value);

    // Millimetres per pixel; 1 = not calibrated
    double ScaleX() const;
    double ScaleY() const;
    void SetScaleX(double value);
    void SetScaleY(double value);

    // Window (modality values), palette, look-up table
    TIsobrData &IsobrData();
    int WindowCenter() const;
    void SetWindowCenter(int value);
    int WindowWidth() const;
    void SetWindowWidth(int value);
    int PlotnMax() const;
    int PlotnMin() const;
    int RescaleIntercept() const;
    TPaletteType TipPalette() const;
    void SetTipPalette(TPaletteType value);
    void SetNewPalette(const TPaletteData &data);
    void SetPaletteCustom(TRGBPalette palette);
    void SetGammaCorrData(int mode, int &windowWidth, int &windowCenter);

    // Cine
    bool IsKino() const;
    int KinoFrameCount() const;
    int KinoCurrentFrame() const;
    double KinoFrameRate() const;
    int KinoNumberMinFrame() const;
    void MoveImageFrameFromKino(int frame);

    // Drawing; safe from several threads at once
    void DrawIsobrToBuf8(const TPixelTarget &target, const TImagingParams &params);
    void DrawIsobrToBuf24(const TPixelTarget &target, const TImagingParams &params,
                          const TOverlayViewParams *overlay = nullptr);
    void DrawIsobrToBuf32(const TPixelTarget &target, const TImagingParams &params,
                          const TOverlayViewParams *overlay = nullptr);
    void StretchDraw(QPainter &painter, const TRectF &rect);
    void StretchDrawZoom(QPainter &painter, const TRectF &source, const TRectF &dest);
    void StretchDrawZoom(QPainter &painter, const TImagingParams &params,
                         const TOverlayViewParams *overlay = nullptr);
    bool HasOverlay() const;
    TRect GetOverlayRect() const;
    ThxMeasuringToolList &MeasuringToolList();

    // DICOM
    void LoadFromFileDicom(const QString &fileName);
    void LoadFromStreamDicom(std::unique_ptr<TByteStream> stream);
    bool FillProtocolDataFromDicom(TImagesProtocolData2 &data) const;
    void ListAttributes(QStringList &lines) const;

private:
    mutable std::recursive_mutex FLock;
};
