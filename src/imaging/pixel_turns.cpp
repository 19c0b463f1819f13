#include "imaging/pixel_kernels.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <stdexcept>

namespace {

template <std::size_t Size>
using TElement = std::array<std::uint8_t, Size>;

// Small squares keep both the rows read and the columns written in the cache.
constexpr int BlockSide = 32;

template <std::size_t Size, class TPlace>
void MoveInBlocks(const std::uint8_t *source, int width, int height, std::uint8_t *target,
                  const TPlace &place)
{
    const auto *in = reinterpret_cast<const TElement<Size> *>(source);
    auto *out = reinterpret_cast<TElement<Size> *>(target);
    for (int top = 0; top < height; top += BlockSide) {
        for (int left = 0; left < width; left += BlockSide) {
            const int right = std::min(left + BlockSide, width), bottom = std::min(top + BlockSide, height);
            for (int x = left; x < right; ++x)
                for (int y = top; y < bottom; ++y)
                    out[place(x, y)] = in[static_cast<std::size_t>(y) * width + x];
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
    throw std::invalid_argument("Pixels of this size cannot be turned");
}

} // namespace

void RotatePixelsRight(const std::uint8_t *source, int width, int height, std::uint8_t *target,
                       int elementSize)
{
    WithElementSize(elementSize, [&](auto size) {
        MoveInBlocks<size()>(source, width, height, target, [=](int x, int y) {
            return static_cast<std::size_t>(x) * height + (height - 1 - y);
        });
    });
}

void RotatePixelsLeft(const std::uint8_t *source, int width, int height, std::uint8_t *target,
                      int elementSize)
{
    WithElementSize(elementSize, [&](auto size) {
        MoveInBlocks<size()>(source, width, height, target, [=](int x, int y) {
            return static_cast<std::size_t>(width - 1 - x) * height + y;
        });
    });
}

void RotatePixels180(const std::uint8_t *source, int width, int height, std::uint8_t *target, int elementSize)
{
    WithElementSize(elementSize, [&](auto size) {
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
    for (int row = 0; row < height; ++row)
        std::memcpy(target + (height - 1 - row) * rowLength, source + row * rowLength, rowLength);
}
