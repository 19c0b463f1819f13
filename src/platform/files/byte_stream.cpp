/*
 * Streams over memory, borrowed bytes and files, with helpers that copy or write whole files. A
 * file stream keeps its own position and one 16 KB buffer, which holds either bytes read ahead or
 * bytes not yet written; its QFile is unbuffered and is moved only just before a transfer. In the
 * replacing modes everything goes to a temporary neighbour, which Commit renames over the target.
 * Whoever must know that the writing succeeded has to call Flush or Commit, because the destructor
 * swallows errors.
 */
#include "platform/files/byte_stream.h"

#include "platform/errors.h"
#include "platform/files/disk_sync.h"
#include "platform/system_error.h"
#include "platform/work_steps.h"

#include <QFile>
#include <QFileInfo>
#include <QUuid>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <stdexcept>

#include <unistd.h>

namespace {

constexpr std::size_t BufferSize = 16384;

std::size_t CopyOut(TByteSpan bytes, std::int64_t &position, void *buffer, std::size_t count)
{
    const auto size = static_cast<std::int64_t>(bytes.size());
    // Past the end there is nothing to copy, and the subtraction below would turn negative. A
    // count of 0 leaves before memcpy, so the buffer may then be null.
    if (position >= size || count == 0)
        return 0;
    const std::size_t n = std::min(count, static_cast<std::size_t>(size - position));
    std::memcpy(buffer, bytes.data() + position, n);
    position += static_cast<std::int64_t>(n);
    return n;
}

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
    case TFileMode::OpenReadWrite:
        return QIODevice::ReadWrite | QIODevice::ExistingOnly;
    case TFileMode::Create:
        return QIODevice::ReadWrite | QIODevice::Truncate;
    case TFileMode::Replace:
    // NewOnly makes the opening fail rather than write into a file that already has the temporary
    // name.
    case TFileMode::ReplaceUnsynced:
        return QIODevice::WriteOnly | QIODevice::NewOnly;
    }
    return QIODevice::ReadOnly;
}

// Waits under a name of its own to take the place of another file. QSaveFile always waits
// for the disk, which costs milliseconds a file.
class TReplacementFile : public QFile {
public:
    TReplacementFile(const QString &target, bool sync)
        : QFile(NameFor(QFileInfo(target))), FTarget(target), FSync(sync)
    {
    }
    ~TReplacementFile() override
    {
        // Without a successful Commit the temporary file goes and the target stays as it was.
        if (!FCommitted)
            remove();
    }

    bool open(OpenMode mode) override
    {
        // A missing target is fine; any other failure, such as a name that is too long, is
        // reported before work is spent on the content.
        if (access(encodeName(FTarget).constData(), F_OK) != 0 && errno != ENOENT) { // it can be too long
            setErrorString(qt_error_string(errno));
            return false;
        }
        const QFileInfo old(FTarget);
        // Tested here because rename asks only for rights to the folder and would replace a
        // write-protected file, too.
        if (old.exists() && (!old.isFile() || !old.isWritable())) {
            setErrorString(qt_error_string(old.isFile() ? EACCES : EISDIR));
            return false;
        }
        // The new file takes over the old one's permissions, which the rename would otherwise
        // lose.
        return QFile::open(mode) && (!old.exists() || setPermissions(old.permissions()));
    }

    bool Commit()
    {
        // The content must reach the disk before the rename: otherwise a power cut could leave the
        // target's name on a file that is still incomplete. It also needs the handle, which is
        // gone after close.
        if (const int error = FSync ? SyncToDisk(handle(), fsync) : 0) {
            setErrorString(qt_error_string(error));
            return false;
        }
        close(); // some file systems report a full disk only now
        if (error() != NoError)
            return false;
        // Replaces the target in one step: other programs find either the old file or the new one.
        // On failure FCommitted stays false, and the destructor removes the temporary file.
        FCommitted = std::rename(encodeName(fileName()).constData(), encodeName(FTarget).constData()) == 0;
        if (!FCommitted)
            setErrorString(qt_error_string(errno));
        return FCommitted;
    }

private:
    // Begins alike, so that a disk which refuses the name does so before anything is written.
    static QString NameFor(const QFileInfo &target)
    {
        constexpr qsizetype longest = 70; // what stands behind needs room, too
        // In the target's own folder, because rename cannot cross file systems. Even at three
        // bytes a character the name takes at most 210 + 1 + 32 = 243 bytes, within the usual
        // limit of 255.
        return target.path() + '/' + target.fileName().left(longest) + '.'
               + QUuid::createUuid().toString(QUuid::Id128);
    }

    const QString FTarget;
    const bool FSync;
    bool FCommitted = false;
};

// A link stays, and what it points to is replaced.
QString LinkedFile(const QString &fileName)
{
    // The canonical path is empty for a file that does not exist yet; then the given name serves.
    const QString target = QFileInfo(fileName).canonicalFilePath();
    return target.isEmpty() ? fileName : target;
}

} // namespace

