/*
 * Turns the 40 stored bytes of a bitmap header into TBitmapHeader and back, by way of a structure
 * laid out as they are. Loading from a stream goes through LoadFromBytes, so both ways of loading
 * give the same result.
 */
#include "image_model/formats/bitmap_header.h"

#include <cstring>

namespace {

// Any other value loads as not grey, and is saved again as 0.
constexpr std::uint32_t Grey16Compression = 3;

struct TStored {
    std::uint32_t Size = TBitmapHeader::Length;
    std::int32_t Width, Height;
    std::uint16_t Planes, BitCount;
    std::uint32_t Compression;
    std::int32_t SizeImage, XPelsPerMeter = 1, YPelsPerMeter = 1, ColorsUsed, ColorsImportant;
};
// The structure goes to the stream as raw memory, so padding or a new field would shift what
// readers find.
static_assert(sizeof(TStored) == TBitmapHeader::Length);

} // namespace

void TBitmapHeader::LoadFromStream(TByteStream &stream)
{
    char bytes[Length];
    stream.ReadExactly(bytes, sizeof bytes);
    LoadFromBytes(bytes);
}

void TBitmapHeader::LoadFromBytes(const void *bytes)
{
    TStored stored;
    // Copied, because the bytes may start at an address that is not aligned for 32-bit fields.
    std::memcpy(&stored, bytes, sizeof stored);
    *this = {stored.Width,
             stored.Height,
             stored.Planes,
             stored.BitCount,
             stored.Compression == Grey16Compression,
             stored.SizeImage,
             stored.ColorsUsed,
             stored.XPelsPerMeter,
             stored.YPelsPerMeter};
}

void TBitmapHeader::SaveToStream(TByteStream &stream) const
{
    // The size comes from the default of the field, and the count of important colours repeats
    // that of used ones.
    const TStored stored{.Width = Width,
                         .Height = Height,
                         .Planes = Planes,
                         .BitCount = BitCount,
                         .Compression = Grey16 ? Grey16Compression : 0,
                         .SizeImage = SizeImage,
                         .XPelsPerMeter = XPelsPerMeter,
                         .YPelsPerMeter = YPelsPerMeter,
                         .ColorsUsed = ColorsUsed,
                         .ColorsImportant = ColorsUsed};
    stream.Write(&stored, sizeof stored);
}
