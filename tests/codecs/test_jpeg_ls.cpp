/*
 * Runs small pictures through the JPEG-LS encoder and decoder and compares the bytes, both within
 * our own codec and against the DCMTK tools. Decode sizes its output from the layout before
 * calling the codec, so a test can decode a stream with another layout than the one it was encoded
 * with. Tests pick pictures by their place in Pictures, so the order of its entries matters.
 */
#include "dicom_peer.h"
#include "imaging/codecs/jpeg_ls_codec.h"

#include <gtest/gtest.h>

namespace {

using TBytes = std::vector<std::uint8_t>;

TBytes Decode(TByteSpan stream, const TFrameLayout &layout)
{
    TBytes out(DecodedLength(layout));
    JpegLsDecodeBuffer(stream, layout, out);
    return out;
}

const TPicture Pictures[] = {
    MakePicture("Grey8", {67, 41, 1, 8, 0}, 8),
    MakePicture("Grey16", {67, 41, 1, 16, 0}, 16, true),
    MakePicture("Color", {67, 41, 3, 8, 0}, 8),
};
const TPicture &Color = Pictures[2];

class JpegLsPictures : public testing::TestWithParam<TPicture> {};

} // namespace

TEST_P(JpegLsPictures, AgreeWithThePeerBothWays)
{
    const TPicture &picture = GetParam();
    const TBytes ours = JpegLsEncodeBuffer(picture.Pixels, picture.Layout);
    EXPECT_EQ(Decode(ours, picture.Layout), picture.Pixels);
    // The peer reads our stream as well, since a mistake shared by our encoder and decoder would
    // pass the round trip above.
    EXPECT_EQ(PeerDecode("dcmdjpls", "JPEGLSLossless", ours, picture), picture.Pixels);
    for (const char *interleave : {"+il", "+is", "+in"}) {
        const TBytes theirs = PeerEncode("dcmcjpls", {"+el", interleave}, picture);
        EXPECT_EQ(Decode(theirs, picture.Layout), picture.Pixels) << interleave;
    }
}

INSTANTIATE_TEST_SUITE_P(, JpegLsPictures, testing::ValuesIn(Pictures), PictureName);

TEST(JpegLs, ColorByPixelStoredAsPlanesComesBack)
{
    TFrameLayout planes = Color.Layout;
    planes.PlanarConfiguration = 1;
    // The bytes are still by pixel although the layout says planes. If the thirds of the buffer
    // were woven together as planes, byte 1 of the result would come from byte 67 * 41 = 2747 of
    // the input.
    const TBytes mislabelled = JpegLsEncodeBuffer(Color.Pixels, planes);
    EXPECT_EQ(Decode(mislabelled, Color.Layout), Color.Pixels);
}

TEST(JpegLs, PlanesAreFilledWhenTheImageKeepsThem)
{
    TFrameLayout planes = Color.Layout;
    planes.PlanarConfiguration = 1;
    const TBytes samples = Decode(JpegLsEncodeBuffer(Color.Pixels, Color.Layout), planes);
    EXPECT_EQ(Decode(JpegLsEncodeBuffer(samples, planes), planes), samples);
    // In planes the first colour of the second pixel comes second, which is byte 3 by pixel; the
    // second colour starts after 2747 samples with what was byte 1.
    EXPECT_EQ(samples[1], Color.Pixels[3]);
    EXPECT_EQ(samples[planes.Pixels()], Color.Pixels[1]);
}

TEST(JpegLs, EightBitSamplesWidenToTheImagesWords)
{
    TFrameLayout words = Pictures[0].Layout;
    words.BitsAllocated = 16;
    const TBytes samples = Decode(JpegLsEncodeBuffer(Pictures[0].Pixels, Pictures[0].Layout), words);
    // The low byte comes first: a sample of 200 has to come out as 200, 0.
    for (std::size_t i = 0; i < Pictures[0].Pixels.size(); ++i)
        ASSERT_EQ(samples[2 * i] | samples[2 * i + 1] << 8, Pictures[0].Pixels[i]);
}

TEST(JpegLs, NoiseFitsItsBuffer)
{
    TPicture noise = Pictures[1];
    // The fixed seed repeats the same noise on each run. Noise hardly compresses, so the stream
    // can outgrow the picture's 5494 bytes.
    std::minstd_rand random(3);
    for (auto &byte : noise.Pixels)
        byte = static_cast<std::uint8_t>(random() >> 7);
    EXPECT_EQ(Decode(JpegLsEncodeBuffer(noise.Pixels, noise.Layout), noise.Layout), noise.Pixels);
}

TEST(JpegLs, RefusesDamagedStreams)
{
    for (const TPicture &picture : Pictures) {
        const TBytes stream = JpegLsEncodeBuffer(picture.Pixels, picture.Layout);
        // Cuts start with an empty stream and leave out the last four bytes. The sum on the left
        // cannot wrap below zero as size() - 4 could.
        for (std::size_t length = 0; length + 4 < stream.size(); length += 23)
            EXPECT_ANY_THROW(Decode(TByteSpan(stream).first(length), picture.Layout)) << length;
        TBytes gap = stream;
        // The end marker in the last two bytes stays, so the loss cannot be noticed from a missing
        // end.
        gap.erase(gap.begin() + gap.size() / 2, gap.end() - 2);
        EXPECT_ANY_THROW(Decode(gap, picture.Layout));
        TFrameLayout other = picture.Layout;
        ++other.Width;
        EXPECT_THROW(Decode(stream, other), std::runtime_error);
    }
}

TEST(JpegLs, ReadsSamplesPaddedWithAZeroByte)
{
    for (const TPicture &picture : Pictures) {
        TBytes stream = JpegLsEncodeBuffer(picture.Pixels, picture.Layout);
        // The zero lands between the coded samples and the two-byte end marker.
        stream.insert(stream.end() - 2, 0);
        EXPECT_EQ(Decode(stream, picture.Layout), picture.Pixels) << picture.Name;
    }
}

TEST(JpegLs, TinyPicturesInPlanesKeepTheirColours)
{
    for (const int side : {1, 3, 8}) {
        const TPicture picture = MakePicture("Tiny", {side, side + 1, 3, 8, 0}, 8);
        const TBytes theirs = PeerEncode("dcmcjpls", {"+el", "+in"}, picture);
        EXPECT_EQ(Decode(theirs, picture.Layout), picture.Pixels) << side;
    }
}