void TByteStream::ReadExactly(void *buffer, std::size_t count)
{
    if (Read(buffer, count) != count)
        throw EDataError("Stream read error");
}

TByteBuffer TByteStream::ReadBuffer(std::uint64_t count)
{
    // Comparing before allocating keeps a damaged length from asking for gigabytes. A negative
    // rest, with the position past the end, is tested first, since as unsigned it would look huge.
    const std::int64_t left = BytesLeft();
    if (left < 0 || count > static_cast<std::uint64_t>(left))
        throw EDataError("Stream read error");
    TByteBuffer buffer(count);
    ReadExactly(buffer.Data(), buffer.Size());
    return buffer;
}

void CopyRest(TByteStream &source, TByteStream &target)
{
    constexpr std::size_t pieceSize = 1 << 20;
    TByteBuffer piece(pieceSize);
    // A short read is no end; only 0 bytes are.
    while (const std::size_t count = source.Read(piece.Data(), piece.Size()))
        target.Write(piece.Data(), count);
}

void CopyWholeFile(const QString &source, const QString &target)
{
    constexpr std::int64_t pieceSize = 1 << 20;
    TFileStream from(source, TFileMode::OpenRead), to(target, TFileMode::Replace);
    // The size is taken once, so what is appended to the source meanwhile is not copied. 2.5 MB go
    // as pieces of 1, 1 and 0.5; an empty source skips the loop and still gives an empty target.
    // If a piece fails, the target keeps its old content.
    for (const std::int64_t size = from.Size(); from.Position() < size;) {
        const TByteBuffer piece =
            from.ReadBuffer(static_cast<std::uint64_t>(std::min(pieceSize, size - from.Position())));
        to.Write(piece.Data(), piece.Size());
        TellWorkDone(from.Position(), size);
    }
    to.Commit();
}

void WriteWholeFile(const QString &fileName, TByteSpan bytes, TFileMode mode)
{
    TFileStream file(fileName, mode);
    file.Write(bytes.data(), bytes.size());
    // Reports errors that the destructor would swallow, and in the replacing modes puts the file
    // in place.
    file.Commit();
}

std::size_t TMemoryStream::Read(void *buffer, std::size_t count)
{
    return CopyOut(FBytes, FPosition, buffer, count);
}

