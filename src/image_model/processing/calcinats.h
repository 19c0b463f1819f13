#pragma once

#include "image_model/image/isobr.h"

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

// Grey values that grow with the density of the tissue, whatever the picture keeps: its own pixels
// where they do. Empty but for still pictures with 16 bits of grey.
class TTissueValues {
public:
    explicit TTissueValues(TIsobr &image);

    int Width() const { return FWidth; }
    int Height() const { return FHeight; }
    const std::uint16_t *Row(int y) const { return FFirstRow + y * FStride; } // from the top

private:
    void Convert(int flips);

    std::unique_ptr<TImgRef> FPixels;
    std::vector<std::uint16_t> FConverted;
    const std::uint16_t *FFirstRow = nullptr;
    std::ptrdiff_t FStride = 0; // in values
    int FWidth = 0, FHeight = 0;
};

// Which values a breast has, from the frequent values of its picture.
struct THistorgam {
    struct TPeak {
        int Value = 0;
        std::uint32_t Count = 0;
    };
    std::vector<TPeak> Historgam; // the most frequent value in each hundredth of all
    int BrightnessAverage = 0, BrightnessRange = 0, BrightnessMax = 0;

    void CalculateHistogram16u(const TTissueValues &tissue);

private:
    void CollectPeaks(std::span<const std::uint32_t> counts);
    void RemoveNarrowRuns();
    void FindRange();
};

// A spot that is brighter than its surroundings, by how much.
struct TCalcinatItem {
    int X = 0, Y = 0; // from the top
    float Brightness = 0;
};
using TCalcinatList = std::vector<TCalcinatItem>;

enum TCalcinatMatrix : std::uint8_t { cm5x5, cm7x7 };

// All spots above the threshold, row by row from the bottom up.
TCalcinatList FindCalcinats(const TTissueValues &tissue, TCalcinatMatrix matrix, int threshold);
// Of spots that lie nearer to each other than the distance the brightest one stays.
TCalcinatList MergeCalcinats(TCalcinatList hits, int distance);
