#pragma once

#include "image_model/image/isobr.h"

class TdtmAnalisIMG;
class TframeAnalisIsobr;

// One picture from a capture window, as Windows bitmaps have it: the header with its colours
// behind it, and the rows.
struct TCapturedFrame {
    TByteSpan BitmapInfo, Bits;
    TDateTime DateTime = 0;
    double ScaleX = 1, ScaleY = 1; // millimetres per pixel
};

struct TEtalonData {
    QString Caption;
    double ScaleX = 1, ScaleY = 1;
};
using TEtalonList = std::vector<TEtalonData>;

// The viewer, as the windows of capture libraries see it. They are given the first of these and
// cast it to the others. All run on the main thread; what cannot be taken raises. Whoever opened
// the window calls ImageListChanged when it has closed.
class IVideoCaptureParentForm {
public:
    virtual ~IVideoCaptureParentForm() = default;
    virtual void AddCapturedImage(const TCapturedFrame &frame) = 0;
    // The file is the viewer's from now on.
    virtual void AddCapturedVideoFile(const QString &fileName, TDateTime dateTime, double scaleX,
                                      double scaleY) = 0;
    virtual TEtalonList GetEtalonList() = 0;
    virtual void AddCapturedDicomData(TByteSpan data, int numberSerii, int numberIsobr) = 0;
    virtual QString GetPatientName() = 0;
};

class IVideoCaptureParentForm2 {
public:
    virtual ~IVideoCaptureParentForm2() = default;
    virtual void AddCapturedImageWL(const TCapturedFrame &frame, int windowWidth, int windowCenter) = 0;
};

class IVideoCaptureParentForm3 {
public:
    virtual ~IVideoCaptureParentForm3() = default;
    virtual void AddCapturedImageDensity(const TCapturedFrame &frame, int windowWidth, int windowCenter,
                                         int rescaleIntercept, int plotnMax, int plotnMin) = 0;
};

class IVideoCaptureParentForm4 {
public:
    virtual ~IVideoCaptureParentForm4() = default;
    virtual void AddCapturedImageGamma(const TCapturedFrame &frame, int gammaIndex, double windowWidthFactor,
                                       int windowCenterShift) = 0;
};

class IVideoCaptureParentForm5 {
public:
    virtual ~IVideoCaptureParentForm5() = default;
    virtual QString GetKinoTempFolder() = 0;
};

// Puts what is captured into the study of a viewer.
class TVideoCaptureParent : public IVideoCaptureParentForm,
                            public IVideoCaptureParentForm2,
                            public IVideoCaptureParentForm3,
                            public IVideoCaptureParentForm4,
                            public IVideoCaptureParentForm5 {
public:
    // The palette is that of captured pictures with colours of their own.
    TVideoCaptureParent(TframeAnalisIsobr &frame, const TdtmAnalisIMG &dataModule,
                        const TPaletteData &palette);

    void AddCapturedImage(const TCapturedFrame &frame) override;
    void AddCapturedVideoFile(const QString &fileName, TDateTime dateTime, double scaleX,
                              double scaleY) override;
    TEtalonList GetEtalonList() override;
    void AddCapturedDicomData(TByteSpan data, int numberSerii, int numberIsobr) override;
    QString GetPatientName() override;
    void AddCapturedImageWL(const TCapturedFrame &frame, int windowWidth, int windowCenter) override;
    void AddCapturedImageDensity(const TCapturedFrame &frame, int windowWidth, int windowCenter,
                                 int rescaleIntercept, int plotnMax, int plotnMin) override;
    void AddCapturedImageGamma(const TCapturedFrame &frame, int gammaIndex, double windowWidthFactor,
                               int windowCenterShift) override;
    QString GetKinoTempFolder() override;

private:
    static IIsobr MakeImage(const TCapturedFrame &frame, const TPaletteData *palette);
    void Import(const IIsobr &image, TDateTime dateTime);

    TframeAnalisIsobr &FFrame;
    const TdtmAnalisIMG &FDataModule;
    const TPaletteData FPalette;
};