void TMemoryStream::Write(const void *buffer, std::size_t count)
{
    const auto position = static_cast<std::size_t>(FPosition);
    const auto *bytes = static_cast<const std::uint8_t *>(buffer);
    if (position == FBytes.size()) {
        FBytes.insert(FBytes.end(), bytes, bytes + count);
    } else {
        // Past the end the gap becomes zeros: with 4 bytes and position 6, writing 3 gives 9
        // bytes, of which 4 and 5 are zero.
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
    // The emptied stream can be used again from its start.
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

TFileStream::TFileStream(const QString &fileName, TFileMode mode) : FFileName(fileName)
{
    if (mode >= TFileMode::Replace)
        FFile = std::make_unique<TReplacementFile>(LinkedFile(fileName), mode == TFileMode::Replace);
    else
        FFile = std::make_unique<QFile>(fileName);
    // Unbuffered, because FBuffer already gathers small pieces and a second buffer would delay
    // errors.
    if (!FFile->open(OpenFlags(mode) | QIODevice::Unbuffered))
        RaiseError(mode >= TFileMode::Create ? "Не удалось создать файл" : "Не удалось открыть файл");
}

TFileStream::~TFileStream()
{
    try {
        // Bytes still waiting would be lost with the buffer. An exception must not leave a
        // destructor, or the program ends.
        WriteBuffer();
    } catch (const std::exception &) {
        // who needs to know has called Flush or Commit
    }
}

std::size_t TFileStream::Read(void *buffer, std::size_t count)
{
    auto *target = static_cast<std::uint8_t *>(buffer);
    // Serves from the buffer first, whether its bytes were read ahead or wait to be written.
    const std::size_t done = ReadBuffered(target, count);
    if (done == count)
        return done;
    // Waiting bytes must be in the file before it is read, or the read would miss them. This also
    // empties the buffer for reuse.
    WriteBuffer();
    // A large rest goes straight to the caller; a copy through the buffer would gain nothing.
    if (count - done >= BufferSize) {
        const std::size_t n = ReadFile(target + done, count - done);
        FPosition += static_cast<std::int64_t>(n);
        return done + n;
    }
    if (FBuffer.Empty())
        FBuffer = TByteBuffer(BufferSize);
    FBufferStart = FPosition;
    // FBuffered is 0 until this returns, so a failed read leaves no stale bytes to be served
    // later.
    FBuffered = ReadFile(FBuffer.Data(), BufferSize);
    return done + ReadBuffered(target + done, count - done);
}

std::size_t TFileStream::ReadBuffered(std::uint8_t *target, std::size_t count)
{
    // The position may have been set anywhere, so it can lie outside the buffer. With 200 bytes
    // buffered from 1000 and the position at 1150, a request for 100 gets 50.
    const std::int64_t offset = FPosition - FBufferStart;
    if (offset < 0 || offset >= static_cast<std::int64_t>(FBuffered) || count == 0)
        return 0;
    const std::size_t n = std::min(count, FBuffered - static_cast<std::size_t>(offset));
    std::memcpy(target, FBuffer.Data() + offset, n);
    FPosition += static_cast<std::int64_t>(n);
    return n;
}

void TFileStream::Write(const void *buffer, std::size_t count)
{
    const auto *bytes = static_cast<const std::uint8_t *>(buffer);
    const std::int64_t offset = FPosition - FBufferStart;
    // A write joins waiting bytes only if it overlaps or directly follows them and still fits, so
    // the buffer never has a hole. Bytes read ahead are not joined: WriteBuffer drops them.
    const bool joins = FUnwritten && offset >= 0 && offset <= static_cast<std::int64_t>(FBuffered)
                       && offset + count <= BufferSize;
    if (!joins)
        WriteBuffer();
    if (count >= BufferSize) {
        WriteFile(FPosition, bytes, count);
    } else if (count > 0) {
        if (FBuffer.Empty())
            FBuffer = TByteBuffer(BufferSize);
        if (!joins)
            FBufferStart = FPosition;
        const auto at = static_cast<std::size_t>(FPosition - FBufferStart);
        std::memcpy(FBuffer.Data() + at, bytes, count);
        // A write into the middle must not shorten the buffer: 20 bytes at offset 50 of 100 leave
        // it at 100.
        FBuffered = std::max(FBuffered, at + count);
        FUnwritten = true;
    }
    FPosition += static_cast<std::int64_t>(count);
}

void TFileStream::WriteBuffer()
{
    // Both fields are reset before the write, so bytes that failed to be written are not tried
    // again, not even by the destructor. Bytes read ahead are simply forgotten.
    const std::size_t count = std::exchange(FBuffered, 0);
    if (std::exchange(FUnwritten, false))
        WriteFile(FBufferStart, FBuffer.Data(), count);
}

std::size_t TFileStream::ReadFile(std::uint8_t *target, std::size_t count)
{
    // SetPosition only notes a number, so the file is moved here, and only if it stands elsewhere.
    // FPosition is left to the caller.
    const bool placed = FFile->pos() == FPosition || FFile->seek(FPosition);
    const qint64 n = placed ? FFile->read(reinterpret_cast<char *>(target), static_cast<qint64>(count)) : -1;
    if (n < 0)
        RaiseError("Не удалось прочитать файл");
    return static_cast<std::size_t>(n);
}

void TFileStream::WriteFile(std::int64_t position, const std::uint8_t *bytes, std::size_t count)
{
    const auto size = static_cast<qint64>(count);
    const bool placed = FFile->pos() == position || FFile->seek(position);
    // What a full disk has no room for is left out first; only the next try says why.
    for (qint64 done = 0, n = 0; done < size; done += n) {
        // A write may take less than it was given; the loop goes on from there until all is
        // written or nothing more is taken.
        const qint64 piece = std::min<qint64>(size - done, LargestWrite);
        n = placed ? FFile->write(reinterpret_cast<const char *>(bytes) + done, piece) : -1;
        if (n <= 0)
            RaiseError("Не удалось записать файл");
    }
}

std::int64_t TFileStream::Position() const
{
    return FPosition;
}

void TFileStream::SetPosition(std::int64_t position)
{
    FPosition = CheckedPosition(position);
}

std::int64_t TFileStream::Size() const
{
    // Waiting bytes can reach past the end of the file: 30 bytes buffered from 90 make a file of
    // 100 count as 120.
    const std::int64_t end = FUnwritten ? FBufferStart + static_cast<std::int64_t>(FBuffered) : 0;
    return std::max<std::int64_t>(FFile->size(), end);
}

void TFileStream::SetSize(std::int64_t size)
{
    // Written first, or waiting bytes would later land behind the new end and make the file grow
    // again. It also drops bytes read ahead that may no longer exist.
    WriteBuffer();
    if (!FFile->resize(CheckedPosition(size)))
        RaiseError("Не удалось изменить размер файла");
}

void TFileStream::Flush()
{
    WriteBuffer();
    if (!FFile->flush())
        RaiseError("Не удалось записать файл");
}

void TFileStream::Commit()
{
    // The buffer must be emptied first, because a replacement closes its file on Commit; nothing
    // can be written to it afterwards.
    Flush();
    auto *replacement = dynamic_cast<TReplacementFile *>(FFile.get());
    if (replacement && !replacement->Commit())
        RaiseError("Не удалось записать файл");
}

void TFileStream::RaiseError(const char *action) const
{
    // Names the file as the caller gave it, not the temporary one that FFile may stand for.
    throw EFileError(
        QString("%1 \"%2\". %3")
            .arg(QString::fromUtf8(action), FFileName, SystemErrorForPeople(FFile->errorString()))
            .toStdString());
}
