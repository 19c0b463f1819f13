/*
 * Pixel values are built in memory and read back as frames, either from one native block or from a
 * series of encapsulated items. For the latter, a test describes the picture, adds items, then
 * calls ReadItems, which closes the sequence, rewinds, reads the fragments and merges them into
 * frames. The elements describing the picture must be set first, because the frame count and size
 * steer how the value is split.
 */
#include "pictures.h"

#include "dicom/encoding/dicom_stream.h"
#include "dicom/encoding/wire_format.h"
#include "dicom/pixel_data.h"

#include <gtest/gtest.h>

namespace {

class PixelReading : public testing::Test {
protected:
    PixelReading() : Pixels(Data.Add(0x7FE0, 0x0010)), Out(Bytes, tsJpegLosslessSV1) {}

    void AddItem(const TBytes &bytes)
    {
        Out.WriteItemHeader(ItemTag, static_cast<std::uint32_t>(bytes.size()));
        Bytes.Write(bytes.data(), bytes.size());
    }
    void ReadItems()
    {
        Out.WriteItemHeader(SequenceDelimiterTag, 0);
        Bytes.SetPosition(0);
        TDicomStream in(Bytes, tsJpegLosslessSV1);
        in.KeepImageDataInStream = true;
        ReadFragmentItems(Pixels, in);
        MergeFragments(Pixels);
    }
    std::vector<TBytes> Frames()
    {
        std::vector<TBytes> result;
        for (const auto &frame : Pixels.Frames())
            result.push_back(BytesOf(frame->Span()));
        return result;
    }

    // Order matters: Pixels refers to an element inside Data, and Out writes into Bytes, so Data
    // and Bytes have to be constructed before them.
    TDicomAttributes Data;
    TDicomAttribute &Pixels;
    TMemoryStream Bytes;
    TDicomStream Out;
};

} // namespace

TEST_F(PixelReading, SplitsNativeFramesAndReportsEach)
{
    DescribePixels(Data, {"Grey8"}, 3);
    const std::uint32_t length = PictureWidth * PictureHeight * 3;
    Bytes.SetSize(length);
    int reported = 0;
    Data.OnLoadFrame = [&](TDicomAttribute &) { ++reported; };
    TDicomStream in(Bytes, tsExplicitLittle);
    ReadOBData(Pixels, in, length);
    EXPECT_EQ(reported, 3);
    ASSERT_EQ(Pixels.Frames().size(), 3u);
    EXPECT_EQ(Pixels.Frames()[2]->Len(), PictureWidth * PictureHeight);
}

TEST_F(PixelReading, MakesNoMoreFramesThanTheValueHolds)
{
    DescribePixels(Data, {"Grey8"}, 2000000000);
    // Room for two frames and 10 spare bytes, against two billion declared. The frame count
    // follows the data, and the spare bytes are still consumed, so the stream ends up behind the
    // value.
    const std::uint32_t length = PictureWidth * PictureHeight * 2 + 10;
    Bytes.SetSize(length);
    TDicomStream in(Bytes, tsExplicitLittle);
    ReadOBData(Pixels, in, length);
    EXPECT_EQ(Pixels.Frames().size(), 2u);
    EXPECT_EQ(Bytes.Position(), length);
}

TEST_F(PixelReading, DoesNotSplitAPictureIntoItsPixels)
{
    DescribePixels(Data, {"Grey8"}, 2000000000);
    // With a picture of 1 x 1, one byte would make a frame and the 3 MiB would give 3145728 of
    // them. The value is kept as a single frame instead.
    Data.AddVariant(0x0028, 0x0010, 1);
    Data.AddVariant(0x0028, 0x0011, 1);
    constexpr std::uint32_t length = 3 << 20;
    Bytes.SetSize(length);
    TDicomStream in(Bytes, tsExplicitLittle);
    ReadOBData(Pixels, in, length);
    EXPECT_EQ(Pixels.Frames().size(), 1u);
}

TEST_F(PixelReading, KeepsShortFramesAndDropsTheOffsetTable)
{
    DescribePixels(Data, {"Grey8"}, 3);
    const std::vector<TBytes> frames{{0xFF, 0xD8, 1, 1}, {0xFF, 0xD8}, {0xFF, 0xD8, 3, 3}};
    // Three offsets of four bytes. The item does not begin with the JPEG start marker FF D8 and
    // does not become a frame, while the two-byte frame below is kept.
    AddItem(TBytes(12)); // offsets
    for (const TBytes &frame : frames)
        AddItem(frame);
    ReadItems();
    EXPECT_EQ(Frames(), frames);
}

TEST_F(PixelReading, AcceptsFilesWithoutOffsetTable)
{
    // The first item is already a picture here, so it must not be taken for the offset table.
    DescribePixels(Data, {"Grey8"}, 2);
    AddItem({0xFF, 0xD8, 1, 1});
    AddItem({0xFF, 0xD8, 2, 2});
    ReadItems();
    EXPECT_EQ(Frames().size(), 2u);
}

TEST_F(PixelReading, JoinsTheFragmentsOfOneFrame)
{
    DescribePixels(Data, {"Grey8"}, 1);
    // An empty offset table gives no help in finding frame borders; with one frame declared, the
    // remaining items are simply joined.
    AddItem({});
    AddItem({0xFF, 0xD8, 1, 2, 3, 4, 5, 6});
    AddItem({7, 8});
    ReadItems();
    EXPECT_EQ(Frames(), std::vector<TBytes>({{0xFF, 0xD8, 1, 2, 3, 4, 5, 6, 7, 8}}));
}

TEST_F(PixelReading, JoinsTheFragmentsOfSeveralFrames)
{
    DescribePixels(Data, {"Grey8"}, 2);
    AddItem({});
    // With five fragments for two frames, a new frame starts where a fragment begins with FF D8
    // FF; the others are appended to the frame before.
    AddItem({0xFF, 0xD8, 0xFF, 1});
    AddItem({2, 2});
    AddItem({0xFF, 0xD8, 0xFF, 3});
    AddItem({4, 4});
    AddItem({5, 5});
    ReadItems();
    EXPECT_EQ(Frames(),
              std::vector<TBytes>({{0xFF, 0xD8, 0xFF, 1, 2, 2}, {0xFF, 0xD8, 0xFF, 3, 4, 4, 5, 5}}));
}
