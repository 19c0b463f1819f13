#include "image_model/image/isobr.h"

#include "dicom/dataset.h"
#include "image_model/geometry/thread_calculator.h"
#include "image_model/image/dicom_overlay.h"
#include "image_model/study/study_item.h"
#include "platform/files/byte_stream.h"

#include <algorithm>
#include <limits>
#include <stdexcept>
#include <type_traits>
#include <utility>

// The pixels of an image come and go with the number of those who need them.

namespace {

// Keeps the block that was dropped last. While somebody pages through large images, the
// system would take longer to hand out 40 new megabytes than to read them.
class TSpareBlock {
public:
    TByteBuffer Take(std::size_t size)
    {
        const std::scoped_lock lock(FMutex);
        return FBlock.Size() == size ? std::exchange(FBlock, {}) : TByteBuffer(size);
    }
    void Keep(TByteBuffer block)
    {
        const std::scoped_lock lock(FMutex);
        FBlock = std::move(block);
    }

private:
    std::mutex FMutex;
    TByteBuffer FBlock;
} SpareBlock;

// What the store lacks becomes 0.
void ReadPixels(const TPixelPlace &place, std::span<std::uint8_t> pixels)
{
    constexpr std::size_t pieceSize = 1 << 20;
    const auto pieces = static_cast<int>((pixels.size() + pieceSize - 1) / pieceSize);
    GlobalImageCalculator().StartCalcProc(
        [&](int first, int last) {
            const std::size_t begin = first * pieceSize,
                              end = std::min((last + 1) * pieceSize, pixels.size());
            if (begin >= end)
                return;
            const std::span<std::uint8_t> part = pixels.subspan(begin, end - begin);
            const std::size_t read =
                place.Store->ReadImagePixels(place.Position + static_cast<std::int64_t>(begin), part);
            std::ranges::fill(part.subspan(std::min(read, part.size())), std::uint8_t{0});
        },
        pieces);
}

} // namespace

int TIsobr::AddImgRef()
{
    const std::scoped_lock lock(FLock);
    if (FRefCountChache >= 0 && !Empty() && FDIB.Bits.Empty())
        ReloadPixels(); // raises before the reference counts
    return ++FRefCountChache;
}

int TIsobr::ReleaseImgRef()
{
    const std::scoped_lock lock(FLock);
    --FRefCountChache;
    if (FRefCountChache <= 0 && !FDIB.Bits.Empty())
        DropPixels();
    return FRefCountChache;
}

void TIsobr::ReplaceBits(TByteBuffer bits)
{
    const std::unique_lock bitsLock(FBitsLock);
    FDIB.Bits = std::move(bits);
}

void TIsobr::SetBits(TByteBuffer bits)
{
    const std::scoped_lock lock(FLock);
    if (bits.Size() != FDIB.Bits.Size())
        throw std::invalid_argument("The pixels of another layout");
    ReplaceBits(std::move(bits));
    PixelsChanged();
}

void TIsobr::ReloadPixels()
{
    const bool fromFilm = FKinoFile.CanShowFrames();
    if (!fromFilm && !FCurrPixels.Store)
        return;
    TByteBuffer bits = SpareBlock.Take(static_cast<std::size_t>(SizeIsobr()));
    if (fromFilm)
        std::ranges::fill(bits.Span(), std::uint8_t{0});
    else
        ReadPixels(FCurrPixels, bits.Span());
    ReplaceBits(std::move(bits));
    if (fromFilm) {
        try {
            MoveImageFrameFromKino(0);
        } catch (...) {
            ReplaceBits({}); // black is no frame
            throw;
        }
    }

    if (!FDicomOverlay)
        return;
    const TByteSpan plane = FDicomDataSet ? DicomOverlayBits(FDicomDataSet->Attributes()) : TByteSpan();
    const std::unique_lock bitsLock(FBitsLock);
    if (plane.empty())
        FDicomOverlay.reset();
    else
        FDicomOverlay->LoadFromBuff(plane);
}

