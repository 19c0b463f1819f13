/*
 * Checks the JPEG codec in three ways: against its own output, against DCMTK's tools in both
 * directions, and with damaged streams. Encode() and Decode() choose the routine by sample size,
 * so the tests need only name a picture and a mode. Lossless results must match byte for byte,
 * while lossy ones may differ by a few steps.
 */
#include "dicom_peer.h"
#include "imaging/codecs/jpeg_codec.h"

#include <gtest/gtest.h>

#include <cstring>

namespace {

using TBytes = std::vector<std::uint8_t>;

const char *const Lossless = "JPEGLossless:Non-hierarchical-1stOrderPrediction";

TJpegImage ImageOf(const TPicture &picture)
{
    const TFrameLayout &layout = picture.Layout;
    return {layout.Width, layout.Height, layout.SamplesPerPixel,
            layout.SamplesPerPixel == 3 ? pcRGB : pcMonochrome2};
}

// The stream, not the picture, decides on the decoder: precision 8 goes to DecodeJpeg8, 12 to
// DecodeJpeg12, 16 to DecodeJpeg16. A stream without a readable precision gives 0 and lands in
// DecodeJpeg8, which has to refuse it. Bytes() copies the result before the temporary buffer is
// gone.
TBytes Decode(TByteSpan stream, const TJpegImage &image)
{
    const int precision = ScanJpegPrecision(stream);
    if (precision > 12)
        return Bytes(DecodeJpeg16(stream, image).Span());
    return Bytes((precision > 8 ? DecodeJpeg12 : DecodeJpeg8)(stream, image).Span());
}

TBytes Encode(const TPicture &picture, TJpegMode mode, int quality = 100)
{
    // Pictures with two bytes per sample go to EncodeJpeg12 even when they use 16 bits; this works
    // in lossless mode only.
    const auto encode = picture.Layout.BitsAllocated > 8 ? EncodeJpeg12 : EncodeJpeg8;
    return encode(picture.Pixels, ImageOf(picture), mode, quality);
}

int LargestDifference(const TBytes &a, const TBytes &b, int bytesPerSample)
{
    EXPECT_EQ(a.size(), b.size());
    int largest = 0;
    // A size mismatch is reported above but does not stop the function, hence the shorter length
    // as the limit. Samples are compared as unsigned words, so signed pictures are no use here: -1
    // against 0 would count as 65535.
    for (std::size_t i = 0; i < std::min(a.size(), b.size()); i += static_cast<std::size_t>(bytesPerSample)) {
        std::uint16_t x = 0, y = 0;
        std::memcpy(&x, &a[i], static_cast<std::size_t>(bytesPerSample));
        std::memcpy(&y, &b[i], static_cast<std::size_t>(bytesPerSample));
        largest = std::max(largest, std::abs(x - y));
    }
    return largest;
}

const TPicture Grey8 = MakePicture("Grey8", {67, 41, 1, 8, 0}, 8);
const TPicture Grey12 = MakePicture("Grey12", {67, 41, 1, 16, 0}, 12);
const TPicture Color = MakePicture("Color", {67, 41, 3, 8, 0}, 8);
// Later tests take Pictures[3] for the 16 bit picture, so the order matters.
const TPicture Pictures[] = {
    Grey8,
    MakePicture("Grey10", {67, 41, 1, 16, 0}, 10),
    Grey12,
    MakePicture("Grey16", {67, 41, 1, 16, 0}, 16),
    MakePicture("Signed16", {67, 41, 1, 16, 0}, 16, true),
    Color,
};

class JpegPictures : public testing::TestWithParam<TPicture> {};

} // namespace

TEST_P(JpegPictures, LosslessAgreesWithThePeerBothWays)
{
    const TPicture &picture = GetParam();
    const TBytes ours = Encode(picture, jmLossless);
    // The stream becomes an item of a DICOM file, and items must have an even length.
    EXPECT_EQ(ours.size() % 2, 0u);
    EXPECT_EQ(Decode(ours, ImageOf(picture)), picture.Pixels);
    EXPECT_EQ(PeerDecode("dcmdjpeg", Lossless, ours, picture), picture.Pixels);
    // The peer encodes once with its first order predictor and once with predictor 6, so more than
    // one prediction is decoded.
    EXPECT_EQ(Decode(PeerEncode("dcmcjpeg", {"+e1"}, picture), ImageOf(picture)), picture.Pixels);
    EXPECT_EQ(Decode(PeerEncode("dcmcjpeg", {"+el", "+sv", "6"}, picture), ImageOf(picture)), picture.Pixels);
}

INSTANTIATE_TEST_SUITE_P(, JpegPictures, testing::ValuesIn(Pictures), PictureName);

TEST(Jpeg, LossyAgreesWithThePeer)
{
    EXPECT_LE(LargestDifference(Decode(Encode(Grey8, jmBaseline), ImageOf(Grey8)), Grey8.Pixels, 1), 2);
    EXPECT_LE(LargestDifference(Decode(Encode(Color, jmBaseline), ImageOf(Color)), Color.Pixels, 1), 2);
    EXPECT_LE(LargestDifference(Decode(Encode(Grey12, jmExtended), ImageOf(Grey12)), Grey12.Pixels, 2), 4);

    const TBytes baseline = Encode(Grey8, jmBaseline);
    EXPECT_LE(LargestDifference(PeerDecode("dcmdjpeg", "JPEGBaseline", baseline, Grey8), Grey8.Pixels, 1), 2);
    const TBytes extended = PeerEncode("dcmcjpeg", {"+ee", "+q", "100"}, Grey12);
    EXPECT_LE(LargestDifference(Decode(extended, ImageOf(Grey12)), Grey12.Pixels, 2), 4);

    // For baseline colour the peer converts RGB to YBR, so the decoder must be told to convert
    // back. With +s4 the colour is not subsampled, which would push the difference far beyond 4.
    TJpegImage ybr = ImageOf(Color);
    ybr.PhotometricCode = pcYBRFull;
    const TBytes color = PeerEncode("dcmcjpeg", {"+eb", "+q", "100", "+s4"}, Color);
    EXPECT_LE(LargestDifference(Decode(color, ybr), Color.Pixels, 1), 4);
}

