/*
 * Checks the pictures that images are drawn into: 24 bits for print, 32 bits for the screen and 16
 * bits for printers. One group of tests draws made and real files and compares them pixel by pixel
 * with what DCMTK's dcmj2pnm draws from the same file, within a tolerance for each case. The
 * others build tiny images whose result can be worked out by hand, and cover windows, aspect
 * ratio, turning, overlays, filters, palettes and the modes that need a second image. Where grey
 * pictures are compared, the foreign program is given our window, so that the drawing is compared
 * and not the choice of a window.
 */
#include "test_images.h"

#include "imaging/bitmap16.h"
#include "support/programs.h"

#include <QImage>
#include <QTemporaryDir>

#include <gtest/gtest.h>

#include <cmath>
#include <functional>

namespace {

// The largest and the mean difference of any colour channel.
std::pair<int, double> Difference(const QImage &a, const QImage &b)
{
    // A foreign picture that could not be made loads as a null QImage and is noticed here. The
    // loops go over the common part, so unequal sizes never read outside a picture.
    EXPECT_EQ(a.size(), b.size());
    int largest = 0;
    double sum = 0;
    for (int y = 0; y < std::min(a.height(), b.height()); ++y) {
        for (int x = 0; x < std::min(a.width(), b.width()); ++x) {
            const QRgb p = a.pixel(x, y), q = b.pixel(x, y);
            for (const int difference : {qRed(p) - qRed(q), qGreen(p) - qGreen(q), qBlue(p) - qBlue(q)}) {
                largest = std::max(largest, std::abs(difference));
                sum += std::abs(difference);
            }
        }
    }
    return {largest, sum / (3.0 * a.width() * a.height())};
}

QImage ForeignPicture(const QString &file, const QStringList &options)
{
    // The folder is deleted on return; the QImage has read the whole file into memory by then.
    const QTemporaryDir folder;
    RunProgram("dcmj2pnm", QStringList(options) << file << folder.filePath("picture.ppm"));
    return QImage(folder.filePath("picture.ppm"));
}

QStringList WindowOf(const TDicomImage &image)
{
    // dcmj2pnm's option for a window takes the centre first and then the width.
    return {"+Ww", QString::number(image.WindowCenter()), QString::number(image.WindowWidth())};
}

constexpr int Width = 60, Height = 40;

// A soft picture that reaches all of a range of samples.
TBytes Slope(int from, int to, int bytesPerSample, int samplesPerPixel = 1)
{
    TBytes bytes;
    for (int i = 0; i < Width * Height * samplesPerPixel; ++i) {
        // Samples of one pixel follow each other, which is planar configuration 0. The channel
        // number shifts the sine, so the channels differ and a swap of them would be seen.
        const int pixel = i / samplesPerPixel, x = pixel % Width, y = pixel / Width;
        const double wave = std::sin(x / 9.0 + i % samplesPerPixel) * std::cos(y / 7.0) / 2 + 0.5;
        const int sample = from + static_cast<int>(wave * (to - from));
        // The low byte goes first, and negative samples come out in two's complement: -1500 is
        // 0xFA24 and gives 0x24, 0xFA.
        for (int b = 0; b < bytesPerSample; ++b)
            bytes.push_back(static_cast<std::uint8_t>(sample >> 8 * b));
    }
    return bytes;
}

void AddPalette(TTestImage &image)
{
    // The descriptor says 200 entries, the first for stored value 20, of 16 bits. They cover 20 to
    // 219, so a slope from 0 to 255 also tests the values on both sides, which take the first or
    // the last entry.
    for (std::uint16_t channel = 0; channel < 3; ++channel) {
        TDicomAttribute &descriptor = image.Attributes.Add(0x0028, 0x1101 + channel);
        TBytes words;
        for (int i = 0; i < 200; ++i) {
            words.push_back(0);
            // The colour sits in the high byte of each little-endian word. Blue wraps at 256, for
            // example 37 * 7 = 259 gives 3, so neighbouring entries differ strongly.
            words.push_back(static_cast<std::uint8_t>(channel == 0 ? i : channel == 1 ? 255 - i : i * 7));
        }
        for (int i = 0; i < 3; ++i)
            descriptor.SetAsInteger(i, std::array{200, 20, 16}[i]);
        image.Attributes.Add(0x0028, 0x1201 + channel).AddOBData(TByteBuffer::CopyOf(words));
    }
}

struct TRenderCase {
    const char *Name;
    int Bits;
    TBytes Pixels;
    std::function<void(TTestImage &)> Describe;
    int Largest = 1; // we cut fractions off, the other program rounds
};

// Describe sets what the constructor of the test image does not know: sign, rescaling, window and
// photometric interpretation. It must agree with the bytes that Slope made, as with three samples
// per pixel for the colour cases.
const TRenderCase RenderCases[] = {
    {"Grey8", 8, Slope(0, 255, 1), [](TTestImage &i) { i.Set(0x1050, "100").Set(0x1051, "150"); }, 2},
    {"Signed16", 16, Slope(-1500, 3000, 2),
     [](TTestImage &i) {
         // 0x0103 makes the samples signed. Rescaling by 2 * x - 24 turns -1500 to 3000 into -3024
         // to 5976.
         i.Set(0x0103, 1).Set(0x1050, "300").Set(0x1051, "1500").Set(0x1052, "-24").Set(0x1053, "2");
     }},
    {"Unsigned16", 16, Slope(0, 65535, 2),
     [](TTestImage &i) {
         // The rescaled values run from -1024 to 64511 and fit neither a signed nor an unsigned
         // 16-bit number.
         i.Set(0x1050, "30000").Set(0x1051, "50000").Set(0x1052, "-1024").Set(0x1053, "1");
     }},
    {"Inverse", 16, Slope(0, 4095, 2),
     [](TTestImage &i) { i.Set(0x0004, "MONOCHROME1").Set(0x1050, "2000").Set(0x1051, "3000"); }, 2},
    {"Palette", 8, Slope(0, 255, 1),
     [](TTestImage &i) {
         i.Set(0x0004, "PALETTE COLOR");
         AddPalette(i);
     }},
    {"Colour", 8, Slope(0, 255, 1, 3),
     [](TTestImage &i) { i.Set(0x0002, 3).Set(0x0004, "RGB").Set(0x0006, 0); }},
    {"Ybr", 8, Slope(60, 190, 1, 3),
     [](TTestImage &i) { i.Set(0x0002, 3).Set(0x0004, "YBR_FULL").Set(0x0006, 0); }, 2},
};

// Carries the parameter for TEST_P alone. The plain TEST cases below share the name but do not use
// this class; the parameterised ones run as All/Rendering, so the two do not clash.
class Rendering : public testing::TestWithParam<TRenderCase> {};

// GoogleTest finds this by its name and namespace; otherwise it would print the bytes of the
// structure when a case fails.
void PrintTo(const TRenderCase &test, std::ostream *out)
{
    *out << test.Name;
}

} // namespace

