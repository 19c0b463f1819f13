/*
 * Tests the bitmap class and its TIFF and JPEG descendants. Foreign files made by ImageMagick are
 * read and compared with ImageMagick's own view; files of ours are written, examined by outside
 * tools and read again. Damaged and unsupported files must end in an error text, which ErrorOf
 * returns, or an empty string if nothing was raised. Most comparisons go through Pixels and Seen
 * of the fixture, so they hold whatever the inner format is.
 */
#include "graphics/graphics_fixture.h"
#include "imaging/graphics/graphic_error.h"
#include "imaging/graphics/image_transform.h"
#include "imaging/graphics/jpeg_graphic.h"
#include "imaging/graphics/tiff_graphic.h"
#include "support/errors.h"

#include <QImage>

#include <gtest/gtest.h>

namespace {

// Sixteen different colours unlike the built-in ones. Red runs from 0 to 15 * 17 = 255.
TGraphicPalette SixteenReds()
{
    TGraphicPalette palette;
    for (int i = 0; i < 16; ++i)
        palette.push_back(MakeRgb(i * 17, 255 - i, 3));
    return palette;
}

} // namespace

TEST_F(Graphics, FindTheNearestColour)
{
    TDibGraphic graphic;
    graphic.NewImage(5, 2, ifColor16);
    graphic.SetRGB(3, 1, MakeRgb(254, 0, 0));
    // The colour 254, 0, 0 is not in the palette; the nearest entry, pure red, has the index 4.
    EXPECT_EQ(graphic.GetPaletteIndex(3, 1), 4);
    EXPECT_EQ(graphic.GetPaletteIndex(2, 1), 0);
    // Two pixels share a byte, the left one in the upper half. Pixels 2 and 3 hold 0 and 4, which
    // gives 0x04.
    EXPECT_EQ(graphic.GetScanLine(1)[1], 0x04);
    // Rows lie bottom up, so the upper row has the higher address. Five pixels of 4 bits need 3
    // bytes, filled up to a multiple of 4.
    EXPECT_EQ(graphic.GetScanLine(0) - graphic.GetScanLine(1), 4);
    EXPECT_EQ(BuiltInPalette(ifColor256)[84], MakeRgb(255, 182, 255));
    EXPECT_EQ(BuiltInPalette(ifColor256)[97], MakeRgb(182, 255, 199));
    // 2^40 pixels overflow a 32-bit product. The size must be refused before the old picture is
    // given up, which the next line checks.
    EXPECT_NE(ErrorOf([&] { graphic.NewImage(1 << 20, 1 << 20, ifTrueColor); }), "");
    EXPECT_FALSE(graphic.Empty());
}

TEST_F(Graphics, TurnNegativeAndBack)
{
    for (const TImageFormat format : {ifBlackWhite, ifGray256, ifColor16, ifTrueColor}) {
        TDibGraphic graphic;
        graphic.NewImage(9, 3, format);
        graphic.SetRGB(1, 1, MakeRgb(255, 255, 255));
        const QByteArray before = Pixels(graphic);
        TNegativeTransform().Apply(graphic);
        // A negative turns each part v into 255 - v, the same as inverting its bits. This must
        // hold for the colours seen, whether the format keeps them in pixels or in a palette.
        QByteArray expected = before;
        for (char &byte : expected)
            byte = static_cast<char>(~byte);
        EXPECT_EQ(Pixels(graphic), expected) << format;
        TNegativeTransform().Apply(graphic);
        EXPECT_EQ(Pixels(graphic), before) << format;
    }
}

TEST_F(Graphics, ReadForeignTiffFiles)
{
    // Format is what the file becomes in memory, not what it holds: 16-bit samples come down to 8
    // bits, and grey with alpha becomes true colour. Tolerance is 0 for lossless files, 1 where
    // deep samples are rounded and 40 for JPEG data.
    const struct {
        const char *Name;
        QStringList Arguments;
        TImageFormat Format;
        int Tolerance = 0;
    } cases[] = {
        {"rgb", {"-compress", "none"}, ifTrueColor},
        {"zip", {"-compress", "zip"}, ifTrueColor},
        {"rle", {"-compress", "rle", "-endian", "msb"}, ifTrueColor},
        {"planes", {"-interlace", "plane"}, ifTrueColor},
        {"tiles", {"-define", "tiff:tile-geometry=16x16"}, ifTrueColor},
        {"jpeg", {"-compress", "jpeg", "-quality", "95"}, ifTrueColor, 40},
        {"deep", {"-depth", "16"}, ifTrueColor, 1},
        {"grey", {"-colorspace", "gray"}, ifGray256},
        {"greyalpha", {"-colorspace", "gray", "-alpha", "on"}, ifTrueColor},
        {"whitezero", {"-colorspace", "gray", "-define", "quantum:polarity=min-is-white"}, ifGray256},
        {"whitezerojpeg",
         {"-colorspace", "gray", "-define", "quantum:polarity=min-is-white", "-compress", "jpeg"},
         ifGray256,
         40},
        {"grey16", {"-colorspace", "gray", "-depth", "16"}, ifGray256, 1},
        {"colors", {"-colors", "100", "-type", "palette"}, ifColor256},
        {"fax", {"-monochrome", "-compress", "group4"}, ifBlackWhite},
        {"fax3", {"-monochrome", "-compress", "fax"}, ifBlackWhite},
        {"bits", {"-monochrome", "-depth", "1", "-compress", "none"}, ifBlackWhite},
    };
    for (const auto &item : cases) {
        SCOPED_TRACE(item.Name);
        const QString name = Made((std::string(item.Name) + ".tif").c_str(), item.Arguments);
        TTiffGraphic graphic;
        // Stops the test at the first unreadable file, as the checks below need a picture.
        ASSERT_EQ(ErrorOf([&] { Load(graphic, name); }), "");
        EXPECT_EQ(graphic.ImageFormat(), item.Format);
        EXPECT_LE(WorstDifference(graphic, Seen(name)), item.Tolerance);
    }
    // LZW data must be refused with a clear text, not shown as a wrong picture.
    EXPECT_EQ(ErrorOf([&] {
                  TTiffGraphic graphic;
                  Load(graphic, Made("lzw.tif", {"-compress", "lzw"}));
              }),
              "LZW compression not supported");
}

