/*
 * Plays films that ffmpeg has written in several formats and compares each frame read with the one
 * that ffmpeg itself extracts. Further tests damage a film or offer something that is none. A
 * limit on the disk space while a film is opened shows which films are played from their own file
 * and which may need room for a converted copy. RenderFile has to come before the size, the count
 * and the frames are asked for.
 */
#include "imaging/film/play_video.h"
#include "support/errors.h"
#include "support/files.h"
#include "support/full_disk.h"
#include "support/programs.h"

#include <QTemporaryDir>

#include <gtest/gtest.h>

#include <cstdlib>

namespace {

// Whoever shows it is to turn it by half a circle.
void WriteTurnedPicture(const QString &name)
{
    RunProgram("ffmpeg", {"-v", "error", "-f", "lavfi", "-i", "testsrc=size=62x40", "-frames:v", "1", name});
    QByteArray picture = FileBytes(name);
    const qsizetype behindStart = 20;
    picture.insert(behindStart, QByteArray::fromHex("FFE1 0022 457869660000 49492A0008000000"
                                                    "0100 1201 0300 01000000 03000000 00000000"));
    // The file closes at the end of the function, so the whole picture is on the disk before
    // another program reads it.
    QFile file(name);
    ASSERT_TRUE(file.open(QIODevice::WriteOnly) && file.write(picture) == picture.size());
}

} // namespace

