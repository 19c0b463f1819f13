#pragma once

#include "dicom/element_list.h"
#include "imaging/draw/draw_objects.h"
#include "imaging/draw/information_label.h"
#include "imaging/frame.h"
#include "imaging/geometry/plane_geometry.h"
#include "imaging/image_palette.h"
#include "imaging/palette_lookup.h"
#include "imaging/sample_kinds.h"
#include "platform/geometry2d.h"

#include <QImage>

#include <functional>
#include <memory>
#include <string>
#include <vector>

class TDicomBitmap16;
class TDicomDataset;
class TEmbeddedFilm;
struct TDecodedSamples;
struct TSampleWindow;

// How the colour samples of a data set stand: 0 R, G, B per pixel, 1 in planes, 2 B, G, R
// per pixel. The last is what two makers write, whatever the element of that name says.
int StoredPlanarConfiguration(const TDicomAttributes &attributes);

// What the user is told of one that cannot be decoded, before the cause.
inline constexpr char PictureFailure[] =
    "Изображение нельзя показать: оно повреждено или сжато неизвестным способом.\n";

enum TImageProcessOp : std::uint8_t {
    OP_INVERT,
    OP_ADD,
    OP_MULT,
    OP_and,
    OP_or,
    OP_xor,
    OP_GAMMA,
    OP_LOG,
    OP_SQR,
    OP_SQRT,
    OP_MINIMUM,
    OP_MAXIMUM,
    OP_FILL
};

// The side of a picture that sizes the letters on it.
enum TOverlayFontSizeMode : std::uint8_t { olmCalFromWidth, olmCalFromHeight, olmCalFromMax, olmCalFromMin };

// Pixels of a row of the image as it was read, first to last, counted from 0.
struct TPixelRun {
    int Y, First, Last;
};

// The decoded view of one element list's pixel data. Frames are decoded on demand and
// then hold the same kind of samples whatever syntax they were stored in: grey as stored,
// little endian (single floats in modality units for diblFloat); colour as 8-bit R, G, B
// per pixel. The layout properties describe decoded frames; the list's elements go on
// describing the stored ones.
class TDicomImage {
public:
    explicit TDicomImage(TDicomAttributes &attributes); // raises without rows, columns or pixel data
    ~TDicomImage();
    TDicomImage(const TDicomImage &) = delete;
    TDicomImage &operator=(const TDicomImage &) = delete;

    // Null when there is no such frame.
    TDicomImageData *GetImagedata(int index) const;
    int GetFrameCount() const;
    int ImageArrayCount() const { return static_cast<int>(FPixelData.Frames().size()); }
    // The frame holds samples afterwards. False when there is no such frame or its data
    // were freed; raises when it cannot be decoded, and leaves it as it was.
    [[nodiscard]] bool DecompressData(int index);
    // A frame of the pixel data element as encoders and native files take it: stored grey values
    // of Bits() each, or R, G, B per pixel. Borrowed from the frame where it already is so; Copy
    // owns the rest.
    struct TPreparedFrame {
        TByteSpan Bytes;
        TByteBuffer Copy;
    };
    TPreparedFrame PrepareFrameData(int index);
    bool HasStoredLayout() const // the data set describes a grey frame of this kind
    {
        return FBits == FStoredBits && FHighBit == FUseBits - 1;
    }
    void LoadFramesToMemory();
    void ResetFramesToStream();

    // The film that some cine objects hold beside their pixel data, opened when it is first
    // asked for. Its frames are none of those above.
    int CineFrameCount(); // 0 without a film that can be shown
    QImage GetBitmapFromCine(int index);

    int Width() const { return FWidth; }
    int Height() const { return FHeight; }
    int Bits() const { return IsColour() ? 8 : FBits; }
    int UseBits() const { return IsColour() ? 8 : FUseBits; }
    int SamplePerPixel() const { return IsColour() ? 3 : 1; }
    int PlanarConfiguration() const { return 0; }
    const std::string &PhotometricInterpretation() const { return FPhotometricInterpretation; } // as stored
    bool IsMONOCHROME() const { return FPhotometricInterpretation.starts_with("MONO"); }
    bool PixelRepresentation() const { return FPixelRepresentation; } // true = unsigned, unlike the element
    double RescaleSlope() const { return FRescaleSlope; }
    double RescaleIntercept() const { return FRescaleIntercept; }
    int PixelPaddingValue() const { return FPixelPaddingValue; }
    TDicomImageBufferLength BufferLength() const { return FBufferLength; }
    double PixelSpacingX() const { return FPixelSpacingX; } // centimetres, 0 when unknown
    double PixelSpacingY() const { return FPixelSpacingY; }
    TStructPlane3D planeForImage() const;

