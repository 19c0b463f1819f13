/*
 * Makes images and DICOM objects, exports them through TIsobr and judges the files both with
 * TDicomDataset and with other programs such as dcmdump, so that a mistake shared by our writer
 * and reader still shows. The fixture makes the input, sends an image through archive and local
 * records, and compares pixel data by bytes or as drawn. Many tests ask the same question: when
 * may pixel data leave untouched under its own UID, and when must it be written as another object.
 * PatientAnonymization is a global switch, which decides whether names leave with the file.
 */
#include "archive/images_file.h"
#include "database/dicom_text.h"
#include "dicom/film_times.h"
#include "dicom/pixel_data.h"
#include "image_model/formats/dicom_export.h"
#include "image_model/image/isobr.h"
#include "image_model/made_dicom.h"
#include "image_model/study/isobr_list.h"
#include "image_model/study/study_item.h"
#include "platform/text/code_page.h"
#include "platform/work_steps.h"
#include "support/errors.h"
#include "support/files.h"
#include "support/full_disk.h"
#include "support/programs.h"

#include <QImage>
#include <QTemporaryDir>

#include <gtest/gtest.h>

#include <future>
#include <set>

namespace {

class DicomExport : public testing::Test {
protected:
    // The switch outlives the fixture, so a test that stops halfway with it on would change what
    // the following tests export.
    ~DicomExport() override { PatientAnonymization = false; }

    QString File(const char *name) const { return Folder.filePath(name); }

    // dcmdump prints a text as [text], so the result is what stands between the first bracket and
    // the next closing one. If several elements match, the first counts. An element that is absent
    // or has no value has no brackets and gives an empty string, so the two cases look alike here.
    QString Value(const char *file, const char *element) const
    {
        const QString line =
            QString::fromUtf8(RunProgram("dcmdump", {"-q", "+U8", "+L", "+P", element, File(file)}));
        return line.section('[', 1).section(']', 0, 0);
    }

    // All that says which object its pixels are, and what they look like.
    QByteArray PixelsOf(const char *file) const
    {
        TDicomDataset object;
        object.LoadFromFile(File(file), false);
        const TDicomAttributes &data = object.Attributes();
        // The UID comes first and is followed by a space, so a caller can ask for a known UID with
        // startsWith without matching a longer one that begins alike.
        QByteArray text = QByteArray::fromStdString(object.ImageUID() + ' ' + data.GetString(0x0028, 0x0004));
        for (const std::uint16_t element : {0x0002, 0x0008, 0x0010, 0x0011, 0x0100, 0x0101, 0x0103})
            text += ' ' + QByteArray::number(data.getInteger(0x0028, element));
        if (const TDicomAttribute *red = data.GetItem(0x0028, 0x1201))
            text += ' ' + QByteArray::fromStdString(red->GetText());
        // A line break goes before the bytes of a frame, so the same bytes divided into other
        // frames compare as different.
        for (const auto &frame : data.GetItem(0x7FE0, 0x0010)->Frames())
            text += '\n' + QByteArray(reinterpret_cast<const char *>(frame->Data()), frame->Len()).toHex();
        return text;
    }
    QByteArray PixelsOf(TIsobr &image) const
    {
        // The image is compared by what it exports, not by what it holds in memory. The file
        // one.dcm is overwritten by the next call, which is why callers keep the returned text.
        image.SaveToFileDicom(File("one.dcm"), dffExplicit);
        return PixelsOf("one.dcm");
    }

    // The birth date is not set, and an export of this study is expected to leave that element
    // empty.
    static IProtocolItem Study(int databaseID)
    {
        TImagesProtocolData2 study;
        study.DatabaseID = databaseID;
        study.NumberKartProt = 1234567;
        study.NumberIsslProt = 12345;
        study.PatientName = "Щукина Анна";
        study.PatientSex = u'ж';
        return std::make_shared<TProtocolItem>(study, 1);
    }

    // A flat picture of 6 by 4 filled with bytes of 60. The depth decides what a pixel is then: 60
    // at 8 bits, but 60 * 257 = 15420 at 16 bits.
    static IIsobr Captured(const IProtocolItem &study, int number = 1, int bits = 8)
    {
        const auto image = std::make_shared<TIsobr>();
        image->CreateIsobrBuffer(6, 4, bits);
        std::fill_n(image->BitsPtr(), image->SizeIsobr(), std::uint8_t{60});
        image->SetProtocol(study);
        TIsobrDataID id;
        id.NumberSerii = 1;
        id.NumberIsobr = number;
        image->SetDataID(id);
        image->SetWindowWidth(255);
        image->SetWindowCenter(127);
        return image;
    }

    // The frames are alike but for the top left pixel, 200 in the second, which tells them apart.
    // The film takes the data ID of its first frame, so it has the same series and image numbers
    // as a still made by Captured. The test of UIDs needs this clash.
    static IIsobr Film(const IProtocolItem &study, int bits = 8)
    {
        TIsobrItemList frames;
        frames.Add(Captured(study, 1, bits));
        frames.Add(Captured(study, 1, bits));
        frames.Items(1)->SetPixels(0, 0, 200);
        const auto film = std::make_shared<TIsobr>();
        film->CreateImageKinoFromImageList(frames);
        film->SetProtocol(study);
        film->SetDataID(frames.Items(0)->DataID());
        return film;
    }

    // Frames in which red, green and blue differ everywhere, packed by another program
    // unless it gets no options.
    void WritePacked(const char *file, const TMadeDicom &picture, int frames = 1,
                     const QStringList &options = {"+eb"}) const
    {
        std::vector<std::uint8_t> frame;
        for (int i = 0; i < picture.Width * picture.Height * picture.Samples; ++i) {
            // With three samples, red starts at 200 and rises by one every 16 pixels, while green
            // stays at 50 and blue at 80. With one sample the whole picture follows the first
            // formula. A sample of 16 bits repeats the byte, so 200 becomes 200 * 257.
            const int level = i % picture.Samples == 0 ? 200 + i / 48 : 20 + i % 3 * 30;
            frame.insert(frame.end(), static_cast<std::size_t>(picture.Bits / 8),
                         static_cast<std::uint8_t>(level));
        }
        const auto object = picture.OfFrames(std::vector(static_cast<std::size_t>(frames), frame));
        TDicomAttributes &data = object->Attributes();
        data.AddVariant(0x0008, 0x0016, "1.2.840.10008.5.1.4.1.1.7");
        data.AddVariant(0x0008, 0x0018, "1.2.3");
        data.AddVariant(0x0028, 0x0006, 0);
        data.AddVariant(0x0028, 0x0102, picture.Bits - 1);
        // The pixel values serve as red, 200 and more, while the palette gives green 40 and blue
        // 80 throughout, so a mix-up of channels is seen.
        if (picture.Photometric == std::string("PALETTE COLOR"))
            AddPalette(data, 256,
                       [](int channel, int i) { return (channel == 0 ? i : 40 * channel) * 0x101; });
        object->SaveToFile(File(file));
        // The option +un keeps the UID 1.2.3, which dcmcjpeg would otherwise replace when it packs
        // with loss. Tests look for that UID to tell the original object from a new one.
        if (!options.isEmpty())
            RunProgram("dcmcjpeg", options + QStringList{"+un", File(file), File(file)});
    }

