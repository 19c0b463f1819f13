#pragma once

#include "platform/byte_buffer.h"
#include "platform/date_time.h"

#include <QString>

#include <vector>

class QWidget;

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
    // The file is the viewer's from now on, unless this raises.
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

// What a capture library exports, by these names. Palette type, brightness, contrast and level of
// black are those of captured pictures with colours of their own.
extern "C" {
using TSetParamIsobr = void(std::uint8_t palette, std::int32_t jark, std::int32_t kontr,
                            std::int32_t urovenjThern);
using TGetParamIsobr = void(std::uint8_t *palette, std::int32_t *jark, std::int32_t *kontr,
                            std::int32_t *urovenjThern);
// Returns when the user has closed the window. No exception leaves it.
using TCreateVideoCaptureWindow = void(QWidget *owner, IVideoCaptureParentForm *parent);
using TCaptureFormFree = void();
}
