/*
 * Turns the packed overlay bits of a DICOM image into a mask of one byte a pixel. Load checks the
 * attributes first and creates the object only for a usable plane, then has LoadFromBuff unpack
 * the bits into a buffer that the overlay owns.
 */
#include "image_model/image/dicom_overlay.h"

#include "dicom/element_list.h"
#include "platform/text/byte_text.h"

#include <algorithm>
#include <limits>

namespace {

constexpr std::uint16_t OverlayGroup = 0x6000;
constexpr std::uint8_t DrawnPixel = 128;
constexpr std::int64_t MaxPixels = std::numeric_limits<std::int32_t>::max(); // as for frames

// Rows and columns of the origin count from 1.
int OriginOf(const TDicomAttributes &attributes, int index)
{
    const TDicomAttribute *origin = attributes.GetItem(OverlayGroup, 0x0050);
    // A missing origin gives 0, just as a stored 1 does.
    return origin && index < origin->GetCount() ? origin->GetAsInteger(index) - 1 : 0;
}

} // namespace

TByteSpan DicomOverlayBits(const TDicomAttributes &attributes)
{
    const TDicomAttribute *data = attributes.GetItem(OverlayGroup, 0x3000);
    const TOBStream *bytes = data ? data->GetOBData(0) : nullptr;
    return bytes ? bytes->Span() : TByteSpan();
}

std::unique_ptr<ThxDicomOverlay> ThxDicomOverlay::Load(const TDicomAttributes &attributes)
{
    const bool isGraphics = TrimControlChars(attributes.GetString(OverlayGroup, 0x0040)) == "G"
                            && attributes.getInteger(OverlayGroup, 0x0100) == 1;
    const int rows = attributes.getInteger(OverlayGroup, 0x0010);
    const int columns = attributes.getInteger(OverlayGroup, 0x0011);
    const TByteSpan bits = DicomOverlayBits(attributes);
    // The product is taken in 64 bits, as 65535 by 65535 would overflow an int.
    if (!isGraphics || rows <= 0 || columns <= 0 || std::int64_t{rows} * columns > MaxPixels || bits.empty())
        return nullptr;
    // The origin holds the row first, so item 1 becomes X and item 0 becomes Y.
    auto overlay =
        std::make_unique<ThxDicomOverlay>(columns, rows, OriginOf(attributes, 1), OriginOf(attributes, 0));
    overlay->LoadFromBuff(bits);
    return overlay;
}

void ThxDicomOverlay::LoadFromBuff(TByteSpan bits)
{
    const std::size_t width = static_cast<std::size_t>(FWidth), height = static_cast<std::size_t>(FHeight);
    TByteBuffer mask = TByteBuffer::Zeroed(width * height);
    const std::size_t count = std::min(width * height, bits.size() * 8);
    for (std::size_t n = 0; n < count; ++n) {
        // In a plane 4 wide and 3 high, n = 10 is bit 2 of byte 1; it lies in row 2, column 2, and
        // goes to (3 - 1 - 2) * 4 + 2 = 2 in the bottom-up mask.
        if (bits[n / 8] >> n % 8 & 1)
            mask.Data()[(height - 1 - n / width) * width + n % width] = DrawnPixel;
    }
    FBuffer = std::move(mask);
}
