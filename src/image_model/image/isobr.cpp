/*
 * Builds, empties and links one image, and reads or writes its single pixels as modality values.
 * New layouts go through TakeLayout, which swaps in the buffer under FLock and then FBitsLock;
 * FreeIsobr takes the two in the same order. GetPixels and SetPixels both find their bytes with
 * GetLines and convert 16-bit grey in opposite directions. Links to the protocol, series and
 * reference image are swapped under FLock, while the counts kept by the series and the reference
 * image are adjusted after that lock is released.
 */
#include "image_model/image/isobr.h"

#include "dicom/dataset.h"
#include "image_model/image/dicom_overlay.h"
#include "image_model/study/study_item.h"
#include "imaging/film/play_video.h"
#include "measure/measuring_tools/measuring_tool_list.h"
#include "measure/overlays/image_overlay.h"
#include "measure/regions/ismer_lists.h"
#include "platform/rounding.h"

#include <algorithm>
#include <cstring>
#include <limits>

namespace {

// The colours of a picture's own table; 16 grey bits keep the palette they are shown with.
int GetDIBColorsUsed(int bitCount, bool grey16)
{
    switch (bitCount) {
    case 1:
        return 2;
    case 4:
        return 16;
    case 8:
        return 256;
    case 16:
        return grey16 ? 256 : 0;
    default:
        return 0;
    }
}

bool IsBitCount(int value)
{
    constexpr int known[] = {1, 4, 8, 16, 24, 32};
    return std::ranges::find(known, value) != std::end(known);
}

// Copies the two bytes, since a byte pointer need not be aligned for a 16-bit read. The bytes FF
// FF give 65535 unsigned and -1 signed.
int StoredValue(const std::uint8_t *pixel, bool isUnsigned)
{
    std::uint16_t word;
    std::memcpy(&word, pixel, sizeof word);
    return isUnsigned ? word : static_cast<std::int16_t>(word);
}

} // namespace

// The lists receive an image that is still being built, so shared_from_this does not work yet.
TIsobr::TIsobr()
    : FMeasuringToolList(std::make_unique<ThxMeasuringToolList>(*this)),
      FIsmerLists(std::make_unique<TIsmerLists>(*this)),
      FOverlayList(std::make_unique<TOverlayList>(*this))
{
}

TIsobr::~TIsobr()
{
    // FreeIsobr leaves the series link alone, so the destructor must drop it itself to keep the
    // series' image count right.
    TIsobr::FreeIsobr();
    SetSeries(nullptr);
}

bool TIsobr::CreateIsobrBuffer(int width, int height, int bitCount, bool grey16)
{
    return TakeLayout(width, height, bitCount, grey16, true);
}

bool TIsobr::TakeLayout(int width, int height, int bitCount, bool grey16, bool withPixels)
{
    if (width <= 0 || height <= 0 || !IsBitCount(bitCount))
        return false;
    const std::int64_t rowBytes = ScanLineBytes(width, bitCount);
    // Dividing the limit avoids forming the product: 50000 x 50000 at 8 bits has rows of 50000
    // bytes, above 2147483647 / 50000 = 42949, and is refused.
    if (rowBytes > std::numeric_limits<std::int32_t>::max() / height) // records hold sizes in 32 bits
        return false;
    // The new buffer is allocated before any lock is taken or field touched, so a failed
    // allocation leaves the old picture intact.
    TDIB dib{width,    height,
             bitCount, bitCount == 16 && grey16,
             {},       TByteBuffer(withPixels ? static_cast<std::size_t>(rowBytes * height) : 0)};
    dib.Colors.resize(static_cast<std::size_t>(GetDIBColorsUsed(bitCount, grey16)));

    const std::scoped_lock lock(FLock);
    const std::unique_lock bitsLock(FBitsLock);
    FDicomOverlay.reset();
    FDIB = std::move(dib);
    // The reference count starts over: 1 with pixels, 0 for a layout alone.
    FRefCountChache = withPixels;
    PixelsChanged();
    return true;
}

void TIsobr::ResizeBuffer(int width, int height)
{
    const std::scoped_lock lock(FLock);
    if (Empty())
        return;
    // Copied first, because CreateIsobrBuffer replaces FDIB along with its colour table.
    TRGBPalette colors = FDIB.Colors;
    if (!CreateIsobrBuffer(width, height, FDIB.BitCount, FDIB.Grey16))
        return;
    FDIB.Colors = std::move(colors);
    FModified = true;
}

void TIsobr::FreeIsobr()
{
    // Done before FLock is taken here, as it releases a reference on another image.
    SetRefImage(nullptr);
    const std::scoped_lock lock(FLock);
    {
        const std::unique_lock bitsLock(FBitsLock);
        FDicomOverlay.reset();
        FDIB = {};
    }
    FRefCountChache = 0;
    FCurrPixels = {};
    FLocalDBFile.reset();
    FreeKinoFile();
    FDicomDataSet.reset();
    FStoredPixels.reset();
    FDicomHeaderData = {};
    FDicomImageDataType = ditImage;
    FIsobrData = {};
    FIsobrDataID = {};
    FLut.clear();
    FPaletteCustom.clear();
    FImageProcessing.clear();
    FMeasuringToolList->Clear();
    FIsmerLists->Clear();
    FOverlayList->Clear();
    FUnreadProperties.clear();
    FMadeInstanceUID.clear();
    FExportedPixels.reset();
    FChangedObject = {};
    FLUTTableChanged = FDICOMHeaderChanged = false;
    FModified = FIsKino = FSummaKadrKino = FKinoLoaded = FTomoSyntesis = false;
    FScaleX = FScaleY = 1;
}

