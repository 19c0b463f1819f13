/*
 * Checks the local copy of a study, kept as protocol.dat, images.idx and images.dat in a folder of
 * its own. A full save runs from StartSaveImages through SaveImage to FinishSaveImages, which
 * stamps the copy with a time. StartLoadImages accepts the copy for exactly that time,
 * LoadNextImage walks it, and FinishLoadImages ends the load. Study objects made with the same
 * number share a folder and play the part of two windows or programs. BusyTimeout is static, so
 * the tests that shorten it put the old value back.
 */
#include "image_model/image/palettes.h"
#include "platform/files/byte_stream.h"
#include "platform/main_thread.h"
#include "platform/retry_pause.h"
#include "support/files.h"
#include "support/memory.h"
#include "support/study_images.h"

#include <QDir>
#include <QFileInfo>

#include <future>

namespace {

class LocalImages : public StudyImages {
protected:
    static constexpr TProtocolLoadDB_ID ID{-1, 5, 7, ptDiagnost, 1};

    QString FileOf(const char *name) const { return Folder.filePath("1.5.7/") + name; }

    // Replaces what the folder had with images 1 to count under matching IDs. The time 100 is the
    // one LoadedIDs asks for by default, and firstValue shifts the pixels so that two sets can be
    // told apart.
    static std::vector<IIsobr> Fill(const IProtocolItem &study, int count, int firstValue = 0)
    {
        study->LocalDB().StartSaveImages(true);
        std::vector<IIsobr> images;
        for (int i = 1; i <= count; ++i) {
            images.push_back(MakeImage(study, *MakeSlice(i, 8, 4, firstValue + i), Numbered(1, i)));
            images.back()->SetIsobrDBID(TIsobrDBID::CreateIDIsobrVer2(i, 1));
            study->LocalDB().SaveImage(*images.back(), isSavedToServer, {});
        }
        study->LocalDB().FinishSaveImages(100);
        return images;
    }

    // The IDs that a local load finds; -1 when it refuses.
    static std::vector<int> LoadedIDs(TldbProtocolImages &database, TDateTime updated = 100)
    {
        // A refused copy gives {-1}, while an accepted copy without images gives an empty vector.
        // FinishLoadImages is called after a refusal too.
        std::vector<int> ids;
        int count = 0;
        if (database.StartLoadImages(updated, count))
            for (TIsobr image; database.LoadNextImage(image);)
                ids.push_back(image.IsobrDBID().ID);
        else
            ids = {-1};
        database.FinishLoadImages();
        return ids;
    }

    static void Write(const QString &name, const QByteArray &bytes)
    {
        TFileStream(name, TFileMode::Create).Write(bytes.constData(), static_cast<std::size_t>(bytes.size()));
    }
};

} // namespace

TEST_F(LocalImages, ImageComesBackAsItWas)
{
    const IProtocolItem study = MakeStudy(5);
    const IIsobr image = MakeImage(study, *MakeSlice(3, 7, 9, -500), Numbered(2, 3, 45000.5));
    image->SetIsobrDBID(TIsobrDBID::CreateIDIsobrVer2(77, 1));
    image->SetTomoSyntesis(true);
    image->SetMarker("Снимок");
    image->SetWindowWidth(321);
    image->SetWindowCenter(-40);
    image->SetScaleX(0.5);
    image->SetScaleY(0.25);
    image->SetLut(MakeGammaModeLUT(5));
    const std::vector<std::uint8_t> pixels = PixelsOf(*image);
    study->LocalDB().StartSaveImages(true);
    study->LocalDB().SaveImage(*image, isSavedToServer, {});
    study->LocalDB().FinishSaveImages(100);

    TIsobr copy;
    int count = 0;
    TldbProtocolImages &database = study->LocalDB();
    ASSERT_TRUE(database.StartLoadImages(100, count));
    EXPECT_EQ(count, 1);
    ASSERT_TRUE(database.LoadNextImage(copy));
    // The call past the last image returns false and leaves the object as it was, so the checks
    // below still see the loaded image.
    EXPECT_FALSE(database.LoadNextImage(copy));
    database.FinishLoadImages();
    // Loading brings the header and properties; the pixels stay in the data file until PixelsOf
    // needs them.
    EXPECT_EQ(copy.BitsPtr(), nullptr);
    EXPECT_EQ(PixelsOf(copy), pixels);
    EXPECT_TRUE(copy.TomoSyntesis());
    EXPECT_EQ(copy.DataID().Marker, "Снимок");
    EXPECT_EQ(copy.DataID().NumberIsobr, 3);
    EXPECT_EQ(copy.DataID().DateTime, 45000.5);
    EXPECT_EQ(copy.WindowWidth(), 321);
    EXPECT_EQ(copy.WindowCenter(), -40);
    EXPECT_EQ(copy.ScaleX(), 0.5);
    EXPECT_EQ(copy.ScaleY(), 0.25);
    EXPECT_EQ(copy.Lut(), image->Lut());
    EXPECT_EQ(copy.RescaleIntercept(), -1024);
    EXPECT_EQ(copy.DicomHeaderData().SOPInstanceUID, "1.2.3.3");
    EXPECT_EQ(copy.IsobrDBID(), image->IsobrDBID());
    EXPECT_TRUE(copy.IsSavedBD());
    EXPECT_FALSE(copy.Modified());
}

