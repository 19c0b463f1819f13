/*
 * Saves objects from MakePicture to a temporary folder or a memory stream, loads them again and
 * compares names, pixels and the files left behind. The save tests follow the bond between an
 * object and its file: with KeepStream the frames are read from the file afterwards, and with
 * MustDelete the file goes with the object. The load tests give files whose header is missing,
 * wrong or odd, and the field tests work on elements in memory. The first test needs the programs
 * dcmftest and dcmdump.
 */
#include "pictures.h"

#include "support/files.h"
#include "support/programs.h"

#include "dicom/uid_registry.h"
#include "imaging/dicom_image.h"
#include "platform/errors.h"

#include <QDir>

#include <gtest/gtest.h>

namespace {

class DatasetFiles : public testing::Test {
protected:
    QString Path(const char *name) const { return Folder.filePath(name); }
    // Hidden files count too, so that a temporary file left behind by a save shows up.
    QStringList FileNames() const { return QDir(Folder.path()).entryList(QDir::Files | QDir::Hidden); }

    QTemporaryDir Folder;
};

} // namespace

TEST_F(DatasetFiles, PassesDicomFileCheck)
{
    TDicomDataset object;
    MakePicture(object, {"Colour", "RGB", 3}, 2);
    for (const int syntax : {int{tsImplicitLittle}, int{tsExplicitLittle}, int{tsExplicitBig}, int{tsRLE}}) {
        object.SaveToFile(Path("a"), InSyntax(syntax));
        EXPECT_EQ(RunProgram("dcmftest", {Path("a")}), "yes: " + Path("a").toUtf8() + "\n");
        const QByteArray dump = RunProgram("dcmdump", {Path("a")});
        EXPECT_TRUE(dump.contains("Test^Picture")) << dump.toStdString();
        // dcmdump marks warnings with W: and errors with E:, so a file that it reads with
        // complaints fails too.
        EXPECT_FALSE(dump.contains("W:") || dump.contains("E:")) << dump.toStdString();
    }
}

TEST_F(DatasetFiles, ReadsBareDataSetsInEverySyntax)
{
    TDicomDataset object;
    MakePicture(object, {"Grey8"}, 1);
    for (const int syntax : {int{tsImplicitLittle}, int{tsExplicitLittle}, int{tsExplicitBig}}) {
        TDicomSaveOptions options = InSyntax(syntax);
        // Without preamble and meta information nothing in the file names its syntax, so the
        // loader has to find it from the data set's own bytes.
        options.isPart10 = options.SaveInfoAttrIfImplicit = false;
        object.SaveToFile(Path("a"), options);
        EXPECT_FALSE(FileBytes(Path("a")).contains("DICM"));
        TDicomDataset loaded;
        loaded.LoadFromFile(Path("a"), false);
        EXPECT_EQ(loaded.PatientName(), "Test^Picture");
        EXPECT_EQ(StoredFrames(loaded), StoredFrames(object));
    }
}

TEST_F(DatasetFiles, ReadsMetaInformationWithoutVRs)
{
    using namespace std::string_literals;
    // The lengths have to match by hand: 0x1A is 26, the 8 bytes of header and 18 of value of the
    // next element, whose UID has 17 characters and a zero to make it even. The s suffix keeps the
    // zero bytes, at which a plain literal would end. The values stand in literals of their own
    // because \x00 followed by 1 or D would be read as one longer hex number.
    const std::string file = std::string(128, '\0') + "DICM"
                             + "\x02\x00\x00\x00\x04\x00\x00\x00\x1A\x00\x00\x00"s
                             + "\x02\x00\x10\x00\x12\x00\x00\x00"
                               "1.2.840.10008.1.2\0"s
                             + "\x10\x00\x10\x00\x08\x00\x00\x00"
                               "Doe^Jane"s;
    TMemoryStream stream(TBytes(file.begin(), file.end()));
    TDicomDataset object;
    object.LoadFromStream(stream, false);
    EXPECT_EQ(object.PatientName(), "Doe^Jane");
}