bool TIsobr::HasPalette() const
{
    return !Empty() && (FDIB.BitCount < 16 || IsGrey16()) && !FDIB.Colors.empty();
}

std::uint8_t *TIsobr::GetLines(int x, int y)
{
    if (FDIB.Bits.Empty() || x < 0 || y < 0 || x >= Width() || y >= Height())
        return nullptr;
    // Memory starts with the bottom row, so y = 0 of 100 rows is row 99. Below 8 bits this is the
    // byte holding the pixel: at 1 bit, x = 10 gives byte 1.
    return FDIB.Bits.Data() + std::ptrdiff_t{WidthByte()} * (Height() - 1 - y)
           + std::ptrdiff_t{x} * FDIB.BitCount / 8;
}

int TIsobr::GetPixels(int x, int y)
{
    const std::uint8_t *pixel = GetLines(x, y);
    if (!pixel)
        return 0;
    switch (FDIB.BitCount) {
    case 8:
        return *pixel;
    case 16: {
        if (!IsGrey16())
            return 0;
        const int value = StoredValue(pixel, FDicomHeaderData.PixelRepresentation);
        return AddLevels(RoundTo(FDicomHeaderData.RescaleSlope * value), FIsobrData.RescaleIntercept);
    }
    case 24:
    case 32:
        // Bytes 10, 20, 30 (hex) give 0x302010; the fourth byte of 32-bit pixels is ignored.
        return pixel[0] | pixel[1] << 8 | pixel[2] << 16;
    default:
        return 0;
    }
}

void TIsobr::SetPixels(int x, int y, int value)
{
    std::uint8_t *pixel = GetLines(x, y);
    if (!pixel || FDIB.BitCount < 8)
        return;
    if (IsGrey16()) {
        const double slope = FDicomHeaderData.RescaleSlope;
        // Turns a modality value back into a stored one: 24 with intercept -1000 and slope 2 is
        // stored as 512. The arithmetic is in double, so the subtraction cannot overflow int.
        value = RoundTo((double{1} * value - FIsobrData.RescaleIntercept) / (slope > 0 ? slope : 1));
    }
    std::memcpy(pixel, &value, static_cast<std::size_t>(FDIB.BitCount / 8));
    FModified = true;
    PixelsChanged();
}

void TIsobr::SetRescaleIntercept(int value)
{
    Change(FIsobrData.RescaleIntercept, value);
    // Stored samples stay, but 16-bit grey values from GetPixels include the intercept, so
    // measured densities are outdated.
    PixelsChanged();
}

void TIsobr::ChangeScale(double &scale, double value)
{
    const std::scoped_lock lock(FLock);
    if (scale == value)
        return;
    // HasOwnDepth is asked while the old scale still holds; TakeOwnDepth runs once the new one is
    // set.
    std::vector<TOblastj *> withOwnDepth;
    for (const auto &region : OblastjList())
        if (region->HasOwnDepth())
            withOwnDepth.push_back(region.get());
    if (value == 0)
        FScaleX = FScaleY = 1;
    else
        scale = value;
    for (TOblastj *region : withOwnDepth)
        region->TakeOwnDepth();
    ++FScaleChanges;
    FModified = true;
}

IProtocolItem TIsobr::Protocol() const
{
    const std::scoped_lock lock(FLock);
    return FProtocolData;
}

void TIsobr::SetProtocol(const IProtocolItem &value)
{
    // Declared before the lock, so it is destroyed after it: the previous protocol is let go
    // without FLock held.
    IProtocolItem old = value;
    const std::scoped_lock lock(FLock);
    FProtocolData.swap(old);
}

ISeriesItem TIsobr::Series() const
{
    const std::scoped_lock lock(FLock);
    return FSeriesData;
}

// The series list locks itself and looks at its images, so the counts change outside
// of this image's lock.
void TIsobr::SetSeries(const ISeriesItem &value)
{
    ISeriesItem old = value;
    {
        const std::scoped_lock lock(FLock);
        FSeriesData.swap(old);
    }
    // Setting the same series again must not change its count.
    if (old == value)
        return;
    if (value)
        value->IncIsobrCount();
    if (old)
        old->DecIsobrCount();
}

int TIsobr::SeriesID() const
{
    // The local copy keeps the series alive during the call, even if another thread replaces the
    // link.
    const ISeriesItem series = Series();
    return series ? series->SeriesID() : -1;
}

void TIsobr::SetMarker(const QString &value)
{
    const std::scoped_lock lock(FLock);
    FIsobrDataID.Marker = value;
    // Set even for an equal marker, unlike the setters that use Change.
    FModified = true;
}

void TIsobr::SetIsobrDBID(const TIsobrDBID &value)
{
    const std::scoped_lock lock(FLock);
    FIsobrDBID = value;
}

IIsobr TIsobr::RefImage() const
{
    const std::scoped_lock lock(FLock);
    return FRefImage;
}

void TIsobr::SetRefImage(const IIsobr &value)
{
    // The new reference is added before the old one is released. Setting the same image again
    // takes its count from 1 to 2 and back to 1, never to 0, where its pixels would be dropped.
    if (value)
        value->AddImgRef();
    IIsobr old = value;
    {
        const std::scoped_lock lock(FLock);
        FRefImage.swap(old);
    }
    if (old)
        old->ReleaseImgRef();
}
