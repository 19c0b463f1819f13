#include "platform/files/process_folder.h"

#include "platform/files/folders.h"
#include "platform/system_error.h"

#include <QDir>
#include <QFile>

#include <cstdlib>
#include <stdexcept>

#include <sys/stat.h>
#include <unistd.h>

namespace {

constexpr char kPrefix[] = "image_viewer-";
constexpr int kAttempts = 10;

bool IsOwnFolder(const QString &path)
{
    struct stat status;
    return lstat(QFile::encodeName(path).constData(), &status) == 0 && S_ISDIR(status.st_mode)
           && status.st_uid == geteuid();
}

// The slash keeps the lock from creating a file where another process has just
// deleted the folder.
bool TryLockFolder(TFileLock &lock, const QString &path)
{
    return lock.TryLock(path + '/', TLockKind::Exclusive);
}

void DeleteLeftOvers(const QDir &parent, const QStringList &masks)
{
    for (const QString &name :
         parent.entryList(masks, QDir::Dirs | QDir::NoDotAndDotDot | QDir::NoSymLinks)) {
        const QString path = parent.filePath(name);
        TFileLock lock;
        if (IsOwnFolder(path) && TryLockFolder(lock, path))
            DeleteFolderTree(path);
    }
}

} // namespace

TProcessFolder::TProcessFolder(const QString &parent, const QStringList &leftOvers) : FOwner(getpid())
{
    const QDir folder(parent);
    DeleteLeftOvers(folder, leftOvers + QStringList{QString(kPrefix) + '*'});
    // Another process that starts now may take the new folder for a left-over
    // until it is locked.
    for (int attempt = 0; attempt < kAttempts; ++attempt) {
        QByteArray path = QFile::encodeName(folder.filePath(QString(kPrefix) + "XXXXXX"));
        if (!mkdtemp(path.data()))
            RaiseLastOSErrorMsg(parent);
        FPath = QFile::decodeName(path);
        if (TryLockFolder(FLock, FPath))
            return;
        DeleteFolderTree(FPath);
    }
    throw std::runtime_error("Не удалось занять временную папку в \"" + parent.toStdString() + "\".");
}

TProcessFolder::~TProcessFolder()
{
    if (getpid() == FOwner) // not in a forked child
        DeleteFolderTree(FPath);
}
