/*
 * Generated pictures are saved in various transfer syntaxes, loaded again and compared with the
 * samples they started from. Where a DCMTK decoder exists for the syntax, it reads the file too,
 * so that an error shared by our encoder and decoder would still show. Several tests also check
 * that saving leaves the object in memory unchanged, since conversion must affect just the output.
 * The rest cover what must be copied without recompression, kept within the stored bits, or
 * refused.
 */
#include "pictures.h"

#include "support/programs.h"

#include "dicom/uid_registry.h"
#include "imaging/dicom_image.h"
#include "platform/errors.h"

#include <QFile>

#include <gtest/gtest.h>

namespace {

// After the name come the photometric interpretation, samples per pixel, bits allocated, bits
// stored and signedness. The kinds cover samples that fill their 16 bits and samples that leave
// four unused.
constexpr TPictureKind Kinds[] = {
    {"Grey8"},
    {"Grey12", "MONOCHROME2", 1, 16, 12},
    {"Grey16", "MONOCHROME1", 1, 16, 16},
    {"Signed12", "MONOCHROME2", 1, 16, 12, true},
    {"Signed16", "MONOCHROME2", 1, 16, 16, true},
    {"Colour", "RGB", 3},
};

struct TTarget {
    std::string_view Name;
    int Syntax;
    const char *Decoder; // the foreign program that reads it
};

// A null decoder leaves JPEG 2000 checked by our own round trip alone.
constexpr TTarget Targets[] = {
    {"Rle", tsRLE, "dcmdrle"},
    {"JpegLossless", tsJpegLosslessSV1, "dcmdjpeg"},
    {"JpegProcess14", tsJpegLossless, "dcmdjpeg"},
    {"JpegLS", tsJpegLSLossless, "dcmdjpls"},
    {"Jpeg2000", tsJpeg2000Lossless, nullptr},
};

using TCase = std::tuple<TPictureKind, TTarget>;

// Six kinds times five targets give 30 cases.
class LosslessTranscoding : public testing::TestWithParam<TCase> {};

} // namespace

TEST_P(LosslessTranscoding, KeepsEverySample)
{
    const auto &[kind, target] = GetParam();
    const QTemporaryDir folder;
    const QString compressed = folder.filePath("compressed"), plain = folder.filePath("plain");
    TDicomDataset original;
    MakePicture(original, kind, 3);
    const auto pixels = StoredFrames(original);
    original.SaveToFile(compressed, InSyntax(target.Syntax));
    EXPECT_EQ(StoredFrames(original), pixels) << "writing changed the object";

    TDicomDataset ours;
    ours.LoadFromFile(compressed, true);
    EXPECT_EQ(ours.Attributes().GetItem(0x7FE0, 0x0010)->Frames().size(), 3u);
    // Saving in a native syntax forces the frames to be decoded, so the bytes can be compared
    // directly with the original ones.
    ours.SaveToFile(plain, InSyntax(tsExplicitLittle));
    TDicomDataset result;
    result.LoadFromFile(plain, false);
    EXPECT_EQ(StoredFrames(result), pixels);

    if (!target.Decoder)
        return;
    // Overwrites our decoded file with the foreign one; the same result object then loads it.
    RunProgram(target.Decoder, {compressed, plain});
    result.LoadFromFile(plain, false);
    EXPECT_EQ(StoredFrames(result), pixels) << target.Decoder;
}

INSTANTIATE_TEST_SUITE_P(All, LosslessTranscoding,
                         testing::Combine(testing::ValuesIn(Kinds), testing::ValuesIn(Targets)),
                         [](const auto &instance) {
                             // Yields names such as "Grey8Rle"; GoogleTest requires them to be
                             // unique and free of spaces and punctuation.
                             return std::string(std::get<0>(instance.param).Name)
                                    + std::string(std::get<1>(instance.param).Name);
                         });

