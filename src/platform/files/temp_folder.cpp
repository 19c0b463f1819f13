#include "platform/files/temp_folder.h"

#include "platform/files/file_lock.h"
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

void DeleteLeftOvers(const QDir &parent)
{
    for (const QString &name : parent.entryList({QString(kPrefix) + '*'}, QDir::Dirs | QDir::NoSymLinks)) {
        const QString path = parent.filePath(name);
        TFileLock lock;
        if (IsOwnFolder(path) && TryLockFolder(lock, path))
            DeleteFolderTree(path);
    }
}

class TProcessFolder {
public:
    TProcessFolder()
    {
        const QDir parent(QDir::tempPath());
        DeleteLeftOvers(parent);
        // Another process that starts now may take the new folder for a left-over
        // until it is locked.
        for (int attempt = 0; attempt < kAttempts; ++attempt) {
            QByteArray path = QFile::encodeName(parent.filePath(QString(kPrefix) + "XXXXXX"));
            if (!mkdtemp(path.data()))
                RaiseLastOSErrorMsg(parent.path());
            FPath = QFile::decodeName(path);
            if (TryLockFolder(FLock, FPath))
                return;
            DeleteFolderTree(FPath);
        }
        throw std::runtime_error("Не удалось занять временную папку в \"" + parent.path().toStdString()
                                 + "\".");
    }
    ~TProcessFolder()
    {
        if (getpid() == FOwner) // not in a forked child
            DeleteFolderTree(FPath);
    }

    const QString &Path() const { return FPath; }

private:
    QString FPath;
    TFileLock FLock;
    pid_t FOwner = getpid();
};

} // namespace

QString TempFolder()
{
    static const TProcessFolder folder;
    return folder.Path();
}
