#pragma once

#include "dicom/film_times.h"
#include "image_model/film/kino_file.h"
#include "image_model/formats/object_identity.h"
#include "image_model/geometry/pixel_buffer.h"
#include "image_model/image/image_types.h"
#include "image_model/image/pixel_store.h"

#include <QStringList>

#include <atomic>
#include <climits>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <shared_mutex>
#include <span>
#include <string>
#include <string_view>

class QImage;
class QPainter;
class TDicomAttributes;
class TDicomDataset;
class TDicomImage;
class TFileStream;
class TkivImageOverlay;
class ThxDicomOverlay;
class ThxMeasuringToolList;
class TImagesFile;
class TInfoLabel;
class TIsmerLine;
class TIsmerUgol;
class TIsobr;
class ThxPlayVideo;
class TIsobrItemList;
class TOblastj;
class TProtocolItem;
class TSeriesItem;
class TStoredPixels;
struct TBitmapHeader;
struct TDisplayMapping;
struct TImageCanvasPos;
struct TIsmerLists;
struct TIsmerPrint;
struct TStoredWindow;
template <class T>
class TIsmerList;

// Images, studies and series are shared by counted reference.
using IIsobr = std::shared_ptr<TIsobr>;
using IProtocolItem = std::shared_ptr<TProtocolItem>;
using ISeriesItem = std::shared_ptr<TSeriesItem>;

// While it is set, patients are shown without their names. What leaves later than it was asked for
// keeps the value of that moment.
inline std::atomic<bool> PatientAnonymization = false;

// Where an image's record lies in a file.
struct TLocalRecordPlace {
    std::int64_t Position = 0, Size = 0;
};

// One image in memory: pixels, display state, DICOM header, measurements, and
// its place in a study and series. A second count, the image references, decides
// whether the pixels are in memory: at 0 they are dropped, and read back from the
// study's store when somebody needs them again. A cine image holds one frame; the
// others wait in its cine file.
class TIsobr : public std::enable_shared_from_this<TIsobr> {
public:
    TIsobr();
    virtual ~TIsobr();
    TIsobr(const TIsobr &) = delete;
    TIsobr &operator=(const TIsobr &) = delete;

    // Pixels: rows bottom-up, padded to 4 bytes; 8-bit grey, 16-bit grey, 24- and 32-bit
    // B, G, R, and 1- and 4-bit pictures with colours of their own. The new pixels are not
    // cleared. False, and nothing happens, for sizes and depths that cannot be.
    bool CreateIsobrBuffer(int width, int height, int bitCount, bool grey16 = true);
    void ResizeBuffer(int width, int height); // keeps the colours, not the pixels
    virtual void FreeIsobr();
    bool Empty() const { return FDIB.BitCount == 0; }
    int Width() const { return FDIB.Width; }
    int Height() const { return FDIB.Height; }
    int WidthByte() const { return static_cast<int>(ScanLineBytes(FDIB.Width, FDIB.BitCount)); }
    int BitCount() const { return FDIB.BitCount; }
    bool IsGrey16() const { return FDIB.BitCount == 16 && FDIB.Grey16; }
    std::int64_t SizeIsobr() const { return std::int64_t{WidthByte()} * FDIB.Height; }
    bool HasPalette() const;
    std::uint8_t *BitsPtr() { return FDIB.Bits.Data(); } // null while the pixels are not in memory
    std::uint8_t *GetLines(int x, int y);                // y from the top; null outside
    int GetPixels(int x, int y);                         // modality value, or 0xRRGGBB
    void SetPixels(int x, int y, int value);
    // Count the changes of the pixels' values (another cine frame is one, reading the same
    // pixels back is none) and of the spacing: a density or a length is good while they stay.
    std::uint32_t PixelChanges() const { return FPixelChanges; }
    std::uint32_t ScaleChanges() const { return FScaleChanges; }
    void PixelsChanged() { ++FPixelChanges; } // for those who write through BitsPtr or GetLines
    void SetBits(TByteBuffer bits);           // other pixels of the same layout
    // Rows count from the bottom. 8-bit pictures become grey where the two are equal. Whether the
    // samples have a sign says the mask, whether the differences have one this image.
    void SubstractImage(const IIsobr &mask, int shiftX, int shiftY);

