/*
 * Computes slices through a chest made of simple shapes, and beam sums from such slices. The
 * constructor builds the tubes once, from a fixed list and by recursion; Slice only reads them.
 * Each slice starts as air, and shapes are painted over it, later ones covering earlier ones:
 * trunk, organs, tubes, ribs, spine. A shape is a distance function, negative inside, which gives
 * the soft edges; the larger of two distances keeps only what lies in both shapes.
 */
#include "sample_study/chest_phantom.h"

#include <algorithm>
#include <cmath>
#include <random>

namespace {

constexpr float Air = -1000, Lung = -870, Fat = -95, Muscle = 55, Liver = 95, Blood = 210, HeartMuscle = 110,
                Disc = 80, Marrow = 190, Cortex = 700;
constexpr float WallX = 134, WallY = 88; // the inner side of the ribs
constexpr float VertebraStep = 25;

// Quicker than the library's, which minds overflows.
float Length(float x, float y, float z = 0)
{
    return std::sqrt(x * x + y * y + z * z);
}

// Draws shapes over each other, with edges as soft as a pixel.
class TSlice {
public:
    TSlice(float z, const TPlaneGrid &grid)
        : Z(z), FGrid(grid), Values(static_cast<std::size_t>(grid.Width) * grid.Height, Air)
    {
    }

    // distance(x, y) is negative inside the shape; the box holds all of it.
    template <class TDistance>
    void Paint(float value, float x, float y, float radiusX, float radiusY, const TDistance &distance)
    {
        const int left = Column(x - radiusX), right = Column(x + radiusX) + 2;
        const int top = Row(y - radiusY), bottom = Row(y + radiusY) + 2;
        for (int row = std::max(top, 0); row < std::min(bottom, FGrid.Height); ++row) {
            const float py = (row - (FGrid.Height - 1) / 2.0F) * FGrid.PixelY;
            for (int column = std::max(left, 0); column < std::min(right, FGrid.Width); ++column) {
                const float px = (column - (FGrid.Width - 1) / 2.0F) * FGrid.PixelX;
                // Half covered on the edge itself, fully from half a pixel inside, not at all from
                // half a pixel outside. PixelY is the measure in both directions.
                const float covered = std::clamp(0.5F - distance(px, py) / FGrid.PixelY, 0.0F, 1.0F);
                float &pixel = Values[static_cast<std::size_t>(row) * FGrid.Width + column];
                pixel += (value - pixel) * covered;
            }
        }
    }

    const float Z;

private:
    int Column(float x) const { return static_cast<int>(x / FGrid.PixelX + FGrid.Width / 2.0F) - 1; }
    int Row(float y) const { return static_cast<int>(y / FGrid.PixelY + FGrid.Height / 2.0F) - 1; }

