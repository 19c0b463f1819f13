#include "imaging/film/play_video.h"
#include "support/errors.h"
#include "support/files.h"
#include "support/programs.h"

#include <QTemporaryDir>

#include <gtest/gtest.h>

// Frames in any order equal those that another program extracts.
TEST(PlayVideo, FramesEqualThoseOfAnotherProgram)
{
    const struct {
        const char *Name;
        QStringList Codec;
    } cases[] = {
        {"raw", {"-c:v", "rawvideo", "-pix_fmt", "bgr24"}},
        {"grey", {"-c:v", "rawvideo", "-pix_fmt", "gray"}},
        {"yuy2", {"-c:v", "rawvideo", "-pix_fmt", "yuyv422"}},
        {"mjpeg", {"-c:v", "mjpeg", "-q:v", "2"}},
        {"mpeg4", {"-c:v", "mpeg4", "-bf", "2", "-g", "7"}},
        {"ffv1", {"-c:v", "ffv1"}},
        {"before another film",
         {"-f", "lavfi", "-i", "testsrc2=size=62x40:rate=30000/1001", "-map", "0", "-map", "1", "-c:v:0",
          "mpeg4", "-c:v:1", "rawvideo", "-pix_fmt:v:1", "bgr24"}},
    };
    const QTemporaryDir folder;
    const int width = 62, height = 40, count = 30;
    for (const auto &item : cases) {
        SCOPED_TRACE(item.Name);
        const QString name = folder.filePath(QString(item.Name) + ".avi"), frames = folder.filePath("frames");
        RunProgram("ffmpeg",
                   QStringList{"-v", "error", "-f", "lavfi", "-i", "testsrc=size=62x40:rate=30000/1001"}
                       + item.Codec + QStringList{"-t", "1", name});
        RunProgram("ffmpeg",
                   {"-v", "error", "-y", "-i", name, "-f", "rawvideo", "-pix_fmt", "rgb24", frames});
        const QByteArray expected = FileBytes(frames);
        ASSERT_EQ(expected.size(), width * height * 3 * count);

        ThxPlayVideo video;
        ASSERT_EQ(ErrorOf([&] { video.RenderFile(name); }), "");
        EXPECT_EQ(video.Width(), width);
        EXPECT_EQ(video.Height(), height);
        EXPECT_EQ(video.FrameCount(), count);
        EXPECT_NEAR(video.FrameRate(), 29.97, 0.001);
        for (const int number : {0, 1, 2, 29, 13, 14, 3, 3, 28, 0, 17}) {
            const TByteBuffer frame = video.ReadFrame(number);
            QByteArray read;
            for (int y = height - 1; y >= 0; --y)
                for (int x = 0; x < width; ++x)
                    for (const int color : {2, 1, 0})
                        read.append(static_cast<char>(frame.Data()[y * 188 + x * 3 + color]));
            EXPECT_TRUE(read == expected.mid(number * read.size(), read.size())) << number;
        }
        EXPECT_NE(ErrorOf([&] { video.ReadFrame(count); }), "");
    }
}

TEST(PlayVideo, RaisesForWhatIsNoFilm)
{
    const QTemporaryDir folder;
    const QString name = folder.filePath("noise.avi");
    QFile file(name);
    file.open(QIODevice::WriteOnly);
    file.write(QByteArray(5000, 'x'));
    file.close();
    ThxPlayVideo video;
    EXPECT_NE(ErrorOf([&] { video.RenderFile(name); }), "");
    EXPECT_NE(ErrorOf([&] { video.RenderFile(folder.filePath("none.avi")); }), "");
    EXPECT_EQ(video.FrameCount(), 0);
}
