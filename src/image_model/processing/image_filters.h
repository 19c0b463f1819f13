#pragma once

#include <atomic>

class TIsobr;

// The strength of the high-frequency filters, in percent. A setting of the viewer.
inline std::atomic<int> Filtr10Level = 50;

// Filters the stored pixels, which the caller then keeps with SavePixelsToTempStream.
// Types 0 to 9 leave the outermost rows and columns as they are:
//   0, 1    smoothing              2, 3    median
//   4, 5    sharpening             6, 7    differentiation by direction
//   8, 9    chains of these        10, 11  high-frequency filters, for grey pictures
void FilterIsobr(TIsobr &image, int filterType);
