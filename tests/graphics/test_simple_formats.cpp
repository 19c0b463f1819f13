/*
 * Tests the PPM, PCX, DCX and TGA classes in both directions against ImageMagick, then the corners
 * of each format by hand-made bytes. NewDibGraphic and DibGraphicFormats supply the objects, so
 * the main tests run through the same table of formats for every kind. Cut and changed copies of
 * each foreign file are loaded as well, because a reader has to notice missing data by itself in
 * formats without checksums.
 */
#include "graphics/graphics_fixture.h"
#include "imaging/graphics/graphic_formats.h"
#include "imaging/graphics/pcx_graphic.h"
#include "imaging/graphics/ppm_graphic.h"
#include "imaging/graphics/tga_graphic.h"
#include "support/errors.h"

#include <QImage>

#include <algorithm>

namespace {

// The position lets a picture begin inside a longer stream. The bytes are not copied, so they must
// live until the call ends, which a temporary argument does.
template <class TGraphic>
void LoadBytes(TGraphic &graphic, const QByteArray &bytes, std::int64_t position = 0)
{
    TViewStream stream(
        {reinterpret_cast<const std::uint8_t *>(bytes.constData()), static_cast<std::size_t>(bytes.size())});
    stream.SetPosition(position);
    graphic.LoadFromStream(stream);
}

// Copies the whole content from its beginning, wherever the stream's position is.
QByteArray Bytes(const TMemoryStream &stream)
{
    return {reinterpret_cast<const char *>(stream.Bytes().data()),
            static_cast<qsizetype>(stream.Bytes().size())};
}

} // namespace

TEST_F(Graphics, ReadSimpleFormatsOfOthers)
{
    const QStringList plain = {"-compress", "none"}, grey = {"-colorspace", "gray"},
                      colors = {"-colors", "100", "-type", "palette"}, bits = {"-monochrome"},
                      rle = {"-compress", "rle"};
    // The suffix selects the writer, and "-compress none" makes it write the Netpbm files as text.
    // Grey TGA files are expected as 256 colours with a palette, while grey PGM files are expected
    // as ifGray256.
    const struct {
        const char *Name;
        QStringList Arguments;
        TImageFormat Format;
    } cases[] = {
        {"color.ppm", {}, ifTrueColor},
        {"color_text.ppm", plain, ifTrueColor},
        {"color4.ppm", {"-depth", "4"}, ifTrueColor},
        {"color16.ppm", {"-depth", "16"}, ifTrueColor},
        {"grey.pgm", grey, ifGray256},
        {"grey_text.pgm", grey + plain, ifGray256},
        {"grey4.pgm", grey + QStringList{"-depth", "4"}, ifGray256},
        {"grey16.pgm", grey + QStringList{"-depth", "16"}, ifGray256},
        {"bits.pbm", bits, ifBlackWhite},
        {"bits_text.pbm", bits + plain, ifBlackWhite},
        {"color.pcx", {}, ifTrueColor},
        {"alpha.pcx", {"-alpha", "on"}, ifTrueColor},
        {"colors.pcx", colors, ifColor256},
        {"color.dcx", {}, ifTrueColor},
        {"color.tga", {}, ifTrueColor},
        {"color_rle.tga", rle, ifTrueColor},
        {"alpha.tga", {"-alpha", "on"}, ifTrueColor},
        {"top.tga", {"-orient", "TopLeft"}, ifTrueColor},
        {"grey.tga", grey, ifColor256},
        {"grey_rle.tga", grey + rle, ifColor256},
        {"colors.tga", colors, ifColor256},
        {"colors_rle.tga", colors + rle, ifColor256},
    };
    for (const auto &item : cases) {
        SCOPED_TRACE(item.Name);
        const QString name = Made(item.Name, item.Arguments);
        const auto graphic = NewDibGraphic(name);
        TFileStream file(name, TFileMode::OpenRead);
        // Loading goes on with the same stream, so this check must leave the position where it
        // found it.
        EXPECT_TRUE(graphic->CanLoadFromStream(file));
        ASSERT_EQ(ErrorOf([&] { graphic->LoadFromStream(file); }), "");
        EXPECT_EQ(graphic->ImageFormat(), item.Format);
        // Deep samples may be rounded the other way.
        EXPECT_LE(WorstDifference(*graphic, Seen(name)), item.Arguments.contains("16") ? 1 : 0);
        // Cut off anywhere: an error, never a part of the picture. The last number of a
        // text may lose digits unseen, and its line feed.
        const QByteArray whole = FileBytes(name);
        const qsizetype spare = item.Arguments.contains("none") ? 4 : 1;
        // The steps grow with the length: each byte up to 20, but every 51st at 1000. Headers are
        // thus cut everywhere, and long files take little time.
        for (qsizetype length = 0; length <= whole.size() - spare; length += 1 + length / 20)
            EXPECT_NE(ErrorOf([&] { LoadBytes(*NewDibGraphic(name), whole.left(length)); }), "") << length;
        // The first 140 bytes take in the whole PCX header of 128 bytes, where a changed size or
        // depth does the most harm.
        for (qsizetype i = 0; i < std::min<qsizetype>(whole.size(), 140);
             ++i) { // no crash, no endless memory
            QByteArray changed = whole;
            changed[i] = static_cast<char>(changed[i] ^ 0x5B);
            ErrorOf([&] { LoadBytes(*NewDibGraphic(name), changed); });
        }
    }
}

