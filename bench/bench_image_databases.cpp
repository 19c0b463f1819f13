/*
 * Times the way of 500 CT slices into an archive volume and back, beside the same amount of data
 * written and read as bare blobs. One TStored object, built at first use, owns the temporary
 * databases, holds a first stored study and also plays the owner that the loader reports to. Its
 * Load and Save throw when images are missing, so an incomplete run does not pass for a fast one.
 * Rates are all based on the record bytes counted while that first study was stored.
 */
#include "archive/databases/database_ris.h"
#include "archive/databases/image_volume_writer.h"
#include "archive/images_loader.h"
#include "archive/save_images_thread.h"
#include "platform/freed_memory.h"
#include "support/host_database.h"
#include "support/image_databases.h"
#include "support/study_images.h"

#include <benchmark/benchmark.h>

#include <QCoreApplication>
#include <QDir>

// How fast a CT of that many slices comes into a host's databases and back.

namespace {

constexpr int kSlices = 500;

struct TStored : StudyImages, ILoadImagesOwner {
    // The databases are declared at the end of the struct, yet they exist by now: members are
    // initialised before this body runs.
    TStored()
    {
        TDatabaseRIS host(Host.FileName());
        host.GetARMConfigString(ImageModuleSection, "ImageDatabaseProp", Properties.FileName());
        host.SetNewCurrentVolumeImagesDB(1, Volume.FileName());
        TdtbSaveImagesFB writer(host);
        for (int i = 1; i <= kSlices; ++i) {
            TMemoryStream record;
            Slice(nullptr, i)->SaveImageToArhiveStream(record);
            // 1.5.7 has to agree with the first PROTOCOL row of Host, with the key used in Load
            // and with the query in ReadBlobs.
            writer.SaveImageToDatabase("1.5.7", {1, i, false, 45000, {}}, record);
            Bytes += record.Size();
        }
    }
    IIsobr Slice(const IProtocolItem &study, int number)
    {
        return MakeImage(study, *MakeSlice(number, 512, 512, number), Numbered(1, number, 45000));
    }
    // The fixture's base classes leave this virtual function to be defined; it is empty because no
    // test is run here.
    void TestBody() override {}

    void StudyStarted(const IProtocolItem &, int) override {}
    void StudyLoaded(const IProtocolItem &) override {}
    // Throwing ends the run instead of timing a load that failed.
    void ShowLoadError(const QString &text) override { throw std::runtime_error(text.toStdString()); }
    void AddImage(const IIsobr &) override { ++Count; }
    void ResetLoadedImages() override {}
    QString GetRISDatabaseNameByID(int) override { return Host.FileName(); }

    void Load()
    {
        Count = 0;
        TImagesLoader(*this).LoadImages({-1, 5, 7, ptDiagnost, 0});
        // Count is raised by AddImage, and is checked right after the call, so the load must have
        // delivered its images by the time LoadImages returns.
        if (Count != kSlices)
            throw std::runtime_error("images are missing");
    }

    // Of another study, as a window has them that has just made or imported them.
    std::vector<IIsobr> NewImages()
    {
        const IProtocolItem study = MakeStudy(6);
        std::vector<IIsobr> images;
        for (int i = 1; i <= kSlices; ++i) {
            const IIsobr image = images.emplace_back(Slice(study, i));
            // Not used by name; it is there for its lifetime, which spans the saving below.
            const TImgRef pixels(*image);
            study->LocalDB().SaveImageTemp(*image);
        }
        return images;
    }
    void Save(std::vector<IIsobr> images)
    {
        const auto thread = std::make_shared<TSaveImageDBThread>(
            std::move(images), TSaveImagesDatabases{Host.FileName(), Archive.FileName()});
        bool saved = false;
        thread->OnImage = [] {};
        // Captures a local variable by reference, so this function must not return before the
        // thread is done. WaitFor sees to that, and saved stays false if the callback never comes.
        thread->OnFinished = [&](bool allSaved) { saved = allSaved; };
        thread->Start();
        thread->WaitFor();
        if (!saved)
            throw std::runtime_error("images are missing");
    }

