/*
 * Decodes frames in memory and compares the resulting bytes. Twin sample files of one picture
 * check the decoders against each other, while frames built by hand fix colour order, palettes,
 * sign and bit position, and what empty or cut data does. The later tests follow a frame through
 * its states: stored stream, decoded samples, float values, back to the stream and decoded again,
 * or left as stored after a failure. Decoding replaces the bytes of a frame, so expected bytes are
 * copied out before it is touched again.
 */
#include "test_images.h"

#include "imaging/codecs/jpeg2000_codec.h"
#include "imaging/codecs/jpeg_codec.h"
#include "imaging/codecs/jpeg_ls_codec.h"

#include <gtest/gtest.h>

#include <cmath>
#include <tuple>

namespace {

TBytes DecodedFrame(TDicomImage &image, int index)
{
    // Decoding comes first, because until then the frame's span shows the stored stream.
    EXPECT_TRUE(image.DecompressData(index));
    return BytesOf(image.GetImagedata(index)->Span());
}

// The largest difference of two samples, and the mean one.
std::pair<int, double> Difference(const TBytes &a, const TBytes &b, int bits)
{
    EXPECT_EQ(a.size(), b.size());
    const std::size_t step = bits > 8 ? 2 : 1;
    int largest = 0;
    double sum = 0;
    for (std::size_t i = 0; i + step <= std::min(a.size(), b.size()); i += step) {
        const auto sample = [&](const TBytes &bytes) {
            // Low byte first and read as signed: FF FF is -1, one away from 00 00 and not 65535.
            return step == 1 ? bytes[i] : static_cast<std::int16_t>(bytes[i] | bytes[i + 1] << 8);
        };
        const int difference = std::abs(sample(a) - sample(b));
        largest = std::max(largest, difference);
        sum += difference;
    }
    // The size divided by step is the number of samples: 8 bytes of 16-bit samples with a sum of 4
    // give 4 * 2 / 8 = 1.
    return {largest, sum * static_cast<double>(step) / static_cast<double>(a.size())};
}

// Two files of one picture, and how far they may differ.
struct TTwins {
    const char *Plain, *Other;
    int Largest = 0;
    double Mean = 0;
};

// Pairs without numbers must agree in every sample. The last three lose something in a colour
// conversion or in lossy coding, and may be 6 or 2 off at one sample but only 1 on average.
constexpr TTwins Twins[] = {
    {"MR_small", "MR_small_expb"},
    {"MR_small", "MR_small_implicit"},
    {"MR_small", "MR_small_jp2klossless"},
    {"MR_small", "MR_small_jpeg_ls_lossless"},
    {"MR_small", "MR_small_padded"},
    {"MR_small", "MR_small_RLE"},
    {"emri_small", "emri_small_big_endian"},
    {"emri_small", "emri_small_jpeg_2k_lossless"},
    {"emri_small", "emri_small_jpeg_ls_lossless"},
    {"emri_small", "emri_small_RLE"},
    {"693_UNCR", "693_J2KR"}, // signed
    {"693_UNCI", "693_J2KI"},
    {"JPEG2000_UNC", "JPEG2000"},
    {"MR2_UNCR", "MR2_J2KR"},
    {"US1_UNCR", "US1_J2KR"},
    {"US1_UNCI", "US1_J2KI"},
    {"rtdose", "rtdose_expb"}, // 32 bits
    {"SC_rgb", "SC_rgb_rle"},
    {"SC_rgb", "SC_rgb_16bit"},
    {"SC_rgb", "SC_rgb_expb_32bit"},
    {"SC_rgb", "SC_rgb_jpeg_gdcm"},
    {"SC_rgb", "SC_rgb_gdcm_KY"},
    {"SC_rgb_2frame", "SC_rgb_rle_2frame"},
    {"SC_rgb_dcmtk_ebcr_dcmd", "SC_rgb_dcmtk_+eb+cr"},
    {"SC_rgb_dcmtk_ebcyn1_dcmd", "SC_rgb_dcmtk_+eb+cy+n1"},
    {"SC_rgb_dcmtk_ebcynp_dcmd", "SC_rgb_dcmtk_+eb+cy+np"},
    {"SC_rgb_dcmtk_ebcys4_dcmd", "SC_rgb_dcmtk_+eb+cy+s4"},
    {"SC_rgb_jpeg_dcmd", "SC_jpeg_no_color_transform"},
    {"SC_ybr_full_uncompressed", "SC_ybr_full_422_uncompressed"},
    {"SC_rgb_small_odd", "SC_rgb_small_odd_big_endian"},
    {"color-px", "color-pl"},      // planes
    {"OBXXXX1A", "OBXXXX1A_rle"},  // palette
    {"OBXXXX1A", "OBXXXX1A_expb"}, // its tables are big endian too
    {"gdcm-US-ALOKA-16", "gdcm-US-ALOKA-16_big"},
    {"JLSL_RGB_ILV0", "JLSL_RGB_ILV2"},
    {"SC_rgb", "SC_ybr_full_uncompressed", 6, 1},
    {"SC_rgb", "SC_rgb_jls_lossy_line", 2, 1},
    {"SC_rgb", "SC_rgb_jpeg_dcmtk", 6, 1},
};

} // namespace