    void ChangeFile(const char *file, const std::function<void(TDicomAttributes &)> &change) const
    {
        TDicomDataset object;
        object.LoadFromFile(File(file), false);
        change(object.Attributes());
        // Saving names the syntax that the file already had, so packed frames stay packed and the
        // file differs just by the given change.
        object.SaveToFile(File(file), {.TransferSyntax = object.StoredSyntax()});
    }

    // The image of the file, and what an archive's and a local record of it give back.
    std::vector<IIsobr> FreshAndStored(const char *file) const
    {
        const std::vector images{std::make_shared<TIsobr>(), std::make_shared<TIsobr>(),
                                 std::make_shared<TIsobr>()};
        images[0]->LoadFromFileDicom(File(file));
        TMemoryStream record;
        images[0]->SaveImageToArhiveStream(record);
        // Loading goes on from the current position, which is the end after writing, so the record
        // must be rewound first.
        record.SetPosition(0);
        images[1]->LoadKinoFromArhivStream(record, File("archived.raw"));
        const auto localFile = std::make_shared<TImagesFile>(File("images.dat"));
        // The local record is made from the image that came out of the archive, not from the fresh
        // one, so the third image has passed through both kinds of record.
        const std::int64_t place = images[1]->SaveToLocalDBStream(localFile).Position;
        images[2]->LoadFromLocalDBStream(localFile, place, File("archived.raw"));
        return images;
    }

    // Another program draws all frames, and the last in the image's colours.
    void ExpectDrawnAs(const char *file, TIsobr &image) const
    {
        const TImgRef pixels(image);
        const int frames = image.IsKino() ? image.KinoFrameCount() : 1;
        // A still may come without a number of frames. The empty text then converts to 0 and
        // counts as one frame.
        EXPECT_EQ(std::max(Value(file, "0028,0008").toInt(), 1), frames);
        RunProgram("dcmj2pnm", {"+F", QString::number(frames), File(file), File("drawn.pnm")});
        const QImage drawn(File("drawn.pnm"));
        ASSERT_EQ(drawn.size(), QSize(image.Width(), image.Height()));
        // A grey value times 0x010101 stands in all three colour bytes, 60 becoming 0x3C3C3C, so
        // one loop compares grey and colour alike. The margin of 8 leaves room for JPEG loss and
        // rounding.
        const int shown = image.GetPixels(3, 3) * (image.BitCount() == 8 ? 0x010101 : 1);
        for (const int shift : {0, 8, 16})
            EXPECT_NEAR(drawn.pixel(3, 3) >> shift & 0xFF, shown >> shift & 0xFF, 8);
    }

    QTemporaryDir Folder;
};

} // namespace

// The depth decides what packing means: 8 and 16 bits are packed without loss, 24 bits with loss,
// and 32 bits leave plain even though packing was asked for.
TEST_F(DicomExport, OtherProgramsShowThePicture)
{
    struct {
        int Bits;
        TFormatExportDicomFiles Format;
        const char *Syntax;
    } const cases[] = {
        {8, dffExplicit, "LittleEndianExplicit"},
        {8, dffImplicit, "LittleEndianImplicit"},
        {8, dffPacked, "JPEGLossless:Non-hierarchical-1stOrderPrediction"},
        {16, dffPacked, "JPEGLossless:Non-hierarchical-1stOrderPrediction"},
        {24, dffPacked, "JPEGBaseline"},
        {32, dffPacked, "LittleEndianExplicit"},
        {24, dffImplicit, "LittleEndianImplicit"},
    };
    for (const auto &one : cases) {
        SCOPED_TRACE(one.Bits);
        const IIsobr image = Captured(Study(-1), 1, one.Bits);
        // The mark covers columns 3 to 5 of the two upper rows, so (4, 0) lies in it and (4, 3)
        // below it, and a picture turned upside down would show. 0xFF8020 has red 255 and blue 32,
        // which reveals swapped channels.
        const int marked = one.Bits > 16 ? 0xFF8020 : 250;
        for (int y = 0; y < 2; ++y)
            for (int x = 3; x < 6; ++x)
                image->SetPixels(x, y, marked);
        image->SaveToFileDicom(File("a.dcm"), one.Format);
        EXPECT_TRUE(RunProgram("dcmdump", {"+P", "0002,0010", File("a.dcm")}).contains(one.Syntax));
        const bool packed = QString(one.Syntax).startsWith("JPEG");
        // dcm2pnm does not read JPEG, so the file is unpacked in place first. The syntax has been
        // checked by then.
        if (packed)
            RunProgram("dcmdjpeg", {File("a.dcm"), File("a.dcm")});
        // Centre 127 and width 255 are the window that Captured sets, under which a grey of 250 is
        // drawn as about 250.
        RunProgram("dcm2pnm", {"-O", "+op", "+Ww", "127", "255", File("a.dcm"), File("a.pnm")});
        const QImage picture(File("a.pnm"));
        ASSERT_EQ(picture.size(), QSize(6, 4));
        const QRgb pixel = picture.pixel(4, 0), below = picture.pixel(4, 3);
        if (one.Bits > 16) {
            EXPECT_NEAR(qRed(pixel), 255, packed ? 40 : 0);
            EXPECT_NEAR(qBlue(pixel), 32, packed ? 40 : 0);
            EXPECT_GT(qRed(pixel), qBlue(pixel));
        } else {
            EXPECT_NEAR(qRed(pixel), 250, 1);
        }
        // At 16 bits the ground of 15420 lies far above the window and is drawn white. Packing
        // with loss blurs the edge between mark and ground, hence the wide margin.
        EXPECT_NEAR(qRed(below), one.Bits == 16 ? 255 : 60, packed ? 40 : 1);
    }
}

