/*
 * Loads one page of a TIFF into the picture. SingleLoadFromStream opens the file, lets TPage
 * choose from the page's tags a picture format and one of three ways to read the pixels, creates
 * the picture and then fills it. Common layouts in strips are read as scan lines; the rest goes
 * through the library's conversion to RGBA. Pages that store white as 0 are turned at the end,
 * unless the library has done so. A failed library call leaves through TTiffFile::Raise.
 */
#include "dicom/kit_messages.h"
#include "imaging/graphics/image_transform.h"
#include "imaging/graphics/tiff_file.h"
#include "imaging/graphics/tiff_graphic.h"
#include "platform/rounding.h"

#include <algorithm>
#include <cstring>
#include <limits>

namespace {

// Rows copies scan lines apart from the order of colours, Words shows the high bytes of 16 bit
// grey, and RGBA takes decoded pixels from the library one by one.
enum class TReading { Rows, Words, RGBA };

constexpr int MostRowsPerStrip = std::numeric_limits<int>::max();

int DotsPerInch(const TTiffFile &file, std::uint32_t tag)
{
    // 100 dots per centimetre become 254 per inch. A missing resolution gives 0, and a missing
    // unit counts as inches. The clamp comes before the rounding, so a huge value ends as 65535
    // and a negative one as 0.
    const float value = file.GetField<float>(tag, 0);
    const bool inCentimetres =
        file.GetField<std::uint16_t>(TIFFTAG_RESOLUTIONUNIT, RESUNIT_INCH) == RESUNIT_CENTIMETER;
    constexpr double most = 65535;
    return RoundTo(std::clamp(inCentimetres ? value * 2.54 : value, 0.0, most));
}

TGraphicPalette ReadColorMap(const TTiffFile &file, int bits)
{
    const std::uint16_t *red = nullptr, *green = nullptr, *blue = nullptr;
    if (!TIFFGetField(file.Handle(), TIFFTAG_COLORMAP, &red, &green, &blue))
        return {};
    const std::size_t count = std::size_t{1} << bits;
    const auto isDeep = [count](const std::uint16_t *map) {
        return std::any_of(map, map + count, [](std::uint16_t value) { return value >= 256; });
    };
    // Colour maps are meant to hold 16 bit levels, yet some files hold bytes. If no value reaches
    // 256 the levels are taken as they are; otherwise 65535 becomes 255 and 32896 becomes 128. The
    // three maps are judged together, so that a dark channel is not scaled differently from the
    // others.
    const bool deep = isDeep(red) || isDeep(green) || isDeep(blue);
    const auto level = [deep](std::uint16_t value) { return deep ? value * 255 / 65535 : value; };
    TGraphicPalette palette;
    for (std::size_t i = 0; i < count; ++i)
        palette.push_back(MakeRgb(level(red[i]), level(green[i]), level(blue[i])));
    return palette;
}

// Several library values share one result: the CCITT run-length kinds count as tcGroup3_1d and
// both Deflate tags as tcZLib, so saving may write another tag than the one read. What cannot be
// mapped raises while TPage is built, before SingleLoadFromStream calls NewImage.
TTiffCompression CompressionOf(const TTiffFile &file)
{
    switch (const int tag = file.GetField<std::uint16_t>(TIFFTAG_COMPRESSION, COMPRESSION_NONE); tag) {
    case COMPRESSION_NONE:
        return tcNone;
    case COMPRESSION_CCITTRLE:
    case COMPRESSION_CCITTRLEW:
        return tcGroup3_1d;
    case COMPRESSION_CCITTFAX3:
        return file.GetField<std::uint32_t>(TIFFTAG_GROUP3OPTIONS, 0) & GROUP3OPT_2DENCODING ? tcGroup3_2d
                                                                                             : tcGroup3_1d;
    case COMPRESSION_CCITTFAX4:
        return tcGroup4;
    case COMPRESSION_JPEG:
        return tcJPEG;
    case COMPRESSION_PACKBITS:
        return tcPackbits;
    case COMPRESSION_DEFLATE:
    case COMPRESSION_ADOBE_DEFLATE:
        return tcZLib;
    case COMPRESSION_LZW:
        throw EPeloraError(MsgLzwNotSupported);
    default:
        throw ETiffError(QString::asprintf(MsgUnsupportedCompressionTag, tag).toStdString());
    }
}

} // namespace

// The decisions about one page, taken from the file's current directory. The defaults are the
// fallback: a layout that the constructor does not recognise is read through RGBA into a true
// colour picture.
struct TTiffGraphic::TPage {
    explicit TPage(const TTiffFile &file);

