/*
 * Checks the binary records in which images are archived, in both directions. A separate Python
 * script makes records of older layouts for the image class to load, and reads back those the
 * class has saved, so an error shared by its reader and writer still shows. Other tests save and
 * reload with the class itself, comparing pixels, window, scale, tables and header. The last ones
 * damage or shorten good records and expect an error and an emptied image.
 */
#include "image_model/image/isobr.h"
#include "image_model/image/palettes.h"
#include "image_model/made_dicom.h"
#include "image_model/study/isobr_list.h"
#include "platform/files/data_stream.h"
#include "platform/text/string_fields.h"
#include "support/errors.h"
#include "support/files.h"
#include "support/memory.h"
#include "support/programs.h"

#include <QBuffer>
#include <QImage>
#include <QTemporaryDir>

#include <gtest/gtest.h>

namespace {

// A few lines of Python that know the records from their description alone.
QByteArray Foreign(const QStringList &arguments, const QByteArray &input)
{
    const QString script = QStringLiteral(TESTS_FOLDER "/image_model/archive_records.py");
    return RunProgram("/usr/bin/python3", QStringList{script} + arguments, input);
}

// A repeatable pattern in which each seventh byte jumps and the others change slowly. Byte 49 is
// 2401 / 5 = 480, cut to 224. The largest count used here is 24000, for which i * i still fits an
// int.
QByteArray Pixels(int count)
{
    QByteArray bytes(count, 0);
    for (int i = 0; i < count; ++i)
        bytes[i] = static_cast<char>(i % 7 == 0 ? i * i / 5 : i / 300);
    return bytes;
}

QByteArray PixelsOf(TIsobr &image)
{
    // Copies the whole buffer, row padding included, so the result stays valid when the image is
    // loaded anew.
    return QByteArray(reinterpret_cast<const char *>(image.BitsPtr()), image.SizeIsobr());
}

void Load(TIsobr &image, const QByteArray &record)
{
    // Passes a view of the record's bytes, so the record has to live through the call.
    image.LoadFromBufferArhiv({reinterpret_cast<const std::uint8_t *>(record.constData()),
                               static_cast<std::size_t>(record.size())});
}

QByteArray Saved(TIsobr &image)
{
    TStringStreamKIV stream;
    image.SaveImageToArhiveStream(stream);
    return QByteArray::fromStdString(stream.DataString());
}

QByteArray JpegFile(int width, int height, QRgb color)
{
    QImage picture(width, height, QImage::Format_RGB888);
    picture.fill(color);
    QBuffer file;
    file.open(QIODevice::WriteOnly);
    // Even quality 100 is not exact, which is why pixels from these files are compared with a
    // tolerance of 2.
    picture.save(&file, "jpeg", 100);
    return file.data();
}

} // namespace