TEST_F(Graphics, WriteSimpleFormatsForOthers)
{
    const QImage picture(Made("source.png", {}));
    // Every format is written in every pixel format. Mode matters to PPM alone; the other kinds
    // simply go through twice.
    for (const TDibGraphicFormat &kind : DibGraphicFormats())
        for (const TImageFormat format :
             {ifBlackWhite, ifGray16, ifGray256, ifColor16, ifColor256, ifTrueColor})
            for (const TPpmMode mode : {pmAscii, pmBinary}) {
                const QString name = Name("ours.") + QString(kind.Extension).toLower();
                SCOPED_TRACE(name.toStdString() + " " + std::to_string(format) + " " + std::to_string(mode));
                const auto graphic = kind.New();
                graphic->NewImage(37, 23, format, {}, 300, 150);
                // Takes the nearest colour the format has, so the picture in memory, not the
                // source, is the measure for what is written.
                for (int y = 0; y < 23; ++y)
                    for (int x = 0; x < 37; ++x)
                        graphic->SetRGB(x, y, {picture.pixel(x, y) & 0xFFFFFF});
                if (auto *ppm = dynamic_cast<TPpmGraphic *>(graphic.get()))
                    ppm->Mode = mode;
                // TGA has no pixels smaller than a byte, so these formats must be refused. There
                // is no file to compare then, hence the continue.
                if (dynamic_cast<TTgaGraphic *>(graphic.get()) && BitsPerPixel(format) < 8) {
                    EXPECT_EQ(ErrorOf([&] { Save(*graphic, name); }),
                              "TARGA image must be true color or 8 bit with palette");
                    continue;
                }
                Save(*graphic, name);
                // ImageMagick goes by the name, and does not know all of them.
                const QString type = dynamic_cast<TTgaGraphic *>(graphic.get())   ? "tga:"
                                     : dynamic_cast<TDcxGraphic *>(graphic.get()) ? "dcx:"
                                     : dynamic_cast<TPcxGraphic *>(graphic.get()) ? "pcx:"
                                                                                  : "ppm:";
                EXPECT_EQ(Seen(type + name), Pixels(*graphic));
                // A fresh object, so that nothing from the written one can hide a loss.
                const auto again = kind.New();
                Load(*again, name);
                EXPECT_EQ(Pixels(*again), Pixels(*graphic));
                // The resolution is checked for PCX objects only, with the vertical value 150,
                // which differs from the horizontal 300.
                if (dynamic_cast<TPcxGraphic *>(again.get())) {
                    EXPECT_EQ(again->YDotsPerInch(), 150);
                }
            }
}

