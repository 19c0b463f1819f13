/*
 * Exercises a TIsobr as an object in memory: its pixel buffer and reference count, the conversion
 * between stored samples and modality values, subtraction, films and drawing, together with two
 * free image routines. Most pictures come from small datasets built by TMadeDicom and loaded
 * through Loaded, others from CreateIsobrBuffer. Buffers hold the bottom row first and pad rows to
 * four bytes, which explains many of the expected positions. Pixels exist only while the reference
 * count is positive, and a picture that knows its pixel place can fetch them again.
 */
#include "image_model/image/image_routines.h"
#include "image_model/image/isobr.h"
#include "image_model/study/isobr_list.h"
#include "made_dicom.h"

#include <QFile>
#include <QImage>
#include <QPainter>
#include <QTemporaryDir>

#include <gtest/gtest.h>

#include <limits>
#include <thread>

namespace {

class TMemoryStore : public TPixelStore {
public:
    // Returns fewer bytes than asked for when the store ends early, leaving the rest of the span
    // untouched. The position must not lie behind the end, since the unsigned subtraction would
    // wrap to a huge count.
    std::size_t ReadImagePixels(std::int64_t position, std::span<std::uint8_t> pixels) override
    {
        const std::size_t count = std::min(pixels.size(), Bytes.size() - static_cast<std::size_t>(position));
        std::copy_n(Bytes.begin() + position, count, pixels.begin());
        return count;
    }
    std::int64_t SaveImagePixels(std::int64_t, std::span<const std::uint8_t>, std::int64_t) override
    {
        return 0;
    }

