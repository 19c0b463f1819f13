/*
 * Builds the files and streams of several imaging devices byte by byte, loads them into a TIsobr
 * and checks single pixels, header fields and error texts. Packed writes header numbers as they
 * lie in memory and Words writes pixels that count up, so an expected pixel value tells where in
 * the data it was read. The bytes go to a file in the fixture's folder or straight to a stream
 * reader. One image often serves several loads in turn, so a load also has to replace what the
 * last one left.
 */
#include "support/errors.h"
#include "support/study_images.h"

#include <cstring>

namespace {

// The type of an argument sets its width in the file: a plain 12 takes four bytes, a std::uint16_t
// two and 12.5f four, with no padding between them.
template <class... T>
QByteArray Packed(T... values)
{
    QByteArray bytes;
    (bytes.append(reinterpret_cast<const char *>(&values), sizeof values), ...);
    return bytes;
}

// Word i holds i + 1, so in an unpadded picture of width w the pixel (x, y) is y * w + x + 1,
// provided the reader found the start and the row length.
QByteArray Words(int count)
{
    QByteArray bytes;
    for (int i = 0; i < count; ++i)
        bytes += Packed(static_cast<std::uint16_t>(i + 1));
    return bytes;
}

class DeviceFiles : public StudyImages {
protected:
    QString Write(const char *name, const QByteArray &bytes) const
    {
        QFile file(Folder.filePath(name));
        file.open(QIODevice::WriteOnly);
        file.write(bytes);
        return file.fileName();
    }
    using TReader = void (TIsobr::*)(TByteStream &);
    static std::string Load(TIsobr &image, TReader read, const QByteArray &bytes)
    {
        TViewStream stream({reinterpret_cast<const std::uint8_t *>(bytes.constData()),
                            static_cast<std::size_t>(bytes.size())});
        return ErrorOf([&] { (image.*read)(stream); });
    }
};

} // namespace

TEST_F(DeviceFiles, FrameStreams)
{
    TIsobr image;
    // Three bytes make two pixels of 12 bits. 0xABD and 0xEFD take AB and EF as their upper
    // digits, and both end in the low digit D of the middle byte CD.
    const QByteArray packed = QByteArray::fromHex("ABCDEF 123456");
    EXPECT_EQ(Load(image, &TIsobr::LoadFromStreamAPLR, Packed(12, 2, 2, 0, 1, 0) + packed), "");
    EXPECT_EQ(image.GetPixels(0, 0), 0xABD);
    EXPECT_EQ(image.GetPixels(1, 0), 0xEFD);
    EXPECT_EQ(image.GetPixels(0, 1), 0x124);
    EXPECT_FALSE(image.IsKino());

    // Rows of 16 bits are as they lie in memory; the third frame is cut off.
    EXPECT_EQ(Load(image, &TIsobr::LoadFromStreamAPLR, Packed(16, 3, 2, 0, 3, 15) + Words(20)), "");
    // A row of three pixels is six bytes, padded to eight, and the bottom row comes first. A frame
    // is thus 8 words, and 20 words hold two whole ones. In the second, words 9 to 12 are the
    // lower row and 13 to 16 the upper, hence 15 at (2, 0).
    EXPECT_TRUE(image.IsKino());
    EXPECT_EQ(image.KinoFrameCount(), 2);
    EXPECT_EQ(image.KinoFrameRate(), 15);
    EXPECT_EQ(image.GetPixels(0, 1), 1);
    image.MoveImageFrameFromKino(1);
    EXPECT_EQ(image.GetPixels(2, 0), 15);
    EXPECT_EQ(Load(image, &TIsobr::LoadFromStreamAPLR, Packed(14, 3, 2, 0, 1, 15)),
              "Ошибка чтения изображения.\r\nФормат не поддерживается: BitsPerPixel=14");
    EXPECT_TRUE(image.Empty());

    const auto camera = [](std::uint16_t mark, std::uint8_t pixels, int width = 3) {
        return Packed(mark, width, 2, pixels, 700, 300, 2, 12.5f) + Words(12);
    };
    EXPECT_EQ(Load(image, &TIsobr::LoadFromStreamGigEVision, camera(1, 3)), "");
    EXPECT_EQ(image.GetPixels(2, 0), 3);
    EXPECT_EQ(image.WindowWidth(), 700);
    EXPECT_EQ(image.WindowCenter(), 300);
    EXPECT_EQ(image.KinoFrameRate(), 12.5);
    image.MoveImageFrameFromKino(1);
    EXPECT_EQ(image.GetPixels(0, 0), 7);
    EXPECT_EQ(Load(image, &TIsobr::LoadFromStreamGigEVision, camera(2, 3)), "");
    EXPECT_EQ(image.GetPixels(0, 0), 7);
    EXPECT_EQ(Load(image, &TIsobr::LoadFromStreamGigEVision, camera(1, 2)),
              "Ошибка чтения изображения.\r\nФормат не поддерживается.");
    // Zero, a negative width, one whose row of 2 * 2^30 bytes no longer fits an int, and one that
    // the 12 words cannot fill must all end in an error.
    for (const int width : {0, -5, 1 << 30, 5000})
        EXPECT_NE(Load(image, &TIsobr::LoadFromStreamGigEVision, camera(1, 3, width)), "") << width;
}

