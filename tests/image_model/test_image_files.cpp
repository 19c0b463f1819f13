/*
 * Checks that pictures come through unharmed when a TIsobr reads or writes BMP, JPEG, TIFF and raw
 * pixel files. ImageMagick's convert makes most of the input files and decodes the written ones,
 * so reader and writer are judged by another program and not by each other. The fixture brings
 * both sides to plain RGB bytes without row padding, and the tests compare these byte by byte. The
 * files of a test share one folder, where a file made later replaces an earlier one of the same
 * name.
 */
#include "support/errors.h"
#include "support/files.h"
#include "support/programs.h"
#include "support/study_images.h"

#include <QImage>
#include <QtEndian>

#include <sys/mman.h>
#include <unistd.h>

namespace {

class ImageFiles : public StudyImages {
protected:
    QString Name(const char *name) const { return Folder.filePath(name); }
    QString Made(const char *name, const QStringList &arguments, const QString &prefix = {}) const
    {
        // The fixed seed yields the same picture on each run. A 24-bit row of 37 pixels takes 111
        // bytes and is padded to 112 in a BMP, so a wrong row stride shows up as shifted colours.
        RunProgram("convert",
                   QStringList{"-size", "37x23", "-seed", "5", "plasma:red-blue", "-depth", "8"} + arguments
                       << prefix + Name(name));
        return Name(name);
    }
    QByteArray Seen(const QString &name) const
    {
        // Raw rgb output has neither header nor padding: 37 * 23 * 3 = 2553 bytes. Each call
        // overwrites the same file, which is why the bytes are handed back and not the name.
        RunProgram("convert", {name, "-depth", "8", "rgb:" + Name("seen")});
        return FileBytes(Name("seen"));
    }
    static QByteArray Shown(TIsobr &image)
    {
        const QImage picture = image.AssignToBitmap().convertToFormat(QImage::Format_RGB888);
        QByteArray pixels;
        // QImage aligns its rows to four bytes, so they are copied one at a time; a single copy
        // would bring in a padding byte behind each 111.
        for (int y = 0; y < picture.height(); ++y)
            pixels.append(reinterpret_cast<const char *>(picture.constScanLine(y)), picture.width() * 3);
        return pixels;
    }
    // Equal sizes are required first, which also keeps the index inside b. Without the casts a
    // signed char would put 0x7F and 0x80 255 apart instead of 1. A failed assertion leaves only
    // this helper, and the calling test goes on.
    static void ExpectNear(const QByteArray &a, const QByteArray &b, int tolerance)
    {
        ASSERT_EQ(a.size(), b.size());
        for (qsizetype i = 0; i < a.size(); ++i)
            ASSERT_NEAR(static_cast<std::uint8_t>(a[i]), static_cast<std::uint8_t>(b[i]), tolerance) << i;
    }
    void Write(const char *name, const QByteArray &bytes) const
    {
        QFile file(Name(name));
        file.open(QIODevice::WriteOnly);
        file.write(bytes);
    }
};

} // namespace

TEST_F(ImageFiles, OfOthersComeInRight)
{
    const struct {
        const char *Name;
        QStringList Arguments;
        int BitCount;
        QString Prefix = {};
    } cases[] = {
        {"a.bmp", {"-type", "truecolor"}, 24, "bmp3:"},
        {"b.bmp", {"-alpha", "on"}, 32},
        {"c.BMP", {"-colorspace", "gray", "-colors", "90", "-type", "palette"}, 8, "bmp3:"},
        {"d.bmp", {"-colors", "200", "-type", "palette"}, 24, "bmp3:"},
        {"e.bmp", {"-colors", "12", "-type", "palette"}, 4, "bmp3:"},
        {"f.bmp", {"-monochrome"}, 1, "bmp3:"},
        {"g.bmp", {"-define", "bmp:subtype=RGB555"}, 24},
        {"a.jpg", {}, 24},
        {"b.jpeg", {"-colorspace", "gray"}, 8},
        {"a.tif", {}, 24},
        {"b.tiff", {"-colorspace", "gray"}, 24},
    };
    for (const auto &item : cases) {
        SCOPED_TRACE(item.Name);
        const QString name = Made(item.Name, item.Arguments, item.Prefix);
        TIsobr image;
        image.LoadFromFile(name);
        EXPECT_EQ(image.BitCount(), item.BitCount);
        // Only pictures of 8 bits and more are held to a window width of 255; for 1 and 4 bits the
        // comparison is true whatever the width.
        EXPECT_EQ(image.WindowWidth(), item.BitCount < 8 ? image.WindowWidth() : 255);
        EXPECT_FALSE(image.Modified());
        ExpectNear(Shown(image), Seen(name), 1);

        // and go out so that others see the same
        for (const char *out : {"out.bmp", "out.tif", "out.jpeg"}) {
            SCOPED_TRACE(out);
            image.SaveToFile(Name(out));
            // BMP and TIFF lose nothing and must match exactly. JPEG is lossy, so single bytes may
            // be off by as much as 110.
            ExpectNear(Seen(Name(out)), Shown(image), QByteArray(out) == "out.jpeg" ? 110 : 0);
        }
    }
    // The file is the one written by the last case; identify estimates the quality from its
    // tables.
    EXPECT_EQ(RunProgram("identify", {"-format", "%Q", Name("out.jpeg")}), "90");
}

