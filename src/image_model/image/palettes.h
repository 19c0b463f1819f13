#pragma once

#include "image_model/image/image_types.h"

// count colours of a kind with brightness, contrast, black level and gamma.
TRGBPalette MakePaletteEntries(int count, const TPaletteData &data);

// The 256 plain colours of a kind; grey for tpCustom.
TRGBPalette MakeTypePalette(TPaletteType type);

// Brightens (1..3) or darkens (-3..-1) a display level; other indices leave it.
std::uint8_t GammaCorrectValue(int gammaIndex, std::uint8_t value);

// The index whose curve comes closest to a look-up table; 0 without one.
int NearestGammaIndex(const TLUTData &lut);

// An S-shaped table of 1024 entries; kind 1 to 3 is its steepness, others give zeros.
TLUTData MakeSigmoidLUT(int kind);

// The look-up table of a gamma mode: 3 and 4 fixed curves, 5 to 11 gamma, 12 to 14
// sigmoid; empty for every other mode.
TLUTData MakeGammaModeLUT(int mode);

// The same curve for a picture whose palette turns its levels round afterwards, and back.
TLUTData InverseLUT(const TLUTData &lut);