TEST_P(Rendering, LooksAsInTheForeignProgram)
{
    const TRenderCase &test = GetParam();
    const QTemporaryDir folder;
    TTestImage image(Width, Height, test.Bits, {test.Pixels});
    test.Describe(image);
    for (const int syntax : {int{tsExplicitLittle}, int{tsRLE}}) {
        TDicomSaveOptions options;
        options.TransferSyntax = syntax;
        // The second round writes over the file of the first, now with RLE compression, and has to
        // give the same picture.
        image.Object.SaveToFile(folder.filePath("image"), options);
        TDicomDataset loaded;
        loaded.LoadFromFile(folder.filePath("image"), true);
        TDicomImage &view = *loaded.Attributes().ImageData();
        QImage print, screen;
        ASSERT_TRUE(view.AssignToBitmap24(print));
        ASSERT_TRUE(view.AssignToBitmap32(screen));
        // The window is asked for after drawing and passed on for grey images; colour images have
        // none to pass.
        const QImage foreign =
            ForeignPicture(folder.filePath("image"), view.IsMONOCHROME() ? WindowOf(view) : QStringList());
        EXPECT_LE(Difference(print, foreign).first, test.Largest);
        // The tolerance is for the other program. Our two ways of drawing must agree exactly.
        EXPECT_EQ(Difference(print, screen).first, 0);
    }
}

