/*
 * Changes the samples of an image, by a three by three kernel or by arithmetic on single samples.
 * smooth, findEdges and sharpen hand a kernel to Filter, which reads the first frame in FPixelData
 * and writes into FImageArrayBuffer, so results do not feed later neighbours. DoProcess rewrites
 * the buffered frames in place, and DrawBitmapTo writes a picture into the current frame. These
 * three paths end by renewing the frame's minimum and maximum and setting Modify. ApplyPostFilter
 * uses the same kernels on the drawn bitmap and leaves the samples alone.
 */
#include "imaging/dicom_image.h"

#include "platform/rounding.h"

#include <QImage>

#include <cmath>

namespace {

// The samples around one, row by row.
template <class T>
using TNeighbours = std::array<T, 9>;

template <class T>
T Mean(const TNeighbours<T> &n)
{
    // Nine samples of up to 32 bits could overflow T; 64 bits hold their sum.
    std::int64_t sum = 0;
    for (const T sample : n)
        sum += static_cast<std::int64_t>(sample);
    return static_cast<T>(sum / 9);
}

// Strength of the brightness change around a sample: left minus right column and top minus bottom
// row, with the middle counted twice. Columns of 0, 5 and 10 give gx = 0 - 40 and gy = 0, so 40.
template <class T>
T Edge(const TNeighbours<T> &n)
{
    const auto side = [&n](int a, int b, int c) { return double{1} * n[a] + 2.0 * n[b] + n[c]; };
    const double gx = side(0, 3, 6) - side(2, 5, 8), gy = side(0, 1, 2) - side(6, 7, 8);
    return TruncTo<T>(std::hypot(gx, gy));
}

template <class T>
T Sharpened(const TNeighbours<T> &n)
{
    // The loop also subtracts the centre, which leaves nine times the centre less its eight
    // neighbours. A flat area of 50 stays 500 - 450 = 50; a 60 among 50s becomes 600 - 460 = 140.
    double sum = 10.0 * n[4];
    for (const T sample : n)
        sum -= sample;
    return TruncTo<T>(sum);
}

// The result for one sample; top is the largest sample the image can hold.
double Processed(TImageProcessOp op, double i, double value, double top)
{
    const auto bits = [](double number) { return TruncTo<std::int64_t>(number); };
    switch (op) {
    case OP_INVERT:
        return top - i;
    case OP_FILL:
        return value;
    case OP_ADD:
        return i + value;
    case OP_MULT:
        return i * value;
    case OP_and:
        return static_cast<double>(bits(i) & bits(value));
    case OP_or:
        return static_cast<double>(bits(i) | bits(value));
    case OP_xor:
        return static_cast<double>(bits(i) ^ bits(value));
    case OP_GAMMA:
        return i > 0 ? std::exp(std::log10(i / top) * value) * top : 0;
    case OP_LOG:
        // Scaled so that top stays top and 1 becomes 0; with top 255, 16 becomes about 127.6.
        // Samples of 0 or less have no logarithm and give 0.
        return i > 0 ? top / std::log10(top) * std::log10(i) : 0;
    case OP_SQR:
        return i * i;
    case OP_SQRT:
        return i > 0 ? std::sqrt(i) : 0;
    case OP_MINIMUM:
        // The value is a lower bound: with 10, a sample of 4 becomes 10 and 200 stays.
        return std::max(i, value);
    case OP_MAXIMUM:
        return std::min(i, value);
    }
    return i;
}

} // namespace

// Works on the first frame; the samples at the border stay as they are.
template <class TKernel>
void TDicomImage::Filter(TKernel kernel)
{
    if (FWidth <= 1)
        return;
    SetUseImageBuffer(true);
    if (!DecompressData(0) || !Decompress(*FPixelData.Frames().front()))
        return;
    // Neighbours lie one whole pixel apart, so that red is combined with red in interleaved
    // colour.
    const std::ptrdiff_t step = SamplePerPixel(), row = step * FWidth;
    TDicomImageData &copy = *FImageArrayBuffer.front();
    WithSamples(SampleKind(), FPixelData.Frames().front()->Span(), [&](auto source) {
        using T = std::remove_const_t<typename decltype(source)::element_type>;
        T *target = reinterpret_cast<T *>(copy.Data());
        for (std::ptrdiff_t y = 1; y < FHeight - 1; ++y) {
            // Counts samples, not pixels, and leaves out the first and last pixel. With width 4
            // and 3 samples per pixel, row 1 runs from 15 to 20.
            for (std::ptrdiff_t i = y * row + step; i < (y + 1) * row - step; ++i) {
                const T *p = source.data() + i;
                target[i] = kernel(TNeighbours<T>{p[-row - step], p[-row], p[-row + step], p[-step], p[0],
                                                  p[step], p[row - step], p[row], p[row + step]});
            }
        }
    });
    CalcMinMax(copy);
    Modify = true;
}

void TDicomImage::smooth()
{
    // A template cannot be passed by itself; the lambda lets Filter choose the sample type.
    Filter([](const auto &neighbours) { return Mean(neighbours); });
}

