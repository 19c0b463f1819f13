/*
 * Turns images by 90 or 180 degrees and mirrors them, moving whole pixels without looking into
 * them. Quarter turns run through MoveInBlocks, which needs only a start address and two steps to
 * place each pixel; the half turn and the horizontal flip reverse runs of pixels. For these,
 * WithElementSize first makes the pixel size a compile-time constant, so that the inner copies
 * have a fixed length. The packed quarter turns just work out the strides and pass on to the row
 * variants.
 */
#include "imaging/pixel_kernels.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <stdexcept>

namespace {

// Byte arrays need no alignment and keep the bytes of a pixel in order when pixels are reversed.
template <std::size_t Size>
using TElement = std::array<std::uint8_t, Size>;

// Small squares keep both the rows read and the columns written in the cache.
constexpr int BlockSide = 32;

// Pixel (x, y) goes to first + x * stepX + y * stepY.
template <std::size_t Size>
void MoveInBlocks(const std::uint8_t *source, std::ptrdiff_t sourceStride, int width, int height,
                  std::uint8_t *first, std::ptrdiff_t stepX, std::ptrdiff_t stepY)
{
    for (int top = 0; top < height; top += BlockSide) {
        for (int left = 0; left < width; left += BlockSide) {
            // Blocks at the right and bottom edges may be smaller: a width of 70 gives 32, 32 and
            // 6.
            const int right = std::min(left + BlockSide, width), bottom = std::min(top + BlockSide, height);
            for (int x = left; x < right; ++x) {
                const std::uint8_t *in = source + top * sourceStride + x * std::ptrdiff_t{Size};
                std::uint8_t *out = first + x * stepX + top * stepY;
                // A source column is read downwards while the output moves one pixel along a
                // target row, in both quarter turns.
                for (int y = top; y < bottom; ++y, in += sourceStride, out += stepY)
                    std::memcpy(out, in, Size);
            }
        }
    }
}

template <std::size_t Size>
void ReverseRows(const std::uint8_t *source, std::size_t rowLength, std::size_t rows, std::uint8_t *target)
{
    const auto *in = reinterpret_cast<const TElement<Size> *>(source);
    auto *out = reinterpret_cast<TElement<Size> *>(target);
    for (std::size_t row = 0; row < rows; ++row, in += rowLength, out += rowLength)
        std::reverse_copy(in, in + rowLength, out);
}

// Calls run with the element size as a constant.
template <class TRun>
void WithElementSize(int size, const TRun &run)
{
    switch (size) {
    case 1:
        return run(std::integral_constant<std::size_t, 1>());
    case 2:
        return run(std::integral_constant<std::size_t, 2>());
    case 3:
        return run(std::integral_constant<std::size_t, 3>());
    case 4:
        return run(std::integral_constant<std::size_t, 4>());
    }
    // Reached before any pixel is written, as the copying happens only inside run.
    throw std::invalid_argument("Pixels of this size cannot be turned");
}

} // namespace

void RotateRowsRight(const std::uint8_t *source, std::ptrdiff_t sourceStride, int width, int height,
                     TPixelRows target, int elementSize)
{
    WithElementSize(elementSize, [&](auto size) {
        constexpr std::ptrdiff_t pixel = size();
        // Row y becomes column height - 1 - y, and column x becomes row x. In a 3 x 2 image, the
        // top left pixel lands in column 1 of row 0, the top right corner.
        MoveInBlocks<size()>(source, sourceStride, width, height, target.Top + (height - 1) * pixel,
                             target.Stride, -pixel);
    });
}

void RotateRowsLeft(const std::uint8_t *source, std::ptrdiff_t sourceStride, int width, int height,
                    TPixelRows target, int elementSize)
{
    WithElementSize(elementSize, [&](auto size) {
        // Column x becomes row width - 1 - x, and row y becomes column y, so the top right pixel
        // lands at the top left.
        MoveInBlocks<size()>(source, sourceStride, width, height, target.Top + (width - 1) * target.Stride,
                             -target.Stride, size());
    });
}

void RotatePixelsRight(const std::uint8_t *source, int width, int height, std::uint8_t *target,
                       int elementSize)
{
    // The target is height pixels wide, so its stride comes from the height.
    RotateRowsRight(source, std::ptrdiff_t{width} * elementSize, width, height,
                    {target, std::ptrdiff_t{height} * elementSize}, elementSize);
}

void RotatePixelsLeft(const std::uint8_t *source, int width, int height, std::uint8_t *target,
                      int elementSize)
{
    RotateRowsLeft(source, std::ptrdiff_t{width} * elementSize, width, height,
                   {target, std::ptrdiff_t{height} * elementSize}, elementSize);
}

void RotatePixels180(const std::uint8_t *source, int width, int height, std::uint8_t *target, int elementSize)
{
    WithElementSize(elementSize, [&](auto size) {
        // The image counts as one long row, and reversing it mirrors both axes at once. With 3 x 2
        // pixels, pixel 0 goes to place 5.
        ReverseRows<size()>(source, static_cast<std::size_t>(width) * height, 1, target);
    });
}

void FlipPixelsHorz(const std::uint8_t *source, int width, int height, std::uint8_t *target, int elementSize)
{
    WithElementSize(elementSize, [&](auto size) { ReverseRows<size()>(source, width, height, target); });
}

void FlipPixelsVert(const std::uint8_t *source, int width, int height, std::uint8_t *target, int elementSize)
{
    const std::size_t rowLength = static_cast<std::size_t>(width) * elementSize;
    // Whole rows are copied, so the element size matters only for the row length.
    for (int row = 0; row < height; ++row)
        std::memcpy(target + (height - 1 - row) * rowLength, source + row * rowLength, rowLength);
}
