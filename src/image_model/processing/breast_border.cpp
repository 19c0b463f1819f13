/*
 * Finds the outline of the bright object by walking outwards from its brightest part. The picture
 * is cut into 3 x 3 blocks, and the centre of the one with the highest mean sends out 128 rays.
 * Each ray gives one point, the first below a thousandth of that mean or outside the picture, so a
 * returned point can lie just beyond the edge.
 */
#include "image_model/processing/breast_border.h"

#include "platform/rounding.h"

#include <cmath>
#include <numbers>

namespace {

constexpr int Blocks = 3, Rays = 128, Step = 2;

struct TBrightBlock {
    TPoint Center;
    double Mean = 0;
};

TBrightBlock FindBrightestBlock(const TTissueValues &tissue)
{
    // The division drops up to two columns and rows at the right and bottom: of 1000 columns, 999
    // are looked at.
    const int width = tissue.Width() / Blocks, height = tissue.Height() / Blocks;
    TBrightBlock result{{width / 2, height / 2}, 0};
    for (int row = 0; row < Blocks; ++row)
        for (int col = 0; col < Blocks; ++col) {
            std::int64_t sum = 0;
            for (int y = row * height; y < (row + 1) * height; ++y)
                for (int x = col * width; x < (col + 1) * width; ++x)
                    sum += tissue.Row(y)[x];
            const double pixels = 1.0 * width * height,
                         mean = pixels > 0 ? static_cast<double>(sum) / pixels : 0;
            if (mean > result.Mean)
                result = {{col * width + width / 2, row * height + height / 2}, mean};
        }
    return result;
}

} // namespace

std::vector<TPointF> FindBreastBorder(const TTissueValues &tissue)
{
    std::vector<TPointF> border;
    if (tissue.Width() == 0)
        return border;
    const TBrightBlock start = FindBrightestBlock(tissue);
    const double level = start.Mean / 1000;
    const TRect picture{0, 0, tissue.Width(), tissue.Height()};
    for (int ray = 0; ray < Rays; ++ray) {
        const double angle = ray * 2 * std::numbers::pi / Rays;
        TPoint point;
        int distance = 0;
        do {
            distance += Step;
            // Y grows downwards, so the minus makes the rays turn anticlockwise as seen.
            point = {RoundTo(start.Center.X + distance * std::cos(angle)),
                     RoundTo(start.Center.Y - distance * std::sin(angle))};
        } while (picture.Contains(point) && tissue.Row(point.Y)[point.X] >= level);
        border.push_back({static_cast<float>(point.X), static_cast<float>(point.Y)});
    }
    return border;
}