TEST(Decoding, FilesOfOnePictureGiveTheSameSamples)
{
    for (const TTwins &twins : Twins) {
        SCOPED_TRACE(std::string(twins.Plain) + " and " + twins.Other);
        const QString plainFile = SampleFile(twins.Plain), otherFile = SampleFile(twins.Other);
        // Sample files need not be present; a pair that lacks one is passed over without a
        // failure.
        if (plainFile.isEmpty() || otherFile.isEmpty())
            continue;
        TDicomDataset plainObject, otherObject;
        plainObject.LoadFromFile(plainFile, true);
        otherObject.LoadFromFile(otherFile, true);
        TDicomImage &plain = *plainObject.Attributes().ImageData();
        TDicomImage &other = *otherObject.Attributes().ImageData();
        ASSERT_EQ(plain.GetFrameCount(), other.GetFrameCount());
        for (int i = 0; i < plain.GetFrameCount(); ++i) {
            const auto [largest, mean] =
                Difference(DecodedFrame(plain, i), DecodedFrame(other, i), plain.Bits());
            EXPECT_LE(largest, twins.Largest);
            EXPECT_LE(mean, twins.Mean);
        }
    }
}

namespace {

// One picture of four pixels in every form that a native file may give it.
struct TColourForm {
    const char *Name;
    TBytes Stored;
    const char *Photometric = "RGB";
    int Planar = 0;
    int Bits = 8;
    const char *Maker = "";
};

const TBytes Colours{255, 0, 0, 10, 20, 30, 0, 255, 0, 128, 128, 128};

// All four hold the pixels of Colours. The planes list four reds, then four greens, then four
// blues. In the 16-bit form the low byte comes first and only the high byte counts, so 1, 255
// becomes 255.
const TColourForm ColourForms[] = {
    {"by pixel", Colours},
    {"in planes", {255, 10, 0, 128, 0, 20, 255, 128, 0, 30, 0, 128}, "RGB", 1},
    {"blue first", {0, 0, 255, 30, 20, 10, 0, 255, 0, 128, 128, 128}, "RGB", 0, 8, "Brelux"},
    {"16 bits",
     {1, 255, 2, 0, 3, 0, 4, 10, 5, 20, 6, 30, 7, 0, 8, 255, 9, 0, 1, 128, 2, 128, 3, 128},
     "RGB",
     0,
     16},
};

} // namespace