// Frames in any order equal those that another program extracts.
TEST(PlayVideo, FramesEqualThoseOfAnotherProgram)
{
    const QTemporaryDir folder;
    const QString turned = folder.filePath("turned.jpg");
    WriteTurnedPicture(turned);
    // Codec stands behind the first input on the command line, so a case can add an input of its
    // own and choose with -map what goes into the film. A height of 39 leaves half a row of colour
    // when one colour value serves 2 by 2 pixels.
    const struct {
        const char *Name;
        QStringList Codec;
        bool IsPlayedInPlace = false;
        int Difference = 0; // decoders of JPEG round in their own ways
        int Height = 40;
    } cases[] = {
        {"raw", {"-c:v", "rawvideo", "-pix_fmt", "bgr24"}, true},
        {"grey", {"-c:v", "rawvideo", "-pix_fmt", "gray"}},
        {"yuy2", {"-c:v", "rawvideo", "-pix_fmt", "yuyv422"}},
        {"mjpeg", {"-c:v", "mjpeg", "-q:v", "2"}, true, 5},
        {"mjpeg of 4 pixels a colour", {"-c:v", "mjpeg", "-pix_fmt", "yuvj420p"}, true, 5},
        {"mjpeg with the levels of video",
         {"-c:v", "mjpeg", "-pix_fmt", "yuv420p", "-color_range", "tv", "-strict", "unofficial"}},
        {"mjpeg with half a last row", {"-c:v", "mjpeg", "-pix_fmt", "yuvj420p"}, false, 0, 39},
        {"mjpeg that is turned",
         {"-loop", "1", "-framerate", "30000/1001", "-i", turned, "-map", "1", "-c:v", "copy"}},
        {"mpeg4", {"-c:v", "mpeg4", "-bf", "2", "-g", "7"}},
        {"ffv1", {"-c:v", "ffv1"}},
        {"before another film",
         {"-f", "lavfi", "-i", "testsrc2=size=62x40:rate=30000/1001", "-map", "0", "-map", "1", "-c:v:0",
          "mpeg4", "-c:v:1", "rawvideo", "-pix_fmt:v:1", "bgr24"}},
    };
    // At 30000/1001 frames a second, frame 29 starts at 0.968 s and frame 30 only at 1.001 s, so
    // one second holds 30.
    const int width = 62, count = 30;
    for (const auto &item : cases) {
        SCOPED_TRACE(item.Name);
        const int height = item.Height;
        const QString name = folder.filePath(QString(item.Name) + ".avi"), frames = folder.filePath("frames");
        RunProgram("ffmpeg", QStringList{"-v", "error", "-f", "lavfi", "-i",
                                         QString("testsrc=size=62x%1:rate=30000/1001").arg(height)}
                                 + item.Codec + QStringList{"-t", "1", name});
        // The file of frames is reused by the cases, hence -y to overwrite it. It holds bare RGB
        // rows from the top down.
        RunProgram("ffmpeg",
                   {"-v", "error", "-y", "-i", name, "-f", "rawvideo", "-pix_fmt", "rgb24", frames});
        const QByteArray expected = FileBytes(frames);
        ASSERT_EQ(expected.size(), width * height * 3 * count);

        ThxPlayVideo video;
        {
            // Unpacked, 30 frames of 40 rows of 188 bytes take 225'600 bytes, so a film that is
            // played in place can't have been unpacked within 100'000. The limit covers the
            // opening only, not the reading below.
            const TFullDisk disk(item.IsPlayedInPlace ? 100'000 : 10'000'000);
            ASSERT_EQ(ErrorOf([&] { video.RenderFile(name); }), "");
        }
        EXPECT_EQ(video.Width(), width);
        EXPECT_EQ(video.Height(), height);
        EXPECT_EQ(video.FrameCount(), count);
        EXPECT_NEAR(video.FrameRate(), 29.97, 0.001);
        // Goes forward, jumps to the end and back, and asks for one frame twice. Codecs such as
        // mpeg4 build a frame from others, so a jump has to decode from an earlier complete frame.
        for (const int number : {0, 1, 2, 29, 13, 14, 3, 3, 28, 0, 17}) {
            const TByteBuffer frame = video.ReadFrame(number);
            int at = number * width * height * 3, difference = 0;
            // ReadFrame gives rows from the bottom up, as BGR and filled to a multiple of 4 bytes:
            // 62 * 3 = 186 becomes 188. The expected bytes are simply read on, so the loops turn
            // the rows and colours around.
            for (int y = height - 1; y >= 0; --y)
                for (int x = 0; x < width; ++x)
                    for (const int color : {2, 1, 0})
                        difference = std::max(difference, std::abs(frame.Data()[y * 188 + x * 3 + color]
                                                                   - static_cast<uchar>(expected[at++])));
            EXPECT_LE(difference, item.Difference) << number;
        }
        EXPECT_NE(ErrorOf([&] { video.ReadFrame(count); }), "");
    }
}

TEST(PlayVideo, ADamagedFilmIsPlayedToItsEnd)
{
    const QTemporaryDir folder;
    const QString name = folder.filePath("film.avi");
    RunProgram("ffmpeg", {"-v", "error", "-f", "lavfi", "-i", "testsrc=size=62x40", "-frames:v", "9", "-c:v",
                          "mjpeg", name});
    const QByteArray film = FileBytes(name);
    std::vector<qsizetype> frames;
    // Each JPEG picture begins with these two bytes. They can't occur within its compressed data,
    // where FF is followed by 00 or a restart marker.
    for (qsizetype at = -1; (at = film.indexOf("\xFF\xD8", at + 1)) >= 0;)
        frames.push_back(at);
    ASSERT_EQ(frames.size(), 9);
    // Leaves eight whole frames and 200 bytes of the ninth, and cuts off the index that an AVI
    // file keeps at its end.
    QByteArray withoutOne = film, withoutEnd = film.left(frames[8] + 200);
    // The filling is as long as what it replaces, so the positions of the other frames still hold.
    withoutOne.replace(frames[4], 1000, QByteArray(1000, 'x'));
    // The position is looked up in the whole film but fits the shortened one too, since the header
    // lies before the cut.
    withoutEnd.replace(film.indexOf("vidsMJPG") + 32, 4, QByteArray(4, '\0')); // the number of frames

    for (const QByteArray &damaged : {withoutOne, withoutEnd}) {
        SCOPED_TRACE(damaged.size());
        QFile file(name);
        ASSERT_TRUE(file.open(QIODevice::WriteOnly) && file.write(damaged) == damaged.size());
        file.close();
        ThxPlayVideo video;
        {
            // Eight unpacked frames would take 8 * 188 * 40 = 60'160 bytes, so the shortened film
            // has to be played without unpacking it.
            const TFullDisk disk(damaged == withoutEnd ? 30'000 : 10'000'000);
            ASSERT_EQ(ErrorOf([&] { video.RenderFile(name); }), "");
        }
        // Either way one of the nine frames is lost and the others stay readable, numbered without
        // a gap.
        ASSERT_EQ(video.FrameCount(), 8);
        for (int i = 0; i < 8; ++i)
            EXPECT_EQ(ErrorOf([&] { video.ReadFrame(i); }), "");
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
    // The same player is used after a failure; a missing file must raise as well, and no frames
    // may be left over.
    EXPECT_NE(ErrorOf([&] { video.RenderFile(folder.filePath("none.avi")); }), "");
    EXPECT_EQ(video.FrameCount(), 0);
}