// Frames of segmentations and reports must keep their bytes, their division, their bit depth and
// their syntax, even when packing is asked for and after a trip through an archive record. Take 5
// by 5 pixels of one bit: a frame is 25 bits, so the second one would begin inside the fourth byte
// and cannot be cut out by whole bytes.
TEST_F(DicomExport, WhatIsNoPictureLeavesAsItCame)
{
    const struct {
        const char *Name, *Modality;
        int Bits, Syntax;
        std::vector<std::vector<std::uint8_t>> Frames;
    } cases[] = {
        {"frames that end within a byte", "SEG", 1, tsExplicitLittle, {{0xA5, 0x3C, 0x81, 0x7E, 0x11, 0x22}}},
        {"packed frames", "SEG", 8, tsRLE, {{1, 2, 3, 4}, {5, 6, 7, 8, 9, 10}}},
        {"more bits than pictures have",
         "SR",
         32,
         tsExplicitLittle,
         {std::vector<std::uint8_t>(100, 7), std::vector<std::uint8_t>(100, 8),
          std::vector<std::uint8_t>(100, 9)}},
    };
    for (const auto &[name, modality, bits, syntax, frames] : cases) {
        SCOPED_TRACE(name);
        const auto object = TMadeDicom{5, 5, bits}(std::vector<std::uint8_t>{});
        TDicomAttributes &data = object->Attributes();
        data.AddVariant(0x0008, 0x0060, modality);
        // The object names three frames whatever is stored: the first case has one piece and the
        // second two. The pieces must come out as they went in and not be regrouped to fit this
        // number.
        data.AddVariant(0x0028, 0x0008, 3);
        TDicomAttribute &pixels = data.Add(0x7FE0, 0x0010);
        pixels.Frames().clear();
        for (const auto &frame : frames)
            pixels.AddFrame(std::make_unique<TDicomImageData>(syntax, TByteBuffer::CopyOf(frame)));
        TIsobr image, stored;
        image.LoadDicomImage(*object);
        TMemoryStream record;
        image.SaveImageToArhiveStream(record);
        record.SetPosition(0);
        stored.LoadFromStreamArc(record);
        // Clones are written instead of the images themselves, so a clone too has to carry the
        // pixel data along.
        for (const IIsobr &copy : {image.CloneIsobr(), stored.CloneIsobr()}) {
            copy->SaveToFileDicom(File("one.dcm"), dffPacked);
            copy->SaveToFileOfBatch(File("many.dcm"));
            for (const char *file : {"one.dcm", "many.dcm"}) {
                TDicomDataset sent;
                sent.LoadFromFile(File(file), false);
                std::vector<std::vector<std::uint8_t>> found;
                for (const auto &frame : sent.Attributes().GetItem(0x7FE0, 0x0010)->Frames()) {
                    EXPECT_EQ(frame->TransferSyntax(), syntax);
                    found.emplace_back(frame->Span().begin(), frame->Span().end());
                }
                EXPECT_EQ(found, frames);
                EXPECT_EQ(sent.Attributes().getInteger(0x0028, 0x0100), bits);
            }
        }
    }
}

TEST_F(DicomExport, IconsStayWithTheirImage)
{
    const auto object = TMadeDicom{5, 5, 8}(std::vector<std::uint8_t>(25, 9));
    const std::vector<std::uint8_t> icon{1, 2, 3, 4};
    object->Attributes()
        .Add(0x0088, 0x0200)
        .AddItem()
        .Add(0x7FE0, 0x0010)
        .AddFrame(std::make_unique<TDicomImageData>(tsExplicitLittle, TByteBuffer::CopyOf(icon)));
    TIsobr image;
    image.LoadDicomImage(*object);
    image.CloneIsobr()->SaveToFileOfBatch(File("icon.dcm"));
    // dcmdump shows the icon's bytes 1, 2, 3, 4 as two words with the low byte first. The
    // picture's own bytes are all 9, so this text can come from the icon alone.
    EXPECT_TRUE(RunProgram("dcmdump", {"+P", "7fe0,0010", File("icon.dcm")}).contains("0201\\0403"));
}

// A copy exported the way its source is stored must match it in UID, description and bytes,
// whether it was cloned from the fresh image, from the archived one or from the local one.
TEST_F(DicomExport, PixelsThatNobodyChangedLeaveAsTheyCame)
{
    const struct {
        const char *Name;
        TMadeDicom Picture;
        int Syntax = tsExplicitLittle;
        int Frames = 1;
    } cases[] = {
        {"grey", {16, 16, 16}},
        {"colour", {16, 16, 8, 3, "RGB"}},
        {"a film", {16, 16, 8, 3, "RGB"}, tsExplicitLittle, 3},
        {"deep colour", {16, 16, 16, 3, "RGB"}},
        {"luminance and colour", {16, 16, 8, 3, "YBR_FULL"}},
        {"packed with loss", {16, 16, 8, 3, "RGB"}, tsJpegBaseline},
        {"a film packed with loss", {16, 16, 8, 3, "RGB"}, tsJpegBaseline, 3},
        {"a palette", {16, 16, 8, 1, "PALETTE COLOR"}},
        {"a film with a palette", {16, 16, 8, 1, "PALETTE COLOR"}, tsExplicitLittle, 3},
    };
    const auto localFile = std::make_shared<TImagesFile>(File("images.dat"));
    for (const auto &[name, picture, syntax, frames] : cases) {
        SCOPED_TRACE(name);
        std::vector<std::vector<std::uint8_t>> noise(
            static_cast<std::size_t>(frames),
            std::vector<std::uint8_t>(static_cast<std::size_t>(256 * picture.Samples * picture.Bits / 8)));
        // The seed counts on from one frame to the next instead of starting again, so the frames
        // of a film differ and a swapped or repeated one would show.
        for (int seed = 1; auto &frame : noise)
            for (std::size_t i = 0; i < frame.size(); ++i)
                frame[i] = static_cast<std::uint8_t>(i * i * 31 * seed++ >> 3);
        const auto object = picture.OfFrames(noise);
        object->Attributes().AddVariant(0x0008, 0x0018, "1.2.3");
        object->Attributes().AddVariant(0x0028, 0x0006, 0);
        if (picture.Photometric == std::string("PALETTE COLOR"))
            AddPalette(object->Attributes(), 256,
                       [](int channel, int i) { return (i * (channel + 1) & 0xFF) * 0x101; });
        object->SaveToFile(File("source.dcm"), {.TransferSyntax = syntax});

        TIsobr image, archived, local, changed;
        image.LoadFromFileDicom(File("source.dcm"));
        const auto archive = [this](TIsobr &from, TIsobr &to) {
            TMemoryStream record;
            from.SaveImageToArhiveStream(record);
            record.SetPosition(0);
            to.LoadKinoFromArhivStream(record, File("archived.raw"));
        };
        archive(image, archived);
        const std::int64_t place = archived.SaveToLocalDBStream(localFile).Position;
        local.LoadFromLocalDBStream(localFile, place, File("archived.raw"));
        local.SetIsSavedBD(true); // the film stays
        // The format asked for is the one the source already has. Nothing needs converting then,
        // and for the lossy cases a second packing would change the bytes and fail the comparison.
        const auto format = syntax == tsJpegBaseline ? dffPacked : dffExplicit;
        for (const IIsobr &copy : {image.CloneIsobr(), archived.CloneIsobr(), local.CloneIsobr()}) {
            copy->SaveToFileDicom(File("copy.dcm"), format);
            EXPECT_EQ(PixelsOf("copy.dcm"), PixelsOf("source.dcm"));
        }
        if (frames > 1)
            continue;

        // Changed ones are another object, which the archive keeps as it is.
        local.Rotate90(rtmRight);
        const QByteArray turned = PixelsOf(local);
        EXPECT_FALSE(turned.startsWith("1.2.3 "));
        archive(local, changed);
        EXPECT_EQ(PixelsOf(changed), turned);
        EXPECT_EQ(changed.OriginalUID(), "1.2.3");
        // The turn to the left undoes the one to the right, so the original object is expected
        // back, its UID included, and not a third object.
        local.Rotate90(rtmLeft);
        EXPECT_EQ(PixelsOf(local), PixelsOf(image));
    }
}