TEST_F(DatasetFiles, ReadsDataSetsThatAreNotInTheSyntaxTheyName)
{
    TDicomDataset object;
    MakePicture(object, {"Grey16", "MONOCHROME2", 1, 16, 12}, 1);
    for (const int syntax : {int{tsImplicitLittle}, int{tsExplicitLittle}}) {
        TMemoryStream stream;
        WriteMisnamed(stream, object, syntax);
        TDicomDataset loaded;
        loaded.LoadFromStream(stream, false);
        EXPECT_EQ(loaded.PatientName(), "Test^Picture");
        EXPECT_EQ(StoredFrames(loaded), StoredFrames(object));
        // The meta information must now name the syntax that was found, not the one that the file
        // claimed.
        EXPECT_EQ(loaded.InfoAttributes().GetString(0x0002, 0x0010), DicomUIDRegistry().AsString(syntax));
    }
}

TEST_F(DatasetFiles, ReadsDataSetsThatBeginWithAnUnknownVR)
{
    TDicomDataset object;
    object.Attributes().AddVariant(0x0008, 0x0005, "ISO_IR 192");
    object.Attributes().AddVariant(0x0010, 0x0010, "Doe^Jane");
    TDicomSaveOptions options = InSyntax(tsExplicitLittle);
    for (const bool isPart10 : {true, false}) {
        // As a bare data set the file doesn't name explicit little endian either, so the loader
        // has to cope with the odd VR without that help.
        options.isPart10 = isPart10;
        object.SaveToFile(Path("a"), options);
        QByteArray bytes = FileBytes(Path("a"));
        // Group 0008, element 0000 and its VR in little endian. The replacement has the same
        // length, so everything after it stays in place. The sizes of 6 are needed because the
        // literals hold zero bytes.
        bytes.replace(QByteArray("\x08\0\0\0UL", 6), QByteArray("\x08\0\0\0??", 6));
        TMemoryStream stream(TBytes(bytes.begin(), bytes.end()));
        TDicomDataset loaded;
        loaded.LoadFromStream(stream, false);
        EXPECT_EQ(loaded.PatientName(), "Doe^Jane");
    }
}

TEST_F(DatasetFiles, RefusesWhatIsNoDicomFile)
{
    TDicomDataset object;
    for (const char *text :
         {"", "abc", "This is a letter to a patient, not a picture of one. It is rather long."}) {
        TMemoryStream stream(TBytes(text, text + strlen(text)));
        EXPECT_THROW(object.LoadFromStream(stream, false), std::runtime_error) << text;
        // The same object is used for all the texts, so nothing may be left in it after a refusal.
        EXPECT_EQ(object.Attributes().GetCount(), 0);
    }
}

TEST_F(DatasetFiles, FailedSaveLeavesTheOldFile)
{
    TDicomDataset object;
    MakePicture(object, {"Grey8"}, 1);
    object.SaveToFile(Path("a"), InSyntax(tsJpegLosslessSV1));
    const QByteArray before = FileBytes(Path("a"));

    TDicomDataset damaged;
    // No frames yet: the only one is the rubbish below, which claims to be JPEG but holds no
    // picture.
    MakePicture(damaged, {"Grey8"}, 0);
    const TBytes rubbish{0xFF, 0xD8, 1, 2, 3, 4};
    damaged.Attributes()
        .Add(0x7FE0, 0x0010)
        .AddFrame(std::make_unique<TDicomImageData>(tsJpegLosslessSV1, TByteBuffer::CopyOf(rubbish)));
    EXPECT_THROW(damaged.SaveToFile(Path("a")), std::runtime_error);
    EXPECT_EQ(FileBytes(Path("a")), before);
    // Neither a second file nor a change to the object's frames may remain from the failed save.
    EXPECT_EQ(FileNames(), QStringList{"a"});
    EXPECT_EQ(StoredFrames(damaged), std::vector<TBytes>{rubbish});
}