void TIsobr::DropPixels()
{
    const std::unique_lock bitsLock(FBitsLock);
    SpareBlock.Keep(std::exchange(FDIB.Bits, {}));
    if (FDicomOverlay)
        FDicomOverlay->FreeBuffer();
}

void TIsobr::SetPixelPlace(TPixelPlace place)
{
    const std::scoped_lock lock(FLock);
    FCurrPixels = std::move(place);
}

std::int64_t TIsobr::PixelSlotSize() const
{
    return std::max(SizeIsobr(), ScanLineBytes(Height(), FDIB.BitCount) * Width());
}

void TIsobr::SavePixelsToTempStream()
{
    const std::scoped_lock lock(FLock);
    if (FIsKino || FDIB.Bits.Empty())
        return;
    if (!FProtocolData) {
        // There is no place for the changed pixels, and the old ones must not come back: the
        // reference that nobody releases keeps them in memory.
        if (FCurrPixels.Store)
            ++FRefCountChache;
        FCurrPixels = {};
        return;
    }
    const std::int64_t needed = PixelSlotSize();
    std::shared_ptr<TPixelStore> store = FProtocolData->PixelsTempStore();
    if (store != FTempPixels.Store || needed > FTempSlotSize) {
        FTempPixels = {std::move(store), -1};
        FTempSlotSize = needed;
    }
    FTempPixels.Position =
        FTempPixels.Store->SaveImagePixels(FTempPixels.Position, FDIB.Bits.Span(), FTempSlotSize);
    FCurrPixels = FTempPixels;
}

namespace {

// Row by row, both pictures bottom-up. `zero` stands for no difference, and for pixels beyond the mask.
// Differences are limited to what TResult holds: those of unsigned samples can have a sign.
template <class T, class TResult = T>
void SubtractRows(TIsobr &image, TIsobr &mask, int shiftX, int shiftY, T zero = 0)
{
    const int first = std::clamp(-shiftX, 0, image.Width());
    const int last = std::clamp(mask.Width() - shiftX, first, image.Width());
    for (int y = 0; y < image.Height(); ++y) {
        T *row = reinterpret_cast<T *>(image.BitsPtr() + std::ptrdiff_t{image.WidthByte()} * y);
        const int maskY = y + shiftY;
        if (maskY < 0 || maskY >= mask.Height()) {
            std::fill_n(row, image.Width(), zero);
            continue;
        }
        const T *maskRow =
            reinterpret_cast<const T *>(mask.BitsPtr() + std::ptrdiff_t{mask.WidthByte()} * maskY);
        using TLimits = std::numeric_limits<TResult>;
        std::fill_n(row, first, zero);
        for (int x = first; x < last; ++x)
            row[x] = static_cast<T>(
                std::clamp<int>(zero + row[x] - maskRow[x + shiftX], TLimits::min(), TLimits::max()));
        std::fill(row + last, row + image.Width(), zero);
    }
}

} // namespace

void TIsobr::SubstractImage(const IIsobr &mask, int shiftX, int shiftY)
{
    if (!mask)
        return;
    const TImgRef maskRef(*mask);
    const std::scoped_lock lock(FLock);
    const std::unique_lock bitsLock(FBitsLock);
    if (!BitsPtr() || !mask->BitsPtr() || BitCount() != mask->BitCount())
        return;
    PixelsChanged();
    shiftX = std::clamp(shiftX, -Width(), Width()); // as typed: it can be any number
    shiftY = std::clamp(shiftY, -Height(), Height());
    if (BitCount() == 8 && Width() == mask->Width() && Height() == mask->Height())
        SubtractRows<std::uint8_t>(*this, *mask, shiftX, shiftY, 128); // filled vessels are darker
    else if (IsGrey16() && FDicomHeaderData.PixelRepresentation)
        SubtractRows<std::uint16_t>(*this, *mask, shiftX, shiftY);
    else if (IsGrey16() && mask->FDicomHeaderData.PixelRepresentation)
        SubtractRows<std::uint16_t, std::int16_t>(*this, *mask, shiftX, shiftY);
    else if (IsGrey16())
        SubtractRows<std::int16_t>(*this, *mask, shiftX, shiftY);
}