    // Turning, mirroring and cutting; nothing happens to cine images. Each is recorded as a
    // step, and everything that lies on the image follows, unless callFromImageProc is set: a
    // recorded step that is done again changes the pixels alone, for the rest is stored changed.
    void Rotate90(TImageRotateMode mode, bool callFromImageProc = false);
    void MirrorX(TImageMirrorMode mode, bool callFromImageProc = false);
    void ConvertToFragment(const TRect &rect, bool callFromImageProc = false);
    // The pixels and everything else as the study's local database has them.
    virtual void RestorePrimaryImageData();

    // Its rows are columns of the picture the device gave, whenever and wherever it was turned.
    bool Turned() const { return IsobrData().ImageOptions & ioTurned; }
    const TImageProcessProcedures &ImageProcessing() const { return FImageProcessing; }
    void SetImageProcessing(TImageProcessProcedures steps); // without doing them
    void CompactImageProcessing();                          // drops steps that undo each other
    void DeleteImageProcessItems(int index, int count);
    void ReplayImageProcessing();

    // Both return the new count. Below 1 there are no pixels.
    int AddImgRef();
    int ReleaseImgRef();
    // From here the pixels are read back.
    void SetPixelPlace(TPixelPlace place);
    void SavePixelsToTempStream();
    void Lock() const { FLock.lock(); }
    void UnLock() const { FLock.unlock(); }

    // Links and identity
    IProtocolItem Protocol() const;
    void SetProtocol(const IProtocolItem &value);
    ISeriesItem Series() const;
    void SetSeries(const ISeriesItem &value);
    int SeriesID() const; // -1 without a series
    // Copies, and const: a change to them would be lost.
    const TIsobrDataID DataID() const { return Locked(FIsobrDataID); }
    void SetDataID(const TIsobrDataID &value) { Store(FIsobrDataID, value); }
    void SetMGIndex(int value) { Store(FIsobrDataID.MGIndex, value); }
    void SetNumberPhase(int value) { Store(FIsobrDataID.NumberPhase, value); }
    void SetMarker(const QString &value);
    int NumberIsobrFullOLD() const; // series and image packed into one number, as older records have it
    void SetNumberIsobrFullOLD(int value);
    const TIsobrDBID &IsobrDBID() const { return FIsobrDBID; }
    void SetIsobrDBID(const TIsobrDBID &value);
    IIsobr RefImage() const;
    void SetRefImage(const IIsobr &value); // its pixels stay in memory meanwhile
    bool Modified() const { return FModified; }
    void SetModified(bool value) { FModified = value; }
    bool IsSavedBD() const { return FIsSavedBD; }
    void SetIsSavedBD(bool value) { FIsSavedBD = value; }
    bool IsSavedLocalDBOnly() const { return FIsSavedLocalDBOnly; }
    void SetIsSavedLocalDBOnly(bool value) { FIsSavedLocalDBOnly = value; }
    bool TomoSyntesis() const { return FTomoSyntesis; }
    void SetTomoSyntesis(bool value) { FTomoSyntesis = value; }

    // Millimetres per pixel; 1 = not calibrated. Setting 0 resets both.
    double ScaleX() const { return FScaleX; }
    double ScaleY() const { return FScaleY; }
    void SetScaleX(double value) { ChangeScale(FScaleX, value); }
    void SetScaleY(double value) { ChangeScale(FScaleY, value); }
    bool Calibrated() const { return FScaleX != 1 || FScaleY != 1; }