// Whatever colour model comes in, header and pixels of the result agree on RGB.
TEST(PixelTranscoding, WritesPaletteImagesAsRGB)
{
    const QTemporaryDir folder;
    for (const int syntax : {int{tsRLE}, int{tsJpegLSLossless}}) {
        TDicomDataset object;
        MakePicture(object, {"Palette", "PALETTE COLOR"}, 2);
        TDicomAttributes &data = object.Attributes();
        // Each channel runs differently, so a swap would show: index 10 must become 10, 245, 7.
        TBytes red(256), green(256), blue(256);
        for (int i = 0; i < 256; ++i)
            red[i] = static_cast<std::uint8_t>(i), green[i] = static_cast<std::uint8_t>(255 - i), blue[i] = 7;
        for (std::uint16_t i = 0; i < 3; ++i) {
            // The descriptor holds the number of entries, the first index mapped and the bits per
            // entry. The middle value is not set and is filled with 0 when index 2 is written.
            TDicomAttribute &descriptor = data.Add(0x0028, 0x1101 + i);
            descriptor.SetAsInteger(0, 256);
            descriptor.SetAsInteger(2, 8);
            data.Add(0x0028, 0x1201 + i).AddOBData(TByteBuffer::CopyOf(i == 0 ? red : i == 1 ? green : blue));
        }
        object.SaveToFile(folder.filePath("a"), InSyntax(syntax));
        // The conversion to RGB belongs to the file. The object keeps its palette model and
        // tables, while the file read below has three samples per pixel and no table.
        EXPECT_EQ(data.GetString(0x0028, 0x0004), "PALETTE COLOR");
        EXPECT_NE(data.GetItem(0x0028, 0x1201), nullptr);

        RunProgram(syntax == tsRLE ? "dcmdrle" : "dcmdjpls", {folder.filePath("a"), folder.filePath("b")});
        TDicomDataset result;
        result.LoadFromFile(folder.filePath("b"), false);
        EXPECT_EQ(result.Attributes().GetString(0x0028, 0x0004), "RGB");
        EXPECT_EQ(result.Attributes().getInteger(0x0028, 0x0002), 3);
        EXPECT_EQ(result.Attributes().GetItem(0x0028, 0x1201), nullptr);
        const TBytes indices = PicturePixels({"Palette"}, 0, 2), rgb = StoredFrames(result).at(0);
        ASSERT_EQ(rgb.size(), indices.size() * 3);
        for (std::size_t i = 0; i < indices.size(); ++i) {
            ASSERT_EQ(rgb[i * 3], indices[i]);
            ASSERT_EQ(rgb[i * 3 + 1], 255 - indices[i]);
            ASSERT_EQ(rgb[i * 3 + 2], 7);
        }
    }
}

TEST(PixelTranscoding, CopiesFramesThatCanStayAsTheyAre)
{
    TDicomDataset object;
    MakePicture(object, {"Grey8"}, 2);
    TMemoryStream baseline, extended, decoded;
    object.SaveToStream(baseline, InSyntax(tsJpegBaseline));
    TDicomDataset compressed;
    compressed.LoadFromStream(baseline, true);
    // Taken before the frame is decoded, as the compressed bytes that must reappear unchanged.
    const auto frames = StoredFrames(compressed);

    // Decoding a frame for display must not cost it a second lossy compression.
    ASSERT_TRUE(compressed.Attributes().ImageData()->DecompressData(0));
    // An 8-bit baseline stream is also valid under the extended syntax, so the frames can be
    // copied byte for byte.
    compressed.SaveToStream(extended, InSyntax(tsJpegExtended));
    TDicomDataset copy;
    copy.LoadFromStream(extended, false);
    EXPECT_EQ(StoredFrames(copy), frames);
}