// The names end up in the test's name, so they must be unique and made of letters, digits and
// underscores.
INSTANTIATE_TEST_SUITE_P(All, Rendering, testing::ValuesIn(RenderCases),
                         [](const auto &test) { return std::string(test.param.Name); });

TEST(Rendering, RealFilesLookAsInTheForeignProgram)
{
    struct TCase {
        const char *Name;
        QStringList Options = {"-O"};
        int Largest = 1;
        double Mean = 1;
    };
    // Options given here replace the default ones. For color-px the other program scales to 120
    // rows and works out the columns itself. Single pixels may then differ by 20, but the mean of
    // 1 still demands the same picture.
    const TCase cases[] = {
        {"MR_small"},
        {"SC_rgb_jpeg_dcmd"},
        {"examples_ybr_color"},
        {"US1_UNCR"},
        {"OT-PAL-8-face"},
        {"MR2_UNCR"},
        {"JPGLosslessP14SV1_1s_1f_8b", {"-O"}, 2},
        {"color-px", {"+Syv", "120"}, 20, 1}, // pixels that are not square; the programs smooth differently
    };
    for (const TCase &test : cases) {
        const QString file = SampleFile(test.Name);
        // A sample that is not at hand is passed over and does not fail the test.
        if (file.isEmpty())
            continue;
        TDicomDataset object;
        object.LoadFromFile(file, true);
        TDicomImage &image = *object.Attributes().ImageData();
        QImage picture;
        ASSERT_TRUE(image.AssignToBitmap24(picture)) << test.Name;
        const QStringList window = image.IsMONOCHROME() ? WindowOf(image) : QStringList();
        const auto [largest, mean] = Difference(picture, ForeignPicture(file, test.Options + window));
        EXPECT_LE(largest, test.Largest) << test.Name;
        EXPECT_LE(mean, test.Mean) << test.Name;
    }
}

TEST(Rendering, WithoutWindowTheWholeRangeShows)
{
    // CT numbers from -1000 to 1000, stored with an offset.
    const std::vector<std::uint16_t> stored{24, 1024, 2024};
    TTestImage image(3, 1, 16, {BytesOf(stored)});
    image.Set(0x1052, "-1024");
    QImage picture;
    ASSERT_TRUE(image.Image().AssignToBitmap24(picture));
    // Rescaled, the pixels are -1000, 0 and 1000, so the width is 1000 - -1000 = 2000 around a
    // centre of 0.
    EXPECT_EQ(image.Image().WindowWidth(), 2000);
    EXPECT_EQ(image.Image().WindowCenter(), 0);
    EXPECT_EQ(qRed(picture.pixel(0, 0)), 0);
    EXPECT_NEAR(qRed(picture.pixel(1, 0)), 127, 1);
    EXPECT_NEAR(qRed(picture.pixel(2, 0)), 255, 1);
}

TEST(Rendering, AWindowWithoutWidthDrawsNothing)
{
    TTestImage image(2, 1, 8, {{0, 255}});
    image.Set(0x1050, "1").Set(0x1051, "1");
    QImage picture;
    // A width of 1 leaves no room for greys. The call still returns true, so a caller has to look
    // at isNull() as well.
    EXPECT_TRUE(image.Image().AssignToBitmap24(picture));
    EXPECT_TRUE(picture.isNull());
}

TEST(Rendering, SaysSoWhenThereIsNoPicture)
{
    TTestImage image(2, 1, 8, {{0, 255}});
    image.Image().GetImagedata(0)->FreeData1();
    QImage picture;
    // Here it is the other way round: the result is false, yet the picture has a size of 512 by
    // 512.
    EXPECT_FALSE(image.Image().AssignToBitmap32(picture));
    EXPECT_EQ(picture.size(), QSize(512, 512));
    // Frames count from 0, so an image of one frame has no frame 1.
    image.Image().SetCurrentFrame(1);
    EXPECT_FALSE(image.Image().AssignToBitmap24(picture));
}