TEST(Decoding, GivesEveryColourLayoutAsRGB)
{
    for (const TColourForm &form : ColourForms) {
        TTestImage image(2, 2, form.Bits, {form.Stored});
        image.Set(0x0002, 3).Set(0x0004, form.Photometric).Set(0x0006, form.Planar);
        image.Attributes.AddVariant(0x0008, 0x0070, form.Maker);
        EXPECT_EQ(image.Samples(), Colours) << form.Name;
        EXPECT_EQ(image.Image().SamplePerPixel(), 3);
        EXPECT_EQ(image.Image().Bits(), 8);
        // What goes back into a file of this maker must read the same again.
        if (form.Bits == 8 && form.Planar == 0) {
            // The 16-bit form is left out because its low bytes are lost in decoding, and the
            // planar one because its samples come out pixel by pixel.
            EXPECT_EQ(BytesOf(image.Image().PrepareFrameData(0).Bytes), form.Stored) << form.Name;
        }
    }
}

TEST(Decoding, ConvertsYbrWithoutWrappingRound)
{
    TTestImage full(2, 1, 8, {{128, 128, 128, 255, 128, 255}});
    full.Set(0x0002, 3).Set(0x0004, "YBR_FULL");
    // The second pixel has Y 255, Cb 128 and Cr 255. Red is 255 + 1.402 * 127, about 433, and is
    // held at 255 where a plain cast to a byte would wrap to 177. Green is 255 - 0.714 * 127,
    // about 164.
    EXPECT_EQ(full.Samples(), (TBytes{128, 128, 128, 255, 164, 255}));

    // A codestream without a colour transform of its own keeps what it was given.
    TBytes grey(64 * 64 * 3, 128);
    grey[0] = 255, grey[2] = 255;
    TTestImage compressed(64, 64, 8, {EncodeJpeg2000(grey, {64, 64, 3})}, tsJpeg2000Lossless);
    compressed.Set(0x0002, 3).Set(0x0004, "YBR_FULL");
    EXPECT_EQ(compressed.Samples()[0], 255);
    EXPECT_EQ(compressed.Samples()[1], 164);

    TTestImage halved(2, 1, 8, {{128, 255, 128, 255}}); // Y1 Y2 Cb Cr
    halved.Set(0x0002, 3).Set(0x0004, "YBR_FULL_422");
    // Both pixels share Cb and Cr. The first, with Y 128, gives red 306, held at 255, and green
    // 128 - 91 = 37.
    EXPECT_EQ(halved.Samples(), (TBytes{255, 37, 128, 255, 164, 255}));
}

namespace {

// Adds the table of one channel, 0 to 2 for red, green and blue. The descriptor needs three
// numbers: the count of entries, the first pixel value mapped, and the bits of an entry.
void AddTable(TDicomAttributes &attributes, std::uint16_t channel, std::vector<int> descriptor,
              bool segmented, const TBytes &data)
{
    TDicomAttribute &element = attributes.Add(0x0028, 0x1101 + channel);
    for (int i = 0; i < 3; ++i)
        element.SetAsInteger(i, descriptor[i]);
    attributes.Add(0x0028, (segmented ? 0x1221 : 0x1201) + channel).AddOBData(TByteBuffer::CopyOf(data));
}

} // namespace

