#pragma once

#include "image_model/geometry/pixel_buffer.h"
#include "platform/geometry2d.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <cstdint>
#include <limits>
#include <vector>

// The inner loops of the renderers. An interpolated value is the sum of 4 x 4
// neighbours with the products of two one-dimensional weights, so each output row
// first sums four source rows into one line and then four columns of that line.

inline constexpr int WeightSteps = 127; // fractions of a pixel are told apart in 1/127

// Weights of the neighbours -1, 0, 1 and 2 for every fraction.
using TWeightTable = std::array<std::array<double, 4>, WeightSteps + 1>;

constexpr TWeightTable MakeCubicWeights()
{
    TWeightTable table{};
    for (int i = 0; i <= WeightSteps; ++i) {
        const long double f = static_cast<long double>(i) / WeightSteps;
        table[i] = {static_cast<double>(-f * (f - 1) * (f - 2) / 6),
                    static_cast<double>((f + 1) * (f - 1) * (f - 2) / 2),
                    static_cast<double>(-(f + 1) * f * (f - 2) / 2),
                    static_cast<double>((f + 1) * f * (f - 1) / 6)};
    }
    return table;
}

constexpr TWeightTable MakeLinearWeights()
{
    TWeightTable table{};
    for (int i = 0; i <= WeightSteps; ++i) {
        const long double f = static_cast<long double>(i) / WeightSteps;
        table[i] = {0, static_cast<double>(1 - f), static_cast<double>(f), 0};
    }
    return table;
}

inline constexpr TWeightTable CubicWeights = MakeCubicWeights();
inline constexpr TWeightTable LinearWeights = MakeLinearWeights();

// A whole pixel and the step of the fraction beyond it.
struct TSourcePosition {
    int Pixel = 0, Fraction = 0;
};

// What a drawing operation knows before its first row: which output pixels are
// drawn and where each column reads.
class TResampling {
public:
    // Output columns drawn together: what they read fits one line on the stack.
    struct TRun {
        int First = 0, End = 0;
        int SourceLeft = 0, SourceWidth = 0; // may reach beyond the edges of the source
    };
    static constexpr int MaxLineSamples = 2048;

    // Rows lie bottom-up and rowBytes apart; those of a video frame top-down.
    TResampling(const TPixelSource &source, std::ptrdiff_t rowBytes, int samplesPerPixel,
                const TWeightTable &weights, const TRectF &sourceRect, const TPixelTarget &target,
                const TRect &destRect);

    const TRect &Drawn() const { return FDrawn; } // in the target; empty when there is nothing to draw
    const std::vector<TRun> &Runs() const { return FRuns; }
    // What an output column or row reads.
    const TSourcePosition &Column(int x) const { return FColumns[x - FDrawn.Left]; }
    TSourcePosition Row(int y) const;
    const TWeightTable &Weights() const { return FWeights; }

    // Positions beyond the edges read the edge.
    int ClampColumn(int column) const { return std::clamp(column, 0, FSource.Width - 1); }
    const std::uint8_t *SourceRow(int row) const
    {
        return FSource.Bits + std::clamp(row, 0, FSource.Height - 1) * FRowBytes;
    }

private:
    void FillRuns(int samplesPerPixel);

    TPixelSource FSource;
    std::ptrdiff_t FRowBytes;
    const TWeightTable &FWeights;
    TRect FDrawn;
    double FDestTop, FSourceTop, FMy;
    std::vector<TSourcePosition> FColumns;
    std::vector<TRun> FRuns;
};

// Rounds halves to even and is much quicker than the library where no processor
// instruction may be assumed: adding 1.5 x 2^52 leaves the integer in the low bits.
struct TRounded {
    explicit TRounded(double value)
    {
        constexpr double shift = 6755399441055744.0;
        const double shifted = value + shift;
        Value = static_cast<std::int32_t>(std::bit_cast<std::int64_t>(shifted));
        Error = std::abs(value - (shifted - shift));
    }
    std::int32_t Value;
    double Error;
};

// Interpolates the samples of one row after the other.
template <class Sample, int Channels>
class TRowSampler {
public:
    static constexpr int Colors = std::min(Channels, 3); // a fourth byte is not read

    explicit TRowSampler(const TResampling &resampling) : FResampling(resampling) {}

