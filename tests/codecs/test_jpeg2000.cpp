/*
 * Checks the JPEG 2000 codec against OpenJPEG's command line tools and against streams that are
 * cut short or altered. Encode() and Decode() call the codec, ToolEncode() and ToolDecode() do the
 * same work with the tools through files in a temporary folder. The tools read and write colour
 * plane by plane while the codec works pixel by pixel, so the colour tests rearrange samples in
 * between. Grey and plain colour pictures must come back exactly.
 */
#include "dicom_peer.h"
#include "imaging/codecs/jpeg2000_codec.h"
#include "support/memory.h"

#include <QTemporaryDir>

#include <gtest/gtest.h>

namespace {

using TBytes = std::vector<std::uint8_t>;

TBytes Encode(const TPicture &picture)
{
    const TFrameLayout &layout = picture.Layout;
    return EncodeJpeg2000(picture.Pixels, {layout.Width, layout.Height, layout.SamplesPerPixel,
                                           layout.BitsAllocated, picture.BitsStored, picture.Signed});
}

// Gives the raw layout that the tool cannot find in the file itself, such as "67,41,1,12,u" for
// the unsigned 12 bit picture.
QString ToolFormat(const TPicture &picture, int components)
{
    return QString("%1,%2,%3,%4,%5")
        .arg(picture.Layout.Width)
        .arg(picture.Layout.Height)
        .arg(components)
        .arg(picture.BitsStored)
        .arg(picture.Signed ? 's' : 'u');
}

// The extension decides what the tool writes: j2k a bare codestream, jp2 the same within a file
// format. The input is raw with the low byte first.
TBytes ToolEncode(const TPicture &picture, const QString &format, const QString &extension,
                  const QStringList &options = {})
{
    const QTemporaryDir folder;
    WriteAll(folder.filePath("in.rawl"), picture.Pixels);
    RunProgram("opj_compress", QStringList{"-i", folder.filePath("in.rawl"), "-o",
                                           folder.filePath("out." + extension), "-F", format}
                                   + options);
    return ReadAll(folder.filePath("out." + extension));
}

TBytes ToolDecode(const TBytes &stream)
{
    const QTemporaryDir folder;
    WriteAll(folder.filePath("in.j2k"), stream);
    RunProgram("opj_decompress", {"-i", folder.filePath("in.j2k"), "-o", folder.filePath("out.rawl")});
    return ReadAll(folder.filePath("out.rawl"));
}

// The tool writes signed words without their sign extension.
TBytes StoredBits(const TPicture &picture)
{
    TBytes bytes = picture.Pixels;
    if (picture.BitsStored > 8) {
        // Touches the high bytes only. At 12 bits the mask is 0F, so -2048, stored as 00 F8,
        // becomes 00 08; at 16 bits the mask is FF and nothing changes.
        for (std::size_t i = 1; i < bytes.size(); i += 2)
            bytes[i] &= 0xFF >> (16 - picture.BitsStored);
    }
    return bytes;
}

TJpeg2000Samples Decode(TByteSpan stream, const TPicture &picture)
{
    return DecodeJpeg2000(stream, picture.Layout.Width, picture.Layout.Height);
}

const TPicture Pictures[] = {
    MakePicture("Grey8", {67, 41, 1, 8, 0}, 8),
    MakePicture("Grey12", {67, 41, 1, 16, 0}, 12),
    MakePicture("Signed12", {67, 41, 1, 16, 0}, 12, true),
    MakePicture("Grey16", {67, 41, 1, 16, 0}, 16),
    MakePicture("Tiny", {5, 3, 1, 16, 0}, 16),
};

class Jpeg2000Pictures : public testing::TestWithParam<TPicture> {};

} // namespace

TEST_P(Jpeg2000Pictures, AgreeWithThePeerBothWays)
{
    const TPicture &picture = GetParam();
    const TBytes ours = Encode(picture);
    const TJpeg2000Samples back = Decode(ours, picture);
    EXPECT_EQ(back.BytesPerSample, picture.Layout.BytesPerSample());
    EXPECT_EQ(Bytes(back.Data.Span()), picture.Pixels);
    EXPECT_EQ(ToolDecode(ours), StoredBits(picture));
    // Six resolutions mean halving five times, and 2^5 is 32, so the picture of 5 by 3 is left
    // out.
    if (picture.Layout.Width > 32) { // the tool always asks for six resolutions
        EXPECT_EQ(Bytes(Decode(ToolEncode(picture, ToolFormat(picture, 1), "j2k"), picture).Data.Span()),
                  picture.Pixels);
    }
}

INSTANTIATE_TEST_SUITE_P(, Jpeg2000Pictures, testing::ValuesIn(Pictures), PictureName);

TEST(Jpeg2000, ColorComesBackByPixel)
{
    const TPicture color = MakePicture("Color", {67, 41, 3, 8, 0}, 8);
    const TBytes ours = Encode(color);
    const TJpeg2000Samples back = Decode(ours, color);
    EXPECT_EQ(back.SamplesPerPixel, 3);
    EXPECT_EQ(Bytes(back.Data.Span()), color.Pixels);

    TBytes planes;
    // Collects all first samples, then all second and all third ones, as the tool lays them out.
    for (std::size_t c = 0; c < 3; ++c)
        for (std::size_t i = c; i < color.Pixels.size(); i += 3)
            planes.push_back(color.Pixels[i]);
    EXPECT_EQ(ToolDecode(ours), planes);
    TPicture raw = color;
    raw.Pixels = planes;
    for (const char *container : {"j2k", "jp2"})
        EXPECT_EQ(Bytes(Decode(ToolEncode(raw, ToolFormat(raw, 3), container), raw).Data.Span()),
                  color.Pixels);
}