TEST(ArchiveRecords, EveryOlderLayoutIsRead)
{
    // A Center of 0 marks layouts that bring no window; for them the test asks just for a positive
    // width.
    struct {
        int Word;
        double ScaleX; // from the bitmap, from the record, or none
        int Center;
    } const cases[] = {
        {19778, 0.25, 0}, {19779, 0.25, 0}, {19780, 0.25, 40}, {19781, 0.25, 40}, {19782, 0.5, 40},
        {19783, 0.5, 40}, {19784, 0.5, 40}, {19785, 0.5, 40},  {19786, 0.5, 40},  {19787, 0.5, 40},
    };
    for (const int bits : {8, 16}) {
        // 12000 bytes for 8 bits and 24000 for 16. Rows of 120 or 240 bytes are multiples of four,
        // so no padding disturbs the comparison.
        const QByteArray pixels = Pixels(120 * 100 * bits / 8);
        for (const auto &one : cases) {
            SCOPED_TRACE(one.Word);
            TIsobr image;
            Load(image,
                 Foreign({"make", QString::number(one.Word), "120", "100", QString::number(bits)}, pixels));
            EXPECT_TRUE(PixelsOf(image) == pixels);
            EXPECT_EQ(image.ScaleX(), one.ScaleX);
            // From 19785 on, the record carries a table of 256 entries.
            EXPECT_EQ(image.Lut().size(), one.Word >= 19785 ? 256u : 0u);
            if (one.Center)
                EXPECT_EQ(image.WindowCenter(), one.Center);
            else
                EXPECT_GT(image.WindowWidth(), 0) << "computed from the pixels";
            EXPECT_FALSE(image.Modified());
        }
    }
    for (const int word : {19831, 19832, 19833, 19840, 19841, 19842, 19843}) {
        TIsobr image;
        Load(image,
             Foreign({"make", QString::number(word), "0", "0", "24"}, JpegFile(16, 8, qRgb(250, 128, 0))));
        EXPECT_EQ(image.Width(), 16) << word;
        // Red is the highest of the three colour bytes, so the shift by 16 should give about 250.
        EXPECT_NEAR(image.GetPixels(3, 3) >> 16, 250, 2) << word;
        EXPECT_EQ(image.ScaleX(), word >= 19842 ? 0.5 : 1) << word;
    }
    // Three frames of 20 by 30 pixels with two bytes each, 1200 bytes a frame; frame 2, counted
    // from 0, is the last 1200.
    const QByteArray film = Pixels(3 * 20 * 30 * 2);
    for (const char *pack : {"0", "1", "5"}) {
        TIsobr image;
        Load(image, Foreign({"make", "19858", "20", "30", "16", pack}, film));
        EXPECT_EQ(image.KinoFrameCount(), 3) << pack;
        image.MoveImageFrameFromKino(2);
        EXPECT_EQ(PixelsOf(image), film.right(1200)) << pack;
    }
    // Frames packed as JPEG have the depth of the screen.
    for (const char *bits : {"8", "16", "24"}) {
        TIsobr image;
        Load(image, Foreign({"make", "19858", "16", "8", bits, "3"}, JpegFile(16, 8, qRgb(250, 128, 0))));
        EXPECT_EQ(image.KinoFrameCount(), 3) << bits;
        image.MoveImageFrameFromKino(2);
        EXPECT_NEAR(image.GetPixels(3, 3) >> 16, 250, 2) << bits;
        // The first character is '1' for "16" alone, so that depth expects 255 and the other two
        // 300.
        EXPECT_EQ(image.WindowWidth(), *bits == '1' ? 255 : 300);
    }
}

// Their record tells neither the number of frames nor the rate, and need not know the size.
TEST(ArchiveRecords, OldestFilmsAreAviFiles)
{
    const QTemporaryDir folder;
    const QString name = folder.filePath("film.avi");
    RunProgram("ffmpeg", {"-v", "error", "-f", "lavfi", "-i", "testsrc=size=30x20:rate=10", "-frames:v", "12",
                          "-c:v", "rawvideo", "-pix_fmt", "bgr24", name});
    TIsobr film, stored;
    film.LoadFromFile(name);
    // The record claims 16 by 8 while the film is 30 by 20. Frame 7 is compared with the same file
    // loaded directly.
    Load(stored, Foreign({"make", "19857", "16", "8", "8"}, FileBytes(name)));
    EXPECT_EQ(stored.KinoFrameCount(), 12);
    EXPECT_EQ(stored.KinoFrameRate(), 10);
    EXPECT_EQ(stored.ScaleX(), 0.5);
    film.MoveImageFrameFromKino(7);
    stored.MoveImageFrameFromKino(7);
    EXPECT_TRUE(PixelsOf(stored) == PixelsOf(film));
}

TEST(ArchiveRecords, OlderOnesWithoutWindowGetItFromSignedValues)
{
    TIsobr header, image;
    // Serves only to get a header text that declares signed 16-bit pixels.
    header.LoadDicomImage(*TMadeDicom{2, 1, 16}(std::vector<std::int16_t>{-100, 300}));
    const QByteArray text = QByteArray::fromStdString(header.GetDicomDatasetText());
    // The bytes 9c ff and 2c 01 are -100 and 300, low byte first.
    QByteArray record = Foreign({"make", "19786", "2", "1", "16"}, QByteArray::fromHex("9cff2c01"));
    constexpr int head = 14, state = 36, scales = 16;
    // Zeroing the 36 bytes after the head takes the window away. The empty header's length at 14 +
    // 36 + 16 = 66 is then replaced by the real length and the text, without which the pixels
    // would not be known as signed.
    record.replace(head, state, QByteArray(state, 0));
    const auto length = static_cast<std::int32_t>(text.size());
    record.replace(head + state + scales, 4, QByteArray(reinterpret_cast<const char *>(&length), 4) + text);
    Load(image, record);
    EXPECT_EQ(image.GetPixels(0, 0), -100);
    // From the lowest to the highest value: 300 - (-100) = 400, with the middle at 100.
    EXPECT_EQ(image.WindowWidth(), 400);
    EXPECT_EQ(image.WindowCenter(), 100);
}