TEST_F(LocalImages, LocalLoadTakesOnlyTheStudysImagesOfJustThatTime)
{
    const IProtocolItem study = MakeStudy(5);
    TldbProtocolImages &database = study->LocalDB();
    const std::vector<int> refused{-1}, all{1, 2};
    EXPECT_EQ(LoadedIDs(database), refused) << "a new folder";
    Fill(study, 2);
    EXPECT_EQ(LoadedIDs(database), all);
    EXPECT_EQ(LoadedIDs(database, 100.5), refused);
    EXPECT_EQ(LoadedIDs(database, 99.5), refused) << "a backup was restored";

    // The two older forms do not tell the host's row.
    const QByteArray record = FileBytes(FileOf("protocol.dat")), index = FileBytes(FileOf("images.idx")),
                     images = FileBytes(FileOf("images.dat"));
    ASSERT_EQ(record.size(), 53);
    const auto with = [&](int position, char byte) {
        return QByteArray(record).replace(position, 1, &byte, 1);
    };
    // The full record has 53 bytes. The older form is its first 45, without the 8 that tell the
    // host's row. The first form has another signature of 16 bytes and lacks bytes 16 to 19, which
    // makes 16 + 25 = 41 bytes. A record cut to 43 bytes fits none of them and is refused.
    const struct {
        const char *Name;
        QByteArray Record;
        std::vector<int> Loaded;
    } cases[] = {{"as it was", record, all},
                 {"older form", record.left(45), all},
                 {"first form", "HXIMGLDB20160916" + record.mid(20, 25), all},
                 {"cut off", record.left(43), refused},
                 {"unknown form", "HXIMGLDB20991231" + record.mid(16), refused},
                 {"another database", with(16, 3), refused},
                 {"another protocol", with(24, 8), refused},
                 {"an operation", with(28, ptOperacya), refused},
                 {"another row of the host", with(45, 1), refused}};
    for (const auto &[name, stored, loaded] : cases) {
        // All three files are put back for each case, because a refusal starts the index anew and
        // would spoil the cases after it.
        Write(FileOf("images.idx"), index);
        Write(FileOf("protocol.dat"), stored);
        Write(FileOf("images.dat"), images);
        EXPECT_EQ(LoadedIDs(database), loaded) << name;
    }

    // What cannot be read is no foreign file.
    QFile::remove(FileOf("protocol.dat"));
    // A directory in the file's place makes the reading itself fail. That has to throw and not
    // refuse, since a refusal would start the copy anew although nothing is known to be wrong with
    // it.
    QDir().mkdir(FileOf("protocol.dat"));
    const auto timeout = std::exchange(TldbProtocolImages::BusyTimeout, std::chrono::milliseconds(60));
    EXPECT_THROW(LoadedIDs(database), std::runtime_error);
    TldbProtocolImages::BusyTimeout = timeout;
    QDir().rmdir(FileOf("protocol.dat"));
    EXPECT_EQ(LoadedIDs(database), refused) << "the study is not left locked";
}