TEST(Decoding, PalettesFollowTheirDescriptor)
{
    struct TCase {
        const char *Name;
        int Bits;
        TBytes Stored;
        std::vector<int> Descriptor;
        // Segmented tables are runs of 16-bit words: 0, count, values gives entries as they are;
        // 1, count, end goes there in even steps; 2, count, offset repeats earlier segments. In
        // the last case below, 2, 1, 8, 0 repeats one segment from byte 8 on, so 0x0300 becomes
        // entry 3 as well as entry 2.
        bool Segmented;
        TBytes Table;
        TBytes Reds;
    };
    // Pixels outside the table take its nearest end: with {3, 10, 8} pixel 0 gets the first entry
    // and pixel 99 the third. Entries of 16 bits give their high byte, so 9, 5 is 5. Eight bytes
    // for four 8-bit entries mean one entry to a word, in the low byte.
    const TCase cases[] = {
        {"bytes", 8, {0, 1, 3, 9}, {4, 0, 8}, false, {5, 6, 7, 8}, {5, 6, 8, 8}},
        {"bytes in words", 8, {0, 1, 3, 9}, {4, 0, 8}, false, {5, 0, 6, 0, 7, 0, 8, 0}, {5, 6, 8, 8}},
        {"words", 8, {0, 1, 2, 3}, {4, 0, 16}, false, {9, 5, 9, 6, 9, 7, 9, 8}, {5, 6, 7, 8}},
        {"first value mapped", 8, {0, 10, 11, 99}, {3, 10, 8}, false, {5, 6, 7, 0}, {5, 5, 6, 7}},
        {"16-bit pixels",
         16,
         {0, 0, 2, 1, 3, 1, 255, 255},
         {4, 256, 16},
         false,
         {9, 5, 9, 6, 9, 7, 9, 8},
         {5, 7, 8, 8}},
        // From 0 in 4 steps to 0x0400, then 0x2000 as it is.
        {"segments",
         8,
         {1, 2, 4, 5},
         {6, 0, 16},
         true,
         {0, 0, 1, 0, 0, 0, 1, 0, 4, 0, 0, 4, 0, 0, 1, 0, 0, 0x20},
         {1, 2, 4, 0x20}},
        // Two segments, and then the second of them again.
        {"repeated segment",
         8,
         {0, 1, 2, 3},
         {4, 0, 16},
         true,
         {0, 0, 2, 0, 0, 1, 0, 2, 0, 0, 1, 0, 0, 3, 2, 0, 1, 0, 8, 0, 0, 0},
         {1, 2, 3, 3}},
    };
    for (const TCase &test : cases) {
        TTestImage image(4, 1, test.Bits, {test.Stored});
        image.Set(0x0002, 1).Set(0x0004, "PALETTE COLOR");
        for (std::uint16_t channel = 0; channel < 3; ++channel)
            AddTable(image.Attributes, channel, test.Descriptor, test.Segmented, test.Table);
        const TBytes samples = image.Samples();
        ASSERT_EQ(samples.size(), 12u) << test.Name;
        for (std::size_t i = 0; i < 4; ++i)
            EXPECT_EQ(samples[3 * i], test.Reds[i]) << test.Name << " " << i;
    }
}

TEST(Decoding, CutNativeFramesEndInBlackButEmptyOnesRaise)
{
    // Eight bytes are needed and five are there; the three that lack come out as zero.
    EXPECT_EQ(TTestImage(2, 2, 16, {{1, 2, 3, 4, 5}}).Samples(), (TBytes{1, 2, 3, 4, 5, 0, 0, 0}));
    EXPECT_ANY_THROW(TTestImage(2, 2, 16, {{}}).Samples());
    EXPECT_ANY_THROW(TTestImage(0, 2, 16, {{1, 2}}).Samples());
    EXPECT_ANY_THROW(TTestImage(60000, 60000, 16, {{1, 2}}).Samples());
    // The frames of 24 and 64 bits have all their bytes, 2 * 2 * 3 and 3 * 8, so it is the depth
    // that is refused and not the length.
    EXPECT_ANY_THROW(TTestImage(2, 2, 24, {TBytes(12)}).Samples());
    EXPECT_ANY_THROW(TTestImage(1, 1, 64, {TBytes(24)}).Set(0x0002, 3).Samples());
    EXPECT_ANY_THROW(TTestImage(2, 2, 8, {{1, 2, 3, 4}}, 0x2010).Samples()) << "unknown syntax";
    EXPECT_ANY_THROW(TTestImage(16, 1, 1, {{1, 2}}).Samples()) << "eight samples in a byte";
}

