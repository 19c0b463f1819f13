/*
 * Checks the RLE codec at two levels: Pack shows the bytes of one PackBits segment, while Decode
 * and EncodeRLEFrame work on whole DICOM frames, a 64-byte header followed by the segments.
 * Expected bytes are written out for short inputs, and larger pictures are compared after a round
 * trip and with the DCMTK tools.
 */
#include "dicom_peer.h"
#include "imaging/codecs/rle_codec.h"

#include <gtest/gtest.h>

namespace {

using TBytes = std::vector<std::uint8_t>;

TBytes Decode(const TBytes &frame, const TFrameLayout &layout)
{
    TBytes out(DecodedLength(layout));
    DecodeRLEFrame(frame, layout, out);
    return out;
}

TBytes Pack(const TBytes &bytes)
{
    TBytes segment;
    PackBitsSegment(bytes.data(), bytes.size(), 1, segment);
    return segment;
}

const TPicture Pictures[] = {
    MakePicture("Grey8", {67, 41, 1, 8, 0}, 8),
    MakePicture("Grey16", {67, 41, 1, 16, 0}, 16, true),
    MakePicture("Color", {67, 41, 3, 8, 0}, 8),
    MakePicture("Planes", {67, 41, 3, 8, 1}, 8),
};

class RlePictures : public testing::TestWithParam<TPicture> {};

} // namespace

TEST(Rle, PacksRunsAndLiterals)
{
    // A head byte n below 128 announces n + 1 literal bytes, one above 128 repeats the next byte
    // 257 - n times. So 0xFF, 2 is a pair of twos, and the pair becomes a run even though a single
    // literal of five bytes would be shorter here.
    EXPECT_EQ(Pack({1, 2, 2, 3}), (TBytes{0, 1, 0xFF, 2, 0, 3}));
    EXPECT_EQ(Pack({1, 2, 3, 4}), (TBytes{3, 1, 2, 3, 4}));
    EXPECT_EQ(Pack({5, 5, 5, 6}), (TBytes{0xFE, 5, 0, 6}));
    EXPECT_EQ(Pack({9}), (TBytes{0, 9}));
    // A run holds at most 128 bytes, so 200 sevens split into 257 - 0x81 = 128 and 257 - 0xB9 =
    // 72.
    EXPECT_EQ(Pack(TBytes(200, 7)), (TBytes{0x81, 7, 0xB9, 7}));
}

TEST(Rle, DecodesThePublishedPackBitsExample)
{
    const TBytes segment = {0xFE, 0xAA, 0x02, 0x80, 0x00, 0x2A, 0xFD, 0xAA,
                            0x03, 0x80, 0x00, 0x2A, 0x22, 0xF7, 0xAA};
    TBytes frame(64);
    // The header holds little-endian 32-bit numbers: one segment, which starts at offset 64, right
    // behind the header.
    frame[0] = 1;
    frame[4] = 64;
    frame.insert(frame.end(), segment.begin(), segment.end());
    // The five packets give 3 + 3 + 4 + 4 + 10 = 24 bytes, the width of the single row.
    EXPECT_EQ(Decode(frame, {24, 1, 1, 8, 0}),
              (TBytes{0xAA, 0xAA, 0xAA, 0x80, 0x00, 0x2A, 0xAA, 0xAA, 0xAA, 0xAA, 0x80, 0x00,
                      0x2A, 0x22, 0xAA, 0xAA, 0xAA, 0xAA, 0xAA, 0xAA, 0xAA, 0xAA, 0xAA, 0xAA}));
}

TEST(Rle, PackedNoiseComesBack)
{
    std::minstd_rand random(1);
    for (int length = 1; length < 1500; ++length) {
        TBytes bytes(static_cast<std::size_t>(length));
        // Three possible values mix short runs with literals, and the lengths up to 1499 shift
        // where packets end.
        for (auto &byte : bytes)
            byte = random() % 3;
        const TFrameLayout layout{length, 1, 1, 8, 0};
        ASSERT_EQ(Decode(EncodeRLEFrame(bytes, layout), layout), bytes) << length;
    }
}

TEST_P(RlePictures, AgreeWithThePeerBothWays)
{
    const TPicture &picture = GetParam();
    const TBytes ours = EncodeRLEFrame(picture.Pixels, picture.Layout);
    EXPECT_EQ(Decode(ours, picture.Layout), picture.Pixels);
    EXPECT_EQ(PeerDecode("dcmdrle", "RLELossless", ours, picture), picture.Pixels);
    EXPECT_EQ(Decode(PeerEncode("dcmcrle", {}, picture), picture.Layout), picture.Pixels);
}

INSTANTIATE_TEST_SUITE_P(, RlePictures, testing::ValuesIn(Pictures), PictureName);

TEST(Rle, RefusesDamagedFrames)
{
    const TPicture &picture = Pictures[1];
    const TBytes frame = EncodeRLEFrame(picture.Pixels, picture.Layout);
    // Steps of one byte cover the whole header and the start of the first segment; from 70 on the
    // cuts are 97 bytes apart.
    for (std::size_t length = 0; length < frame.size(); length += length < 70 ? 1 : 97)
        EXPECT_ANY_THROW(Decode({frame.begin(), frame.begin() + length}, picture.Layout)) << length;

    TBytes missingSegment = frame;
    // Bytes 8 to 11 are the offset of the second segment. A 16-bit sample needs two, one for each
    // of its bytes, and the count in front still promises both.
    std::fill_n(missingSegment.begin() + 8, 4, 0);
    EXPECT_ANY_THROW(Decode(missingSegment, picture.Layout));
    // Three 8-bit colours need three segments, but this frame has two.
    EXPECT_ANY_THROW(Decode(frame, {67, 41, 3, 8, 0}));
}

TEST(Rle, RefusesMoreThanThreePlanes)
{
    const TFrameLayout layout{4, 4, 4, 8, 0};
    const TBytes pixels(64);
    EXPECT_THROW(EncodeRLEFrame(pixels, layout), std::runtime_error);
    TBytes frame(80);
    // The count agrees with the four samples of the layout, so a mismatch between them cannot be
    // what raises the error.
    frame[0] = 4;
    EXPECT_THROW(Decode(frame, layout), std::runtime_error);
}
