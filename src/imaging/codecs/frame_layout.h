#pragma once

struct TFrameLayout {
    int Width = 0, Height = 0;
    int SamplesPerPixel = 1;
    int BitsAllocated = 8;
    int PlanarConfiguration = 0;
};