TEST_F(ImageFiles, KeepSixteenBitsOfGreyInBitmaps)
{
    const QString name = Made("grey.bmp", {"-define", "bmp:subtype=RGB565"});
    TIsobr image;
    image.LoadFromFile(name);
    ASSERT_TRUE(image.IsGrey16());
    const QByteArray file = FileBytes(name);
    // A 16-bit row takes 74 bytes, padded to 76, so the pixels are the last 76 * 23 bytes. BMP
    // stores the bottom row first, hence the first sample belongs to row 22, low byte in front.
    EXPECT_EQ(image.GetPixels(0, 22), static_cast<std::uint8_t>(file[file.size() - 76 * 23])
                                          | static_cast<std::uint8_t>(file[file.size() - 76 * 23 + 1]) << 8);
}

TEST_F(ImageFiles, KeepTheGreysOfDeepTiffFiles)
{
    // Both polarities have to give the same greys as ImageMagick reads, so an inverted file must
    // not come out inverted.
    for (const char *white : {"max", "min"}) {
        SCOPED_TRACE(white);
        const QString name =
            Made("xray.tif", {"-colorspace", "gray", "-depth", "16", "-evaluate", "divide", "16", "-define",
                              QString("quantum:polarity=%1-is-white").arg(white)});
        RunProgram("convert", {name, "-depth", "16", "-endian", "lsb", "gray:" + Name("words")});
        const QByteArray words = FileBytes(Name("words"));
        TIsobr image;
        image.LoadFromFile(name);
        ASSERT_TRUE(image.IsGrey16());
        for (int y = 0; y < 23; ++y)
            for (int x = 0; x < 37; ++x)
                ASSERT_EQ(image.GetPixels(x, y), qFromLittleEndian<quint16>(words.data() + 2 * (37 * y + x)));
        // Dividing by 16 leaves samples of at most about 65535 / 16 = 4096, and the window has to
        // follow these and not the full 16-bit range.
        EXPECT_LT(image.WindowWidth(), 4096);
    }
}

