/*
 * Draws on small bitmaps and reads the pixels back as lists of points. Drawn scans row by row and
 * takes the pixels at MaxRange(), so its points are ordered by y and then x, whichever way a line
 * was drawn. Line starts from a fresh 8 by 8 bitmap, so no earlier drawing leaks into a result.
 */
#include "imaging/bitmap16.h"

#include <gtest/gtest.h>

#include <algorithm>

namespace {

using TPoints = std::vector<std::pair<int, int>>;

TPoints Drawn(const TDicomBitmap16 &bitmap)
{
    TPoints points;
    for (int y = 0; y < bitmap.Height(); ++y)
        for (int x = 0; x < bitmap.Width(); ++x)
            if (bitmap.GetPixelS(x, y) == bitmap.MaxRange())
                points.emplace_back(x, y);
    return points;
}

TPoints Line(int x1, int y1, int x2, int y2, bool last)
{
    TDicomBitmap16 bitmap;
    bitmap.SetSize(8, 8);
    bitmap.LineS(x1, y1, x2, y2, 1, last);
    return Drawn(bitmap);
}

} // namespace

TEST(Bitmap16, DataBitsSetTheRange)
{
    TDicomBitmap16 bitmap;
    EXPECT_EQ(bitmap.MaxRange(), 4095);
    bitmap.SetDataBits(16);
    EXPECT_EQ(bitmap.MaxRange(), 65535);
    // Eight is not taken over, and the depth stays at 16.
    bitmap.SetDataBits(8);
    EXPECT_EQ(bitmap.DataBits(), 16);
}

TEST(Bitmap16, KeepsPixelsWhileTheSizeStays)
{
    TDicomBitmap16 bitmap;
    bitmap.SetSize(3, 2);
    bitmap.SetPixelS(2, 1, 77);
    bitmap.SetSize(3, 2);
    EXPECT_EQ(bitmap.GetScanLine(1)[2], 77);
    // Six pixels as before, but in another shape: the 77 must not survive it.
    bitmap.SetSize(2, 3);
    EXPECT_EQ(std::count(bitmap.GetData(), bitmap.GetData() + 6, 0), 6);
}

TEST(Bitmap16, DrawsLines)
{
    EXPECT_EQ(Line(1, 5, 3, 5, false), (TPoints{{1, 5}, {2, 5}}));
    EXPECT_EQ(Line(1, 5, 3, 5, true), (TPoints{{1, 5}, {2, 5}, {3, 5}}));
    EXPECT_EQ(Line(4, 3, 4, 1, false), (TPoints{{4, 2}, {4, 3}}));
    // A slanted line keeps its end point even without last, while the level and upright ones above
    // leave it out.
    EXPECT_EQ(Line(0, 0, 3, 1, false), (TPoints{{0, 0}, {1, 0}, {2, 1}, {3, 1}}));
    EXPECT_EQ(Line(3, 1, 0, 0, false), Line(0, 0, 3, 1, false));
    EXPECT_EQ(Line(2, 7, 3, 5, false), (TPoints{{3, 5}, {3, 6}, {2, 7}}));
}

TEST(Bitmap16, CutsLinesAtItsEdges)
{
    // The x distance of 4000000000 does not fit a 32-bit int, yet exactly the 8 pixels inside are
    // drawn.
    EXPECT_EQ(Line(-2000000000, 3, 2000000000, 3, true).size(), 8u);
    EXPECT_EQ(Line(-2000000000, -2000000000, 2000000000, 2000000000, true).size(), 8u);
    EXPECT_TRUE(Line(9, 0, 9, 7, true).empty());
    EXPECT_TRUE(Line(-5, 3, -1, 4, true).empty());
}

TEST(Bitmap16, TextContrastsWithThePictureBelow)
{
    TDicomBitmap16 bitmap;
    bitmap.SetSize(60, 40);
    std::fill(bitmap.GetData(), bitmap.GetData() + 60 * 40, 100);
    bitmap.TextOut(5, 5, "HH");
    const auto bright = Drawn(bitmap);
    ASSERT_FALSE(bright.empty());

    std::fill(bitmap.GetData(), bitmap.GetData() + 60 * 40, 4000);
    bitmap.TextOut(5, 5, "HH");
    for (const auto &[x, y] : bright)
        EXPECT_EQ(bitmap.GetPixelS(x, y), 0);
    bitmap.TextOut(-10, 35, "HHHHHHHHHHHHHHHHHH");
}
