/*
 * Cuts a picture out of a volume of 16-bit samples by blending the eight samples around each
 * point. SampleMPRPlane first offers the plane to the faster way for planes along the axes; if
 * that declines, it picks the instance of Sample that fits the sample type, the mode and the
 * layout of the slices. Sample goes through the picture pixel by pixel, asks a slice reader for
 * the value at each layer of the slab and lets TSlabValue join them. Each call of calcRows has a
 * reader of its own, because TPlacedSlices remembers where it read last.
 */
#include "image_model/derived/mpr_sampling.h"

#include "image_model/derived/mpr_straight_planes.h"
#include "image_model/derived/mpr_values.h"
#include "image_model/geometry/pixel_buffer.h"
#include "image_model/geometry/thread_calculator.h"

namespace {

// Blends along the third axis, which brings the weights to 128 * 128 * 128 = 2^21 in all. For
// samples 10 and 20 the inputs are 163840 and 327680; with fraction 32 the result is 163840 * 96 +
// 327680 * 32 = 26214400, or 12.5 * 2^21. A sample of 65535 gives about 1.4 * 10^11, so this takes
// 64 bits.
std::int64_t Between(std::int64_t a, std::int64_t b, int fraction)
{
    return a * (MPRSteps - fraction) + b * fraction;
}

// The weights add up to 128 * 128, so the largest sample gives 65535 * 16384 = 1073725440, which
// still fits into 32 bits. All four samples are read even if a fraction is 0 or 128; FindPlace
// keeps the index at count - 2 or less so that the next column and row exist.
template <class T>
std::int32_t Bilinear(const T *sample, int columns, int fx, int fy)
{
    const T *below = sample + columns;
    return (sample[0] * (MPRSteps - fx) + sample[1] * fx) * (MPRSteps - fy)
           + (below[0] * (MPRSteps - fx) + below[1] * fx) * fy;
}

template <class T>
class TStraightSlices {
public:
    explicit TStraightSlices(const TMPRSamples &samples)
        : FSamples(samples), FData(reinterpret_cast<const T *>(samples.Data))
    {
    }

    bool ValueAt(float x, float y, float z, std::int64_t &value)
    {
        TAxisPlace column, row, slice;
        const T *sample = Find(x, y, z, column, row, slice);
        if (!sample)
            return false;
        value = Between(Bilinear(sample, FSamples.Columns, column.Fraction, row.Fraction),
                        Bilinear(sample + FSliceSize, FSamples.Columns, column.Fraction, row.Fraction),
                        slice.Fraction);
        return true;
    }

    // A slab keeps the processor so busy that it doesn't ask for the next pixel's samples in time.
    void Prefetch(float x, float y, float z) const
    {
        TAxisPlace column, row, slice;
        const T *sample = Find(x, y, z, column, row, slice);
        if (!sample)
            return;
        // Four addresses do for eight samples, as the two columns of each pair are neighbours in
        // memory.
        for (const T *corner : {sample, sample + FSliceSize}) {
            __builtin_prefetch(corner);
            __builtin_prefetch(corner + FSamples.Columns);
        }
    }

private:
    const T *Find(float x, float y, float z, TAxisPlace &column, TAxisPlace &row, TAxisPlace &slice) const
    {
        if (!FindPlace(x * FSamples.ScaleX, FSamples.Columns, column)
            || !FindPlace(y * FSamples.ScaleY, FSamples.Rows, row)
            || !FindPlace(z * FSamples.ScaleZ, FSamples.Slices, slice))
            return nullptr;
        return FData + slice.Index * FSliceSize + static_cast<std::size_t>(row.Index) * FSamples.Columns
               + column.Index;
    }

    const TMPRSamples &FSamples;
    const T *FData;
    // Computed from FSamples, so it must stay declared after it.
    const std::size_t FSliceSize = static_cast<std::size_t>(FSamples.Columns) * FSamples.Rows;
};

// Slices that are shifted against each other or lie in uneven gaps, as with a tilted gantry.
template <class T>
class TPlacedSlices {
public:
    explicit TPlacedSlices(const TMPRSamples &samples)
        : FSamples(samples), FData(reinterpret_cast<const T *>(samples.Data))
    {
    }

    bool ValueAt(float x, float y, float z, std::int64_t &value)
    {
        const auto &places = FSamples.Places;
        // Negated so that NaN is turned away, too. The tolerance of one step matches that of
        // FindPlace.
        if (!(z > -1.0f / MPRSteps && z < places.back().Z + 1.0f / MPRSteps))
            return false;
        // Keeps the two loops below inside the list: the first stops at the latest at the first
        // place, whose Z is 0, the second when FSlice + 1 is the last. Both need the places in
        // ascending order.
        z = std::clamp(z, 0.0f, places.back().Z);
        while (z < places[FSlice].Z) // neighbours mostly lie between the same slices
            --FSlice;
        while (z > places[FSlice + 1].Z)
            ++FSlice;
        const float gap = places[FSlice + 1].Z - places[FSlice].Z;
        // From 0 to 128, rounded to the nearest step. Between slices at 10 and 12.5, z = 11 gives
        // 0.4 * 128 = 51.2 and so 51.
        const int fraction = static_cast<int>((z - places[FSlice].Z) / gap * MPRSteps + 0.5f);
        std::int32_t above = 0, below = 0;
        // The same x and y fall on different columns and rows in the two slices, as each has its
        // own shift. Where only one of them reaches the point there is no value.
        if (!ValueInSlice(x, y, FSlice, above) || !ValueInSlice(x, y, FSlice + 1, below))
            return false;
        value = Between(above, below, fraction);
        return true;
    }