TEST_F(DatasetFiles, SavesOntoTheFileThatHoldsItsFrames)
{
    TDicomDataset object;
    MakePicture(object, {"Grey8"}, 3);
    const auto pixels = StoredFrames(object);
    object.SaveToFile(Path("a"));
    TDicomDataset loaded;
    // With true the frames stay in the file and are read when needed, so the save below overwrites
    // its own source.
    loaded.LoadFromFile(Path("a"), true);
    loaded.Attributes().AddVariant(0x0010, 0x0010, "Somebody^Else");
    loaded.SaveToFile(Path("a"));
    EXPECT_EQ(StoredFrames(loaded), pixels);
    TDicomDataset again;
    again.LoadFromFile(Path("a"), false);
    EXPECT_EQ(again.PatientName(), "Somebody^Else");
    EXPECT_EQ(StoredFrames(again), pixels);
}

TEST_F(DatasetFiles, ASavedFileCanBackTheFramesAndGoWithTheObject)
{
    // 0 stores the samples pixel by pixel, here as YBR_FULL, and 1 plane by plane, here as RGB.
    // MakePicture writes 0 for colours, so the element is set again after each call of it.
    for (const int planes : {0, 1}) {
        const TPictureKind kind{"Colour", planes ? "RGB" : "YBR_FULL", 3};
        const auto firstFrame = [](TDicomDataset &object) {
            TDicomImage *image = object.Attributes().ImageData();
            return image->DecompressData(0) ? BytesOf(image->GetImagedata(0)->Span()) : TBytes();
        };
        TDicomDataset original;
        MakePicture(original, kind, 2);
        original.Attributes().AddVariant(0x0028, 0x0006, planes);
        // Decoded from an object that is never saved. Equal arguments give equal pixels, so this
        // is also what the saved object below has to show.
        const TBytes expected = firstFrame(original);
        {
            TDicomDataset object;
            MakePicture(object, kind, 2);
            object.Attributes().AddVariant(0x0028, 0x0006, planes);
            TDicomSaveOptions options = InSyntax(tsRLE);
            // Together the two options make the file the storage of the frames and tie it to the
            // object: it has to be there until the inner block ends, and gone after it.
            options.KeepStream = options.MustDelete = true;
            object.SaveToFile(Path("a"), options);
            for (const auto &frame : object.Attributes().GetItem(0x7FE0, 0x0010)->Frames()) {
                EXPECT_TRUE(frame->IsInStream());
                EXPECT_EQ(frame->TransferSyntax(), tsRLE);
            }
            // Transcoding turned the colours into RGB per pixel: the elements must say so too.
            EXPECT_EQ(object.Attributes().GetString(0x0028, 0x0004), "RGB");
            EXPECT_EQ(firstFrame(object), expected);
            EXPECT_TRUE(QFile::exists(Path("a")));
        }
        EXPECT_FALSE(QFile::exists(Path("a")));
    }
}

TEST_F(DatasetFiles, ReplacesTheBackingFileByJpeg)
{
    TDicomDataset object;
    MakePicture(object, {"Grey8"}, 2);
    TDicomSaveOptions options;
    options.KeepStream = options.MustDelete = true;
    object.SaveToFile(Path("a"), options);
    // The frames are written anew as baseline JPEG, and the object goes on with those instead of
    // the ones it saved before.
    object.ResaveToStream();
    EXPECT_EQ(object.Attributes().GetItem(0x7FE0, 0x0010)->Frames()[1]->TransferSyntax(), tsJpegBaseline);
    EXPECT_TRUE(object.Attributes().ImageData()->DecompressData(1));

    object.DeleteStream();
    EXPECT_TRUE(FileNames().isEmpty());
    // Frame 0 was not decoded above, unlike frame 1, so its data must have outlived the file.
    EXPECT_TRUE(object.Attributes().ImageData()->DecompressData(0));
}

