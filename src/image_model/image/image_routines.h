#pragma once

#include "image_model/geometry/patient_space.h"
#include "image_model/image/image_types.h"

#include <string_view>

class TIsobr;

TPhotometricInterpretation StrToPhotometricInterpretation(std::string_view text);

// Parallel slices: their direction cosines are exactly the same.
bool SameImageOrientation(const TIsobr &a, const TIsobr &b);

// Images without directions have no place in the patient.
bool HasImagePlacement(const TIsobr &image);
TImagePlacement GetImagePlacement(const TIsobr &image);
ThxPoint3D GetImageCenterPoint(const TIsobr &image); // in patient space

// The font size of what is written over a view.
int GetOverlayFontSize(int width, int height, int base, int divisor);

// Steps for a scale ruler of some length; all 0 without a length.
struct TRulerStep {
    int Large = 0, Unit = 0, Small = 0;
    bool operator==(const TRulerStep &) const = default;
};
TRulerStep CalcRulerStep(int length);

// Replaces every odd stored row by the mean of its neighbours: half of an interlaced
// video frame.
void InterpolateOddRows(std::uint8_t *bits, int width, int height, int bitCount, bool isSigned = false);