TEST(Jpeg, TheColorModelComesFromTheCallerThenFromTheMarkers)
{
    TJpegImage image = ImageOf(Color);
    const auto decodeAs = [&](const TBytes &stream, int code) {
        image.PhotometricCode = code;
        return Bytes(DecodeJpeg8(stream, image).Span());
    };
    const TBytes rgb = Encode(Color, jmLossless); // with an Adobe marker that says RGB
    EXPECT_EQ(decodeAs(rgb, pcByMarkers), Color.Pixels);
    // Forcing a conversion on samples that were RGB all along must change them, which shows that
    // the caller's word outranks the marker.
    EXPECT_NE(decodeAs(rgb, pcYBRFull), Color.Pixels);

    image.PhotometricCode = pcYBRFull;
    // Samples declared as YBR are stored as they are, so reading them as RGB gives the input back,
    // while following the JFIF marker converts them.
    const TBytes ybr = EncodeJpeg8(Color.Pixels, image, jmBaseline, 100); // with a JFIF marker
    EXPECT_EQ(decodeAs(ybr, pcByMarkers), decodeAs(ybr, pcYBRFull));
    EXPECT_LE(LargestDifference(decodeAs(ybr, pcRGB), Color.Pixels, 1), 2);
    EXPECT_NE(decodeAs(ybr, pcYBRFull), decodeAs(ybr, pcRGB));

    TBytes unmarked = ybr;
    ASSERT_EQ(unmarked[3], 0xE0);
    // Turns the JFIF segment, APP0, into an APP12 segment that says nothing about colour. Without
    // a hint the samples must come out unconverted.
    unmarked[3] = 0xEC;
    EXPECT_EQ(decodeAs(unmarked, pcByMarkers), decodeAs(ybr, pcRGB));
}

TEST(Jpeg, LosslessYbrKeepsEverySample)
{
    TJpegImage image = ImageOf(Color);
    // The 4:2:2 in the name must not lead the lossless encoder to drop colour samples.
    image.PhotometricCode = pcYBRFull422;
    const TBytes stream = EncodeJpeg8(Color.Pixels, image, jmLossless, 0);
    image.PhotometricCode = pcRGB; // hands the stored samples out as they are
    EXPECT_EQ(Bytes(DecodeJpeg8(stream, image).Span()), Color.Pixels);
}

TEST(Jpeg, LossyModesRefuseMoreThan12Bits)
{
    EXPECT_THROW(Encode(Pictures[3], jmExtended), std::runtime_error);
}

TEST(Jpeg, RefusesDamagedStreams)
{
    const TBytes streams[] = {Encode(Grey8, jmBaseline), Encode(Grey12, jmExtended),
                              Encode(Color, jmLossless), Encode(Pictures[3], jmLossless),
                              PeerEncode("dcmcjpeg", {"+ep"}, Grey8)};
    const TPicture *const pictures[] = {&Grey8, &Grey12, &Color, &Pictures[3], &Grey8};
    for (std::size_t i = 0; i < std::size(streams); ++i) {
        const TBytes &stream = streams[i];
        const TJpegImage image = ImageOf(*pictures[i]);
        // Cuts every 23 bytes and stays more than ten bytes short of the end, because a stream
        // that lacks only its end marker is accepted, as shown below.
        for (std::size_t length = 0; length + 10 < stream.size(); length += 23)
            EXPECT_ANY_THROW(Decode(TByteSpan(stream).first(length), image)) << i << " cut to " << length;
        TJpegImage other = image;
        ++other.Height;
        EXPECT_THROW(Decode(stream, other), std::runtime_error);
    }
    const TBytes &baseline = streams[0];
    // The end marker takes two bytes, and a zero may follow to make the length even; then three
    // have to go.
    const std::size_t end = baseline.size() - (baseline.back() == 0 ? 3 : 2);
    EXPECT_EQ(Decode(TByteSpan(baseline).first(end), ImageOf(Grey8)), Decode(baseline, ImageOf(Grey8)))
        << "only the end marker is missing";
}

TEST(Jpeg, FindsThePrecision)
{
    const auto scan = [](TBytes bytes) { return ScanJpegPrecision(bytes); };
    // The comment segment is skipped by its length, 4, which includes the two length bytes. FF 01
    // has no length at all, and the frame header after it gives 12.
    EXPECT_EQ(scan({0xFF, 0xD8, 0xFF, 0xFE, 0, 4, 'a', 'b', 0xFF, 0x01, 0xFF, 0xC3, 0, 11, 12, 0}), 12);
    // A segment that claims more bytes than there are ends the search with 0.
    EXPECT_EQ(scan({0xFF, 0xD8, 0xFF, 0xFE, 0xFF, 0xFF, 1, 2, 3}), 0);
    // Where a marker is due there are zeros, so the scan stops rather than hunting for the frame
    // header further on.
    EXPECT_EQ(scan({0xFF, 0xD8, 0, 0, 0xFF, 0xC0, 0, 11, 8, 0}), 0);
    EXPECT_EQ(scan({}), 0);
}
