/*
 * Compares what TIsobr makes of DICOM files with what the DCMTK programs make of them, and with
 * values known beforehand. For pictures, the image is drawn at its own size, a DCMTK program
 * renders the same file with the same window, and the largest difference between colour bytes must
 * stay within a tolerance. For grey values, a fixed list of numbers is packed into words in many
 * bit layouts, and the exact numbers must come back after loading, saving and recoding by either
 * side. RunProgram works on files, so those steps go through a temporary folder that lasts as long
 * as the function using it.
 */
#include "image_model/image/isobr.h"
#include "image_model/made_dicom.h"
#include "imaging/codecs/jpeg2000_codec.h"
#include "platform/files/data_stream.h"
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
    // Source and target are the same rectangle, so nothing is scaled and the pixels can be
    // compared one to one.
    const TRectF whole{0, 0, static_cast<float>(image.Width()), static_cast<float>(image.Height())};
    QImage picture(image.Width(), image.Height(), QImage::Format_RGB32);
    // A pixel that the drawing leaves out stays magenta and shows up as a large difference instead
    // of as chance memory.
    picture.fill(Qt::magenta);
    image.DrawIsobrToBuf32({picture.bits(), picture.bytesPerLine(), picture.width(), picture.height()},
                           {image.WindowWidth(), image.WindowCenter(), image.TipPalette(), whole, whole});
    return picture;
}

// Renders the file with DCMTK, without overlays and as a raw PNM. Grey images get the window that
// TIsobr chose, centre first and then width, because the program's own choice could differ; images
// of 24 bits have no window to set.
QImage ForeignPicture(const QString &fileName, const TIsobr &image)
{
    // The folder goes when the function returns, by which time QImage has read the whole file into
    // memory.
    const QTemporaryDir folder;
    const QString output = folder.filePath("picture");
    QStringList arguments{"-O", "+op", fileName, output};
    if (image.BitCount() != 24)
        arguments =
            QStringList{"+Ww", QString::number(image.WindowCenter()), QString::number(image.WindowWidth())}
            + arguments;
    // The transfer syntax decides the program: dcmj2pnm does not decode JPEG-LS, dcml2pnm does.
    const bool isJpegLS = RunProgram("dcmdump", {"+P", "0002,0010", fileName}).contains("JPEGLS");
    RunProgram(isJpegLS ? "dcml2pnm" : "dcmj2pnm", arguments);
    return QImage(output).convertToFormat(QImage::Format_RGB32);
}

// Gives the largest difference between two colour bytes, 0 to 255. Pictures of different sizes
// give 256, more than two bytes can differ by; a picture that could not be read is null, has no
// size, and so ends there too.
int LargestDifference(const QImage &a, const QImage &b)
{
    if (a.size() != b.size())
        return 256;
    int largest = 0;
    for (int y = 0; y < a.height(); ++y) {
        const std::uint8_t *p = a.constScanLine(y), *q = b.constScanLine(y);
        // The fourth byte of an RGB32 pixel holds no colour, so it counts as 0.
        for (int i = 0; i < 4 * a.width(); ++i)
            largest = std::max(largest, i % 4 == 3 ? 0 : std::abs(p[i] - q[i]));
    }
    return largest;
}

// The assertion leaves only this function, so a caller's loop goes on to the next file.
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
    // A sample for which SampleFile gives an empty name is passed over without a failure.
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
    // QFile::copy takes the permissions along, so a copy of a read-only sample has to be made
    // writable before dcmodify can change it in place.
    const auto copy = [&](const char *sample, const char *name) {
        QFile::copy(SampleFile(sample), folder.filePath(name));
        QFile(folder.filePath(name)).setPermissions(QFile::ReadOwner | QFile::WriteOwner);
        return folder.filePath(name);
    };
    const QString inverted = copy("CT_small", "inverted");
    RunProgram("dcmodify", {"-nb", "-i", "0028,0004=MONOCHROME1", inverted});
    ExpectForeignPicture(inverted);

    // Both variants are made from the same photo, which stays as it was: dcmcjpeg and dcmquant
    // write to files of their own, and only the JPEG one is then modified.
    const QString photo = copy("SC_rgb_jpeg_dcmd", "photo");
    const QString jpeg = folder.filePath("jpeg"), palette = folder.filePath("palette");
    RunProgram("dcmcjpeg", {"+eb", photo, jpeg});
    RunProgram("dcmodify", {"-nb", "-i", "0028,0006=1", jpeg}); // says planes, holds pixels
    ExpectForeignPicture(jpeg);
    RunProgram("dcmquant", {photo, palette});
    ExpectForeignPicture(palette);
}