TEST(ArchiveRecords, WrittenOnesAreReadElsewhere)
{
    TIsobr image;
    image.LoadDicomImage(*TMadeDicom{3, 2, 16}(std::vector<std::int16_t>{-1, 2, 3, 4, 5, 0x1234}));
    image.SetRescaleIntercept(-1024);
    image.SetWindowCenter(40);
    image.SetWindowWidth(300);
    image.SetScaleX(0.5);
    image.SetScaleY(0.25);
    // Rows are bottom-up and padded.
    const QByteArray pixels = "040005003412"
                              "0000"
                              "ffff02000300"
                              "0000";
    // The centre is written in stored pixel values, before the rescale: 40 - (-1024) = 1064. 4660
    // is 0x1234, the largest pixel, and -1 the smallest.
    EXPECT_EQ(Foreign({"read"}, Saved(image)),
              "19875 1 0 3 2 16 4660 -1 300 1064 -1024 0.5 0.25 32640 1\n" + pixels + "\n");

    TIsobrItemList frames;
    for (int i = 0; i < 2; ++i) {
        frames.Add(std::make_shared<TIsobr>());
        frames.Items(i)->LoadDicomImage(*TMadeDicom{4, 1, 8}(std::vector<std::uint8_t>(4, i + 1)));
    }
    TIsobr film;
    film.CreateImageKinoFromImageList(frames);
    // The line of numbers ends with the frame count 2, and each frame follows as a line of its
    // own.
    EXPECT_TRUE(Foreign({"read"}, Saved(film)).endsWith(" 2\n01010101\n02020202\n"));
}

TEST(ArchiveRecords, ImageComesBackAsItWas)
{
    auto dicom = TMadeDicom{5, 3, 16}(std::vector<std::int16_t>(15, -7));
    // The header gets a window of 1 and 2, unlike the one set below, so the test can tell which of
    // them a loaded image uses.
    dicom->Attributes().AddVariant(0x0028, 0x1050, "1");
    dicom->Attributes().AddVariant(0x0028, 0x1051, "2");
    dicom->Attributes().AddVariant(0x0010, 0x0010, "DOE^JANE");
    dicom->Attributes().AddVariant(0x0008, 0x0016, "1.2.840.10008.5.1.4.1.1.2");
    TIsobr image;
    image.LoadDicomImage(*dicom);
    image.SetWindowCenter(-40);
    image.SetWindowWidth(77);
    image.SetScaleX(0.3);
    image.SetLut(MakeGammaModeLUT(5));
    const QByteArray record = Saved(image);
    TIsobr copy;
    // Loading must leave the identity given beforehand as it is, for the record does not decide
    // it.
    copy.SetDataID({.NumberSerii = 4, .NumberIsobr = 5});
    Load(copy, record);
    EXPECT_EQ(PixelsOf(copy), PixelsOf(image));
    EXPECT_EQ(copy.GetPixels(1, 1), -7);
    EXPECT_EQ(copy.WindowCenter(), -40) << "not the header's";
    EXPECT_EQ(copy.WindowWidth(), 77);
    EXPECT_EQ(copy.ScaleX(), 0.3);
    EXPECT_EQ(copy.Lut(), image.Lut());
    EXPECT_EQ(copy.GetDicomPatientName(), "DOE JANE");
    EXPECT_EQ(copy.DataID().NumberIsobr, 5);

    // A finer table, as the user can choose it, has the same course afterwards.
    const TLUTData fine = MakeGammaModeLUT(13);
    image.SetLut(fine);
    Load(copy, Saved(image));
    ASSERT_EQ(copy.Lut().size(), 256u);
    // The finer table is thinned to 256 entries at matching places: entry 60 is compared with 60 *
    // 1023 / 255 = 240. Rounding may differ by 1.
    for (const int i : {0, 60, 128, 255})
        EXPECT_NEAR(copy.Lut()[i], fine[i * 1023 / 255], 1);

    Load(copy, record);
    // Reading just the header from a stream returns its text and leaves the image without pixels,
    // even though it held a picture before.
    TDataReadStream stream(record.constData(), static_cast<std::size_t>(record.size()));
    EXPECT_EQ(copy.GetDICOMHeaderFromArhivStream(stream), image.GetDicomDatasetText());
    EXPECT_EQ(copy.BitsPtr(), nullptr);

    // Pictures made here have a sign, too.
    TIsobrItemList frames;
    frames.Add(std::make_shared<TIsobr>());
    frames.Items(0)->LoadDicomImage(*dicom);
    image.CreateImageKinoFromImageList(frames);
    Load(copy, Saved(image));
    EXPECT_EQ(copy.GetPixels(1, 1), -7);

    image.LoadDicomImage(*TMadeDicom{8, 8, 8, 3, "RGB"}(std::vector<std::uint8_t>(192, 200)));
    Load(copy, Saved(image));
    EXPECT_EQ(copy.BitCount(), 24);
    EXPECT_NEAR(copy.GetPixels(2, 2) & 255, 200, 2);
}