TEST_F(DatasetFiles, AFileSavedToBeKeptOutlivesTheObject)
{
    for (const bool keepStream : {false, true}) {
        {
            TDicomDataset object;
            MakePicture(object, {"Grey8"}, 1);
            TDicomSaveOptions options;
            options.KeepStream = options.MustDelete = true;
            object.SaveToFile(Path("a"), options);
            // The second save goes to the same path and takes back the deletion that the first one
            // asked for, whether or not the frames stay in the file.
            options.KeepStream = keepStream;
            options.MustDelete = false;
            object.SaveToFile(Path("a"), options);
        }
        EXPECT_TRUE(QFile::exists(Path("a")));
    }
}

TEST_F(DatasetFiles, WritesTheDecodedFramesAsRawFiles)
{
    TDicomDataset object;
    MakePicture(object, {"Grey8"}, 3);
    const auto pixels = StoredFrames(object);
    object.SaveFramesAsRawFile(Path("x"));
    // Files count from 1 and frames from 0, so x.2 holds pixels[1].
    EXPECT_EQ(FileNames(), QStringList({"x.1", "x.2", "x.3"}));
    const QByteArray second = FileBytes(Path("x.2"));
    EXPECT_EQ(TBytes(second.begin(), second.end()), pixels[1]);
}

TEST_F(DatasetFiles, GivesAnObjectWithoutClassADirectoryClass)
{
    TDicomDataset object;
    object.Attributes().AddVariant(0x0010, 0x0010, "Nobody");
    // Saving also fills in the meta information of the object itself. With no class or instance
    // UID in the data it gets the class of a media directory and a UID under 2.25, the root for
    // UIDs made from UUIDs.
    object.SaveToFile(Path("a"));
    EXPECT_EQ(object.InfoAttributes().GetString(0x0002, 0x0002), "1.2.840.10008.1.3.10");
    EXPECT_TRUE(object.InfoAttributes().GetString(0x0002, 0x0003).starts_with("2.25."));
}

TEST(DatasetFields, BirthDateFollowsFromTheAge)
{
    // Years count back to 1 January, months to the first of the month, weeks and days to the exact
    // day: 2020-06-15 less 14 days is 2020-06-01. A result of 0 means that no date can be told:
    // without a study date, with an age of another form such as 4Y, or where the count would go
    // below year 1, as 45 years or 500 months back from year 20.
    struct {
        const char *Age, *Study;
        TDateTime Expected;
    } const cases[] = {
        {"045Y", "20200615", EncodeDate(1975, 1, 1)},
        {"006M", "20200315", EncodeDate(2019, 9, 1)},
        {"002W", "20200615", EncodeDate(2020, 6, 1)},
        {"010D", "20200615", EncodeDate(2020, 6, 5)},
        {"045Y", "", 0},
        {"045Y", "00200615", 0},
        {"500M", "00200615", 0},
        {"4Y", "20200615", 0},
    };
    for (const auto &test : cases) {
        TDicomDataset object;
        object.Attributes().AddVariant(0x0010, 0x1010, test.Age);
        // An empty study date leaves the element out instead of adding it without a value.
        if (*test.Study)
            object.Attributes()
                .Add(0x0008, 0x0023)
                .SetAsDatetime(0, EncodeDate(std::stoi(std::string(test.Study, 4)),
                                             std::stoi(std::string(test.Study + 4, 2)),
                                             std::stoi(test.Study + 6)));
        EXPECT_EQ(object.PatientDateOfBirth(), test.Expected) << test.Age;
    }
}