// A package has the changed picture in its file, and the original's header in its properties.
TEST_F(DicomExport, PixelsOfAPackageKeepTheirDescription)
{
    for (const bool hasPalette : {false, true}) {
        SCOPED_TRACE(hasPalette);
        if (hasPalette)
            WritePacked("source.dcm", {16, 8, 8, 1, "PALETTE COLOR"}, 1, {});
        else
            WritePacked("source.dcm", {16, 8, 8, 3, "RGB"});
        TIsobr image, opened;
        image.LoadFromFileDicom(File("source.dcm"));
        // The picture is 16 wide and 8 high, and turned it is 8 by 16. Rows and columns taken from
        // the original's header would therefore not fit the pixels.
        image.Rotate90(rtmRight);
        image.SaveToFileDicom(File("package.dcm"), dffPacked);
        opened.LoadFromFileDicom(File("package.dcm"));
        opened.SetImageProperties(image.ImagePropertiesSaveCD());
        for (const auto format : {dffExplicit, dffPacked}) {
            opened.SaveToFileDicom(File("a.dcm"), format);
            ExpectDrawnAs("a.dcm", image);
        }
        // The loop ended with the packed format, so a.dcm is compared with a package that was
        // packed too. Opening the package and exporting it again must neither pack the pixels a
        // second time nor give them a new UID.
        EXPECT_EQ(PixelsOf("a.dcm"), PixelsOf("package.dcm"));
    }
}

TEST_F(DicomExport, ThePictureLeavesWhereThePixelDataCannot)
{
    const TMadeDicom colour{16, 16, 8, 3, "RGB"};
    const auto writeCut = [this](const TMadeDicom &picture) {
        WritePacked("source.dcm", picture, 4);
        // The pixel data come last in the file, so the missing 50 bytes cut into the last of the
        // four frames.
        QFile::resize(File("source.dcm"), FileBytes(File("source.dcm")).size() - 50);
    };
    const struct {
        const char *Name;
        std::function<void()> Write;
        bool LeavesPacked = false; // as it came
    } cases[] = {
        {"a film that is cut off", [&] { writeCut(colour); }},
        {"a grey one",
         [&] {
             writeCut({16, 16, 8});
         }},
        {"a frame that is too short",
         [&] {
             WritePacked("source.dcm", {16, 16, 8, 1, "PALETTE COLOR"}, 1, {});
             // The frame still has 16 * 16 = 256 bytes, while 32 rows would need 512.
             ChangeFile("source.dcm", [](TDicomAttributes &data) { data.AddVariant(0x0028, 0x0010, 32); });
         }},
        {"deep colour packed with loss",
         [&] {
             // The option +bt has the samples packed with 12 bits. This stream can still leave as
             // it came if packing is asked for, and is decoded for a plain export.
             WritePacked("source.dcm", {16, 16, 16, 3, "RGB"}, 1, {"+ee", "+bt"});
         },
         true},
    };
    for (const auto &[name, write, leavesPacked] : cases) {
        SCOPED_TRACE(name);
        write();
        std::set<QByteArray> objects;
        for (const IIsobr &image : FreshAndStored("source.dcm")) {
            for (const auto format : {dffPacked, dffExplicit}) {
                ASSERT_EQ(ErrorOf([&] { image->SaveToFileDicom(File("a.dcm"), format); }), "");
                // The old UID may stay just where the stored stream itself leaves. In the other
                // cases the file holds the picture as it was decoded, which is another object.
                EXPECT_EQ(Value("a.dcm", "0008,0018") == "1.2.3", leavesPacked && format == dffPacked);
                EXPECT_NO_THROW(ExpectDrawnAs("a.dcm", *image));
            }
            // The plain export is the last of the two and enters the set with its UID. A UID made
            // at random, or from the way the image was loaded, would give more than one entry.
            objects.insert(PixelsOf("a.dcm"));
        }
        EXPECT_EQ(objects.size(), 1U) << "one UID and the same pixels, wherever it comes from";
    }
}

TEST_F(DicomExport, HiddenNamesDoNotLeaveInsideAJpegStream)
{
    using namespace std::string_literals;
    // A comment segment, an application segment, and none at all for comparison. The length of 8
    // counts its own two bytes and the six of the text. The suffix s keeps the zero byte, at which
    // a plain C string would end.
    for (const std::string &segment : {"\xFF\xFE\0\10Smith."s, "\xFF\xE1\0\10Smith."s, ""s}) {
        WritePacked("source.dcm", {16, 16, 8, 3, "RGB"});
        ChangeFile("source.dcm", [&](TDicomAttributes &data) {
            auto &frame = data.GetItem(0x7FE0, 0x0010)->Frames().front();
            std::vector<std::uint8_t> bytes(frame->Span().begin(), frame->Span().end());
            // The first two bytes are the start marker of the JPEG stream, and segments may follow
            // right after it.
            bytes.insert(bytes.begin() + 2, segment.begin(), segment.end());
            frame = std::make_unique<TDicomImageData>(tsJpegBaseline, TByteBuffer::CopyOf(bytes));
        });
        PatientAnonymization = true;
        for (const IIsobr &image : FreshAndStored("source.dcm")) {
            // The round before has ended with the switch off. It was also on while the records
            // were made, so the last comparison of a round shows that hiding applies to exports
            // and not to records.
            PatientAnonymization = true;
            for (const auto format : {dffExplicit, dffPacked}) {
                image->SaveToFileDicom(File("a.dcm"), format);
                EXPECT_FALSE(FileBytes(File("a.dcm")).contains("Smith"));
                // A stream without a segment leaves as it is under its own UID. One that carries
                // the name has to change when it leaves packed and becomes another object, while a
                // plain export holds no segments and keeps the UID.
                EXPECT_EQ(Value("a.dcm", "0008,0018") == "1.2.3", segment.empty() || format == dffExplicit);
                ExpectDrawnAs("a.dcm", *image);
            }
            PatientAnonymization = false;
            image->SaveToFileDicom(File("a.dcm"), dffPacked);
            EXPECT_EQ(PixelsOf("a.dcm"), PixelsOf("source.dcm")) << "records lose nothing meanwhile";
        }
    }
}

