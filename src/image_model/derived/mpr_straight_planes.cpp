/*
 * Samples planes whose rows and columns each follow one axis of the volume. SampleStraightPlane
 * turns other planes away before it writes anything, then works out once where pixels, rows and
 * layers lie on their axes. For each range of rows, Sample lets a TJoinedLines weigh the samples
 * in stages: across the layers into lines, then between two lines into a row; the last stage,
 * between two points of that row, gives the pixel. The weights stay whole numbers until TSlabValue
 * makes a sample of the sum, so nothing is rounded between the stages.
 */
#include "image_model/derived/mpr_straight_planes.h"

#include "image_model/derived/mpr_values.h"
#include "image_model/geometry/pixel_buffer.h"
#include "image_model/geometry/thread_calculator.h"

#include <array>
#include <optional>

namespace {

// Pixels, rows and layers follow an axis of the volume each, so that their places can be found, and
// their samples joined, one axis after the other. Sums are whole numbers, which a double holds exactly.
using TSums = std::vector<double>;

struct TVolumeAxis {
    float Origin, Scale; // of the plane, and samples in a voxel
    int Count;
    // Distance in memory between neighbours on this axis, counted in samples: 1 for columns, a row
    // for rows, a slice for slices.
    std::size_t Stride;

    // Uses the same FindPlace as the general way, so both agree on where the volume ends. Empty
    // means outside.
    std::optional<TAxisPlace> PlaceAt(float way) const
    {
        TAxisPlace place;
        return FindPlace((Origin + way) * Scale, Count, place) ? std::optional(place) : std::nullopt;
    }
    // Keeps an empty entry for each pixel outside, so that the index in the list remains the
    // number of the pixel. A negative step is fine: the places then run backwards.
    std::vector<std::optional<TAxisPlace>> PlacesOf(int pixels, float step) const
    {
        std::vector<std::optional<TAxisPlace>> places;
        for (int i = 0; i < pixels; ++i)
            places.push_back(PlaceAt(static_cast<float>(i) * step));
        return places;
    }
};

// Samples across the plane that make one value: those of a layer or, for an average, of all.
struct TLayerSamples {
    std::size_t First = 0;
    // The weight of each sample from First on, one Stride of the across axis apart. They add up to
    // 128 for each layer.
    TSums Weights;
    int Layers = 0;
};

// Adds up the weights of layers that share samples, so that each sample is read once however many
// layers touch it. Layers at 3 + 32/128, 3 + 96/128 and 4 + 64/128 give First = 3 and the weights
// 96 + 32 = 128, 32 + 96 + 64 = 192 and 64, in all 3 * 128. The list must not be empty, as minmax
// needs an element.
TLayerSamples JoinLayers(const std::vector<TAxisPlace> &layers)
{
    const auto [first, last] = std::ranges::minmax(layers, {}, &TAxisPlace::Index);
    TLayerSamples joined{static_cast<std::size_t>(first.Index),
                         TSums(static_cast<std::size_t>(last.Index - first.Index) + 2),
                         static_cast<int>(layers.size())};
    for (const TAxisPlace &layer : layers) {
        double *const weights = &joined.Weights[static_cast<std::size_t>(layer.Index - first.Index)];
        weights[0] += MPRSteps - layer.Fraction;
        weights[1] += layer.Fraction;
    }
    return joined;
}

std::vector<TLayerSamples> FindLayers(const TVolumeAxis &across, const std::vector<float> &ways,
                                      TMPRMode mode)
{
    std::vector<TAxisPlace> places;
    for (const float way : ways)
        if (const auto place = across.PlaceAt(way))
            places.push_back(*place);
    if (places.empty())
        return {};
    // An average is a plain sum, so its layers can be joined beforehand. The largest or smallest
    // value has to be chosen among finished layers, so those stay apart.
    if (mode == mmAverage)
        return {JoinLayers(places)};
    std::vector<TLayerSamples> layers;
    for (const TAxisPlace &place : places)
        layers.push_back(JoinLayers({place}));
    return layers;
}

// Worked out once per picture and only read afterwards. Pixels and Rows are indexed by the
// picture's columns and rows; Layers is empty if the whole slab misses the volume.
struct TStraightPlane {
    TVolumeAxis Along, Down, Across; // a row of pixels, the rows, the layers
    std::vector<std::optional<TAxisPlace>> Pixels, Rows;
    std::vector<TLayerSamples> Layers;
};

// Line by line of the volume's samples, of which two make a row of the picture and one mostly serves
// the next row, too.
template <class T>
class TJoinedLines {
public:
    // Allocates all buffers at once; Join and RowOf only overwrite them. They are as long as the
    // volume's axis, not as the picture's row.
    TJoinedLines(const TStraightPlane &plane, const T *data) : FPlane(plane), FData(data)
    {
        for (TLine &line : FLines)
            line.Layers.assign(plane.Layers.size(), TSums(static_cast<std::size_t>(plane.Along.Count)));
        FRow.resize(static_cast<std::size_t>(plane.Along.Count));
    }