TEST(PixelTranscoding, LossyJpegStaysClose)
{
    const QTemporaryDir folder;
    for (const TPictureKind &kind : {TPictureKind{"Grey8"}, TPictureKind{"Colour", "RGB", 3},
                                     TPictureKind{"Grey12", "MONOCHROME2", 1, 16, 12}}) {
        TDicomDataset object;
        MakePicture(object, kind, 1);
        const TBytes pixels = StoredFrames(object)[0];
        // Starts as "not lossy", so that the "01" in the file can come only from saving.
        object.Attributes().AddVariant(0x0028, 0x2110, "00");
        // Baseline JPEG holds 8 bits per sample; the 12-bit picture needs the extended process.
        object.SaveToFile(folder.filePath("a"),
                          InSyntax(kind.Allocated == 8 ? tsJpegBaseline : tsJpegExtended));
        RunProgram("dcmdjpeg", {folder.filePath("a"), folder.filePath("b")});
        TDicomDataset result;
        result.LoadFromFile(folder.filePath("b"), false);
        const TBytes decoded = StoredFrames(result).at(0);
        ASSERT_EQ(decoded.size(), pixels.size()) << kind.Name;
        EXPECT_EQ(result.Attributes().GetString(0x0028, 0x2110), "01"); // says that it has lost something
        EXPECT_EQ(object.Attributes().GetString(0x0028, 0x2110), "00");
        double error = 0;
        // Bytes per sample: 1 or 2. Two-byte samples are put together low byte first, as comparing
        // single bytes would exaggerate a small error that crosses a multiple of 256.
        const std::size_t step = static_cast<std::size_t>(kind.Allocated) / 8;
        for (std::size_t i = 0; i < pixels.size(); i += step) {
            const auto at = [&](const TBytes &bytes) {
                return step == 1 ? bytes[i] : bytes[i] | bytes[i + 1] << 8;
            };
            error += std::abs(at(pixels) - at(decoded));
        }
        // The sum is divided by the number of samples, not bytes: 2000 bytes of 12-bit data count
        // as 1000 samples. On average a sample may be off by less than 3.
        EXPECT_LT(error / (static_cast<double>(pixels.size()) / static_cast<double>(step)), 3) << kind.Name;
    }
}

TEST(PixelTranscoding, BigEndianOutputLeavesTheObjectAlone)
{
    TDicomDataset object;
    MakePicture(object, {"Grey12", "MONOCHROME2", 1, 16, 12}, 2);
    const auto pixels = StoredFrames(object);
    TMemoryStream big;
    object.SaveToStream(big, InSyntax(tsExplicitBig));
    EXPECT_EQ(StoredFrames(object), pixels);
    TDicomDataset loaded;
    loaded.LoadFromStream(big, false);
    // Loading keeps the byte order of the file, so the first byte is now the high one, which was
    // second in the original. Saving with default options below swaps it back.
    EXPECT_EQ(StoredFrames(loaded)[0][0], pixels[0][1]);
    TMemoryStream little;
    loaded.SaveToStream(little);
    TDicomDataset back;
    back.LoadFromStream(little, false);
    EXPECT_EQ(StoredFrames(back), pixels);
}

TEST(PixelTranscoding, WritesOneFrameInEverySyntax)
{
    for (const int syntax : {int{tsExplicitLittle}, int{tsRLE}}) {
        TDicomDataset object;
        MakePicture(object, {"Grey8"}, 4);
        TDicomSaveOptions options = InSyntax(syntax);
        // The index counts from 0, so this asks for the third of four frames.
        options.OnlyCurrentFrame = 2;
        TMemoryStream stream, plain;
        object.SaveToStream(stream, options);
        EXPECT_EQ(object.FramesCount(), 4);
        TDicomDataset one;
        one.LoadFromStream(stream, false);
        EXPECT_EQ(one.FramesCount(), 1);
        // Saved once more with default options so that the RLE case is unpacked too and both
        // syntaxes can be compared with the plain samples.
        one.SaveToStream(plain);
        one.LoadFromStream(plain, false);
        EXPECT_EQ(StoredFrames(one), std::vector<TBytes>{PicturePixels({"Grey8"}, 2, 4)});
    }
}

TEST(PixelTranscoding, RefusesWhatASyntaxCannotHold)
{
    TDicomDataset object;
    MakePicture(object, {"Grey16", "MONOCHROME2", 1, 16, 16}, 1);
    TMemoryStream stream;
    // Baseline JPEG ends at 8 bits and extended JPEG at 12, so 16-bit samples must raise an error
    // instead of being cut down.
    EXPECT_THROW(object.SaveToStream(stream, InSyntax(tsJpegBaseline)), std::runtime_error);
    EXPECT_THROW(object.SaveToStream(stream, InSyntax(tsJpegExtended)), std::runtime_error);
    EXPECT_THROW(object.SaveToStream(stream, InSyntax(0x2010)), std::runtime_error);
}

