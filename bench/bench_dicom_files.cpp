/*
 * Times reading, writing and searching DICOM objects shaped like CT slices. FillSlice builds one
 * slice; Slices writes a thousand of them to a temporary folder at first use, which the reading
 * benchmarks then share. Header reading can be set against two yardsticks on the same files:
 * merely opening them, and the dcmdump program. Saving writes one object under many names into a
 * new folder per round, and the element lookup needs no file at all.
 */
#include "dicom/dataset.h"
#include "imaging/frame.h"
#include "platform/files/folders.h"

#include <QDir>
#include <QProcess>
#include <QTemporaryDir>

#include <benchmark/benchmark.h>

namespace {

constexpr int SliceCount = 1000, Side = 512;

// One slice as scanners write it: some hundred elements, a few of them sequences.
void FillSlice(TDicomAttributes &data, int number)
{
    // 47 characters, so even with a four-digit number the identifier stays below DICOM's limit of
    // 64.
    const std::string uid = "1.2.826.0.1.3680043.8.498.12345678901234567890.";
    data.AddVariant(0x0008, 0x0005, "ISO_IR 100");
    data.AddVariant(0x0008, 0x0008, "ORIGINAL\\PRIMARY\\AXIAL");
    data.AddVariant(0x0008, 0x0016, "1.2.840.10008.5.1.4.1.1.2");
    data.AddVariant(0x0008, 0x0018, uid + std::to_string(number));
    for (const std::uint16_t element : {0x0020, 0x0021, 0x0022, 0x0023})
        data.Add(0x0008, element).SetAsDatetime(0, EncodeDate(2020, 5, 17));
    // Times are given as a fraction of a day: 0.4321 is about 10:22:13.
    for (const std::uint16_t element : {0x0030, 0x0031, 0x0032, 0x0033})
        data.Add(0x0008, element).SetAsDatetime(0, 0.4321);
    data.AddVariant(0x0008, 0x0060, "CT");
    data.AddVariant(0x0008, 0x0070, "Scanner Works");
    data.AddVariant(0x0008, 0x1030, "Chest and abdomen");
    data.AddVariant(0x0008, 0x103E, "1.0 B30f");
    // Three items in one sequence, so that readers also have to deal with nested elements.
    for (int i = 0; i < 3; ++i) {
        TDicomAttributes &item = data.Add(0x0008, 0x1140).AddItem();
        item.AddVariant(0x0008, 0x1150, "1.2.840.10008.5.1.4.1.1.2");
        item.AddVariant(0x0008, 0x1155, uid + std::to_string(i));
    }
    data.AddVariant(0x0010, 0x0010, "Patient^Of^The^Bench");
    data.AddVariant(0x0010, 0x0020, "0123456789");
    data.Add(0x0010, 0x0030).SetAsDatetime(0, EncodeDate(1960, 1, 2));
    for (const std::uint16_t element :
         {0x0050, 0x0060, 0x0088, 0x0090, 0x1100, 0x1110, 0x1111, 0x1120, 0x1130, 0x1150, 0x1151, 0x1152,
          0x1160, 0x1170, 0x1190, 0x1210, 0x5100})
        data.AddVariant(0x0018, element, "100");
    data.AddVariant(0x0020, 0x000D, uid + "1");
    data.AddVariant(0x0020, 0x000E, uid + "2");
    data.AddVariant(0x0020, 0x0011, 2);
    data.AddVariant(0x0020, 0x0013, number);
    const double geometry[] = {-250, -250, double(number), 1, 0, 0, 0, 1, 0};
    // Entries 0 to 2 are the position and go to (0020,0032) at the same index; entries 3 to 8 are
    // the orientation and go to (0020,0037) at index i - 3, so geometry[7] = 1 lands at index 4.
    // The third entry is the slice number, which moves each slice along by 1.
    for (int i = 0; i < 9; ++i)
        data.Add(0x0020, i < 3 ? 0x0032 : 0x0037).SetAsFloat(i < 3 ? i : i - 3, geometry[i]);
    data.AddVariant(0x0028, 0x0002, 1);
    data.AddVariant(0x0028, 0x0004, "MONOCHROME2");
    data.AddVariant(0x0028, 0x0010, Side);
    data.AddVariant(0x0028, 0x0011, Side);
    data.Add(0x0028, 0x0030).SetAsFloat(1, 0.976);
    // These three belong together: 16 bits allocated, 12 of them stored, and the high bit is 12 -
    // 1 = 11. The pixel data below must match too, with two bytes for each of the 512 x 512
    // pixels.
    data.AddVariant(0x0028, 0x0100, 16);
    data.AddVariant(0x0028, 0x0101, 12);
    data.AddVariant(0x0028, 0x0102, 11);
    data.AddVariant(0x0028, 0x0103, 0);
    // The backslash separates two values of one element, here a pair of window centres; the next
    // line gives their widths in the same order.
    data.AddVariant(0x0028, 0x1050, "40\\50");
    data.AddVariant(0x0028, 0x1051, "400\\1500");
    data.AddVariant(0x0028, 0x1052, "-1024");
    data.AddVariant(0x0028, 0x1053, "1");
    data.Add(0x0029, 0x1010).AddOBData(TByteBuffer::Zeroed(10000));
    data.Add(0x7FE0, 0x0010).AddFrame(std::make_unique<TDicomImageData>(std::size_t{Side} * Side * 2));
}

const QDir &Slices()
{
    // Static, so the folder lasts until the program ends and is then deleted with its files. It is
    // declared before slices, whose initialiser writes into it, and being static it needs no
    // capture in the lambda.
    static const QTemporaryDir folder;
    static const QDir slices = [] {
        for (int i = 1; i <= SliceCount; ++i) {
            TDicomDataset object;
            FillSlice(object.Attributes(), i);
            TFileStream file(folder.filePath(QString::number(i)), TFileMode::Create);
            object.SaveToStream(file);
        }
        return QDir(folder.path());
    }();
    return slices;
}

void ReadHeaders(benchmark::State &state)
{
    // This first call also writes the files, before the clock starts.
    const QStringList names = Slices().entryList(QDir::Files);
    for (auto _ : state)
        for (const QString &name : names) {
            TDicomDataset object;
            object.LoadFromFile(Slices().filePath(name), true);
            benchmark::DoNotOptimize(object.PatientName());
        }
    // Counts files, so the report shows files per second.
    state.SetItemsProcessed(state.iterations() * names.size());
}
BENCHMARK(ReadHeaders)->Unit(benchmark::kMillisecond)->UseRealTime();

// What the operating system takes to open the same files and read their first page.
void OpenFilesOnly(benchmark::State &state)
{
    const QStringList names = Slices().entryList(QDir::Files);
    char page[4096];
    for (auto _ : state)
        for (const QString &name : names) {
            TFileStream file(Slices().filePath(name), TFileMode::OpenRead);
            // Subtracting this time from that of ReadHeaders leaves roughly the cost of parsing.
            benchmark::DoNotOptimize(file.Read(page, sizeof page));
        }
}
BENCHMARK(OpenFilesOnly)->Unit(benchmark::kMillisecond)->UseRealTime();

void ForeignProgram(benchmark::State &state)
{
    // Handed to the shell as $0 and quoted there, so a path with spaces works. One process goes
    // through the whole folder; dcmdump has to be on the PATH, and any exit status other than 0
    // marks the run as failed.
    const QString folder = Slices().path();
    for (auto _ : state)
        if (QProcess::execute("sh", {"-c", "dcmdump -q +P 0010,0010 +sd \"$0\" > /dev/null", folder}))
            state.SkipWithError("dcmdump failed");
}
BENCHMARK(ForeignProgram)->Unit(benchmark::kMillisecond)->UseRealTime();

// One by one, each safe on the disk at once; or as a batch that is made safe at its end.
void SaveSlices(benchmark::State &state)
{
    TDicomDataset object;
    FillSlice(object.Attributes(), 1);
    TDicomSaveOptions options;
    options.OfBatch = state.range(0) == 1;
    for (auto _ : state) {
        // Making and deleting the folder falls inside the measured time, for both variants alike.
        const QTemporaryDir folder;
        for (int i = 0; i < SliceCount; ++i)
            object.SaveToFile(folder.filePath(QString::number(i)), options);
        // Runs in both variants, but only matters to the comparison as the closing step of the
        // batch.
        SyncFolder(folder.path());
    }
    state.SetItemsProcessed(state.iterations() * SliceCount);
}
BENCHMARK(SaveSlices)->ArgName("batch")->Arg(0)->Arg(1)->Unit(benchmark::kMillisecond)->UseRealTime();

void LookUpElement(benchmark::State &state)
{
    TDicomAttributes data;
    FillSlice(data, 1);
    for (auto _ : state)
        benchmark::DoNotOptimize(data.GetItem(0x0028, 0x0010));
}
BENCHMARK(LookUpElement);

} // namespace

BENCHMARK_MAIN();
