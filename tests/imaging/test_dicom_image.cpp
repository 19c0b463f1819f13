/*
 * Builds tiny DICOM images in memory and checks how TDicomImage reads their attributes and how it
 * turns, crops, measures, filters and writes their pixels. A test changes elements of a TTestImage
 * and then works on the view that Image() gives, which keeps its state from one call to the next.
 * Samples() returns the pixels of a frame as they lie at that moment, to be compared with bytes
 * worked out by hand. Turning and resizing also change the size elements, so some tests look at
 * the attributes too.
 */
#include "test_images.h"

#include <QImage>

#include <gtest/gtest.h>

#include <cmath>

namespace {

// Six different values, so that a turn, flip or crop shows in the order of the bytes.
const TBytes Numbered{1, 2, 3, 4, 5, 6}; // 3 x 2

} // namespace

TEST(DicomImage, NeedsSizeAndPixels)
{
    // Gives the text of the error that the constructor throws, or an empty string if it throws
    // none. Each call starts from a fresh image, so one element is missing at a time.
    const auto reason = [](std::uint16_t group, std::uint16_t element) {
        TTestImage image(3, 2, 8, {Numbered});
        image.Attributes.Remove(group, element);
        try {
            const TDicomImage view(image.Attributes);
        } catch (const std::runtime_error &error) {
            return std::string(error.what());
        }
        return std::string();
    };
    EXPECT_EQ(reason(0x0028, 0x0010), "Rows Attribute not found");
    EXPECT_EQ(reason(0x0028, 0x0011), "Columns Attribute not found");
    EXPECT_EQ(reason(0x7FE0, 0x0010), "none pixel data");
}

TEST(DicomImage, TakesMissingAndEmptyElementsByTheirDefaults)
{
    TTestImage image(3, 2, 8, {Numbered});
    for (const std::uint16_t element : {0x0002, 0x0004, 0x0100, 0x0101, 0x0103})
        image.Attributes.Remove(0x0028, element);
    // Ten frames are claimed but one is stored, and one is counted. A slope of 0 would make all
    // pixels equal, so it has to read as 1. The window centre is given without a width and is
    // still taken.
    image.Set(0x0008, 10).Set(0x1053, "0").Set(0x1050, "40");
    image.Attributes.AddVariant(0x2809, 0x2000, 0);
    EXPECT_EQ(image.Image().PhotometricInterpretation(), "MONOCHROME2");
    EXPECT_EQ(image.Image().Bits(), 8);
    EXPECT_EQ(image.Image().GetFrameCount(), 1);
    EXPECT_EQ(image.Image().RescaleSlope(), 1);
    EXPECT_EQ(image.Image().WindowCenter(), 40);
    EXPECT_TRUE(image.Image().PixelRepresentation());
}

TEST(DicomImage, FindsThePixelSizeInEnhancedObjects)
{
    TTestImage image(3, 2, 8, {Numbered});
    TDicomAttributes &measures = image.Attributes.Add(0x5200, 0x9229).AddItem().Add(0x0028, 0x9110).AddItem();
    // Pixel Spacing holds the distance between rows first, so value 0 becomes Y and value 1
    // becomes X; 0.5 mm is 0.05 cm.
    measures.Add(0x0028, 0x0030).SetAsFloat(0, 0.5);
    measures.Add(0x0028, 0x0030).SetAsFloat(1, 0.25);
    EXPECT_DOUBLE_EQ(image.Image().PixelSpacingY(), 0.05); // centimetres
    EXPECT_DOUBLE_EQ(image.Image().PixelSpacingX(), 0.025);
}

TEST(DicomImage, FindsTheRescaleInEnhancedObjects)
{
    for (const std::uint16_t groups : {0x9229, 0x9230}) { // of all frames, or of each
        TTestImage image(1, 1, 16, {{100, 0}});
        TDicomAttributes &function =
            image.Attributes.Add(0x5200, groups).AddItem().Add(0x0028, 0x9145).AddItem();
        // The bytes {100, 0} are the 16-bit number 100, lowest byte first, so the expected value
        // is 100 * 2 - 1024 = -824.
        function.AddVariant(0x0028, 0x1052, "-1024");
        function.AddVariant(0x0028, 0x1053, "2");
        EXPECT_EQ(image.Image().getPixelValue(nullptr, 0, 0), -824);
    }
}

TEST(DicomImage, CanShowOnlySelectedFrames)
{
    TTestImage image(1, 1, 8, {{0}, {1}, {2}, {3}, {4}});
    for (const int selected : {0, 2, 3})
        image.Image().GetImagedata(selected)->Selected = true;
    image.Image().OnlyViewMultiSelected2 = true;
    EXPECT_EQ(image.Image().GetFrameCount(), 3);
    // With frames 0, 2 and 3 shown, index 1 means stored frame 2. PrepareFrameData keeps counting
    // all stored frames, so its index 1 is frame 1.
    EXPECT_EQ(image.Samples(1), TBytes{2});
    EXPECT_EQ(BytesOf(image.Image().PrepareFrameData(1).Bytes), TBytes{1}) << "writers count every frame";
}

