#include "image_model/image/isobr.h"
#include "support/programs.h"
#include "support/samples.h"

#include <QImage>
#include <QTemporaryDir>

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

// Pictures and header fields of real files against what another program makes of them.

namespace {

// The whole image, one pixel of the picture for one of the image.
QImage Drawn(TIsobr &image)
{
    const TRectF whole{0, 0, static_cast<float>(image.Width()), static_cast<float>(image.Height())};
    QImage picture(image.Width(), image.Height(), QImage::Format_RGB32);
    picture.fill(Qt::magenta);
    image.DrawIsobrToBuf32({picture.bits(), picture.bytesPerLine(), picture.width(), picture.height()},
                           {image.WindowWidth(), image.WindowCenter(), image.TipPalette(), whole, whole});
    return picture;
}

QImage ForeignPicture(const QString &fileName, const TIsobr &image)
{
    const QTemporaryDir folder;
    const QString output = folder.filePath("picture");
    QStringList arguments{"-O", "+op", fileName, output};
    if (image.BitCount() != 24)
        arguments =
            QStringList{"+Ww", QString::number(image.WindowCenter()), QString::number(image.WindowWidth())}
            + arguments;
    const bool isJpegLS = RunProgram("dcmdump", {"+P", "0002,0010", fileName}).contains("JPEGLS");
    RunProgram(isJpegLS ? "dcml2pnm" : "dcmj2pnm", arguments);
    return QImage(output).convertToFormat(QImage::Format_RGB32);
}

int LargestDifference(const QImage &a, const QImage &b)
{
    if (a.size() != b.size())
        return 256;
    int largest = 0;
    for (int y = 0; y < a.height(); ++y) {
        const std::uint8_t *p = a.constScanLine(y), *q = b.constScanLine(y);
        for (int i = 0; i < 4 * a.width(); ++i)
            largest = std::max(largest, i % 4 == 3 ? 0 : std::abs(p[i] - q[i]));
    }
    return largest;
}

void ExpectForeignPicture(const QString &fileName)
{
    TIsobr image;
    image.LoadFromFileDicom(fileName);
    ASSERT_FALSE(image.Empty()) << fileName.toStdString();
    // The standard's window lies half a value beside ours, which shows in narrow ones.
    const int tolerance =
        image.BitCount() == 24 ? 2 : 1 + static_cast<int>(std::ceil(255.0 / image.WindowWidth()));
    EXPECT_LE(LargestDifference(Drawn(image), ForeignPicture(fileName, image)), tolerance)
        << fileName.toStdString();
}

TEST(DicomPictures, EqualThoseOfAnotherProgram)
{
    for (const char *name : {
             "CT_small",                // 16 bits, signed, rescaled
             "MR_small_bigendian",      //
             "MR_small_RLE",            //
             "JPGExtended",             // 12 bits
             "JPEG-LL",                 // lossless JPEG
             "693_UNCR",                // a narrow window
             "JLSL_16_15_1_1F",         // JPEG-LS
             "emri_small",              // the first of ten frames
             "eCT_Supplemental",        // rescaled by its functional groups
             "SC_rgb_small_odd",        // padded rows
             "ExplVR_BigEnd",           // colour planes
             "SC_rgb_16bit",            //
             "SC_rgb_rle",              //
             "SC_rgb_jpeg_dcmtk",       // YBR_FULL
             "examples_ybr_color",      // YBR_FULL_422
             "OBXXXX1A",                // palette
             "SC_ybr_full_uncompressed" //
         })
        if (const QString file = SampleFile(name); !file.isEmpty())
            ExpectForeignPicture(file);
}

// Files whose elements contradict each other or are seldom seen, made from real ones.
TEST(DicomPictures, EqualThoseOfAnotherProgramForUnusualFiles)
{
    const QTemporaryDir folder;
    const auto copy = [&](const char *sample, const char *name) {
        QFile::copy(SampleFile(sample), folder.filePath(name));
        QFile(folder.filePath(name)).setPermissions(QFile::ReadOwner | QFile::WriteOwner);
        return folder.filePath(name);
    };
    const QString inverted = copy("CT_small", "inverted");
    RunProgram("dcmodify", {"-nb", "-i", "0028,0004=MONOCHROME1", inverted});
    ExpectForeignPicture(inverted);

    const QString photo = copy("SC_rgb_jpeg_dcmd", "photo");
    const QString jpeg = folder.filePath("jpeg"), palette = folder.filePath("palette");
    RunProgram("dcmcjpeg", {"+eb", photo, jpeg});
    RunProgram("dcmodify", {"-nb", "-i", "0028,0006=1", jpeg}); // says planes, holds pixels
    ExpectForeignPicture(jpeg);
    RunProgram("dcmquant", {photo, palette});
    ExpectForeignPicture(palette);
}

TEST(DicomPictures, HeaderFieldsOfARealFile)
{
    TIsobr image;
    image.LoadFromFileDicom(SampleFile("CT_small"));
    const TDicomHeaderData &header = image.DicomHeaderData();
    EXPECT_EQ(header.PacientName, "CompressedSamples CT1");
    EXPECT_EQ(header.PatientID, "1CT1");
    EXPECT_EQ(header.SOPInstanceUID, "1.3.6.1.4.1.5962.1.1.1.1.1.20040119072730.12322");
    EXPECT_EQ(header.Modality, "CT");
    EXPECT_TRUE(image.CT_MRI_Modality());
    EXPECT_EQ(ToQDateTime(JoinDateAndTime(header.StudyDate, header.StudyTime)).toString(Qt::ISODate),
              "2004-01-19T07:27:30Z");
    EXPECT_EQ(header.ImageOrientation, (ThxDirectionCos{1, 0, 0, 0, 1, 0}));
    EXPECT_FLOAT_EQ(header.ImagePosition.X, -158.135803f);
    EXPECT_FLOAT_EQ(header.ImagePosition.Z, -75.699997f);
    EXPECT_DOUBLE_EQ(header.SliceThickness, 5);
    EXPECT_DOUBLE_EQ(image.ScaleX(), 0.661468);
    EXPECT_EQ(image.RescaleIntercept(), -1024);
    EXPECT_FALSE(header.PixelRepresentation);
    EXPECT_EQ(image.BitsStored(), 16);
}

TEST(DicomPictures, CyrillicNameOfARealFile)
{
    TIsobr image;
    image.LoadFromFileDicom(SampleFile("chrRuss"));
    EXPECT_EQ(image.DicomHeaderData().PacientName, "Люкceмбypг");
}

} // namespace