// Which bits of its word a grey value has.
struct TStoredBits {
    // High is the number of the top bit, counted from 0, so the value starts at bit High + 1 -
    // Stored. With 12 bits up to 15 it starts at bit 4; with 12 up to 11, at bit 0.
    int Allocated, Stored, High;
    bool Signed;

    // Twelve signed bits run from -2048 to 2047, twelve unsigned ones from 0 to 4095.
    int Lowest() const { return Signed ? -(1 << (Stored - 1)) : 0; }
    int Highest() const { return Lowest() + (1 << Stored) - 1; }
};

constexpr int Side = 8;

// Gives one value for each of the 64 pixels: the two ends of the range, the values round zero,
// then even steps up from the lowest. The 59 steps stay in range, as 58 * (range / 61) is less
// than the range: for 8 bits the step is 4 and the last value is 232 above the lowest. The step
// would be 0 for fewer than 6 stored bits.
std::vector<int> ValuesOf(const TStoredBits &kind)
{
    std::vector<int> values{kind.Lowest(), kind.Highest(), 0, 1, kind.Signed ? -1 : 2};
    for (int value = kind.Lowest(); values.size() < Side * Side; value += (1 << kind.Stored) / 61)
        values.push_back(value);
    return values;
}

// Builds an object whose words hold the values exactly in the bits that kind names, all others
// being 0. Negative values are cut to Stored bits and not extended: -1 in 12 bits is 0x0FFF when
// High is 11 and 0xFFF0 when it is 15, so a reader has to take the sign from bit High.
std::unique_ptr<TDicomDataset> MakeObject(const TStoredBits &kind)
{
    std::vector<std::uint16_t> words;
    for (const int value : ValuesOf(kind))
        words.push_back(
            static_cast<std::uint16_t>((value & ((1 << kind.Stored) - 1)) << (kind.High + 1 - kind.Stored)));
    const TMadeDicom made{Side, Side, kind.Allocated};
    auto object =
        kind.Allocated == 8 ? made(std::vector<std::uint8_t>(words.begin(), words.end())) : made(words);
    TDicomAttributes &attributes = object->Attributes();
    // A DICOM file names its class and instance in its meta header, so the object needs both
    // before it can be saved as one.
    attributes.AddVariant(0x0008, 0x0016, "1.2.840.10008.5.1.4.1.1.7");
    attributes.AddVariant(0x0008, 0x0018, "1.2.3.4");
    attributes.AddVariant(0x0028, 0x0101, kind.Stored);
    attributes.AddVariant(0x0028, 0x0102, kind.High);
    attributes.AddVariant(0x0028, 0x0103, kind.Signed);
    return object;
}

// Reads the pixels row by row, the order in which MakeObject laid them down: in a width of 8,
// value 10 is at x = 2, y = 1.
std::vector<int> ShownValues(TIsobr &image)
{
    const TImgRef pixels(image);
    std::vector<int> values;
    for (int i = 0; i < image.Width() * image.Height(); ++i)
        values.push_back(image.GetPixels(i % image.Width(), i / image.Width()));
    return values;
}

// Every syntax here is lossless, so the values must be equal and not merely close. Each turn saves
// the same image again, which also shows that saving does not change it.
void ExpectSameAfterSaving(TIsobr &image, const std::vector<int> &values)
{
    for (const int syntax :
         {tsImplicitLittle, tsExplicitBig, tsRLE, tsJpegLosslessSV1, tsJpegLSLossless, tsJpeg2000Lossless}) {
        TMemoryStream stream;
        image.SaveToStreamDicom(stream, syntax);
        TIsobr copy;
        copy.LoadFromStreamDicom(stream);
        EXPECT_EQ(ShownValues(copy), values) << "saved as " << syntax;
    }
    TStringStreamKIV record;
    image.SaveImageToArhiveStream(record);
    // The record was just written, so reading has to be set back to its start.
    record.SetPosition(0);
    TIsobr stored;
    stored.LoadFromStreamArc(record);
    EXPECT_EQ(ShownValues(stored), values) << "from the archive";
}

void ExpectValues(const QString &fileName, const std::vector<int> &values, const char *coder)
{
    TIsobr image;
    image.LoadFromFileDicom(fileName);
    EXPECT_EQ(ShownValues(image), values) << coder;
}