// It is looked through for names before it is written.
TEST_F(DicomExport, ProgressOfAPackedFilmOnlyGoesOn)
{
    WritePacked("source.dcm", {16, 16, 8, 3, "RGB"}, 10);
    TIsobr film;
    film.LoadFromFileDicom(File("source.dcm"));
    std::vector<double> told;
    const TWorkWatch watch([&told](double done) { told.push_back(done); });
    PatientAnonymization = true;
    film.SaveToFileDicom(File("a.dcm"), dffPacked);
    EXPECT_EQ(PixelsOf("a.dcm"), PixelsOf("source.dcm"));
    // Ten frames that are looked through and then written account for twenty reports. Their order
    // shows that the second pass does not begin at zero again.
    EXPECT_GE(told.size(), 20);
    EXPECT_TRUE(std::ranges::is_sorted(told));
}

TEST_F(DicomExport, AnIconThatCannotBeDecodedIsLeftOut)
{
    // The pair gives the icon's rows and whether its stream is split into fragments. Sixteen rows
    // agree with the JPEG, so the icon must stay even when split, while 64 rows contradict it and
    // the icon must go.
    for (const std::pair<int, bool> &kind : {std::pair{16, false}, {16, true}, {64, false}}) {
        const int rows = kind.first;
        const bool inFragments = kind.second;
        SCOPED_TRACE(testing::PrintToString(kind));
        WritePacked("source.dcm", {16, 16, 8, 3, "RGB"});
        ChangeFile("source.dcm", [&](TDicomAttributes &data) {
            TDicomAttributes &icon = data.Add(0x0088, 0x0200).AddItem();
            for (const std::uint16_t element : {0x0002, 0x0004, 0x0006, 0x0011, 0x0100, 0x0101})
                icon.Add(0x0028, element).Assign(*data.GetItem(0x0028, element));
            icon.AddVariant(0x0028, 0x0010, rows);
            TDicomAttribute &pixels = icon.Add(0x7FE0, 0x0010);
            // The icon gets the picture's own stream, so its description fits the stream except
            // for the rows set above.
            AssignStoredPixels(pixels, *data.GetItem(0x7FE0, 0x0010));
            if (!inFragments)
                return;
            // The frame is taken out before the list is cleared because both parts are copied from
            // it. Cut at byte 20, neither part is a whole JPEG, so they have to be joined before
            // decoding.
            const auto whole = std::move(pixels.Frames().front());
            pixels.Frames().clear();
            for (const TByteSpan part : {whole->Span().first(20), whole->Span().subspan(20)})
                pixels.AddFrame(
                    std::make_unique<TDicomImageData>(whole->TransferSyntax(), TByteBuffer::CopyOf(part)));
        });
        std::vector<IIsobr> images = FreshAndStored("source.dcm");

        // Earlier versions have stored it beside packed pixels.
        TIsobr::TArchiveHead head = images[0]->GetArchiveHead();
        head.Object = std::make_unique<TDicomDataset>();
        head.Object->LoadFromFile(File("source.dcm"), false);
        TMemoryStream record;
        // The head carries the object as the file has it, icon included, so this record holds what
        // a usual save might leave out.
        images[0]->SaveImageToArhiveStream(record, head);
        record.SetPosition(0);
        images.emplace_back(std::make_shared<TIsobr>())->LoadFromStreamArc(record);

        for (const IIsobr &image : images) {
            EXPECT_EQ(ErrorOf([&] { image->GetDicomDatasetText(); }), "");
            ASSERT_EQ(ErrorOf([&] { image->SaveToFileDicom(File("a.dcm"), dffExplicit); }), "");
            EXPECT_EQ(RunProgram("dcmdump", {File("a.dcm")}).contains("IconImageSequence"), rows == 16);
            // Leaving out the icon does not touch the picture itself, so the object keeps its UID.
            EXPECT_EQ(Value("a.dcm", "0008,0018"), "1.2.3");
            ExpectDrawnAs("a.dcm", *image);
        }
    }
}

TEST_F(DicomExport, WhatIsPackedWithLossIsAnotherObject)
{
    const auto object = TMadeDicom{16, 16, 8, 3, "RGB"}(std::vector<std::uint8_t>(768, 77));
    object->Attributes().AddVariant(0x0008, 0x0018, "1.2.3");
    TIsobr image;
    image.LoadDicomImage(*object);
    image.SaveToFileDicom(File("packed.dcm"), dffPacked);
    // The pixels came plain, and colour of 8 bits is packed with loss, so the file must not pass
    // for the original. This holds even for a picture of one flat colour.
    EXPECT_NE(Value("packed.dcm", "0008,0018"), "1.2.3");
}

TEST_F(DicomExport, ASegmentationThatHasLostItsPixelsStays)
{
    const auto object = TMadeDicom{5, 5, 8}(std::vector<std::uint8_t>(25));
    object->Attributes().AddVariant(0x0008, 0x0060, "SEG");
    object->Attributes().RemoveImage();
    TIsobr image;
    image.LoadDicomImage(*object);
    // The description is still there but has no pixel data to go with it. The export has to fail
    // without leaving a file behind that could be taken for a complete object.
    EXPECT_THROW(image.SaveToFileOfBatch(File("empty.dcm")), std::runtime_error);
    EXPECT_FALSE(QFile::exists(File("empty.dcm")));
}

TEST_F(DicomExport, WritesOnlyWhatIsKnownOfThePatient)
{
    // The sex comes as a Cyrillic letter, in either case, and has to leave as F or M. A birth date
    // of 0 means unknown and must not turn into a real date.
    struct {
        QChar Sex;
        TDateTime Birth;
        const char *ExpectedSex, *ExpectedBirth;
    } const cases[] = {
        {u'ж', EncodeDate(1975, 1, 1), "F", "19750101"}, {u'М', 0, "M", ""}, {QChar(), 0, "", ""}};
    for (const auto &one : cases) {
        TImagesProtocolData2 study;
        study.PatientSex = one.Sex;
        study.PatientDateOfBirth = one.Birth;
        Captured(std::make_shared<TProtocolItem>(study, 1))->SaveToFileDicom(File("a.dcm"));
        EXPECT_EQ(Value("a.dcm", "0010,0040"), one.ExpectedSex);
        EXPECT_EQ(Value("a.dcm", "0010,0030"), one.ExpectedBirth);
    }
    // The file is still that of the last case, where the sex is not known. Value gives an empty
    // string for a missing element as well, so this line makes sure that the element is there
    // without a value.
    EXPECT_TRUE(RunProgram("dcmdump", {"+P", "0010,0040", File("a.dcm")}).contains("no value"));
}