    void MoveTo(const TAxisPlace &row)
    {
        if (FLines[1].Index == row.Index)
            std::swap(FLines[0], FLines[1]);
        for (int i = 0; i < 2; ++i)
            if (FLines[i].Index != row.Index + i)
                Join(row.Index + i, FLines[i]);
        FFraction = row.Fraction;
    }
    // The result is FRow itself, which the next call overwrites, so a layer must be used up before
    // the next is asked for. Its weights add up to 128 * 128 per layer.
    const TSums &RowOf(std::size_t layer)
    {
        const TSums &above = FLines[0].Layers[layer], &below = FLines[1].Layers[layer];
        for (std::size_t i = 0; i < FRow.size(); ++i)
            FRow[i] = above[i] * (MPRSteps - FFraction) + below[i] * FFraction;
        return FRow;
    }

private:
    struct TLine {
        // No line of the volume yet, so that MoveTo joins it first.
        int Index = -1;
        std::vector<TSums> Layers;
    };

    void Join(int index, TLine &line) const
    {
        line.Index = index;
        for (std::size_t i = 0; i < FPlane.Layers.size(); ++i) {
            const TLayerSamples &layer = FPlane.Layers[i];
            const T *const samples = FData + static_cast<std::size_t>(index) * FPlane.Down.Stride
                                     + layer.First * FPlane.Across.Stride;
            if (FPlane.Along.Stride == 1)
                JoinLines(samples, layer.Weights, line.Layers[i]);
            else
                JoinPoints(samples, layer.Weights, line.Layers[i]);
        }
    }
    // For samples that lie side by side: goes through memory line after line, one weight at a
    // time. The sums still hold another line and must be cleared first.
    void JoinLines(const T *samples, const TSums &weights, TSums &sums) const
    {
        std::ranges::fill(sums, 0);
        for (const double weight : weights) {
            for (std::size_t i = 0; i < sums.size(); ++i)
                sums[i] += weight * samples[i];
            samples += FPlane.Across.Stride;
        }
    }
    // For samples that lie a row or a slice apart: finishes one point with all its weights before
    // going on to the next.
    void JoinPoints(const T *samples, const TSums &weights, TSums &sums) const
    {
        for (double &sum : sums) {
            sum = 0;
            for (std::size_t i = 0; i < weights.size(); ++i)
                sum += weights[i] * samples[i * FPlane.Across.Stride];
            samples += FPlane.Along.Stride;
        }
    }