    // Window (modality values), palette, look-up table
    const TIsobrData IsobrData() const { return Locked(FIsobrData); }
    void SetIsobrData(const TIsobrData &value) { Store(FIsobrData, value); }
    int WindowCenter() const { return FIsobrData.WCenter; }
    void SetWindowCenter(int value) { Change(FIsobrData.WCenter, value); }
    int WindowWidth() const { return FIsobrData.WWidth; }
    void SetWindowWidth(int value); // at least 2
    int WindowCenter2() const { return AddLevels(FIsobrData.WCenter2, FIsobrData.RescaleIntercept); }
    void SetWindowCenter2(int value)
    {
        Change(FIsobrData.WCenter2, AddLevels(value, -std::int64_t{FIsobrData.RescaleIntercept}));
    }
    int WindowWidth2() const { return FIsobrData.WWidth2; }
    void SetWindowWidth2(int value);
    int PlotnMax() const { return FIsobrData.Pmax; }
    void SetPlotnMax(int value) { Change(FIsobrData.Pmax, value); }
    int PlotnMin() const { return FIsobrData.Pmin; }
    void SetPlotnMin(int value) { Change(FIsobrData.Pmin, value); }
    int RescaleIntercept() const { return FIsobrData.RescaleIntercept; }
    void SetRescaleIntercept(int value);
    int Jark() const { return FIsobrData.Jark; }
    void SetJark(std::int8_t value) { Change(FIsobrData.Jark, value); }
    int Kontr() const { return FIsobrData.Kontr; }
    void SetKontr(std::int8_t value) { Change(FIsobrData.Kontr, value); }
    int UrovenjThern() const { return FIsobrData.UrovenjThern; }
    void SetUrovenjThern(std::uint8_t value) { Change(FIsobrData.UrovenjThern, value); }
    TPaletteType TipPalette() const { return FIsobrData.TipPalette; }
    void SetTipPalette(TPaletteType value) { Change(FIsobrData.TipPalette, value); }
    int GammaCorr() const { return FIsobrData.GammaCorr; }
    void SetGammaCorr(std::int8_t value) { Change(FIsobrData.GammaCorr, value); }
    // The window that spans stored values, such as a region's smallest and largest.
    void SetWindowOfRange(int minValue, int maxValue);
    // The data set's own, or one that spans the density range.
    TStoredWindow SourceWindow() const;

    // The density range and a window from the pixels: from all of them, from the middle of the
    // picture, from the part that shows the lungs in a chest scanner's, ...
    void CalculateMinMax();
    void CalculateMinMaxLUT();
    void CalculateMinMaxPulmoskan(bool isElectron);
    // ... from those in the region of this number, if there is one; the range stays ...
    bool CalculateMinMaxRegion(int numberObl);
    // ... or from the values that are frequent in the middle. The scales widen and shift the
    // window by percents; an index above 0 adds a look-up table.
    void CalculateMinMaxOptimal(int windowWidthScale, int windowCenterScale, int gammaCorrectionIndex,
                                bool filterDef);

    // The colour table kept with the pixels. Pictures are drawn with GetPaletteOfType.
    void SetNewPalette(const TPaletteData &data);
    void ChangePaletteIsobr(const TRGBPalette &palette, const TPaletteData &data);
    TRGBPalette GetPaletteIsobr(TPaletteData &data) const; // empty without a palette
    void SetPaletteIsobr(const TPaletteData &data);
    void SetPaletteCustom(TRGBPalette palette);
    TRGBPalette GetPaletteOfType(TPaletteType type) const;
    const TLUTData &Lut() const { return FLut; }
    void SetLut(TLUTData lut);
    void SetGammaCorrData(int mode, int &windowWidth, int &windowCenter);

    // Cine
    bool IsKino() const { return FIsKino; }
    void SetIsKino(bool value) { FIsKino = value; }
    int KinoFrameCount() const { return FKinoFrameCount; }
    int KinoCurrentFrame() const { return FKinoCurrentFrame; }
    void SetKinoCurrentFrame(int value) { FKinoCurrentFrame = value; }
    double KinoFrameRate() const { return FKinoFrameRate; } // frames a second, to play it
    void SetKinoFrameRate(double value) { FKinoFrameRate = value; }
    TFrameTimes KinoFrameTimes() const; // when the frames were taken; empty: nobody knows
    int KinoNumberMinFrame() const { return FNumberMinFrame; }
    // A sum of frames in place of the picture, until a frame is shown. It has a density range and a
    // window of its own; records have those of the film.
    bool SummaKadrKino() const { return FSummaKadrKino; }
    void ShowKinoSum(TByteBuffer bits);
    bool KinoLoaded() const { return FKinoLoaded; }
    QString KinoFileName() const;
    bool IsKinoAVI() const { return FKinoFile.IsAVI(); } // its frames stay in an AVI file
    void MoveImageFrameFromKino(int frame);
    // Unpacking a film takes seconds. Else the first move beyond its first frame does it, and until
    // then the number of frames is what its record says.
    bool IsKinoPacked() const;
    void UnpackKino();
    // The pixels of all frames, or of some, as BitsPtr has them; the shown one stays.
    void ForEachKinoFrame(const std::function<void(TByteSpan)> &use, int first = 0, int last = INT_MAX);
    IIsobr GetImageFrameFromKino(int frame); // a still, numbered from 1; the film moves there too
    void AssignKinoFile(const QString &fileName, bool isKinoAVI);    // of frames like this image
    void ImportFromFileAVI(const QString &fileName);                 // the file is the image's from now on
    void CreateImageKinoFromImageList(const TIsobrItemList &images); // of the first one's size
    void MoveKinoFile(const QString &fileName);