TEST_F(Graphics, HandOverTheWordsOfDeepTiffPages)
{
    const QString name = Made("deep.tif", {"-colorspace", "gray", "-depth", "16"});
    // Writes the same samples as bare 16-bit words, low byte first, which is how they lie in
    // memory on a little-endian machine.
    RunProgram("convert", {name, "-depth", "16", "-endian", "lsb", "gray:" + Name("words")});
    TTiffGraphic graphic;
    TTiffGraphic::TPages16 pages;
    TFileStream file(name, TFileMode::OpenRead);
    // The pages keep all 16 bits of each sample, which the 8-bit picture cannot show.
    graphic.LoadFromStreamEx(file, pages);
    ASSERT_EQ(pages.size(), 1u);
    const QByteArray read(reinterpret_cast<const char *>(pages[0].data()),
                          static_cast<qsizetype>(pages[0].size() * 2));
    EXPECT_EQ(read, FileBytes(Name("words")));
}

TEST_F(Graphics, WriteTiffFilesForOthers)
{
    // Told is the text by which tiffinfo names the compression. It is the same for both kinds of
    // Group 3, so only the Compression check after reading tells them apart.
    const struct {
        TImageFormat Format;
        TTiffCompression Compression;
        const char *Told;
    } cases[] = {{ifBlackWhite, tcGroup4, "CCITT Group 4"},
                 {ifBlackWhite, tcGroup3_2d, "CCITT Group 3"},
                 {ifBlackWhite, tcGroup3_1d, "CCITT Group 3"},
                 {ifGray16, tcPackbits, "PackBits"},
                 {ifGray256, tcZLib, "Deflate"},
                 {ifColor16, tcNone, "None"},
                 {ifColor256, tcPackbits, "PackBits"},
                 {ifTrueColor, tcPackbits, "PackBits"}};
    const QImage picture(Made("source.png", {}));
    for (const auto &item : cases) {
        SCOPED_TRACE(item.Told);
        TTiffGraphic graphic;
        // The 16-colour picture gets its own palette, so the test fails if the file does not carry
        // it. The two resolutions differ so that an exchange of them would show.
        graphic.NewImage(37, 23, item.Format, item.Format == ifColor16 ? SixteenReds() : TGraphicPalette(),
                         300, 150);
        // The mask takes off the alpha byte that QImage keeps on top. In formats with few colours
        // SetRGB takes the nearest one, so the results are compared with graphic and not with the
        // source.
        for (int y = 0; y < 23; ++y)
            for (int x = 0; x < 37; ++x)
                graphic.SetRGB(x, y, {picture.pixel(x, y) & 0xFFFFFF});
        // Comes after NewImage because the choice is checked against the current pixel format, as
        // the end of this test shows.
        graphic.SetCompression(item.Compression);
        graphic.AnnotationTag() = "Note";
        Save(graphic, Name("ours.tif"));
        const QByteArray told = RunProgram("tiffinfo", {Name("ours.tif")});
        EXPECT_TRUE(told.contains(item.Told)) << told.constData();
        EXPECT_TRUE(told.contains("Resolution: 300, 150 pixels/inch")) << told.constData();
        const QByteArray seen = Seen(Name("ours.tif"));
        EXPECT_EQ(seen, Pixels(graphic));
        TTiffGraphic again;
        Load(again, Name("ours.tif"));
        EXPECT_EQ(Pixels(again), seen);
        EXPECT_EQ(again.Compression(), item.Compression);
        EXPECT_EQ(again.AnnotationTag(), "Note");
        EXPECT_EQ(again.XDotsPerInch(), 300);
    }
    TTiffGraphic graphic;
    graphic.NewImage(2, 2, ifColor256);
    // The refusal comes when the compression is set, not later when the file is saved.
    EXPECT_EQ(ErrorOf([&] { graphic.SetCompression(tcJPEG); }),
              "JPEG compression not supported with 256 color images");
}