TEST_F(LocalImages, DamagedIndexIsNotTakenForAnEmptyStudy)
{
    const IProtocolItem study = MakeStudy(5);
    Fill(study, 3);
    const QByteArray index = FileBytes(FileOf("images.idx")), record = FileBytes(FileOf("protocol.dat")),
                     images = FileBytes(FileOf("images.dat"));
    QByteArray longText = index; // the first entry's ID claims two thousand million characters
    longText.replace(40, 4, QByteArray::fromHex("ffffff7f"));
    for (const QByteArray &damaged :
         {index.left(index.size() - 1), longText, QByteArray("HXIMGLDB20990101"), QByteArray()}) {
        Write(FileOf("images.idx"), index);
        Write(FileOf("protocol.dat"), record);
        Write(FileOf("images.dat"), images);
        // Loading the restored files first proves that the refusal below is due to the damaged
        // index.
        ASSERT_EQ(LoadedIDs(study->LocalDB()).size(), 3u);
        Write(FileOf("images.idx"), damaged);
        EXPECT_EQ(LoadedIDs(study->LocalDB()), std::vector{-1});
        // After the refusal the index is a new one of 20 bytes. The next opening has to refuse it
        // as well: taken for valid, it would show the study as one without images.
        EXPECT_EQ(FileBytes(FileOf("images.idx")).size(), 20);
        EXPECT_EQ(LoadedIDs(MakeStudy(5)->LocalDB()), std::vector{-1}) << "the next opening";
    }
}

TEST_F(LocalImages, ChangesInTwoWindowsAreAllKept)
{
    const IProtocolItem one = MakeStudy(5), two = MakeStudy(5);
    const std::vector<IIsobr> images = Fill(one, 4);
    EXPECT_EQ(LoadedIDs(two->LocalDB()).size(), 4u);

    one->LocalDB().DeleteImage(*images[0]);
    const IIsobr imported = MakeImage(two, *MakeSlice(9), Numbered(1, 9));
    two->LocalDB().SaveImageTemp(*imported);
    // SaveImageTemp has given the image a temporary ID. It is noted before the final one replaces
    // it, as the record is moved from the one to the other below.
    const TIsobrDBID waiting = imported->IsobrDBID();
    imported->SetIsobrDBID(TIsobrDBID::CreateIDIsobrVer2(9, 1));
    two->LocalDB().SaveImageToLocalDBFromTempDB(*imported, waiting, imported->GetImagePropertiesLocalDB());
    one->LocalDB().DeleteImage(*images[2]);
    images[1]->SetMarker("Метка");
    two->LocalDB().UpdateImageProps(images[1]->IsobrDBID(), images[1]->ImageProperties());
    // Of images 1 to 4, window one deleted 1 and 3, while window two added 9 and changed 2. If
    // either wrote back its own older view of the index, a change of the other would be lost.
    for (const IProtocolItem &study : {one, two, MakeStudy(5)})
        EXPECT_EQ(LoadedIDs(study->LocalDB()), (std::vector{2, 4, 9}));

    // A load that is under way neither misses nor repeats an image.
    int count = 0;
    std::vector<int> loaded;
    one->LocalDB().StartLoadImages(100, count);
    for (TIsobr image; one->LocalDB().LoadNextImage(image);) {
        loaded.push_back(image.IsobrDBID().ID);
        // Deleting the image just read changes the index under the running load. The load still
        // gives 4 and 9 once each, and the next one no longer has 2.
        if (loaded.size() == 1) {
            EXPECT_EQ(image.DataID().Marker, "Метка");
            one->LocalDB().DeleteImage(image);
        }
    }
    one->LocalDB().FinishLoadImages();
    EXPECT_EQ(loaded, (std::vector{2, 4, 9}));
    EXPECT_EQ(LoadedIDs(two->LocalDB()), (std::vector{4, 9}));
}

TEST_F(LocalImages, ServerLoadKeepsWhatTheServerNamed)
{
    const IProtocolItem study = MakeStudy(5);
    Fill(study, 4);
    TldbProtocolImages &database = study->LocalDB();
    // From here to UnPrepareForLoadImages, an image that is found or saved counts as named by the
    // server. The rest is dropped at the end and the copy gets the time 200: of 1 to 4 just 2 and
    // 4 were asked for, and 9 is new.
    database.PrepareForLoadImages(false);
    const auto find = [&](int id) {
        TIsobr image;
        TRetrieveImageData data;
        data.ImageDBID = TIsobrDBID::CreateIDIsobrVer2(id, 1);
        return database.LoadImage(image, data) && image.IsobrDBID().ID == id;
    };
    EXPECT_TRUE(find(2));
    EXPECT_TRUE(find(4));
    EXPECT_FALSE(find(5));
    const IIsobr fresh = MakeImage(study, *MakeSlice(9), Numbered(1, 9));
    fresh->SetIsobrDBID(TIsobrDBID::CreateIDIsobrVer2(9, 1));
    database.SaveImage(*fresh, isSavedToServer, {});
    database.UnPrepareForLoadImages(200);
    EXPECT_EQ(LoadedIDs(database, 200), (std::vector{2, 4, 9}));
}