TEST(Jpeg2000, SubsampledColorFillsEveryPixel)
{
    TPicture flat = MakePicture("Flat", {64, 32, 1, 8, 0}, 8);
    // One full plane of 64 by 32 tens is followed by two planes of 32 by 16, matching the 2x2
    // steps in the format below. Decoding must widen the small planes, so that every pixel reads
    // 10, 20, 30.
    flat.Pixels.assign(64 * 32, 10);
    flat.Pixels.insert(flat.Pixels.end(), 32 * 16, 20);
    flat.Pixels.insert(flat.Pixels.end(), 32 * 16, 30);
    const TJpeg2000Samples back = Decode(ToolEncode(flat, ToolFormat(flat, 3) + "@1x1:2x2:2x2", "j2k"), flat);
    ASSERT_EQ(back.Data.Size(), 64u * 32 * 3);
    for (std::size_t i = 0; i < back.Data.Size(); ++i)
        ASSERT_EQ(back.Data.Data()[i], 10 * (i % 3 + 1));
}

TEST(Jpeg2000, KeepsWordsThatNeedMoreBitsThanStated)
{
    TPicture picture = MakePicture("Signed", {67, 41, 1, 16, 0}, 16, true);
    // The pixels use all 16 bits whatever is stated, so an encoder that trusted the stated number
    // would cut them off.
    for (const int stated : {0, 8, 12}) {
        picture.BitsStored = stated;
        EXPECT_EQ(Bytes(Decode(Encode(picture), picture).Data.Span()), picture.Pixels) << stated;
    }
}

TEST(Jpeg2000, RefusesTwoComponents)
{
    TPicture picture = MakePicture("Pair", {64, 64, 1, 8, 0}, 8);
    // The second plane is all zeros; it is there only to make the count of components two.
    picture.Pixels.resize(2 * picture.Pixels.size());
    EXPECT_THROW(Decode(ToolEncode(picture, ToolFormat(picture, 2), "j2k"), picture), std::runtime_error);
}

TEST(Jpeg2000, RefusesDamagedStreams)
{
    for (const TPicture &picture : Pictures) {
        const TBytes stream = Encode(picture);
        // Leaves out cuts within the last four bytes, where a stream may lack no more than its end
        // mark; the next test deals with those.
        for (std::size_t length = 0; length + 4 < stream.size(); length += 23)
            EXPECT_ANY_THROW(Decode(TByteSpan(stream).first(length), picture)) << picture.Name << length;
        // Shows that the refusals above came from the cuts and not from the stream as a whole.
        EXPECT_NO_THROW(Decode(stream, picture));
        EXPECT_THROW(DecodeJpeg2000(stream, picture.Layout.Width, picture.Layout.Height + 1),
                     std::runtime_error);
    }
}

// Some devices leave it out; whoever then fills up a fragment adds a zero.
TEST(Jpeg2000, TakesStreamsThatLackOnlyTheEndMark)
{
    const TPicture picture = MakePicture("Tiles", {96, 64, 1, 8, 0}, 8);
    // Tiles of 64 by 64 split the 96 by 64 picture in two, so some cuts fall in or before the
    // second tile with the first one complete. These must be refused too.
    TBytes stream = ToolEncode(picture, ToolFormat(picture, 1), "j2k", {"-t", "64,64"});
    for (std::size_t length = 0; length < stream.size() - 2; ++length)
        EXPECT_ANY_THROW(Decode(TByteSpan(stream).first(length), picture)) << length;
    stream.resize(stream.size() - 2);
    // The first pass decodes the stream without its two byte end mark, the second with one zero in
    // that place.
    for (int i = 0; i < 2; ++i, stream.push_back(0))
        EXPECT_EQ(Bytes(Decode(stream, picture).Data.Span()), picture.Pixels) << i;
}

// The library would take hundreds of megabytes before it sees the damage.
TEST(Jpeg2000, RefusesHeadersThatAskForTooMuch)
{
    const TPicture picture = MakePicture("Large", {512, 512, 1, 8, 0}, 8);
    const TBytes stream = Encode(picture);
    // Where the peak cannot be reset the measurement means nothing, and the check at the end is
    // passed over.
    const bool measured = ResetPeakMemory();
    const std::int64_t before = PeakMemory();
    // Offsets into the size segment at the start of the codestream. The changes ask for a width or
    // height of 32512, for 171 by 171 tiles of 3 by 3 pixels, and for 8192 components.
    const std::pair<int, TBytes> changes[] = {
        {8, {0, 0, 0x7F, 0}},           // width
        {12, {0, 0, 0x7F, 0}},          // height
        {24, {0, 0, 0, 3, 0, 0, 0, 3}}, // tile size
        {40, {0x20, 0}},                // components
    };
    for (const auto &[at, bytes] : changes) {
        TBytes damaged = stream;
        std::ranges::copy(bytes, damaged.begin() + at);
        EXPECT_THROW(Decode(damaged, picture), std::runtime_error) << at;
    }
    // The limit of 20 MiB covers all four attempts together, since the peak is not reset between
    // them.
    EXPECT_TRUE(!measured || PeakMemory() - before < 20 << 20) << PeakMemory() - before;
}
