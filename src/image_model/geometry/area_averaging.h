#pragma once

#include "image_model/geometry/resampling.h"

// Much reduced pictures: the value of an output pixel is the mean of all source pixels that
// it covers, so that a microcalcification stays visible whatever the size of the view.

// Pixels at the ends of a covered span count with the covered part. The weights add up to 1.
struct TCoveredSpan {
    int First = 0, Last = 0;
    float FirstWeight = 1, Weight = 0, LastWeight = 0;
};

// Below half size.
bool NeedsAreaAverage(const TRectF &sourceRect, const TRect &destRect);

// Which source pixels each output column and row covers. Rows lie bottom-up, rowBytes apart.
class TAreaAveraging {
public:
    TAreaAveraging(const TPixelSource &source, std::ptrdiff_t rowBytes, const TRectF &sourceRect,
                   const TPixelTarget &target, const TRect &destRect);

    const TRect &Drawn() const { return FDrawn; } // in the target; empty when there is nothing to draw
    const std::vector<TCoveredSpan> &Columns() const { return FColumns; } // from Drawn().Left on
    TCoveredSpan Rows(int y) const;
    const std::uint8_t *SourceRow(int row) const { return FSource.Bits + row * FRowBytes; }

private:
    TPixelSource FSource;
    std::ptrdiff_t FRowBytes;
    TRect FDrawn;
    double FDestTop, FSourceTop, FMy;
    std::vector<TCoveredSpan> FColumns;
};

template <class Sample, int Channels>
class TAreaSampler {
public:
    explicit TAreaSampler(const TAreaAveraging &areas)
        : FAreas(areas),
          FLeft(areas.Columns().front().First),
          FLine(static_cast<std::size_t>(areas.Columns().back().Last + 1 - FLeft) * Channels)
    {
    }

    // Calls put(x, values) for each output column; a fourth channel is not read.
    template <class Put>
    void DrawRow(int y, const Put &put)
    {
        const TCoveredSpan rows = FAreas.Rows(y);
        std::ranges::fill(FLine, 0.0F);
        AddRow(rows.First, rows.FirstWeight);
        for (int row = rows.First + 1; row < rows.Last; ++row)
            AddRow(row, rows.Weight);
        if (rows.Last > rows.First)
            AddRow(rows.Last, rows.LastWeight);

        int x = FAreas.Drawn().Left;
        for (const TCoveredSpan &columns : FAreas.Columns()) {
            std::array<int, std::min(Channels, 3)> values;
            for (std::size_t c = 0; c < values.size(); ++c)
                values[c] = TRounded(Mean(columns, FLine.data() + c)).Value;
            put(x++, values);
        }
    }

private:
    void AddRow(int row, float weight)
    {
        const auto *const samples =
            reinterpret_cast<const Sample *>(FAreas.SourceRow(row)) + std::ptrdiff_t{FLeft} * Channels;
        float *const line = FLine.data();
        const std::size_t count = FLine.size();
        for (std::size_t i = 0; i < count; ++i)
            line[i] += weight * static_cast<float>(samples[i]);
    }

    float Mean(const TCoveredSpan &columns, const float *line) const
    {
        const float *const first = line + std::ptrdiff_t{columns.First - FLeft} * Channels;
        const float *const last = line + std::ptrdiff_t{columns.Last - FLeft} * Channels;
        float inside = 0;
        for (const float *sample = first + Channels; sample < last; sample += Channels)
            inside += *sample;
        return *first * columns.FirstWeight + inside * columns.Weight + *last * columns.LastWeight;
    }

    const TAreaAveraging &FAreas;
    const int FLeft;
    std::vector<float> FLine; // the mean of the covered rows
};