    // Drawing; safe from several threads at once. Without pixels the target stays as it is.
    void DrawIsobrToBuf8(const TPixelTarget &target, const TImagingParams &params);
    void DrawIsobrToBuf24(const TPixelTarget &target, const TImagingParams &params,
                          const TOverlayViewParams *overlay = nullptr);
    void DrawIsobrToBuf32(const TPixelTarget &target, const TImagingParams &params,
                          const TOverlayViewParams *overlay = nullptr);
    void StretchDraw(QPainter &painter, const TRectF &rect);
    void StretchDrawZoom(QPainter &painter, const TRectF &source, const TRectF &dest);
    void StretchDrawZoom(QPainter &painter, const TImagingParams &params,
                         const TOverlayViewParams *overlay = nullptr);
    // In its own colours; nothing for 16 bits of grey, which have none.
    void DrawIsobr(QPainter &painter, int x, int y);
    bool HasOverlay() const { return FDicomOverlay != nullptr; }
    TRect GetOverlayRect() const;
    ThxMeasuringToolList &MeasuringToolList() { return *FMeasuringToolList; }

    // What the measurement dialog puts on images (see ismer_lists.h). Adding makes it belong to
    // this image and numbers regions; null adds nothing.
    TIsmerLists &IsmerLists() { return *FIsmerLists; }
    TIsmerList<TIsmerLine> &IsmerLineList();
    TIsmerList<TIsmerUgol> &IsmerUgolList();
    TIsmerList<TInfoLabel> &InfoLabelList();
    TIsmerList<TOblastj> &OblastjList();
    void AddNewIsmerLine(std::shared_ptr<TIsmerLine> line);
    void AddNewIsmerUgol(std::shared_ptr<TIsmerUgol> angle);
    void AddNewInfoLabel(std::shared_ptr<TInfoLabel> label);
    void AddNewOblastj(std::shared_ptr<TOblastj> region);
    // The topmost region there, or null. The point is an image pixel times the zoom.
    std::shared_ptr<TOblastj> GetOblastjWithPoint(TPoint point, double kratnUvelith);
    void DrawIsmer(QPainter &canvas, const TImageCanvasPos &pos, double kratnUvelith);
    void PrintIsmer(QPainter &canvas, const TImageCanvasPos &pos, double kratnUvelith,
                    const TIsmerPrint &print);

    // Overlays, drawn above all else. Deleting null does nothing.
    TIsmerList<TkivImageOverlay> &OverlayList() { return *FOverlayList; }
    void ADDOverlay(const std::shared_ptr<TkivImageOverlay> &overlay);
    void DeleteOverlay(const TkivImageOverlay *overlay);
    void DeleteAllOverlays();

    // DICOM. A damaged file raises and leaves the image empty; one without a picture is no
    // error. Of cine files onlyFirstFrame makes a still image.
    void LoadFromFileDicom(const QString &fileName, bool onlyFirstFrame = false);
    void LoadFromStreamDicom(TByteStream &stream, bool onlyFirstFrame = false);
    void LoadFromBufferDicom(TByteSpan data, bool onlyFirstFrame = false);
    void LoadDicomImage(TDicomDataset &dataset,
                        bool onlyFirstFrame = false); // whose frames go back to their stream
    TDicomImageDataType DicomImageDataType() const { return FDicomImageDataType; }
    TDicomDataset *DicomDataset() const { return FDicomDataSet.get(); } // without pixels; may be null
    void CopyDicomDatasetWithoutPixels(const TDicomDataset &source);
    // Takes the header fields, window, look-up table, scales and overlay plane from the data
    // set. Who fills a copy of an image puts the copied ones back afterwards.
    void FillHeaderDataFromDicom();
    void ApplyVoiLutFromDicom(int &windowWidth, int &windowCenter);
    void ConvertImageForLUTTable(); // puts the pixels themselves through the data set's table
    const TDicomHeaderData &DicomHeaderData() const { return FDicomHeaderData; }
    void SetPixelRepresentation(bool isUnsigned);
    int BitsStored() const; // 0 when unknown
    QString SOPClassUID() const;
    QString SOPInstanceUID() const;
    QString OriginalUID() const; // of the object as it came; others refer to changed pixels by it, too
    QString SeriesUID() const;
    QString StudyUIDDicom() const;
    bool CT_MRI_Modality() const;
    bool MRI_Modality() const;
    bool CT_Modality() const;
    double SliceLocationCalc() const;
    bool GetDICOMNumberSeriiImageDateTime(int &numberSerii, int &numberImage, TDateTime &dateTime) const;
    void UpdateDicomSeriesNumbers(); // from DataID into the header
    void CorrectNumberSeriiIsobr() { UpdateDicomSeriesNumbers(); }
    bool FillProtocolDataFromDicom(TImagesProtocolData2 &data) const;
    // Both hide the name while PatientAnonymization is on.
    QString GetProtocolPatientName() const;
    QString GetDicomPatientName() const;
    void ListAttributes(QStringList &lines) const;
    std::string GetDicomDatasetText(); // a file of the data set in memory; empty without one
    void SetDicomDatasetText(std::string_view text);