TEST(DicomImage, TurnsCounterClockwise)
{
    TTestImage image(3, 2, 8, {Numbered, {6, 5, 4, 3, 2, 1}});
    // Quarter turns are counted modulo 4, so 5 is the same as 1. The right column 3, 6 becomes the
    // top row.
    image.Image().SetRotate(5);
    EXPECT_EQ(image.Image().Rotate(), 1);
    EXPECT_EQ(image.Samples(), (TBytes{3, 6, 2, 5, 1, 4}));
    EXPECT_EQ(image.Samples(1), (TBytes{4, 1, 5, 2, 6, 3})) << "every frame follows";
    EXPECT_EQ(image.Image().Width(), 2);
    EXPECT_EQ(image.Attributes.getInteger(0x0028, 0x0011), 2);
    EXPECT_EQ(image.Attributes.getInteger(0x0028, 0x0010), 3);
    // The number is the final position and not a further turn: 4 equals 0 and brings the first
    // order back.
    image.Image().SetRotate(4);
    EXPECT_EQ(image.Samples(), Numbered);
}

TEST(DicomImage, ResetUndoesAnyMixOfFlipsAndTurns)
{
    // The bits of mix choose the steps: 1 flips first, 2 and 4 hold the number of turns, 8 flips
    // vertically, 16 toggles the horizontal flip, 32 turns again. Mix 43 = 32 + 8 + 2 + 1 flips,
    // turns once, flips vertically and goes on to turn 3. Order matters, since a flip before a
    // turn differs from one after it.
    for (int mix = 0; mix < 64; ++mix) {
        TTestImage image(3, 2, 8, {Numbered});
        TDicomImage &view = image.Image();
        if (mix & 1)
            view.SetHozFlip(true);
        view.SetRotate(mix >> 1 & 3);
        if (mix & 8)
            view.SetVerFlip(true);
        if (mix & 16)
            view.SetHozFlip(!view.HozFlip());
        if (mix & 32)
            view.SetRotate(3);
        view.Reset();
        EXPECT_EQ(image.Samples(), Numbered) << mix;
        EXPECT_EQ(view.Width(), 3);
    }
}

TEST(DicomImage, ATurnedImageIsWrittenTurned)
{
    TMemoryStream file, again;
    TTestImage(3, 2, 8, {Numbered, Numbered}).Object.SaveToStream(file);
    TDicomDataset object, copy;
    object.LoadFromStream(file, true);
    object.Attributes().ImageData()->SetHozFlip(true);
    // Has to come after the flip and before saving, so that the frames are written as they now
    // lie.
    object.Attributes().ImageData()->ResetFramesToStream();
    object.SaveToStream(again);
    copy.LoadFromStream(again, false);
    for (int i = 0; i < 2; ++i) {
        ASSERT_TRUE(copy.Attributes().ImageData()->DecompressData(i));
        EXPECT_EQ(BytesOf(copy.Attributes().ImageData()->GetImagedata(i)->Span()),
                  (TBytes{3, 2, 1, 6, 5, 4}));
    }
}

TEST(DicomImage, GrowsWhiteAndShrinksByCropping)
{
    TTestImage image(3, 2, 8, {Numbered});
    image.Image().SetWidth(4);
    // The new column is added on the right of each row and filled with 255.
    EXPECT_EQ(image.Samples(), (TBytes{1, 2, 3, 255, 4, 5, 6, 255}));
    image.Image().SetHeight(1);
    image.Image().SetWidth(2);
    EXPECT_EQ(image.Samples(), (TBytes{1, 2}));
    EXPECT_EQ(image.Attributes.getInteger(0x0028, 0x0010), 1);
}

TEST(DicomImage, ReadsPixelValues)
{
    const std::vector<std::int16_t> stored{-100, 7, 30, 2000};
    TTestImage image(2, 2, 16, {BytesOf(stored)});
    // Signed pixels, value = stored * 0.5 - 1024, and stored values from 1500 to 2000 count as
    // padding.
    image.Set(0x0103, 1).Set(0x1052, "-1024").Set(0x1053, "0.5").Set(0x0120, 1500).Set(0x0121, 2000);
    TDicomImage &view = image.Image();
    // -100 * 0.5 - 1024 = -1074.
    EXPECT_EQ(view.getPixelValue(nullptr, 0, 0), -1074);
    EXPECT_EQ(view.getPixelValue(nullptr, 1, 0), -1020); // -1020.5 is cut, not rounded
    // Stored 2000 would give -24 by the rescale alone; as padding it reads lower than the real
    // values of this image.
    EXPECT_EQ(view.getPixelValue(nullptr, 1, 1), -1274) << "padding";
    // Gives the stored number without the rescale. It needs a frame and throws on null, where
    // getPixelValue accepts nullptr.
    EXPECT_EQ(view.getPixelValue1(view.GetImagedata(0), 0, 1), 30);
    EXPECT_EQ(view.GetPointValue(0, 1), "-1009");
    EXPECT_THROW(view.getPixelValue1(nullptr, 0, 0), std::runtime_error);
    // One step beyond the left, right and bottom edges, then a row so large that row times width,
    // 2^31, no longer fits a 32-bit int. All give 0, not the intercept.
    for (const TPoint outside : {TPoint{-1, 0}, TPoint{2, 0}, TPoint{0, 2}, TPoint{1, 1 << 30}})
        EXPECT_EQ(view.getPixelValue(nullptr, outside.X, outside.Y), 0);

    std::vector<int> line;
    EXPECT_EQ(view.getLine({0, 0}, {0, 0}, line), 0);
    // Returns the length, 3, while the line holds both ends and so four values; those outside the
    // image are 0.
    EXPECT_EQ(view.getLine({0, 0}, {3, 0}, line), 3);
    EXPECT_EQ(line, (std::vector<int>{-1074, -1020, 0, 0}));
}