TEST_F(DeviceFiles, PicturesOfTheLungScanner)
{
    QByteArray texts(3418, '\0');
    const auto put = [&texts](int offset, const char *text) {
        std::memcpy(texts.data() + offset, text, std::strlen(text));
    };
    put(200, "\xC8\xE2\xE0\xED\xEE\xE2");
    put(400, "AP");
    put(672, "R\\F");
    put(500, "31021950");
    put(678, "12");
    put(838, "09052003");
    const QString comment = "Лёгкие";
    std::memcpy(texts.data() + 1018, comment.utf16(), static_cast<std::size_t>(comment.size()) * 2);
    // The size of 3 by 2 needs six words and gets five. Version 5 alone carries the block of
    // texts, version 4 is read without it, and version 6 is refused.
    const auto file = [&](char version) {
        return QByteArray("\xD7", 1) + version + Packed(std::uint16_t{3}, std::uint16_t{2})
               + QByteArray(8, 'x') + (version == 5 ? texts : QByteArray()) + QByteArray(26, 'x') + Words(5);
    };
    TIsobr image;
    image.LoadFromFile(Write("a.stl", file(5)));
    EXPECT_EQ(image.GetPixels(2, 0), 3);
    EXPECT_EQ(image.GetPixels(0, 1), 0); // its row is cut off
    EXPECT_EQ(image.DicomHeaderData().PacientName, "Иванов");
    EXPECT_EQ(image.DicomHeaderData().PatientDateOfBirth, 0); // there is no such day
    EXPECT_EQ(image.DicomHeaderData().StudyDate, EncodeDate(2003, 5, 9));
    EXPECT_EQ(image.DicomHeaderData().NumberSerii, 12);
    EXPECT_EQ(image.DicomHeaderData().ImageLaterality, comment);

    // The patient's pictures are one study, and nobody else's.
    TImagesProtocolData2 study, same, other;
    ASSERT_TRUE(image.FillProtocolDataFromDicom(study));
    EXPECT_EQ(study.PatientName, "Иванов");
    EXPECT_EQ(study.DateTimeIssl, EncodeDate(2003, 5, 9));
    // The same texts under another file name must give the same study UID. Below, a changed
    // patient name must give another one although file name and date stay.
    image.LoadFromFile(Write("b.stl", file(5)));
    image.FillProtocolDataFromDicom(same);
    EXPECT_EQ(same.StudyUID, study.StudyUID);
    put(200, "\xCF\xE5\xF2\xF0\xEE\xE2");
    image.LoadFromFile(Write("b.stl", file(5)));
    image.FillProtocolDataFromDicom(other);
    EXPECT_NE(other.StudyUID, study.StudyUID);

    // Mirroring turns the R of the row direction into L and leaves F alone. The archive record has
    // to hold this changed value, not the one from the file.
    image.MirrorX(mrX);
    EXPECT_EQ(image.DicomHeaderData().PatientOrientation, "L\\F");
    TMemoryStream record;
    image.SaveImageToArhiveStream(record);
    record.SetPosition(0);
    TIsobr stored;
    stored.LoadFromStreamArc(record);
    EXPECT_EQ(stored.DicomHeaderData().PatientOrientation, "L\\F");
    EXPECT_EQ(stored.DicomHeaderData().ImageComment, "AP");

    image.LoadFromFile(Write("a.stl", file(4)));
    EXPECT_EQ(image.GetPixels(2, 0), 3);
    EXPECT_EQ(ErrorOf([&] { image.LoadFromFile(Write("a.stl", file(6))); }),
              "Ошибка чтения изображения из потока.\r\nНеизвестный формат файла изображения.");
}

