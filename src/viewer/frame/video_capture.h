/*
 * Declares the link between capture devices and a viewer frame, spread over five interfaces that
 * one object serves. The overloads for frames differ in what they set on the image before it is
 * imported, and they share two private helpers. The object holds references to the frame and the
 * data module, so both must outlive it.
 */
#pragma once

#include "image_model/image/isobr.h"
#include "viewer/capture/capture_interfaces.h"

class TdtmAnalisIMG;
class TframeAnalisIsobr;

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
    // Gives a complete image or throws, never null. A null palette is allowed and leaves the
    // choice to the image itself.
    static IIsobr MakeImage(const TCapturedFrame &frame, const TPaletteData *palette);
    void Import(const IIsobr &image, TDateTime dateTime);

    TframeAnalisIsobr &FFrame;
    const TdtmAnalisIMG &FDataModule;
    // A copy, so later changes to the caller's palette do not reach frames captured through this
    // object.
    const TPaletteData FPalette;
};