TEST(Decoding, BitsAboveTheStoredOnesAreNoPartOfASample)
{
    struct TCase {
        int Stored, HighBit, Signed;
        std::vector<std::uint16_t> Words, Samples;
    };
    // The sample sits HighBit + 1 - Stored bits up. With 12 stored and high bit 14 the shift is 3:
    // 0xBFF8 becomes 0x17FF, and the mask leaves 0x07FF. 0x4000 becomes 0x0800, whose top stored
    // bit is the sign, so it widens to 0xF800. High bit 10 would give a shift of -1, and the
    // sample is read from bit 0 instead.
    const TCase cases[] = {
        {12, 11, 1, {0x0FFF, 0x07FF, 0x1800, 0xF800}, {0xFFFF, 0x07FF, 0xF800, 0xF800}},
        {12, 11, 0, {0x0FFF, 0x1001, 0xF800, 0}, {0x0FFF, 0x0001, 0x0800, 0}},
        {12, 15, 0, {0xFFF0, 0x100F, 0, 0}, {0x0FFF, 0x0100, 0, 0}}, // the stored ones are the upper ones
        {12, 14, 1, {0x7FF8, 0xBFF8, 0x000F, 0x4000}, {0xFFFF, 0x07FF, 0x0001, 0xF800}},
        {12, 10, 0, {0x0FFF, 0x1001, 0, 0}, {0x0FFF, 0x0001, 0, 0}}, // cannot be
    };
    for (const TCase &test : cases) {
        TTestImage image(4, 1, 16, {BytesOf(test.Words)});
        image.Set(0x0101, test.Stored).Set(0x0102, test.HighBit).Set(0x0103, test.Signed);
        EXPECT_EQ(image.Samples(), BytesOf(test.Samples)) << test.Signed << " " << test.HighBit;
    }
}

TEST(Decoding, BytesOfFewerBitsHaveTheirSignAndPlace)
{
    struct TCase {
        int Stored, HighBit, Signed;
        TBytes Stream;
        std::vector<std::int16_t> Values;
    };
    // Signed samples widen to 16 bits: 0x3E in six bits is 62 - 64 = -2. With six stored and high
    // bit 7, 0x83 shifts down by 2 to 32, and its two lowest bits are dropped.
    const TCase cases[] = {
        {6, 5, 1, {0x3E, 0x1F, 0x20, 0x01}, {-2, 31, -32, 1}},
        {6, 5, 1, {0xFE, 0x1F, 0xE0, 0x01}, {-2, 31, -32, 1}}, // written with the whole byte's sign
        {2, 1, 1, {0x03, 0x02, 0x01, 0x00}, {-1, -2, 1, 0}},
        {6, 7, 0, {0xFC, 0x04, 0x83, 0x00}, {63, 1, 32, 0}},
        {5, 7, 0, {0xF8, 0x08, 0x80, 0x07}, {31, 1, 16, 0}},
    };
    const TFrameLayout layout{4, 1, 1, 8};
    for (const TCase &test : cases) {
        // Both encoders get the bytes with their unused bits still in them, so those have to be
        // dealt with after a codec just as in a native frame.
        const TBytes forms[] = {test.Stream, EncodeJpeg8(TByteSpan(test.Stream), {4, 1}, jmLossless, 100),
                                JpegLsEncodeBuffer(test.Stream, layout)};
        for (std::size_t i = 0; i < std::size(forms); ++i) {
            SCOPED_TRACE(std::to_string(test.Stored) + " bits, form " + std::to_string(i));
            constexpr int syntaxes[] = {tsExplicitLittle, tsJpegLossless, tsJpegLSLossless};
            TTestImage image(4, 1, 8, {forms[i]}, syntaxes[i]);
            image.Set(0x0101, test.Stored).Set(0x0102, test.HighBit).Set(0x0103, test.Signed);
            const TBytes samples = image.Samples();
            EXPECT_EQ(samples,
                      test.Signed ? BytesOf(test.Values) : TBytes(test.Values.begin(), test.Values.end()));
        }
    }
}

TEST(Decoding, FreedFramesAreNoPictures)
{
    TTestImage image(2, 1, 8, {{1, 2}});
    EXPECT_FALSE(image.Image().DecompressData(1));
    ASSERT_TRUE(image.Image().DecompressData(0));
    image.Image().GetImagedata(0)->FreeData1();
    EXPECT_FALSE(image.Image().DecompressData(0));
}