TEST(Rendering, StretchesAndTurnsPictures)
{
    const auto sizeOf = [](const std::vector<int> &aspect, double angle) {
        TTestImage image(100, 50, 8, {TBytes(5000, 7)});
        for (int i = 0; i < static_cast<int>(aspect.size()); ++i)
            image.Attributes.Add(0x0028, 0x0034).SetAsInteger(i, aspect[static_cast<std::size_t>(i)]);
        image.Set(0x1050, "50").Set(0x1051, "100");
        image.Image().SetImageAngle(angle);
        QImage picture;
        EXPECT_TRUE(image.Image().AssignToBitmap32(picture));
        return picture.size();
    };
    EXPECT_EQ(sizeOf({1, 1}, 0), QSize(100, 50));
    // The ratio is height to width of a pixel. Pixels twice as tall as wide bring 100 columns down
    // to 50.
    EXPECT_EQ(sizeOf({2, 1}, 0), QSize(50, 50));
    // With a third value the rows are stretched instead, from 50 to 100.
    EXPECT_EQ(sizeOf({2, 1, 1}, 0), QSize(100, 100));
    // A ratio with a zero in it is ignored.
    EXPECT_EQ(sizeOf({0, 1}, 0), QSize(100, 50));
    // The sides change places, and each comes out one pixel shorter than 50 and 100.
    EXPECT_EQ(sizeOf({1, 1}, 90), QSize(49, 99));
}

TEST(Rendering, OverlaysLieWhereTheirOriginSaysAndTurnWithTheImage)
{
    TTestImage image(4, 3, 8, {TBytes(12, 0)});
    image.Set(0x1050, "50").Set(0x1051, "100");
    TDicomAttributes &data = image.Attributes;
    data.AddVariant(0x6000, 0x0010, 2);
    data.AddVariant(0x6000, 0x0011, 2);
    data.AddVariant(0x6000, 0x0040, "G");
    data.Add(0x6000, 0x0050).SetAsInteger(0, 2);
    data.Add(0x6000, 0x0050).SetAsInteger(1, 3);
    // Overlay bits start with the lowest one. 0b0110 marks the second pixel of the first row and
    // the first pixel of the second. The origin, row 2 and column 3 counted from 1, moves them to
    // x 3, y 1 and x 2, y 2. The zero byte makes the length even, as DICOM wants it.
    data.Add(0x6000, 0x3000).AddOBData(TByteBuffer::CopyOf(TBytes{0b0110, 0}));
    const auto marked = [&] {
        QImage picture;
        EXPECT_TRUE(image.Image().AssignToBitmap32(picture));
        std::vector<QPoint> points;
        for (int y = 0; y < picture.height(); ++y)
            for (int x = 0; x < picture.width(); ++x)
                if (picture.pixel(x, y) == 0xFFFFFF00)
                    points.emplace_back(x, y);
        return points;
    };
    EXPECT_EQ(marked(), (std::vector<QPoint>{{3, 1}, {2, 2}}));
    image.Image().SetRotate(1); // counter-clockwise: the right column comes to the top
    // In a picture 4 wide the turn takes x, y to y, 3 - x, so 3, 1 goes to 1, 0.
    EXPECT_EQ(marked(), (std::vector<QPoint>{{1, 0}, {2, 1}}));
}