// The same study in two windows or programs.
TEST_F(LocalImages, ReloadElsewhereLeavesOpenImagesAndTheIndexAlone)
{
    const IProtocolItem one = MakeStudy(5);
    const std::vector<IIsobr> shown = Fill(one, 3, 100);
    std::vector<std::vector<std::uint8_t>> pixels;
    for (const IIsobr &image : shown) {
        pixels.push_back(PixelsOf(*image));
        // With the references released the pixels are out of memory, so the checks below have to
        // read them from the file again.
        image->ReleaseImgRef();
        ASSERT_EQ(image->BitsPtr(), nullptr);
    }
    {
        const IProtocolItem two = MakeStudy(5);
        const std::vector<IIsobr> others = Fill(two, 2, 900);
        // The other window has replaced the set with values from 901 on, yet the open images must
        // still read theirs, made from 101, 102 and 103.
        for (std::size_t i = 0; i < shown.size(); ++i)
            EXPECT_EQ(PixelsOf(*shown[i]), pixels[i]);
        // This image has ID 3, which the new set of two does not have, so images 1 and 2 must stay
        // in the index.
        one->LocalDB().DeleteImage(*shown[2]);
        EXPECT_EQ(LoadedIDs(one->LocalDB()), (std::vector{1, 2}));
        TIsobr image;
        int count = 0;
        one->LocalDB().StartLoadImages(100, count);
        one->LocalDB().LoadNextImage(image);
        one->LocalDB().FinishLoadImages();
        EXPECT_EQ(PixelsOf(image), PixelsOf(*others[0])) << "the new data file";
    }
    EXPECT_EQ(LoadedIDs(one->LocalDB()), (std::vector{1, 2}));
    EXPECT_EQ(PixelsOf(*shown[0]), pixels[0]);
}

TEST_F(LocalImages, BusyFolderIsSaid)
{
    const auto timeout = std::exchange(TldbProtocolImages::BusyTimeout, std::chrono::milliseconds(60));
    const IProtocolItem study = MakeStudy(5);
    study->LocalDB().LockDatabase();
    TFileLock other;
    // LockDatabase holds an exclusive lock on this file, so a separate lock object is turned away,
    // as another program would be.
    EXPECT_FALSE(other.TryLock(FileOf("lock"), TLockKind::Exclusive));
    try {
        study->LocalDB().LockDatabase();
        ADD_FAILURE();
    } catch (const std::exception &error) {
        EXPECT_EQ(std::string(error.what()),
                  "Локальная БД изображений занята другой формой или приложением.\r\n"
                  "Пожалуйста, подождите и повторите.\r\nБД уже заблокирована");
    }
    EXPECT_THROW(MakeStudy(5), std::runtime_error);
    study->LocalDB().UnLockDatabase();

    // Closing does not wait: whoever has the study goes on with its files.
    IProtocolItem closed = MakeStudy(5);
    study->LocalDB().LockDatabase();
    int pauses = 0;
    const TPauseWatch watch([&pauses](std::chrono::milliseconds) { ++pauses; });
    // The lock is held by the other study object here. No pause means that closing does not retry
    // for the lock.
    closed.reset();
    EXPECT_EQ(pauses, 0);
    study->LocalDB().UnLockDatabase();
    // The study object is still open, so an open study by itself does not keep the folder locked.
    EXPECT_TRUE(other.TryLock(FileOf("lock"), TLockKind::Exclusive));
    TldbProtocolImages::BusyTimeout = timeout;
}

TEST_F(LocalImages, WhoeverHasTheStudyCanAskTheUserThatWaitsForIt)
{
    const IProtocolItem study = MakeStudy(5), inOtherWindow = MakeStudy(5);
    inOtherWindow->LocalDB().LockDatabase();
    // The worker needs the main thread before it unlocks, while the main thread is waiting in
    // LockDatabase. That wait has to run the worker's call, or the lock would not be freed in
    // time.
    const auto saving = std::async(std::launch::async, [&inOtherWindow] {
        RunOnMainThread([] {});
        inOtherWindow->LocalDB().UnLockDatabase();
    });
    EXPECT_NO_THROW(study->LocalDB().LockDatabase());
    study->LocalDB().UnLockDatabase();
}

