/*
 * Times the loading of a study package by the loading thread, and a plain recursive copy of the
 * same folder as the yardstick. Package() writes the study on first use and hands the same folder
 * to both benchmarks. While loading, the thread passes its images to TOwner, which adds them to
 * the list and notes when the first one came. That moment is read after WaitFor, when the thread
 * has finished.
 */
#include "archive/load_images_thread.h"
#include "image_model/made_dicom.h"
#include "image_model/study/isobr_list.h"
#include "platform/files/byte_stream.h"
#include "platform/files/folders.h"
#include "platform/files/paths.h"
#include "platform/freed_memory.h"

#include <QTemporaryDir>

#include <benchmark/benchmark.h>

#include <chrono>
#include <filesystem>

// What a physician waits for when a study package opens: 1,000 slices of a CT, beside the
// time that a plain copy of their files takes.

namespace {

using TClock = std::chrono::steady_clock;

// 1000 * 512 * 512 pixels of two bytes make 524,288,000 bytes.
constexpr int Slices = 1000, Size = 512;

void WritePackage(const QString &folder)
{
    TStudyPackageWriter writer(folder);
    const TPackageStudy study{.NumberKart = 1, .NumberIssl = 1, .FIO = "Phantom"};
    std::vector<std::int16_t> pixels(Size * Size);
    for (int number = 1; number <= Slices; ++number) {
        // Values stay within 12 bits, 0 to 4095, and start one higher in each slice: in slice 1,
        // pixel 0 is 1 and pixel 585 wraps to 0 (4095 + 1).
        for (std::size_t i = 0; i < pixels.size(); ++i)
            pixels[i] = static_cast<std::int16_t>((i * 7 + static_cast<std::size_t>(number)) % 4096);
        const auto slice = TMadeDicom{Size, Size, 16}(pixels);
        TDicomAttributes &data = slice->Attributes();
        // Each slice needs an instance UID of its own, while the series UID below is the same for
        // the whole study.
        data.AddVariant(0x0008, 0x0018, "1.2.3." + std::to_string(number));
        data.AddVariant(0x0008, 0x0060, "CT");
        data.AddVariant(0x0020, 0x000E, "1.2.3");
        // The rescale intercept: a stored 0 stands for -1024.
        data.AddVariant(0x0028, 0x1052, "-1024");
        TFileStream file(writer.AddImage(study, {.NumberSerii = 1, .NumberIsobr = number}),
                         TFileMode::Create);
        slice->SaveToStream(file);
    }
    // Comes after the loop, when the writer knows of every image and the slice files are closed.
    writer.Save();
}

class TOwner : public ILoadImagesThreadOwner {
public:
    explicit TOwner(TIsobrList &images) : FImages(images) {}
    void LoadStarted(ThxThreadMessageDlg &, const TLoadDBStudyList &) override {}
    void LoadFinished(ThxThreadMessageDlg &, const TLoadDBStudyList &) override {}
    void StudyStarted(ThxThreadMessageDlg &, const IProtocolItem &, int) override {}
    void StudyLoaded(ThxThreadMessageDlg &, const IProtocolItem &, bool) override {}
    // Any load error ends the loading; the missing images then show up in the count after WaitFor.
    TErrorAction ShowLoadError(ThxThreadMessageDlg &, const QString &, TliErrorCode) override
    {
        return eaAbort;
    }
    int AddImage(ThxThreadMessageDlg &, const IIsobr &image) override
    {
        // The list is still empty only for the first image, so the time is taken once per round,
        // before the image is added.
        if (FImages.Count() == 0)
            First = TClock::now();
        return FImages.AddNewIsobr(image, true, 0);
    }
    void ForgetImages(ThxThreadMessageDlg &, const std::vector<IIsobr> &) override {}
    void LoadThreadDone(ThxThreadMessageDlg &) override {}

    TClock::time_point First;

private:
    TIsobrList &FImages;
};

QString Package()
{
    // The folder lasts until the process ends and is then removed; the check for the file keeps
    // the second benchmark from writing the package again.
    static const QTemporaryDir package;
    if (!QFile::exists(package.filePath("Images.cds")))
        WritePackage(package.path());
    return package.path();
}

void BM_CopyFiles(benchmark::State &state)
{
    const std::filesystem::path package = Package().toStdString();
    for (auto _ : state) {
        const QTemporaryDir target;
        std::filesystem::copy(package, target.path().toStdString(), std::filesystem::copy_options::recursive);
        state.PauseTiming();
        // Deleted by hand while the clock stands; left to the destructor, the removal would be
        // timed, since that runs after ResumeTiming.
        DeleteFolderTree(target.path());
        state.ResumeTiming();
    }
    // Counts pixel bytes only, without headers, as BM_LoadStudyPackage does, so the two rates
    // compare directly.
    state.SetBytesProcessed(state.iterations() * std::int64_t{Slices} * Size * Size * 2);
}

BENCHMARK(BM_CopyFiles)->Unit(benchmark::kMillisecond)->UseRealTime();

void BM_LoadStudyPackage(benchmark::State &state)
{
    KeepFreedMemory(); // as the program does
    qputenv(kProgramFolderVariable, Package().toUtf8());
    double first = 0;
    for (auto _ : state) {
        TIsobrList images;
        TOwner owner(images);
        const auto start = TClock::now();
        const auto thread = std::make_shared<TLoadImagesThreadKZIV>(owner, images);
        thread->Start();
        thread->WaitFor();
        // Adds up the waits for the first image; divided by the number of rounds below, they give
        // the average in milliseconds.
        first += std::chrono::duration<double, std::milli>(owner.First - start).count();
        if (images.Count() != Slices)
            state.SkipWithError("images are missing");
        state.PauseTiming();
        // Emptied while the clock stands, so that freeing the images isn't counted as loading.
        images.Clear();
        state.ResumeTiming();
    }
    state.counters["first_image_ms"] = first / static_cast<double>(state.iterations());
    state.SetBytesProcessed(state.iterations() * std::int64_t{Slices} * Size * Size * 2);
}

BENCHMARK(BM_LoadStudyPackage)->Unit(benchmark::kMillisecond)->UseRealTime();

} // namespace

BENCHMARK_MAIN();