TEST(Rendering, TheScoutStandsInTheCorner)
{
    TTestImage image(40, 20, 8, {TBytes(800, 50)});
    image.Set(0x1050, "50").Set(0x1051, "100");
    QImage scout(7, 9, QImage::Format_RGB32), screen, print;
    scout.fill(Qt::red);
    image.Image().SetTopoIconBitmap(scout);
    EXPECT_TRUE(image.Image().AssignToBitmap32(screen));
    EXPECT_TRUE(image.Image().AssignToBitmap24(print));
    for (const QImage &picture : {screen, print}) {
        // The scout of 7 by 9 fills 10 by 5 pixels, a quarter of each side, whatever its own
        // shape. The two pixels checked last lie just outside it and still show the image's grey.
        EXPECT_EQ(picture.pixel(30, 15), qRgb(255, 0, 0));
        EXPECT_EQ(picture.pixel(39, 19), qRgb(255, 0, 0));
        EXPECT_EQ(qBlue(picture.pixel(29, 15)), 127);
        EXPECT_EQ(qBlue(picture.pixel(30, 14)), 127);
    }
}

TEST(Rendering, FiltersThePictureForTheScreen)
{
    TTestImage image(3, 3, 8, {{0, 0, 0, 0, 90, 0, 0, 0, 0}});
    image.Set(0x1050, "127").Set(0x1051, "255");
    const auto middle = [&](int filter) {
        image.Image().SetPostFilter(filter);
        QImage picture;
        EXPECT_TRUE(image.Image().AssignToBitmap32(picture));
        return qRed(picture.pixel(1, 1));
    };
    const int plain = middle(-1);
    // The mean of nine pixels, eight of them black.
    EXPECT_EQ(middle(1), plain / 9);
    // The median of the same nine pixels is black.
    EXPECT_EQ(middle(2), 0);
    // Sharpening drives a lone bright pixel beyond white, where it is held at 255.
    EXPECT_EQ(middle(3), 255);
}

TEST(Rendering, ModesNeedASecondImage)
{
    TTestImage one(1, 1, 8, {{1}}), film(1, 1, 8, {{1}, {2}});
    one.Image().SetDSAMode(true);
    EXPECT_FALSE(one.Image().DSAMode());
    EXPECT_EQ(one.Image().CurrentFrame(), 0);
    film.Image().SetDSAMode(true);
    EXPECT_EQ(film.Image().CurrentFrame(), 1) << "the first one is the mask";
    film.Image().SetMergeMode(true);
    EXPECT_FALSE(film.Image().MergeMode());
    // The film keeps a pointer to these attributes. Declared after one, it is destroyed first, so
    // the pointer holds as long as the film does.
    film.Image().MergeDataset = &one.Attributes;
    film.Image().SetMergeMode(true);
    EXPECT_TRUE(film.Image().MergeMode());
}

TEST(Rendering, PalettesColourGreyPictures)
{
    TTestImage image(2, 1, 8, {{0, 200}});
    image.Set(0x1050, "127").Set(0x1051, "255");
    TBytes table(768);
    // The table is 256 bytes of red, then 256 of green, then 256 of blue; these three bytes are
    // the colour of grey 0.
    table[0] = 11, table[256] = 22, table[512] = 33;
    TMemoryStream stream(table);
    image.Image().LoadLutFromStream(&stream);
    QImage picture;
    ASSERT_TRUE(image.Image().AssignToBitmap32(picture));
    EXPECT_EQ(picture.pixel(0, 0), qRgb(11, 22, 33));
    // Null takes the palette away again, and grey 0 is black once more.
    image.Image().LoadLutFromStream(nullptr);
    ASSERT_TRUE(image.Image().AssignToBitmap32(picture));
    EXPECT_EQ(picture.pixel(0, 0), qRgb(0, 0, 0));
}

TEST(Rendering, PrintersGetMoreThanEightBits)
{
    const std::vector<std::uint16_t> stored{0, 1000, 2000, 4000};
    TTestImage image(4, 1, 16, {BytesOf(stored)});
    image.Set(0x1050, "2000").Set(0x1051, "4000");
    TDicomBitmap16 bitmap;
    ASSERT_TRUE(image.Image().AssignToBitmap16(bitmap));
    // The window spans 0 to 4000 and the output 12 bits, so stored 1000 becomes about 1023 and
    // 4000 becomes 4095.
    for (int x = 0; x < 4; ++x)
        EXPECT_NEAR(bitmap.GetPixelS(x, 0), stored[x] * 4095 / 4000, 1);
}
