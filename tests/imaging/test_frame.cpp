/*
 * Follows the bytes of one frame between its stream, memory and decoded form. A frame made from a
 * stream notes its place and length and can drop what it has loaded or decoded, to be read again
 * on demand. A frame made from memory has no such source and keeps its bytes on a reset.
 */
#include "test_images.h"

#include <gtest/gtest.h>

TEST(Frame, StaysInItsStreamUntilAskedForAndReturnsThere)
{
    TMemoryStream stream({9, 1, 2, 3, 8});
    stream.SetPosition(1);
    TDicomImageData frame(tsRLE, 3, stream);
    // The frame takes the three bytes from position 1 and leaves the stream behind them, where a
    // next item would start.
    EXPECT_EQ(stream.Position(), 4);
    frame.ResetToStream();
    EXPECT_TRUE(frame.IsInStream());
    EXPECT_EQ(frame.Len(), 3);

    const std::uint8_t *data = frame.Data();
    EXPECT_EQ(BytesOf(frame.Span()), TBytes({1, 2, 3}));
    // A second call must give the same buffer, or pointers handed out earlier would dangle.
    EXPECT_EQ(frame.Data(), data);

    // Decoded samples are longer than the stored bytes; the way back restores the length.
    frame.SetDecoded(TByteBuffer(100));
    frame.SetColorSpaceIsConverted(true);
    EXPECT_EQ(frame.Len(), 100);
    frame.ResetToStream();
    EXPECT_FALSE(frame.HasDecompress() || frame.ColorSpaceIsConverted());
    EXPECT_EQ(frame.Len(), 3);
    EXPECT_EQ(BytesOf(frame.Span()), TBytes({1, 2, 3}));
}

TEST(Frame, FromMemoryNeverGoesToAStream)
{
    const std::uint8_t bytes[] = {4, 5};
    TDicomImageData frame(tsExplicitLittle, TByteBuffer::CopyOf(bytes));
    frame.ResetToStream();
    EXPECT_EQ(BytesOf(frame.Span()), TBytes({4, 5}));
    frame.FreeData1();
    EXPECT_EQ(frame.Data(), nullptr);
    EXPECT_TRUE(frame.Span().empty());
    // The length outlives the data, so it doesn't tell whether Data may be used.
    EXPECT_EQ(frame.Len(), 2);
}

TEST(Frame, KnowsWhetherItsStoredBytesStillHold)
{
    TMemoryStream stream({1, 2, 3});
    TDicomImageData frame(tsRLE, 3, stream);
    frame.SetDecoded(TByteBuffer::Zeroed(6));
    TByteBuffer holder;
    EXPECT_EQ(BytesOf(frame.StoredBytes(holder)), TBytes({1, 2, 3}));
    // Unlike SetDecoded, SetData changes the content, so the stored bytes no longer describe the
    // frame until a reset discards the change.
    frame.SetData(TByteBuffer::Zeroed(6)); // a turned picture
    EXPECT_FALSE(frame.HasStoredBytes());
    frame.ResetToStream();
    EXPECT_TRUE(frame.HasStoredBytes());
}

TEST(Frame, CopyReadsTheSourceInAndStandsAlone)
{
    TMemoryStream stream({1, 2, 3});
    TDicomImageData frame(tsJpegBaseline, 3, stream);
    TDicomImageData copy(frame);
    EXPECT_FALSE(frame.IsInStream());
    EXPECT_EQ(copy.ImageStream(), nullptr);
    EXPECT_EQ(copy.TransferSyntax(), tsJpegBaseline);
    frame.Data()[0] = 7;
    EXPECT_EQ(BytesOf(copy.Span()), TBytes({1, 2, 3}));
}