    // Study 5 is entered as lying on volume 1, the one filled by the constructor. Study 6, which
    // NewImages uses, has no volume yet.
    const TTestDatabase Volume{VolumeTables(1)}, Properties{ImagePropertiesTables},
        Archive{DicomArchiveTables},
        Host{QString(HostTables)
             + "insert into PROTOCOL (ID, NUMBERKART, NUMBERISSL, NUMBERDISKISOBR) values (1, 5, 7, '1');"
             + "insert into PROTOCOL (ID, NUMBERKART, NUMBERISSL) values (2, 6, 7);"};
    std::int64_t Bytes = 0;
    int Count = 0;
};

TStored &Stored()
{
    static TStored stored;
    return stored;
}

void SetRate(benchmark::State &state)
{
    state.SetBytesProcessed(state.iterations() * Stored().Bytes);
}

} // namespace

// The same bytes through the database alone, here and when they are read.
static void WriteBlobs(benchmark::State &state)
{
    TDatabaseCommon volume(Stored().Volume.FileName());
    // One blob of the average record length; the division drops a remainder of at most 499 bytes.
    const std::string data(static_cast<std::size_t>(Stored().Bytes / kSlices), 'x');
    for (auto _ : state)
        for (int i = 0; i < kSlices; ++i) {
            // A transaction per blob, so 500 commits are part of each round. The blob is written
            // and the procedure called within the same transaction.
            TDatabaseWork work(volume);
            // The key 1.7.7 keeps these rows apart from study 1.5.7, which ReadBlobs and the
            // loader read.
            TIBSQL query(volume.Database(), work.Transaction(),
                         "select * from SAVE_NEW_IMAGE('1.7.7', 1, 1, 0, null, :DATA, null)");
            query.SetParam(0, QVariant::fromValue(WriteBlobFromString(query, data)));
            query.ExecQuery();
            query.Close();
            work.Commit();
        }
    SetRate(state);
}
BENCHMARK(WriteBlobs)->Unit(benchmark::kMillisecond)->UseRealTime();

static void SaveToVolume(benchmark::State &state)
{
    for (auto _ : state) {
        // Making the images and saving them temporarily is preparation and stays outside the time.
        state.PauseTiming();
        std::vector<IIsobr> images = Stored().NewImages();
        state.ResumeTiming();
        Stored().Save(std::move(images));
    }
    SetRate(state);
}
BENCHMARK(SaveToVolume)->Unit(benchmark::kMillisecond)->UseRealTime();

static void ReadBlobs(benchmark::State &state)
{
    TDatabaseCommon volume(Stored().Volume.FileName());
    for (auto _ : state) {
        TDatabaseWork work(volume, true);
        // The query belongs to work and is used by reference, so the commit comes after the loop
        // has finished with it.
        for (TIBSQL &query = work.Exec("select IMAGE from IMAGES where PROTOCOL_ID = '1.5.7' order by ID");
             !query.Eof(); query.Next())
            benchmark::DoNotOptimize(
                ReadBlobToBytes(volume.Database(), work.Transaction(), query.Fields(0).AsBlobID()));
        work.Commit();
    }
    SetRate(state);
}
BENCHMARK(ReadBlobs)->Unit(benchmark::kMillisecond)->UseRealTime();

static void LoadFromVolume(benchmark::State &state)
{
    for (auto _ : state) {
        state.PauseTiming();
        // Removes the study's local folder, so that the loader has to go to the volume again. The
        // key is the one used in Load.
        QDir(GetLocalDBProtocolPath({-1, 5, 7, ptDiagnost, 0})).removeRecursively();
        state.ResumeTiming();
        Stored().Load();
    }
    SetRate(state);
}
BENCHMARK(LoadFromVolume)->Unit(benchmark::kMillisecond)->UseRealTime();

static void LoadFromDisk(benchmark::State &state)
{
    // One load outside the clock, so that the local copies are there even when this benchmark runs
    // alone.
    Stored().Load();
    for (auto _ : state)
        Stored().Load();
    SetRate(state);
}
BENCHMARK(LoadFromDisk)->Unit(benchmark::kMillisecond)->UseRealTime();

int main(int argc, char **argv)
{
    const QCoreApplication application(argc, argv);
    // Done before any benchmark allocates its images.
    KeepFreedMemory();
    benchmark::Initialize(&argc, argv);
    benchmark::RunSpecifiedBenchmarks();
}
