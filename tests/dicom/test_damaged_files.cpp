/*
 * Feeds cut off and altered DICOM files to the loader, where each has to give an object or an
 * exception with a message. The first two tests send their bytes through Open, which also decodes
 * the first frame, since damage to pixels may show only there. The last test has a valid but huge
 * file and checks that loading it and decoding one frame takes little memory.
 */
#include "pictures.h"

#include "support/memory.h"
#include "support/samples.h"

#include "imaging/dicom_image.h"

#include <QDirIterator>

#include <gtest/gtest.h>

#include <tuple>

namespace {

// Whatever is left of a file gives an object or an exception. Run with sanitizers
// this finds reads outside of buffers.
void Open(const TBytes &bytes)
{
    TMemoryStream stream(bytes);
    TDicomDataset object;
    try {
        object.LoadFromStream(stream, true);
        if (TDicomImage *image = object.Attributes().ImageData())
            std::ignore = image->DecompressData(0);
    } catch (const std::exception &error) {
        EXPECT_STRNE(error.what(), "");
    }
}

} // namespace

TEST(DamagedFiles, CutOffAnywhere)
{
    TDicomDataset object;
    MakePicture(object, {"Grey8"}, 2);
    // A sequence within a sequence, so that cuts also fall inside nested items.
    object.Attributes()
        .Add(0x0008, 0x1115)
        .AddItem()
        .Add(0x0008, 0x1199)
        .AddItem()
        .AddVariant(0x0008, 0x1155, "1.2");
    for (const int syntax : {int{tsImplicitLittle}, int{tsExplicitBig}, int{tsRLE}}) {
        TMemoryStream stream;
        object.SaveToStream(stream, InSyntax(syntax));
        const TBytes &bytes = stream.Bytes();
        // Every length up to 800, then steps of 97 through the rest, which is mainly pixels: two
        // frames of 1536 bytes before compression.
        for (std::size_t length = 0; length < bytes.size(); length += length < 800 ? 1 : 97)
            Open(TBytes(bytes.begin(), bytes.begin() + static_cast<std::ptrdiff_t>(length)));
    }
}

TEST(DamagedFiles, SamplesCutOffAndWithWrongBytes)
{
    unsigned random = 1;
    QDirIterator files(SamplesFolder(), {"*.dcm"}, QDir::Files, QDirIterator::Subdirectories);
    while (files.hasNext()) {
        TFileStream file(files.next(), TFileMode::OpenRead);
        const TBytes bytes = BytesOf(file.ReadBuffer(static_cast<std::uint64_t>(file.Size())).Span());
        if (bytes.size() > 200000)
            continue;
        for (int i = 0; i < 6; ++i) {
            // The low bits of such a generator repeat after a few steps, so they are dropped. The
            // fixed seed gives the same numbers in each run.
            const auto next = [&] { return (random = random * 1103515245 + 12345) >> 8; };
            const std::size_t length = next() % bytes.size();
            Open(TBytes(bytes.begin(), bytes.begin() + static_cast<std::ptrdiff_t>(length)));
            TBytes changed = bytes;
            for (int n = 0; n < 4; ++n)
                changed[next() % changed.size()] = static_cast<std::uint8_t>(next());
            Open(changed);
        }
    }
}

TEST(DamagedFiles, ALargeCineStaysInItsFile)
{
    const QTemporaryDir folder;
    constexpr int frames = 1024, side = 1024;
    {
        TDicomDataset object;
        TDicomAttributes &data = object.Attributes();
        DescribePixels(data, {"Grey8"}, frames);
        data.AddVariant(0x0028, 0x0010, side);
        data.AddVariant(0x0028, 0x0011, side);
        // This frame of two bytes ends the file, so the start of the value and its length field
        // can be found from the file's size.
        data.Add(0x7FE0, 0x0010).AddFrame(std::make_unique<TDicomImageData>(std::size_t{2}));
        object.SaveToFile(folder.filePath("cine"));
    }
    TFileStream file(folder.filePath("cine"), TFileMode::OpenReadWrite);
    const std::int64_t start = file.Size() - 2;
    file.SetPosition(start - 4);
    // 1024 * 1024 * 1024 is 2^30, which fits the 32 bit length in the four bytes before the value.
    const std::uint32_t length = std::uint32_t{frames} * side * side;
    file.Write(&length, sizeof length);
    file.SetSize(start + length); // takes no room on the disk
    file.Flush();

    // Where the peak can't be reset the last check is skipped; otherwise 16 MiB must do for a
    // value of 1 GiB.
    const bool measured = ResetPeakMemory();
    const std::int64_t before = PeakMemory();
    TDicomDataset cine;
    cine.LoadFromFile(folder.filePath("cine"), true);
    ASSERT_EQ(cine.Attributes().GetItem(0x7FE0, 0x0010)->Frames().size(), std::size_t{frames});
    TDicomImage *image = cine.Attributes().ImageData();
    ASSERT_TRUE(image->DecompressData(frames - 1));
    EXPECT_EQ(image->GetImagedata(frames - 1)->Len(), side * side);
    EXPECT_TRUE(!measured || PeakMemory() - before < 16 << 20);
}