    const TDicomAttributes &Attributes() const { return FAttributes; }

    // Annotations. New ones get the ruler unit, pen and font; changed ones are measured anew,
    // unless a handler is there to do it.
    TDicomDrawObjects &DrawObjects() { return FDrawObjects; }
    TCoodZoom ImageCood() const;
    void UpdateCood(int left, int top, double zoom); // where on the target they are drawn
    TDicomDrawObjects::TEvent OnAfterNewDrawObject, OnAfterObjectSize, OnAfterObjectMove;
    TRulerUnitType RulerUnit() const { return FRulerUnit; }
    void SetRulerUnit(TRulerUnitType value);
    std::uint32_t PenColor32 = 0xFFFF0000u;
    TOverlayFont Font;
    std::uint32_t OverlayFontColor = 0xFF000000u;           // black is drawn with a white copy beside it
    std::vector<TDicomInformationLabel> InfoLabels;         // take the place of the texts in the corners
    std::vector<std::pair<QString, QString>> MeasureReport; // names and what was measured
    // The size of letters, in points, that suits a target.
    TOverlayFontSizeMode OverlayFontSizeMode = olmCalFromMin;
    double OverlayFontSizePrecent = 2.5;
    int CalFontSpacing(int width, int height) const;
    void ClearTopoLine() { FDrawObjects.RemoveKind(ldmiReferenceLine); }
    int GetTopoLine(int x, int y) const; // the image whose line passes this pixel, else -1

    // What a presentation state says goes for this image. One that is for other images only
    // after a yes to the question, and changes nothing else. Raises for other objects.
    using TQuestion = std::function<bool(const char *question)>;
    void SetPresentationSate(const TDicomAttributes &state, const TQuestion &ask = {});
    // The current view as such a state; the last one keeps it in the image's own data set,
    // whose first one is applied whenever the image is opened.
    std::unique_ptr<TDicomAttributes> CreatePresentationStateEx() const;
    std::unique_ptr<TDicomDataset> CreatePresentationState() const;
    void SavePresentationSate();
    double OffsetX = 0, OffsetY = 0;
    double ViewerZoom() const { return FViewerZoom; } // 1 = 100 %
    void SetViewerZoom(double value);                 // between 0.01 and 100, others are ignored

    int CurrentFrame() const { return FCurrentFrame; }
    void SetCurrentFrame(int value) { Change(FCurrentFrame, value); }
    int MinValue() const; // of the current frame
    int MaxValue() const;
    // The window in modality units.
    int WindowCenter() const { return FWindowCenter; }
    void SetWindowCenter(int value) { Change(FWindowCenter, value); }
    int WindowWidth() const { return FWindowWidth; }
    void SetWindowWidth(int value) { Change(FWindowWidth, value); }

    // The current frame through the window: as QImage::Format_BGR888, as Format_RGB32, or as
    // grey with the bitmap's depth. False when there is nothing to draw; raises when the
    // frame cannot be decoded. A window without width draws nothing. Labels are the texts in
    // the corners.
    [[nodiscard]] bool AssignToBitmap24(QImage &bitmap, bool withLabel = false);
    [[nodiscard]] bool AssignToBitmap32(QImage &bitmap,
                                        bool withLabel = false); // with overlays and turned by ImageAngle
    [[nodiscard]] bool AssignToBitmap16(TDicomBitmap16 &bitmap, bool withLabel = false);
    bool Negative() const { return FNegative; }
    void SetNegative(bool value) { Change(FNegative, value); }
    double ImageAngle() const { return FImageAngle; } // degrees counter-clockwise
    void SetImageAngle(double value) { Change(FImageAngle, value); }