TEST_F(DeviceFiles, OtherRawPictures)
{
    TIsobr image;
    // Six bytes stand between the size and the pixels here and none in the larger file below, so
    // the pixels have no fixed offset.
    image.LoadFromFile(Write("a.eli", "ELI" + QByteArray(13, 'x') + Packed(4, 2) + "header" + Words(8)));
    EXPECT_EQ(image.GetPixels(3, 0), 4);
    EXPECT_EQ(image.GetPixels(0, 1), 5);

    QByteArray large = "ELI" + QByteArray(13, 'x') + Packed(2048, 2048);
    for (int y = 0; y < 2048; ++y)
        for (int x = 0; x < 2048; ++x)
            large += Packed(static_cast<std::uint16_t>(y * 16 + x));
    image.LoadFromFile(Write("b.eli", large));
    ASSERT_EQ(image.Width(), 1024);
    // Halved from 2048, the pixel (5, 7) is the source pixel (10, 14) itself, 234, and not the
    // mean of four neighbours, which would be 242.5.
    EXPECT_EQ(image.GetPixels(5, 7), 14 * 16 + 10);

    const auto g = [](char size) {
        return QByteArray("abc") + size + QByteArray(8, 'x') + QByteArray("\2ab\0\0\0\0\0\3abc", 12)
               + QByteArray(4, 'x') + Words(128 * 128);
    };
    image.LoadFromFile(Write("a.g1", g(3)));
    ASSERT_EQ(image.Width(), 128);
    EXPECT_EQ(image.GetPixels(5, 1), 128 + 6);
    EXPECT_GT(image.WindowWidth(), 2);
    image.LoadFromFile(Write("a.gif", g(7)));
    EXPECT_TRUE(image.Empty());

    QString mode;
    image.LoadFromFileImg(Write("a.img", "adac01" + Words(512 * 512)), tpInvers, mode);
    EXPECT_EQ(image.GetPixels(1, 511), 2);
    EXPECT_EQ(image.IsobrData().TipPalette, tpInvers);
    // The 256 * 256 bytes include the header, so the picture's upper rows are not pixels: row 9
    // has to read as zero and row 10 as data.
    QByteArray small(256 * 256, 'p');
    small.replace(100, 22, QByteArray("STATIC 64 LFT1").leftJustified(22, ' '));
    small.replace(906, 4, Packed(0.5f));
    image.LoadFromFileImg(Write("b.img", small), tpGray, mode);
    EXPECT_EQ(mode, "Режим: STATIC 64 ");
    EXPECT_EQ(image.ScaleX(), 0.5);
    EXPECT_EQ(image.GetPixels(3, 9), 0);
    EXPECT_EQ(image.GetPixels(3, 10), 'p');
}
