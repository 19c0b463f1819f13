/*
 * Gives memory, borrowed bytes and files one way to be read, written and sized. The checked reads
 * of TByteStream rest on the Read that each kind of stream supplies. Memory and view streams keep
 * a position of their own and share CopyOut, while a file stream leaves position and buffering to
 * its Qt device. What is written in Replace mode takes the place of the old file only with Commit.
 */
#include "platform/byte_stream.h"

#include <QFile>
#include <QSaveFile>

#include <algorithm>
#include <stdexcept>

namespace {

// Gives what is there and moves the position by as much: at 8 of 10 bytes, a request for 5 copies
// 2. A position past the end gives 0 bytes; tested first, because the difference would turn
// negative and then into a huge unsigned count.
std::size_t CopyOut(TByteSpan bytes, std::int64_t &position, void *buffer, std::size_t count)
{
    const auto size = static_cast<std::int64_t>(bytes.size());
    if (position >= size)
        return 0;
    const std::size_t n = std::min(count, static_cast<std::size_t>(size - position));
    std::memcpy(buffer, bytes.data() + position, n);
    position += static_cast<std::int64_t>(n);
    return n;
}

// Refuses only negative values. A position past the end is allowed: reads there give nothing, and
// a write to memory fills the gap.
std::int64_t CheckedPosition(std::int64_t position)
{
    if (position < 0)
        throw std::runtime_error("Stream seek error");
    return position;
}

QIODevice::OpenMode OpenFlags(TFileMode mode)
{
    switch (mode) {
    case TFileMode::OpenRead:
        break;
    // Without ExistingOnly, Qt would create a missing file here.
    case TFileMode::OpenReadWrite:
        return QIODevice::ReadWrite | QIODevice::ExistingOnly;
    case TFileMode::Create:
        return QIODevice::ReadWrite | QIODevice::Truncate;
    // QSaveFile cannot be opened for reading, so this mode only writes.
    case TFileMode::Replace:
        return QIODevice::WriteOnly;
    }
    return QIODevice::ReadOnly;
}

} // namespace

void TByteStream::ReadExactly(void *buffer, std::size_t count)
{
    if (Read(buffer, count) != count)
        throw std::runtime_error("Stream read error");
}

TByteBuffer TByteStream::ReadBuffer(std::uint64_t count)
{
    // Compared before the allocation, so that a damaged length in a file raises an error instead
    // of asking for gigabytes. The negative case has to be tested first: cast to unsigned, it
    // would pass for plenty.
    const std::int64_t left = BytesLeft();
    if (left < 0 || count > static_cast<std::uint64_t>(left))
        throw std::runtime_error("Stream read error");
    TByteBuffer buffer(count);
    ReadExactly(buffer.Data(), buffer.Size());
    return buffer;
}

std::size_t TMemoryStream::Read(void *buffer, std::size_t count)
{
    return CopyOut(FBytes, FPosition, buffer, count);
}

void TMemoryStream::Write(const void *buffer, std::size_t count)
{
    const auto position = static_cast<std::size_t>(FPosition);
    const auto *bytes = static_cast<const std::uint8_t *>(buffer);
    // Appending by insert spares clearing bytes that are overwritten at once. Elsewhere the vector
    // grows first: with 4 bytes and position 6, writing 3 makes it 9 long, and bytes 4 and 5
    // become zeros.
    if (position == FBytes.size()) {
        FBytes.insert(FBytes.end(), bytes, bytes + count);
    } else {
        if (position + count > FBytes.size())
            FBytes.resize(position + count);
        std::copy_n(bytes, count, FBytes.begin() + FPosition);
    }
    FPosition += static_cast<std::int64_t>(count);
}

void TMemoryStream::SetPosition(std::int64_t position)
{
    FPosition = CheckedPosition(position);
}

void TMemoryStream::SetSize(std::int64_t size)
{
    FBytes.resize(static_cast<std::size_t>(CheckedPosition(size)));
}

std::vector<std::uint8_t> TMemoryStream::TakeBytes()
{
    // Back to 0 with the bytes gone, or the next write would begin with a gap of zeros.
    FPosition = 0;
    return std::exchange(FBytes, {});
}

std::size_t TViewStream::Read(void *buffer, std::size_t count)
{
    return CopyOut(FBytes, FPosition, buffer, count);
}

void TViewStream::Write(const void *, std::size_t)
{
    throw std::runtime_error("Stream write error");
}

void TViewStream::SetPosition(std::int64_t position)
{
    FPosition = CheckedPosition(position);
}

void TViewStream::SetSize(std::int64_t)
{
    throw std::runtime_error("Stream write error");
}

TFileStream::TFileStream(const QString &fileName, TFileMode mode)
{
    if (mode == TFileMode::Replace)
        FFile = std::make_unique<QSaveFile>(fileName);
    else
        FFile = std::make_unique<QFile>(fileName);
    // The comparison relies on the order in which TFileMode lists its modes.
    if (!FFile->open(OpenFlags(mode)))
        RaiseError(mode >= TFileMode::Create ? "Cannot create file" : "Cannot open file");
}

TFileStream::~TFileStream() = default;

std::size_t TFileStream::Read(void *buffer, std::size_t count)
{
    const qint64 n = FFile->read(static_cast<char *>(buffer), static_cast<qint64>(count));
    if (n < 0)
        RaiseError("Cannot read file");
    return static_cast<std::size_t>(n);
}

void TFileStream::Write(const void *buffer, std::size_t count)
{
    const auto size = static_cast<qint64>(count);
    if (FFile->write(static_cast<const char *>(buffer), size) != size)
        RaiseError("Cannot write file");
}

std::int64_t TFileStream::Position() const
{
    return FFile->pos();
}

void TFileStream::SetPosition(std::int64_t position)
{
    if (!FFile->seek(CheckedPosition(position)))
        RaiseError("Cannot seek in file");
}

std::int64_t TFileStream::Size() const
{
    return FFile->size();
}

void TFileStream::SetSize(std::int64_t size)
{
    if (!FFile->resize(CheckedPosition(size)))
        RaiseError("Cannot resize file");
}

void TFileStream::Flush()
{
    if (!FFile->flush())
        RaiseError("Cannot write file");
}

void TFileStream::Commit()
{
    // Only a QSaveFile has something to put in place; without its commit the new content is
    // dropped and the old file stays.
    auto *replacement = dynamic_cast<QSaveFile *>(FFile.get());
    if (!replacement)
        Flush();
    else if (!replacement->commit())
        RaiseError("Cannot write file");
}

QString TFileStream::FileName() const
{
    return FFile->fileName();
}

void TFileStream::RaiseError(const char *action) const
{
    // All three go into one arg call, so that a "%1" within a file name is not taken for a place
    // to fill.
    throw std::runtime_error(QString("%1 \"%2\". %3")
                                 .arg(QLatin1String(action), FFile->fileName(), FFile->errorString())
                                 .toStdString());
}