    // A small picture, such as the scout of a slice, in the lower right corner; none when null.
    const QImage &TopoIconBitmap() const { return FTopoIconBitmap; }
    void SetTopoIconBitmap(const QImage &value) { FTopoIconBitmap = value; }
    // A filter over the 32-bit picture: 1 smooth, 2 edges, 3 sharpen; others none.
    int PostFilter() const { return FPostFilter; }
    void SetPostFilter(int value) { Change(FPostFilter, value); }

    // Subtraction needs a second frame, merging a second image. Both are modes that other
    // parts ask for; the picture itself shows the current frame alone.
    bool DSAMode() const { return FDSAMode; }
    void SetDSAMode(bool value); // leaves the mask frame
    int DSADefaultFrame = 0;     // the mask
    TDicomAttributes *MergeDataset = nullptr;
    bool MergeMode() const { return FMergeMode; }
    void SetMergeMode(bool value);
    int MergeFactor() const { return FMergeFactor; } // percent
    void SetMergeFactor(int value);                  // 1 to 100, others are ignored

    // False colours for grey pictures, over a region or, when it is empty, everywhere.
    bool IsCustomPalette() const { return !FCustomPalette.empty(); }
    void ClearPalette();
    void LoadLutFromStream(TByteStream *stream, const TRect &region = {}); // null clears

    // Values of pixels counted from 0; 0 outside the image. Colour gives the three
    // bytes as one number, red highest. The second form leaves grey samples as stored.
    int getPixelValue(TDicomImageData *frame, int x, int y); // null = current frame
    int getPixelValue1(TDicomImageData *frame, int x, int y);
    std::string GetPointValue(int x, int y);
    // The values along a line of the current frame, and the number of steps; the
    // second form gives stored values and their count.
    int getLine(TPoint from, TPoint to, std::vector<int> &line);
    int getLine1(TPoint from, TPoint to, std::vector<int> &line);
    // Regions have inclusive corners counted from 1.
    void ReCalMaxMin(int x1, int y1, int x2, int y2); // sets the window to the region's range
    void CalAverage(int x1, int y1, int x2, int y2, double &AR, double &SD, double &AV);
    TMeanAndArea CalStatistics(const std::vector<TPixelRun> &runs); // of grey images

    // Working copies of all frames take the place of the data set's own, which stay intact.
    bool UseImageBuffer() const { return FUseImageBuffer; }
    void SetUseImageBuffer(bool value);
    // These change the working copies.
    void smooth();
    void findEdges();
    void sharpen();
    void DoProcess(TImageProcessOp op, double value);
    // Puts a picture, stretched to the rectangle, into the current frame.
    void DrawBitmapTo(const QImage &bitmap, const TRect &rect);

    // These change every frame, and so what the data set holds.
    bool HozFlip() const { return FHozFlip; }
    void SetHozFlip(bool value);
    bool VerFlip() const { return FVerFlip; }
    void SetVerFlip(bool value);
    int Rotate() const { return FRotate; } // quarter turns counter-clockwise, 0 to 3
    void SetRotate(int value);
    void SetWidth(int value); // crops, or adds white on the right
    void SetHeight(int value);
    void Reset(); // back to the stored window and orientation

    bool Modify = true; // pixels or window changed; whoever renders clears it
    bool CanNotCacheData = false;
    bool OnlyViewMultiSelected2 = false; // several frames: only the selected ones count

private:
    template <class T>
    void Change(T &field, T value)
    {
        Modify |= field != value;
        field = value;
    }

    void ReadPixelAttributes();
    void ReadWindow();
    void ReadPixelSpacing();
    void ApplyPixelSpacing(double y, double x); // centimetres
    void ApplyPresentationSate();
    void FollowDrawObjects();
    void MeasureDrawObjects();