TEST(PixelTranscoding, RefusesToWriteTwelveBitJpegAsBaseline)
{
    TDicomDataset object;
    MakePicture(object, {"Grey12", "MONOCHROME2", 1, 16, 12}, 1);
    TMemoryStream extended, baseline;
    object.SaveToStream(extended, InSyntax(tsJpegExtended));
    TDicomDataset compressed;
    compressed.LoadFromStream(extended, true);
    // The stream is JPEG already, but its 12-bit samples rule out passing it on as baseline.
    EXPECT_THROW(compressed.SaveToStream(baseline, InSyntax(tsJpegBaseline)), std::runtime_error);
}

// A codec can bring back more than went in; here the elements say less than the stream holds.
TEST(PixelTranscoding, LossyExcessStaysWithinTheStoredBits)
{
    for (const bool isSigned : {false, true}) {
        TDicomDataset wide;
        MakePicture(wide, {"Wide", "MONOCHROME2", 1, 16, 12, isSigned}, 1);
        TMemoryStream stream, plain;
        wide.SaveToStream(stream, InSyntax(tsJpeg2000));
        TDicomDataset lossy;
        lossy.LoadFromStream(stream, false);
        // The elements now claim 10 stored bits with high bit 9, while the stream still decodes to
        // 12-bit samples.
        lossy.Attributes().AddVariant(0x0028, 0x0101, 10);
        lossy.Attributes().AddVariant(0x0028, 0x0102, 9);
        lossy.SaveToStream(plain, InSyntax(tsExplicitLittle));
        TDicomDataset result;
        result.LoadFromStream(plain, false);

        const TBytes before = StoredFrames(wide)[0], after = StoredFrames(result)[0];
        // The limits of 10 bits. A sample outside them must be clamped, not masked: an unsigned
        // 1030 becomes 1023, where masking would give 6.
        const int low = isSigned ? -512 : 0, high = isSigned ? 511 : 1023;
        for (std::size_t i = 0; i < before.size(); i += 2) {
            const auto sample = [i](const TBytes &bytes) {
                return static_cast<std::int16_t>(bytes[i] | bytes[i + 1] << 8);
            };
            ASSERT_EQ(sample(after), std::clamp<int>(sample(before), low, high)) << isSigned;
        }
    }
}

TEST(PixelTranscoding, ChangedSamplesStayWithinTheStoredBits)
{
    TDicomDataset object;
    MakePicture(object, {"Grey12", "MONOCHROME2", 1, 16, 12}, 1);
    TDicomImage &image = *object.Attributes().ImageData();
    ASSERT_TRUE(image.DecompressData(0));
    TDicomImageData &frame = *image.GetImagedata(0);
    // Low byte first, 0x1000 is one more than 4095, the largest 12-bit value.
    frame.Data()[0] = 0, frame.Data()[1] = 0x10; // 4096
    frame.MarkChanged();
    for (const int syntax : {int{tsExplicitLittle}, int{tsJpegExtended}}) {
        TMemoryStream stream;
        object.SaveToStream(stream, InSyntax(syntax));
        TDicomDataset result;
        result.LoadFromStream(stream, false);
        ASSERT_TRUE(result.Attributes().ImageData()->DecompressData(0));
        const std::uint8_t *sample = result.Attributes().ImageData()->GetImagedata(0)->Data();
        // Clamping gives 4095, whereas cutting off the upper bits would give 0. The margin down to
        // 3900 allows for the loss in JPEG.
        EXPECT_GT(sample[0] | sample[1] << 8, 3900) << syntax;
    }
}

TEST(PixelTranscoding, RefusesToCompressAnObjectThatLostItsPixels)
{
    const QTemporaryDir folder;
    TDicomDataset object, cut;
    MakePicture(object, {"Grey8"}, 1);
    object.SaveToFile(folder.filePath("a"));
    QFile file(folder.filePath("a"));
    // Pixel data comes last in the file, so the missing 100 bytes are samples. Loading accepts the
    // shortened file; the error is expected when the incomplete frame is to be compressed.
    ASSERT_TRUE(file.resize(file.size() - 100));
    cut.LoadFromFile(folder.filePath("a"), true);
    TMemoryStream stream;
    EXPECT_THROW(cut.SaveToStream(stream, InSyntax(tsRLE)), EDataError);
}