    // As an object of its own: pixels as they are now, header, window; under a new UID when the
    // pixels were changed. Of images that came without a data set a secondary capture is made.
    void SaveToStreamDicom(TByteStream &stream, int transferSyntax);
    void SaveToFileDicom(const QString &fileName); // as FormatExportDicomFiles says
    void SaveToFileDicom(const QString &fileName, TFormatExportDicomFiles format);
    void SaveToFileDicom(const QString &fileName, const QString &sourceAETitle);
    void SaveToFileDicom(const QString &fileName, int transferSyntax, const QString &sourceAETitle = {});
    // One of many files, which SyncFolder brings to the disk together. The result is what the file
    // has, without its pixels.
    std::unique_ptr<TDicomDataset> SaveToFileOfBatch(const QString &fileName,
                                                     bool isAnonymous = PatientAnonymization);
    std::unique_ptr<TDicomDataset> CreateDicomDatasetFromProtocol();
    std::unique_ptr<TDicomDataset> CopyHeader(); // of the pixels as they are now, without them
    bool IsSegmentationWithoutData() const;      // as older versions stored them: it can't leave
    void NameIfWithoutUID();                     // a new image, before its first record is written
    // For the stored images of a study, one after another. True: the UID of its numbers was taken, and
    // it has another now.
    bool NameApartFrom(std::set<std::string> &taken);

    // Files by their extension. An unknown or empty one loads nothing, and cannot be saved.
    // Damaged files raise and leave the image empty; a file that is saved over stays as it is
    // until the new one is whole.
    void LoadFromFile(const QString &fileName);
    void SaveToFile(const QString &fileName);
    void LoadFromStream(TByteStream &stream); // a bitmap file
    void SaveToStream(TByteStream &stream);
    void LoadFromStreamJPG(TByteStream &stream, bool calcMinMax = true);
    void SaveToStreamJPG(TByteStream &stream);
    void LoadFromStreamTIF(TByteStream &stream, bool calcMinMax = true);
    void SaveToStreamTIF(TByteStream &stream);
    void LoadFromFileAVI(const QString &fileName);
    void SaveToFileAVI(const QString &fileName);   // nothing for stills
    void LoadFromFileICR(const QString &fileName); // raw pixels, described by an .ini file beside them

    // Raw pictures of older devices. Damaged ones raise and leave the image empty; of films,
    // frames that are cut off are left out.
    void LoadFromFileImg(const QString &fileName, TPaletteType tipPalette, QString &nameMode);
    void LoadFromStreamAPLR(TByteStream &stream);
    void LoadFromStreamGigEVision(TByteStream &stream); // of another kind: nothing happens
    void LoadFromStreamG(TByteStream &stream);
    void LoadFromStreamSTL(TByteStream &stream);
    void LoadFromStreamELI(TByteStream &stream);

    QImage AssignToBitmap(); // as it looks; of deep pictures what the window shows
    void AssignFromBitmap(const QImage &bitmap, bool calcMinMax = true);
    IIsobr ConvertTo8BitByWindow();            // null unless it has 16 bits of grey and a window
    void ExportDataToImage16x8(TIsobr &image); // the same into an 8-bit image of this size
    IIsobr Convert32To24Bit();                 // null for other depths

