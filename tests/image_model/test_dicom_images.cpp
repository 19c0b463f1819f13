/*
 * Loads small DICOM datasets into TIsobr and checks the pixels, window, overlays, film frames,
 * kind of object and header data that come out. Most tests build a dataset in memory with
 * TMadeDicom, change elements by group and element number, hand it to LoadDicomImage and compare
 * the getters with values worked out by hand. The image answers from a dataset of its own, without
 * the raw pixels, so a test can change the source and load it again. Tests share no state; those
 * about films, archives and saving also go through files or streams.
 */
#include "dicom/functional_groups.h"
#include "image_model/study/patient.h"
#include "made_dicom.h"
#include "support/errors.h"
#include "support/memory.h"

#include <QFile>
#include <QImage>

#include <gtest/gtest.h>

#include <numeric>

namespace {

using TBytes = std::vector<std::uint8_t>;
using TWords = std::vector<std::int16_t>;

// Reads row by row from the top left, so expected vectors list the pixels in the order in which
// the made samples are given.
std::vector<int> PixelsOf(TIsobr &image)
{
    std::vector<int> pixels;
    for (int y = 0; y < image.Height(); ++y)
        for (int x = 0; x < image.Width(); ++x)
            pixels.push_back(image.GetPixels(x, y));
    return pixels;
}

// The same two pixels are stored in both sample orders and must read alike: 1, 2, 3 becomes
// 0x010203, with the first sample in bits 16 to 23.
TEST(DicomImages, ColourFromEveryLayout)
{
    const std::vector<int> expected{0x010203, 0x040506}; // red lowest
    const auto interleaved = TMadeDicom{2, 1, 8, 3, "RGB"}(TBytes{1, 2, 3, 4, 5, 6});
    const auto planes = TMadeDicom{2, 1, 8, 3, "RGB"}(TBytes{1, 4, 2, 5, 3, 6});
    // Planar configuration 1 means whole planes: 1, 4 are the reds, 2, 5 the greens and 3, 6 the
    // blues. Without this element the bytes would be read as the pixels 1, 4, 2 and 5, 3, 6.
    planes->Attributes().AddVariant(0x0028, 0x0006, 1);
    for (TDicomDataset *dicom : {interleaved.get(), planes.get()}) {
        TIsobr image;
        image.LoadDicomImage(*dicom);
        EXPECT_EQ(image.BitCount(), 24);
        EXPECT_EQ(PixelsOf(image), expected);
        EXPECT_EQ(image.WindowWidth(), 255);
        // The pixel data must not stay in the image's dataset beside the decoded buffer, or each
        // picture would be held twice.
        EXPECT_EQ(image.DicomDataset()->Attributes().GetItem(0x7FE0, 0x0010), nullptr);
    }
}

TEST(DicomImages, PaletteBecomesColour)
{
    const auto dicom = TMadeDicom{2, 1, 8, 1, "PALETTE COLOR"}(TBytes{1, 0});
    // Palette entries are 16 bits wide and the high byte is the colour. Entry 1 gives 50, 100 and
    // 150 for the three channels, entry 0 is black; the pixels 1, 0 pick them in that order.
    AddPalette(dicom->Attributes(), 2, [](int channel, int i) { return i * 50 * (channel + 1) << 8; });
    TIsobr image;
    image.LoadDicomImage(*dicom);
    EXPECT_EQ(PixelsOf(image), (std::vector<int>{50 << 16 | 100 << 8 | 150, 0}));
}

TEST(DicomImages, WindowComesFromTheFileOrFromThePixels)
{
    const auto dicom = TMadeDicom{2, 1, 16}(TWords{0, 2000});
    TDicomAttributes &attributes = dicom->Attributes();
    // Intercept -1024 and slope 2 map the stored 0..2000 to -1024..2976, hence width 4000 and
    // centre 976. PlotnMin and PlotnMax stay in stored values.
    attributes.Add(0x0028, 0x1052).SetAsFloat(0, -1024);
    attributes.Add(0x0028, 0x1053).SetAsFloat(0, 2);
    TIsobr image;
    image.LoadDicomImage(*dicom);
    EXPECT_EQ(image.PlotnMin(), 0);
    EXPECT_EQ(image.PlotnMax(), 2000);
    EXPECT_EQ(image.WindowWidth(), 4000);
    EXPECT_EQ(image.WindowCenter(), 976); // the middle in modality values
    EXPECT_EQ(image.SourceWindow().Center, 976);

    // A centre and width given in the file win over the computed ones, although the pixels are
    // unchanged.
    attributes.Add(0x0028, 0x1050).SetAsFloat(0, 40);
    attributes.Add(0x0028, 0x1051).SetAsFloat(0, 400);
    image.LoadDicomImage(*dicom);
    EXPECT_EQ(image.WindowCenter(), 40);
    EXPECT_EQ(image.WindowWidth(), 400);
}

// Without a window in the file it is computed from the pixels. Each case holds something that
// would distort a plain minimum and maximum: padding, a tiny slope or frames with next to nothing
// in them.
TEST(DicomImages, ComputedWindowSpansWhatTheDeviceSaw)
{
    // Sets elements of group 0028 on a made dataset and passes its ownership on, so that a case
    // fits on one line of the table. 0x0120 is the padding value, 0x0121 the other end of a
    // padding range and 0x1053 the slope.
    const auto with = [](std::unique_ptr<TDicomDataset> dicom, std::vector<std::pair<int, double>> elements) {
        for (const auto &[element, value] : elements)
            dicom->Attributes().Add(0x0028, static_cast<std::uint16_t>(element)).SetAsFloat(0, value);
        return dicom;
    };
    const TMadeDicom made{4, 1, 16};
    const TWords slice{-2000, -1500, 0, 100};
    // Padding is left out: 63536 is -2000 as a signed word, which leaves -1500..100. If nothing
    // else remains, all pixels count, so -2000..100 gives 2100 and -950. Slope 0.0001 would make a
    // width of 0.1, but 2 is expected. A flat or nearly flat first frame gives way to a later one:
    // 5..305 gives 300 and 155, while all frames together would start at 0.
    const struct {
        const char *Name;
        std::unique_ptr<TDicomDataset> Dicom;
        int Width, Center;
    } cases[] = {
        {"padding", with(made(TWords{-2000, -2000, 0, 100}), {{0x0120, -2000}}), 100, 50},
        {"padding as a word without sign", with(made(slice), {{0x0120, 63536}}), 1600, -700},
        {"range of padding", with(made(slice), {{0x0120, -2000}, {0x0121, -1000}}), 100, 50},
        {"only padding", with(made(slice), {{0x0120, -2000}, {0x0121, 100}}), 2100, -950},
        {"small slope", with(made(TWords{0, 0, 0, 1000}), {{0x1053, 0.0001}}), 2, 0},
        {"empty first frame", made(TWords(4), TWords(4), TWords{0, 0, 0, 300}), 300, 150},
        {"nearly empty first frame", made(TWords{5, 5, 5, 9}, TWords{5, 5, 5, 305}, TWords(4)), 300, 155}};
    for (const auto &c : cases) {
        TIsobr image;
        image.LoadDicomImage(*c.Dicom);
        EXPECT_EQ(image.WindowWidth(), c.Width) << c.Name;
        EXPECT_EQ(image.WindowCenter(), c.Center) << c.Name;
    }
}

TEST(DicomImages, EnhancedObjectsKeepTheirWindowInAGroup)
{
    // 0x9229 is the group shared by all frames and 0x9230 the one per frame. The window lies two
    // sequences deep in either, and finding it matters: computed from the first frame, it would be
    // 2000 wide around 1000.
    for (const std::uint16_t groups : {0x9229, 0x9230}) {
        const auto dicom = TMadeDicom{2, 1, 16}(TWords{0, 2000}, TWords{0, 1000});
        TDicomAttributes &window =
            dicom->Attributes().Add(0x5200, groups).AddItem().Add(0x0028, 0x9132).AddItem();
        window.AddVariant(0x0028, 0x1050, "49");
        window.AddVariant(0x0028, 0x1051, "102");
        TIsobr image;
        image.LoadDicomImage(*dicom);
        EXPECT_EQ(image.WindowCenter(), 49);
        EXPECT_EQ(image.WindowWidth(), 102);
    }
}

// Follows a lookup table through its life: read from the file, applied to the pixels, read again
// with packed entries, then switched off and on by the gamma mode.
TEST(DicomImages, VoiLookUpTable)
{
    const auto dicom = TMadeDicom{2, 1, 16}(TWords{0, 1});
    TDicomAttributes &item = dicom->Attributes().Add(0x0028, 0x3010).AddItem();
    TDicomAttribute &descriptor = item.Add(0x0028, 0x3002);
    // The descriptor holds the number of entries, the first pixel value mapped and the bits per
    // entry. Passing GetCount as the index appends each value.
    for (const int value : {4096, 65536 - 1024, 16}) // -1024, as unsigned elements have it
        descriptor.SetAsInteger(descriptor.GetCount(), value);
    TDicomAttribute &data = item.Add(0x0028, 0x3006);
    for (int value = 0; value < 4096; ++value)
        data.SetAsInteger(value, value * 16);
    TIsobr image;
    image.LoadDicomImage(*dicom);
    EXPECT_EQ(image.Lut().size(), 4096u);
    // Entry 2048 holds 32768. Scaled to 0..255 that is 127.5, cut to 127, whereas taking the high
    // byte would give 128.
    EXPECT_EQ(image.Lut()[2048], 127);
    // The window covers the table's input range: 4096 values from -1024 on, with the middle at
    // -1024 + 2048 = 1024.
    EXPECT_EQ(image.WindowWidth(), 4096);
    EXPECT_EQ(image.WindowCenter(), 1024);

    // Pixel 0 lies 1024 entries after the first mapped value -1024, so it becomes 1024 * 16, and
    // pixel 1 becomes 1025 * 16. The window now has to span the table's output, 0..4095 * 16, and
    // the table must go, or it would be applied twice.
    image.ConvertImageForLUTTable();
    EXPECT_EQ(PixelsOf(image), (std::vector<int>{1024 * 16, 1025 * 16}));
    EXPECT_EQ(image.WindowWidth(), 4095 * 16);
    EXPECT_TRUE(image.Lut().empty());
    image.FillHeaderDataFromDicom(); // the table is gone from there too
    EXPECT_TRUE(image.Lut().empty());

    // The old data has to be removed first, because Add returns the element that is already there
    // and the new words would follow the 4096 old ones.
    item.Remove(0x0028, 0x3006);
    descriptor.SetAsInteger(0, 4);
    // Two entries share a word, the first in the low byte: two words make the four entries 0, 51,
    // 102, 255. The descriptor still says 16 bits, so the packing must be told from the number of
    // words.
    for (const int pair : {0 | 51 << 8, 102 | 255 << 8}) // entries of 8 bits
        item.Add(0x0028, 0x3006).SetAsInteger(item.Add(0x0028, 0x3006).GetCount(), pair);
    image.LoadDicomImage(*dicom);
    EXPECT_EQ(image.Lut(), (TBytes{0, 51, 102, 255}));

    int width = 0, center = 0;
    // Mode 1 hides the table without losing it: mode 2 brings all four entries back.
    image.SetGammaCorrData(1, width, center);
    EXPECT_TRUE(image.Lut().empty());
    image.SetGammaCorrData(2, width, center);
    EXPECT_EQ(image.Lut().size(), 4u);
}

// A ramp 0..255 and its mirror marked MONOCHROME1, where low values are bright, show the same
// picture. Gamma modes 1 to 14 must therefore treat both alike, which fails if a curve is applied
// to stored values without regard to the inversion.
TEST(DicomImages, ACurveIsTheSameForAPictureStoredTheOtherWay)
{
    std::vector<std::uint16_t> values(256);
    std::iota(values.begin(), values.end(), std::uint16_t{0});
    TIsobr image, inverse;
    image.LoadDicomImage(*TMadeDicom{256, 1, 16}(values));
    // Reversed in place only after the first image has been loaded from the same vector.
    std::ranges::reverse(values);
    inverse.LoadDicomImage(*TMadeDicom{256, 1, 16, 1, "MONOCHROME1"}(values));
    for (int mode = 1; mode <= 14; ++mode) {
        int width = 0, center = 0;
        image.SetGammaCorrData(mode, width, center);
        inverse.SetGammaCorrData(mode, width, center);
        const QImage expected = image.AssignToBitmap(), picture = inverse.AssignToBitmap();
        // Samples the ramp every 32 pixels; a difference of up to 4 grey levels is allowed for
        // rounding in the two opposite directions.
        for (int x = 32; x < 256; x += 32)
            EXPECT_NEAR(qGray(picture.pixel(x, 0)), qGray(expected.pixel(x, 0)), 4) << mode << ' ' << x;
    }
}

// The second sample carries an overlay bit above its 12 stored bits. Loading has to move that bit
// into overlay data and clear it from the pixel, or 200 would read as 4296 and stretch the window.
TEST(DicomImages, OverlaysLeaveTheSamplesThatTheyAreStoredIn)
{
    const auto dicom = TMadeDicom{2, 1, 16}(std::vector<std::uint16_t>{100, 0x1000 | 200});
    TDicomAttributes &attributes = dicom->Attributes();
    attributes.AddVariant(0x0028, 0x0101, 12);
    attributes.AddVariant(0x0028, 0x0102, 11);
    attributes.AddVariant(0x6000, 0x0010, 1);
    attributes.AddVariant(0x6000, 0x0011, 2);
    attributes.AddVariant(0x6000, 0x0040, "G");
    // 16 bits allocated and bit position 12 say that the overlay sits in bit 12 of the pixel
    // words, so there is no 0x3000 element until loading makes one.
    attributes.AddVariant(0x6000, 0x0100, 16);
    attributes.AddVariant(0x6000, 0x0102, 12);
    TIsobr image;
    image.LoadDicomImage(*dicom);
    EXPECT_EQ(PixelsOf(image), (std::vector<int>{100, 200}));
    EXPECT_EQ(image.PlotnMax(), 200);
    ASSERT_TRUE(image.HasOverlay());
    // Overlay bits are packed from the lowest bit up, so 0b10 means the first pixel is clear and
    // the second is set.
    EXPECT_EQ(image.DicomDataset()->Attributes().GetItem(0x6000, 0x3000)->GetOBData(0)->Span()[0], 0b10);
}

TEST(DicomImages, FilmKeepsItsFramesInAFile)
{
    const auto dicom = TMadeDicom{1, 1, 8, 1, "MONOCHROME1"}(TBytes{1}, TBytes{2}, TBytes{3});
    // The frame count in the header cannot be relied on: the film must have the 3 frames that the
    // pixel data really holds.
    dicom->Attributes().AddVariant(0x0028, 0x0008, 10); // more than there are
    QString fileName;
    {
        TIsobr film;
        film.LoadDicomImage(*dicom);
        // The name is kept outside the block because the file is checked again once the film is
        // gone: the film owns it and deletes it when destroyed.
        fileName = film.KinoFileName();
        EXPECT_TRUE(film.IsKino());
        EXPECT_EQ(film.KinoFrameCount(), 3);
        // 25 is the rate used when the file names none.
        EXPECT_EQ(film.KinoFrameRate(), 25);
        // MONOCHROME1 only switches the palette; the stored samples stay as they are, so the first
        // pixel still reads 1.
        EXPECT_EQ(film.TipPalette(), tpInvers);
        EXPECT_EQ(film.GetPixels(0, 0), 1);
        film.MoveImageFrameFromKino(2);
        EXPECT_EQ(film.GetPixels(0, 0), 3);
        EXPECT_EQ(film.KinoCurrentFrame(), 2);
        // Frames count from 0, so 3 is one past the end. The buffer must be blanked then, instead
        // of still showing frame 2 with its value 3.
        film.MoveImageFrameFromKino(3);
        EXPECT_EQ(film.GetPixels(0, 0), 0) << "another frame's pixels";
        EXPECT_TRUE(QFile::exists(fileName));
    }
    EXPECT_FALSE(QFile::exists(fileName));

    // The frame time is in milliseconds: 1000 / 33.3 gives about 30.03 frames per second.
    dicom->Attributes().Add(0x0018, 0x1063).SetAsFloat(0, 33.3);
    TIsobr film, still;
    film.LoadDicomImage(*dicom);
    EXPECT_NEAR(film.KinoFrameRate(), 30.03, 0.01);
    // With true as the second argument only the first frame is loaded, as a still picture.
    still.LoadDicomImage(*dicom, true);
    EXPECT_FALSE(still.IsKino());
    EXPECT_EQ(still.GetPixels(0, 0), 1);
}

// Loads 200 frames of 512 x 512 bytes, about 52 MB, and allows the peak to grow by only 66 frames,
// about 17 MB. Decoding the whole film in memory would break that limit.
TEST(DicomImages, LongFilmsDoNotFillTheMemory)
{
    if (!ResetPeakMemory())
        GTEST_SKIP() << "the system does not measure memory";
    constexpr int size = 512, frames = 200;
    TMemoryStream file;
    {
        // Lives in its own block so that the dataset and its frames are freed before measuring;
        // only the stream remains.
        const auto dicom = TMadeDicom{size, size, 8}.OfFrames(std::vector(frames, TBytes(size * size, 7)));
        dicom->SaveToStream(file);
    }
    // Resets the peak once more, since building and saving the film raised it and a later rise
    // could hide beneath that mark.
    ResetPeakMemory();
    const std::int64_t before = PeakMemory();
    TIsobr film;
    film.LoadFromStreamDicom(file);
    EXPECT_EQ(film.KinoFrameCount(), frames);
    EXPECT_LT(PeakMemory() - before, std::int64_t{frames / 3} * size * size);
}

// The kind follows from the modality, the SOP class and the presence of pixels. Of these cases
// only a structured report with pixels leaves a picture; the others load without an error but stay
// empty, and the modality is filled in regardless.
TEST(DicomImages, KindsWithoutAPicture)
{
    struct {
        const char *Modality, *SOPClass;
        bool HasPixels;
        TDicomImageDataType Expected;
    } const cases[] = {
        {"SEG", "", true, ditSegmentationData},
        {"OT", "1.2.840.10008.5.1.4.1.1.104.1", true, ditPDFData},
        {"SR", "", true, ditStructuredReportWithImage},
        {"SR", "", false, ditStructuredReport},
        {"CT", "", false, ditOther},
    };
    for (const auto &one : cases) {
        const auto dicom = TMadeDicom{1, 1, 8}(TBytes{1});
        dicom->Attributes().AddVariant(0x0008, 0x0060, one.Modality);
        dicom->Attributes().AddVariant(0x0008, 0x0016, one.SOPClass);
        if (!one.HasPixels) {
            dicom->Attributes().RemoveImage();
            // The rows go along with the pixels, because rows without pixels are a sign of a file
            // that was cut off.
            dicom->Attributes().Remove(0x0028, 0x0010);
        }
        TIsobr image;
        image.LoadDicomImage(*dicom);
        EXPECT_EQ(image.DicomImageDataType(), one.Expected) << one.Modality;
        EXPECT_EQ(image.Empty(), one.Expected != ditStructuredReportWithImage);
        EXPECT_EQ(image.DicomHeaderData().Modality, one.Modality);
    }
}

// Elements are stored in ascending order, so a cut file lacks its last ones. Rows without pixels
// or spectra mean a cut for MR, while a segmentation may have rows and no pixels but must have the
// rows. Surface segmentations need neither.
TEST(DicomImages, WithoutPixelsAnObjectIsWholeOrCutOff)
{
    constexpr const char *spectra = "1.2.840.10008.5.1.4.1.1.4.2",
                         *segmentation = "1.2.840.10008.5.1.4.1.1.66.4";
    const struct {
        const char *Name, *SOPClass, *Modality;
        bool HasRows, HasSpectra, IsCutOff;
    } cases[] = {
        {"spectra", spectra, "MR", true, true, false},
        {"cut before its spectra", spectra, "MR", true, false, true},
        {"a segmentation of older versions", segmentation, "SEG", true, false, false},
        {"cut before its rows", segmentation, "SEG", false, false, true},
        {"cut before its modality", segmentation, "", false, false, true},
        {"surfaces have no rows", "1.2.840.10008.5.1.4.1.1.66.5", "SEG", false, false, false},
    };
    for (const auto &one : cases) {
        TDicomDataset object;
        TDicomAttributes &data = object.Attributes();
        data.AddVariant(0x0008, 0x0016, one.SOPClass);
        data.AddVariant(0x0008, 0x0060, one.Modality);
        for (const std::uint16_t element : {0x0010, 0x0011})
            if (one.HasRows)
                data.AddVariant(0x0028, element, 1);
        if (one.HasSpectra)
            data.Add(0x5600, 0x0020);
        // ErrorOf gives the message of the exception, or an empty string if loading succeeds.
        EXPECT_EQ(ErrorOf([&] { TIsobr().LoadDicomImage(object); }),
                  one.IsCutOff ? "Файл обрывается до конца изображения." : "")
            << one.Name;
    }
}

// Older versions took such a file without a word.
TEST(DicomImages, StoredSegmentationThatWasCutBeforeItsRowsDoesNotLeave)
{
    // The surface object is the control: it lacks rows just the same, yet may be saved.
    for (const bool isSurface : {false, true}) {
        TDicomDataset object;
        object.Attributes().AddVariant(0x0008, 0x0016, isSurface ? "1.2.840.10008.5.1.4.1.1.66.5"
                                                                 : "1.2.840.10008.5.1.4.1.1.66.4");
        object.Attributes().AddVariant(0x0008, 0x0060, "SEG");
        // LoadDicomImage refuses a segmentation without rows, so they are present for loading and
        // taken out of the image's own dataset afterwards. The archive stream then carries an
        // object that could not have been loaded directly.
        object.Attributes().AddVariant(0x0028, 0x0010, 1);
        TIsobr image, stored;
        image.LoadDicomImage(object);
        image.DicomDataset()->Attributes().Remove(0x0028, 0x0010);
        TMemoryStream record, file;
        image.SaveImageToArhiveStream(record);
        // Writing left the position at the end; reading has to start from the beginning of the
        // record.
        record.SetPosition(0);
        stored.LoadKinoFromArhivStream(record, {});
        EXPECT_EQ(stored.IsSegmentationWithoutData(), !isSurface);
        const auto leave = [&] { stored.SaveToStreamDicom(file, tsExplicitLittle); };
        // Reading from the archive succeeds in both cases, and only saving as DICOM fails, for the
        // segmentation that has no rows.
        EXPECT_EQ(ErrorOf(leave) == "", isSurface);
    }
}

// The size must be reported before memory is taken. A row of 65535 words is 131070 bytes, rounded
// up to 131072, and 65535 such rows make the 8589803520 bytes in the message.
TEST(DicomImages, ImpossibleSizesAreRefused)
{
    const auto dicom = TMadeDicom{65535, 65535, 16}(TWords{1});
    TIsobr image;
    // Gives the image a picture beforehand, so that being empty at the end shows that a failed
    // load does not leave the old one in place.
    image.CreateIsobrBuffer(1, 1, 8);
    try {
        image.LoadDicomImage(*dicom);
        FAIL();
    } catch (const std::exception &error) {
        EXPECT_STREQ(error.what(),
                     "Недостаточно памяти для открытия изображения (требуется 8589803520 байт).");
    }
    EXPECT_TRUE(image.Empty());
}

// One name and one description in four encodings must give the same text everywhere: in the header
// data, in the study data and in the attribute list.
TEST(DicomImages, TextsInTheirCharacterSet)
{
    struct {
        const char *CharSet, *Name, *Description;
    } const cases[] = {
        {"ISO_IR 192", "Иванова^Анна", "Грудная клетка"},
        {"ISO_IR 144", "\xb8\xd2\xd0\xdd\xde\xd2\xd0^\xb0\xdd\xdd\xd0",
         "\xb3\xe0\xe3\xd4\xdd\xd0\xef \xda\xdb\xd5\xe2\xda\xd0"},
        {"\\ISO 2022 IR 144", "\x1B-L\xb8\xd2\xd0\xdd\xde\xd2\xd0^\x1B-L\xb0\xdd\xdd\xd0",
         "\x1B-L\xb3\xe0\xe3\xd4\xdd\xd0\xef \xda\xdb\xd5\xe2\xda\xd0"},
        {"", "\xc8\xe2\xe0\xed\xee\xe2\xe0^\xc0\xed\xed\xe0",
         "\xc3\xf0\xf3\xe4\xed\xe0\xff \xea\xeb\xe5\xf2\xea\xe0"},
    };
    for (const auto &one : cases) {
        const auto dicom = TMadeDicom{1, 1, 8}(TBytes{1});
        TDicomAttributes &attributes = dicom->Attributes();
        attributes.AddVariant(0x0008, 0x0005, one.CharSet);
        attributes.AddVariant(0x0010, 0x0010, one.Name);
        attributes.AddVariant(0x0010, 0x0040, "F");
        attributes.AddVariant(0x0008, 0x103E, one.Description);
        TIsobr image;
        image.LoadDicomImage(*dicom);
        EXPECT_EQ(image.DicomHeaderData().PacientName, "Иванова Анна") << one.CharSet;
        EXPECT_EQ(image.DicomHeaderData().SeriesDescript, "Грудная клетка") << one.CharSet;

        TImagesProtocolData2 study;
        ASSERT_TRUE(image.FillProtocolDataFromDicom(study));
        EXPECT_EQ(study.PatientName, "Иванова Анна");
        EXPECT_EQ(study.PatientSex, u'ж');

        QStringList lines;
        image.ListAttributes(lines);
        // Exactly one line for each text shows that the list decodes it too, instead of printing
        // the raw bytes.
        EXPECT_EQ(lines.filter("Иванова Анна").size(), 1) << one.CharSet;
        EXPECT_EQ(lines.filter("Грудная клетка").size(), 1) << one.CharSet;
    }
}

TEST(DicomImages, WhatIsNotKnownOfAPatientStaysUnknown)
{
    // The study date is fixed so that an age points to a year of birth: 2020 less 45 is 1975. The
    // birth date itself is written only if one is given.
    const auto load = [](const char *sex, const char *age, TDateTime born = 0) {
        const auto dicom = TMadeDicom{1, 1, 8}(TBytes{1});
        TDicomAttributes &attributes = dicom->Attributes();
        attributes.AddVariant(0x0010, 0x0040, sex);
        attributes.AddVariant(0x0010, 0x1010, age);
        attributes.Add(0x0008, 0x0020).SetAsDatetime(0, EncodeDate(2020, 6, 15));
        if (born != 0)
            attributes.Add(0x0010, 0x0030).SetAsDatetime(0, born);
        auto image = std::make_unique<TIsobr>();
        image->LoadDicomImage(*dicom);
        return image;
    };
    TImagesProtocolData2 study;
    // The same study is filled again each time, so O and an empty sex must clear the letter left
    // by the case before.
    for (const auto &[sex, expected] :
         {std::pair{"M", QChar(u'м')}, {"F", QChar(u'ж')}, {"O", QChar()}, {"", QChar()}}) {
        ASSERT_TRUE(load(sex, "045Y")->FillProtocolDataFromDicom(study));
        EXPECT_EQ(study.PatientSex, expected) << sex;
    }
    EXPECT_EQ(study.PatientDateOfBirth, 0) << "guessed from the age";

    const TDateTime guessed = EncodeDate(1975, 1, 1);
    // The patient in born has a stored birth date equal to the start of the year that 045Y
    // suggests. It must count as known all the same, while an age alone decides nothing, not even
    // against the same image.
    const auto byAge = load("", "045Y"), older = load("", "046Y"), born = load("", "045Y", guessed),
               other = load("", "", EncodeDate(1975, 5, 4));
    EXPECT_EQ(ComparePatients(*byAge, *older), spUnknown);
    EXPECT_EQ(ComparePatients(*byAge, *byAge), spUnknown);
    EXPECT_EQ(ComparePatients(*byAge, *other), spUnknown);
    EXPECT_EQ(ComparePatients(*born, *born), spSame);
    EXPECT_EQ(ComparePatients(*born, *other), spOther);
}

// Letter case, trailing separators and extra spaces do not make another patient, but Anna does: a
// name that merely begins alike is not enough.
TEST(DicomImages, SpellingMakesNobodyElse)
{
    const auto load = [](const char *name) {
        const auto dicom = TMadeDicom{1, 1, 8}(TBytes{1});
        dicom->Attributes().AddVariant(0x0010, 0x0010, name);
        auto image = std::make_unique<TIsobr>();
        image->LoadDicomImage(*dicom);
        return image;
    };
    for (const char *spelling : {"Doe^Ann", "DOE^ANN", " doe  ann "})
        EXPECT_EQ(ComparePatients(*load("Doe^Ann^^^"), *load(spelling)), spSame) << spelling;
    EXPECT_EQ(ComparePatients(*load("Doe^Ann^^^"), *load("Doe^Anna")), spOther);
}

TEST(DicomImages, NumbersGoBackIntoTheHeader)
{
    const auto dicom = TMadeDicom{1, 1, 8}(TBytes{1});
    dicom->Attributes().AddVariant(0x0020, 0x000E, "1.2");
    dicom->Attributes().AddVariant(0x0020, 0x0011, 1);
    TIsobr image;
    image.LoadDicomImage(*dicom);
    // The first number, 2, becomes the series number and is appended to the series UID. Each call
    // appends again: 1.2, then 1.2.2, then 1.2.2.2.
    image.SetDataID({2, 0, 0, {}});
    image.CorrectNumberSeriiIsobr();
    image.CorrectNumberSeriiIsobr();
    EXPECT_EQ(image.DicomDataset()->SeriesUID(), "1.2.2.2");
    EXPECT_EQ(image.DicomDataset()->SeriesNumber(), 2);

    // This UID already has the 64 characters that DICOM allows. Appending .2 would make 66, so the
    // result has to differ from the old UID and still fit.
    const std::string longest = "1." + std::string(62, '2');
    image.DicomDataset()->SetSeriesUID(longest);
    image.CorrectNumberSeriiIsobr();
    EXPECT_NE(image.DicomDataset()->SeriesUID(), longest);
    EXPECT_LE(image.DicomDataset()->SeriesUID().size(), 64u);
}

// Every filling of the header divides by the magnification once, however often it happens.
TEST(DicomImages, ScaleDoesNotDriftWhenTheHeaderIsFilledAgain)
{
    const auto dicom = TMadeDicom{1, 1, 8}(TBytes{1});
    dicom->Attributes().Add(0x0018, 0x1114).SetAsFloat(0, 1.25);
    TIsobr image;
    image.LoadDicomImage(*dicom);
    // The magnification applies only to a spacing from the file; with none the scale stays 1
    // instead of becoming 0.8.
    EXPECT_EQ(image.ScaleX(), 1);
    // The first spacing value is the distance between rows, so it goes to Y: 0.5 / 1.25 = 0.4, and
    // X gets 0.25 / 1.25 = 0.2. If filling again divided the earlier result, X would drop to 0.16.
    dicom->Attributes().Add(0x0028, 0x0030).SetAsFloat(0, 0.5);
    dicom->Attributes().Add(0x0028, 0x0030).SetAsFloat(1, 0.25);
    image.LoadDicomImage(*dicom);
    image.FillHeaderDataFromDicom();
    EXPECT_DOUBLE_EQ(image.ScaleX(), 0.2);
    EXPECT_DOUBLE_EQ(image.ScaleY(), 0.4);
}

} // namespace
