/*
 * Turns photometric names into codec codes and finds a JPEG stream's sample precision by hopping
 * from marker to marker, without decoding anything.
 */
#include "imaging/codecs/jpeg_codec.h"

#include <algorithm>
#include <array>

namespace {

// The position is the code, so the order must match TPhotometricCode from 0 to 7.
constexpr std::array<std::string_view, 8> Photometrics = {
    "MONOCHROME1", "MONOCHROME2", "RGB", "ARGB", "YBR_FULL_422", "YBR_PARTIAL_422", "YBR_FULL", "CMYK"};

bool IsFrameHeader(int marker)
{
    return marker >= 0xFFC0 && marker <= 0xFFCF && marker != 0xFFC4 && marker != 0xFFC8 && marker != 0xFFCC;
}

bool HasLength(int marker)
{
    return marker == 0xFFC4 || marker == 0xFFC8 || marker == 0xFFCC || (marker >= 0xFFDA && marker <= 0xFFFE);
}

bool StandsAlone(int marker)
{
    return (marker >= 0xFFD0 && marker <= 0xFFD9) || marker == 0xFF01
           || (marker >= 0xFF03 && marker <= 0xFFBF);
}

} // namespace

int PhotometricToIndex(std::string_view photometric)
{
    const auto found = std::find(Photometrics.begin(), Photometrics.end(), photometric);
    return found == Photometrics.end() ? pcMonochrome1 : static_cast<int>(found - Photometrics.begin());
}

int ScanJpegPrecision(TByteSpan data)
{
    std::size_t i = 0;
    while (i + 4 < data.size()) {
        const int marker = data[i] << 8 | data[i + 1];
        // Marker and length take two bytes each, so the precision is the byte at i + 4. The length
        // counts itself but not the marker: 0x001F moves on by 33.
        if (IsFrameHeader(marker))
            return data[i + 4];
        if (HasLength(marker))
            i += 2 + (data[i + 2] << 8 | data[i + 3]);
        else if (StandsAlone(marker))
            i += 2;
        else
            break;
    }
    return 0;
}
