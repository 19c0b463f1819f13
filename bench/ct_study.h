/*
 * Builds a synthetic CT study in a temporary folder and times how a foreign sender delivers it to
 * a port. Study makes the files once per process, and all its callers share them. TServer runs
 * storescp on a folder of its own, while RunStorescu starts one storescu process per iteration
 * against whatever port it is given, so other receivers can be measured in the same way.
 * SendByStorescu joins the two.
 */
#pragma once

#include "../tests/network/peer_program.h"
#include "dicom/dataset.h"
#include "imaging/frame.h"

#include <QTemporaryDir>

#include <benchmark/benchmark.h>

// A CT study in files, and the foreign programs that send and receive it.

inline constexpr int Slices = 1000, Size = 512;

// 526 MB in files.
class TStudy {
public:
    TStudy()
    {
        TByteBuffer pixels(Size * Size * 2);
        // A fixed seed gives the same bytes on every run. The unsigned product may wrap round, and
        // the top byte is taken because the low bits of such a generator repeat soon.
        unsigned noise = 1;
        for (std::uint8_t &byte : pixels.Span())
            byte = static_cast<std::uint8_t>((noise = noise * 1103515245 + 12345) >> 24);
        for (int i = 0; i < Slices; ++i) {
            TDicomDataset slice;
            TDicomAttributes &data = slice.Attributes();
            data.AddVariant(0x0008, 0x0016, "1.2.840.10008.5.1.4.1.1.2");
            // From 1.2.3.4.1 to 1.2.3.4.1000, so none meets the series' 1.2.3.4.0.
            data.AddVariant(0x0008, 0x0018, "1.2.3.4." + std::to_string(i + 1));
            data.AddVariant(0x0008, 0x0060, "CT");
            data.AddVariant(0x0010, 0x0010, "Bench^Mark");
            data.AddVariant(0x0010, 0x0020, "1");
            data.AddVariant(0x0020, 0x000D, "1.2.3.4");
            data.AddVariant(0x0020, 0x000E, "1.2.3.4.0");
            data.AddVariant(0x0020, 0x0013, i + 1);
            const std::pair<int, int> numbers[] = {{0x0002, 1},  {0x0010, Size}, {0x0011, Size}, {0x0100, 16},
                                                   {0x0101, 12}, {0x0102, 11},   {0x0103, 0}};
            for (const auto &[element, value] : numbers)
                data.AddVariant(0x0028, static_cast<std::uint16_t>(element), value);
            data.AddVariant(0x0028, 0x0004, "MONOCHROME2");
            data.Add(0x7FE0, 0x0010)
                .AddFrame(
                    std::make_unique<TDicomImageData>(tsExplicitLittle, TByteBuffer::CopyOf(pixels.Span())));
            slice.SaveToFile(FileName(i));
        }
    }
    QString FileName(int i) const { return Folder.filePath(QString("%1.dcm").arg(i, 4, 10, QChar('0'))); }

    QTemporaryDir Folder;
};

inline const TStudy &Study()
{
    static const TStudy study;
    return study;
}

class TServer {
public:
    explicit TServer(bool noDelay = true) : FNoDelay(noDelay) {}
    int Port() const { return FProgram.Port(); }

private:
    // These two stand before FProgram because its initializer uses both, and members are made in
    // the order of declaration.
    const bool FNoDelay;
    QTemporaryDir FFolder;
    TPeerProgram FProgram{"storescp",
                          [this](int port) {
                              return QStringList{"-q", "-od", FFolder.path(), QString::number(port)};
                          },
                          FNoDelay};
};

inline void Count(benchmark::State &state)
{
    // Pixel bytes only: 1000 slices of 524,288 bytes for each iteration, without the rest of the
    // files.
    state.SetBytesProcessed(state.iterations() * Slices * Size * Size * 2);
}

inline void RunStorescu(benchmark::State &state, int port)
{
    // Fetched before the loop, so that writing the files is not timed.
    const TStudy &study = Study();
    // The storescu processes started below inherit this.
    qputenv("TCP_NODELAY", "1");
    for (auto _ : state)
        if (QProcess::execute("storescu",
                              {"-q", "+sd", "127.0.0.1", QString::number(port), study.Folder.path()})
            != 0)
            state.SkipWithError("storescu failed");
    Count(state);
}

// What the two foreign programs take with each other.
inline void SendByStorescu(benchmark::State &state)
{
    const TServer server;
    RunStorescu(state, server.Port());
}
