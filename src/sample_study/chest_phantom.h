#pragma once

#include <vector>

// A made-up patient's chest for pictures to show and to test with. Positions are
// millimetres in patient space: x to the left, y to the back, z to the head; the
// middle of the chest is 0. Values are Hounsfield units.

struct TPlaneGrid {
    int Width = 0, Height = 0;
    float PixelX = 1, PixelY = 1; // millimetres; the middle of the grid is at 0, 0
};

class TChestPhantom {
public:
    TChestPhantom();

    // A slice across the body without the scanner's noise, row by row from the front.
    std::vector<float> Slice(float z, const TPlaneGrid &grid) const;
    // What a beam from the front meets, in millimetres of water, for one height.
    std::vector<float> BeamThrough(float z, int width, float pixel) const;

    static constexpr float Top = 135, Bottom = -125; // of what there is to see

private:
    struct TPoint3 {
        float X, Y, Z;
    };
    struct TTube {
        TPoint3 From, To;
        float Radius, Value;
    };
    void GrowVessel(TPoint3 from, TPoint3 direction, float length, float radius, int branches);

    std::vector<TTube> FTubes;
};
