/*
 * Builds a one-second film with ffmpeg, stores its bytes in a data set that has no pixel data, and
 * reads the frames back through the image. The film counts as cine frames, while the ordinary
 * frame count stays at one.
 */
#include "imaging/test_images.h"
#include "support/errors.h"
#include "support/files.h"
#include "support/programs.h"

#include <QTemporaryDir>

#include <gtest/gtest.h>

TEST(EmbeddedFilm, ShowsItsFramesWhateverTheImageIsCalled)
{
    const QTemporaryDir folder;
    const QString film = folder.filePath("film.avi");
    RunProgram("ffmpeg", {"-v", "error", "-f", "lavfi", "-i", "color=red:size=32x16:rate=25:duration=0.8",
                          "-f", "lavfi", "-i", "color=blue:size=32x16:rate=25:duration=0.2",
                          "-filter_complex", "[0][1]concat,format=bgr24", "-c:v", "rawvideo", film});
    const QByteArray bytes = FileBytes(film);

    TTestImage source(8, 4, 8, {TBytes(32, 100)});
    // The identifier looks like a path that climbs out of a folder, and the film has to be shown
    // all the same.
    source.Attributes.AddVariant(0x0008, 0x0018, "../../x");
    EXPECT_EQ(source.Image().CineFrameCount(), 0);
    source.Attributes.RemoveImageData();
    source.Attributes.Add(0x2809, 0x0024)
        .AddOBData(TByteBuffer::CopyOf({reinterpret_cast<const std::uint8_t *>(bytes.constData()),
                                        static_cast<std::size_t>(bytes.size())}));
    TDicomImage &image = source.Image();
    // At 25 frames a second, 0.8 s of red gives frames 0 to 19 and 0.2 s of blue gives 20 to 24,
    // so 25 is the first number past the end.
    EXPECT_EQ(image.CineFrameCount(), 25);
    EXPECT_EQ(image.GetFrameCount(), 1);
    EXPECT_GT(image.GetBitmapFromCine(3).pixelColor(5, 5).red(), 240);
    EXPECT_GT(image.GetBitmapFromCine(24).pixelColor(5, 5).blue(), 240);
    EXPECT_NE(ErrorOf([&] { image.GetBitmapFromCine(25); }), "");
}
