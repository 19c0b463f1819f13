#pragma once

#include "image_model/image/isobr.h"

// The cine window, as its viewer sees it.
class IKinoFormInterface {
public:
    virtual ~IKinoFormInterface() = default;
    virtual void ChangeImageKino(const IIsobr &image) = 0; // shows this film from now on
};

// The viewer, as its cine window sees it.
class IPrintKinoImageOwner {
public:
    virtual ~IPrintKinoImageOwner() = default;
    virtual void AddKinoFrameImage(const IIsobr &image, TDateTime dateTime) = 0; // a still of the film
    virtual bool IsImageViewerMode() = 0; // the program by itself, which has no settings
    virtual void FrameShown() = 0;        // the film has other pixels now
    // The film of the viewer's list next to this one; null without one.
    virtual IIsobr GetNextKinoImage(const IIsobr &image) = 0;
    virtual IIsobr GetPriorKinoImage(const IIsobr &image) = 0;
};
