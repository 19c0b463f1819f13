#pragma once

#include <QString>

// Writes a study package that shows what the viewer can do: a scout and the slices of
// a CT of the chest, and a radiograph as a second study of the same patient.
struct TSampleStudy {
    int Slices = 64;
    int Side = 512; // of a slice, in pixels
    bool Radiograph = true;
};
void WriteSampleStudy(const QString &folder, const TSampleStudy &study = {});