TEST_F(DicomExport, EveryObjectOfAStudyHasItsUID)
{
    // A long root leaves little room for the parts that tell objects apart, which makes the limit
    // of 64 characters checked below a real one.
    DicomImplementation().ClassUID = "1.2.826.0.1.3680043.10.1234.1234567890.12345"; // as long as ours
    std::set<QString> uids, patients;
    for (const int databaseID : {-1, 2, 0}) { // the same card in two databases is two patients
        const IProtocolItem study = Study(databaseID);
        const IIsobr still = Captured(study), film = Film(study);
        std::set<QString> studies;
        // The first still and the film have the same series and image numbers, and a single frame
        // taken from the film is a further object. The numbers alone are thus not enough to make
        // the UIDs.
        const std::vector<IIsobr> images{still, film, Captured(study, 2),
                                         film->CloneIsobrFrameFromKino(false)};
        for (const IIsobr &image : images) {
            image->SaveToFileDicom(File("a.dcm"));
            const QString uid = Value("a.dcm", "0008,0018");
            EXPECT_LE(uid.size(), 64);
            EXPECT_TRUE(uids.insert(uid).second) << uid.toStdString();
            EXPECT_EQ(uid, Value("a.dcm", "0002,0003"));
            studies.insert(Value("a.dcm", "0020,000D"));
            patients.insert(Value("a.dcm", "0010,0020"));
            image->SaveToFileDicom(File("a.dcm"));
            EXPECT_EQ(uid, Value("a.dcm", "0008,0018")) << "the same picture";
        }
        EXPECT_EQ(studies.size(), 1u);
        // The study's UID goes into the same set as those of its objects, so it may equal none of
        // them, nor anything made for the other databases.
        EXPECT_TRUE(uids.insert(*studies.begin()).second);
        // One changed pixel must give a new UID, and saving again without a change must repeat it.
        // The UID therefore has to follow from the content and not from the act of saving.
        still->SetPixels(1, 1, 0);
        still->SaveToFileDicom(File("a.dcm"));
        const QString changed = Value("a.dcm", "0008,0018");
        EXPECT_TRUE(uids.insert(changed).second) << "other pixels";
        still->SaveToFileDicom(File("a.dcm"));
        EXPECT_EQ(changed, Value("a.dcm", "0008,0018"));
    }
    // The databases -1 and 0 both leave the card number bare, while 2 is put before it. Three
    // studies thus belong to two patients.
    EXPECT_EQ(patients, (std::set<QString>{"1234567", "2.1234567"}));
}

// Some converters leave all UIDs out.
TEST_F(DicomExport, ObjectsWithoutUIDsGetTheirs)
{
    const auto nameless = TMadeDicom{1, 1, 8}(std::vector<std::uint8_t>{1});
    nameless->Attributes().AddVariant(0x0008, 0x0016, "1.2.840.10008.5.1.4.1.1.7");
    std::set<QString> uids, studies;
    for (const int databaseID : {0, 2}) {
        const IProtocolItem study = Study(databaseID);
        for (int number = 1; number <= 2; ++number) {
            const auto image = std::make_shared<TIsobr>();
            image->LoadDicomImage(*nameless);
            image->SetProtocol(study);
            image->SetDataID({.NumberSerii = 1, .NumberIsobr = number});
            // Two databases, two image numbers and two pixel values make eight pictures, and their
            // UIDs must all differ. The value 1 is the one that was loaded, so the first round
            // also covers an image whose pixels have not changed.
            for (const std::uint8_t value : {1, 7}) {
                image->SetPixels(0, 0, value);
                image->SaveToFileDicom(File("a.dcm"));
                const QString uid = Value("a.dcm", "0008,0018");
                EXPECT_TRUE(!uid.isEmpty() && uids.insert(uid).second) << uid.toStdString();
                EXPECT_EQ(uid, Value("a.dcm", "0002,0003"));
                studies.insert(Value("a.dcm", "0020,000D"));
                EXPECT_NE(Value("a.dcm", "0020,000E"), "");
                image->SaveToFileDicom(File("a.dcm"));
                EXPECT_EQ(uid, Value("a.dcm", "0008,0018")) << "the same picture";
            }
        }
    }
    // The eight pictures belong to two studies, one for each database, as neither the image number
    // nor the pixels may affect the study's UID.
    EXPECT_EQ(studies.size(), 2U);
    EXPECT_FALSE(studies.contains(""));
}

TEST_F(DicomExport, NamesAreReadableElsewhereOrNowhere)
{
    const IIsobr image = Captured(Study(-1));
    image->SaveToFileDicom(File("a.dcm"));
    EXPECT_EQ(Value("a.dcm", "0010,0010"), "Щукина Анна");
    EXPECT_EQ(Value("a.dcm", "0010,0030"), "") << "an unknown birth date";
    EXPECT_EQ(Value("a.dcm", "0010,0040"), "F");

    auto dicom = TMadeDicom{2, 2, 8}(std::vector<std::uint8_t>(4));
    TDicomAttributes &attributes = dicom->Attributes();
    // The name is then repeated in other orders and cases, within a sequence and in private data.
    // Blacksmith merely contains the same letters and has to stay, so the search must go by whole
    // words.
    attributes.AddVariant(0x0010, 0x0010, "Smith^John");
    attributes.AddVariant(0x0010, 0x1001, "Smythe");
    attributes.AddVariant(0x0020, 0x4000, "chest of SMITH JOHN");
    attributes.AddVariant(0x0032, 0x4000, "John Smith, 2nd visit");
    attributes.AddVariant(0x0008, 0x0080, "Blacksmith Road Clinic");
    attributes.AddVariant(0x0008, 0x103E, "chest");
    attributes.Add(0x0008, 0x1140).AddItem().AddVariant(0x0010, 0x0010, "Smith^John");
    const std::string secret = "..Smith^John..";
    attributes.Add(0x0029, 0x1010)
        .AddOBData(
            TByteBuffer::CopyOf({reinterpret_cast<const std::uint8_t *>(secret.data()), secret.size()}));
    TIsobr loaded;
    loaded.LoadDicomImage(*dicom);
    PatientAnonymization = true;
    loaded.SaveToFileDicom(File("b.dcm"));
    EXPECT_EQ(Value("b.dcm", "0010,0010"), "ANONYMOUS");
    EXPECT_EQ(Value("b.dcm", "0008,103E"), "chest");
    EXPECT_EQ(loaded.DicomDataset()->PatientName(), "Smith^John") << "in memory it stays";
    EXPECT_EQ(Value("b.dcm", "0008,0080"), "Blacksmith Road Clinic");
    // With the clinic's name taken out, any SM that is left in the file, in either case, would be
    // a remainder of Smith or Smythe.
    const QString written = QString::fromLatin1(FileBytes(File("b.dcm"))).remove("Blacksmith");
    EXPECT_FALSE(written.contains("SM", Qt::CaseInsensitive));
    EXPECT_FALSE(loaded.ImagePropertiesSaveCD().find("mith") != std::string::npos);
}

