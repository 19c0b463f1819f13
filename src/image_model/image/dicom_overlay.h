#pragma once

#include "platform/byte_buffer.h"
#include "platform/geometry2d.h"

#include <memory>

class TDicomAttributes;

// The overlay plane of a DICOM image (its group 6000): a mask in bottom-up rows
// without padding, one byte a pixel, 128 where something is drawn.
class ThxDicomOverlay {
public:
    // Null when there is none, or not a one-bit graphics plane.
    static std::unique_ptr<ThxDicomOverlay> Load(const TDicomAttributes &attributes);

    ThxDicomOverlay(int width, int height, int locationX, int locationY)
        : FWidth(width), FHeight(height), FLocationX(locationX), FLocationY(locationY)
    {
    }
    // Eight pixels a byte, the lowest bit first, rows top-down without gaps. Missing
    // bytes are empty pixels.
    void LoadFromBuff(TByteSpan bits);
    void FreeBuffer() { FBuffer = {}; }

    const std::uint8_t *Buffer() const { return FBuffer.Data(); } // null while it is not loaded
    int Width() const { return FWidth; }
    int Height() const { return FHeight; }
    // The image pixel, counted from 0, that its top-left pixel lies on.
    int LocationX() const { return FLocationX; }
    int LocationY() const { return FLocationY; }

private:
    TByteBuffer FBuffer;
    int FWidth, FHeight, FLocationX, FLocationY;
};

// The packed bits of the plane; empty without them.
TByteSpan DicomOverlayBits(const TDicomAttributes &attributes);
