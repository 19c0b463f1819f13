/*
 * Hands captured pictures, films and DICOM data to an open viewer and checks the image that each
 * becomes. The fixture opens a study of three images and remembers them; a test then passes its
 * data to a TVideoCaptureParent and asks NewImage for whatever was not there before. Refused input
 * must leave no such image.
 */
#include "image_model/formats/bitmap_header.h"
#include "platform/files/byte_stream.h"
#include "support/errors.h"
#include "support/full_disk.h"
#include "support/programs.h"
#include "viewer/frame/video_capture.h"
#include "viewer/made_images.h"
#include "viewer/viewer_window.h"

namespace {

class VideoCapture : public ViewerWindow {
protected:
    void SetUp() override
    {
        Open(3);
        WaitForImages();
        // Has to follow WaitForImages: an image of the study that loaded after this snapshot would
        // pass for a captured one.
        FBefore = Frame().Images().Images();
    }

    // 4 x 4 pixels with the values 0 to 15; the lowest row is the first.
    TCapturedFrame Captured(const TRGBPalette &colors = {})
    {
        // The colour table follows the header directly, as in a DIB in memory; with no colours
        // ColorsUsed is 0 and nothing follows. The frame returned only refers to FInfo and FBits,
        // so the next call changes the header that an earlier frame points to.
        TMemoryStream stream;
        TBitmapHeader header;
        header.Width = 4;
        header.Height = 4;
        header.BitCount = 8;
        header.ColorsUsed = static_cast<int>(colors.size());
        header.SaveToStream(stream);
        stream.Write(colors.data(), colors.size() * sizeof(TRGBQuad));
        FInfo.resize(static_cast<std::size_t>(stream.Size()));
        stream.SetPosition(0);
        stream.ReadExactly(FInfo.data(), FInfo.size());
        return {FInfo, FBits, EncodeDate(2020, 2, 3), 0.5, 0.25};
    }
    // Null means that nothing was added, which the tests of refusal rely on.
    IIsobr NewImage() const
    {
        for (const IIsobr &image : Frame().Images().Images())
            if (std::ranges::find(FBefore, image) == FBefore.end())
                return image;
        return nullptr;
    }

    // The palette values differ from one another so that a test can recognise them in the image.
    TVideoCaptureParent Parent() const { return {Frame(), DataModule, {tpInvers, 5, 6, 7, 0}}; }

private:
    std::vector<IIsobr> FBefore;
    std::vector<std::uint8_t> FInfo;
    const std::vector<std::uint8_t> FBits = {12, 13, 14, 15, 8, 9, 10, 11, 4, 5, 6, 7, 0, 1, 2, 3};
};

} // namespace

TEST_F(VideoCapture, APictureJoinsTheStudy)
{
    const TRGBPalette colors(8, TRGBQuad{1, 2, 3, 0});
    Parent().AddCapturedImage(Captured(colors));
    const IIsobr image = NewImage();
    ASSERT_TRUE(image);
    const TImgRef pixels(*image);
    // Rows are counted from the top here, so the picture has been turned over: without that these
    // two values would be 15 and 8.
    EXPECT_EQ(image->GetLines(3, 0)[0], 3);
    EXPECT_EQ(image->GetLines(0, 1)[0], 4);
    EXPECT_EQ(image->ScaleY(), 0.25);
    EXPECT_EQ(image->DataID().DateTime, EncodeDate(2020, 2, 3));
    TPaletteData data;
    EXPECT_EQ(image->GetPaletteIsobr(data)[7], colors[7]);
    EXPECT_EQ(data, (TPaletteData{tpInvers, 5, 6, 7, 0}));
}

TEST_F(VideoCapture, OneWithoutColoursIsPlainGrey)
{
    TVideoCaptureParent parent = Parent();
    parent.AddCapturedImageWL(Captured(), 60, 30);
    const IIsobr image = NewImage();
    ASSERT_TRUE(image);
    // The parent's tpInvers is not used here, as it is for a picture with colours.
    EXPECT_EQ(image->TipPalette(), tpGray);
    EXPECT_EQ(image->WindowWidth(), 60);
    EXPECT_EQ(image->WindowCenter(), 30);
}

TEST_F(VideoCapture, RefusesWhatIsCutOff)
{
    TVideoCaptureParent parent = Parent();
    TCapturedFrame frame = Captured(TRGBPalette(8));
    // One byte short of 4 x 4.
    frame.Bits = frame.Bits.first(15);
    EXPECT_THROW(parent.AddCapturedImage(frame), std::runtime_error);
    // A whole frame again, so that only its header data is short. The 8 colours take 32 bytes at
    // the end: 60 bytes cut into them, 10 into the header itself.
    frame = Captured(TRGBPalette(8));
    frame.BitmapInfo = frame.BitmapInfo.first(60);
    EXPECT_THROW(parent.AddCapturedImage(frame), std::runtime_error);
    frame.BitmapInfo = frame.BitmapInfo.first(10);
    EXPECT_THROW(parent.AddCapturedImage(frame), std::runtime_error);
    EXPECT_FALSE(NewImage());
}

TEST_F(VideoCapture, AFilmThatIsNotTakenKeepsItsFile)
{
    const QString name = Package.filePath("clip.avi");
    RunProgram("ffmpeg", {"-v", "error", "-f", "lavfi", "-i", "testsrc=size=32x20:rate=10", "-frames:v", "5",
                          "-c:v", "mjpeg", name});
    TVideoCaptureParent parent = Parent();
    // The same call is made twice, first without room and then with it.
    const auto add = [&] { parent.AddCapturedVideoFile(name, EncodeDate(2020, 2, 3), 0.5, 0.25); };
    {
        // The limit ends with this block, so the second attempt can write.
        const TFullDisk disk(100);
        EXPECT_NE(ErrorOf(add), "");
    }
    EXPECT_FALSE(NewImage());
    ASSERT_TRUE(QFile::exists(name));
    add();
    const IIsobr film = NewImage();
    ASSERT_TRUE(film);
    EXPECT_EQ(film->KinoFrameCount(), 5);
    EXPECT_EQ(film->ScaleY(), 0.25);
}

TEST_F(VideoCapture, DicomDataHasTheDateOfItsHeader)
{
    const auto dataset = TMadeDicom{8, 8, 16}(std::vector<std::int16_t>(64, 9));
    // Date and time are separate attributes; the image must have their sum, as a TDateTime counts
    // days and holds the time as a fraction of one.
    dataset->Attributes().Add(0x0008, 0x0020).SetAsDatetime(0, EncodeDate(2019, 4, 3));
    dataset->Attributes().Add(0x0008, 0x0032).SetAsDatetime(0, EncodeTime(14, 7, 0, 0));
    const QString file = Package.filePath("captured.dcm");
    dataset->SaveToFile(file);
    QFile stored(file);
    ASSERT_TRUE(stored.open(QIODevice::ReadOnly));
    const QByteArray bytes = stored.readAll();
    // The span only points into bytes, which therefore has to live through the call.
    Parent().AddCapturedDicomData(
        {reinterpret_cast<const std::uint8_t *>(bytes.data()), static_cast<std::size_t>(bytes.size())}, 31,
        4);
    const IIsobr image = NewImage();
    ASSERT_TRUE(image);
    EXPECT_EQ(image->DataID().NumberSerii, 31);
    EXPECT_EQ(image->DataID().DateTime, EncodeDate(2019, 4, 3) + EncodeTime(14, 7, 0, 0));
}