    bool IsPalette() const { return FPhotometricInterpretation == "PALETTE COLOR"; }
    bool IsColour() const { return FSamplesPerPixel != 1 || IsPalette(); }
    bool IsFloat() const { return FBufferLength == diblFloat && !IsColour() && FBits > 8 && FBits <= 16; }
    TSampleKind SampleKind() const;
    std::size_t FrameLength() const; // of a decoded frame
    [[nodiscard]] bool Decompress(TDicomImageData &frame);
    TByteBuffer DecodeGrey(TByteBuffer &stored, int syntax) const;
    TByteBuffer DecodeColour(TByteBuffer &stored, int syntax) const;
    // Whether samples lie as the data set says. Else their value is in the lowest bits.
    bool LieAsStored(const TDecodedSamples &samples, int syntax) const;
    void TakeStoredBits(std::span<std::uint8_t> samples, int bytesPerSample) const; // and nothing else
    bool HasUnusedBits() const { return (FBits == 8 || FBits == 16) && FUseBits > 0 && FUseBits < FBits; }
    // What a lossy codec or a filter has brought beyond the stored bits.
    void LimitSamples(std::span<std::uint8_t> samples) const;
    void FitToBufferLength(TDicomImageData &frame) const;
    TByteBuffer ToFloats(TByteSpan words) const;
    TByteBuffer ToStoredWords(TByteSpan floats) const;
    void CalcMinMax(TDicomImageData &frame) const;
    TDicomImageData *CurrentSamples(); // null when there are none

    bool Contains(int x, int y) const { return x >= 0 && x < FWidth && y >= 0 && y < FHeight; }
    bool IsPadding(double sample) const;
    double ToModality(double sample) const;
    int PixelAt(TDicomImageData &frame, int x, int y, bool rescaled) const;
    template <class TFunction>
    void ForPixels(const std::vector<TPixelRun> &runs, TFunction function);

    TSampleWindow StoredWindow() const;
    void UseFullRange(const TDicomImageData &frame);
    bool DrawSamples(QImage &bitmap, bool color32);
    void CorrectAspect(QImage &bitmap) const;
    void DrawMarker(QImage &bitmap, bool round) const;
    void DrawTopoIcon(QImage &bitmap) const;
    void ApplyPostFilter(QImage &bitmap) const;
    void UnpackOverlays();
    void LoadOverlayPlanes();
    void AddOverlayPlane(TByteSpan bits, std::uint16_t group);
    void DrawOverlayPlanes(QImage &bitmap);

    template <class TArrange>
    void Rearrange(int width, int height, TArrange arrange);
    void Resize(int width, int height);
    void Turn(int quarters);
    void Mirror();
    template <class TKernel>
    void Filter(TKernel kernel);

    TDicomAttributes &FAttributes;
    TDicomAttribute &FPixelData;
    const TDicomImageBufferLength FBufferLength;
    int FWidth = 0, FHeight = 0;
    int FBits = 8; // of a decoded grey sample
    int FStoredBits = 8, FUseBits = 0, FHighBit = 0, FSamplesPerPixel = 1, FPlanarConfiguration = 0;
    std::string FPhotometricInterpretation;
    TPaletteLookup FPalette; // of PALETTE COLOR images
    bool FPixelRepresentation = true;
    double FRescaleSlope = 1, FRescaleIntercept = 0;
    int FPixelPaddingValue = 0, FPixelPaddingLimit = 0; // both inclusive, in any order
    double FPixelSpacingX = 0, FPixelSpacingY = 0;
    int FWindowCenter = 0, FWindowWidth = 0;
    double FViewerZoom = 1;
    int FFrameCount = 1, FCurrentFrame = 0;
    bool FUseImageBuffer = false;
    TDicomAttribute::TFrames FImageArrayBuffer;
    bool FNegative = false;
    double FImageAngle = 0, FAspectRatio = 1;
    bool FMPRMode = false; // stretch lines rather than columns
    TDicomDrawObjects FDrawObjects{*this};
    TRulerUnitType FRulerUnit = ruCentimeter;
    int FViewLeft = 0, FViewTop = 0;
    double FViewScale = 1;
    std::unique_ptr<TEmbeddedFilm> FAVIStream;
    QImage FTopoIconBitmap;
    int FPostFilter = -1;
    bool FDSAMode = false, FMergeMode = false;
    int FMergeFactor = 50;
    std::vector<TDicomImagePalette> FCustomPalette;
    std::vector<std::uint8_t> FOverlays; // a byte for every pixel, set where overlays cover it
    bool FOverlaysLoaded = false;
    bool FHozFlip = false, FVerFlip = false;
    int FRotate = 0;
    // All flips and turns so far: mirrored left to right or not, then turned.
    bool FMirrored = false;
    int FTurned = 0;
};
