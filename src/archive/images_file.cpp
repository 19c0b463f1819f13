/*
 * Reads and writes a data file of images at given positions through one handle, so that readers
 * share no file offset. Appending goes through FAppendLock, because each record begins at the size
 * the file has at that moment. The handle holds a shared lock while the object lives, which
 * TakeAlone turns into an exclusive one. TImagesFileReader lays a stream over the file and serves
 * small reads from its first block.
 */
#include "archive/images_file.h"

#include "platform/errors.h"
#include "platform/files/file_lock.h"
#include "platform/system_error.h"

#include <QFile>

#include <algorithm>
#include <cerrno>
#include <cstring>

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

TImagesFile::TImagesFile(const QString &fileName)
    : FFileName(fileName),
      FHandle(open(QFile::encodeName(fileName).constData(), O_RDWR | O_CREAT | O_CLOEXEC, 0666))
{
    if (FHandle < 0)
        RaiseError("Не удалось открыть файл");
    // Whoever tidies up leaves files alone that somebody else has open.
    if (flock(FHandle, LOCK_SH | LOCK_NB) != 0) {
        // The destructor does not run when the constructor raises, so the handle has to be closed
        // here.
        close(FHandle);
        RaiseError("Не удалось занять файл");
    }
}

TImagesFile::~TImagesFile()
{
    close(FHandle);
}

std::size_t TImagesFile::ReadImagePixels(std::int64_t position, std::span<std::uint8_t> pixels)
{
    std::size_t done = 0;
    // The system may deliver less than asked, so reading goes on until the span is full or the
    // file ends. From a file of 100 bytes, 50 bytes at position 80 give 20, which is no error.
    while (done < pixels.size()) {
        const ssize_t n = pread(FHandle, pixels.data() + done, pixels.size() - done,
                                position + static_cast<std::int64_t>(done));
        if (n < 0 && errno == EINTR)
            continue;
        if (n < 0)
            RaiseError("Не удалось прочитать файл");
        if (n == 0)
            break;
        done += static_cast<std::size_t>(n);
    }
    return done;
}

void TImagesFile::Write(std::int64_t position, TByteSpan bytes)
{
    while (!bytes.empty()) {
        const ssize_t n = pwrite(FHandle, bytes.data(), std::min(bytes.size(), LargestWrite), position);
        if (n < 0 && errno == EINTR)
            continue;
        // Zero counts as a failure as well: nothing would advance and the loop would not end.
        if (n <= 0)
            RaiseError("Не удалось записать файл");
        position += n;
        bytes = bytes.subspan(static_cast<std::size_t>(n));
    }
}

std::int64_t TImagesFile::SaveImagePixels(std::int64_t position, std::span<const std::uint8_t> pixels,
                                          std::int64_t slotSize)
{
    // A negative position means that the pixels have no slot yet. They are appended without a
    // head, so the start returned is their own position. Otherwise they are overwritten in place
    // and slotSize is not checked: the caller has to stay within the slot.
    if (position < 0)
        return Append({}, pixels, slotSize);
    Write(position, pixels);
    return position;
}

std::int64_t TImagesFile::Append(TByteSpan head, TByteSpan pixels, std::int64_t slotSize)
{
    const std::scoped_lock lock(FAppendLock);
    // With 1000 bytes in the file, a head of 40, pixels of 300 and a slot of 512, the pixels go to
    // 1040, the file grows to 1552 and 1000 is returned. A slot smaller than the pixels adds
    // nothing.
    const std::int64_t start = Size(), slot = start + static_cast<std::int64_t>(head.size());
    try {
        Write(start, head);
        Write(slot, pixels);
        if (slotSize > static_cast<std::int64_t>(pixels.size()))
            SetSize(slot + slotSize);
    } catch (...) {
        SetSize(start); // a full disk gets back what did not become a record
        throw;
    }
    return start;
}

std::int64_t TImagesFile::Size() const
{
    struct stat opened;
    if (fstat(FHandle, &opened) != 0)
        RaiseError("Не удалось прочитать файл");
    return opened.st_size;
}

void TImagesFile::SetSize(std::int64_t size)
{
    if (ftruncate(FHandle, size) != 0)
        RaiseError("Не удалось изменить размер файла");
}

bool TImagesFile::IsNamed(const QString &fileName) const
{
    return IsFileNamed(FHandle, fileName);
}

bool TImagesFile::TakeAlone()
{
    // Does not wait: false when the lock is held elsewhere, also by another object of this program
    // that opened the same file.
    return flock(FHandle, LOCK_EX | LOCK_NB) == 0;
}

void TImagesFile::RaiseError(const char *action) const
{
    const QString cause = SystemErrorForPeople(qt_error_string(errno));
    throw EFileError(
        QString("%1 \"%2\".\n%3").arg(QString::fromUtf8(action), FFileName, cause).toStdString());
}

// The initial value of FFirstCount fills FFirst, which therefore is declared before it. Near the
// end of the file it is less than the array holds.
TImagesFileReader::TImagesFileReader(TImagesFile &file, std::int64_t position)
    : FFile(file), FStart(position), FPosition(position), FFirstCount(file.ReadImagePixels(position, FFirst))
{
}

std::size_t TImagesFileReader::Read(void *buffer, std::size_t count)
{
    if (count == 0)
        return 0;
    // With start 1000 and position 1100 the offset is 100, and 8 bytes come from memory if
    // FFirstCount is at least 108. A read that reaches beyond the block, or lies before the start,
    // goes to the file as a whole. The bounds on offset are tested before it is cast and added to.
    const std::int64_t offset = FPosition - FStart;
    std::size_t n = count;
    if (offset >= 0 && offset <= std::ssize(FFirst)
        && static_cast<std::size_t>(offset) + count <= FFirstCount)
        std::memcpy(buffer, FFirst.data() + offset, count);
    else
        n = FFile.ReadImagePixels(FPosition, {static_cast<std::uint8_t *>(buffer), count});
    FPosition += static_cast<std::int64_t>(n);
    return n;
}