    void Prefetch(float, float, float) const {} // a tilted gantry takes short volumes

private:
    bool ValueInSlice(float x, float y, std::size_t slice, std::int32_t &value) const
    {
        TAxisPlace column, row;
        const TMPRSlicePlace &place = FSamples.Places[slice];
        if (!FindPlace((x - place.X) * FSamples.ScaleX, FSamples.Columns, column)
            || !FindPlace((y - place.Y) * FSamples.ScaleY, FSamples.Rows, row))
            return false;
        const std::size_t line = slice * static_cast<std::size_t>(FSamples.Rows) + row.Index;
        value = Bilinear(FData + line * FSamples.Columns + column.Index, FSamples.Columns, column.Fraction,
                         row.Fraction);
        return true;
    }

    const TMPRSamples &FSamples;
    const T *FData;
    // The upper slice of the pair used last, where the next search starts. It makes ValueAt change
    // the object, so a reader must not be shared between threads.
    std::size_t FSlice = 0;
};

template <class T, TMPRMode Mode, template <class> class TSlices>
void Sample(const TMPRSamples &samples, const ThxPlane3D &plane, const TVoxelCoordArray &slab, int width,
            int height, std::uint8_t *bits)
{
    constexpr float ahead = 4; // pixels
    const std::int64_t rowBytes = ScanLineBytes(width, 16);
    const T outside = ValueOutside<T>(samples);
    const ThxPoint3D &origin = plane.Origin;
    const ThxDirectionCos &dir = plane.DirCos;
    const auto calcRows = [&](int y1, int y2) {
        TSlices<T> slices(samples);
        for (int y = y1; y <= y2; ++y) {
            // Row 0 is the top of the picture and goes to the last line of the buffer.
            T *out = reinterpret_cast<T *>(bits + rowBytes * (height - 1 - y));
            const float row = static_cast<float>(y);
            // Each row starts from its own number instead of adding to the row before, so a range
            // can begin anywhere and rounding errors don't pile up.
            const float startX = row * dir.ColX + origin.X, startY = row * dir.ColY + origin.Y,
                        startZ = row * dir.ColZ + origin.Z;
            for (int i = 0; i < width; ++i) {
                const float column = static_cast<float>(i);
                const float x = startX + column * dir.RowX, y0 = startY + column * dir.RowY,
                            z = startZ + column * dir.RowZ;
                if (slab.size() > 1)
                    slices.Prefetch(x + ahead * dir.RowX, y0 + ahead * dir.RowY, z + ahead * dir.RowZ);
                TSlabValue<T, Mode> result;
                for (const ThxPoint3D &layer : slab) {
                    std::int64_t value = 0;
                    // Layers outside of the volume are left out, so an average at the edge is
                    // taken over those inside only.
                    if (slices.ValueAt(x + layer.X, y0 + layer.Y, z + layer.Z, value))
                        result.Add(value);
                }
                out[i] = result.Result(outside);
            }
        }
    };
    GlobalImageCalculator().StartCalcProc(calcRows, height);
}

// Turns the mode into a template argument once per picture, so that no sample has to test it.
// Anything but mmAverage and mmMax gives the minimum.
template <class T, template <class> class TSlices>
constexpr auto SampleOfMode(TMPRMode mode)
{
    return mode == mmAverage ? &Sample<T, mmAverage, TSlices>
           : mode == mmMax   ? &Sample<T, mmMax, TSlices>
                             : &Sample<T, mmMin, TSlices>;
}

} // namespace

void SampleMPRPlane(const TMPRSamples &samples, const ThxPlane3D &plane, const TVoxelCoordArray &slab,
                    TMPRMode mode, int width, int height, std::uint8_t *bits)
{
    if (SampleStraightPlane(samples, plane, slab, mode, width, height, bits))
        return;
    // An empty list of places is the sign for even, unshifted slices.
    const bool straight = samples.Places.empty();
    const auto sample = samples.IsUnsigned ? straight ? SampleOfMode<std::uint16_t, TStraightSlices>(mode)
                                                      : SampleOfMode<std::uint16_t, TPlacedSlices>(mode)
                        : straight ? SampleOfMode<std::int16_t, TStraightSlices>(mode)
                                           : SampleOfMode<std::int16_t, TPlacedSlices>(mode);
    sample(samples, plane, slab, width, height, bits);
}
