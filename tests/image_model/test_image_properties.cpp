/*
 * Feeds binary property records to a loaded image and checks what it takes over and what it writes
 * back. Head builds the part that versions 1 to 6 share, and the tests append what follows it or
 * leave it cut off. A record is taken as a whole or not at all: one that cannot be read is kept
 * byte for byte and returned again, as long as the image is not changed.
 */
#include "image_model/image/isobr.h"
#include "image_model/made_dicom.h"
#include "platform/files/data_stream.h"
#include "platform/files/record_fields.h"

#include <gtest/gtest.h>

namespace {

class ImageProperties : public testing::Test {
protected:
    ImageProperties() { Image.LoadDicomImage(*TMadeDicom{4, 2, 16}(std::vector<std::int16_t>(8))); }

    // A record up to its measurements, with window 300/40 at an intercept of -1024.
    static TStringStreamKIV Head(std::uint16_t version)
    {
        TStringStreamKIV record;
        record.Write("kivImgProp", 10);
        WriteValue<std::uint16_t>(record, version);
        WriteValue<std::int32_t>(record, 0);
        WriteValue<std::int32_t>(record, 1);
        // A single byte in Windows-1251, which the image later reports as a UTF-8 string.
        record.Write("\xCC", 1); // "М"
        for (const int value : {0, 0, 300, 1064, -1024, 0, 0, 0, 0})
            WriteValue<std::int32_t>(record, value);
        WriteValue<double>(record, 0.5);
        WriteValue<double>(record, 0.25);
        WriteValue<std::uint8_t>(record, 0);
        return record;
    }

    TIsobr Image;
};

} // namespace

TEST_F(ImageProperties, RecordThatCannotBeReadIsKept)
{
    TStringStreamKIV damaged = Head(6);
    WriteValue<std::int32_t>(damaged, 1); // a measurement, and the end
    // One record ends within its measurements, one has a version above the six known ones, and one
    // stops right after the common head.
    for (const std::string &record : {damaged.DataString(), Head(7).DataString(), Head(6).DataString()}) {
        Image.SetModified(false);
        Image.SetImageProperties(record);
        EXPECT_EQ(Image.ScaleX(), 1) << "nothing of it is taken";
        EXPECT_EQ(Image.ImageProperties(), record);
        EXPECT_EQ(Image.GetImagePropertiesLocalDB(), record);
        // A change would need a newly written record, and that would destroy the content nobody
        // could read. Hence the exception instead of a silent loss.
        Image.SetWindowWidth(Image.WindowWidth() + 1);
        EXPECT_THROW(Image.ImageProperties(), std::runtime_error) << "the user's change has no place";
    }
    TIsobr other;
    other.SetScaleX(3);
    // A readable record takes the place of the one kept, and writing works again in spite of the
    // changes made in the loop.
    Image.SetImageProperties(other.ImageProperties());
    EXPECT_EQ(Image.ScaleX(), 3);
    EXPECT_EQ(Image.ImageProperties(), other.ImageProperties());
}

TEST_F(ImageProperties, EveryVersionIsRead)
{
    std::vector<std::int16_t> pixels(8);
    for (int i = 0; i < 8; ++i)
        pixels[static_cast<std::size_t>(i)] = static_cast<std::int16_t>(i);
    // The tail depends on the version, and the fields must be appended in exactly this order. The
    // table of 256 bytes ends with version 3; turning and mirroring are two bytes in versions 2 to
    // 4 and a list of steps from version 5 on.
    for (std::uint16_t version = 1; version <= 6; ++version) {
        SCOPED_TRACE(version);
        TStringStreamKIV record = Head(version);
        for (int list = 0; list < 4; ++list)
            WriteValue<std::int32_t>(record, 0);
        if (version <= 3) {
            WriteValue<std::uint8_t>(record, 1);
            record.Write(std::string(256, 'L').data(), 256);
        }
        if (version >= 2 && version <= 4) {
            WriteValue<std::uint8_t>(record, 1); // right turns
            WriteValue<std::uint8_t>(record, 1); // mirrored before
        }
        if (version >= 3)
            WriteValue<std::uint16_t>(record, 0);
        if (version >= 6)
            WriteValue<std::int32_t>(record, 0);
        if (version >= 5) {
            WriteValue<std::uint8_t>(record, 0);
            WriteValue<std::int32_t>(record, 2);
            for (const std::uint8_t step : {1, 0}) { // the same two
                WriteValue<std::uint8_t>(record, step);
                record.Write("0123456789abcdef", 16);
            }
        }
        // Loaded afresh because the previous version's record has turned the picture to 2x4.
        Image.LoadDicomImage(*TMadeDicom{4, 2, 16}(pixels));
        Image.SetImageProperties(record.DataString());
        EXPECT_EQ(Image.WindowCenter(), 40);
        EXPECT_EQ(Image.ScaleX(), 0.5);
        EXPECT_EQ(Image.DataID().Marker, "М");
        EXPECT_EQ(Image.Lut().size(), version <= 3 ? 256u : 0u);
        // Version 1 stores no turns, so its picture stays 4x2. In the others mirroring comes
        // first, 3 2 1 0 over 7 6 5 4, and the right turn then makes 7 3 the top row. The record's
        // intercept of -1024 applies to each pixel.
        if (version >= 2) {
            EXPECT_EQ(Image.Width(), 2);
            // 0 1 2 3 over 4 5 6 7 was mirrored and turned to 7 3, 6 2, 5 1, 4 0.
            EXPECT_EQ(Image.GetPixels(0, 0), 7 - 1024);
            EXPECT_EQ(Image.GetPixels(1, 3), 0 - 1024);
        }
        // What is written is read back as the same, by a fresh image; a package has no steps.
        TIsobr copy;
        copy.LoadDicomImage(*TMadeDicom{4, 2, 16}(pixels));
        const std::string written = Image.ImageProperties();
        copy.SetImageProperties(written);
        EXPECT_EQ(copy.ImageProperties(), written);
        EXPECT_EQ(copy.GetPixels(1, 0), Image.GetPixels(1, 0));
        // Reloading undoes the turn, so the width of 4 below proves that the package's record did
        // not turn the picture again.
        copy.LoadDicomImage(*TMadeDicom{4, 2, 16}(pixels));
        copy.SetImageProperties(Image.ImagePropertiesSaveCD());
        EXPECT_EQ(copy.Width(), 4);
        // Signature and version take 12 bytes, so each cut from the first byte behind them to the
        // last but one is tried. None may turn the picture even when the steps themselves are
        // still complete.
        for (std::size_t length = 13; length < written.size(); ++length) {
            copy.SetImageProperties(std::string_view(written).substr(0, length));
            ASSERT_EQ(copy.ImageProperties().size(), length) << "kept, not taken";
            ASSERT_EQ(copy.Width(), 4);
        }
    }
}
