/*
 * Checks how a list of elements handles its pictures: cropping with AssignImage, copying with
 * CloneAttributes, and the image object behind ImageData. MakePicture fills an object with known
 * pixels, and PicturePixels gives the same pixels as bytes for comparison. The image object is
 * made from the pixel data on demand and is dropped when the buffer length is set or the pixels
 * are removed.
 */
#include "pictures.h"

#include "imaging/dicom_image.h"

#include <gtest/gtest.h>

TEST(ElementImages, ACroppedCopyHoldsTheRectangleOfTheFirstFrame)
{
    const TPictureKind kinds[] = {{"Grey8"}, {"Grey16", "MONOCHROME2", 1, 16, 12}, {"Colour", "RGB", 3}};
    for (const TPictureKind &kind : kinds) {
        TDicomDataset object;
        MakePicture(object, kind, 2);
        TDicomAttributes copy;
        copy.AssignImage(object.Attributes(), 40, 5, 10, 100); // corners in any order, cut to the picture
        // Columns 10 to 39 remain, so the right edge is not part of the copy.
        EXPECT_EQ(copy.getInteger(0x0028, 0x0011), 30);
        EXPECT_EQ(copy.getInteger(0x0028, 0x0010), PictureHeight - 5);
        EXPECT_EQ(copy.getInteger(0x0028, 0x0008), 1);
        EXPECT_NE(copy.GetString(0x0008, 0x0018), object.ImageUID());

        // For Grey16 this is 1 * 16 / 8 = 2 bytes, so row y of the rectangle starts at byte (y *
        // PictureWidth + 10) * 2.
        const std::size_t pixel = kind.Samples * kind.Allocated / 8;
        const TBytes whole = PicturePixels(kind, 0, 2);
        TBytes expected;
        for (int y = 5; y < PictureHeight; ++y) {
            const auto row = whole.begin() + (y * PictureWidth + 10) * pixel;
            expected.insert(expected.end(), row, row + 30 * pixel);
        }
        ASSERT_EQ(copy.GetItem(0x7FE0, 0x0010)->Frames().size(), 1u);
        EXPECT_EQ(BytesOf(copy.GetItem(0x7FE0, 0x0010)->Frames()[0]->Span()), expected) << kind.Name;
        ASSERT_TRUE(copy.ImageData()->DecompressData(0));
    }
}

TEST(ElementImages, ACloneHasPlainPixelsOfItsOwn)
{
    TDicomDataset object;
    MakePicture(object, {"Grey16", "MONOCHROME2", 1, 16, 12}, 2);
    const auto pixels = StoredFrames(object);
    TMemoryStream stream;
    object.SaveToStream(stream, InSyntax(tsRLE));
    object.LoadFromStream(stream, true);
    const auto stored = StoredFrames(object);

    // The object holds RLE frames by now, yet the clone has the uncompressed ones, and cloning
    // must leave the compressed frames as they are.
    TDicomDataset clone(object.Attributes().CloneAttributes());
    EXPECT_EQ(StoredFrames(clone), pixels);
    EXPECT_EQ(clone.PatientName(), object.PatientName());
    EXPECT_EQ(StoredFrames(object), stored);
}

TEST(ElementImages, TheImageLivesAsLongAsItsPixels)
{
    TDicomDataset object;
    TDicomAttributes &data = object.Attributes();
    EXPECT_EQ(data.ImageData(), nullptr);
    MakePicture(object, {"Grey8"}, 1);
    // ImageDataEx only returns an image that is there already, while ImageData makes it on first
    // use.
    EXPECT_EQ(data.ImageDataEx(), nullptr);
    TDicomImage *image = data.ImageData();
    EXPECT_EQ(data.ImageDataEx(), image);
    EXPECT_EQ(data.ImageData(), image);
    EXPECT_TRUE(data.IsImageChange()); // no window to compare with
    data.SetBufferLength(diblFloat);
    EXPECT_EQ(data.ImageDataEx(), nullptr);
    // Without pixel data there is nothing to make a new image from, so ImageData gives null too.
    data.RemoveImage();
    EXPECT_EQ(data.ImageData(), nullptr);
}
