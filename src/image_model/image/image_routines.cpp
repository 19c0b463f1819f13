/*
 * Small helpers around images: they translate the DICOM colour model name, gather an image's
 * placement in the patient, choose sizes for text and rulers drawn over a view, and fill in the
 * odd rows of interlaced pixels. They keep no state; apart from the row interpolation, which works
 * in place on the caller's buffer, they only compute a result from their arguments.
 */
#include "image_model/image/image_routines.h"

#include "image_model/image/isobr.h"

#include <algorithm>
#include <cstdlib>

TPhotometricInterpretation StrToPhotometricInterpretation(std::string_view text)
{
    // The order must follow TPhotometricInterpretation, since the position plus 1 is the result:
    // "RGB" at 2 becomes 3, piRGB. The match is exact, so another case or a trailing space gives
    // piUnknown.
    constexpr std::string_view names[] = {"MONOCHROME1",  "MONOCHROME2",     "RGB",      "ARGB",
                                          "YBR_FULL_422", "YBR_PARTIAL_422", "YBR_FULL", "CMYK"};
    const auto found = std::ranges::find(names, text);
    return found == std::end(names) ? piUnknown
                                    : static_cast<TPhotometricInterpretation>(found - std::begin(names) + 1);
}

bool SameImageOrientation(const TIsobr &a, const TIsobr &b)
{
    return a.DicomHeaderData().ImageOrientation == b.DicomHeaderData().ImageOrientation;
}

bool HasImagePlacement(const TIsobr &image)
{
    // Default direction cosines stand for a header without an orientation.
    return image.DicomHeaderData().ImageOrientation != ThxDirectionCos();
}

TImagePlacement GetImagePlacement(const TIsobr &image)
{
    const TDicomHeaderData &header = image.DicomHeaderData();
    return {header.ImagePosition, header.ImageOrientation, image.ScaleX(),
            image.ScaleY(),       image.Width(),           image.Height()};
}

ThxPoint3D GetImageCenterPoint(const TIsobr &image)
{
    const TDicomHeaderData &header = image.DicomHeaderData();
    return PixelToPatientPoint(header.ImagePosition, header.ImageOrientation,
                               static_cast<float>(image.Width()) / 2, static_cast<float>(image.Height()) / 2,
                               image.ScaleX(), image.ScaleY());
}

int GetOverlayFontSize(int width, int height, int base, int divisor)
{
    // The shorter side decides: 512 by 400 with base 8 and divisor 50 gives 8 + 8 = 16. The
    // divisor must not be 0.
    return base + std::min(width, height) / divisor;
}

TRulerStep CalcRulerStep(int length)
{
    if (length <= 0)
        return {};
    // The unit aims at a fourteenth of the length, rounded to 1, 2, 5 or 10 times a power of ten.
    // Length 700 wants 50: power is 10, factor 5, so the unit is 50 and the result {100, 50, 200}.
    const std::int64_t wanted = length / 14;
    std::int64_t power = 1;
    while (power * 10 <= wanted)
        power *= 10;
    std::int64_t factor = 1;
    for (const std::int64_t next : {2, 5, 10}) {
        // The strict comparison keeps the smaller factor on a tie: for 35, both 20 and 50 are 15
        // away and 20 wins.
        if (std::abs(next * power - wanted) < std::abs(factor * power - wanted))
            factor = next;
    }
    const int unit = static_cast<int>(factor * power);
    if (factor == 5)
        return {2 * unit, unit, length / unit <= 6 ? unit : length / (2 * unit) <= 6 ? 2 * unit : 4 * unit};
    if (factor == 2)
        return {5 * unit, unit, length / unit <= 6 ? unit : 5 * unit};
    // Factors 1 and 10 both end here, as 10 is just 1 of the next power. Small widens until at
    // most 6 steps fit, or else takes its largest value: length 10 with unit 1 gives 2.
    return {5 * unit, unit, length / unit <= 6 ? unit : length / (2 * unit) <= 6 ? 2 * unit : 5 * unit};
}

namespace {

// The fourth byte of 32-bit pixels is no colour and stays.
template <class T>
void InterpolateRows(std::uint8_t *bits, std::int64_t rowBytes, int elements, int height, bool hasFourth)
{
    // Only odd rows are written and only even ones read, so working in place never averages a
    // result again. With 6 rows, rows 1 and 3 change; row 5 has no row after it and stays.
    for (int row = 1; row + 1 < height / 2 * 2; row += 2) {
        const T *before = reinterpret_cast<const T *>(bits + rowBytes * (row - 1));
        const T *after = reinterpret_cast<const T *>(bits + rowBytes * (row + 1));
        T *between = reinterpret_cast<T *>(bits + rowBytes * row);
        for (int i = 0; i < elements; ++i) {
            if (!hasFourth || i % 4 != 3)
                between[i] = static_cast<T>((before[i] + after[i]) / 2);
        }
    }
}

} // namespace

void InterpolateOddRows(std::uint8_t *bits, int width, int height, int bitCount, bool isSigned)
{
    const std::int64_t rowBytes = ScanLineBytes(width, bitCount);
    // Signedness matters for the mean: -2 and 2 give 0, but read as unsigned they are 65534 and 2
    // and would give 32768.
    if (bitCount == 16 && isSigned)
        InterpolateRows<std::int16_t>(bits, rowBytes, width, height, false);
    else if (bitCount == 16)
        InterpolateRows<std::uint16_t>(bits, rowBytes, width, height, false);
    else if (bitCount == 8 || bitCount == 24 || bitCount == 32)
        InterpolateRows<std::uint8_t>(bits, rowBytes, width * bitCount / 8, height, bitCount == 32);
}
