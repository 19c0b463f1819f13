/*
 * Holds what a TIFF picture knows besides its pixels: compression, strip height and text tags,
 * together with the rules for changing them. NewImage picks a compression for the new format, and
 * SetCompression refuses one that the present format cannot have, so the format comes first.
 * LoadFromStreamEx lends the caller's list of 16 bit pages to the loading code through FPages16,
 * and frames created meanwhile share it.
 */
#include "imaging/graphics/tiff_graphic.h"

#include "dicom/kit_messages.h"
#include "imaging/graphics/tiff_file.h"

#include <algorithm>
#include <cstring>
#include <limits>

namespace {

// Higher than a picture can be; WriteFormat cuts it to the height, which gives a single strip.
constexpr int OneStrip = std::numeric_limits<int>::max();

const char *CompressionName(TTiffCompression compression)
{
    // Indexed by TTiffCompression, so the order has to follow the enum.
    constexpr const char *names[] = {
        "None", "Packbits", "CCITT Group 3, 1D", "CCITT Group 3, 2D", "CCITT Group 4", "ZLib", "JPEG"};
    return names[compression];
}

// The fax codings know only two levels, and JPEG needs samples of 8 bits, so it is refused for
// two-level, 4 bit and palette pictures.
bool IsAllowed(TTiffCompression compression, TImageFormat format)
{
    switch (format) {
    case ifBlackWhite:
        return compression != tcJPEG;
    case ifGray256:
    case ifTrueColor:
        return compression == tcNone || compression == tcPackbits || compression == tcZLib
               || compression == tcJPEG;
    case ifGray16:
    case ifColor16:
    case ifColor256:
        return compression == tcNone || compression == tcPackbits || compression == tcZLib;
    case ifGray4096:
        break;
    }
    return true;
}

} // namespace

// ReadTags and WriteDescription both walk this table, so a new row is loaded and saved without
// further code; the array length in the header has to grow with it.
const std::array<TTiffGraphic::TTextTag, 9> TTiffGraphic::TextTags{
    {{TIFFTAG_DOCUMENTNAME, &TTiffGraphic::DocumentNameTag},
     {TIFFTAG_IMAGEDESCRIPTION, &TTiffGraphic::ImageDescriptionTag},
     {TIFFTAG_MAKE, &TTiffGraphic::ScannerMakeTag},
     {TIFFTAG_MODEL, &TTiffGraphic::ScannerModelTag},
     {TIFFTAG_PAGENAME, &TTiffGraphic::PageNameTag},
     {TIFFTAG_SOFTWARE, &TTiffGraphic::SoftwareTag},
     {TIFFTAG_DATETIME, &TTiffGraphic::DateTimeTag},
     {TIFFTAG_ARTIST, &TTiffGraphic::ArtistTag},
     {TIFFTAG_HOSTCOMPUTER, &TTiffGraphic::HostComputerTag}}};

TTiffGraphic::TTiffGraphic() : FRowsPerStrip(OneStrip)
{
    static_assert(std::tuple_size_v<decltype(FCustomTags)> == TTiffFile::UserTagCount);
    // The first custom tag carries the text of AnnotationTag, so it is read and written without
    // being asked for.
    FCustomTags.front().Read = FCustomTags.front().Write = true;
}

std::unique_ptr<TDibGraphic> TTiffGraphic::NewOfSameClass() const
{
    auto frame = std::make_unique<TTiffGraphic>();
    // A frame made while LoadFromStreamEx runs adds its words to the same list.
    frame->FPages16 = FPages16;
    return frame;
}

void TTiffGraphic::NewImage(int width, int height, TImageFormat format, const TGraphicPalette &palette,
                            int xDotsPerInch, int yDotsPerInch)
{
    TDibGraphic::NewImage(width, height, format, palette, xDotsPerInch, yDotsPerInch);
    // Replaces a compression chosen earlier, so SetCompression has to come after NewImage.
    FCompression = format == ifBlackWhite ? tcGroup4 : tcPackbits;
}

void TTiffGraphic::SetCompression(TTiffCompression value)
{
    if (!IsAllowed(value, ImageFormat()))
        throw EPeloraError(QString::asprintf(MsgCompressionNotSupportedWith, CompressionName(value),
                                             ImageFormatName(ImageFormat()))
                               .toStdString());
    FCompression = value;
}

void TTiffGraphic::SetRowsPerStrip(int value)
{
    // 0 becomes 1 and 10000 becomes 4096. The default and the loading code set the field directly
    // and may go beyond this.
    FRowsPerStrip = std::clamp(value, 1, 4096);
}

bool TTiffGraphic::IsFax() const
{
    return FCompression == tcGroup3_1d || FCompression == tcGroup3_2d || FCompression == tcGroup4;
}

bool TTiffGraphic::CanLoadFromStream(TByteStream &stream) const
{
    char mark[4] = {};
    // The position is put back, so that the stream can be tested by others or loaded from the same
    // place.
    const std::int64_t start = stream.Position();
    stream.Read(mark, sizeof mark);
    stream.SetPosition(start);
    return std::memcmp(mark, "MM\0*", 4) == 0 || std::memcmp(mark, "II*\0", 4) == 0;
}

int TTiffGraphic::GetImageCount(TByteStream &stream) const
{
    const TTiffFile file(stream, "rm"); // m: without all of it in memory
    return static_cast<int>(TIFFNumberOfDirectories(file.Handle()));
}

void TTiffGraphic::LoadFromStreamEx(TByteStream &stream, TPages16 &pages)
{
    // Pages are added to the list, which is not emptied first. Pages that are not read as 16 bit
    // words add nothing, so an index in the list need not be a page number.
    FPages16 = &pages;
    try {
        LoadFromStream(stream);
    } catch (...) {
        // The list belongs to the caller, so the pointer may not outlive the call, even when
        // loading fails.
        FPages16 = nullptr;
        throw;
    }
    FPages16 = nullptr;
}