void TDicomImage::findEdges()
{
    Filter([](const auto &neighbours) { return Edge(neighbours); });
}

void TDicomImage::sharpen()
{
    Filter([](const auto &neighbours) { return Sharpened(neighbours); });
}

void TDicomImage::ApplyPostFilter(QImage &bitmap) const
{
    constexpr std::uint8_t (*filters[])(const TNeighbours<std::uint8_t> &) = {Mean, Edge, Sharpened};
    // 1 is Mean, 2 Edge and 3 Sharpened; other values, such as the -1 from Reset, mean no filter.
    if (FPostFilter < 1 || FPostFilter > static_cast<int>(std::size(filters)))
        return;
    const auto filter = filters[FPostFilter - 1];
    // The bitmap is overwritten line by line, so the neighbours must come from an untouched copy.
    const QImage source = bitmap.copy();
    for (int y = 1; y < source.height() - 1; ++y) {
        const std::uint8_t *const rows[] = {source.constScanLine(y - 1), source.constScanLine(y),
                                            source.constScanLine(y + 1)};
        std::uint8_t *const target = bitmap.scanLine(y);
        for (int i = 4; i < (source.width() - 1) * 4; ++i)
            if (i % 4 != 3) // no colour
                target[i] = filter({rows[0][i - 4], rows[0][i], rows[0][i + 4], rows[1][i - 4], rows[1][i],
                                    rows[1][i + 4], rows[2][i - 4], rows[2][i], rows[2][i + 4]});
    }
}

void TDicomImage::DoProcess(TImageProcessOp op, double value)
{
    SetUseImageBuffer(true);
    // The largest number in the used bits: 12 bits give 4095.
    const double top = std::exp2(UseBits() > 0 ? UseBits() : Bits()) - 1;
    for (const auto &frame : FImageArrayBuffer) {
        if (!Decompress(*frame))
            continue;
        WithSamples(SampleKind(), frame->Span(), [&](auto source) {
            using T = std::remove_const_t<typename decltype(source)::element_type>;
            T *target = reinterpret_cast<T *>(frame->Data());
            // A table for samples of four bytes would need 2^32 entries, so these are computed one
            // by one.
            if constexpr (sizeof(T) > 2) {
                std::ranges::transform(source, target, [&](T sample) {
                    return TruncTo<T>(Processed(op, static_cast<double>(sample), value, top));
                });
            } else {
                std::vector<T> table(std::size_t{1} << 8 * sizeof(T));
                // The index is the bit pattern of a sample. For signed 16 bits, entry 65535 holds
                // the result for -1, and the lookup turns -1 back into 65535.
                for (std::size_t i = 0; i < table.size(); ++i)
                    table[i] = TruncTo<T>(Processed(op, static_cast<T>(i), value, top));
                std::ranges::transform(source, target, [&](T sample) {
                    return table[static_cast<std::make_unsigned_t<T>>(sample)];
                });
            }
        });
        CalcMinMax(*frame);
    }
    Modify = true;
}

void TDicomImage::DrawBitmapTo(const QImage &bitmap, const TRect &rect)
{
    TDicomImageData *frame = CurrentSamples();
    const TRect inside = Intersect(rect, {0, 0, FWidth, FHeight});
    if (!frame || bitmap.isNull() || inside.Empty())
        return;
    // Scaled to the whole rectangle, not to its visible part, so clipping at the image border does
    // not squeeze the picture.
    const QImage picture = bitmap.scaled(rect.Width(), rect.Height()).convertToFormat(QImage::Format_RGB32);
    const std::size_t size = frame->Span().size() / (static_cast<std::size_t>(FWidth) * FHeight);
    for (int y = inside.Top; y < inside.Bottom; ++y) {
        // Shifted so that the image column x can be the index: with rect.Left 10, column 12 reads
        // picture pixel 2.
        const QRgb *line = reinterpret_cast<const QRgb *>(picture.constScanLine(y - rect.Top)) - rect.Left;
        std::uint8_t *target = frame->Data() + (static_cast<std::size_t>(y) * FWidth + inside.Left) * size;
        for (int x = inside.Left; x < inside.Right; ++x, target += size) {
            if (IsColour()) {
                target[0] = static_cast<std::uint8_t>(qRed(line[x]));
                target[1] = static_cast<std::uint8_t>(qGreen(line[x]));
                target[2] = static_cast<std::uint8_t>(qBlue(line[x]));
            } else if (IsFloat()) {
                const auto value = static_cast<float>(qGreen(line[x]));
                std::memcpy(target, &value, size);
            } else {
                // Grey samples take the green value in their first byte, the low one in
                // little-endian order; the zeros clear what the higher bytes held.
                std::fill_n(target, size, std::uint8_t{0});
                *target = static_cast<std::uint8_t>(qGreen(line[x]));
            }
        }
    }
    frame->MarkChanged();
    CalcMinMax(*frame);
    Modify = true;
}