    const TPlaneGrid FGrid;

public:
    std::vector<float> Values;
};

// Exact for a circle, otherwise an estimate with the right sign: with radii 20 and 10, (0, 15)
// gives its true distance 5, but (30, 0) gives 5 instead of 10. Both radii must be above 0.
float EllipseDistance(float x, float y, float radiusX, float radiusY)
{
    return (Length(x / radiusX, y / radiusY) - 1) * std::min(radiusX, radiusY);
}

float WallDistance(float x, float y)
{
    return EllipseDistance(x, y, WallX, WallY);
}

void PaintEllipse(TSlice &slice, float value, float x, float y, float radiusX, float radiusY)
{
    slice.Paint(value, x, y, radiusX, radiusY,
                [=](float px, float py) { return EllipseDistance(px - x, py - y, radiusX, radiusY); });
}

struct TOrgan {
    float Value, X, Y, Z, RadiusX, RadiusY, RadiusZ;
};

void PaintOrgan(TSlice &slice, const TOrgan &organ)
{
    const float height = (slice.Z - organ.Z) / organ.RadiusZ;
    // Outside the organ's height; this also keeps the radii below from being 0.
    if (std::abs(height) >= 1)
        return;
    // The section of an ellipsoid: at 0.6 of its half height the radii are 0.8 of the full ones.
    const float size = std::sqrt(1 - height * height);
    const float radiusX = organ.RadiusX * size, radiusY = organ.RadiusY * size;
    slice.Paint(organ.Value, organ.X, organ.Y, radiusX, radiusY, [&](float x, float y) {
        return std::max(EllipseDistance(x - organ.X, y - organ.Y, radiusX, radiusY), WallDistance(x, y) + 1);
    });
}

void PaintTrunk(TSlice &slice)
{
    // The body narrows above height 95: at 135 neck is 2/3, and 45 * 4/9 takes 20 from the half
    // width.
    const float neck = std::clamp((slice.Z - 95) / 60, 0.0F, 1.0F);
    const float narrower = 45 * neck * neck;
    PaintEllipse(slice, Muscle, 0, 0, 178 - narrower, 120 - narrower / 3); // skin
    PaintEllipse(slice, Fat, 0, 0, 176 - narrower, 118 - narrower / 3);
    PaintEllipse(slice, Muscle, 0, 1, 160 - narrower, 106 - narrower / 3);
    PaintEllipse(slice, Fat, 0, 0, 26, 60);
}

// Each rib runs from the spine around the chest, and lower in front than behind.
void PaintRibs(TSlice &slice)
{
    constexpr float thickness = 4.5, height = 6, step = 27, drop = 62;
    slice.Paint(Cortex + 400, 0, 0, WallX + 12, WallY + 12, [&slice](float x, float y) {
        // Measured from the middle of a shell that lies 5 mm outside the wall.
        const float depth = std::abs(WallDistance(x, y) - 5);
        // Away from the shell, and in front where the breastbone goes, a large distance leaves the
        // pixel as it is.
        if (depth > thickness + 1 || (std::abs(x) < 22 && y < 0))
            return 1000.0F;
        const float back = std::clamp(y / WallY, -1.0F, 1.0F);
        // Adds 0 at the back and 62 in front, so the same rib lies 62 lower there. The offset is
        // then taken from the nearest multiple of 27: 40 is 13 above the rib at 27.
        const float across = slice.Z + drop * (1 - back) / 2;
        const float offset = across - step * std::round(across / step);
        return Length(depth / thickness, offset / height) * thickness - thickness;
    });
    if (slice.Z > -55 && slice.Z < 95)
        PaintEllipse(slice, Marrow, 0, -WallY - 5, 19, 6); // breastbone
}

void PaintSpine(TSlice &slice)
{
    constexpr float bodyY = 62, canalY = 87;
    // Height from the middle of the nearest vertebra, 0 to 12.5: 30 gives 5. Above 9.5 it is disc,
    // above 7.5 the denser end of the vertebra, below that marrow in a 2 mm shell.
    const float level = std::abs(slice.Z - VertebraStep * std::round(slice.Z / VertebraStep));
    const bool isDisc = level > VertebraStep / 2 - 3;
    PaintEllipse(slice, isDisc ? Disc : Cortex, 0, bodyY, 20, 17);
    if (!isDisc)
        PaintEllipse(slice, level > VertebraStep / 2 - 5 ? Cortex - 200 : Marrow, 0, bodyY, 18, 15);
    if (level < 7) {
        PaintEllipse(slice, Cortex - 150, -25, canalY, 17, 5);
        PaintEllipse(slice, Cortex - 150, 25, canalY, 17, 5);
    }
    if (level < 9) {
        PaintEllipse(slice, Cortex - 100, 0, canalY, 14, 13);
        PaintEllipse(slice, Cortex - 150, 0, canalY + 18, 4, 9);
    }
    // Painted after the arch, so that the canal is hollowed out of it.
    PaintEllipse(slice, 25, 0, canalY, 9, 8);
    PaintEllipse(slice, 45, 0, canalY, 5, 4); // spinal cord
}

} // namespace

TChestPhantom::TChestPhantom()
{
    // Trachea and bronchi, aorta, and the tree of vessels in each lung.
    FTubes = {{{0, 12, 140}, {0, 22, 48}, 9, Air},        {{0, 22, 48}, {-38, 20, 22}, 6, Air},
              {{0, 22, 48}, {40, 22, 20}, 5.5, Air},      {{20, 44, -140}, {18, 40, 58}, 12, Blood},
              {{18, 40, 58}, {-2, -8, 66}, 12.5, Blood},  {{-2, -8, 66}, {-6, -20, 5}, 14, Blood},
              {{-26, -14, 130}, {-28, -12, 0}, 9, Blood}, {{-30, 10, 14}, {32, 12, 18}, 9, Blood},
              {{10, 0, 66}, {24, 4, 140}, 4.5, Blood}};
    constexpr TPoint3 directions[] = {{1, -0.9F, 0.5F},   {1, -0.4F, -0.5F},  {1, 0.2F, 0.1F},
                                      {0.7F, 0.4F, 1.2F}, {0.8F, 0.8F, 0.4F}, {0.6F, 0.9F, -0.9F}};
    for (const TPoint3 &way : directions) {
        // Six levels of branching make 127 tubes per call, 1524 for both lungs.
        GrowVessel({-34, 12, 10}, {-way.X, way.Y, way.Z}, 26, 5, 6);
        GrowVessel({38, 14, 10}, way, 25, 5, 6);
    }
}