TEST_F(DicomExport, HidesNamesInAnyCaseAndDocuments)
{
    PatientAnonymization = true;
    // The same names are tried in UTF-8 and in a Cyrillic set of one byte a letter, since the
    // search has to work on decoded text to match capitals with small letters.
    for (const char *charSet : {"ISO_IR 192", "ISO_IR 144"}) {
        SCOPED_TRACE(charSet);
        auto dicom = TMadeDicom{2, 2, 8}(std::vector<std::uint8_t>(4));
        TDicomAttributes &attributes = dicom->Attributes();
        const auto add = [&](std::uint16_t group, std::uint16_t element, const QString &text) {
            attributes.AddVariant(group, element, EncodeDicomString(ToAnsi(text), charSet));
        };
        attributes.AddVariant(0x0008, 0x0005, charSet);
        add(0x0010, 0x0010, "Щукина^Анна");
        add(0x0008, 0x103E, "ЩУКИНА АННА, грудь");
        add(0x0020, 0x4000, "анна щукина");
        // This word starts with the same letters as the surname but is another word, so it must
        // stay.
        add(0x0008, 0x0080, "Щукинская");
        // An enclosed document may show the name on its pages, where a search of the attributes
        // does not find it. It is expected to be dropped whole.
        attributes.Add(0x0042, 0x0011).AddOBData(TByteBuffer::CopyOf({{'%', 'P', 'D', 'F'}}));
        TIsobr image;
        image.LoadDicomImage(*dicom);
        image.SaveToFileDicom(File("a.dcm"));
        TDicomDataset written;
        written.LoadFromFile(File("a.dcm"), false);
        EXPECT_EQ(written.PatientName(), "ANONYMOUS");
        // The whole text goes, the harmless word at its end included, and not just the name within
        // it.
        EXPECT_EQ(written.SeriesDescription(), "");
        EXPECT_EQ(written.ImageComment(), "");
        EXPECT_EQ(DecodeDicomString(written.InstitutName(), charSet), ToAnsi(u"Щукинская"));
        EXPECT_FALSE(FileBytes(File("a.dcm")).contains("%PDF"));
    }
}

// "й" can be two characters, anywhere in large private data.
TEST_F(DicomExport, HidesNamesInPrivateData)
{
    TDicomAttributes attributes;
    attributes.AddVariant(0x0008, 0x0005, "ISO_IR 192");
    attributes.AddVariant(0x0010, 0x0010, "Зайцев^Юрий");
    // The name begins after 4096 dots, then 4095, and so on down to 4077. If the data were
    // searched in blocks of 4096 bytes, the name would lie across a border in different places.
    for (std::uint16_t i = 0; i < 20; ++i) {
        const std::string data = std::string(4096U - i, '.') + "Заи\u0306цев^Юрии\u0306";
        attributes.Add(0x0029, 0x1010 + i)
            .AddOBData(
                TByteBuffer::CopyOf({reinterpret_cast<const std::uint8_t *>(data.data()), data.size()}));
    }
    HidePatientName(attributes);
    // Twenty-two elements went in. The two that may stay are the character set and the name's own
    // element, once the 20 private ones are gone.
    EXPECT_EQ(attributes.GetCount(), 2);
}

TEST_F(DicomExport, ValuesKeepTheirSignAndRange)
{
    auto dicom = TMadeDicom{3, 2, 16}(std::vector<std::int16_t>{0, 1, 2, 3, 4, 5});
    // Twelve stored bits reach from -2048 to 2047 with a sign and from 0 to 4095 without. The
    // -3000 set below fits neither, so the export has to describe the pixels anew and must not cut
    // the value.
    dicom->Attributes().AddVariant(0x0028, 0x0101, 12);
    dicom->Attributes().AddVariant(0x0028, 0x0102, 11);
    TIsobr image, copy;
    image.LoadDicomImage(*dicom);
    image.SetPixels(0, 0, -3000);
    image.SetWindowCenter(-7);
    image.SaveToFileDicom(File("a.dcm"), dffPacked);
    copy.LoadFromFileDicom(File("a.dcm"));
    EXPECT_EQ(copy.GetPixels(0, 0), -3000);
    EXPECT_EQ(copy.GetPixels(2, 1), 5);

    const IProtocolItem study = Study(-1);
    const IIsobr film = Film(study, 16);
    film->SetRescaleIntercept(-1024);
    film->SaveToFileDicom(File("b.dcm"), QString("SENDER"));
    EXPECT_EQ(Value("b.dcm", "0002,0016"), "SENDER");
    copy.LoadFromFileDicom(File("b.dcm"));
    EXPECT_EQ(copy.KinoFrameCount(), 2);
    EXPECT_EQ(copy.RescaleIntercept(), -1024);
    copy.MoveImageFrameFromKino(1);
    // The second frame was marked with a stored value of 200 before the intercept was set, and
    // reads as 200 - 1024 = -824 with it.
    EXPECT_EQ(copy.GetPixels(0, 0), 200 - 1024);
    // All frames were written, yet the film has to stand where it stood before.
    EXPECT_EQ(film->KinoCurrentFrame(), 0);
}

