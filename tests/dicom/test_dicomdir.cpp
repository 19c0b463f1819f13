/*
 * Saves DICOMDIR files and checks that the byte offsets in them link patients, studies, series and
 * images into the right tree. The test data is a flat list of records, or a run of images handed
 * to TDicomDirRecords; saving has to turn either into links. TDirectoryWalk then opens the saved
 * file, starts at the offset of a root record and follows the links, writing the tree as a short
 * string that the tests compare. A directory therefore has to be saved before a walk can be made
 * of it.
 */
#include "pictures.h"

#include "dicom/dicomdir_records.h"
#include "support/programs.h"

#include <gtest/gtest.h>

namespace {

TDicomAttributes &AddRecord(TDicomDataset &directory, std::string_view type)
{
    // Records of every level go one after another into the same sequence, so only their order
    // tells that a record belongs to the nearest earlier one of the level above.
    TDicomAttributes &record = directory.Attributes().Add(0x0004, 0x1220).AddItem();
    // The offsets of the next record (0004,1400) and of the first lower one (0004,1420) start at 0
    // and get their values when the directory is saved.
    record.AddVariant(0x0004, 0x1400, 0);
    record.AddVariant(0x0004, 0x1410, 0xFFFF);
    record.AddVariant(0x0004, 0x1420, 0);
    record.AddVariant(0x0004, 0x1430, type);
    return record;
}

// Two patients, each with a study of two series of "images" images.
void MakeDirectory(TDicomDataset &directory, int images)
{
    directory.Attributes().AddVariant(0x0004, 0x1130, "TEST");
    directory.Attributes().AddVariant(0x0004, 0x1200, 0);
    directory.Attributes().AddVariant(0x0004, 0x1202, 0);
    directory.Attributes().AddVariant(0x0004, 0x1212, 0);
    for (const std::string patient : {"1", "2"}) {
        TDicomAttributes &record = AddRecord(directory, "PATIENT");
        record.AddVariant(0x0010, 0x0010, "Patient^" + patient);
        record.AddVariant(0x0010, 0x0020, patient);
        TDicomAttributes &study = AddRecord(directory, "STUDY");
        study.AddVariant(0x0020, 0x000D, "1.2." + patient);
        study.AddVariant(0x0020, 0x0010, patient);
        study.Add(0x0008, 0x0020).SetAsDatetime(0, EncodeDate(2020, 1, 2));
        study.Add(0x0008, 0x0030).SetAsDatetime(0, 0.5);
        study.AddVariant(0x0008, 0x0050, "");
        for (const std::string series : {"1", "2"}) {
            TDicomAttributes &seriesRecord = AddRecord(directory, "SERIES");
            seriesRecord.AddVariant(0x0008, 0x0060, "OT");
            seriesRecord.AddVariant(0x0020, 0x000E, "1.2." + patient + "." + series);
            seriesRecord.AddVariant(0x0020, 0x0011, std::stoi(series));
            for (int image = 1; image <= images; ++image) {
                TDicomAttributes &imageRecord = AddRecord(directory, "IMAGE");
                // Patient 2, series 1, image 2 gives 212: file ID I212 and instance UID 1.2.2.1.2.
                const std::string name = patient + series + std::to_string(image);
                imageRecord.AddVariant(0x0004, 0x1500, "I" + name);
                imageRecord.AddVariant(0x0004, 0x1510, "1.2.840.10008.5.1.4.1.1.7");
                imageRecord.AddVariant(0x0004, 0x1511,
                                       "1.2." + patient + "." + series + "." + std::to_string(image));
                imageRecord.AddVariant(0x0004, 0x1512, "1.2.840.10008.1.2.1");
                imageRecord.AddVariant(0x0020, 0x0013, image);
            }
        }
    }
}

// Follows the links from byte to byte, as a reader of the disc does.
class TDirectoryWalk {
public:
    explicit TDirectoryWalk(const QString &fileName) : FFile(fileName, TFileMode::OpenRead)
    {
        TDicomDataset directory;
        directory.LoadFromFile(fileName, false);
        First = static_cast<std::uint32_t>(directory.Attributes().getInteger(0x0004, 0x1200));
        Last = static_cast<std::uint32_t>(directory.Attributes().getInteger(0x0004, 0x1202));
    }

    // Walks one chain of siblings from the given file offset and puts the children of a record in
    // brackets behind it; an offset of 0 ends a chain. A series with two images comes out as
    // E(MI111MI112).
    std::string Tree(std::uint32_t offset)
    {
        std::string result;
        while (offset) {
            TDicomAttributes record;
            // The walk through the children moves the same file stream, so the position is set
            // anew for each record.
            FFile.SetPosition(offset);
            std::uint8_t head[8];
            FFile.ReadExactly(head, sizeof head);
            EXPECT_EQ(head[0] | head[1] << 8, 0xFFFE);
            EXPECT_EQ(head[2] | head[3] << 8, 0xE000);
            // Three bytes of the length are enough for items below 16 MiB. The item must have a
            // defined length, as this many bytes are taken for the record.
            const std::size_t length = head[4] | head[5] << 8 | head[6] << 16;
            TMemoryStream bytes;
            const TByteBuffer item = FFile.ReadBuffer(length);
            bytes.Write(item.Data(), item.Size());
            record.ReadData(0, bytes, tsExplicitLittle, false);
            // The second letter is taken because STUDY and SERIES share their first.
            result += record.GetString(0x0004, 0x1430)[1]; // pAtient, sTudy, sEries, iMage
            result += record.GetString(0x0004, 0x1500);
            if (const int lower = record.getInteger(0x0004, 0x1420))
                result += "(" + Tree(static_cast<std::uint32_t>(lower)) + ")";
            offset = static_cast<std::uint32_t>(record.getInteger(0x0004, 0x1400));
        }
        return result;
    }

