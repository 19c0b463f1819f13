/*
 * Stores images in a volume database, loads the study back with TImagesLoader and compares what
 * the loader tells with an expected line of text. The fixture is itself the loader's owner:
 * callbacks append words to Told and received images go to Images, so a string such as "study:2 1
 * 2 loaded" shows both content and order. A complete load leaves a copy in the study's local
 * folder. The tests then change the host's row, the volume or the folder and see from which source
 * the next load takes its images.
 */
#include "archive/images_loader.h"
#include "archive/local_images.h"
#include "archive/saving_databases.h"
#include "image_model/study/isobr_list.h"
#include "support/study_images.h"

#include <QDir>

namespace {

const char Protocols[] = R"(
    insert into KART (NUMBERKART, FAM, IM, OTCH) values (5, 'Иванов', 'Иван', 'Иванович');
    insert into PROTOCOL (ID, NUMBERKART, NUMBERISSL, NUMBERDISKISOBR, DATETIMEIMGUPDATE)
        values (1, 5, 7, '1', '2020-01-02');
)";

class ImagesLoader : public StudyImages, protected TSavingDatabases, protected ILoadImagesOwner {
protected:
    ImagesLoader() : TSavingDatabases(Protocols)
    {
        Ask(Host, QString("insert into ARM_CONFIG values ('%1', 'ImageDatabaseProp', '%2')")
                      .arg(ImageModuleSection, Properties.FileName()));
    }

    static TMemoryStream RecordOf(TIsobr &image)
    {
        TMemoryStream record;
        image.SaveImageToArhiveStream(record);
        return record;
    }

    // Puts one image into the volume as series 2 of study "1.5.7". Number, date and text come from
    // this call and not from the image, so one slice can be stored twice under different numbers.
    // The returned ID addresses the image later, when it is changed or deleted.
    TVolumeImage Store(TIsobr &image, int number)
    {
        TDatabaseRIS host(Host.FileName());
        TMemoryStream record = RecordOf(image);
        return TdtbSaveImagesFB(host).SaveImageToDatabase(
            "1.5.7", {2, number, image.IsKino(), 45000.5, "Снимок"}, record);
    }

    IIsobr Slice(int number) { return MakeImage(Source, *MakeSlice(number, 8, 4, number * 100)); }

    // Frame i is Slice(i), made with the first value i * 100. Film(3) therefore starts its frames
    // from 0, 100 and 200, and a lost or repeated frame shows in a comparison.
    IIsobr Film(int frames)
    {
        TIsobrItemList list;
        for (int i = 0; i < frames; ++i)
            list.Add(Slice(i));
        const auto film = std::make_shared<TIsobr>();
        film->CreateImageKinoFromImageList(list);
        return film;
    }

    static std::vector<std::uint8_t> FramesOf(TIsobr &film)
    {
        // The reference keeps the pixels in memory during the walk. Each step puts another frame
        // behind BitsPtr, so its bytes are copied before the next one; the film is left at its
        // last frame.
        const TImgRef pixels(film);
        std::vector<std::uint8_t> frames;
        for (int i = 0; i < film.KinoFrameCount(); ++i) {
            film.MoveImageFrameFromKino(i);
            frames.insert(frames.end(), film.BitsPtr(), film.BitsPtr() + film.SizeIsobr());
        }
        return frames;
    }

    // What the owner is told.
    QString Load()
    {
        // Told and Images start empty so that the string describes one load. Errors is kept, which
        // is why tests look at its last entry or take entries out.
        Told.clear();
        Images.clear();
        TImagesLoader(*this).LoadImages({-1, 5, 7, ptDiagnost, 0});
        return Told.trimmed();
    }

    void StudyStarted(const IProtocolItem &, int count) override { Told += QString("study:%1 ").arg(count); }
    void StudyLoaded(const IProtocolItem &) override { Told += "loaded "; }
    void ShowLoadError(const QString &text) override
    {
        Told += "error ";
        Errors += text;
    }
    void AddImage(const IIsobr &image) override
    {
        Told += QString::number(image->DataID().NumberIsobr) + ' ';
        Images.push_back(image);
    }
    // After a reset the loader tells the study and its images again from the start, so keeping the
    // earlier ones would count them twice.
    void ResetLoadedImages() override
    {
        Told += "reset ";
        Images.clear();
    }
    // Load passes database -1, and Current decides which file that means. Pointing Current at
    // another host changes the database under an unchanged number.
    QString GetRISDatabaseNameByID(int databaseID) override
    {
        return databaseID == -1 ? Current->FileName() : "";
    }