// Plain frames of such a film take more than the 4 GB of an element.
TEST_F(DicomExport, LongFilmsLeaveInTheirOwnPictures)
{
    const struct {
        QImage::Format Format;
        const char *ColorModel;
        int Window;
    } cases[] = {{QImage::Format_Grayscale8, "MONOCHROME2", 255}, {QImage::Format_RGB888, "YBR_FULL_422", 0}};
    for (const auto &one : cases) {
        SCOPED_TRACE(one.ColorModel);
        QImage picture(1920, 1080, one.Format);
        std::vector<QByteArray> pictures;
        for (const char *name : {"0.jpg", "1.jpg"}) {
            picture.fill(pictures.empty() ? Qt::white : Qt::darkGray);
            ASSERT_TRUE(picture.save(File(name)));
            pictures.push_back(FileBytes(File(name)));
        }
        // A plain colour frame takes 1920 * 1080 * 3 = 6,220,800 bytes. With 691 of them the film
        // has 4,298,572,800 bytes and just passes 2^32 = 4,294,967,296, while 690 would still fit.
        // Copying without recoding keeps the two JPEG files byte for byte, in turn.
        RunProgram("ffmpeg", {"-v", "error", "-y", "-loop", "1", "-framerate", "30", "-i", File("%d.jpg"),
                              "-frames:v", "691", "-c", "copy", File("film.avi")});
        // The derived type makes Mutex accessible, so the test can see whether the export holds
        // it.
        struct : TIsobr {
            using TIsobr::Mutex;
        } film;
        film.LoadFromFile(File("film.avi"));
        {
            const TFullDisk disk(100'000'000);
            const TWorkWatch watch([&film](double) { // whoever looks at the film needn't wait
                // The attempt is made on another thread because one on the exporting thread would
                // prove nothing: a recursive mutex would let its owner in again, and a plain one
                // must not be tried by its owner.
                EXPECT_TRUE(std::async(std::launch::async, [&film] {
                                const std::unique_lock lock(film.Mutex(), std::try_to_lock);
                                return lock.owns_lock();
                            }).get());
            });
            ASSERT_EQ(ErrorOf([&] { film.SaveToFileOfBatch(File("a.dcm"), true); }), "");
        }

        TDicomDataset object;
        object.LoadFromFile(File("a.dcm"), true);
        const TDicomAttributes &data = object.Attributes();
        EXPECT_EQ(object.StoredSyntax(), tsJpegBaseline);
        EXPECT_EQ(data.GetString(0x0028, 0x0004), one.ColorModel);
        EXPECT_EQ(data.getInteger(0x0028, 0x0002), picture.depth() / 8);
        EXPECT_EQ(data.getInteger(0x0028, 0x1051), one.Window);
        EXPECT_EQ(data.GetString(0x0028, 0x2110), "01");
        // At 30 frames a second, frame 690 starts after 690 / 30 = 23 seconds.
        EXPECT_NEAR(ReadFrameTimes(data, 691).at(690).Start, 23, 0.001);
        const auto &frames = data.GetItem(0x7FE0, 0x0010)->Frames();
        ASSERT_EQ(frames.size(), 691);
        // Even frames must be the first file and odd ones the second. A stored frame can be longer
        // than its JPEG, as DICOM pads to an even length, so just the length of the file is
        // compared.
        for (std::size_t i = 0; i < frames.size(); ++i)
            EXPECT_TRUE(std::ranges::equal(frames[i]->Span().first(pictures[i % 2].size()), pictures[i % 2],
                                           {}, {}, [](char c) { return static_cast<std::uint8_t>(c); }));
    }

    // Whoever takes only plain frames is told before they fill the disk.
    TDicomDataset object;
    // The file is that of the last round, the colour film, whose plain frames do not fit one
    // element.
    object.LoadFromFile(File("a.dcm"), true);
    const TFullDisk disk(100'000'000);
    EXPECT_NE(ErrorOf([&] { object.SaveToFile(File("plain.dcm")); }).find("4 ГБ"), std::string::npos);
}

TEST_F(DicomExport, OthersSeeAndMeasureWhatTheUserDoes)
{
    // The image has whole window widths, so 350 counts as the stored 350.5 left alone, and the
    // exact value must stay. A width of 90 replaces the first value in the window of each frame,
    // while the second value, 1500, is kept.
    const struct {
        const char *Name;
        bool IsEnhanced;
        int Width;
        double Scale; // 0: none
        std::set<QString> Windows, Spacings;
    } cases[] = {
        {"left alone", false, 350, 0.5, {"350.5\\1500"}, {"0.5\\0.5"}},
        {"changed", false, 90, 0.2, {"90\\1500"}, {"0.2\\0.2"}},
        {"not to be measured in", false, 350, 0, {"350.5\\1500"}, {}},
        {"frames left alone", true, 350, 0.5, {"350.5\\1500", "700"}, {"0.5\\0.5"}},
        {"frames changed", true, 90, 0.2, {"90", "90\\1500"}, {"0.2\\0.2"}},
    };
    for (const auto &one : cases) {
        SCOPED_TRACE(one.Name);
        const std::vector<std::uint8_t> frame(4, 7);
        const auto dicom = one.IsEnhanced ? TMadeDicom{2, 2, 8}(frame, frame) : TMadeDicom{2, 2, 8}(frame);
        const auto describe = [](TDicomAttributes &window, TDicomAttributes &spacing) {
            window.AddVariant(0x0028, 0x1050, "40");
            window.AddVariant(0x0028, 0x1051, "350.5");
            window.Add(0x0028, 0x1051).SetAsString(1, "1500");
            for (const int i : {0, 1})
                spacing.Add(0x0028, 0x0030).SetAsString(i, "0.5");
        };
        if (one.IsEnhanced) {
            // The window differs between the frames and goes into their own groups, while the
            // spacing goes into the shared one. A change in the image has to reach both places.
            TDicomAttributes &first = dicom->Attributes().Add(0x5200, 0x9230).AddItem();
            TDicomAttributes &second = dicom->Attributes().Add(0x5200, 0x9230).AddItem();
            TDicomAttributes &shared = dicom->Attributes().Add(0x5200, 0x9229).AddItem();
            describe(first.Add(0x0028, 0x9132).AddItem(), shared.Add(0x0028, 0x9110).AddItem());
            second.Add(0x0028, 0x9132).AddItem().AddVariant(0x0028, 0x1051, "700");
        } else {
            describe(dicom->Attributes(), dicom->Attributes());
        }
        TIsobr image;
        image.LoadDicomImage(*dicom);
        image.SetWindowWidth(one.Width);
        // A scale of 0 on this axis alone has to remove the spacing from the file, so the other
        // axis is left as it was loaded.
        image.SetScaleX(one.Scale);
        if (one.Scale != 0)
            image.SetScaleY(one.Scale);
        image.SaveToFileDicom(File("a.dcm"));
        // The search also goes into sequences, so the set holds the values from all frames. Equal
        // ones merge, and a stale value left in any group would appear as one more entry.
        const auto values = [this](const char *element) {
            std::set<QString> found;
            for (const QByteArray &line :
                 RunProgram("dcmdump", {"-q", "+L", "+P", element, File("a.dcm")}).split('\n'))
                if (line.contains('['))
                    found.insert(QString(line).section('[', 1).section(']', 0, 0));
            return found;
        };
        EXPECT_EQ(values("0028,1051"), one.Windows);
        EXPECT_EQ(values("0028,0030"), one.Spacings);
    }
}