TEST_F(LocalImages, ClosingTidiesUp)
{
    IProtocolItem study = MakeStudy(5);
    IIsobr imported = MakeImage(study, *MakeSlice(1, 8, 4, 50));
    const std::vector<std::uint8_t> pixels = PixelsOf(*imported);
    study->LocalDB().SaveImageTemp(*imported);
    imported->ReleaseImgRef();
    EXPECT_EQ(PixelsOf(*imported), pixels);
    // The image refers to its study, so it is let go first; the reset after it can then close the
    // study and tidy its folder.
    imported.reset();
    study.reset();
    EXPECT_FALSE(QFileInfo::exists(FileOf(""))) << "nothing but images that were not saved";

    study = MakeStudy(5);
    std::vector<IIsobr> images = Fill(study, 3);
    const qint64 size = QFileInfo(FileOf("images.dat")).size();
    study->LocalDB().DeleteImage(*images[1]);
    images.clear();
    study.reset();
    // One deleted image of three leaves the data file at its size. After the second deletion two
    // of three are unused, and closing makes the file smaller.
    EXPECT_EQ(QFileInfo(FileOf("images.dat")).size(), size);
    study = MakeStudy(5);
    images = {MakeImage(study, *MakeSlice(3))};
    images[0]->SetIsobrDBID(TIsobrDBID::CreateIDIsobrVer2(3, 1));
    study->LocalDB().DeleteImage(*images[0]);
    images.clear();
    study.reset();
    EXPECT_LT(QFileInfo(FileOf("images.dat")).size(), size);
    study = MakeStudy(5);
    EXPECT_EQ(LoadedIDs(study->LocalDB()), std::vector{1});
}

TEST_F(LocalImages, EmptyStudyTakesImagesAfterAnotherWindowHasTidiedItAway)
{
    const IProtocolItem study = MakeStudy(5);
    // The temporary study closes at the end of this statement and takes the empty folder with it,
    // while the first study is still open. The later save has to make the folder again.
    Fill(MakeStudy(5), 0);
    ASSERT_FALSE(QFileInfo::exists(FileOf("")));
    const IIsobr image = MakeImage(study, *MakeSlice(1, 8, 4, 50));
    const std::vector<std::uint8_t> pixels = PixelsOf(*image);
    study->LocalDB().SaveImageTemp(*image);
    image->ReleaseImgRef();
    EXPECT_EQ(PixelsOf(*image), pixels);
}

TEST_F(LocalImages, LongSeriesNeedsLittleMemory)
{
    constexpr int count = 500, size = 256; // pixels weigh much more than headers
    const IProtocolItem study = MakeStudy(5);
    study->LocalDB().StartSaveImages(true);
    std::vector<IIsobr> images;
    std::vector<std::size_t> sums;
    // Hashes are kept in place of pixels so that the test does not hold the series in memory
    // itself.
    const auto sumOf = [](TIsobr &image) {
        const std::vector<std::uint8_t> pixels = PixelsOf(image);
        return std::hash<std::string_view>()({reinterpret_cast<const char *>(pixels.data()), pixels.size()});
    };
    const bool measured = ResetPeakMemory();
    const std::int64_t before = PeakMemory();
    for (int i = 0; i < count; ++i) {
        images.push_back(MakeImage(study, *MakeSlice(i, size, size, i), Numbered(1, i)));
        study->LocalDB().SaveImage(*images.back(), isSavedToServer, {});
        sums.push_back(sumOf(*images.back()));
        // Without the release each image would keep its pixels and the peak would grow with the
        // series.
        images.back()->ReleaseImgRef();
    }
    study->LocalDB().FinishSaveImages(1);
    for (std::size_t i = 0; i < images.size(); ++i)
        ASSERT_EQ(sumOf(*images[i]), sums[i]);
    EXPECT_NE(sums.front(), sums.back());
    // The pixels come to 500 * 256 * 256 * 2 = 65536000 bytes, and the growth has to stay below a
    // quarter, 16384000. Where the peak cannot be reset the check is left out, as an earlier peak
    // could hide the growth.
    if (measured) {
        EXPECT_LT(PeakMemory() - before, std::int64_t{count} * size * size * 2 / 4);
    }
}