    virtual IIsobr CloneIsobr();
    virtual IIsobr CloneIsobrToPrint();            // its pixels wait in the study's local database
    IIsobr CloneIsobrFrameFromKino(bool subtract); // a still; subtract: to take a mask from
    // Becomes an image like the source, of another size, whose pixels are not filled.
    void AssignHeader(TIsobr &source, int width, int height);
    void CopyBits16to8(std::uint8_t *bits8, int widthByte8); // through the window; rows as stored

    // The user's changes to the look of the image, as databases and study packages keep them.
    // Setting never raises: a record that cannot be read changes nothing, and is kept. It then
    // is what ImageProperties gives; once the image was changed that raises.
    std::string ImageProperties();
    void SetImageProperties(std::string_view properties);
    // For packages, whose pixels are as they are now.
    std::string ImagePropertiesSaveCD(bool isAnonymous = PatientAnonymization);
    std::string GetImagePropertiesLocalDB(); // which has header, look-up table and pixels beside it

    // The whole image as one record of the archive. Reading takes every layout that was ever
    // written; an unknown one leaves the image empty. What is damaged or cut off raises. Numbers,
    // study and series are not in the record and stay.
    void SaveImageToArhiveStream(TByteStream &stream);
    // For other threads than the main one, which alone may read what the user is drawing: it takes
    // the head, all that stands before the pixels. A data set with pixels of its own, maybe a film's,
    // becomes a text only when it is written.
    struct TArchiveHead {
        std::string Look, Drawn; // before and behind the data set
        std::string Header;
        std::shared_ptr<TDicomDataset> Object; // in place of the header: with what the picture lacks
    };
    TArchiveHead GetArchiveHead();
    void SaveImageToArhiveStream(TByteStream &stream, const TArchiveHead &head);
    // Under which UID changed pixels leave. Large ones take a second: whoever does this first, on another
    // thread and without a lock, holds nobody up.
    void FindIdentity();
    void SaveImageToArhiveFile(const QString &fileName);
    void LoadFromStreamArc(TByteStream &stream, bool loadDicomHeaderOnly = false);
    void LoadFromBufferArhiv(TByteSpan data);
    void LoadKinoFromArhivStream(TByteStream &stream, const QString &kinoFileName); // stills too
    std::string GetDICOMHeaderFromArhivStream(TByteStream &stream);

    // The whole image as the study's local database keeps it. Afterwards its pixels are read
    // back from there.
    TLocalRecordPlace SaveToLocalDBStream(const std::shared_ptr<TImagesFile> &file);
    TLocalRecordPlace SaveToLocalDBStream(const std::shared_ptr<TImagesFile> &file,
                                          const std::string &propertiesLocalDB);
    void LoadFromLocalDBStream(const std::shared_ptr<TImagesFile> &file, std::int64_t position,
                               const QString &kinoFileName);

protected:
    // For images that are made from others, see image_model/derived. They keep header fields
    // and data set in step themselves.
    static TDicomHeaderData &HeaderOf(TIsobr &image) { return image.FDicomHeaderData; }
    std::recursive_mutex &Mutex() const { return FLock; }
    void ReplacePicture(int width, int height, TByteBuffer bits); // of the same kind of pixels
    void LoadDicomOverlay();                                      // from the data set
    // For pictures that are filled anew: whatever pixels come after this are an object of their own.
    void NameFollowingPixels() { FExportedPixels = FPixelChanges; }

private:
    static constexpr double DefaultKinoRate = 25; // of DICOM films that name none

    struct TDIB {
        int Width = 0, Height = 0, BitCount = 0;
        bool Grey16 = false; // 16 bits are one grey value, not a colour
        TRGBPalette Colors;
        TByteBuffer Bits; // empty while the pixels are not in memory
    };

    template <class T>
    T Locked(const T &field) const
    {
        const std::scoped_lock lock(FLock);
        return field;
    }
    template <class T>
    void Store(T &field, const T &value)
    {
        const std::scoped_lock lock(FLock);
        field = value;
    }
    template <class T>
    void Change(T &field, T value)
    {
        const std::scoped_lock lock(FLock);
        if (field == value)
            return;
        field = value;
        FModified = true;
    }
    void ChangeScale(double &scale, double value);
    void SetStoredWindow(std::int64_t width, std::int64_t center);
    TStoredWindow ModalityWindow(std::int64_t storedWidth, std::int64_t storedCenter) const;
    TIsobrData DataWithoutSum() const;
    void SetDensityRange(std::int64_t minValue, std::int64_t maxValue);
    bool HasWholeSamples() const { return BitCount() >= 8 && (BitCount() != 16 || IsGrey16()); }
    void WriteColorTable(const TRGBPalette &palette);
    void StorePalette(const TRGBPalette &palette, const TPaletteData &data);