TEST(Decoding, FloatFramesHoldModalityValuesAndReturnToStoredOnes)
{
    const std::vector<std::int16_t> stored{-1000, -3, 0, 7, 1234, 32767};
    TTestImage image(6, 1, 16, {BytesOf(stored)});
    image.Set(0x0103, 1).Set(0x1052, "-1024").Set(0x1053, "0.1");
    image.Attributes.SetBufferLength(diblFloat);
    std::vector<float> values;
    // Computed in float, as the comparison is byte for byte and a sum in double could differ in
    // the last bit.
    for (const std::int16_t sample : stored)
        values.push_back(static_cast<float>(sample) * 0.1f - 1024);
    EXPECT_EQ(image.Samples(), BytesOf(values));
    EXPECT_EQ(image.Image().MinValue(), -1124);
    // 0.1 has no exact float, so the way back must round to the nearest stored number; cutting off
    // the fraction could turn 7 into 6.
    EXPECT_EQ(BytesOf(image.Image().PrepareFrameData(0).Bytes), BytesOf(stored));

    // The decoded frame outlives the image object that made it.
    image.Attributes.SetBufferLength(dibl16Bit);
    EXPECT_EQ(image.Samples(), BytesOf(stored));
}

TEST(Decoding, ReturnsToTheStreamAndComesBackTheSame)
{
    // Colour models, palettes and byte orders are converted in place: never twice.
    for (const char *name :
         {"emri_small_big_endian", "emri_small_jpeg_ls_lossless", "SC_ybr_full_422_uncompressed",
          "OBXXXX1A_rle_2frame", "examples_ybr_color", "emri_small_jpeg_2k_lossless", "color-pl",
          "MR_small_bigendian", "MR_small_jpeg_ls_lossless", "SC_rgb_rle_2frame"}) {
        const QString file = SampleFile(name);
        if (file.isEmpty())
            continue;
        TDicomDataset object;
        object.LoadFromFile(file, true);
        TDicomImage &image = *object.Attributes().ImageData();
        const int last = image.GetFrameCount() - 1;
        const TBytes first = DecodedFrame(image, last);
        TDicomImageData &frame = *image.GetImagedata(last);
        // Taken while the frame is decoded, to be compared once it has been decoded a second time.
        const int min = frame.MinValue(), max = frame.MaxValue();
        frame.ResetToStream();
        EXPECT_TRUE(frame.IsInStream()) << name;
        EXPECT_EQ(DecodedFrame(image, last), first) << name;
        EXPECT_EQ(frame.MinValue(), min);
        EXPECT_EQ(frame.MaxValue(), max);
    }
}

TEST(Decoding, DamagedFramesRaiseAndStayAsTheyWere)
{
    for (const char *name : {"MR_small_RLE", "MR_small_jp2klossless", "MR_small_jpeg_ls_lossless", "JPEG-LL",
                             "SC_rgb_rle", "SC_rgb_jpeg_dcmtk", "JPGExtended"}) {
        const QString file = SampleFile(name);
        if (file.isEmpty())
            continue;
        TDicomDataset object;
        object.LoadFromFile(file, true);
        TDicomImageData &whole = *object.Attributes().GetItem(0x7FE0, 0x0010)->Frames()[0];
        // A copy made before the first cut, because the loop replaces the frame's bytes on every
        // turn.
        const TBytes stored = BytesOf(whole.Span());
        for (const std::size_t length :
             {std::size_t{0}, std::size_t{1}, std::size_t{40}, stored.size() / 10, stored.size() / 2}) {
            // The length must stay within the data, so a sample named above needs a first frame of
            // at least 40 bytes.
            const TByteSpan part = TByteSpan(stored).first(length);
            whole.RestoreStoredBytes(TByteBuffer::CopyOf(part));
            EXPECT_ANY_THROW(std::ignore = object.Attributes().ImageData()->DecompressData(0))
                << name << " " << length;
            // After the failure the frame must still hold the cut stream and count as not decoded,
            // or half-filled pixels would pass for a picture.
            EXPECT_FALSE(whole.HasDecompress());
            EXPECT_TRUE(std::ranges::equal(whole.Span(), part));
        }
    }
}