// Objects that other programs compress, and those that are compressed for them.
void ExpectSameInOtherPrograms(TDicomDataset &object, const std::vector<int> &values)
{
    const QTemporaryDir folder;
    // The first loop reads plain and writes coded; the second goes the other way and overwrites
    // plain. They can't change places without saving the object again.
    const QString plain = folder.filePath("plain"), coded = folder.filePath("coded");
    object.SaveToFile(plain);
    for (const char *coder : {"dcmconv +tb", "dcmcrle", "dcmcjpeg +e1", "dcmcjpls"}) {
        // The first word is the program, the rest are its options, which go before the two file
        // names.
        QStringList command = QString(coder).split(' ');
        const QString program = command.takeFirst();
        RunProgram(program, command + QStringList{plain, coded});
        ExpectValues(coded, values, coder);
    }
    for (const auto &[syntax, decoder] :
         {std::pair(tsRLE, "dcmdrle"), {tsJpegLosslessSV1, "dcmdjpeg"}, {tsJpegLSLossless, "dcmdjpls"}}) {
        object.SaveToFile(coded, {.TransferSyntax = syntax});
        RunProgram(decoder, {coded, plain});
        ExpectValues(plain, values, decoder);
    }
}

TEST(DicomPictures, ValuesAreTheSameWhicheverBitsHoldThem)
{
    // There are 46 layouts for each sign: one in bytes, and 45 in words, from nine positions for 8
    // stored bits down to a single one for 16.
    std::vector<TStoredBits> kinds;
    for (const bool isSigned : {false, true}) {
        kinds.push_back({8, 8, 7, isSigned});
        for (int stored = 8; stored <= 16; ++stored)
            for (int high = stored - 1; high < 16; ++high)
                kinds.push_back({16, stored, high, isSigned});
    }
    for (const TStoredBits &kind : kinds) {
        SCOPED_TRACE(testing::Message() << kind.Stored << " of " << kind.Allocated << " bits up to "
                                        << kind.High << (kind.Signed ? ", signed" : ""));
        const std::vector<int> values = ValuesOf(kind);
        const auto object = MakeObject(kind);
        TIsobr image;
        image.LoadDicomImage(*object);
        EXPECT_EQ(ShownValues(image), values);
        ExpectSameAfterSaving(image, values);
        // Seven programs run for each object, so only 8, 12 and 16 bits at the bottom or the top
        // of the word go through them: 12 of the 92 layouts.
        if (kind.Stored % 4 == 0 && (kind.High == kind.Stored - 1 || kind.High == 15))
            ExpectSameInOtherPrograms(*object, values);
    }
}

// Some writers compress whole words, others the values alone.
TEST(DicomPictures, ValuesOfJpeg2000AreTheSameWhicheverBitsHoldThem)
{
    for (const TStoredBits &kind : {TStoredBits{8, 8, 7, true},
                                    {16, 8, 7, true},
                                    {16, 8, 7, false},
                                    {16, 12, 11, true},
                                    {16, 12, 15, true},
                                    {16, 12, 15, false}}) {
        const std::vector<int> values = ValuesOf(kind);
        // With 12 bits up to 15 the stream holds the values once as they are, at a precision of
        // 12, and once moved up by 4, at a precision of 16. The header is the same both times, so
        // only the stream can tell which it is. Where the value starts at bit 0, both shifts are
        // 0.
        for (const int shift : {0, kind.High + 1 - kind.Stored}) {
            std::vector<std::int16_t> words;
            for (const int value : values)
                words.push_back(static_cast<std::int16_t>(value << shift));
            // The span looks into words and owns nothing, so words must last until the encoder is
            // done.
            const TByteSpan bytes(reinterpret_cast<const std::uint8_t *>(words.data()), 2 * words.size());
            const std::vector<std::uint8_t> stream =
                EncodeJpeg2000(bytes, {Side, Side, 1, 16, kind.Stored + shift, kind.Signed});
            const auto object = MakeObject(kind);
            // The plain pixels of MakeObject give way to a single compressed frame under the same
            // tag.
            object->Attributes().Remove(0x7FE0, 0x0010);
            object->Attributes()
                .Add(0x7FE0, 0x0010)
                .AddFrame(std::make_unique<TDicomImageData>(tsJpeg2000Lossless, TByteBuffer::CopyOf(stream)));
            TIsobr image;
            image.LoadDicomImage(*object);
            EXPECT_EQ(ShownValues(image), values) << kind.Stored << " of " << kind.Allocated << " bits up to "
                                                  << kind.High << ", shifted by " << shift;
        }
    }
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
    // The date and the time are separate elements in the file; joined, they have to come out as
    // UTC, hence the Z.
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
    // The name is compared as decoded text, so a single letter taken from the wrong character set
    // fails the test.
    image.LoadFromFileDicom(SampleFile("chrRuss"));
    EXPECT_EQ(image.DicomHeaderData().PacientName, "Люкceмбypг");
}

} // namespace
