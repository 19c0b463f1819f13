/*
 * Checks how an image derives its display window and its lowest and highest pixel value, for whole
 * pictures, for the picture without its margins and for drawn regions, and how mammograms are
 * processed by view. Small pictures with known values go through one calculation each, and the
 * resulting width and centre are compared with numbers worked out by hand. The window is in
 * modality values, while PlotnMin and PlotnMax stay in stored ones.
 */
#include "image_model/image/isobr.h"
#include "image_model/study/mammography.h"
#include "made_dicom.h"
#include "measure/regions/ismer_lists.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <functional>

namespace {

// Comparison and output operators let one EXPECT_EQ check both numbers and print them readably
// when it fails.
struct TWindow {
    int Width, Center;
    bool operator==(const TWindow &) const = default;
    friend std::ostream &operator<<(std::ostream &out, const TWindow &window)
    {
        return out << window.Width << " at " << window.Center;
    }
};

TWindow WindowOf(const TIsobr &image)
{
    return {image.WindowWidth(), image.WindowCenter()};
}

// A square picture whose pixels take the values in turn.
IIsobr Picture(int side, int bitCount, const std::vector<int> &values, bool isSigned = true)
{
    const auto image = std::make_shared<TIsobr>();
    image->CreateIsobrBuffer(side, side, bitCount);
    image->SetPixelRepresentation(!isSigned);
    // The low bytes of each int are copied as they lie in memory, so 0x204060 fills a 24-bit pixel
    // with the channels 0x60, 0x40, 0x20.
    for (int i = 0; i < side * side; ++i)
        std::memcpy(image->GetLines(i % side, i / side), &values[i % values.size()],
                    static_cast<std::size_t>(bitCount) / 8);
    // Cleared here so that the tests can see that a calculation sets it again.
    image->SetModified(false);
    return image;
}

TEST(ImageStatistics, WindowsOfWholePictures)
{
    const auto all = [](TIsobr &image) { image.CalculateMinMax(); };
    const auto middle = [](TIsobr &image) { image.CalculateMinMaxLUT(); };
    const auto optimal = [](TIsobr &image) { image.CalculateMinMaxOptimal(0, 0, 0, false); };
    const auto lungs = [](TIsobr &image) { image.CalculateMinMaxPulmoskan(false); };
    const auto lungsElectron = [](TIsobr &image) { image.CalculateMinMaxPulmoskan(true); };
    // Normally the width is highest minus lowest and the centre their middle, rounded down: 20 and
    // 255 give 235 at 137. The 8-bit case of CalculateMinMax takes 0 to 255 whatever the pixels
    // hold. Colour pictures use their channels, here 32, 64 and 96. A flat picture would have
    // width 0 and gets a small fixed window instead. The two lung variants give different windows
    // for the same pixels but report the same extremes.
    const struct {
        std::function<void(TIsobr &)> Calculate;
        int BitCount;
        std::vector<int> Values;
        TWindow Window;
        int Min, Max;
    } cases[] = {
        {all, 8, {9}, {255, 127}, 0, 255},
        {all, 16, {-100, 300, 50}, {400, 100}, -100, 300},
        {all, 16, {7}, {2, 1}, 7, 7},
        {middle, 8, {20, 60, 255}, {235, 137}, 20, 255},
        {middle, 24, {0x204060}, {64, 64}, 32, 96},
        {middle, 32, {0x00204060}, {64, 64}, 32, 96},
        {optimal, 8, {9}, {2, 1}, 9, 9},
        {optimal, 24, {0x204060}, {64, 64}, 32, 96},
        {lungs, 16, {7}, {1, 1}, 7, 7},
        {lungs, 16, {1000, 2000}, {1875, 1125}, 1000, 2000},
        {lungsElectron, 16, {1000, 2000}, {1375, 1500}, 1000, 2000},
    };
    for (const auto &[calculate, bitCount, values, window, min, max] : cases) {
        const IIsobr image = Picture(21, bitCount, values);
        calculate(*image);
        EXPECT_EQ(WindowOf(*image), window) << bitCount << " bits, " << values[0];
        EXPECT_EQ(image->PlotnMin(), min);
        EXPECT_EQ(image->PlotnMax(), max);
        EXPECT_TRUE(image->Modified());
    }
    // Read as signed words these would be -25536 and -1, and the centre would come out negative.
    const IIsobr words = Picture(21, 16, {40000, 65535}, false);
    words->CalculateMinMax();
    EXPECT_EQ(WindowOf(*words), (TWindow{25535, 52767}));
}

TEST(ImageStatistics, MarginsDoNotCount)
{
    // The bright frame is uneven: columns 0, 1 and 19, rows 0, 18 and 19. If one of its pixels
    // counted, the window would run from 100 to 5000 and be 4900 wide instead of 100.
    const IIsobr image = Picture(20, 16, {100, 200});
    for (int i = 0; i < 20; ++i)
        for (const auto &[x, y] : {std::pair{i, 0}, {i, 18}, {i, 19}, {0, i}, {1, i}, {19, i}})
            image->SetPixels(x, y, 5000);
    image->CalculateMinMaxLUT();
    EXPECT_EQ(WindowOf(*image), (TWindow{100, 150}));
}

// Hounsfield units: stored values lie 1024 higher, and two steps make one.
TEST(ImageStatistics, WindowsAreModalityValues)
{
    std::vector<std::int16_t> pixels(400);
    for (int i = 0; i < 400; ++i)
        pixels[i] = static_cast<std::int16_t>(i % 2 ? 1000 : 3000);
    const auto slice = TMadeDicom{20, 20, 16}(pixels);
    slice->Attributes().AddVariant(0x0028, 0x1052, "-1024");
    slice->Attributes().AddVariant(0x0028, 0x1053, "0.5");
    TIsobr image;
    image.LoadDicomImage(*slice);
    image.CalculateMinMax();
    // Stored 1000 and 3000 mean -524 and 476 after slope and intercept, hence 1000 at -24. The
    // highest value below remains the stored 3000.
    EXPECT_EQ(WindowOf(image), (TWindow{1000, -24}));
    EXPECT_EQ(image.PlotnMax(), 3000);
}

// A broad hill of frequent values between an empty background and a few bright marks.
TEST(ImageStatistics, OptimalWindowFindsTheFrequentValues)
{
    std::vector<int> values;
    for (int value = 1000; value < 2000; ++value) // of which the middle has 1010 to 1989
        values.push_back(value);
    // Each row holds a hundred successive values, so leaving out ten columns on either side takes
    // away 1000 to 1009 and 1990 to 1999.
    const IIsobr image = Picture(100, 16, values);
    image->SetPixels(50, 50, -3000);
    image->SetPixels(51, 50, 9000);
    image->CalculateMinMaxOptimal(0, 0, 0, false);
    EXPECT_EQ(image->PlotnMin(), -3000);
    EXPECT_EQ(image->PlotnMax(), 9000);
    // Smoothing over 1201 values widens the hill by 600 on both sides, less its rare ends.
    const TWindow found = WindowOf(*image);
    // 1010 to 1989 are 980 values; 600 more on each side make 2180. The two single marks set the
    // extremes but must not pull the window towards them.
    EXPECT_NEAR(found.Width, 2180, 20);
    EXPECT_NEAR(found.Center, 1500, 2);
    image->CalculateMinMaxOptimal(10, 0, 2, false);
    EXPECT_NEAR(WindowOf(*image).Width, found.Width * 1.1, 1);
    EXPECT_EQ(WindowOf(*image).Center, found.Center);
}

TEST(ImageStatistics, RegionsCountWhatLiesInside)
{
    const IIsobr image = Picture(20, 16, {0});
    const auto addRegion = [&](const std::vector<TPoint> &outline, double zoom) {
        const auto region = std::make_shared<TOblastj>(toPieLine, zoom);
        // The outline is in zoomed coordinates, and the region gets the zoom to divide by. Both
        // rounds therefore enclose the same pixels.
        for (const TPoint point : outline)
            region->ADD(point);
        image->AddNewOblastj(region);
    };
    image->SetPixels(5, 3, -40); // the first pixel inside
    image->SetPixels(9, 7, 60);  // the last
    // These four lie just outside the left, right, upper and lower edge. The region covers x from
    // 5 to 9 and y from 3 to 7, so an edge off by one lets 9000 in.
    for (const auto &[x, y] : {std::pair{4, 3}, {10, 7}, {5, 2}, {9, 8}})
        image->SetPixels(x, y, 9000);
    for (const int zoom : {1, 3}) {
        addRegion({{5 * zoom, 3 * zoom}, {10 * zoom, 3 * zoom}, {10 * zoom, 8 * zoom}, {5 * zoom, 8 * zoom}},
                  zoom);
        // A value no pixel has, to show that a region changes the window and leaves the picture's
        // extremes alone.
        image->SetPlotnMax(77);
        // Regions are numbered from 1, so the count names the one just added.
        EXPECT_TRUE(image->CalculateMinMaxRegion(image->OblastjList().Count()));
        EXPECT_EQ(WindowOf(*image), (TWindow{100, 10})) << zoom;
        EXPECT_EQ(image->PlotnMax(), 77);
    }
    // Lies wholly outside the 20 by 20 picture. A region without pixels still succeeds, with the
    // window of a flat picture; a number beyond the list fails.
    addRegion({{50, 50}, {60, 50}, {60, 60}}, 1);
    EXPECT_TRUE(image->CalculateMinMaxRegion(3));
    EXPECT_EQ(WindowOf(*image), (TWindow{2, 1}));
    EXPECT_FALSE(image->CalculateMinMaxRegion(4));
}

TEST(Mammography, ProcessingOfTheView)
{
    const auto slice = TMadeDicom{2, 1, 8}(std::vector<std::uint8_t>{1, 2});
    slice->Attributes().AddVariant(0x0008, 0x0060, "MG");
    slice->Attributes().AddVariant(0x0018, 0x5101, "MLO");
    slice->Attributes().AddVariant(0x0020, 0x0062, "L");
    TIsobr image;
    image.LoadDicomImage(*slice);
    image.SetModified(false);
    EXPECT_EQ(MGImageProcessing(image, true), 4);
    EXPECT_EQ(image.Width(), 2);

    // The table is shared by the whole program, so its old text is kept and put back at the end.
    // The checks in between are EXPECT, not ASSERT, because an early return would leave the
    // changed entry to later tests.
    const QString usual = std::exchange(MGImageProcs[mgLMLO], "r; \"M\";I12");
    // With false the steps are counted but not carried out: the turn would have made the picture 1
    // wide and 2 high, as it does below with true.
    EXPECT_EQ(MGImageProcessing(image, false), 2);
    EXPECT_EQ(image.Width(), 2);
    EXPECT_EQ(MGImageProcessing(image, true), 2);
    EXPECT_EQ(image.Height(), 2);
    EXPECT_EQ(image.ImageProcessing().size(), 2);
    // Processing by the table is not a change by the user's hand, so the image does not count as
    // modified.
    EXPECT_FALSE(image.Modified());
    MGImageProcs[mgLMLO] = "Ix";
    EXPECT_EQ(MGImageProcessing(image, true), 0);
    MGImageProcs[mgLMLO] = usual;
}

} // namespace
