#pragma once

#include "image_model/image/image_types.h"

class TDicomAttributes;

// Where the pixels of a turned, mirrored or cut picture come from, in pixels of the old one:
// its new top left pixel, and the steps along a new row and down a new column.
struct TPixelMove {
    TPoint First;
    TPoint Row{1, 0}, Column{0, 1};

    static TPixelMove Of(const TImageProcessItem &step, int width, int height); // of the old picture
    bool Turned() const { return Row.X == 0; }
};

// Keeps every pixel at its place in the patient. Scales are those of the old picture.
void MovePlane(const TPixelMove &move, double scaleX, double scaleY, ThxPoint3D &position,
               ThxDirectionCos &orientation);

// The same for a data set: its plane, patient orientation, spacing and overlay planes.
void MoveDicomGeometry(const TPixelMove &move, double scaleX, double scaleY, TDicomAttributes &attributes);