// Adds one tube and grows two more from its end until branches is 0. The direction may have any
// length but 0. In six steps a radius of 5 shrinks to about 0.49 and a length of 26 to about 7.9.
void TChestPhantom::GrowVessel(TPoint3 from, TPoint3 direction, float length, float radius, int branches)
{
    const float scale = length / Length(direction.X, direction.Y, direction.Z);
    const TPoint3 to = {from.X + direction.X * scale, from.Y + direction.Y * scale,
                        from.Z + direction.Z * scale};
    FTubes.push_back({from, to, radius, Blood - 60});
    if (branches == 0)
        return;
    // Seeded by the number of tubes so far: the seed differs from vessel to vessel, yet every
    // phantom comes out the same.
    std::minstd_rand random(static_cast<unsigned>(FTubes.size()));
    const auto turn = [&random] { return static_cast<float>(random() % 1000) / 500 - 1; };
    for (int i = 0; i < 2; ++i) {
        // Brings the direction to length 1, so that a turn of up to 0.8 per axis weighs the same
        // at every level.
        const float unit = 1 / length * scale;
        GrowVessel(to,
                   {direction.X * unit + turn() * 0.8F, direction.Y * unit + turn() * 0.8F,
                    direction.Z * unit + turn() * 0.8F},
                   length * 0.82F, radius * 0.68F, branches - 1);
    }
}

std::vector<float> TChestPhantom::Slice(float z, const TPlaneGrid &grid) const
{
    static constexpr TOrgan organs[] = {
        {Lung, -74, 4, 0, 60, 84, 128},          {Lung, 76, 6, 0, 56, 82, 126},
        {Liver, -58, 0, -138, 92, 98, 78},       {Liver + 10, 82, 20, -138, 62, 74, 62}, // and spleen
        {HeartMuscle, 28, -24, -38, 58, 47, 52}, {Blood, 38, -18, -42, 34, 26, 34},
        {Blood - 30, 2, -32, -32, 28, 25, 32},   {Muscle, -92, -22, 62, 7, 6.5, 6}}; // a nodule
    TSlice slice(z, grid);
    PaintTrunk(slice);
    for (const TOrgan &organ : organs)
        PaintOrgan(slice, organ);
    for (const TTube &tube : FTubes) {
        const auto [low, high] = std::minmax(tube.From.Z, tube.To.Z);
        if (z < low - tube.Radius || z > high + tube.Radius)
            continue;
        const TPoint3 way = {tube.To.X - tube.From.X, tube.To.Y - tube.From.Y, tube.To.Z - tube.From.Z};
        const float length2 = way.X * way.X + way.Y * way.Y + way.Z * way.Z;
        const float middleX = (tube.From.X + tube.To.X) / 2, middleY = (tube.From.Y + tube.To.Y) / 2;
        slice.Paint(tube.Value, middleX, middleY, std::abs(way.X) / 2 + tube.Radius,
                    std::abs(way.Y) / 2 + tube.Radius, [&](float x, float y) {
                        const float dx = x - tube.From.X, dy = y - tube.From.Y, dz = z - tube.From.Z;
                        // The nearest point of the axis, as a part of the way from From to To; the
                        // clamp gives the tube round ends. For the first tube the point (0, 17,
                        // 94) gives 0.5.
                        const float along =
                            std::clamp((dx * way.X + dy * way.Y + dz * way.Z) / length2, 0.0F, 1.0F);
                        const float distance =
                            Length(dx - along * way.X, dy - along * way.Y, dz - along * way.Z);
                        return std::max(distance - tube.Radius, WallDistance(x, y) + 2);
                    });
    }
    PaintRibs(slice);
    PaintSpine(slice);
    return std::move(slice.Values);
}

std::vector<float> TChestPhantom::BeamThrough(float z, int width, float pixel) const
{
    // 152 rows of 1.6 mm reach through 243.2 mm, enough for the trunk's 240.
    constexpr int depth = 152;
    constexpr float step = 1.6F;
    const std::vector<float> slice = Slice(z, {width, depth, pixel, step});
    std::vector<float> beam(static_cast<std::size_t>(width));
    // The slice comes row by row, so the remainder is the column. Water, 0, adds 1000 / 1000 * 1.6
    // mm in each row, air adds nothing.
    for (std::size_t i = 0; i < slice.size(); ++i)
        beam[i % beam.size()] += (slice[i] - Air) / 1000 * step;
    return beam;
}
