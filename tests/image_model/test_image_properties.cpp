#include "image_model/image/isobr.h"
#include "image_model/made_dicom.h"
#include "platform/data_stream.h"
#include "platform/record_fields.h"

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
    for (const std::string &record : {damaged.DataString(), Head(7).DataString(), Head(6).DataString()}) {
        Image.SetModified(false);
        Image.SetImageProperties(record);
        EXPECT_EQ(Image.ScaleX(), 1) << "nothing of it is taken";
        EXPECT_EQ(Image.ImageProperties(), record);
        EXPECT_EQ(Image.GetImagePropertiesLocalDB(), record);
        Image.SetWindowWidth(Image.WindowWidth() + 1);
        EXPECT_THROW(Image.ImageProperties(), std::runtime_error) << "the user's change has no place";
    }
    TIsobr other;
    other.SetScaleX(3);
    Image.SetImageProperties(other.ImageProperties());
    EXPECT_EQ(Image.ScaleX(), 3);
    EXPECT_EQ(Image.ImageProperties(), other.ImageProperties());
}