TEST_F(Graphics, AddPagesToTiffFiles)
{
    TMemoryStream stream;
    for (const int level : {10, 20, 30}) {
        TTiffGraphic page;
        page.NewImage(4, 4, ifGray256);
        page.Fill(MakeRgb(level, level, level));
        // The first page goes into an empty stream and so starts the file; the next ones join it.
        page.AppendToStream(stream);
    }
    stream.SetPosition(0);
    TTiffGraphic pages;
    // Has to be set before loading for all the pages to be kept.
    pages.MultiLoad = true;
    pages.LoadFromStream(stream);
    EXPECT_EQ(pages.FrameCount(), 3);
    EXPECT_EQ(RedOf(pages.GetRGB(0, 0)), 10);
    // Frames count from 1, so 3 is the last one and 0 does not exist. After loading, the first is
    // current.
    pages.SetCurrentFrame(3);
    EXPECT_EQ(RedOf(pages.GetRGB(0, 0)), 30);
    EXPECT_EQ(ErrorOf([&] { pages.SetCurrentFrame(0); }), "Frame 0 does not exist");
}

TEST_F(Graphics, RaiseForDamagedTiffFiles)
{
    const QByteArray whole = FileBytes(Made("whole.tif", {"-compress", "none"}));
    const auto load = [](QByteArray bytes) {
        // The stream only looks at the bytes; the parameter keeps them alive until loading is
        // over.
        TViewStream stream({reinterpret_cast<const std::uint8_t *>(bytes.constData()),
                            static_cast<std::size_t>(bytes.size())});
        TTiffGraphic graphic;
        graphic.LoadFromStream(stream);
    };
    EXPECT_EQ(ErrorOf([&] { load(whole); }), "");
    // Cut off, or with any one byte of its directory changed: an error or a picture, no crash.
    for (qsizetype length = 0; length < 23 * 37 * 3; length += 101)
        EXPECT_NE(ErrorOf([&] { load(whole.left(length)); }), "") << length;
    // The directory stands behind the pixels here, within the last 400 bytes. The exclusive or
    // always changes the byte, and the result is ignored since a picture and an error are both
    // allowed.
    for (qsizetype i = whole.size() - 400; i < whole.size(); ++i) {
        QByteArray changed = whole;
        changed[i] = static_cast<char>(changed[i] ^ 0x41);
        ErrorOf([&] { load(changed); });
    }
}

TEST_F(Graphics, ReadAndWriteJpegFiles)
{
    const QString grey =
        Made("grey.jpg", {"-colorspace", "gray", "-units", "PixelsPerCentimeter", "-density", "118"});
    TJpegGraphic graphic;
    Load(graphic, grey);
    EXPECT_EQ(graphic.ImageFormat(), ifGray256);
    // The file states 118 pixels per centimetre: 118 * 2.54 = 299.7, rounded to 300.
    EXPECT_EQ(graphic.XDotsPerInch(), 300);
    // No tolerance is needed although JPEG loses detail, as both sides decode the same file.
    EXPECT_EQ(Pixels(graphic), Seen(grey));

    // Phones put a film behind the picture, in which any bytes can stand.
    const QByteArray whole = FileBytes(grey), film("ftypmp42\xFF\xDA film");
    const auto write = [this](const QByteArray &bytes) {
        QFile file(Name("phone.jpg"));
        file.open(QIODevice::WriteOnly);
        file.write(bytes);
    };
    write(whole + film);
    Load(graphic, Name("phone.jpg"));
    EXPECT_EQ(Pixels(graphic), Seen(grey));
    // Removes the two bytes of the end marker. The film must then not be taken for the rest of the
    // picture.
    write(whole.left(whole.size() - 2) + film);
    EXPECT_NE(ErrorOf([&] { Load(graphic, Name("phone.jpg")); }), "");
    // Brings back a whole picture after the failed load, for the saving below.
    Load(graphic, grey);

    Save(graphic, Name("ours.jpg"));
    // Without any setting the quality is 80. The picture stays grey and keeps its resolution.
    EXPECT_EQ(RunProgram("identify", {"-format", "%[channels] %Q %x", Name("ours.jpg")}).simplified(),
              "gray 80 300");

    // Four samples per pixel, as in CMYK, are refused instead of being shown in wrong colours.
    EXPECT_EQ(ErrorOf([&] {
                  Load(graphic, Made("cmyk.jpg", {"-colorspace", "cmyk"}));
              }),
              "Invalid number of samples, 4");
    graphic.NewImage(4, 4, ifColor16);
    EXPECT_EQ(ErrorOf([&] { Save(graphic, Name("no.jpg")); }), "JPEG image must be gray scale or true color");
}