    // Only a reference, so the plane must outlive this object.
    const TStraightPlane &FPlane;
    const T *const FData;
    std::array<TLine, 2> FLines;
    TSums FRow;
    int FFraction = 0;
};

template <class T, TMPRMode Mode>
void Sample(const TMPRSamples &samples, const TStraightPlane &plane, std::uint8_t *bits)
{
    const auto width = plane.Pixels.size(), height = plane.Rows.size();
    const std::int64_t rowBytes = ScanLineBytes(static_cast<int>(width), 16);
    const T outside = ValueOutside<T>(samples);
    const auto calcRows = [&](int y1, int y2) {
        TJoinedLines<T> lines(plane, reinterpret_cast<const T *>(samples.Data));
        std::vector<TSlabValue<T, Mode>> values;
        for (int y = y1; y <= y2; ++y) {
            // Starts each row afresh. If the row or all layers lie outside, nothing is added and
            // Result gives the outside value.
            values.assign(width, {});
            if (const auto &row = plane.Rows[static_cast<std::size_t>(y)]; row && !plane.Layers.empty()) {
                lines.MoveTo(*row);
                for (std::size_t layer = 0; layer < plane.Layers.size(); ++layer) {
                    const double *const sums = lines.RowOf(layer).data();
                    for (std::size_t i = 0; i < width; ++i)
                        if (const auto &pixel = plane.Pixels[i]) {
                            const double *const sum = sums + pixel->Index;
                            // The full weight is now 2^21 per layer, so a sum stays below 2^37 per
                            // layer and the cast from double loses nothing. The count of layers
                            // goes along because an average arrives as one sum: three joined
                            // layers are divided by 3 * 2^21.
                            values[i].Add(static_cast<std::int64_t>(sum[0] * (MPRSteps - pixel->Fraction)
                                                                    + sum[1] * pixel->Fraction),
                                          plane.Layers[layer].Layers);
                        }
                }
            }
            T *const out = reinterpret_cast<T *>(bits + rowBytes * (static_cast<int>(height) - 1 - y));
            for (std::size_t i = 0; i < width; ++i)
                out[i] = values[i].Result(outside);
        }
    };
    GlobalImageCalculator().StartCalcProc(calcRows, static_cast<int>(height));
}

template <class T>
constexpr auto SampleOfMode(TMPRMode mode)
{
    return mode == mmAverage ? &Sample<T, mmAverage> : mode == mmMax ? &Sample<T, mmMax> : &Sample<T, mmMin>;
}

// The only axis that a direction follows.
std::optional<std::size_t> AxisOf(const std::array<float, 3> &direction)
{
    // Compared with zero exactly: {0, -1, 0} follows axis 1, while {0, 0.001, 1} follows none and
    // is left to the general way.
    const auto isFollowed = [](float part) { return part != 0; };
    if (std::ranges::count_if(direction, isFollowed) != 1)
        return {};
    return std::ranges::find_if(direction, isFollowed) - direction.begin();
}

} // namespace

bool SampleStraightPlane(const TMPRSamples &samples, const ThxPlane3D &plane, const TVoxelCoordArray &slab,
                         TMPRMode mode, int width, int height, std::uint8_t *bits)
{
    const ThxDirectionCos &dir = plane.DirCos;
    const std::array rowSteps{dir.RowX, dir.RowY, dir.RowZ}, columnSteps{dir.ColX, dir.ColY, dir.ColZ};
    const auto along = AxisOf(rowSteps), down = AxisOf(columnSteps);
    if (!along || !down || along == down || !samples.Places.empty())
        return false;
    // The axes are numbered 0, 1 and 2, which add up to 3: along 0 and down 2 leave 1. This needs
    // the two to differ, as checked above.
    const std::size_t across = 3 - *along - *down;
    const auto columns = static_cast<std::size_t>(samples.Columns);
    const std::array<TVolumeAxis, 3> axes{
        {{plane.Origin.X, samples.ScaleX, samples.Columns, 1},
         {plane.Origin.Y, samples.ScaleY, samples.Rows, columns},
         {plane.Origin.Z, samples.ScaleZ, samples.Slices, columns * static_cast<std::size_t>(samples.Rows)}}};
    std::vector<float> ways;
    for (const ThxPoint3D &layer : slab)
        ways.push_back(std::array{layer.X, layer.Y, layer.Z}[across]);
    const TStraightPlane straight{axes[*along],
                                  axes[*down],
                                  axes[across],
                                  axes[*along].PlacesOf(width, rowSteps[*along]),
                                  axes[*down].PlacesOf(height, columnSteps[*down]),
                                  FindLayers(axes[across], ways, mode)};
    (samples.IsUnsigned ? SampleOfMode<std::uint16_t>(mode)
                        : SampleOfMode<std::int16_t>(mode))(samples, straight, bits);
    return true;
}