    std::uint32_t First = 0, Last = 0;

private:
    TFileStream FFile;
};

} // namespace

TEST(DicomDir, LinksEveryRecordToItsOwnParent)
{
    const QTemporaryDir folder;
    const QString name = folder.filePath("DICOMDIR");
    TDicomDataset directory;
    MakeDirectory(directory, 2);
    directory.SaveDICOMDIRToFile(name);
    TDirectoryWalk walk(name);
    EXPECT_EQ(walk.Tree(walk.First), "A(T(E(MI111MI112)E(MI121MI122)))A(T(E(MI211MI212)E(MI221MI222)))");
    // The last root record is the second patient, which has no next record, so the walk shows that
    // patient alone.
    EXPECT_EQ(walk.Tree(walk.Last), "A(T(E(MI211MI212)E(MI221MI222)))");

    // Saving what was read links it anew.
    TDicomDataset loaded;
    loaded.LoadFromFile(name, false);
    loaded.SaveDICOMDIRToFile(folder.filePath("again"));
    TDirectoryWalk second(folder.filePath("again"));
    EXPECT_EQ(second.Tree(second.First), walk.Tree(walk.First));
}

TEST(DicomDir, AnotherProgramContinuesIt)
{
    const QTemporaryDir folder;
    const QString name = folder.filePath("DICOMDIR");
    TDicomDataset directory;
    MakeDirectory(directory, 1);
    directory.SaveDICOMDIRToFile(name);
    for (const char *file : {"I111", "I121", "I211", "I221", "I311"}) {
        TDicomDataset image;
        MakePicture(image, {"Grey8"}, 1);
        TDicomAttributes &data = image.Attributes();
        const std::string patient(1, file[1]), series = "1.2." + patient + "." + file[2];
        data.AddVariant(0x0008, 0x0018, series + "." + file[3]);
        data.AddVariant(0x0008, 0x0060, "OT");
        data.AddVariant(0x0010, 0x0010, "Patient^" + patient);
        data.AddVariant(0x0010, 0x0020, patient);
        data.AddVariant(0x0020, 0x000D, "1.2." + patient);
        data.AddVariant(0x0020, 0x000E, series);
        data.AddVariant(0x0020, 0x0010, patient);
        data.AddVariant(0x0020, 0x0011, 1);
        data.AddVariant(0x0020, 0x0013, 1);
        data.Add(0x0008, 0x0020).SetAsDatetime(0, EncodeDate(2020, 1, 2));
        data.Add(0x0008, 0x0030).SetAsDatetime(0, 0.5);
        image.SaveToFile(folder.filePath(file));
    }
    // With +A dcmmkdir adds I311 to the directory that is there, for which it has to read the
    // links written above.
    const QByteArray output =
        RunProgram("dcmmkdir", {"+A", "-Nrc", "+D", name, "+id", folder.path(), "I311"});
    EXPECT_FALSE(output.contains("E:")) << output.toStdString();
    TDirectoryWalk walk(name);
    EXPECT_EQ(walk.Tree(walk.First), "A(T(E(MI111)E(MI121)))A(T(E(MI211)E(MI221)))A(T(E(MI311)))");
}

// Panels show series side by side, so their images come in turns.
TEST(DicomDir, ImagesLieUnderTheirOwnPatientInWhateverOrderTheyCome)
{
    const QTemporaryDir folder;
    TDicomDirRecords records;
    // I112 comes after an image of patient 2, and I121 opens a new series of patient 1 after that;
    // putting each at the end of the list would place them under the wrong patient.
    for (const char *file : {"I111", "I211", "I112", "I121", "I212"}) {
        TDicomDataset image;
        MakePicture(image, {"Grey8"}, 1);
        TDicomAttributes &data = image.Attributes();
        const std::string patient(1, file[1]), series = "1.2." + patient + "." + file[2];
        data.AddVariant(0x0010, 0x0010, "Patient^" + patient);
        data.AddVariant(0x0020, 0x000D, "1.2." + patient);
        data.AddVariant(0x0020, 0x000E, series);
        data.AddVariant(0x0008, 0x0018, series + "." + file[3]);
        image.SaveToFile(folder.filePath(file));
        records.AddDicomDirImageRecords(image, file);
    }
    const QString name = folder.filePath("DICOMDIR");
    records.SaveToFile(name);
    TDirectoryWalk walk(name);
    EXPECT_EQ(walk.Tree(walk.First), "A(T(E(MI111MI112)E(MI121)))A(T(E(MI211MI212)))");
}