TEST(DicomImage, PaddingBelowTheImageLeavesItsValuesAlone)
{
    TTestImage image(2, 1, 16, {BytesOf(std::vector<std::int16_t>{-2000, 1064})});
    image.Set(0x0103, 1).Set(0x1052, "-1024").Set(0x0120, -2000).Set(0x0121, -1999);
    EXPECT_EQ(image.Image().getPixelValue(nullptr, 1, 0), 40);
    // The rescale alone would give -3024; padding that lies below the image reads as the intercept
    // here.
    EXPECT_EQ(image.Image().getPixelValue(nullptr, 0, 0), -1024);
}

TEST(DicomImage, MeasuresRegions)
{
    TTestImage image(3, 2, 8, {{10, 20, 30, 40, 50, 60}});
    image.Set(0x1053, "2");
    image.Attributes.Add(0x0028, 0x0030).SetAsFloat(0, 20);
    image.Attributes.Add(0x0028, 0x0030).SetAsFloat(1, 10);
    double area = 0, deviation = 0, mean = 0;
    // Corners count from 1, are included and may come in reverse order: columns 2 to 3 of rows 1
    // to 2 hold 20, 30, 50, 60. The slope makes them 40, 60, 100, 120, with mean 80 and squared
    // differences of 4000 / 4 = 1000.
    image.Image().CalAverage(3, 2, 2, 1, area, deviation, mean);
    EXPECT_DOUBLE_EQ(mean, 80);
    EXPECT_DOUBLE_EQ(deviation, std::sqrt(1000));
    EXPECT_DOUBLE_EQ(area, 8); // four pixels of 2 x 1 centimetres
    // Column 99 is cut to the last one. That leaves 20 and 30, rescaled to 40 and 60: width 20,
    // centre 50.
    image.Image().ReCalMaxMin(2, 1, 99, 1);
    EXPECT_EQ(image.Image().WindowWidth(), 20);
    EXPECT_EQ(image.Image().WindowCenter(), 50);
}

TEST(DicomImage, FiltersWorkOnCopies)
{
    std::vector<std::uint16_t> step;
    // Columns 0 and 1 are 0, the others 100, which makes one upright edge.
    for (int i = 0; i < 25; ++i)
        step.push_back(i % 5 < 2 ? 0 : 100);
    TTestImage image(5, 5, 16, {BytesOf(step)});
    TDicomImage &view = image.Image();
    const auto row = [&](int x) { return view.getPixelValue(nullptr, x, 2); };
    view.findEdges();
    // The column to the right less the one to the left, weighted 1, 2, 1: 4 * 100 = 400. Column 3
    // has 100 on both sides and gives 0.
    EXPECT_EQ(row(1), 400);
    EXPECT_EQ(row(2), 400);
    EXPECT_EQ(row(3), 0);
    view.smooth();
    // The mean of nine stored pixels, 300 / 9 = 33, which shows that smoothing starts from the
    // image and not from the edges found before.
    EXPECT_EQ(row(1), 33);
    view.sharpen();
    EXPECT_EQ(row(1), 0);
    // Nine times the pixel less its eight neighbours: 900 - 500 = 400. In column 1 this is -300,
    // which is cut to 0.
    EXPECT_EQ(row(2), 400);
    view.DoProcess(OP_ADD, 70000);
    // Sums stop at the largest 16-bit value instead of wrapping round.
    EXPECT_EQ(row(2), 65535);
    view.SetUseImageBuffer(false);
    EXPECT_EQ(image.Samples(), BytesOf(step));
}

TEST(DicomImage, TakesPicturesInWithinItsBounds)
{
    TTestImage image(2, 2, 8, {TBytes(12, 9)});
    image.Set(0x0002, 3).Set(0x0004, "RGB");
    QImage red(3, 3, QImage::Format_RGB32);
    red.fill(qRgb(250, 1, 2));
    // The 3 x 3 picture starts at pixel (1, 1), so just its first pixel falls inside the 2 x 2
    // image and the rest is cut off.
    image.Image().DrawBitmapTo(red, {1, 1, 4, 4});
    EXPECT_EQ(image.Samples(), (TBytes{9, 9, 9, 9, 9, 9, 9, 9, 9, 250, 1, 2}));
}