    void ProcessImage(const TImageProcessItem &step, bool callFromImageProc);
    TByteBuffer TurnedBits(TImageRotateMode mode) const;
    TByteBuffer BitsOfFragment(const TRect &rect) const;
    void MirrorBits(TImageMirrorMode mode);
    template <class T>
    void AddNote(TIsmerList<T> &list, std::shared_ptr<T> note);
    void MoveWhatLiesOnImage(const TImageProcessItem &step);

    void ReplaceBits(TByteBuffer bits);
    void ReloadPixels();
    void DropPixels();
    TFileStream &CreateKinoFile(const QString &fileName = {});
    void TakeKinoAVI(const QString &fileName, std::unique_ptr<ThxPlayVideo> video);
    void OpenKinoFile(bool firstFrame = false);
    void WriteKinoAVI(TByteStream &stream);
    void FreeKinoFile();

    class TDrawing;
    template <auto DrawImage, auto DrawOverlay>
    void DrawInColor(const TPixelTarget &target, const TImagingParams &params,
                     const TOverlayViewParams *overlay);
    ThxImagePixelFormat PixelFormat() const;
    TDisplayMapping DisplayMapping(const TImagingParams &params) const;
    QImage PlainPicture();

    struct TVoiLut {
        int Entries = 0, First = 0; // as the data set says; Values may be fewer
        std::vector<std::uint16_t> Values;
    };
    TVoiLut ReadVoiLut() const; // without values when there is none
    TLUTData HeaderLut() const; // as ApplyVoiLutFromDicom takes it

    void ReadDicomImage(TDicomAttributes &source, bool onlyFirstFrame);
    void ReadDicomFrames(const TDicomAttributes &source, TDicomImage &frames, bool onlyFirstFrame);
    void ReadDicomWindow(const TDicomAttributes &source);
    void CreateDicomBuffer(int width, int height, int bitCount);

    std::int64_t PixelSlotSize() const; // in files: room for the image turned by 90 degrees as well
    void WriteLocalRecord(TByteStream &stream, const std::string &properties);
    void WriteRecordWithoutPicture(TByteStream &stream);
    void ReadLocalRecord(TByteStream &stream, const QString &kinoFileName);
    bool ReadRecordWithoutPicture(TByteStream &stream);
    std::string RecordHeaderText();
    std::string RecordObjectText(); // and what its picture lacks
    std::unique_ptr<TDicomDataset> ParseRecordObject(std::string_view text);
    std::int32_t BitmapHeaderSize() const; // with its colours
    void WriteBitmapHeader(TByteStream &stream, std::uint16_t planeFlags = 0) const;
    bool TakeLayout(int width, int height, int bitCount, bool grey16, bool withPixels);
    bool TakeBitmapHeader(const TBitmapHeader &header, bool withPixels = true);
    void WriteKinoFields(TByteStream &stream) const;
    void ReadKinoFields(TByteStream &stream);
    void TakeDescription(TIsobr &source);
    void SetIdentity(const TObjectIdentity &object);
    void NameConvertedPixels();
    void BecomeNewObject();
    void KeepHeaderOfFrame(int frame);
    // The syntax is changed where it must be.
    std::unique_ptr<TDicomDataset> MakeDicomObject(int &transferSyntax, bool isAnonymous);
    bool LeavesAsItCame();
    std::unique_ptr<TDicomDataset> CopyStoredObject(); // with its pixels if they leave as they came
    void KeepStoredPixels(const TDicomAttributes &source);
    bool AreFramesTooLong() const; // for a file in which they aren't packed
    // The film's own. False when it has none, or they may hold a name that is hidden.
    bool AddJpegPictures(TDicomDataset &object, bool isAnonymous);
    void AddDicomFrames(TDicomDataset &object);
    void DescribeFrames(TDicomAttributes &attributes) const;
    const TObjectIdentity &ChangedObject(); // without a UID while the data set names these pixels
    void NamePixels(TDicomAttributes &attributes);
    void AddMissingUIDs(TDicomAttributes &attributes);
    class TArchiveReader;
    void ReadArchiveRecord(TByteStream &stream, bool headerOnly, const QString &kinoFileName);
    struct TPropertyParts {
        bool Header = true, Lut = true, Steps = true;
    };
    std::string WriteImageProperties(const TPropertyParts &parts);
    void ReadImageProperties(TByteStream &stream);
    static constexpr const char *StreamReadError = "Ошибка чтения изображения из потока.\r\n";
    void ReadOrFree(const char *message, const std::function<void()> &read);
    void CreateDevicePicture(int width, int height, int bitCount = 16);
    void ReadRowsFromTop(TByteStream &stream);
    void ReadDeviceFrames(TByteStream &stream, int count, double rate, std::int64_t frameSize,
                          const std::function<void(TByteSpan)> &take);
    void TakeSTLTexts(TByteSpan texts);
    void ConvertToLevels(const std::uint8_t *bits, std::uint8_t *levels) const;
    void TakePicture(int width, int height, int bitCount, TByteBuffer bits);
    void TakeBitmap(const QImage &bitmap);
    void TakeBitmapFile(TByteStream &stream);
    void ExpandPalette();
    void TakeDicomDataset(std::unique_ptr<TDicomDataset> dataset);
    void TakeDicomHeader(std::unique_ptr<TDicomDataset> dataset);

