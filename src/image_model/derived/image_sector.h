#pragma once

#include "image_model/image/isobr.h"

// A rectangle of another image, as a picture of its own.
class ThxImageSector : public TIsobr {
public:
    explicit ThxImageSector(const IIsobr &baseImage); // one black pixel until the first CopySector

    const IIsobr &BaseImage() const { return FBaseImage; }
    // In pixels of the base image. What lies beyond its right and bottom edge is background.
    // False, and the old picture stays, for rectangles without an area.
    bool CopySector(const TRect &rect);

private:
    void MoveOverlayPlane(TPoint leftTop);
    void MovePosition(TPoint leftTop);

    const IIsobr FBaseImage;
};
