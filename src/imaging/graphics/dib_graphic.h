#pragma once

#include "imaging/graphics/graphic_palette.h"
#include "imaging/graphics/progress.h"
#include "platform/files/byte_stream.h"

#include <memory>

class QImage;

// The picture of a raster file: rows bottom-up, padded to 4 bytes; colours are B, G, R.
// The classes of the file formats descend from it.
class TDibGraphic {
public:
    TDibGraphic() = default;
    virtual ~TDibGraphic() = default;
    TDibGraphic(const TDibGraphic &) = delete;
    TDibGraphic &operator=(const TDibGraphic &) = delete;

    // A new picture, all 0. Without a palette it gets the built-in one of its format; a
    // resolution of 0 is that of a screen.
    virtual void NewImage(int width, int height, TImageFormat format, const TGraphicPalette &palette = {},
                          int xDotsPerInch = 0, int yDotsPerInch = 0);
    void Clear();
    bool Empty() const { return FBits.Empty(); }
    int Width() const { return FWidth; }
    int Height() const { return FHeight; }
    TImageFormat ImageFormat() const { return FImageFormat; }
    const TGraphicPalette &Palette() const { return FPalette; }
    int XDotsPerInch() const;
    int YDotsPerInch() const;
    void SetXDotsPerInch(int value);
    void SetYDotsPerInch(int value);

    std::size_t ScanLineSize() const { return FScanLineSize; }
    std::uint8_t *GetScanLine(int y) { return FBits.Data() + LineStart(y); } // 0 is the top
    const std::uint8_t *GetScanLine(int y) const { return FBits.Data() + LineStart(y); }
    TRgb GetRGB(int x, int y) const;
    void SetRGB(int x, int y, TRgb color); // the nearest of the palette
    std::uint8_t GetPaletteIndex(int x, int y) const;
    void SetPaletteIndex(int x, int y, std::uint8_t index);
    void Fill(TRgb color);

    void Assign(const TDibGraphic &source);
    void Assign(const QImage &picture);
    QImage ToImage() const; // 24 bits

    virtual bool CanLoadFromStream(TByteStream &stream) const; // which stays where it is
    virtual int GetImageCount(TByteStream &stream) const;
    // The page ImageToLoad, or with MultiLoad every page as a frame of its own.
    void LoadFromStream(TByteStream &stream);
    virtual void SaveToStream(TByteStream &stream);
    virtual void AppendToStream(TByteStream &stream); // as a further page
    void AppendToFile(const QString &fileName);

    int FrameCount() const { return static_cast<int>(FFrames.size()); }
    const TDibGraphic &GetFrame(int number) const; // from 1
    int CurrentFrame() const { return FCurrentFrame; }
    void SetCurrentFrame(int number); // makes this picture that frame

    int ImageToLoad = 1;
    bool MultiLoad = false;
    TPeloraProgressEvent OnReadWriteProgress;

protected:
    virtual std::unique_ptr<TDibGraphic> NewOfSameClass() const { return std::make_unique<TDibGraphic>(); }
    virtual void SingleLoadFromStream(TByteStream &stream, int imageToLoad);
    virtual const char *ClassName() const { return "TDibGraphic"; }

private:
    std::size_t LineStart(int y) const { return FScanLineSize * static_cast<std::size_t>(FHeight - 1 - y); }
    void CheckPalette() const;

    int FWidth = 0, FHeight = 0;
    TImageFormat FImageFormat = ifBlackWhite;
    TGraphicPalette FPalette;
    int FXPelsPerMeter = 0, FYPelsPerMeter = 0;
    std::size_t FScanLineSize = 0;
    TByteBuffer FBits;
    std::unique_ptr<TRgbToPaletteConverter> FConverter; // made when it is needed
    std::vector<std::unique_ptr<TDibGraphic>> FFrames;
    int FCurrentFrame = -1;
};