    // FLock guards the fields. Whoever draws holds FBitsLock shared, without FLock; whoever
    // replaces the pixels or the overlay plane holds it alone, after FLock.
    mutable std::recursive_mutex FLock;
    std::shared_mutex FBitsLock;

    TDIB FDIB;
    int FRefCountChache = 0;
    TPixelPlace FCurrPixels, FTempPixels;
    std::int64_t FTempSlotSize = 0;
    std::shared_ptr<TImagesFile> FLocalDBFile; // where the image's record lies; null: nowhere
    std::int64_t FLocalDBPosition = -1;
    std::unique_ptr<ThxDicomOverlay> FDicomOverlay;

    IProtocolItem FProtocolData;
    ISeriesItem FSeriesData;
    IIsobr FRefImage;
    TIsobrDataID FIsobrDataID;
    TIsobrDBID FIsobrDBID;
    std::atomic<bool> FModified = false, FIsSavedBD = false, FIsSavedLocalDBOnly = false,
                      FTomoSyntesis = false;
    std::atomic<std::uint32_t> FPixelChanges = 0, FScaleChanges = 0;
    double FScaleX = 1, FScaleY = 1;

    TIsobrData FIsobrData;
    TLUTData FLut;
    bool FLUTTableChanged = false;
    TRGBPalette FPaletteCustom;

    std::atomic<bool> FIsKino = false, FSummaKadrKino = false, FKinoLoaded = false;
    TKinoFile FKinoFile;
    int FKinoCurrentFrame = 0, FNumberMinFrame = 0, FKinoFrameCount = 0;
    double FKinoFrameRate = 0;
    TIsobrData FFilmData; // while a sum is shown: the range and the window of the film

    TDicomImageDataType FDicomImageDataType = ditImage;
    std::unique_ptr<TDicomDataset> FDicomDataSet;
    std::shared_ptr<const TStoredPixels> FStoredPixels; // to leave with the object that they belong to
    TDicomHeaderData FDicomHeaderData;
    bool FDICOMHeaderChanged = false;
    std::string FMadeInstanceUID; // of an image that came without one
    // The pixels (see PixelChanges) that have the data set's UID, or the other one.
    std::optional<std::uint32_t> FExportedPixels;
    TObjectIdentity FChangedObject;

    TImageProcessProcedures FImageProcessing;
    const std::unique_ptr<ThxMeasuringToolList> FMeasuringToolList;
    const std::unique_ptr<TIsmerLists> FIsmerLists;
    const std::unique_ptr<TIsmerList<TkivImageOverlay>> FOverlayList;
    std::string FUnreadProperties; // see SetImageProperties
};

// Keeps the pixels of an image in memory.
class TImgRef {
public:
    explicit TImgRef(TIsobr &image) : FImage(image) { image.AddImgRef(); }
    ~TImgRef() { FImage.ReleaseImgRef(); }
    TImgRef(const TImgRef &) = delete;
    TImgRef &operator=(const TImgRef &) = delete;

private:
    TIsobr &FImage;
};
