/*
 * Checks cutting a rectangle out of an image, together with its overlay and a header of its own.
 * The rectangle is given as left, top, right, bottom, with right and bottom outside it, and may
 * reach beyond the picture.
 */
#include "image_model/derived/image_sector.h"
#include "support/study_images.h"

namespace {

class ImageSector : public StudyImages {};

} // namespace

TEST_F(ImageSector, ShowsARectangleWithItsGraphics)
{
    auto slice = MakeSlice(1, 8, 4); // the pixels count from 0
    TDicomAttributes &data = slice->Attributes();
    data.AddVariant(0x6000, 0x0010, 4);
    data.AddVariant(0x6000, 0x0011, 8);
    data.AddVariant(0x6000, 0x0040, "G");
    data.AddVariant(0x6000, 0x0100, 1);
    data.Add(0x6000, 0x3000).AddOBData(TByteBuffer::Zeroed(4));
    const IIsobr image = MakeImage(MakeStudy(5), *slice);
    ASSERT_TRUE(image->HasOverlay());

    ThxImageSector sector(image);
    // The picture is 8 by 4, so sector pixel (0, 0) is source pixel (6, 1), stored as 1 * 8 + 6 =
    // 14.
    ASSERT_TRUE(sector.CopySector({6, 1, 9, 5}));
    EXPECT_EQ(sector.Width(), 3);
    EXPECT_EQ(sector.Height(), 4);
    EXPECT_EQ(sector.GetPixels(0, 0), 14 - 1024);
    EXPECT_EQ(sector.GetPixels(1, 2), 31 - 1024);
    EXPECT_EQ(sector.GetPixels(2, 0), -1024); // beyond the right edge
    EXPECT_EQ(sector.GetPixels(0, 3), -1024); // beyond the bottom
    EXPECT_EQ(sector.GetOverlayRect().Left, -6);
    EXPECT_EQ(sector.GetOverlayRect().Top, -1);
    const std::string uid = sector.CopyHeader()->ImageUID();
    ThxImageSector again(image);
    ASSERT_TRUE(again.CopySector({0, 0, 3, 4}));
    // The UID depends on image and rectangle: another rectangle changes it, the same one brings it
    // back.
    EXPECT_NE(again.CopyHeader()->ImageUID(), uid);
    ASSERT_TRUE(again.CopySector({6, 1, 9, 5}));
    EXPECT_EQ(again.CopyHeader()->ImageUID(), uid);
    // An empty rectangle is refused and the former sector stays.
    EXPECT_FALSE(sector.CopySector({6, 1, 6, 5}));
    EXPECT_EQ(sector.Height(), 4);
}