    const TOpenDatabase Properties{ImagePropertiesTables};
    const TOpenDatabase *Current = &Host;
    const IProtocolItem Source = MakeStudy(99);
    QString Told;
    QStringList Errors;
    std::vector<IIsobr> Images;
};

} // namespace

TEST_F(ImagesLoader, TakesImagesFromTheVolumesOnceAndThenFromTheDisk)
{
    const IIsobr slice = Slice(1), changed = Slice(2), film = Film(3);
    Store(*slice, 1);
    // The same slice goes in as 1 and 3, and 3 is deleted below, so four images are stored and
    // three come out: 1, 2 and 4.
    const TVolumeImage second = Store(*changed, 2), third = Store(*slice, 3);
    Store(*film, 4);
    {
        TdtmDBImageProps database(Properties.FileName());
        changed->SetMarker("изменён");
        database.UpdateImageProperties({second.ID, "1.5.7", "", changed->ImageProperties()},
                                       [] { return std::string(); });
        database.DeleteImage(third.ID, "1.5.7");
    }
    const auto frames = FramesOf(*film);
    // The first pass reads the volume, which is emptied at the end of the pass. The second has
    // nothing but the local copy, and must show the same changed properties, deletion and frames.
    for (const char *from : {"volume", "disk"}) {
        SCOPED_TRACE(from);
        EXPECT_EQ(Load(), "study:3 1 2 4 loaded");
        ASSERT_EQ(Images.size(), 3U);
        EXPECT_EQ(PixelsOf(*Images[0]), PixelsOf(*slice));
        EXPECT_EQ(Images[0]->SOPInstanceUID(), "1.2.3.1");
        EXPECT_EQ(Images[0]->DataID().NumberSerii, 2);
        EXPECT_EQ(Images[0]->DataID().DateTime, 45000.5);
        EXPECT_EQ(Images[0]->DataID().Marker, "Снимок");
        EXPECT_TRUE(Images[0]->IsSavedBD() && !Images[0]->Modified());
        EXPECT_EQ(Images[1]->ImageProperties(), changed->ImageProperties());
        EXPECT_EQ(Images[1]->IsobrDBID(), second.ID);
        EXPECT_EQ(Images[2]->KinoFrameCount(), 3);
        EXPECT_EQ(FramesOf(*Images[2]), frames);
        Ask(Volume, "delete from IMAGES");
    }
    EXPECT_EQ(QDir(Folder.filePath("1.5.7")).entryList({"*.hxia"}), QStringList());

    Ask(Host, "update PROTOCOL set DATETIMEIMGUPDATE = '2020-01-03'");
    EXPECT_EQ(Load(), "study:0 loaded");
}

// Its copy on this computer is newer than a restored backup, and has the numbers of others' studies.
TEST_F(ImagesLoader, NothingIsShownButWhatTheDatabaseHasOfTheStudy)
{
    Store(*Slice(1), 1);
    Store(*Slice(2), 2);
    EXPECT_EQ(Load(), "study:2 1 2 loaded");
    // The volume loses image 2 and the host goes back a day, while the local copy still has both
    // images and the later time. A newer copy must be refused just as an older one is, or image 2
    // would show.
    Ask(Volume, "delete from IMAGES where IMAGE_NUMBER = 2");
    Ask(Host, "update PROTOCOL set DATETIMEIMGUPDATE = '2020-01-01'");
    EXPECT_EQ(Load(), "study:1 1 loaded") << "restored from a backup";

    // Another database from the same folder, at the same time.
    const TSavingDatabases training(Protocols);
    Ask(training.Host, QString("insert into ARM_CONFIG values ('%1', 'ImageDatabaseProp', '%2')")
                           .arg(ImageModuleSection, Properties.FileName()));
    // Card, study and time now equal those of Host, so they cannot tell the two databases apart.
    Ask(training.Host, "update PROTOCOL set DATETIMEIMGUPDATE = '2020-01-01'");
    const std::vector<IIsobr> open = Images;
    const auto pixels = PixelsOf(*open[0]);
    Current = &training.Host;
    {
        TDatabaseRIS host(training.Host.FileName());
        TMemoryStream record = RecordOf(*Slice(3));
        TdtbSaveImagesFB(host).SaveImageToDatabase("1.5.7", {2, 3, false, 45000.5, ""}, record);
    }
    EXPECT_EQ(Load(), "study:1 3 loaded");
    EXPECT_EQ(PixelsOf(*open[0]), pixels);
    // Both databases gave their first image the same ID. The deletion below, made through the old
    // study, thus names an ID that the new copy has as well, and image 3 must survive it.
    EXPECT_EQ(Images[0]->IsobrDBID(), open[0]->IsobrDBID());
    open[0]->Protocol()->LocalDB().DeleteImage(*open[0]);
    EXPECT_EQ(Load(), "study:1 3 loaded");
    Current = &Host;
    EXPECT_EQ(Load(), "study:1 1 loaded");

    // Old studies have no time of a change.
    Ask(Host, "update PROTOCOL set DATETIMEIMGUPDATE = null");
    EXPECT_EQ(Load(), "study:1 1 loaded");
    // The load above left a copy made while the host had no time. With the volume emptied, image 1
    // can come from that copy alone.
    Ask(Volume, "delete from IMAGES");
    EXPECT_EQ(Load(), "study:1 1 loaded") << "from the disk";
    Ask(Host, "update PROTOCOL set DATEISSL = '2024-02-03'");
    EXPECT_EQ(Load(), "study:0 loaded") << "numbers used again";
    Ask(Host, "update PROTOCOL set NUMBERDISKISOBR = null");
    EXPECT_EQ(Load(), "study:0 loaded");
}