    // Calls put(x, values) for each output column; values holds Colors samples.
    template <class Put>
    void DrawRow(int y, const Put &put)
    {
        const TSourcePosition row = FResampling.Row(y);
        for (int i = 0; i < 4; ++i)
            FRows[i] = reinterpret_cast<const Sample *>(FResampling.SourceRow(row.Pixel - 1 + i));
        FRowWeights = FResampling.Weights()[row.Fraction].data();
        for (const TResampling::TRun &run : FResampling.Runs()) {
            double line[TResampling::MaxLineSamples];
            SumRows(run, line);
            // Local copies: the compiler must assume that put() writes over members.
            const TSourcePosition *nextColumn = &FResampling.Column(run.First);
            const auto *const weights = FResampling.Weights().data();
            const int first = run.First, end = run.End, left = run.SourceLeft + 1;
            for (int x = first; x < end; ++x) {
                const TSourcePosition column = *nextColumn++;
                const double *samples = line + (column.Pixel - left) * Channels;
                const double *w = weights[column.Fraction].data();
                std::array<int, Colors> values;
                for (int c = 0; c < Colors; ++c, ++samples) {
                    TRounded sum(WeightedSum(w, samples));
                    if (sum.Error > 0.5 - Doubt) [[unlikely]]
                        sum = TRounded(ExactSum(column, c));
                    values[c] = std::clamp(sum.Value, int{std::numeric_limits<Sample>::min()},
                                           int{std::numeric_limits<Sample>::max()});
                }
                put(x, values);
            }
        }
    }

private:
    static constexpr double Lowest = std::numeric_limits<Sample>::min();
    static constexpr double Highest = std::numeric_limits<Sample>::max();
    // Pictures are defined by the sixteen weights in single precision. The quick sum
    // may differ from that by this much (the weights add up to 1.5625 at most), so
    // one that lies as close to a half is worked out again.
    static constexpr double Doubt = 1.5625 * (Highest - Lowest) / (1 << 24) + 1e-6;

    void SumRows(const TResampling::TRun &run, double *line) const
    {
        const int left = FResampling.ClampColumn(run.SourceLeft);
        const int right = FResampling.ClampColumn(run.SourceLeft + run.SourceWidth - 1);
        const int before = left - run.SourceLeft;
        const int inside = right - left + 1;
        const Sample *const r0 = FRows[0] + left * Channels, *const r1 = FRows[1] + left * Channels;
        const Sample *const r2 = FRows[2] + left * Channels, *const r3 = FRows[3] + left * Channels;
        const double w0 = FRowWeights[0], w1 = FRowWeights[1], w2 = FRowWeights[2], w3 = FRowWeights[3];
        double *const out = line + before * Channels;
        for (int i = 0; i < inside * Channels; ++i)
            out[i] = w0 * r0[i] + w1 * r1[i] + w2 * r2[i] + w3 * r3[i];
        for (int i = before * Channels - 1; i >= 0; --i)
            line[i] = line[i + Channels];
        for (int i = (before + inside) * Channels; i < run.SourceWidth * Channels; ++i)
            line[i] = line[i - Channels];
    }

    static double WeightedSum(const double *w, const double *s)
    {
        const double even = w[0] * s[0] + w[2] * s[2 * Channels];
        const double odd = w[1] * s[Channels] + w[3] * s[3 * Channels];
        return even + odd;
    }

    [[gnu::noinline]] double ExactSum(TSourcePosition column, int channel) const
    {
        static constexpr std::int8_t order[16][2] = {{0, 0},  {1, 0},  {0, 1},  {1, 1}, {-1, 0},  {0, -1},
                                                     {-1, 1}, {1, -1}, {2, 0},  {0, 2}, {-1, -1}, {2, 1},
                                                     {1, 2},  {2, -1}, {-1, 2}, {2, 2}};
        const auto &columnWeights = FResampling.Weights()[column.Fraction];
        double sum = 0;
        for (const auto &[dx, dy] : order) {
            const auto weight = static_cast<float>(columnWeights[dx + 1] * FRowWeights[dy + 1]);
            const int x = FResampling.ClampColumn(column.Pixel + dx);
            sum += double{weight} * FRows[dy + 1][x * Channels + channel];
        }
        return sum;
    }

    const TResampling &FResampling;
    const Sample *FRows[4] = {};
    const double *FRowWeights = nullptr;
};
