/*
 * Keeps a message in memory until a write would take it past 4 MiB, or all messages together past
 * 256 MiB, and then goes on in a temporary file. The total is shared by all threads, so what a
 * stream has counted must go back through Count(0) when it leaves memory.
 */
#include "network/association/spool_stream.h"

#include "platform/files/temp_folder.h"

#include <QCoreApplication>
#include <QFile>

#include <atomic>

namespace {

constexpr std::int64_t MaxInMemory = 4 << 20;
constexpr std::int64_t MaxOfAllInMemory = 256 << 20;

std::atomic<std::int64_t> AllInMemory = 0;
std::atomic<int> FileCount = 0;

// Memory for the thread's next message: fresh pages cost more than filling them.
thread_local std::vector<std::uint8_t> Spare;

} // namespace

TPDUStream::TPDUStream() : FMemory(std::exchange(Spare, {})) {}

TPDUStream::~TPDUStream()
{
    Count(0);
    auto memory = FMemory.TakeBytes();
    // clear() keeps the capacity, which the thread's next stream takes over.
    memory.clear();
    if (memory.capacity() > Spare.capacity())
        Spare = std::move(memory);
    FFile.reset();
    if (!FFileName.isEmpty())
        QFile::remove(FFileName);
}

void TPDUStream::Write(const void *buffer, std::size_t count)
{
    if (!FFile && !FitsIntoMemory(FMemory.Position() + static_cast<std::int64_t>(count)))
        MoveToFile();
    Current().Write(buffer, count);
}

bool TPDUStream::FitsIntoMemory(std::int64_t size)
{
    if (size <= FCounted)
        return true;
    if (size > MaxInMemory || AllInMemory + size - FCounted > MaxOfAllInMemory)
        return false;
    Count(size);
    return true;
}

void TPDUStream::Count(std::int64_t size)
{
    // Only the difference is added: going from 100 to 150 adds 50.
    AllInMemory += size - FCounted;
    FCounted = size;
}

void TPDUStream::MoveToFile()
{
    if (FFile)
        return;
    FFileName = QString("%1/%2.%3.TMP")
                    .arg(TempFolder(), QString::number(QCoreApplication::applicationPid()),
                         QString::number(++FileCount));
    FFile = std::make_unique<TFileStream>(FFileName, TFileMode::Create);
    // The write leaves the file at its end, but the stream may have been set back before.
    const std::int64_t position = FMemory.Position();
    FFile->Write(FMemory.Bytes().data(), FMemory.Bytes().size());
    FFile->SetPosition(position);
    FMemory = TMemoryStream();
    Count(0);
}

QString TPDUStream::ReleaseFile()
{
    // A small message gets its file only here.
    MoveToFile();
    FFile->Flush();
    FFile.reset();
    return std::exchange(FFileName, {});
}