TEST(ArchiveRecords, TheHeadersLookUpTableStaysOff)
{
    const auto dicom = TMadeDicom{2, 1, 16}(std::vector<std::uint16_t>{0, 1});
    TDicomAttributes &table = dicom->Attributes().Add(0x0028, 0x3010).AddItem();
    // The descriptor says 3 entries, starting at 0, of 16 bits; the three levels follow under the
    // next tag.
    for (int i = 0; const int value : {3, 0, 16})
        table.Add(0x0028, 0x3002).SetAsInteger(i++, value);
    for (int i = 0; const int value : {0, 10, 255})
        table.Add(0x0028, 0x3006).SetAsInteger(i++, value);
    TIsobr image, copy;
    image.LoadDicomImage(*dicom);
    const TLUTData ofHeader = image.Lut();
    ASSERT_EQ(ofHeader.size(), 3u);
    const QByteArray record = Saved(image);
    Load(copy, record);
    EXPECT_EQ(copy.Lut(), ofHeader);
    // Older versions wrote zeros, too, where the image has no table of its own.
    QByteArray straight;
    for (int i = 0; i < 256; ++i)
        straight += static_cast<char>(i);
    // The table of 0 to 255 stands for no table of the user's own. It has to occur exactly once,
    // or the replacement below would change nothing or too much.
    ASSERT_EQ(record.count(straight), 1);
    Load(copy, QByteArray(record).replace(straight, QByteArray(256, '\0')));
    EXPECT_EQ(copy.Lut(), ofHeader);

    constexpr int none = 1, noGamma = 8;
    // When the user has chosen one of these modes, the header's table must not come back on
    // loading.
    for (const int mode : {none, noGamma}) {
        image.SetLut(MakeGammaModeLUT(mode));
        Load(copy, Saved(image));
        EXPECT_TRUE(copy.Lut().empty()) << mode;
    }
}

// Older versions packed all colours with loss and forgot the pixels as they came.
TEST(ArchiveRecords, ColoursPackedWithLossAreAnotherObject)
{
    const auto dicom = TMadeDicom{16, 8, 8, 3, "RGB"}(std::vector<std::uint8_t>(384, 77));
    dicom->Attributes().AddVariant(0x0008, 0x0018, "1.2.3");
    TIsobr image;
    image.LoadDicomImage(*dicom);
    TStringStreamKIV header;
    StreamWriteAnsiStr(header, image.GetDicomDatasetText());
    QByteArray record = Foreign({"make", "19842", "0", "0", "24"}, JpegFile(16, 8, qRgb(77, 77, 77)));
    constexpr int headerPlace = 14 + 36 + 16;
    // The four bytes at 66 are the length of an empty header; the new string brings its own length
    // with it.
    record.replace(headerPlace, 4, QByteArray::fromStdString(header.DataString()));
    TIsobr stored, again;
    Load(stored, record);
    Load(again, record);
    EXPECT_NE(stored.SOPInstanceUID(), "1.2.3");
    // The new identifier must come out the same at every loading of one record, or the same
    // picture would count as a different object each time.
    EXPECT_EQ(stored.SOPInstanceUID(), again.SOPInstanceUID());
    EXPECT_EQ(stored.OriginalUID(), "1.2.3");
}