TEST(DatasetFields, PixelSizeComesFromTheFirstElementThatHasIt)
{
    const auto scale = [](TDicomDataset &object) {
        std::pair<double, double> result{0, 0};
        object.GetScaleXY(result.first, result.second);
        return result;
    };
    // The elements hold the height of a pixel first and then its width, while scale gives x first:
    // the pair 3, 4 is read as 4, 3.
    const auto setPair = [](TDicomAttribute &element, double first, double second) {
        element.SetAsFloat(0, first);
        element.SetAsFloat(1, second);
    };
    TDicomDataset object;
    EXPECT_EQ(scale(object), std::pair(1.0, 1.0));
    TDicomAttribute &frames = object.Attributes().Add(0x5200, 0x9230);
    // Each check runs before the next item is added: with no item the scale is 1, 1, and with one
    // or two of height 1 it is 5, 1. The third item has height 2 and ends the agreement.
    for (const double height : {1, 1, 2}) {
        EXPECT_EQ(scale(object), frames.GetCount() ? std::pair(5.0, 1.0) : std::pair(1.0, 1.0));
        setPair(frames.AddItem().Add(0x0028, 0x9110).AddItem().Add(0x0028, 0x0030), height, 5);
    }
    EXPECT_EQ(scale(object), std::pair(1.0, 1.0)); // none holds for all frames
    TDicomAttributes &shared = object.Attributes().Add(0x5200, 0x9229).AddItem();
    setPair(shared.Add(0x0028, 0x9110).AddItem().Add(0x0028, 0x0030), 3, 4);
    EXPECT_EQ(scale(object), std::pair(4.0, 3.0));
    object.Attributes().Add(0x0018, 0x1164).SetAsFloat(0, 0.2); // one of two sizes is none
    EXPECT_EQ(scale(object), std::pair(4.0, 3.0));
    setPair(object.Attributes().Add(0x0018, 0x1164), 0.2, 0.2);
    object.Attributes().Add(0x0018, 0x1114).SetAsFloat(0, 1.25);
    // 0.2 mm at the detector, enlarged 1.25 times, is 0.16 mm in the patient.
    EXPECT_EQ(scale(object), std::pair(0.2 / 1.25, 0.2 / 1.25));
    // A spacing that the device has corrected is not corrected again.
    setPair(object.Attributes().Add(0x0028, 0x0030), 0.5, 0.25);
    EXPECT_EQ(scale(object), std::pair(0.25, 0.5));
    // A spacing equal to the detector's counts as not corrected, so the magnification applies:
    // 0.25 / 1.25 = 0.2 and 0.5 / 1.25 = 0.4.
    setPair(object.Attributes().Add(0x0018, 0x1164), 0.5, 0.25);
    EXPECT_EQ(scale(object), std::pair(0.2, 0.4));
    // This element says that the correction was made although the two spacings are equal, so the
    // division falls away again.
    object.Attributes().AddVariant(0x0028, 0x0A02, "GEOMETRY");
    EXPECT_EQ(scale(object), std::pair(0.25, 0.5));
}

TEST(DatasetFields, SettersChangeOnlyWhatIsThere)
{
    TDicomDataset object;
    // A setter whose element is missing does nothing; it must not add the element.
    object.SetSeriesUID("1.2");
    object.SetImageNumber(3);
    EXPECT_EQ(object.Attributes().GetCount(), 0);
    object.Attributes().AddVariant(0x0020, 0x000E, "1.1");
    object.SetSeriesUID("1.2");
    EXPECT_EQ(object.SeriesUID(), "1.2");
}

// Callers look for another copy of a damaged file, and ask to try again at a failing disk.
TEST_F(DatasetFiles, DamagedFilesAndFailingDisksAreToldApart)
{
    QFile text(Path("text"));
    ASSERT_TRUE(text.open(QFile::WriteOnly));
    text.write("no picture at all");
    // Closing writes out what QFile still buffers, before the file is loaded.
    text.close();
    TDicomDataset object;
    EXPECT_THROW(object.LoadFromFile(Path("text"), false), EDataError);
    EXPECT_THROW(object.LoadFromFile(Path("absent"), false), EFileError);
    EXPECT_THROW(object.SaveToFile(Path("absent/a")), EFileError);
    // A folder exists but can't be read as a file, which counts as a failure of the disk and not
    // as damaged data.
    ASSERT_TRUE(QDir().mkdir(Path("folder")));
    EXPECT_THROW(object.LoadFromFile(Path("folder"), false), EFileError);
}