TEST_F(ImagesLoader, WhatIsNotCompleteIsReadAnewTheNextTime)
{
    Store(*Slice(1), 1);
    Store(*Slice(2), 2);
    Store(*Slice(3), 3);
    Ask(Host, "update PROTOCOL set NUMBERDISKISOBR = '1;3'");
    EXPECT_EQ(Load(), "error study:3 1 2 3 loaded");
    EXPECT_TRUE(Errors.takeFirst().endsWith("нет томов с номерами 3."));
    Ask(Host, "insert into DISK_IMG values ('3', '/no/such/volume.fdb', 3, null, null)");
    // The second round shows that a load with a volume out of reach is not kept as a complete
    // copy: the disk would then answer and the error would be gone.
    for (int i = 0; i < 2; ++i)
        EXPECT_EQ(Load(), "error study:3 1 2 3 loaded");
    EXPECT_TRUE(Errors[0].startsWith("Ошибка открытия базы данных изображений (/no/such/volume.fdb).\r\n"));

    Ask(Host, "update PROTOCOL set NUMBERDISKISOBR = '1'");
    Ask(Volume, "update IMAGES set IMAGE = 'damaged' where IMAGE_NUMBER = 2");
    // Three images are counted, but the damaged second one ends the handing over. Image 3 does not
    // come either, and the error follows "loaded".
    for (int i = 0; i < 2; ++i)
        EXPECT_EQ(Load(), "study:3 1 loaded error");
    EXPECT_TRUE(Errors.back().startsWith("Изображение № 2/2 (Иванов")) << Errors.back().toStdString();
    Ask(Volume, "delete from IMAGES where IMAGE_NUMBER = 2");
    Ask(Properties, "drop table IMAGE_DELETED");
    EXPECT_EQ(Load(), "error study:0 loaded"); // deleted images would come back
    EXPECT_TRUE(Errors.back().startsWith("Ошибка чтения базы данных свойств изображений \""
                                         + Properties.FileName() + "\".\r\n"));
}

TEST_F(ImagesLoader, DamagedDiskIsMadeUpForByTheVolumes)
{
    Store(*Slice(1), 1);
    Store(*Film(2), 2);
    EXPECT_EQ(Load(), "study:2 1 2 loaded");
    Images.clear();
    for (const QString &film : QDir(Folder.filePath("1.5.7")).entryList({"*.hxik"}))
        QFile::remove(Folder.filePath("1.5.7/" + film));
    // The index still lists the film, so the local copy counts two images and gives image 1 before
    // the film fails. The loader takes that back and reads the study from the volume, which leaves
    // two images and not three.
    EXPECT_EQ(Load(), "study:2 1 loaded error reset study:2 1 2 loaded");
    EXPECT_EQ(Images.size(), 2U);
}

