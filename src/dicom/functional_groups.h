#pragma once

#include <cstdint>

class TDicomAttribute;
class TDicomAttributes;

// Enhanced objects describe their pixels in groups of functions: one for all frames
// together, and one for each frame.

// The element wherever the functions of all frames or of the first one have it; null when
// they don't.
TDicomAttribute *FindFrameFunction(const TDicomAttributes &attributes, std::uint16_t group,
                                   std::uint16_t element);

// The height and width of a pixel in millimetres, from the first element that has both; null
// when none has, or when the frames differ.
const TDicomAttribute *FindPixelSpacing(const TDicomAttributes &attributes);
// Of all frames, as measured with an object of known size.
void SetPixelSpacing(TDicomAttributes &attributes, double height, double width);
void RemovePixelSpacing(TDicomAttributes &attributes);

// Leaves the functions of one frame, counted from 0, as those of the first.
void KeepFunctionsOfFrame(TDicomAttributes &attributes, int frame);

// What makes stored samples modality values, such as Hounsfield units.
struct TRescale {
    double Slope = 1;
    int Intercept = 0;
};
// Of the first frame where each one has its own.
TRescale ReadRescale(const TDicomAttributes &attributes);

// The window that the device chose, in modality values; a width of 0 when it chose none.
struct TStoredWindow {
    int Center = 0, Width = 0;
    bool operator==(const TStoredWindow &) const = default;
};
TStoredWindow ReadStoredWindow(const TDicomAttributes &attributes); // of the first frame, likewise
// The one that a user has saved in this system's own elements goes before it.
TStoredWindow ReadWindowToShow(const TDicomAttributes &attributes);
// Of all frames. Other programs know no window of colour pictures.
void SetWindowToShow(TDicomAttributes &attributes, TStoredWindow window, bool isGrey);