    int Width, Height, Bits;
    TTiffCompression Compression;
    TReading Reading = TReading::RGBA;
    TImageFormat Format = ifTrueColor;
    TGraphicPalette Palette;
    // Set when 0 is white in the rows as read, while the picture has 0 as black.
    bool Negate = false;
};

TTiffGraphic::TPage::TPage(const TTiffFile &file)
    : Width(static_cast<int>(file.GetField<std::uint32_t>(TIFFTAG_IMAGEWIDTH, 0))),
      Height(static_cast<int>(file.GetField<std::uint32_t>(TIFFTAG_IMAGELENGTH, 0))),
      Bits(file.GetField<std::uint16_t>(TIFFTAG_BITSPERSAMPLE, 0)),
      Compression(CompressionOf(file))
{
    const bool isFax = Compression == tcGroup3_1d || Compression == tcGroup3_2d || Compression == tcGroup4;
    // Fax pages may leave the bits out, as their coding implies one bit per pixel; the line after
    // the check fills that in.
    if (Bits == 0 && !isFax)
        throw ETiffError("Bits per sample not specified");
    Bits = std::max(Bits, 1);
    const int samples = file.GetField<std::uint16_t>(TIFFTAG_SAMPLESPERPIXEL, 1);
    // Fax machines write black on white, whatever the file says.
    const int photometric = isFax ? PHOTOMETRIC_MINISWHITE
                                  : file.GetField<std::uint16_t>(TIFFTAG_PHOTOMETRIC, PHOTOMETRIC_MINISWHITE);
    const bool isGrey = photometric == PHOTOMETRIC_MINISWHITE || photometric == PHOTOMETRIC_MINISBLACK;
    // Only strips with the samples of a pixel side by side can be read by scan line here. Tiles
    // and separate planes cannot, and JPEG is left to the library, which also converts its
    // colours.
    const bool isPlain =
        Compression != tcJPEG && !TIFFIsTiled(file.Handle())
        && file.GetField<std::uint16_t>(TIFFTAG_PLANARCONFIG, PLANARCONFIG_CONTIG) == PLANARCONFIG_CONTIG;

    if (samples == 1 && isGrey) {
        // For example, 1 bit gives ifBlackWhite read by rows, 16 bits ifGray256 read by words, and
        // 2 bits ifGray256 read through RGBA, because no picture format here has that depth.
        Format = Bits == 1 ? ifBlackWhite : Bits == 4 ? ifGray16 : ifGray256;
        if (isPlain && (Bits == 1 || Bits == 4 || Bits == 8))
            Reading = TReading::Rows;
        else if (isPlain && Bits == 16)
            Reading = TReading::Words;
        // The library's own conversion has turned them already.
        Negate = photometric == PHOTOMETRIC_MINISWHITE && Reading != TReading::RGBA;
    } else if (samples == 1 && photometric == PHOTOMETRIC_PALETTE && Bits <= 8) {
        // 2 bits give ifColor16 with a palette of four colours. Such rows are packed more tightly
        // than those of the picture, so they go through RGBA.
        Format = Bits <= 4 ? ifColor16 : ifColor256;
        Palette = ReadColorMap(file, Bits);
        if (isPlain && (Bits == 4 || Bits == 8))
            Reading = TReading::Rows;
    } else if (isPlain && photometric == PHOTOMETRIC_RGB && samples == 3 && Bits == 8) {
        Reading = TReading::Rows;
    }
}

void TTiffGraphic::SingleLoadFromStream(TByteStream &stream, int imageToLoad)
{
    TProgress progress(OnReadWriteProgress);
    TTiffFile file(stream, "rc"); // c: strips as they are
    // Pages count from 1 and directories from 0: page 3 is directory 2.
    if (imageToLoad < 1 || !TIFFSetDirectory(file.Handle(), static_cast<tdir_t>(imageToLoad - 1)))
        file.Raise("TIFFSetDirectory");
    const TPage page(file);
    NewImage(page.Width, page.Height, page.Format, page.Palette, DotsPerInch(file, TIFFTAG_XRESOLUTION),
             DotsPerInch(file, TIFFTAG_YRESOLUTION));
    ReadTags(file);
    // After NewImage, which sets a compression of its own and the format that the check needs. A
    // page whose compression does not suit its format, such as JPEG with a palette, raises here
    // before its pixels are read.
    SetCompression(page.Compression);
    const auto rows = file.GetField<std::uint32_t>(TIFFTAG_ROWSPERSTRIP, MostRowsPerStrip);
    if (rows == 0)
        file.Raise("TIFFReadScanLine");
    // The highest 32 bit value means one strip for the whole page and becomes the height. The
    // field is set directly, because SetRowsPerStrip would cut it to 4096.
    FRowsPerStrip = rows == std::numeric_limits<std::uint32_t>::max()
                        ? Height()
                        : static_cast<int>(std::min<std::uint32_t>(rows, MostRowsPerStrip));
    switch (page.Reading) {
    case TReading::Rows:
        ReadRows(file, page);
        break;
    case TReading::Words:
        ReadWords(file);
        break;
    case TReading::RGBA:
        ReadRGBA(file);
        break;
    }
    // The words have to be turned along with the picture: 0x1234 becomes 0xEDCB, and its shown
    // byte 0x12 becomes 0xED. The last entry of the list is the page that ReadWords has just
    // added.
    if (page.Negate) {
        TNegativeTransform().Apply(*this);
        if (FPages16 && page.Reading == TReading::Words)
            for (std::uint16_t &word : FPages16->back())
                word = static_cast<std::uint16_t>(~word);
    }
    progress.End();
}

