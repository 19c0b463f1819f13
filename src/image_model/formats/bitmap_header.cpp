#include "image_model/formats/bitmap_header.h"

namespace {

constexpr std::uint32_t Grey16Compression = 3;

struct TStored {
    std::uint32_t Size = TBitmapHeader::Length;
    std::int32_t Width, Height;
    std::uint16_t Planes, BitCount;
    std::uint32_t Compression;
    std::int32_t SizeImage, XPelsPerMeter = 1, YPelsPerMeter = 1, ColorsUsed, ColorsImportant;
};
static_assert(sizeof(TStored) == TBitmapHeader::Length);

} // namespace

void TBitmapHeader::LoadFromStream(TByteStream &stream)
{
    TStored stored;
    stream.ReadExactly(&stored, sizeof stored);
    *this = {stored.Width,
             stored.Height,
             stored.Planes,
             stored.BitCount,
             stored.Compression == Grey16Compression,
             stored.SizeImage,
             stored.ColorsUsed};
}

void TBitmapHeader::SaveToStream(TByteStream &stream) const
{
    const TStored stored{.Width = Width,
                         .Height = Height,
                         .Planes = Planes,
                         .BitCount = BitCount,
                         .Compression = Grey16 ? Grey16Compression : 0,
                         .SizeImage = SizeImage,
                         .ColorsUsed = ColorsUsed,
                         .ColorsImportant = ColorsUsed};
    stream.Write(&stored, sizeof stored);
}
