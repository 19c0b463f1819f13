/*
 * Saves the picture as a TIFF page, either as a new file or behind the pages already in a stream.
 * WritePage writes descriptive tags, then the format, then the rows; the format has to be complete
 * before the first row, because the library sizes scan lines and sets up its encoder from it. The
 * picture itself is not changed: rows are adapted in copies.
 */
#include "dicom/kit_messages.h"
#include "imaging/graphics/tiff_file.h"
#include "imaging/graphics/tiff_graphic.h"

#include <QDateTime>

#include <limits>

void TTiffGraphic::SaveToStream(TByteStream &stream)
{
    TTiffFile file(stream, "w");
    WritePage(file);
    // Called explicitly because the last data and the directory may be written only now, and the
    // destructor would not report a failure.
    file.Close();
}

void TTiffGraphic::AppendToStream(TByteStream &stream)
{
    // TTiffFile takes the current position as the beginning of the file, and appending has to find
    // the existing header there.
    stream.SetPosition(0);
    TTiffFile file(stream, stream.Size() == 0 ? "w" : "a");
    WritePage(file);
    file.Close();
}

void TTiffGraphic::WritePage(TTiffFile &file) const
{
    if (Empty())
        throw EPeloraError(MsgGraphicEmpty);
    TProgress progress(OnReadWriteProgress);
    WriteDescription(file);
    WriteFormat(file);
    WriteRows(file);
    progress.End();
}

void TTiffGraphic::WriteDescription(TTiffFile &file) const
{
    // A custom tag marked for writing goes out even when its text is empty, unlike the named texts
    // below.
    for (std::size_t i = 0; i < FCustomTags.size(); ++i)
        if (FCustomTags[i].Write)
            file.SetText(TTiffFile::FirstUserTag + static_cast<std::uint32_t>(i), FCustomTags[i].Value);
    for (const TTextTag &tag : TextTags)
        if (!(this->*tag.Text).empty())
            file.SetText(tag.Tag, this->*tag.Text);
    if (SoftwareTag.empty())
        file.SetText(TIFFTAG_SOFTWARE, "Pelora Library");
    if (DateTimeTag.empty())
        file.SetText(TIFFTAG_DATETIME,
                     QDateTime::currentDateTime().toString("yyyy:MM:dd HH:mm:ss").toStdString());
    file.SetField(TIFFTAG_RESOLUTIONUNIT, RESUNIT_INCH);
    file.SetFloatField(TIFFTAG_XRESOLUTION, XDotsPerInch());
    file.SetFloatField(TIFFTAG_YRESOLUTION, YDotsPerInch());
}

void TTiffGraphic::WriteFormat(TTiffFile &file) const
{
    // In the order of TTiffCompression. Both Group 3 kinds have the same constant and differ only
    // by the options tag set below.
    constexpr int tags[] = {COMPRESSION_NONE,      COMPRESSION_PACKBITS,  COMPRESSION_CCITTFAX3,
                            COMPRESSION_CCITTFAX3, COMPRESSION_CCITTFAX4, COMPRESSION_DEFLATE,
                            COMPRESSION_JPEG};
    file.SetField(TIFFTAG_IMAGEWIDTH, Width());
    file.SetField(TIFFTAG_IMAGELENGTH, Height());
    // Has to precede the Group 3 options and the JPEG quality: the library knows these tags only
    // once their codec is chosen.
    file.SetField(TIFFTAG_COMPRESSION, tags[FCompression]);
    if (FCompression == tcGroup3_1d || FCompression == tcGroup3_2d)
        file.SetField(TIFFTAG_GROUP3OPTIONS, FCompression == tcGroup3_2d ? GROUP3OPT_2DENCODING : 0);
    if (FCompression == tcJPEG && JpegQuality > 0)
        TIFFSetField(file.Handle(), TIFFTAG_JPEGQUALITY, JpegQuality);
    // JPEG works in blocks of 8 rows, so its strips have to be a multiple of that. Otherwise the
    // strip height is cut to the picture, which turns the default into one strip.
    file.SetField(TIFFTAG_ROWSPERSTRIP, FCompression == tcJPEG ? 8 : std::min(FRowsPerStrip, Height()));
    file.SetField(TIFFTAG_PLANARCONFIG, PLANARCONFIG_CONTIG);

    const auto set = [&](int bits, int samples, int photometric) {
        file.SetField(TIFFTAG_BITSPERSAMPLE, bits);
        file.SetField(TIFFTAG_SAMPLESPERPIXEL, samples);
        file.SetField(TIFFTAG_PHOTOMETRIC, photometric);
    };
    switch (ImageFormat()) {
    case ifBlackWhite:
        set(1, 1, IsFax() ? PHOTOMETRIC_MINISWHITE : PHOTOMETRIC_MINISBLACK);
        break;
    case ifGray16:
    case ifGray256:
        set(BitsPerPixel(ImageFormat()), 1, PHOTOMETRIC_MINISBLACK);
        break;
    case ifColor16:
    case ifColor256: {
        const int bits = BitsPerPixel(ImageFormat());
        set(bits, 1, PHOTOMETRIC_PALETTE);
        // The library reads as many entries as the bits allow, 16 or 256, from each array; those
        // beyond the palette stay black.
        std::vector<std::uint16_t> red(std::size_t{1} << bits), green(red), blue(red);
        for (std::size_t i = 0; i < Palette().size(); ++i) {
            // Times 257 spreads a byte over 16 bits: 255 becomes 65535 and 128 becomes 32896.
            // ReadColorMap turns these back into the same bytes.
            red[i] = static_cast<std::uint16_t>(RedOf(Palette()[i]) * 257);
            green[i] = static_cast<std::uint16_t>(GreenOf(Palette()[i]) * 257);
            blue[i] = static_cast<std::uint16_t>(BlueOf(Palette()[i]) * 257);
        }
        if (!TIFFSetField(file.Handle(), TIFFTAG_COLORMAP, red.data(), green.data(), blue.data()))
            file.Raise("TIFFSetColormap");
        break;
    }
    case ifTrueColor:
        set(8, 3, PHOTOMETRIC_RGB);
        break;
    case ifGray4096:
        throw EPeloraError(MsgInvalidImageFormat);
    }
}

void TTiffGraphic::WriteRows(TTiffFile &file) const
{
    for (int y = 0; y < Height(); ++y) {
        TByteBuffer line = TByteBuffer::CopyOf({GetScanLine(y), ScanLineSize()});
        // WriteFormat declares fax pages as white being 0, the reverse of the picture, so their
        // bits are turned to match.
        if (ImageFormat() == ifBlackWhite && IsFax()) {
            for (std::uint8_t &byte : line.Span())
                byte = static_cast<std::uint8_t>(~byte);
        } else if (ImageFormat() == ifTrueColor) {
            std::uint8_t *pixel = line.Data();
            for (int x = 0; x < Width(); ++x, pixel += 3)
                std::swap(pixel[0], pixel[2]);
        }
        if (TIFFWriteScanline(file.Handle(), line.Data(), static_cast<std::uint32_t>(y), 0) < 0)
            file.Raise("TIFFWriteScanLine");
    }
}