TEST(ArchiveRecords, WithoutPicture)
{
    auto dicom = std::make_unique<TDicomDataset>();
    dicom->Attributes().AddVariant(0x0008, 0x0060, "SEG");
    TIsobr image, copy;
    image.LoadDicomImage(*dicom);
    QByteArray record = Saved(image);
    // A data set without pixels gets a record of its own kind, in which the byte after the mark
    // DSRE1 gives the type.
    ASSERT_TRUE(record.startsWith("DSRE1\x03"));
    Load(copy, record);
    EXPECT_EQ(copy.DicomImageDataType(), ditSegmentationData);
    EXPECT_EQ(copy.DicomHeaderData().Modality, "SEG");
    // Six bytes give way to five: the mark DSREP has no type byte, and such a record is read as a
    // structured report although its header says SEG.
    Load(copy, record.replace(0, 6, "DSREP"));
    EXPECT_EQ(copy.DicomImageDataType(), ditStructuredReport);
}

TEST(ArchiveRecords, AJpegOfAnotherSizeIsNotUnpacked)
{
    TIsobr still, target;
    still.CreateIsobrBuffer(16, 8, 24);
    std::fill_n(still.BitsPtr(), still.SizeIsobr(), std::uint8_t{60});
    const QByteArray film =
        Foreign({"make", "19858", "16", "8", "24", "3"}, JpegFile(16, 8, qRgb(250, 128, 0)));
    for (QByteArray record : {Saved(still), film}) {
        // The untouched record loads first, which shows that the later error comes from the
        // changed size alone.
        Load(target, record);
        // In a JPEG, the marker FF C0 is followed by two bytes of length and one of precision, so
        // the height and width start at offset 5. They become 8200 and 8208, which at three bytes
        // a pixel is about 200 MB.
        record.replace(record.indexOf("\xFF\xC0") + 5, 4, "\x20\x08\x20\x10"); // 200 MB of pixels
        const bool isMeasured = ResetPeakMemory();
        const std::int64_t before = PeakMemory();
        EXPECT_EQ(ErrorOf([&] { Load(target, record); }), "Данные изображения повреждены.");
        // The peak may grow by less than 50 MB, so the size has to be refused before memory for
        // the pixels is taken. Where the peak cannot be reset, this is not checked.
        EXPECT_TRUE(!isMeasured || PeakMemory() - before < 50 << 20);
    }
}

TEST(ArchiveRecords, CutAnywhereIsAnError)
{
    TIsobr grey, color, film, target;
    grey.LoadDicomImage(*TMadeDicom{9, 5, 16}(std::vector<std::int16_t>(45, 99)));
    color.LoadDicomImage(*TMadeDicom{8, 8, 8, 3, "RGB"}(std::vector<std::uint8_t>(192, 200)));
    TIsobrItemList frames;
    frames.Add(std::make_shared<TIsobr>());
    frames.Items(0)->LoadDicomImage(*TMadeDicom{8, 8, 8, 3, "RGB"}(std::vector<std::uint8_t>(192, 200)));
    // The same image twice makes a film of two frames.
    frames.Add(frames.Items(0));
    film.CreateImageKinoFromImageList(frames);
    const QByteArray pixels = Pixels(64);
    for (const QByteArray &record :
         {Saved(grey), Saved(color), Saved(film), Foreign({"make", "19787", "8", "8", "8"}, pixels),
          Foreign({"make", "19786", "8", "8", "8"}, pixels)}) {
        // A good load puts a picture into the target, so the first cut has something to clear.
        Load(target, record);
        // Runs from the empty record to one byte short of the whole, so a reader that tolerates a
        // missing last byte fails, too.
        for (qsizetype length = 0; length < record.size(); ++length) {
            EXPECT_ANY_THROW(Load(target, record.left(length))) << length << " of " << record.size();
            ASSERT_TRUE(target.Empty());
        }
    }
    Load(target, QByteArray(100, 'x'));
    EXPECT_TRUE(target.Empty()) << "another kind of file is no error";
}
