#include "archive/databases/database_ris.h"
#include "archive/databases/image_volume_writer.h"
#include "archive/images_loader.h"
#include "platform/freed_memory.h"
#include "support/host_database.h"
#include "support/image_databases.h"
#include "support/study_images.h"

#include <benchmark/benchmark.h>

#include <QDir>

// A CT of that many slices in a host's databases, and how fast it comes back.

namespace {

constexpr int kSlices = 500;

struct TStored : StudyImages, ILoadImagesOwner {
    TStored()
    {
        TDatabaseRIS host(Host.FileName());
        host.GetARMConfigString(ImageModuleSection, "ImageDatabaseProp", Properties.FileName());
        host.SetNewCurrentVolumeImagesDB(1, Volume.FileName());
        TdtbSaveImagesFB writer(host);
        for (int i = 1; i <= kSlices; ++i) {
            TMemoryStream record;
            MakeImage(nullptr, *MakeSlice(i, 512, 512, i))->SaveImageToArhiveStream(record);
            writer.SaveImageToDatabase("1.5.7", {1, i, false, 45000, {}}, record);
            Bytes += record.Size();
        }
    }
    void TestBody() override {}

    void StudyStarted(const IProtocolItem &, int) override {}
    void StudyLoaded(const IProtocolItem &) override {}
    void ShowLoadError(const QString &text) override { throw std::runtime_error(text.toStdString()); }
    void AddImage(const IIsobr &) override { ++Count; }
    void ResetLoadedImages() override {}
    QString GetRISDatabaseNameByID(int) override { return Host.FileName(); }

    void Load()
    {
        Count = 0;
        TImagesLoader(*this).LoadImages({-1, 5, 7, ptDiagnost, 0});
        if (Count != kSlices)
            throw std::runtime_error("images are missing");
    }

    const TTestDatabase Volume{VolumeTables(1)}, Properties{ImagePropertiesTables},
        Host{QString(HostTables)
             + "insert into PROTOCOL (ID, NUMBERKART, NUMBERISSL, NUMBERDISKISOBR) values (1, 5, 7, '1');"};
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

// The same bytes through the database alone.
static void ReadBlobs(benchmark::State &state)
{
    TDatabaseCommon volume(Stored().Volume.FileName());
    for (auto _ : state) {
        TDatabaseWork work(volume, true);
        for (TIBSQL &query = work.Exec("select IMAGE from IMAGES order by ID"); !query.Eof(); query.Next())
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
        QDir(GetLocalDBProtocolPath({-1, 5, 7, ptDiagnost, 0})).removeRecursively();
        state.ResumeTiming();
        Stored().Load();
    }
    SetRate(state);
}
BENCHMARK(LoadFromVolume)->Unit(benchmark::kMillisecond)->UseRealTime();

static void LoadFromDisk(benchmark::State &state)
{
    Stored().Load();
    for (auto _ : state)
        Stored().Load();
    SetRate(state);
}
BENCHMARK(LoadFromDisk)->Unit(benchmark::kMillisecond)->UseRealTime();

int main(int argc, char **argv)
{
    KeepFreedMemory();
    benchmark::Initialize(&argc, argv);
    benchmark::RunSpecifiedBenchmarks();
}