TEST_F(ImagesLoader, OlderCopyWithASharedUIDServesUntilTheVolumesCanReplaceIt)
{
    const auto withoutUID = [this](int firstValue) {
        const auto slice = MakeSlice(1, 8, 4, firstValue);
        slice->Attributes().Remove(0x0008, 0x0018);
        return MakeImage(Source, *slice);
    };
    Store(*withoutUID(100), 1);
    ASSERT_EQ(Load(), "study:1 1 loaded");
    const IIsobr second = withoutUID(200);
    second->SetIsobrDBID(Store(*second, 1).ID);
    // The second image gets the first one's numbers and date but keeps the ID of its own row, so
    // the folder will have two records alike in all but ID and pixels.
    second->SetDataID(Images[0]->DataID());
    {
        TldbProtocolImages &copy = Images[0]->Protocol()->LocalDB();
        copy.LockDatabase();
        copy.SaveImage(*second, isSavedToServer, {});
        copy.UnLockDatabase();
    }
    const auto moveVolume = [this](const QString &file) {
        Ask(Host, QString("update DISK_IMG set NAMEFILEBDISOBR = '%1'").arg(file));
    };
    moveVolume("/no/such/volume.fdb");
    ASSERT_EQ(Load(), "study:2 1 1 loaded");
    EXPECT_NE(Images[0]->SOPInstanceUID(), Images[1]->SOPInstanceUID());
    moveVolume(Volume.FileName());
    // The copy is shown first, then the loader resets and reads both images from the volume. That
    // renews the copy, so the next load needs one pass.
    EXPECT_EQ(Load(), "study:2 1 loaded reset study:2 1 1 loaded");
    EXPECT_EQ(Load(), "study:2 1 1 loaded") << "once only";
}

TEST_F(ImagesLoader, PhotosOfTwoStationsAreOneSeries)
{
    TIsobr photo;
    photo.CreateIsobrBuffer(8, 4, 8);
    photo.SetProtocol(Source);
    for (int station = 0; station < 2; ++station) // which number them alike
        Store(photo, 1);
    // The first load leaves the local copy that the second one reads, as the host's time has not
    // changed. Either way the two photos share a series and differ in image UID, though both are
    // number 1.
    for (const char *road : {"the volume", "the local copy"}) {
        SCOPED_TRACE(road);
        Load();
        ASSERT_EQ(Images.size(), 2U);
        EXPECT_EQ(Images[0]->SeriesUID(), Images[1]->SeriesUID());
        const auto first = Images[0]->CopyHeader(), second = Images[1]->CopyHeader();
        EXPECT_EQ(first->SeriesUID(), second->SeriesUID());
        EXPECT_NE(first->ImageUID(), second->ImageUID());
    }
}

TEST_F(ImagesLoader, OldVolumesGiveEveryFrame)
{
    const IIsobr film = Film(5);
    const auto frames = FramesOf(*film);
    const QByteArray record = [&] {
        const std::vector<std::uint8_t> bytes = RecordOf(*film).TakeBytes();
        return QByteArray(reinterpret_cast<const char *>(bytes.data()), static_cast<int>(bytes.size()));
    }();
    // Parts gives the part number of each row. QString::arg replaces every %1 at once, so part 3
    // of the second layout becomes the row (13, 5, 7, 1, 1, 3, ...). Its numbers 1, 3, 5 have gaps
    // that must not end the reading early.
    const struct {
        const char *Tables, *Version, *Insert;
        std::vector<int> Parts;
    } volumes[] = {{VolumeTablesVersion0,
                    "insert into N_DISK values ('1');",
                    "insert into ISOBR_SR values (5, 7, 33554433, %1, null, null, :DATA)",
                    {0, 1, 2}},
                   {VolumeTablesVersion1,
                    "insert into N_DISK values ('1', 1);",
                    "insert into ISOBR values (1%1, 5, 7, 1, 1, %1, null, null, :DATA, null)",
                    {1, 3, 5}}};
    for (const auto &[tables, version, insert, parts] : volumes) {
        const TTestDatabase old(QString(tables) + version);
        TIBDatabase database(old.FileName());
        database.Connect();
        TIBTransaction transaction(database);
        transaction.StartTransaction();
        const int size = static_cast<int>(record.size()) / 3;
        for (int i = 0; i < 3; ++i) {
            TIBSQL query(database, transaction, QString(insert).arg(parts[static_cast<std::size_t>(i)]));
            // A length of -1 means up to the end, so the last row takes the remainder: 100 bytes
            // would become 33, 33 and 34.
            query.SetParam(0, record.mid(i * size, i == 2 ? -1 : size));
            query.ExecQuery();
        }
        transaction.Commit();
        Ask(Host, "update DISK_IMG set NAMEFILEBDISOBR = '" + old.FileName() + "'");
        // A new time keeps the local copy made from the previous layout from answering in place of
        // this volume.
        Ask(Host, "update PROTOCOL set DATETIMEIMGUPDATE = current_timestamp");
        EXPECT_EQ(Load(), "study:1 1 loaded") << Errors.join('\n').toStdString();
        ASSERT_EQ(Images.size(), 1U);
        EXPECT_EQ(Images[0]->DataID().NumberSerii, 1);
        EXPECT_EQ(FramesOf(*Images[0]), frames);
    }
}