TEST_F(Graphics, ReadNetpbmTexts)
{
    TPpmGraphic graphic;
    // A comment may end with a line feed or a carriage return. In P1 a 1 is black: the digits 010
    // and 110 give white, black, white and then black, black, white.
    LoadBytes(graphic, "P1 # bits\n3 # wide\r2\n0101 1 0"); // no blanks between the pixels
    EXPECT_EQ(Pixels(graphic), QByteArray::fromHex("ffffff000000ffffff000000000000ffffff"));
    LoadBytes(graphic, "P2 2 1 65535 300 7\n");
    EXPECT_EQ(graphic.GetPaletteIndex(0, 0), 44);
    EXPECT_EQ(graphic.Mode, pmAscii);
    // Among these are an unknown kind, a largest value of 0, a width beyond 32 bits, a height of 0
    // and a sample of 10 where 9 is the largest. The picture of 60000 x 60000 has a single byte of
    // data and must fail without filling the memory.
    for (const char *damaged : {"P7 1 1 1", "P2 1 1 0 0 ", "P2 99999999999 1 255 1", "P2 1 0 255 ",
                                "P6 60000 60000 255 x", "P1 1 1 2", "P2 1 1 255 256 ", "P5 1 1 9\n\x0A"})
        EXPECT_EQ(ErrorOf([&] { LoadBytes(graphic, damaged); }), "Not a valid PPM file") << damaged;
}

TEST_F(Graphics, ReadPcxFilesFromInsideOthers)
{
    TPcxGraphic graphic;
    // The resolutions 72 and 200 differ so that an exchange of them would be seen.
    graphic.NewImage(5, 4, ifColor16, {}, 72, 200);
    graphic.SetPaletteIndex(2, 1, 9);
    TMemoryStream stream;
    // Puts 500 foreign bytes in front of the picture. Places inside the file must therefore be
    // counted from where the picture begins, not from the start of the stream.
    stream.SetSize(500);
    stream.SetPosition(500);
    graphic.SaveToStream(stream);
    EXPECT_EQ(stream.Position(), 516);
    TPcxGraphic again;
    LoadBytes(again, Bytes(stream), 500);
    EXPECT_EQ(again.GetPaletteIndex(2, 1), 9);
    EXPECT_EQ(again.XDotsPerInch(), 72);
    EXPECT_EQ(again.YDotsPerInch(), 200);
}

TEST_F(Graphics, AddPagesToDcxFiles)
{
    TMemoryStream stream;
    TDcxGraphic page;
    page.NewImage(4, 4, ifGray256);
    // The page list of a DCX file has room for 1023 pictures. Each page gets its own number modulo
    // 256 as grey level, by which it can be known again.
    for (int i = 0; i < 1023; ++i) {
        page.Fill(MakeRgb(i % 256, i % 256, i % 256));
        page.AppendToStream(stream);
    }
    const std::int64_t size = stream.Size();
    EXPECT_EQ(ErrorOf([&] { page.AppendToStream(stream); }), "The DCX file header is full");
    // The refused page must not leave any bytes behind.
    EXPECT_EQ(stream.Size(), size);
    stream.SetPosition(0);
    EXPECT_EQ(page.GetImageCount(stream), 1023);
    // Pages count from 1, so this is the last one, filled with 1022 % 256 = 254. Both 0 and 1024
    // lie just outside.
    page.ImageToLoad = 1023;
    LoadBytes(page, Bytes(stream));
    EXPECT_EQ(RedOf(page.GetRGB(3, 3)), 1022 % 256);
    for (const int missing : {0, 1024}) {
        page.ImageToLoad = missing;
        EXPECT_EQ(ErrorOf([&] { LoadBytes(page, Bytes(stream)); }), "The DCX file header is not valid");
    }

    RunProgram("convert", {"-size", "9x9", "xc:red", "xc:blue", Name("two.dcx")});
    // ImageToLoad is still 1024 from the loop above, which no longer matters once all pages are
    // loaded.
    page.MultiLoad = true;
    Load(page, Name("two.dcx"));
    ASSERT_EQ(page.FrameCount(), 2);
    EXPECT_EQ(page.GetFrame(2).GetRGB(4, 4), MakeRgb(0, 0, 255));
}
