/*
 * Takes flock locks on files or folders by name, without waiting. TryLock first gives up the lock
 * it holds, then opens the path, locks the handle and asks IsFileNamed whether the name still
 * leads to that file. If not, it starts over with a new open; a refused lock ends the attempt at
 * once.
 */
#include "platform/files/file_lock.h"

#include <QFile>

#include <cerrno>

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

namespace {

int OpenForLock(const char *path, TLockKind kind)
{
    const int access = kind == TLockKind::Exclusive ? O_RDWR : O_RDONLY;
    const int handle = open(path, access | O_CREAT | O_CLOEXEC, 0666);
    // A folder cannot be opened for writing, but flock grants even an exclusive lock on a
    // read-only handle.
    return handle < 0 && errno == EISDIR ? open(path, O_RDONLY | O_DIRECTORY | O_CLOEXEC) : handle;
}

} // namespace

bool IsFileNamed(int handle, const QString &fileName)
{
    struct stat named, opened;
    // Inode numbers are unique only within one device, so both must match.
    return stat(QFile::encodeName(fileName).constData(), &named) == 0 && fstat(handle, &opened) == 0
           && named.st_ino == opened.st_ino && named.st_dev == opened.st_dev;
}

bool TFileLock::TryLock(const QString &fileName, TLockKind kind)
{
    Unlock();
    const QByteArray path = QFile::encodeName(fileName);
    for (;;) {
        const int handle = OpenForLock(path.constData(), kind);
        if (handle < 0)
            return false;
        const bool locked = flock(handle, (kind == TLockKind::Exclusive ? LOCK_EX : LOCK_SH) | LOCK_NB) == 0;
        // The last holder may have deleted the file between our opening and locking it.
        if (locked && IsFileNamed(handle, fileName)) {
            FHandle = handle;
            return true;
        }
        close(handle);
        if (!locked)
            return false;
    }
}

void TFileLock::Unlock()
{
    if (FHandle >= 0)
        close(std::exchange(FHandle, -1));
}