    std::vector<std::uint8_t> Bytes;
};

// The dataset is only borrowed. Many callers pass a temporary that is destroyed right after this
// call, so the image has to stand on its own from then on.
IIsobr Loaded(const std::unique_ptr<TDicomDataset> &dataset)
{
    const auto image = std::make_shared<TIsobr>();
    image->LoadDicomImage(*dataset);
    return image;
}

TEST(ImageObject, BufferRefusesWhatCannotBe)
{
    TIsobr image;
    ASSERT_TRUE(image.CreateIsobrBuffer(10, 10, 8));
    const std::uint8_t *bits = image.BitsPtr();
    EXPECT_FALSE(image.CreateIsobrBuffer(10, 10, 12));
    // About 12.9 billion bytes, more than 32 bits can count. The largest size below comes to about
    // 2 to the power of 64 bytes, so even a 64-bit product may wrap.
    EXPECT_FALSE(image.CreateIsobrBuffer(65535, 65535, 24));
    EXPECT_FALSE(image.CreateIsobrBuffer(10, -10, 8));
    constexpr int largest = std::numeric_limits<int>::max();
    EXPECT_FALSE(image.CreateIsobrBuffer(largest, largest, 32));
    // A refused request must leave the former buffer in place, neither freed nor replaced.
    EXPECT_EQ(image.BitsPtr(), bits);
    // Ten bytes are padded to 12 and the top row is stored last, so row 0 starts 9 * 12 = 108
    // bytes into the buffer.
    EXPECT_EQ(image.GetLines(0, 0), bits + 9 * 12);
    EXPECT_EQ(image.GetLines(10, 0), nullptr);
}

TEST(ImageObject, PixelsComeAndGoWithTheReferences)
{
    const auto store = std::make_shared<TMemoryStore>();
    store->Bytes = {9, 9, 1, 2, 3, 4, 5, 6}; // the last row lacks two bytes
    TIsobr image;
    image.CreateIsobrBuffer(4, 2, 8);
    // A new buffer already counts as one reference. When the count falls to 0 the pixels are
    // freed, but the dimensions stay.
    EXPECT_EQ(image.AddImgRef(), 2);
    EXPECT_EQ(image.ReleaseImgRef(), 1);
    EXPECT_NE(image.BitsPtr(), nullptr);
    EXPECT_EQ(image.ReleaseImgRef(), 0);
    EXPECT_EQ(image.BitsPtr(), nullptr);
    EXPECT_EQ(image.Width(), 4);

    image.SetPixelPlace({store, 2});
    // The count may go below zero, and pixels are fetched only when it rises to 1. The first
    // AddImgRef merely brings it back to 0.
    EXPECT_EQ(image.ReleaseImgRef(), -1);
    EXPECT_EQ(image.AddImgRef(), 0);
    EXPECT_EQ(image.BitsPtr(), nullptr);
    EXPECT_EQ(image.AddImgRef(), 1);
    // Reading starts at offset 2 with the bottom row, so 1 2 3 4 is row 1 and 5 6 begins row 0.
    // The two bytes the store cannot deliver become 0.
    EXPECT_EQ(std::vector<int>({image.GetPixels(0, 1), image.GetPixels(3, 1), image.GetPixels(1, 0),
                                image.GetPixels(2, 0)}),
              std::vector<int>({1, 4, 6, 0}));
}

TEST(ImageObject, ReferenceImageKeepsItsPixels)
{
    const auto scout = std::make_shared<TIsobr>();
    scout->CreateIsobrBuffer(4, 4, 8);
    TIsobr image;
    image.SetRefImage(scout);
    // The image took a reference of its own, which makes two; this call gives up the one from
    // creation. Clearing the reference image drops the last and frees the pixels.
    EXPECT_EQ(scout->ReleaseImgRef(), 1);
    image.SetRefImage(nullptr);
    EXPECT_EQ(scout->BitsPtr(), nullptr);
}

TEST(ImageObject, PixelsAreModalityValues)
{
    const auto dicom = TMadeDicom{2, 1, 16}(std::vector<std::int16_t>{100, -3});
    dicom->Attributes().Add(0x0028, 0x1052).SetAsFloat(0, -1024);
    dicom->Attributes().Add(0x0028, 0x1053).SetAsFloat(0, 0.5);
    const IIsobr image = Loaded(dicom);
    // 100 * 0.5 - 1024 = -974. For the other sample, -3 * 0.5 = -1.5 is rounded to -2 before the
    // intercept is added.
    EXPECT_EQ(image->GetPixels(0, 0), -974);
    EXPECT_EQ(image->GetPixels(1, 0), -1026); // -1.5 to the even neighbour
    // Writing goes the other way: (-974 + 1024) / 0.5 = 100 is what ends up in the buffer.
    image->SetPixels(1, 0, -974);
    EXPECT_EQ(image->GetLines(1, 0)[0], 100);
    EXPECT_TRUE(image->Modified());
    image->SetRescaleIntercept(std::numeric_limits<int>::max()); // of a damaged file
    // The sum of 50 and the largest int has to stop at the limit instead of overflowing.
    EXPECT_EQ(image->GetPixels(0, 0), std::numeric_limits<int>::max());
}

TEST(ImageObject, DisplayStateRules)
{
    TIsobr image;
    image.SetWindowWidth(1);
    EXPECT_EQ(image.WindowWidth(), 2);
    image.SetRescaleIntercept(-1024);
    image.SetWindowCenter2(40);
    // The centre is stored without the intercept, 40 + 1024 = 1064, and the getter adds the
    // intercept again.
    EXPECT_EQ(image.IsobrData().WCenter2, 1064);
    EXPECT_EQ(image.WindowCenter2(), 40);
    image.SetModified(false);
    // Setting the value that is already there must not mark the image as modified.
    image.SetWindowCenter2(40);
    EXPECT_FALSE(image.Modified());
    image.SetScaleY(0.5);
    // A horizontal scale of 0 is not accepted as it is, and it also takes the vertical one from
    // 0.5 back to 1.
    image.SetScaleX(0);
    EXPECT_EQ(image.ScaleY(), 1);
    EXPECT_TRUE(image.Modified());
}

TEST(ImageObject, SubtractsAShiftedMask)
{
    const auto make = [](std::vector<std::uint16_t> pixels) {
        return Loaded(TMadeDicom{3, 1, 16}(std::move(pixels)));
    };
    const IIsobr image = make({10, 20, 30});
    // With a shift of 1, pixel x meets mask pixel x + 1: 10 - 2 = 8, 20 - 25 stops at 0 for
    // unsigned samples, and the last pixel, which has no partner, becomes 0.
    image->SubstractImage(make({1, 2, 25}), 1, 0);
    EXPECT_EQ(image->GetPixels(0, 0), 8);
    EXPECT_EQ(image->GetPixels(1, 0), 0);
    EXPECT_EQ(image->GetPixels(2, 0), 0);

    // On both sides of what signed samples hold.
    const IIsobr bright = make({34000, 31000, 65535});
    bright->SetPixelRepresentation(false);
    // The samples are taken as unsigned though the result is signed. Read as signed, 65535 would
    // be -1 and could not end at the limit of 32767.
    bright->SubstractImage(make({31000, 34000, 0}), 0, 0);
    EXPECT_EQ(bright->GetPixels(0, 0), 3000);
    EXPECT_EQ(bright->GetPixels(1, 0), -3000);
    EXPECT_EQ(bright->GetPixels(2, 0), 32767);

    // Grey levels cannot be negative: 128 is no difference.
    const IIsobr vessel = Loaded(TMadeDicom{3, 1, 8}(std::vector<std::uint8_t>{90, 200, 255}));
    vessel->SubstractImage(Loaded(TMadeDicom{3, 1, 8}(std::vector<std::uint8_t>{9, 100, 20})), 1, 0);
    // 90 - 100 + 128 = 118, and 200 - 20 + 128 = 308 is cut to 255. The last pixel has no mask
    // pixel and gets the neutral 128.
    EXPECT_EQ(vessel->GetLines(0, 0)[0], 118);
    EXPECT_EQ(vessel->GetLines(0, 0)[1], 255);
    EXPECT_EQ(vessel->GetLines(0, 0)[2], 128);

    const IIsobr large = Loaded(TMadeDicom{2, 2, 8}(std::vector<std::uint8_t>{7, 7, 7, 7}));
    const IIsobr small = Loaded(TMadeDicom{1, 1, 8}(std::vector<std::uint8_t>{1}));
    large->SubstractImage(small, 0, 0);
    // Rows below the mask are left as they were, unlike the columns beside it, which become
    // neutral.
    EXPECT_EQ(large->GetPixels(0, 1), 7);
}

TEST(ImageObject, OldPackedNumbers)
{
    TIsobr image;
    // Bit 19 marks the layout with the series from bit 20 upwards. Without it, as in the second
    // number, the series starts at bit 24 and counts from zero, so 2 is read as 3.
    image.SetNumberIsobrFullOLD((2 << 20) | 0x80000 | 5);
    EXPECT_EQ(image.DataID().NumberSerii, 2);
    EXPECT_EQ(image.DataID().NumberIsobr, 5);
    EXPECT_EQ(image.NumberIsobrFullOLD(), (2 << 20) | 0x80000 | 5);
    image.SetNumberIsobrFullOLD((2 << 24) | 7);
    EXPECT_EQ(image.DataID().NumberSerii, 3);
    EXPECT_EQ(image.DataID().NumberIsobr, 7);
}

TEST(ImageObject, FilmOfStillImages)
{
    const auto grey = [](int width, std::uint8_t value) {
        return Loaded(
            TMadeDicom{width, 1, 8}(std::vector<std::uint8_t>(static_cast<std::size_t>(width), value)));
    };
    TIsobrItemList images;
    // The first image fixes the frame size, so the one of width 3 is skipped and the value 30
    // becomes frame 1.
    for (const IIsobr &image : {grey(2, 10), grey(3, 20), grey(2, 30)})
        images.Add(image);
    TIsobr film;
    film.CreateImageKinoFromImageList(images);
    EXPECT_EQ(film.KinoFrameCount(), 2); // the one of another size is left out
    EXPECT_EQ(film.GetPixels(0, 0), 10);
    film.MoveImageFrameFromKino(1);
    EXPECT_EQ(film.GetPixels(1, 0), 30);

    const QTemporaryDir folder;
    const QString oldName = film.KinoFileName(), newName = folder.filePath("film.raw");
    film.MoveKinoFile(newName);
    EXPECT_FALSE(QFile::exists(oldName));
    // Letting go of the pixels and asking for them again forces a read from the moved file. The 30
    // on display gives way to 10, the first frame.
    film.ReleaseImgRef();
    film.AddImgRef();
    EXPECT_EQ(film.GetPixels(0, 0), 10);
    film.FreeIsobr();
    EXPECT_FALSE(QFile::exists(newName));
}

// Nobody may ever see half of one frame and half of the next.
TEST(ImageObject, DrawsWholeFramesWhileTheFilmRuns)
{
    constexpr int size = 64;
    std::vector<std::vector<std::uint8_t>> frames;
    // Each frame has a single grey, so a picture with two different pixels must be a mixture of
    // frames.
    for (const int value : {0, 85, 170, 255})
        frames.emplace_back(size * size, static_cast<std::uint8_t>(value));
    const auto film = Loaded(TMadeDicom{size, size, 8}.OfFrames(frames));
    film->SetWindowWidth(255);
    film->SetWindowCenter(127);

    // Both drawing threads add to it, so it has to be atomic.
    std::atomic<int> torn = 0;
    const auto draw = [&] {
        const TRectF whole{0, 0, size, size};
        for (int i = 0; i < 100; ++i) {
            QImage picture(size, size, QImage::Format_RGB32);
            film->DrawIsobrToBuf32({picture.bits(), picture.bytesPerLine(), size, size},
                                   {255, 127, tpGray, whole, whole});
            const QRgb *pixels = reinterpret_cast<const QRgb *>(picture.constBits());
            torn += std::count(pixels, pixels + size * size, pixels[0]) != size * size;
        }
    };
    std::thread first(draw), second(draw);
    for (int i = 0; i < 400; ++i)
        film->MoveImageFrameFromKino(i % 4);
    // Both threads use film and torn by reference, so they must have ended before the count is
    // judged and the film goes out of scope.
    first.join();
    second.join();
    EXPECT_EQ(torn, 0);
}

TEST(ImageObject, DrawsOnAPainter)
{
    const auto dicom = TMadeDicom{2, 2, 8}(std::vector<std::uint8_t>{0, 100, 200, 255});
    TDicomAttributes &attributes = dicom->Attributes();
    attributes.AddVariant(0x6000, 0x0010, 1);
    attributes.AddVariant(0x6000, 0x0011, 1);
    attributes.AddVariant(0x6000, 0x0040, "G");
    attributes.AddVariant(0x6000, 0x0100, 1);
    // DICOM counts the overlay origin from 1 with the row first, so row 2, column 1 becomes left
    // 0, top 1 in the rectangle.
    attributes.Add(0x6000, 0x0050).SetAsInteger(0, 2); // row 2, column 1
    attributes.Add(0x6000, 0x0050).SetAsInteger(1, 1);
    // Overlay bits start at the lowest one, so 1 sets the only pixel. The second byte keeps the
    // length even, as DICOM demands.
    attributes.Add(0x6000, 0x3000).AddOBData(TByteBuffer::CopyOf(std::array<std::uint8_t, 2>{1, 0}));
    const IIsobr image = Loaded(dicom);
    ASSERT_TRUE(image->HasOverlay());
    EXPECT_EQ(image->GetOverlayRect(), (TRect{0, 1, 1, 2}));

    QImage page(8, 8, QImage::Format_RGB32);
    page.fill(Qt::red);
    QPainter painter(&page);
    const TOverlayViewParams overlay{{0, 0, 1, 1}, {3, 5, 4, 6}};
    // Two by two pixels go to an area of the same size at 3, 4, so nothing is scaled and the
    // inversion gives 255 - 0 and 255 - 100 in the upper row. Anything outside that area stays
    // red.
    image->StretchDrawZoom(painter, {255, 127, tpInvers, {0, 0, 2, 2}, {3, 4, 5, 6}}, &overlay);
    painter.end();
    EXPECT_EQ(page.pixel(2, 4), qRgb(255, 0, 0));
    EXPECT_EQ(page.pixel(3, 4), qRgb(255, 255, 255));
    EXPECT_EQ(page.pixel(4, 4), qRgb(155, 155, 155));
    EXPECT_EQ(page.pixel(3, 5), qRgb(255, 255, 255)); // the overlay; 55 without it
    EXPECT_EQ(page.pixel(4, 5), qRgb(0, 0, 0));
}

TEST(ImageObject, PicturesOfFewColoursKeepThem)
{
    TIsobr image;
    image.CreateIsobrBuffer(3, 1, 4);
    TPaletteData data;
    TRGBPalette colors(16);
    colors[9] = {1, 2, 3, 0};
    image.ChangePaletteIsobr(colors, data);
    // The high half of each byte is the left pixel: indices 1, 9, 9 and an unused 0. Entry 9 holds
    // blue, green, red, so {1, 2, 3} is shown as red 3, green 2, blue 1.
    std::copy_n("\x19\x90", 2, image.BitsPtr());
    QImage page(4, 1, QImage::Format_RGB32);
    QPainter painter(&page);
    image.StretchDraw(painter, {0, 0, 3, 1});
    painter.end();
    EXPECT_EQ(page.pixel(0, 0), qRgb(0, 0, 0));
    EXPECT_EQ(page.pixel(1, 0), qRgb(3, 2, 1));
    EXPECT_EQ(page.pixel(2, 0), qRgb(3, 2, 1));
}

TEST(ImageRoutines, RulerSteps)
{
    // Large step, unit, small step
    EXPECT_EQ(CalcRulerStep(0), (TRulerStep{0, 0, 0}));
    EXPECT_EQ(CalcRulerStep(5), (TRulerStep{5, 1, 1}));
    EXPECT_EQ(CalcRulerStep(140), (TRulerStep{50, 10, 50}));
    EXPECT_EQ(CalcRulerStep(250), (TRulerStep{100, 20, 100}));
    EXPECT_EQ(CalcRulerStep(700), (TRulerStep{100, 50, 200}));
    EXPECT_EQ(CalcRulerStep(1300), (TRulerStep{500, 100, 200})); // 92 is nearer to 100 than to 50
}

TEST(ImageRoutines, OddRowsAreInterpolated)
{
    // Four rows of one 32-bit pixel; the last odd row has no row behind it.
    std::uint8_t bits[] = {10, 20, 30, 1, 0, 0, 0, 2, 21, 40, 50, 3, 7, 7, 7, 4};
    // Row 1 becomes the mean of rows 0 and 2 with the fraction dropped: (10 + 21) / 2 = 15. The
    // fourth byte of a pixel is not averaged, and row 3 stays as it is.
    InterpolateOddRows(bits, 1, 4, 32);
    const std::uint8_t expected[] = {10, 20, 30, 1, 15, 30, 40, 2, 21, 40, 50, 3, 7, 7, 7, 4};
    EXPECT_TRUE(std::ranges::equal(bits, expected));
}

} // namespace