void TTiffGraphic::ReadTags(TTiffFile &file)
{
    // Tags that are not wanted are emptied, so that no text of an earlier load remains.
    for (std::size_t i = 0; i < FCustomTags.size(); ++i)
        FCustomTags[i].Value = FCustomTags[i].Read
                                   ? file.GetText(TTiffFile::FirstUserTag + static_cast<std::uint32_t>(i))
                                   : std::string();
    for (const TTextTag &tag : TextTags)
        this->*tag.Text = file.GetText(tag.Tag);
}

void TTiffGraphic::ReadRows(TTiffFile &file, const TPage &page)
{
    TByteBuffer line(static_cast<std::size_t>(std::max<tmsize_t>(TIFFScanlineSize(file.Handle()), 0)));
    if (line.Empty())
        file.Raise("TIFFReadScanLine");
    // The two lengths may differ, for instance by padding; the shorter one keeps the copy within
    // both buffers.
    const std::size_t size = std::min(line.Size(), ScanLineSize());
    // From top to bottom, since packed strips cannot be read in an arbitrary order.
    for (int y = 0; y < Height(); ++y) {
        if (TIFFReadScanline(file.Handle(), line.Data(), static_cast<std::uint32_t>(y), 0) < 0)
            file.Raise("TIFFReadScanLine");
        std::uint8_t *target = GetScanLine(y);
        std::memcpy(target, line.Data(), size);
        // TIFF has red first, the picture blue first.
        if (page.Format == ifTrueColor)
            for (int x = 0; x < Width(); ++x, target += 3)
                std::swap(target[0], target[2]);
    }
}

void TTiffGraphic::ReadWords(TTiffFile &file)
{
    const auto width = static_cast<std::size_t>(Width());
    // The library writes a full scan line whatever the width says, and the loop below reads width
    // words, so the buffer has room for the larger of the two.
    std::vector<std::uint16_t> line(std::max(
        width, static_cast<std::size_t>(std::max<tmsize_t>(TIFFScanlineSize(file.Handle()), 0)) / 2));
    std::vector<std::uint16_t> words;
    for (int y = 0; y < Height(); ++y) {
        if (TIFFReadScanline(file.Handle(), line.data(), static_cast<std::uint32_t>(y), 0) < 0)
            file.Raise("TIFFReadScanLine");
        std::uint8_t *target = GetScanLine(y);
        // 0xABCD shows as 0xAB. The low byte survives only in the words collected for FPages16.
        for (std::size_t x = 0; x < width; ++x)
            target[x] = static_cast<std::uint8_t>(line[x] >> 8);
        if (FPages16)
            words.insert(words.end(), line.begin(), line.begin() + static_cast<std::ptrdiff_t>(width));
    }
    // Added only when the last row has been read, so a page that fails midway leaves no partial
    // entry.
    if (FPages16)
        FPages16->push_back(std::move(words));
}

void TTiffGraphic::ReadRGBA(TTiffFile &file)
{
    const auto width = static_cast<std::size_t>(Width());
    // Left uninitialised because the library fills it, and with stopOnError a decoding error ends
    // the load instead of leaving gaps.
    const auto raster =
        std::make_unique_for_overwrite<std::uint32_t[]>(width * static_cast<std::size_t>(Height()));
    constexpr int stopOnError = 1;
    if (!TIFFReadRGBAImage(file.Handle(), static_cast<std::uint32_t>(Width()),
                           static_cast<std::uint32_t>(Height()), raster.get(), stopOnError))
        file.Raise("TIFFReadRGBAImage");
    for (int y = 0; y < Height(); ++y) { // its first row is the bottom one
        // With a height of 10, row 0 of the picture comes from row 9 of the raster.
        const std::uint32_t *line = raster.get() + width * static_cast<std::size_t>(Height() - 1 - y);
        for (int x = 0; x < Width(); ++x)
            SetRGB(x, y, MakeRgb(TIFFGetR(line[x]), TIFFGetG(line[x]), TIFFGetB(line[x])));
    }
}
