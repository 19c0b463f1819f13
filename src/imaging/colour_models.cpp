#include "imaging/colour_models.h"

#include <algorithm>
#include <array>

namespace {

std::uint8_t Clamp(int value)
{
    return static_cast<std::uint8_t>(std::clamp(value, 0, 255));
}

// What chroma adds to the luminance Y, with the fractions cut off in the sum:
// R = Y + 1.402 Cr - 179.448, G = Y - 0.344 Cb - 0.714 Cr + 135.45, B = Y + 1.772 Cb - 226.8.
// Exact integers: in floating point many greys would come out one too dark.
struct TChromaTables {
    std::array<int, 256> RedOfCr, BlueOfCb;
    std::array<int, 256> GreenOfCr, GreenOfCb; // in thousandths

    TChromaTables()
    {
        constexpr int Lift = 1000; // keeps the division from rounding negative numbers up
        for (int i = 0; i < 256; ++i) {
            RedOfCr[i] = (1402 * i - 179448 + Lift * 1000) / 1000 - Lift;
            BlueOfCb[i] = (1772 * i - 226800 + Lift * 1000) / 1000 - Lift;
            GreenOfCr[i] = 135450 - 714 * i;
            GreenOfCb[i] = -344 * i;
        }
    }
};

} // namespace

TByteBuffer ExpandYbr422(TByteSpan pairs, std::size_t pixels)
{
    TByteBuffer result(pixels * 3);
    std::uint8_t *out = result.Data();
    for (std::size_t i = 0; i < pixels; ++i, out += 3) {
        const std::uint8_t *pair = pairs.data() + i / 2 * 4;
        out[0] = pair[i % 2];
        out[1] = pair[2];
        out[2] = pair[3];
    }
    return result;
}

TByteBuffer ReduceTo8Bits(TByteSpan samples, int bytesPerSample, int bitsStored)
{
    const std::size_t step = static_cast<std::size_t>(bytesPerSample);
    const int shift = std::clamp(bitsStored, 8, 8 * bytesPerSample) - 8;
    TByteBuffer result(samples.size() / step);
    for (std::size_t i = 0; i < result.Size(); ++i) {
        std::uint32_t value = 0;
        std::memcpy(&value, samples.data() + i * step, step);
        result.Data()[i] = static_cast<std::uint8_t>(std::min(value >> shift, 255u));
    }
    return result;
}

void ConvertYbrToRgb(std::span<std::uint8_t> pixels)
{
    static const TChromaTables tables;
    for (std::size_t i = 0; i + 2 < pixels.size(); i += 3) {
        std::uint8_t *p = pixels.data() + i;
        const int y = p[0], cb = p[1], cr = p[2];
        p[0] = Clamp(y + tables.RedOfCr[cr]);
        p[1] = Clamp((y * 1000 + tables.GreenOfCb[cb] + tables.GreenOfCr[cr]) / 1000);
        p[2] = Clamp(y + tables.BlueOfCb[cb]);
    }
}

void ExchangeRedAndBlue(std::span<std::uint8_t> pixels)
{
    for (std::size_t i = 0; i + 2 < pixels.size(); i += 3)
        std::swap(pixels[i], pixels[i + 2]);
}
