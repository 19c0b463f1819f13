/*
 * Checks how images, cine loops and their later packets, added one by one from a volume, are
 * gathered into studies and handed out again. Data is written as blobs in one open transaction and
 * added to the list with its numbers and ID. Reading it back through a file shows both the order
 * of the images and which packets were joined to them.
 */
#include "archive/databases/image_load_list.h"
#include "support/firebird_database.h"
#include "support/image_databases.h"

#include <gtest/gtest.h>

#include <QJsonArray>
#include <QJsonObject>

namespace {

struct ImageLoadList : testing::Test {
    // The order of these members matters: the connection needs the file, and the transaction needs
    // the connection.
    TTestDatabase File{VolumeTables(3)};
    TIBDatabase Database{File.FileName()};
    TIBTransaction Volume{Database};
    QTemporaryDir Folder;
    TImageLoadList List;

    ImageLoadList()
    {
        Database.Connect();
        Volume.StartTransaction();
    }

    // The blob is written in the same transaction that is later passed to the list along with its
    // ID.
    TBlobID Blob(std::string_view data)
    {
        TIBBlobWriter writer(Database, Volume);
        writer.Write(data.data(), data.size());
        return writer.Finish();
    }

    static TRetrieveImageData Image(int study, int series, int image, const TIsobrDBID &id)
    {
        TRetrieveImageData data;
        // The last value falls as the study number rises: study 1 gets 9 and study 2 gets 8.
        data.ProtocolStudyID = {0, 5, study, ptDiagnost, 10 - study};
        data.NumberSerii = series;
        data.NumberIsobr = image;
        data.ImageDateTime = EncodeDate(2020, 3, 4) + EncodeTime(5, 6, 7, 89);
        data.ImageDBID = id;
        return data;
    }

    static TImageLoadListStudyData Study(int number)
    {
        TImageLoadListStudyData study;
        study.NumberKartImg = 5;
        study.NumberIsslImg = number;
        return study;
    }

    QByteArray Data(const TImageData &image)
    {
        // Every call writes to the same file name, so the content is read before the next image is
        // fetched.
        image.GetImage(Folder.filePath("image"));
        QFile file(Folder.filePath("image"));
        EXPECT_TRUE(file.open(QFile::ReadOnly));
        return file.readAll();
    }
};

} // namespace

TEST_F(ImageLoadList, GivesStudiesAsAskedAndTheirImagesInOrder)
{
    EXPECT_EQ(List.FirstImage(), nullptr);
    EXPECT_EQ(List.NextImage(), nullptr);
    const auto id = [](int number) { return TIsobrDBID::CreateIDIsobrVer2(number, 3); };
    List.AddImage(Volume, Blob("a"), Image(1, 2, 1, id(1)), Study(1));
    List.AddImage(Volume, Blob("b"), Image(1, 1, 2, id(2)), Study(1));
    List.AddImage(Volume, Blob("c"), Image(1, 1, 1, id(3)), Study(1));
    List.AddImage(Volume, Blob("d"), Image(1, 1, 1, id(4)), Study(1)); // no other number, no other time
    List.AddKino(Volume, Blob("e"), Image(1, 1, 1, id(5)), kvVersionDB1, Study(1));
    List.AddImage(Volume, Blob("f"), Image(2, 1, 1, id(6)), Study(2));
    EXPECT_EQ(List.ImageCount(), 6);
    QByteArray order;
    for (const TImageData *image = List.FirstImage(); image; image = List.NextImage())
        order += Data(*image);
    // Study 2 comes first although it was added last. In study 1, c and d share number and time
    // and keep the order of adding, then come b with image number 2 and a from series 2. The cine
    // loop e is last in spite of its series number 1.
    EXPECT_EQ(order, "fcdbae");
    EXPECT_EQ(List.NextImage(), nullptr);

    const QJsonObject listing = List.GetImageListJSON();
    EXPECT_TRUE(listing["Successfully"].toBool());
    const QJsonArray studies = listing["Data"]["StudyList"].toArray();
    ASSERT_EQ(studies.size(), 2);
    // Unlike the walk above, the listing begins with study 1.
    EXPECT_EQ(studies[0]["StudyID"].toString(), "1.5.1");
    const QJsonArray series = studies[0]["SeriesList"].toArray();
    EXPECT_EQ(series[2]["SeriesID"].toString(), "1.1"); // the cine loop
    const QString second = series[0]["ImageList"][1]["ImageID"].toString();
    // The long part is the time of the image, 04.03.2020 05:06:07.089. The first two images of the
    // series share it, so it cannot tell them apart by itself.
    EXPECT_EQ(second, "1.2.04032020050607089");
    TImageLoadListStudyData study;
    EXPECT_TRUE(List.GetImage("1.5.1", "0.1", second, Folder.filePath("d"), study));
    EXPECT_EQ(study.NumberIsslImg, 1);
    // The same image ID is not found under another series.
    EXPECT_FALSE(List.GetImage("1.5.1", "0.2", second, Folder.filePath("d"), study));
}

TEST_F(ImageLoadList, PartsFindTheirImageWhateverTheOrderOfTheVolumes)
{
    // This part arrives before its image and has to wait for it. Its last argument, 4, also puts
    // it behind the parts with 3 that are added later; those two keep their order of adding, which
    // gives 1234.
    List.AddNextDataPacketVer2(Volume, Blob("4"), 9, 3, 4);
    List.AddNextDataPacketVer2(Volume, Blob("x"), 9, 7, 4); // of another image
    List.AddImage(Volume, Blob("1"), Image(1, 1, 1, TIsobrDBID::CreateIDIsobrVer2(9, 3)), Study(1));
    List.AddNextDataPacketVer2(Volume, Blob("2"), 9, 3, 3);
    List.AddNextDataPacketVer2(Volume, Blob("3"), 9, 3, 3);
    EXPECT_EQ(Data(*List.FirstImage()), "1234");
}

TEST_F(ImageLoadList, CineLoopsCollectTheirPackets)
{
    const auto id = [](int number) { return TIsobrDBID::CreateIDIsobrVer1(number, 3); };
    List.AddKino(Volume, Blob("1"), Image(1, 1, 1, id(1)), kvVersionDB1, Study(1));
    List.AddKino(Volume, Blob("old"), Image(1, 1, 2, id(2)), kvVersionDB1, Study(1));
    List.AddKino(Volume, Blob("avi"), Image(1, 2, 1, id(3)), kvAVI, Study(1));
    // Packets name a series but no image. In series 1, "2" and "3" go to the first loop, the
    // second "3"-flagged packet, "again", is dropped as a repeat, and the loop "old" gets nothing.
    // The AVI of series 2 takes no packet, and series 3 has no loop at all.
    for (const auto &[data, series, flag] :
         {std::tuple{"2", 1, 3}, {"again", 1, 3}, {"3", 1, 5}, {"x", 2, 3}, {"y", 3, 3}})
        List.AddNextPacketKino(Volume, Blob(data), 5, 1, series, flag);
    EXPECT_EQ(Data(*List.FirstImage()), "123");
    EXPECT_EQ(Data(*List.NextImage()), "old");
    EXPECT_EQ(Data(*List.NextImage()), "avi");
}
