#pragma once

#include "image_model/image/isobr.h"

// How even a gamma camera sees an even field, in percents: over all of it, and from neighbour to
// neighbour.
struct TFieldUniformity {
    double Integral = 0, Differential = 0;
};

struct TDetectorField {
    int Diameter = 0; // pixels
    TPoint Center;
    TFieldUniformity UFOV, CFOV; // of its inner 95 and 75 percent
};

// A smoothed copy to measure on. The image itself may be saved or sent meanwhile.
IIsobr SmoothedForUniformity(TIsobr &image);
TDetectorField MeasureDetectorField(TIsobr &smoothed);