// As TIFF files have them: where the next page of memory is nobody's, the program would end.
TEST_F(ImageFiles, ReadNothingBehindRowsWithoutPadding)
{
    constexpr int width = 37, height = 2, rowBytes = 2 * width;
    const long page = sysconf(_SC_PAGESIZE);
    void *const pages = mmap(nullptr, 2 * page, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    ASSERT_NE(pages, MAP_FAILED);
    // The second page is made unreadable and the picture ends exactly where it begins. Rows are 74
    // bytes, so a reader that rounds them up to 76 would touch the forbidden page on the last row.
    uchar *const end = static_cast<uchar *>(pages) + page;
    ASSERT_EQ(mprotect(end, page, PROT_NONE), 0);
    // This is the high byte of the last little-endian sample. The low byte is 0 as in all fresh
    // anonymous memory, so the pixel reads 3 * 256 = 768.
    end[-1] = 3;
    TIsobr image;
    image.AssignFromBitmap({end - height * rowBytes, width, height, rowBytes, QImage::Format_Grayscale16});
    EXPECT_EQ(image.GetPixels(width - 1, height - 1), 3 << 8);
    munmap(pages, 2 * page);
}

TEST_F(ImageFiles, ShowDeepPicturesThroughTheirWindow)
{
    const IIsobr image = MakeImage(nullptr, *MakeSlice(1, 37, 23, -200));
    image->SetWindowCenter(-1024);
    image->SetWindowWidth(300);
    image->SetTipPalette(tpInvers); // as MONOCHROME1 pictures have it
    image->SetPaletteIsobr(PaletteOf(image->IsobrData()));
    for (const char *out : {"out.bmp", "out.tif"}) {
        image->SaveToFile(Name(out));
        const QByteArray seen = Seen(Name(out));
        EXPECT_EQ(seen, Shown(*image)) << out;
        EXPECT_EQ(static_cast<std::uint8_t>(seen[0]), 255) << out;
        // Three bytes per pixel, so this is pixel 200: column 15 of row 5.
        EXPECT_EQ(static_cast<std::uint8_t>(seen[200 * 3]), 255 - 127) << out;
    }
    EXPECT_TRUE(image->IsGrey16());
    // The inverted picture shows 255 here, so the conversion applies the window but leaves the
    // inversion out of the pixels.
    EXPECT_EQ(image->ConvertTo8BitByWindow()->GetPixels(0, 0), 0);
}

TEST_F(ImageFiles, StayWhenTheNewOneFails)
{
    const QString name = Made("a.bmp", {});
    const QByteArray before = FileBytes(name);
    TIsobr empty;
    EXPECT_NE(ErrorOf([&] { empty.SaveToFile(name); }), "");
    EXPECT_EQ(FileBytes(name), before);

    const IIsobr image = MakeImage(nullptr, *MakeSlice(1));
    Write("a.png", "old");
    EXPECT_EQ(ErrorOf([&] { image->SaveToFile(Name("a.png")); }), "Неизвестный формат файла изображения.");
    EXPECT_EQ(FileBytes(Name("a.png")), "old");
    for (const char *full : {"bmp", "jpg", "tif"}) { // writing there always meets a full disk
        const QString link = Name("full.") + full;
        QFile::link("/dev/full", link);
        EXPECT_NE(ErrorOf([&] {
                      // The stream is used directly because SaveToFile would pick the path by
                      // itself. Buffered bytes may reach the device only on Flush, so that call
                      // has to stay inside the lambda for its error to be caught.
                      TFileStream file(link, TFileMode::OpenReadWrite);
                      if (QString(full) == "bmp")
                          image->SaveToStream(file);
                      else if (QString(full) == "jpg")
                          image->SaveToStreamJPG(file);
                      else
                          image->SaveToStreamTIF(file);
                      file.Flush();
                  }),
                  "")
            << full;
    }
}

TEST_F(ImageFiles, ThatAreDamagedLeaveNoPicture)
{
    for (const char *name : {"a.bmp", "b.jpg", "c.tif"}) {
        const QByteArray whole = FileBytes(Made(name, {"-compress", "none"}));
        // An empty file, one that ends inside the headers (a BMP's second header starts at byte
        // 14), and one cut in the middle.
        for (const qsizetype length : {qsizetype{0}, qsizetype{20}, whole.size() / 2}) {
            Write(name, whole.left(length));
            TIsobr image;
            EXPECT_TRUE(ErrorOf([&] {
                            image.LoadFromFile(Name(name));
                        }).starts_with("Ошибка чтения изображения из потока.\r\n"))
                << name << ' ' << length;
            EXPECT_TRUE(image.Empty());
        }
    }
    QByteArray wide = FileBytes(Made("a.bmp", {}));
    // Both are little-endian 32-bit fields, set here to 2147483647, so the size computed from them
    // must not overflow into something that looks small enough.
    for (const int place : {18, 22}) // width and height
        wide.replace(place, 4, "\xFF\xFF\xFF\x7F");
    Write("a.bmp", wide);
    TIsobr image;
    EXPECT_THROW(image.LoadFromFile(Name("a.bmp")), std::runtime_error);
}

TEST_F(ImageFiles, OfRawPixelsHaveADescription)
{
    // The description is found although its name differs in case from the picture's. Key names
    // vary in case and spacing too, and the pixel spacing has a decimal comma.
    Write("Scan.INI", "[Raw Image Header]\r\nimage width=3\r\nImage Height = 2\r\n"
                      "[Image Info]\r\nBits Allocated=12\r\nPixel Spacing=0,2\r\n");
    // Eight bytes precede the pixels and the description does not mention them. The pixels are 3 *
    // 2 * 2 = 12 bytes, little-endian, with the top row first; fromHex skips the blank.
    Write("scan.icr", QByteArray("header..") + QByteArray::fromHex("010002000300 040005000600"));
    TIsobr image;
    image.LoadFromFile(Name("scan.icr"));
    EXPECT_TRUE(image.IsGrey16());
    EXPECT_EQ(image.ScaleX(), 0.2);
    EXPECT_EQ(image.GetPixels(0, 0), 1);
    EXPECT_EQ(image.GetPixels(2, 1), 6);
    // Now width and height are missing. The failed load must also drop the picture that the same
    // object held before.
    Write("Scan.INI", "[Image Info]\nBits Allocated=12\n");
    EXPECT_NE(ErrorOf([&] { image.LoadFromFile(Name("scan.icr")); }), "");
    EXPECT_TRUE(image.Empty());
}
